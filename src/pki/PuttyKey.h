#pragma once

#include <string_view>

#include "pki/Key.h"

// The ".ppk" files of PuTTY, versions 2 and 3. Raises what ImportKey does.
bool IsPuttyPrivateKey(std::string_view text);
TQsKey ImportPuttyPrivateKey(std::string_view text, std::string_view password);
