#pragma once

#include <string_view>

class Encoding;

// The encoding behind a server's name for it; nullptr when the driver has none with the same characters.
const Encoding* FindClientEncoding(std::string_view name);
