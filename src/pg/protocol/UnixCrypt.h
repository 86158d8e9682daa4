#pragma once

#include <span>
#include <string>

#include "runtime/Bytes.h"

// The traditional DES-based password hash, for servers old enough to ask for it.
class TUnixCrypt {
public:
    // 13 characters, the first two of them the salt. Eight characters of the password count.
    static std::string Crypt(std::span<const std::byte> salt, std::span<const std::byte> password);
};
