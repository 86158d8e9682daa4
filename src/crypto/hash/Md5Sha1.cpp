/*
 * Holds the compression functions of MD4, MD5 and SHA-1 and the class that runs the last two side
 * by side. Each function takes whole 64-byte blocks, works on copies of the state words and adds
 * the results to the state after each block; splitting and padding the message happens elsewhere.
 * SHA-1 has two versions with the same result, and Sha1Traits::Compress chooses between them by
 * what the processor offers.
 */
#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include <bit>

#include "crypto/hash/Hash.h"

// MD4, MD5 and SHA-1: broken for signatures, needed for old servers, keys and the MACs built on them.

namespace {

// Copying works for any alignment and takes the words in the machine's own byte order, which on a
// little-endian one is the order MD4 and MD5 want.
template <class Word> std::array<Word, 16> LoadBlock(const std::byte* block) {
    std::array<Word, 16> words;
    std::memcpy(words.data(), block, sizeof words);
    return words;
}

// One constant for each of the 64 steps: the whole part of 2^32 times |sin(i + 1)|, in radians.
constexpr std::array<std::uint32_t, 64> Md5Sines{
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501, 0x698098d8, 0x8b44f7af,
    0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821, 0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa,
    0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8, 0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8,
    0x676f02d9, 0x8d2a4c8a, 0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665, 0xf4292244, 0x432aff97,
    0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1, 0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1,
    0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};

}  // namespace

