#include "pg/protocol/UnixCrypt.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "crypto/cipher/Des.h"

namespace {

constexpr std::string_view Alphabet = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

int SaltValue(char character) {
    int value = static_cast<unsigned char>(character);
    if (value > 'z' || value < '.') return 0;
    if (value > 'Z') value -= 6;
    if (value > '9') value -= 7;
    return value - '.';
}

}  // namespace

std::string TUnixCrypt::Crypt(std::span<const std::byte> salt, std::span<const std::byte> password) {
    std::string result(AsText(salt).substr(0, 2));
    result.resize(2, 'A');
    std::array<std::uint8_t, 4> exchanged{};
    for (std::size_t i = 0; i < 12; ++i) exchanged[i / 6] |= (SaltValue(result[i / 6]) >> i % 6 & 1) << (5 - i % 6);

    std::array<std::byte, 8> key{};
    std::ranges::transform(password.first(std::min(password.size(), key.size())), key.begin(), [](auto c) { return c << 1; });
    const auto hash = LoadBE<std::uint64_t>(SaltedDesHash(key, exchanged).data());
    for (int shift = 58; shift >= -2; shift -= 6) {
        result += Alphabet[(shift >= 0 ? hash >> shift : hash << -shift) & 63];
    }
    return result;
}
