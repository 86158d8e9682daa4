/*
 * Computes BLAKE2b digests, with or without a key, over input that comes in pieces. Restart puts
 * the digest and key sizes into the first state word, so changing either means starting a new
 * message. HashCore gathers 128-byte blocks and hands a full one to Compress only when more data
 * follows; HashFinal pads and compresses the one left over with the final mark.
 */
#include <bit>

#include "crypto/QsError.h"
#include "crypto/hash/Hash.h"

namespace {

constexpr auto& InitialValues = Sha512Traits::Initial;

// Ten orders serve twelve rounds: rounds 10 and 11 use rows 0 and 1 again.
constexpr std::uint8_t MessageOrder[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4}, {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13}, {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11}, {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5}, {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0}};

void Mix(std::uint64_t& a, std::uint64_t& b, std::uint64_t& c, std::uint64_t& d, std::uint64_t x, std::uint64_t y) {
    a += b + x;
    d = std::rotr(d ^ a, 32);
    c += d;
    b = std::rotr(b ^ c, 24);
    a += b + y;
    d = std::rotr(d ^ a, 16);
    c += d;
    b = std::rotr(b ^ c, 63);
}

}  // namespace

void THash_Blake2b::Restart(std::size_t keySize) {
    state_ = InitialValues;
    // The digest size lies in the lowest byte and the key size in the next. For 64 bytes without a
    // key the word is XORed with 0x01010040.
    state_[0] ^= 0x01010000 ^ keySize << 8 ^ size_;
    // SetKey relies on these zeros: they fill the block behind a shorter key.
    buffer_.fill(std::byte{0});
    used_ = 0;
    count_ = 0;
}

void THash_Blake2b::SetHashSize(std::size_t size) {
    if (size < 1 || size > MaxHashSize) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    size_ = size;
    Restart(0);
}

void THash_Blake2b::SetKey(std::span<const std::byte> key) {
    if (key.size() > MaxHashSize) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    if (key.empty()) return;
    Restart(key.size());
    std::ranges::copy(key, buffer_.begin());
    // The key counts as a full block whatever its length. It waits like data, so before an empty
    // message it is also the last block.
    used_ = BlockLength;
}

void THash_Blake2b::Compress(const std::byte* block, bool last) {
    std::array<std::uint64_t, 16> m;
    for (std::size_t i = 0; i < m.size(); ++i) m[i] = LoadLE<std::uint64_t>(block + 8 * i);

    std::array<std::uint64_t, 16> v;
    std::ranges::copy(state_, v.begin());
    std::ranges::copy(InitialValues, v.begin() + 8);
    // count_ must already include the bytes of this block, so both callers add to it first.
    v[12] ^= count_;
    if (last) v[14] = ~v[14];

    for (int round = 0; round < 12; ++round) {
        const auto& order = MessageOrder[round % 10];
        for (int i = 0; i < 4; ++i) Mix(v[i], v[i + 4], v[i + 8], v[i + 12], m[order[2 * i]], m[order[2 * i + 1]]);
        // The first four calls mix the columns of v seen as 4 by 4 words, these the diagonals: i =
        // 1 takes v[1], v[6], v[11] and v[12].
        for (int i = 0; i < 4; ++i)
            Mix(v[i], v[(i + 1) % 4 + 4], v[(i + 2) % 4 + 8], v[(i + 3) % 4 + 12], m[order[2 * i + 8]], m[order[2 * i + 9]]);
    }
    for (int i = 0; i < 8; ++i) state_[i] ^= v[i] ^ v[i + 8];
}

// The last block is marked, so a full one waits in the buffer until more arrives.
void THash_Blake2b::HashCore(std::span<const std::byte> data) {
    while (!data.empty()) {
        if (used_ == BlockLength) {
            count_ += BlockLength;
            Compress(buffer_.data(), false);
            used_ = 0;
        }
        const std::size_t taken = std::min(data.size(), BlockLength - used_);
        std::ranges::copy(data.first(taken), buffer_.begin() + used_);
        used_ += taken;
        data = data.subspan(taken);
    }
}

void THash_Blake2b::HashFinal(std::byte* digest) {
    std::fill(buffer_.begin() + used_, buffer_.end(), std::byte{0});
    // Only real bytes are counted, not the zeros behind them.
    count_ += used_;
    Compress(buffer_.data(), true);
    std::memcpy(digest, state_.data(), size_);
}
