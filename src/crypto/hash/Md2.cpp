/*
 * Computes MD2 over input that comes in pieces. HashCore fills a 16-byte buffer and TakeBlock
 * folds each full one into both the state and a running checksum. HashFinal pads the last block,
 * then compresses the checksum as a block of its own before it copies the state out.
 */
#include "crypto/hash/Hash.h"

namespace {

// A permutation drawn from the digits of pi.
// clang-format off
constexpr std::array<std::uint8_t, 256> Substitution{
    41, 46, 67, 201, 162, 216, 124, 1, 61, 54, 84, 161, 236, 240, 6, 19,
    98, 167, 5, 243, 192, 199, 115, 140, 152, 147, 43, 217, 188, 76, 130, 202,
    30, 155, 87, 60, 253, 212, 224, 22, 103, 66, 111, 24, 138, 23, 229, 18,
    190, 78, 196, 214, 218, 158, 222, 73, 160, 251, 245, 142, 187, 47, 238, 122,
    169, 104, 121, 145, 21, 178, 7, 63, 148, 194, 16, 137, 11, 34, 95, 33,
    128, 127, 93, 154, 90, 144, 50, 39, 53, 62, 204, 231, 191, 247, 151, 3,
    255, 25, 48, 179, 72, 165, 181, 209, 215, 94, 146, 42, 172, 86, 170, 198,
    79, 184, 56, 210, 150, 164, 125, 182, 118, 252, 107, 226, 156, 116, 4, 241,
    69, 157, 112, 89, 100, 113, 135, 32, 134, 91, 207, 101, 230, 45, 168, 2,
    27, 96, 37, 173, 174, 176, 185, 246, 28, 70, 97, 105, 52, 64, 126, 15,
    85, 71, 163, 35, 221, 81, 175, 58, 195, 92, 249, 206, 186, 197, 234, 38,
    44, 83, 13, 110, 133, 40, 132, 9, 211, 223, 205, 244, 65, 129, 77, 82,
    106, 220, 55, 200, 108, 193, 171, 250, 36, 225, 123, 8, 12, 189, 177, 74,
    120, 136, 149, 139, 227, 99, 232, 109, 233, 203, 213, 254, 59, 0, 29, 57,
    242, 239, 183, 14, 102, 88, 208, 228, 166, 119, 114, 248, 235, 117, 75, 10,
    49, 68, 80, 180, 143, 237, 31, 26, 219, 153, 141, 51, 159, 17, 131, 20,
};
// clang-format on

}  // namespace

void THash_MD2::Initialize() {
    state_.fill(0);
    checksum_.fill(0);
    used_ = 0;
}

void THash_MD2::Compress(const std::uint8_t* block) {
    // State, block and their XOR side by side. All 48 bytes are stirred, but only the first 16
    // become the new state.
    std::array<std::uint8_t, 48> x;
    for (std::size_t i = 0; i < BlockLength; ++i) {
        x[i] = state_[i];
        x[i + 16] = block[i];
        x[i + 32] = state_[i] ^ block[i];
    }
    std::uint8_t last = 0;
    for (std::uint8_t round = 0; round < 18; ++round) {
        // Each byte is changed by the new value of the one before it, and the last one carries
        // over into the next round.
        for (std::uint8_t& byte : x) last = byte ^= Substitution[last];
        last += round;
    }
    std::copy_n(x.begin(), BlockLength, state_.begin());
}

void THash_MD2::TakeBlock() {
    Compress(buffer_.data());
    std::uint8_t last = checksum_[15];
    // The chain starts from the last checksum byte of the block before, so the order of the blocks
    // counts.
    for (std::size_t i = 0; i < BlockLength; ++i) last = checksum_[i] ^= Substitution[buffer_[i] ^ last];
    used_ = 0;
}

void THash_MD2::HashCore(std::span<const std::byte> data) {
    for (std::uint8_t byte : AsNumbers(data)) {
        buffer_[used_++] = byte;
        if (used_ == BlockLength) TakeBlock();
    }
}

void THash_MD2::HashFinal(std::byte* digest) {
    // From 1 to 16, and also the value of each padding byte: 5 bytes in the buffer are followed by
    // eleven bytes of 11, an empty buffer becomes sixteen of 16.
    const auto missing = static_cast<std::uint8_t>(BlockLength - used_);
    std::fill(buffer_.begin() + used_, buffer_.end(), missing);
    TakeBlock();
    // Must follow TakeBlock, so that the checksum covers the padding. Calling Compress directly
    // keeps the checksum from being added to itself.
    Compress(checksum_.data());
    std::memcpy(digest, state_.data(), state_.size());
}
