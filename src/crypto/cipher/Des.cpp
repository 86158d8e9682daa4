/*
 * Encrypts and decrypts with single and triple DES and computes a salted hash from 25 chained
 * encryptions. ExpandKey turns eight key bytes into sixteen round keys of eight 6-bit pieces.
 * LoadPermuted brings a block into permuted halves, Crypt runs the rounds on them and
 * StorePermuted turns them back, so several runs of Crypt can follow each other without
 * permutations between. The S-boxes are joined with the round permutation at compile time, which
 * leaves eight lookups for a round.
 */
#include "crypto/cipher/Des.h"

#include <bit>

namespace {

// clang-format off
constexpr std::uint8_t SBoxes[8][64] = {
    {14, 4, 13, 1, 2, 15, 11, 8, 3, 10, 6, 12, 5, 9, 0, 7, 0, 15, 7, 4, 14, 2, 13, 1, 10, 6, 12, 11, 9, 5, 3, 8,
     4, 1, 14, 8, 13, 6, 2, 11, 15, 12, 9, 7, 3, 10, 5, 0, 15, 12, 8, 2, 4, 9, 1, 7, 5, 11, 3, 14, 10, 0, 6, 13},
    {15, 1, 8, 14, 6, 11, 3, 4, 9, 7, 2, 13, 12, 0, 5, 10, 3, 13, 4, 7, 15, 2, 8, 14, 12, 0, 1, 10, 6, 9, 11, 5,
     0, 14, 7, 11, 10, 4, 13, 1, 5, 8, 12, 6, 9, 3, 2, 15, 13, 8, 10, 1, 3, 15, 4, 2, 11, 6, 7, 12, 0, 5, 14, 9},
    {10, 0, 9, 14, 6, 3, 15, 5, 1, 13, 12, 7, 11, 4, 2, 8, 13, 7, 0, 9, 3, 4, 6, 10, 2, 8, 5, 14, 12, 11, 15, 1,
     13, 6, 4, 9, 8, 15, 3, 0, 11, 1, 2, 12, 5, 10, 14, 7, 1, 10, 13, 0, 6, 9, 8, 7, 4, 15, 14, 3, 11, 5, 2, 12},
    {7, 13, 14, 3, 0, 6, 9, 10, 1, 2, 8, 5, 11, 12, 4, 15, 13, 8, 11, 5, 6, 15, 0, 3, 4, 7, 2, 12, 1, 10, 14, 9,
     10, 6, 9, 0, 12, 11, 7, 13, 15, 1, 3, 14, 5, 2, 8, 4, 3, 15, 0, 6, 10, 1, 13, 8, 9, 4, 5, 11, 12, 7, 2, 14},
    {2, 12, 4, 1, 7, 10, 11, 6, 8, 5, 3, 15, 13, 0, 14, 9, 14, 11, 2, 12, 4, 7, 13, 1, 5, 0, 15, 10, 3, 9, 8, 6,
     4, 2, 1, 11, 10, 13, 7, 8, 15, 9, 12, 5, 6, 3, 0, 14, 11, 8, 12, 7, 1, 14, 2, 13, 6, 15, 0, 9, 10, 4, 5, 3},
    {12, 1, 10, 15, 9, 2, 6, 8, 0, 13, 3, 4, 14, 7, 5, 11, 10, 15, 4, 2, 7, 12, 9, 5, 6, 1, 13, 14, 0, 11, 3, 8,
     9, 14, 15, 5, 2, 8, 12, 3, 7, 0, 4, 10, 1, 13, 11, 6, 4, 3, 2, 12, 9, 5, 15, 10, 11, 14, 1, 7, 6, 0, 8, 13},
    {4, 11, 2, 14, 15, 0, 8, 13, 3, 12, 9, 7, 5, 10, 6, 1, 13, 0, 11, 7, 4, 9, 1, 10, 14, 3, 5, 12, 2, 15, 8, 6,
     1, 4, 11, 13, 12, 3, 7, 14, 10, 15, 6, 8, 0, 5, 9, 2, 6, 11, 13, 8, 1, 4, 10, 7, 9, 5, 0, 15, 14, 2, 3, 12},
    {13, 2, 8, 4, 6, 15, 11, 1, 10, 9, 3, 14, 5, 0, 12, 7, 1, 15, 13, 8, 10, 3, 7, 4, 12, 5, 6, 11, 0, 14, 9, 2,
     7, 11, 4, 1, 9, 12, 14, 2, 0, 6, 10, 13, 15, 3, 5, 8, 2, 1, 14, 7, 4, 10, 8, 13, 15, 12, 9, 0, 3, 5, 6, 11}};

// The permutations name bits from 1, the highest first.
constexpr std::uint8_t RoundPermutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1, 15, 23, 26, 5, 18, 31, 10,
                                               2, 8, 24, 14, 32, 27, 3, 9, 19, 13, 30, 6, 22, 11, 4, 25};
