/*
 * Xors the ChaCha20 key stream into data in place and computes Poly1305 tags. XorKeyStream builds
 * the state of sixteen words from key, counter and IV, takes as many blocks at once as the
 * processor allows and leaves the number of the next block in counter_. A tag needs BeginMessage
 * first, which spends block 0 on the key of Poly1305, then Authenticate with the ciphertext, then
 * FinishMessage. Poly1305 keeps its sum in three limbs of 64 bits and reduces it fully only in
 * Finish.
 */
#include "crypto/cipher/ChaCha20Poly1305.h"

#include <numeric>
#include <utility>

#include "crypto/ByteUtils.h"
#include "crypto/math/Limbs.h"
#include "runtime/Error.h"

namespace {

constexpr std::size_t BlockSize = 64;
using State = std::array<std::uint32_t, 16>;

// Works on Count blocks at once: a vector holds the same word of each.
template <std::size_t Count> struct Blocks {
    typedef std::uint32_t Lanes __attribute__((vector_size(4 * Count)));
    using Quarter = std::uint32_t __attribute__((vector_size(16)));

    // data[0, Count * BlockSize) ^= key stream. Part of functions for particular processors, hence always inline.
    [[gnu::always_inline]] static inline void XorKeyStream(const State& start, std::byte* data) {
        Lanes first[16], x[16];
        // Adding a scalar to a vector of zeros copies it into every lane.
        for (int i = 0; i < 16; ++i) first[i] = Lanes{} + start[i];
        std::array<std::uint32_t, Count> counters;
        // Only the block counter differs between the lanes: from 5, four lanes count 5, 6, 7, 8.
        std::iota(counters.begin(), counters.end(), start[12]);
        std::memcpy(&first[12], counters.data(), sizeof counters);
        for (int i = 0; i < 16; ++i) x[i] = first[i];
        // Ten passes of two rounds make the twenty of ChaCha20: first the columns of the 4 by 4
        // state, then its diagonals.
        for (int round = 0; round < 10; ++round) {
#pragma GCC unroll 4
            for (int i = 0; i < 4; ++i) QuarterRound(x[i], x[i + 4], x[i + 8], x[i + 12]);
#pragma GCC unroll 4
            // For i = 1 this takes the words 1, 6, 11 and 12.
            for (int i = 0; i < 4; ++i) QuarterRound(x[i], x[(i + 1) % 4 + 4], x[(i + 2) % 4 + 8], x[(i + 3) % 4 + 12]);
        }
        // Without this sum the rounds could be run backwards from the key stream to the key.
        for (int i = 0; i < 16; ++i) x[i] += first[i];
        // Words i to i + 3 are the 16 bytes from 4 * i on in each block, so i = 4 begins at byte
        // 16.
        for (int i = 0; i < 16; i += 4) XorWords(x + i, data + 4 * i, std::make_index_sequence<Count>());
    }

private:
    [[gnu::always_inline]] static inline void QuarterRound(Lanes& a, Lanes& b, Lanes& c, Lanes& d) {
        AddAndTurn<16>(a, b, d);
        AddAndTurn<12>(c, d, b);
        AddAndTurn<8>(a, b, d);
        AddAndTurn<7>(c, d, b);
    }
    template <int Bits> [[gnu::always_inline]] static inline void AddAndTurn(Lanes& sum, const Lanes& addend, Lanes& turned) {
        sum += addend;
        turned ^= sum;
        // Rotates each lane to the left by Bits.
        turned = turned << Bits | turned >> (32 - Bits);
    }

    // Turns four words of all blocks into 16 bytes of each and takes them to their places.
    template <std::size_t... I>
    [[gnu::always_inline]] static inline void XorWords(const Lanes* x, std::byte* data, std::index_sequence<I...>) {
        // Pairs of words, then pairs of pairs, within each quarter of four blocks.
        const Lanes pairs[] = {__builtin_shufflevector(x[0], x[1], (I / 4 * 4 + I % 4 / 2 + I % 2 * Count)...),
                               __builtin_shufflevector(x[2], x[3], (I / 4 * 4 + I % 4 / 2 + I % 2 * Count)...),
                               __builtin_shufflevector(x[0], x[1], (I / 4 * 4 + I % 4 / 2 + I % 2 * Count + 2)...),
                               __builtin_shufflevector(x[2], x[3], (I / 4 * 4 + I % 4 / 2 + I % 2 * Count + 2)...)};
        for (std::size_t block = 0; block < 4; ++block) {
            // Blocks 0 and 1 of a quarter come from the first two vectors of pairs, 2 and 3 from
            // the last two; the odd block of each two takes the upper pairs.
            const Lanes &low = pairs[block / 2 * 2], &high = pairs[block / 2 * 2 + 1];
            const Lanes words = block % 2 == 0
                                    ? __builtin_shufflevector(low, high, (I / 4 * 4 + I % 2 + I % 4 / 2 * Count)...)
                                    : __builtin_shufflevector(low, high, (I / 4 * 4 + I % 2 + I % 4 / 2 * Count + 2)...);
            const auto quarters = std::bit_cast<std::array<Quarter, Count / 4>>(words);
            for (std::size_t i = 0; i < quarters.size(); ++i) {
                // Each 16 bytes of the vector belong to another group of four blocks: with eight
                // lanes, block 1 yields the pieces for blocks 1 and 5, at bytes 64 and 320.
                std::byte* place = data + (4 * i + block) * BlockSize;
                Quarter bytes;
                // Copied by memcpy, since data need not be aligned for a vector.
                std::memcpy(&bytes, place, sizeof bytes);
                bytes ^= quarters[i];
                std::memcpy(place, &bytes, sizeof bytes);
            }
        }
    }
};

// Not inlined, so that WipeStack reaches what they leave.
[[gnu::noinline]] void XorFourBlocks(const State& start, std::byte* data) { Blocks<4>::XorKeyStream(start, data); }
#if defined(__x86_64__)
__attribute__((target("avx2"))) void XorEightBlocks(const State& start, std::byte* data) { Blocks<8>::XorKeyStream(start, data); }
__attribute__((target("avx512f"))) void XorSixteenBlocks(const State& start, std::byte* data) {
    Blocks<16>::XorKeyStream(start, data);
}
#endif

// The way that takes most blocks at once on this processor.
struct WidestWay {
    // Has to match the function below, for the caller moves data and counter on by this number.
    std::size_t Count = 4;
    void (*XorKeyStream)(const State& start, std::byte* data) = XorFourBlocks;
};

WidestWay FindWidestWay() {
#if defined(__x86_64__)
    // Asked from the widest down, as the first match wins. The functions compiled for these
    // targets may run only after this test.
    if (__builtin_cpu_supports("avx512f")) return {16, XorSixteenBlocks};
    if (__builtin_cpu_supports("avx2")) return {8, XorEightBlocks};
#endif
    return {};
}

const WidestWay widest = FindWidestWay();

}  // namespace

