#pragma once

#include <optional>
#include <string_view>

#include "runtime/Bytes.h"

// Decrypts what the password protects in key files and in PKCS #12. `algorithm` is the AlgorithmIdentifier: PBES2 with PBKDF2, or
// one of the fixed combinations of PBES1 and PKCS #12. Other ones raise seUnsupportedKeyEncryption, a password that does not fit
// raises seBadKeyData (now and then one goes unnoticed: then the result is garbage). To PKCS #12, none at all is not the same as
// an empty one.
SecretBytes DecryptByPassword(std::span<const std::byte> algorithm, std::span<const std::byte> data,
                              std::optional<std::string_view> password);

// The same for keys from before PKCS #8: `info` is what their "DEK-Info" says, "AES-256-CBC,2DF7...".
SecretBytes DecryptByDekInfo(std::string_view info, std::span<const std::byte> data, std::string_view password);

[[noreturn]] void RaiseWrongPassword();
