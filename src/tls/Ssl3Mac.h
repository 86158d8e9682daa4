#pragma once

#include "crypto/hash/HashAlgorithm.h"

// What SSL 3.0 had before there was HMAC: hash(secret + pad2 + hash(secret + pad1 + data)). What `hash` has absorbed before comes
// first in the inner one. The digest stays in `hash`.
std::span<const std::byte> Ssl3Mac(THashAlgorithm& hash, std::span<const std::byte> secret,
                                   std::initializer_list<std::span<const std::byte>> data = {});