// Bits 8, 16 and so on to 64, the parity bits, do not occur, so keys that differ only there are
// equal. The first row makes the left half, the second the right.
constexpr std::uint8_t KeyChoice1[56] = {57, 49, 41, 33, 25, 17, 9, 1, 58, 50, 42, 34, 26, 18, 10, 2, 59, 51, 43, 35, 27, 19, 11, 3, 60, 52, 44, 36,
                                         63, 55, 47, 39, 31, 23, 15, 7, 62, 54, 46, 38, 30, 22, 14, 6, 61, 53, 45, 37, 29, 21, 13, 5, 28, 20, 12, 4};
// The first row draws on bits 1 to 28, the left half, and the second on 29 to 56, the right.
constexpr std::uint8_t KeyChoice2[48] = {14, 17, 11, 24, 1, 5, 3, 28, 15, 6, 21, 10, 23, 19, 12, 4, 26, 8, 16, 7, 27, 20, 13, 2,
                                         41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
// They add up to 28, a full turn of each half.
constexpr std::uint8_t KeyRotations[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};
// clang-format on

template <std::size_t Count> constexpr std::uint64_t Permute(std::uint64_t value, int width, const std::uint8_t (&bits)[Count]) {
    std::uint64_t result = 0;
    // Bit 1 is the highest of `width` bits: with a width of 64, bit 57 is found by a shift of 7.
    for (int bit : bits) result = result << 1 | (value >> (width - bit) & 1);
    return result;
}

// Each S-box together with the permutation behind it.
constexpr auto Substitution = [] {
    std::array<std::array<std::uint32_t, 64>, 8> tables{};
    for (int box = 0; box < 8; ++box) {
        for (int input = 0; input < 64; ++input) {
            // The outer two bits name the row, the middle four the column: input 27, binary
            // 011011, is row 1, column 13.
            const int row = (input >> 4 & 2) | (input & 1), column = input >> 1 & 15;
            // Box 0 fills the highest four bits and box 7 the lowest. The permuted outputs thus
            // never overlap, and a round can combine them by xor.
            const std::uint32_t output = std::uint32_t{SBoxes[box][16 * row + column]} << (28 - 4 * box);
            tables[box][input] = static_cast<std::uint32_t>(Permute(output, 32, RoundPermutation));
        }
    }
    return tables;
}();

void ExpandKey(std::span<const std::byte> key, DesSchedule& schedule) {
    constexpr std::uint64_t Mask = 0xfffffff;
    // Reads eight bytes, so the key may not be shorter.
    const std::uint64_t chosen = Permute(LoadBE<std::uint64_t>(key.data()), 64, KeyChoice1);
    std::uint64_t left = chosen >> 28, right = chosen & Mask;
    for (int round = 0; round < 16; ++round) {
        const int shift = KeyRotations[round];
        // A rotation within 28 bits; the mask removes what the shift pushes above them.
        left = (left << shift | left >> (28 - shift)) & Mask;
        right = (right << shift | right >> (28 - shift)) & Mask;
        const std::uint64_t roundKey = Permute(left << 28 | right, 56, KeyChoice2);
        // Piece 0 is the highest six bits, in the order of the S-boxes.
        for (int piece = 0; piece < 8; ++piece) schedule[round][piece] = roundKey >> (42 - 6 * piece) & 63;
    }
}

// Exchanges the bits of a and b that the mask names, those of a being `shift` places further left.
void SwapBits(std::uint32_t& a, std::uint32_t& b, int shift, std::uint32_t mask) {
    // Marks the places where the two differ; flipping these in both exchanges them. With a = 0x10,
    // b = 0 and a shift of 4, the difference is 1, and b becomes 1 and a 0.
    const std::uint32_t difference = (a >> shift ^ b) & mask;
    b ^= difference;
    a ^= difference << shift;
}

struct Halves {
    std::uint32_t Left, Right;
};

Halves LoadPermuted(const std::byte* block) {
    Halves halves{LoadBE<std::uint32_t>(block), LoadBE<std::uint32_t>(block + 4)};
    // Five exchanges do the initial permutation of DES, instead of moving 64 bits one at a time.
    SwapBits(halves.Left, halves.Right, 4, 0x0f0f0f0f);
    SwapBits(halves.Left, halves.Right, 16, 0x0000ffff);
    SwapBits(halves.Right, halves.Left, 2, 0x33333333);
    SwapBits(halves.Right, halves.Left, 8, 0x00ff00ff);
    SwapBits(halves.Left, halves.Right, 1, 0x55555555);
    return halves;
}

void StorePermuted(std::byte* block, Halves halves) {
    // Each exchange undoes itself, so the same five in reverse order give the final permutation.
    SwapBits(halves.Left, halves.Right, 1, 0x55555555);
    SwapBits(halves.Right, halves.Left, 8, 0x00ff00ff);
    SwapBits(halves.Right, halves.Left, 2, 0x33333333);
    SwapBits(halves.Left, halves.Right, 16, 0x0000ffff);
    SwapBits(halves.Left, halves.Right, 4, 0x0f0f0f0f);
    StoreBE<std::uint32_t>(block, halves.Left);
    StoreBE<std::uint32_t>(block + 4, halves.Right);
}

enum class Direction { Encrypt, Decrypt };

// The sixteen rounds, with the halves exchanged at the end.
Halves Crypt(const DesSchedule& schedule, Direction direction, Halves halves) {
    auto [left, right] = halves;
    for (int round = 0; round < 16; ++round) {
        // Decryption is the same network with the round keys taken from the last to the first.
        const auto& key = schedule[direction == Direction::Encrypt ? round : 15 - round];
        std::uint32_t mixed = left;
#pragma GCC unroll 8
        // The rotation replaces the expansion of DES: for box 0 it brings bits 32, 1, 2, 3, 4, 5
        // to the bottom. Neighbouring boxes share two bits.
        for (int box = 0; box < 8; ++box) mixed ^= Substitution[box][(std::rotl(right, 4 * box + 5) & 63) ^ key[box]];
        left = right;
        right = mixed;
    }
    return {right, left};
}

}  // namespace