TCipher_Chacha20Poly1305::TCipher_Chacha20Poly1305() : TSymmetricAlgorithm(Class) { SetMode(TCipherMode::cmCTR); }

void TCipher_Chacha20Poly1305::SetupKey(std::span<const std::byte> key) {
    // The key has to be 32 bytes long, as Class states, for key_ holds no more.
    std::memcpy(key_.data(), key.data(), key.size());
    counter_ = 0;
}

void TCipher_Chacha20Poly1305::StartFromIV(std::span<const std::byte> iv) {
    if (iv.size() < 12) throw Exception("Invalid Initialization Vector");
    // Only the first 12 bytes count, the nonce that fills words 13 to 15 of the state; a longer IV
    // is cut.
    TSymmetricAlgorithm::StartFromIV(iv.first(12));
    counter_ = 0;
}

void TCipher_Chacha20Poly1305::XorKeyStream(std::span<std::byte> data) {
    Secret<State> state = State{0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};  // "expand 32-byte k"
    std::ranges::copy(key_, &state[4]);
    state[12] = counter_;
    std::memcpy(&state[13], iv_.data(), 12);

    // Whole batches are changed directly in data; what remains goes through a buffer below.
    for (; data.size() >= widest.Count * BlockSize; data = data.subspan(widest.Count * BlockSize)) {
        widest.XorKeyStream(state, data.data());
        state[12] += static_cast<std::uint32_t>(widest.Count);
    }
    while (!data.empty()) {
        Secret<std::array<std::byte, 4 * BlockSize>> keyStream;
        // Xors into the buffer, which therefore has to hold zeros beforehand to become the bare
        // key stream.
        XorFourBlocks(state, keyStream.data());
        const auto piece = data.first(std::min(data.size(), keyStream.size()));
        XorBytes(piece.data(), std::span(keyStream).first(piece.size()));
        // Rounds up to whole blocks: 70 bytes use up two. The rest of a block begun is dropped, so
        // a stream cut into several calls needs multiples of 64 bytes in all but the last.
        state[12] += static_cast<std::uint32_t>((piece.size() + BlockSize - 1) / BlockSize);
        data = data.subspan(piece.size());
    }
    counter_ = state[12];
    // Has to follow the last call that leaves parts of the key stream on the stack.
    WipeStack<4096>();
}

void TCipher_Chacha20Poly1305::BeginMessage() {
    counter_ = 0;
    // Encrypting zeros yields block 0 itself; its first 32 bytes become the key of Poly1305 and
    // the others are dropped. The counter then stands at 1, where the data begins.
    Secret<std::array<std::byte, BlockSize>> first;
    XorKeyStream(first);
    poly_.Start(std::span(first).first<32>());
    if (!PlainPoly1305) poly_.Absorb(aad_, Poly1305::LastBlock::FillWithZeros);
}

void TCipher_Chacha20Poly1305::Authenticate(std::span<const std::byte> ciphertext) {
    // Either form ends a short block, so when the ciphertext comes in pieces, only the last may be
    // no multiple of 16 bytes.
    poly_.Absorb(ciphertext, PlainPoly1305 ? Poly1305::LastBlock::Close : Poly1305::LastBlock::FillWithZeros);
}