// 48 steps in three rounds of 16. Every round uses each word of the block once, in the order of
// its row.
void Md4Traits::Compress(std::array<Word, 4>& state, const std::byte* blocks, std::size_t count) {
    static constexpr int Order[3][16] = {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
                                         {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
                                         {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}};
    static constexpr int Shift[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
    for (; count > 0; --count, blocks += 64) {
        const auto words = LoadBlock<Word>(blocks);
        // Copies, not references: state keeps the old values until they are added at the end.
        auto [a, b, c, d] = state;
#pragma GCC unroll 48
        for (int i = 0; i < 48; ++i) {
            const int round = i / 16;
            // The first round picks bits of c where b is set and of d elsewhere, the second takes
            // the majority of the three, the third their parity.
            const Word mix = round == 0   ? (d ^ (b & (c ^ d)))
                             : round == 1 ? ((b & c) | (d & (b | c))) + 0x5a827999
                                          : (b ^ c ^ d) + 0x6ed9eba1;
            const Word next = std::rotl(a + mix + words[Order[round][i % 16]], Shift[round][i % 4]);
            // The four words change roles instead of places in the formula, so one line of
            // arithmetic serves all steps.
            a = d;
            d = c;
            c = b;
            b = next;
        }
        state[0] += a;
        state[1] += b;
        state[2] += c;
        state[3] += d;
    }
}

void Md5Traits::Compress(std::array<Word, 4>& state, const std::byte* blocks, std::size_t count) {
    static constexpr int Shift[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    // The word for a step is computed, not looked up: step 17 is in round 1 and takes (1 + 17 * 5)
    // % 16 = 6. Using i instead of i % 16 changes nothing, as 16 times any step is a multiple of
    // 16.
    static constexpr int Step[4] = {1, 5, 3, 7}, Start[4] = {0, 1, 5, 0};
    for (; count > 0; --count, blocks += 64) {
        const auto words = LoadBlock<Word>(blocks);
        auto [a, b, c, d] = state;
#pragma GCC unroll 64
        for (int i = 0; i < 64; ++i) {
            const int round = i / 16;
            const Word mix = round == 0   ? d ^ (b & (c ^ d))
                             : round == 1 ? c ^ (d & (b ^ c))
                             : round == 2 ? b ^ c ^ d
                                          : c ^ (b | ~d);
            const Word word = words[(Start[round] + i * Step[round]) % 16];
            // Unlike in MD4, b is added after the rotation.
            const Word next = b + std::rotl(a + mix + Md5Sines[i] + word, Shift[round][i % 4]);
            a = d;
            d = c;
            c = b;
            b = next;
        }
        state[0] += a;
        state[1] += b;
        state[2] += c;
        state[3] += d;
    }
}

void Sha1Traits::CompressPlain(std::array<Word, 5>& state, const std::byte* blocks, std::size_t count) {
    for (; count > 0; --count, blocks += 64) {
        std::array<Word, 16> w;
        // SHA-1 reads its words in big-endian order, so the plain copy of LoadBlock would not do.
        for (int i = 0; i < 16; ++i) w[i] = LoadBE<Word>(blocks + 4 * i);
        auto [a, b, c, d, e] = state;
#pragma GCC unroll 80
        for (int i = 0; i < 80; ++i) {
            // The 80 schedule words live in a ring of 16, each overwriting the one 16 steps back.
            // The offsets 13, 8 and 2 mean 3, 8 and 14 steps back: step 16 joins w[13], w[8], w[2]
            // and w[0] into w[0].
            if (i >= 16) w[i % 16] = std::rotl(w[(i + 13) % 16] ^ w[(i + 8) % 16] ^ w[(i + 2) % 16] ^ w[i % 16], 1);
            const Word mix = i < 20   ? (d ^ (b & (c ^ d))) + 0x5a827999
                             : i < 40 ? (b ^ c ^ d) + 0x6ed9eba1
                             : i < 60 ? ((b & c) | (d & (b | c))) + 0x8f1bbcdc
                                      : (b ^ c ^ d) + 0xca62c1d6;
            const Word next = std::rotl(a, 5) + mix + e + w[i % 16];
            e = d;
            d = c;
            c = std::rotl(b, 30);
            b = a;
            a = next;
        }
        state[0] += a;
        state[1] += b;
        state[2] += c;
        state[3] += d;
        state[4] += e;
    }
}

#if defined(__x86_64__)
namespace {

// Lets these functions use the instructions even if the rest is built without them, so they may
// run only after HasShaInstructions has said yes.
#define SHA_CODE __attribute__((target("sha,sse4.1")))

// The instructions do four rounds at a time. They hold a to d, and e inside a vector with the words of the message.
struct Sha1Lanes {
    // The order is reversed: a lies in the highest lane of abcd, and e in the highest lane of its
    // vector.
    __m128i abcd, e;
    __m128i w[4];
};

// Five times four of the 80 rounds: those that share a function.
template <int Function> SHA_CODE void DoTwentyRounds(Sha1Lanes& x, const std::byte* block) {
    // Reverses all 16 bytes, which makes each word big-endian and also puts the first word into
    // the highest lane.
    const __m128i bigEndian = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
#pragma GCC unroll 5
    // Here i counts groups of four rounds, 0 to 19 over the four calls, so the calls must come in
    // the order of Function.
    for (int i = 5 * Function; i < 5 * Function + 5; ++i) {
        __m128i& now = x.w[i % 4];
        if (i < 4) {
            now = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(block) + i), bigEndian);
        } else {
            // The same ring as in the plain code, in vectors of four words: `now` holds the words
            // of 16 rounds back, and the other three follow it in age.
            const __m128i older = _mm_xor_si128(_mm_sha1msg1_epu32(now, x.w[(i + 1) % 4]), x.w[(i + 2) % 4]);
            now = _mm_sha1msg2_epu32(older, x.w[(i + 3) % 4]);
        }
        // Only the very first group gets e as it is. Later x.e holds an older abcd, whose a,
        // rotated by 30, is the e that is due.
        const __m128i sum = i == 0 ? _mm_add_epi32(x.e, now) : _mm_sha1nexte_epu32(x.e, now);
        // Must come before the next line, which overwrites the a that becomes e a group later.
        x.e = x.abcd;
        x.abcd = _mm_sha1rnds4_epu32(x.abcd, sum, Function);
    }
}

SHA_CODE void CompressByInstructions(std::array<std::uint32_t, 5>& state, const std::byte* block, std::size_t count) {
    Sha1Lanes x;
    // 0x1B turns the order of the four words round, here and again when they are stored.
    x.abcd = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(state.data())), 0x1B);
    x.e = _mm_set_epi32(static_cast<int>(state[4]), 0, 0, 0);
    for (; count > 0; --count, block += 64) {
        const __m128i abcdBefore = x.abcd, eBefore = x.e;
        DoTwentyRounds<0>(x, block);
        DoTwentyRounds<1>(x, block);
        DoTwentyRounds<2>(x, block);
        DoTwentyRounds<3>(x, block);
        x.abcd = _mm_add_epi32(x.abcd, abcdBefore);
        // x.e still holds abcd from before the last group, so this both makes the final e out of
        // its a and adds the old e.
        x.e = _mm_sha1nexte_epu32(x.e, eBefore);
    }
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state.data()), _mm_shuffle_epi32(x.abcd, 0x1B));
    state[4] = static_cast<std::uint32_t>(_mm_extract_epi32(x.e, 3));
}

}  // namespace
#endif

void Sha1Traits::Compress(std::array<Word, 5>& state, const std::byte* blocks, std::size_t count) {
#if defined(__x86_64__)
    if (HasShaInstructions()) return CompressByInstructions(state, blocks, count);
#endif
    CompressPlain(state, blocks, count);
}

void TMD5SHA1CryptoServiceProvider::Initialize() {
    md5_.Initialize();
    sha1_.Initialize();
}

void TMD5SHA1CryptoServiceProvider::HashCore(std::span<const std::byte> data) {
    md5_.TransformBlock(data);
    sha1_.TransformBlock(data);
}

void TMD5SHA1CryptoServiceProvider::HashFinal(std::byte* digest) {
    // MD5 takes the first 16 bytes and SHA-1 the 20 behind them; the digest must have room for 36.
    const auto behind = std::ranges::copy(md5_.TransformFinalBlock(), digest).out;
    std::ranges::copy(sha1_.TransformFinalBlock(), behind);
}
