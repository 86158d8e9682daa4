/*
 * Encrypts with ChaCha20, four blocks at a time, and authenticates with Poly1305. Block 0 of a
 * message's key stream supplies the one-time key of Poly1305, so the data starts at block 1.
 * BeginMessage, Authenticate and FinishMessage have to run in this order, and counter_ carries the
 * position in the key stream from call to call. With PlainPoly1305 the tag covers the ciphertext
 * alone, without associated data and lengths.
 */
#include "crypto/ChaCha20Poly1305.h"

#include "crypto/ByteUtils.h"
#include "runtime/Error.h"

namespace {

// One word of four blocks at once.
using Lanes = std::uint32_t __attribute__((vector_size(16)));
constexpr std::size_t BlockSize = 64, LaneCount = 4;
using State = std::array<Lanes, 16>;

// The shift must lie between 1 and 31, as shifting a 32-bit lane by 32 is undefined.
Lanes RotateLeft(Lanes value, int shift) { return value << shift | value >> (32 - shift); }

void QuarterRound(Lanes& a, Lanes& b, Lanes& c, Lanes& d) {
    a += b;
    d = RotateLeft(d ^ a, 16);
    c += d;
    b = RotateLeft(b ^ c, 12);
    a += b;
    d = RotateLeft(d ^ a, 8);
    c += d;
    b = RotateLeft(b ^ c, 7);
}

void MakeBlocks(const State& start, std::byte* keyStream) {
    State x = start;
    for (int round = 0; round < 10; ++round) {
        for (int i = 0; i < 4; ++i) QuarterRound(x[i], x[i + 4], x[i + 8], x[i + 12]);
        // The first loop mixes the columns of the 4 by 4 state, this one its diagonals: i = 1
        // takes words 1, 6, 11 and 12. Ten such pairs make the twenty rounds.
        for (int i = 0; i < 4; ++i) QuarterRound(x[i], x[(i + 1) % 4 + 4], x[(i + 2) % 4 + 8], x[(i + 3) % 4 + 12]);
    }
    for (std::size_t word = 0; word < x.size(); ++word) {
        // Without adding the start, the rounds could be run backwards from the key stream to the
        // key.
        x[word] += start[word];
        for (std::size_t lane = 0; lane < LaneCount; ++lane)
            StoreLE<std::uint32_t>(keyStream + lane * BlockSize + 4 * word, x[word][lane]);
    }
}

}  // namespace

TCipher_Chacha20Poly1305::TCipher_Chacha20Poly1305() : TSymmetricAlgorithm(Class) { SetMode(TCipherMode::cmCTR); }

void TCipher_Chacha20Poly1305::SetupKey(std::span<const std::byte> key) {
    std::memcpy(key_.data(), key.data(), key.size());
    counter_ = 0;
}

void TCipher_Chacha20Poly1305::StartFromIV(std::span<const std::byte> iv) {
    // Of a longer IV only the first 12 bytes count.
    if (iv.size() < 12) throw Exception("Invalid Initialization Vector");
    TSymmetricAlgorithm::StartFromIV(iv.first(12));
    counter_ = 0;
}

void TCipher_Chacha20Poly1305::XorKeyStream(std::span<std::byte> data) {
    State state{};
    const std::array<std::uint32_t, 4> constants{0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};  // "expand 32-byte k"
    // Adding a number to a vector adds it to each lane, so all four blocks start with the same
    // words.
    for (int i = 0; i < 4; ++i) state[i] += constants[i];
    for (int i = 0; i < 8; ++i) state[4 + i] += key_[i];
    for (int i = 0; i < 3; ++i) state[13 + i] += LoadLE<std::uint32_t>(&iv_[4 * i]);

    std::array<std::byte, LaneCount * BlockSize> keyStream;
    while (!data.empty()) {
        const auto piece = data.first(std::min(data.size(), keyStream.size()));
        // Only the block number differs between the lanes: counter_ = 5 makes blocks 5, 6, 7 and
        // 8.
        state[12] = Lanes{0, 1, 2, 3} + counter_;
        MakeBlocks(state, keyStream.data());
        XorBytes(piece.data(), std::span(keyStream).first(piece.size()));
        // A block begun counts as used: 100 bytes take (100 + 63) / 64 = 2 blocks. When a message
        // comes in several calls, each but the last must therefore be a multiple of 64 bytes.
        counter_ += static_cast<std::uint32_t>((piece.size() + BlockSize - 1) / BlockSize);
        data = data.subspan(piece.size());
    }
}

void TCipher_Chacha20Poly1305::BeginMessage() {
    counter_ = 0;
    std::array<std::byte, BlockSize> first{};
    // XOR over zeros leaves the bare key stream. Half of it becomes the key, and counter_ is 1
    // afterwards.
    XorKeyStream(first);
    poly_.Start(std::span(first).first<32>());
    Wipe(first);
    if (!PlainPoly1305) poly_.Absorb(aad_, Poly1305::LastBlock::FillWithZeros);
}