void TCipher_1DES::SetupKey(std::span<const std::byte> key) { ExpandKey(key, schedule_); }

void TCipher_1DES::EncryptBlocks(std::span<std::byte> blocks) {
    for (std::size_t i = 0; i < blocks.size(); i += 8)
        StorePermuted(&blocks[i], Crypt(schedule_, Direction::Encrypt, LoadPermuted(&blocks[i])));
}

void TCipher_1DES::DecryptBlocks(std::span<std::byte> blocks) {
    for (std::size_t i = 0; i < blocks.size(); i += 8)
        StorePermuted(&blocks[i], Crypt(schedule_, Direction::Decrypt, LoadPermuted(&blocks[i])));
}

void TCipher_3DES::SetupKey(std::span<const std::byte> key) {
    ExpandKey(key.subspan(0, 8), schedules_[0]);
    ExpandKey(key.subspan(8, 8), schedules_[1]);
    // A key of 16 bytes uses its first 8 again for the third pass.
    ExpandKey(key.size() == 24 ? key.subspan(16, 8) : key.subspan(0, 8), schedules_[2]);
}

void TCipher_3DES::EncryptBlocks(std::span<std::byte> blocks) {
    for (std::size_t i = 0; i < blocks.size(); i += 8) {
        // One permutation at each end is enough for the three passes, as those between them would
        // cancel out.
        Halves halves = LoadPermuted(&blocks[i]);
        halves = Crypt(schedules_[0], Direction::Encrypt, halves);
        // The pass in the middle runs the other way, so three equal keys give the same result as
        // single DES.
        halves = Crypt(schedules_[1], Direction::Decrypt, halves);
        halves = Crypt(schedules_[2], Direction::Encrypt, halves);
        StorePermuted(&blocks[i], halves);
    }
}

void TCipher_3DES::DecryptBlocks(std::span<std::byte> blocks) {
    for (std::size_t i = 0; i < blocks.size(); i += 8) {
        Halves halves = LoadPermuted(&blocks[i]);
        // Undoes the passes from the last to the first, each in the opposite direction.
        halves = Crypt(schedules_[2], Direction::Decrypt, halves);
        halves = Crypt(schedules_[1], Direction::Encrypt, halves);
        halves = Crypt(schedules_[0], Direction::Decrypt, halves);
        StorePermuted(&blocks[i], halves);
    }
}

std::array<std::byte, 8> SaltedDesHash(std::span<const std::byte> key, std::span<const std::uint8_t, 4> salt) {
    Secret<DesSchedule> schedule;
    ExpandKey(key, schedule);
    // Between two encryptions the final and the initial permutation cancel out.
    Halves halves{0, 0};
    // The block of zeros needs no initial permutation, which would leave it as it is.
    for (int i = 0; i < 25; ++i) {
        for (const auto& roundKey : schedule) {
            std::uint32_t mixed = halves.Left;
            for (int box = 0; box < 8; ++box) {
                // Sixteen further places hold the input of the box four away, so `other` is what
                // box 4 sees when this is box 0.
                const std::uint32_t piece = std::rotl(halves.Right, 4 * box + 5), other = std::rotl(piece, 16);
                // A set salt bit takes that input bit from the other box. Both boxes use the same
                // salt entry, which makes it an exchange: salt[0] = 1 swaps the lowest input bits
                // of boxes 0 and 4. Only the lower six bits of an entry count, and a salt of zeros
                // leaves plain DES.
                mixed ^= Substitution[box][((piece ^ ((piece ^ other) & salt[box % 4])) & 63) ^ roundKey[box]];
            }
            halves = {halves.Right, mixed};
        }
        // The exchange that ends each encryption, as in the return of Crypt.
        std::swap(halves.Left, halves.Right);
    }
    std::array<std::byte, 8> block;
    StorePermuted(block.data(), halves);
    return block;
}
