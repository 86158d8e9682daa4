#pragma once

#include <string_view>

#include "pki/Key.h"

// The content of "BEGIN OPENSSH PRIVATE KEY". Raises what ImportKey does.
TQsKey ImportOpenSSHPrivateKey(std::span<const std::byte> data, std::string_view password);
