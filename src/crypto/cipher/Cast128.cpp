#include "crypto/cipher/Cast128.h"

#include <bit>
#include <utility>

#include "crypto/cipher/CipherTables.h"

namespace {

using KeyBytes = std::array<std::uint8_t, 16>;

// One word that the key schedule makes: the S-boxes 5 to 8 at four bytes, and a further box at a fifth.
struct Step {
    int From;        // the word it starts from, by its first byte
    int Indexes[4];  // bytes of the new half when it already holds them, of the old one in the first step
    int Box;
    int Index;  // a byte of the old half
};

constexpr Step OddSteps[4] = {
    {0, {13, 15, 12, 14}, 7, 8}, {8, {0, 2, 1, 3}, 8, 10}, {12, {7, 6, 5, 4}, 5, 9}, {4, {10, 9, 11, 8}, 6, 11}};
constexpr Step EvenSteps[4] = {
    {8, {5, 7, 4, 6}, 7, 0}, {0, {0, 2, 1, 3}, 8, 2}, {4, {7, 6, 5, 4}, 5, 1}, {12, {10, 9, 11, 8}, 6, 3}};

// The bytes that the four round keys after each of four changes are made of; the last one goes through box 5 to 8 in turn.
constexpr int RoundKeyBytes[4][4][5] = {{{8, 9, 7, 6, 2}, {10, 11, 5, 4, 6}, {12, 13, 3, 2, 9}, {14, 15, 1, 0, 12}},
                                        {{3, 2, 12, 13, 8}, {1, 0, 14, 15, 13}, {7, 6, 8, 9, 3}, {5, 4, 10, 11, 7}},
                                        {{3, 2, 12, 13, 9}, {1, 0, 14, 15, 12}, {7, 6, 8, 9, 2}, {5, 4, 10, 11, 6}},
                                        {{8, 9, 7, 6, 3}, {10, 11, 5, 4, 7}, {12, 13, 3, 2, 8}, {14, 15, 1, 0, 13}}};

std::uint32_t Box(int number, std::uint8_t index) { return CastBoxes[number - 1][index]; }

std::uint32_t Mix(const KeyBytes& bytes, const int* indexes) {
    return Box(5, bytes[indexes[0]]) ^ Box(6, bytes[indexes[1]]) ^ Box(7, bytes[indexes[2]]) ^ Box(8, bytes[indexes[3]]);
}

Secret<KeyBytes> Change(const KeyBytes& old, const Step (&steps)[4]) {
    Secret<KeyBytes> changed;
    for (int i = 0; i < 4; ++i) {
        const Step& step = steps[i];
        const std::uint32_t word = LoadBE<std::uint32_t>(&old[step.From]) ^
                                   Mix(i == 0 ? old : static_cast<const KeyBytes&>(changed), step.Indexes) ^
                                   Box(step.Box, old[step.Index]);
        StoreBE<std::uint32_t>(&changed[4 * i], word);
    }
    return changed;
}

}  // namespace

void TCipher_Cast128::SetupKey(std::span<const std::byte> key) {
    Secret<KeyBytes> bytes;
    std::ranges::copy(AsNumbers(key), bytes.begin());
    rounds_ = key.size() <= 10 ? 12 : 16;
    for (int i = 0; i < 32; ++i) {
        const int change = i / 4 % 4;
        if (i % 4 == 0) bytes = Change(bytes, change % 2 == 0 ? OddSteps : EvenSteps);
        const int* indexes = RoundKeyBytes[change][i % 4];
        keys_[i] = ::Mix(bytes, indexes) ^ Box(5 + i % 4, bytes[indexes[4]]);
    }
}

std::uint32_t TCipher_Cast128::Mix(int round, std::uint32_t half) const {
    const std::uint32_t key = keys_[round];
    const int rotation = keys_[16 + round] & 31;
    const auto boxes = [](std::uint32_t x) {
        return std::array{CastBoxes[0][x >> 24], CastBoxes[1][x >> 16 & 255], CastBoxes[2][x >> 8 & 255], CastBoxes[3][x & 255]};
    };
    switch (round % 3) {
        case 0: {
            const auto [a, b, c, d] = boxes(std::rotl(key + half, rotation));
            return ((a ^ b) - c) + d;
        }
        case 1: {
            const auto [a, b, c, d] = boxes(std::rotl(key ^ half, rotation));
            return ((a - b) + c) ^ d;
        }
        default: {
            const auto [a, b, c, d] = boxes(std::rotl(key - half, rotation));
            return ((a + b) ^ c) - d;
        }
    }
}

void TCipher_Cast128::EncryptBlocks(std::span<std::byte> blocks) {
    for (std::size_t i = 0; i < blocks.size(); i += 8) {
        std::uint32_t left = LoadBE<std::uint32_t>(&blocks[i]), right = LoadBE<std::uint32_t>(&blocks[i + 4]);
        for (int round = 0; round < rounds_; ++round) left = std::exchange(right, left ^ Mix(round, right));
        StoreBE<std::uint32_t>(&blocks[i], right);
        StoreBE<std::uint32_t>(&blocks[i + 4], left);
    }
}

void TCipher_Cast128::DecryptBlocks(std::span<std::byte> blocks) {
    for (std::size_t i = 0; i < blocks.size(); i += 8) {
        std::uint32_t left = LoadBE<std::uint32_t>(&blocks[i]), right = LoadBE<std::uint32_t>(&blocks[i + 4]);
        for (int round = rounds_ - 1; round >= 0; --round) left = std::exchange(right, left ^ Mix(round, right));
        StoreBE<std::uint32_t>(&blocks[i], right);
        StoreBE<std::uint32_t>(&blocks[i + 4], left);
    }
}