// Ciphertext may come in pieces, but each except the last must be a multiple of 16 bytes, because
// Absorb ends a partial block at once.
void TCipher_Chacha20Poly1305::Authenticate(std::span<const std::byte> ciphertext) {
    poly_.Absorb(ciphertext, PlainPoly1305 ? Poly1305::LastBlock::Close : Poly1305::LastBlock::FillWithZeros);
}

void TCipher_Chacha20Poly1305::FinishMessage(std::size_t dataSize) {
    if (!PlainPoly1305) {
        std::array<std::byte, 16> lengths;
        // The zeros that fill up blocks could be taken for data; the lengths tell them apart.
        StoreLE<std::uint64_t>(&lengths[0], aad_.size());
        StoreLE<std::uint64_t>(&lengths[8], dataSize);
        poly_.Absorb(lengths, Poly1305::LastBlock::FillWithZeros);
    }
    poly_.Finish(tag_.data());
}

std::array<std::byte, TSymmetricAlgorithm::TagSize> TCipher_Chacha20Poly1305::ComputeTag(std::span<const std::byte> ciphertext) {
    CheckKeySet();
    BeginMessage();
    Authenticate(ciphertext);
    FinishMessage(ciphertext.size());
    return tag_;
}

void Poly1305::Start(std::span<const std::byte, 32> key) {
    sum_ = {};
    // The masks clear the top four bits of both halves, which AbsorbBlock relies on to keep its
    // sums from overflowing.
    factor_ = {LoadLE<std::uint64_t>(&key[0]) & 0x0ffffffc0fffffff, LoadLE<std::uint64_t>(&key[8]) & 0x0ffffffc0ffffffc};
    addend_ = {LoadLE<std::uint64_t>(&key[16]), LoadLE<std::uint64_t>(&key[24])};
}

void Poly1305::Absorb(std::span<const std::byte> data, LastBlock last) {
    for (; data.size() >= 16; data = data.subspan(16)) AbsorbBlock(data.data(), 1);
    if (data.empty()) return;
    std::array<std::byte, 16> block{};
    std::ranges::copy(data, block.begin());
    // A remainder of 5 bytes gets its 1 in byte 5 when closed. Filled with zeros, it counts as a
    // whole block, with the 1 above all 16 bytes.
    if (last == LastBlock::Close) block[data.size()] = std::byte{1};
    AbsorbBlock(block.data(), last == LastBlock::Close ? 0 : 1);
}

// sum = (sum + block) * factor modulo 2^130 - 5, kept a little above 130 bits.
void Poly1305::AbsorbBlock(const std::byte* block, std::uint64_t bitAbove) {
    using Wide = unsigned __int128;
    const auto [r0, r1] = factor_;
    auto [h0, h1, h2] = sum_;

    Wide carry = Wide{h0} + LoadLE<std::uint64_t>(block);
    h0 = static_cast<std::uint64_t>(carry);
    carry = Wide{h1} + LoadLE<std::uint64_t>(block + 8) + (carry >> 64);
    h1 = static_cast<std::uint64_t>(carry);
    h2 += static_cast<std::uint64_t>(carry >> 64) + bitAbove;

    // The factor has its upper bits clear, so these sums stay within 128 bits.
    const Wide d0 = Wide{h0} * r0;
    const Wide d1 = Wide{h0} * r1 + Wide{h1} * r0 + (d0 >> 64);
    const Wide d2 = Wide{h1} * r1 + Wide{h2} * r0 + (d1 >> 64);
    // h2 has only a few bits and r1 is below 2^60, so this product fits into 64 bits.
    const std::uint64_t d3 = h2 * r1 + static_cast<std::uint64_t>(d2 >> 64);

    // What lies above bit 130 comes back five times: four times as it stands, once two bits lower.
    const std::uint64_t top = static_cast<std::uint64_t>(d2);
    const Wide above = Wide{d3} << 64 | (top & ~std::uint64_t{3});
    const Wide low = Wide{static_cast<std::uint64_t>(d1)} << 64 | static_cast<std::uint64_t>(d0);
    Wide sum = low + above;
    // An unsigned sum smaller than what went into it has wrapped; the comparison yields the carry.
    h2 = (top & 3) + (sum < low);
    const Wide quarter = above >> 2;
    sum += quarter;
    h2 += sum < quarter;
    sum_ = {static_cast<std::uint64_t>(sum), static_cast<std::uint64_t>(sum >> 64), h2};
}

void Poly1305::Finish(std::byte* tag) {
    using Wide = unsigned __int128;
    const Wide low = Wide{sum_[1]} << 64 | sum_[0];
    // The sum is below twice 2^130 - 5, so it is taken off at most once.
    const Wide less = low + 5;
    // Adding 5 carries into bit 130, which is the 4 of the upper word, exactly when the sum is at
    // least 2^130 - 5.
    const bool isAbove = sum_[2] + (less < low) >= 4;
    const Wide reduced = (isAbove ? less : low) + (Wide{addend_[1]} << 64 | addend_[0]);
    std::memcpy(tag, &reduced, 16);
}
