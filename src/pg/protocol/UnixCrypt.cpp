#include "pg/protocol/UnixCrypt.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

// The tables of FIPS 46-3. They count bits from 1, the highest bit of the first byte being the first.
constexpr std::array<std::uint8_t, 56> KeyChoice1{57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                                  35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                                  46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr std::array<std::uint8_t, 48> KeyChoice2{14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                                  26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                                  51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
constexpr std::array<std::uint8_t, 16> KeyRotations{1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};
constexpr std::array<std::uint8_t, 48> Expansion{32, 1,  2,  3,  4,  5,  4,  5,  6,  7,  8,  9,  8,  9,  10, 11,
                                                 12, 13, 12, 13, 14, 15, 16, 17, 16, 17, 18, 19, 20, 21, 20, 21,
                                                 22, 23, 24, 25, 24, 25, 26, 27, 28, 29, 28, 29, 30, 31, 32, 1};
constexpr std::array<std::uint8_t, 32> Permutation{16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                                   2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
constexpr std::array<std::uint8_t, 64> FinalPermutation{
    40, 8, 48, 16, 56, 24, 64, 32, 39, 7, 47, 15, 55, 23, 63, 31, 38, 6, 46, 14, 54, 22, 62, 30, 37, 5, 45, 13, 53, 21, 61, 29,
    36, 4, 44, 12, 52, 20, 60, 28, 35, 3, 43, 11, 51, 19, 59, 27, 34, 2, 42, 10, 50, 18, 58, 26, 33, 1, 41, 9,  49, 17, 57, 25};
// Each box has four rows of sixteen hex digits.
constexpr std::uint64_t Boxes[8][4]{
    {0xe4d12fb83a6c5907, 0x0f74e2d1a6cb9538, 0x41e8d62bfc973a50, 0xfc8249175b3ea06d},
    {0xf18e6b34972dc05a, 0x3d47f28ec01a69b5, 0x0e7ba4d158c6932f, 0xd8a13f42b67c05e9},
    {0xa09e63f51dc7b428, 0xd709346a285ecbf1, 0xd6498f30b12c5ae7, 0x1ad069874fe3b52c},
    {0x7de3069a1285bc4f, 0xd8b56f03472c1ae9, 0xa690cb7df13e5284, 0x3f06a1d8945bc72e},
    {0x2c417ab6853fd0e9, 0xeb2c47d150fa3986, 0x421bad78f9c5630e, 0xb8c71e2d6f09a453},
    {0xc1af92680d34e75b, 0xaf427c9561de0b38, 0x9ef528c3704a1db6, 0x432c95fabe17608d},
    {0x4b2ef08d3c975a61, 0xd0b7491ae35c2f86, 0x14bdc37eaf680592, 0x6bd814a7950fe23c},
    {0xd2846fb1a93e50c7, 0x1fd8a374c56b0e92, 0x7b419ce206adf358, 0x21e74a8dfc90356b},
};

constexpr std::string_view Alphabet = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

// Picks bits out of a value of `width` bits.
template <std::size_t Size> std::uint64_t Permute(std::uint64_t value, int width, const std::array<std::uint8_t, Size>& table) {
    std::uint64_t result = 0;
    for (const auto bit : table) result = result << 1 | (value >> (width - bit) & 1);
    return result;
}

std::array<std::uint64_t, 16> RoundKeys(std::span<const std::byte> password) {
    std::uint64_t key = 0;
    for (std::size_t i = 0; i < 8; ++i) {
        const auto character = i < password.size() ? std::to_integer<std::uint8_t>(password[i]) : 0;
        key = key << 8 | (character << 1 & 0xff);
    }
    constexpr std::uint64_t half = (1 << 28) - 1;
    const auto chosen = Permute(key, 64, KeyChoice1);
    auto left = chosen >> 28, right = chosen & half;
    std::array<std::uint64_t, 16> keys;
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto rotate = [by = KeyRotations[i]](std::uint64_t value) { return (value << by | value >> (28 - by)) & half; };
        left = rotate(left);
        right = rotate(right);
        keys[i] = Permute(left << 28 | right, 56, KeyChoice2);
    }
    return keys;
}

int SaltValue(char character) {
    int value = static_cast<unsigned char>(character);
    if (value > 'z' || value < '.') return 0;
    if (value > 'Z') value -= 6;
    if (value > '9') value -= 7;
    return value - '.';
}

// The salt swaps bits of the expansion, so that hardware made for DES is of no use.
std::array<std::uint8_t, 48> SaltedExpansion(std::string_view salt) {
    auto table = Expansion;
    for (std::size_t i = 0; i < 12; ++i) {
        if (SaltValue(salt[i / 6]) >> (i % 6) & 1) std::swap(table[i], table[i + 24]);
    }
    return table;
}

std::uint64_t Substitute(std::uint64_t bits) {
    std::uint64_t result = 0;
    for (int box = 0; box < 8; ++box) {
        const auto six = bits >> (42 - 6 * box) & 63;
        const auto row = (six >> 4 & 2) | (six & 1), column = six >> 1 & 15;
        result = result << 4 | (Boxes[box][row] >> (60 - 4 * column) & 15);
    }
    return Permute(result, 32, Permutation);
}

}  // namespace

std::string TUnixCrypt::Crypt(std::span<const std::byte> salt, std::span<const std::byte> password) {
    std::string result(AsText(salt).substr(0, 2));
    result.resize(2, 'A');
    const auto expansion = SaltedExpansion(result);
    const auto keys = RoundKeys(password);

    // Between two encryptions the final and the initial permutation cancel out.
    std::uint64_t left = 0, right = 0;
    for (int i = 0; i < 25; ++i) {
        for (const auto key : keys) {
            left ^= Substitute(Permute(right, 32, expansion) ^ key);
            std::swap(left, right);
        }
        std::swap(left, right);
    }
    const auto block = Permute(left << 32 | right, 64, FinalPermutation);
    for (int shift = 58; shift >= -2; shift -= 6) {
        result += Alphabet[(shift >= 0 ? block >> shift : block << -shift) & 63];
    }
    return result;
}
