#pragma once

#include <string_view>
#include <vector>

#include "runtime/Bytes.h"

// One "-----BEGIN label-----" to "-----END label-----" of a text file that carries certificates, keys or revocation lists.
struct PemBlock {
    std::string_view Whole;  // with both lines
    std::string_view Label;
    std::string_view Body;  // what stands between the two lines: perhaps headers, then Base64
};

// The blocks of a text in order; what stands around them is skipped. A block without its end: seWrongDataFormat.
std::vector<PemBlock> ReadPem(std::string_view text);

// Base64 of a private key: no copy stays behind.
SecretBytes DecodeSecretBase64(std::string_view text);
