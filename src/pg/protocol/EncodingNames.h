#pragma once

#include <string_view>

class Encoding;

// The encoding behind a server's name for it; nullptr when there is none here that carries the same characters.
const Encoding* FindClientEncoding(std::string_view name);
