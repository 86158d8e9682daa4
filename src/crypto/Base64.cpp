/*
 * Turns each three bytes into four characters and back, with a reverse table computed from the
 * alphabet at compile time.
 */
#include "crypto/Base64.h"

#include <array>
#include <cstdint>

namespace {

constexpr std::string_view Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr std::uint8_t NoValue = 0xFF;
constexpr auto Values = [] {
    std::array<std::uint8_t, 256> values{};
    values.fill(NoValue);
    for (std::size_t i = 0; i < Alphabet.size(); ++i)
        values[static_cast<unsigned char>(Alphabet[i])] = static_cast<std::uint8_t>(i);
    return values;
}();

}  // namespace

std::string TBase64::Encode(std::span<const std::byte> data) {
    // Filled with padding from the start, so a short last group writes only its real characters: 4
    // bytes give (4 + 2) / 3 * 4 = 8 characters, of which the last two stay "=".
    std::string text((data.size() + 2) / 3 * 4, '=');
    char* to = text.data();
    for (auto rest = AsNumbers(data); !rest.empty(); rest = rest.subspan(std::min<std::size_t>(3, rest.size()))) {
        std::uint32_t group = std::uint32_t{rest[0]} << 16;
        if (rest.size() > 1) group |= std::uint32_t{rest[1]} << 8;
        if (rest.size() > 2) group |= rest[2];
        to[0] = Alphabet[group >> 18];
        to[1] = Alphabet[group >> 12 & 63];
        if (rest.size() > 1) to[2] = Alphabet[group >> 6 & 63];
        if (rest.size() > 2) to[3] = Alphabet[group & 63];
        to += 4;
    }
    return text;
}

Bytes TBase64::Decode(std::string_view text) {
    Bytes data;
    data.reserve(text.size() / 4 * 3 + 2);
    std::uint32_t pending = 0;
    int bits = 0;
    for (unsigned char character : text) {
        if (character == '=') break;
        if (Values[character] == NoValue) continue;
        pending = pending << 6 | Values[character];
        bits += 6;
        // Two characters bring 12 bits: one byte goes out and 4 bits wait for the next character.
        // Bits already used stay above them and are cut off by the cast.
        if (bits >= 8) {
            bits -= 8;
            data.push_back(static_cast<std::byte>(pending >> bits));
        }
    }
    return data;
}
