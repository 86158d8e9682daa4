#pragma once

#include <span>
#include <string>
#include <string_view>

#include "runtime/Bytes.h"

// "md5" and 32 hex digits: what the server compares without ever having seen the password.
std::string MakeMD5Password(std::string_view user, std::string_view password, std::span<const std::byte> salt);