void TCipher_Chacha20Poly1305::FinishMessage(std::size_t dataSize) {
    if (!PlainPoly1305) {
        std::array<std::byte, 16> lengths;
        // Both lengths count bytes without the padding. They tell the additional data from the
        // ciphertext, which the zeros alone would not.
        StoreLE<std::uint64_t>(&lengths[0], aad_.size());
        StoreLE<std::uint64_t>(&lengths[8], dataSize);
        poly_.Absorb(lengths, Poly1305::LastBlock::FillWithZeros);
    }
    poly_.Finish(tag_.data());
}

std::array<std::byte, TSymmetricAlgorithm::TagSize> TCipher_Chacha20Poly1305::ComputeTag(std::span<const std::byte> ciphertext) {
    CheckKeySet();
    // Starts again from block 0 of the present IV, and so leaves counter_ at 1 whatever it was
    // before.
    BeginMessage();
    Authenticate(ciphertext);
    FinishMessage(ciphertext.size());
    return tag_;
}

void Poly1305::Start(std::span<const std::byte, 32> key) {
    sum_ = {};
    // Clears the top four bits of each 32-bit word and the lowest two of all but the first, as
    // Poly1305 demands. AbsorbBlock relies on the room this leaves.
    factor_ = {LoadLE<std::uint64_t>(&key[0]) & 0x0ffffffc0fffffff, LoadLE<std::uint64_t>(&key[8]) & 0x0ffffffc0ffffffc};
    // The second half of the key stays out of the products and is added once in Finish.
    addend_ = {LoadLE<std::uint64_t>(&key[16]), LoadLE<std::uint64_t>(&key[24])};
}

void Poly1305::Absorb(std::span<const std::byte> data, LastBlock last) {
    // The 1 is bit 128, set above each whole block.
    for (; data.size() >= 16; data = data.subspan(16)) AbsorbBlock(data.data(), 1);
    // Data that ends on a block boundary, or is empty, adds no further block.
    if (data.empty()) return;
    std::array<std::byte, 16> block{};
    std::ranges::copy(data, block.begin());
    // Three bytes a b c become a b c 1 0 0 and so on, with no bit 128. Filled with zeros, the
    // block counts as a whole one and keeps that bit.
    if (last == LastBlock::Close) block[data.size()] = std::byte{1};
    AbsorbBlock(block.data(), last == LastBlock::Close ? 0 : 1);
}

// sum = (sum + block) * factor modulo 2^130 - 5, kept a little above 130 bits.
void Poly1305::AbsorbBlock(const std::byte* block, std::uint64_t bitAbove) {
    const auto [r0, r1] = factor_;
    auto [h0, h1, h2] = sum_;
    // Adds a number of 128 bits and carries into h2, which has room to spare.
    const auto add = [&h0 = h0, &h1 = h1, &h2 = h2](Limb low, Limb high) {
        WideLimb sum = WideLimb{h0} + low;
        h0 = static_cast<Limb>(sum);
        sum = WideLimb{h1} + high + (sum >> 64);
        h1 = static_cast<Limb>(sum);
        h2 += static_cast<Limb>(sum >> 64);
    };
    add(LoadLE<Limb>(block), LoadLE<Limb>(block + 8));
    h2 += bitAbove;

    // The factor has its upper bits clear, so these sums stay within 128 bits.
    const WideLimb d0 = WideLimb{h0} * r0;
    // Multiplication by columns: d0 to d3 stand for the powers 0, 64, 128 and 192 of two, and each
    // takes the carry of the one before.
    const WideLimb d1 = WideLimb{h0} * r1 + WideLimb{h1} * r0 + (d0 >> 64);
    const WideLimb d2 = WideLimb{h1} * r1 + WideLimb{h2} * r0 + (d1 >> 64);
    const Limb d3 = h2 * r1 + static_cast<Limb>(d2 >> 64);

    // What lies above bit 130 comes back five times: four times as it stands, once two bits lower.
    h0 = static_cast<Limb>(d0);
    h1 = static_cast<Limb>(d1);
    // Bits 128 and 129 stay; all from bit 130 on is folded back.
    h2 = static_cast<Limb>(d2) & 3;
    // 2^130 leaves 5 modulo 2^130 - 5. With its lowest two bits cleared, this limb and d3 are
    // already four times the part above.
    const Limb above = static_cast<Limb>(d2) & ~Limb{3};
    add(above, d3);
    add(above >> 2 | d3 << 62, d3 >> 2);
    sum_ = {h0, h1, h2};
}

void Poly1305::Finish(std::byte* tag) {
    // The sum is below twice 2^130 - 5, so it is taken off at most once.
    constexpr Limb five[3] = {5};
    Limb result[3];
    // Adding 5 reaches bit 130 exactly when the sum is at least 2^130 - 5. For 2^130 - 3 it gives
    // 2^130 + 2, whose lower bits are the remainder 2.
    AddLimbs(result, sum_.data(), five, 3);
    SelectLimbs(result, result[2] >> 2, result, sum_.data(), 2);
    // Works modulo 2^128: the carry out of the second limb is dropped.
    AddLimbs(result, result, addend_.data(), 2);
    std::memcpy(tag, result, 16);
}
