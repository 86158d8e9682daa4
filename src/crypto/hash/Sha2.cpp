/*
 * Compresses message blocks into the eight chaining words of SHA-256 and SHA-512.
 * Sha256Traits::Compress takes the processor's SHA instructions when a flag set at startup allows
 * it, otherwise the plain loop; Sha512Traits::Compress has the plain loop alone. In the plain
 * loops Rounds copies the state, takes constant plus message word once a round, and is added back
 * to the state at the end. The message schedule lives in a window of sixteen words, overwritten as
 * the rounds go on.
 */
#if defined(__x86_64__)
#include <cpuid.h>
#include <immintrin.h>
#endif

#include <bit>

#include "crypto/hash/Hash.h"

namespace {

// Fractions of the cube roots of the first 80 primes. SHA-256 uses the upper halves of the first 64.
constexpr std::array<std::uint64_t, 80> RoundConstants{
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc, 0x3956c25bf348b538, 0x59f111f1b605d019,
    0x923f82a4af194f9b, 0xab1c5ed5da6d8118, 0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694, 0xe49b69c19ef14ad2, 0xefbe4786384f25e3,
    0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65, 0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5,
    0x983e5152ee66dfab, 0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4, 0xc6e00bf33da88fc2, 0xd5a79147930aa725,
    0x06ca6351e003826f, 0x142929670a0e6e70, 0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df,
    0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b, 0xa2bfe8a14cf10364, 0xa81a664bbc423001,
    0xc24b8b70d0f89791, 0xc76c51a30654be30, 0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8,
    0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8, 0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb,
    0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3, 0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b, 0xca273eceea26619c, 0xd186b8c721c0c207,
    0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178, 0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b,
    0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc, 0x431d67c49c100d4c, 0x4cc5d4becb3e42b6, 0x597f299cfc657e2a,
    0x5fcb6fab3ad6faec, 0x6c44198c4a475817,
};

// Computed at compile time: 0x428a2f98d728ae22 becomes 0x428a2f98.
constexpr auto RoundConstants32 = [] {
    std::array<std::uint32_t, 64> halves{};
    for (std::size_t i = 0; i < halves.size(); ++i) halves[i] = static_cast<std::uint32_t>(RoundConstants[i] >> 32);
    return halves;
}();

// The small functions end in a shift, not a third rotation, so the low bits of that term are lost
// on purpose.
struct Sha256Functions {
    static std::uint32_t BigSigma0(std::uint32_t x) { return std::rotr(x, 2) ^ std::rotr(x, 13) ^ std::rotr(x, 22); }
    static std::uint32_t BigSigma1(std::uint32_t x) { return std::rotr(x, 6) ^ std::rotr(x, 11) ^ std::rotr(x, 25); }
    static std::uint32_t SmallSigma0(std::uint32_t x) { return std::rotr(x, 7) ^ std::rotr(x, 18) ^ (x >> 3); }
    static std::uint32_t SmallSigma1(std::uint32_t x) { return std::rotr(x, 17) ^ std::rotr(x, 19) ^ (x >> 10); }
};

// Only the functions of the rounds are here. The two for the schedule work on pairs of words and
// are written out in CompressBlock.
struct Sha512Functions {
    static std::uint64_t BigSigma0(std::uint64_t x) { return std::rotr(x, 28) ^ std::rotr(x, 34) ^ std::rotr(x, 39); }
    static std::uint64_t BigSigma1(std::uint64_t x) { return std::rotr(x, 14) ^ std::rotr(x, 18) ^ std::rotr(x, 41); }
};

// The chaining words in the course of a block.
template <class Functions, class Word> struct Rounds {
    // bc has to start as b ^ c, because Next expects it from the round before.
    explicit Rounds(const std::array<Word, 8>& state)
        : a(state[0]), b(state[1]), c(state[2]), d(state[3]), e(state[4]), f(state[5]), g(state[6]), h(state[7]), bc(b ^ c) {}

    // One round, with the sum of its constant and its word of the message. Parts are added in the order in which they are known.
    [[gnu::always_inline]] void Next(Word sum) {
        // The middle term takes the bit of f where e has a 1 and the bit of g where e has a 0.
        const Word t1 = (h + sum) + (g ^ (e & (f ^ g))) + Functions::BigSigma1(e);
        // The second term of t2 is the majority of a, b and c: b stands unless it differs from
        // both others. As a and b become b and c of the next round, ab is the next bc and is not
        // computed twice.
        const Word ab = a ^ b, t2 = Functions::BigSigma0(a) + (b ^ (ab & bc));
        bc = ab;
        // The words move down by one place, last first, so that none is overwritten before it is
        // read. e needs the old d and therefore comes before d = c.
        h = g;
        g = f;
        f = e;
        e = d + t1;
        d = c;
        c = b;
        b = a;
        a = t1 + t2;
    }
    // The state must still be that from before the block, since the sum of both, modulo the word
    // size, is the result.
    void AddTo(std::array<Word, 8>& state) const {
        const Word words[] = {a, b, c, d, e, f, g, h};
        for (std::size_t i = 0; i < 8; ++i) state[i] += words[i];
    }

    Word a, b, c, d, e, f, g, h, bc;
};

void CompressBlock(std::array<std::uint32_t, 8>& state, const std::byte* block) {
    using F = Sha256Functions;
    std::array<std::uint32_t, 16> w;
    for (std::size_t i = 0; i < 16; ++i) w[i] = LoadBE<std::uint32_t>(block + 4 * i);
    Rounds<F, std::uint32_t> rounds(state);
    for (std::size_t base = 0; base < 64; base += 16) {
#pragma GCC unroll 16
        for (std::size_t i = 0; i < 16; ++i) {
            // w[i] still holds the word from sixteen back; the other indexes are 15, 7 and 2 back.
            // Word 16 comes from words 0, 1, 9 and 14. For word 18 the index 14 places on wraps to
            // w[0], which already holds word 16, so the order of i matters.
            if (base != 0) w[i] += F::SmallSigma0(w[(i + 1) % 16]) + w[(i + 9) % 16] + F::SmallSigma1(w[(i + 14) % 16]);
            rounds.Next(RoundConstants32[base + i] + w[i]);
        }
    }
    rounds.AddTo(state);
}

// Vectors make two words of the message schedule at a time, beside the rounds.
typedef std::uint64_t WordPair __attribute__((vector_size(16)));

// Bits must be from 1 to 63, as a shift by the whole width is not defined.
template <int Bits> WordPair RotateRight(WordPair pair) { return pair >> Bits | pair << (64 - Bits); }
// Index 2 counts on into the second vector: (w0, w1) and (w2, w3) give (w1, w2).
WordPair Straddle(WordPair first, WordPair second) { return __builtin_shufflevector(first, second, 1, 2); }

void CompressBlock(std::array<std::uint64_t, 8>& state, const std::byte* block) {
    WordPair w[8];
    for (int i = 0; i < 8; ++i) w[i] = WordPair{LoadBE<std::uint64_t>(block + 16 * i), LoadBE<std::uint64_t>(block + 16 * i + 8)};
    Rounds<Sha512Functions, std::uint64_t> rounds(state);
    for (std::size_t base = 0; base < 80; base += 16) {
#pragma GCC unroll 8
        for (std::size_t i = 0; i < 8; ++i) {
            WordPair constants;
            std::memcpy(&constants, &RoundConstants[base + 2 * i], sizeof constants);
            // Taken before w[i] is overwritten: the rounds below need the present words, while the
            // update makes those of sixteen rounds later.
            const WordPair sums = w[i] + constants;
            // The last sixteen rounds have no successors, so their words are left alone.
            if (base < 64) {  // for the next sixteen
                // With i = 0, x is words 1 and 2, y is words 14 and 15, and the middle term is
                // words 9 and 10, which makes words 16 and 17. Two at a time works because no word
                // depends on the one directly before it.
                const WordPair x = Straddle(w[i], w[(i + 1) % 8]), y = w[(i + 7) % 8];
                w[i] += (RotateRight<1>(x) ^ RotateRight<8>(x) ^ x >> 7) + Straddle(w[(i + 4) % 8], w[(i + 5) % 8]) +
                        (RotateRight<19>(y) ^ RotateRight<61>(y) ^ y >> 6);
            }
            rounds.Next(sums[0]);
            rounds.Next(sums[1]);
        }
    }
    rounds.AddTo(state);
}

#if defined(__x86_64__)
// The instructions hold the chaining words as (a b e f) and (c d g h) and do two rounds at a time.
__attribute__((target("sha,sse4.1"))) void CompressByInstructions(std::array<std::uint32_t, 8>& state, const std::byte* block,
                                                                  std::size_t count) {
    // Reverses the bytes within each of the four 32-bit lanes.
    const __m128i bigEndian = _mm_set_epi64x(0x0c0d0e0f08090a0b, 0x0405060700010203);
    // From the lowest lane up this gives b a d c, and the next line h g f e.
    const __m128i dcba = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(&state[0])), 0xB1);
    const __m128i hgfe = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(&state[4])), 0x1B);
    // From the lowest lane up, the two vectors now hold f e b a and h g d c, as the round
    // instruction expects them.
    __m128i abef = _mm_alignr_epi8(dcba, hgfe, 8);
    __m128i cdgh = _mm_blend_epi16(hgfe, dcba, 0xF0);

    for (; count > 0; --count, block += 64) {
        const __m128i abefBefore = abef, cdghBefore = cdgh;
        __m128i w[4];
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) {
            __m128i& now = w[i % 4];
            if (i < 4) {
                now = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(block) + i), bigEndian);
            } else {
                // For i = 4 this makes words 16 to 19: `now` holds words 0 to 3 and sevenBack is
                // words 9 to 12. The last instruction also feeds words 16 and 17 into 18 and 19,
                // which need them.
                const __m128i last = w[(i + 3) % 4];
                const __m128i sevenBack = _mm_alignr_epi8(last, w[(i + 2) % 4], 4);
                now = _mm_sha256msg2_epu32(_mm_add_epi32(_mm_sha256msg1_epu32(now, w[(i + 1) % 4]), sevenBack), last);
            }
            const __m128i constants = _mm_loadu_si128(reinterpret_cast<const __m128i*>(&RoundConstants32[4 * i]));
            const __m128i sum = _mm_add_epi32(now, constants);
            // The instruction returns the new (a b e f), and the old one serves as the new (c d g
            // h). So the two variables swap roles here and swap back on the next line, which uses
            // the upper two sums, moved down by the shuffle.
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0E));
        }
        abef = _mm_add_epi32(abef, abefBefore);
        cdgh = _mm_add_epi32(cdgh, cdghBefore);
    }

    // Undoes the arrangement from the start: the lanes become a b e f and g h c d, and the two
    // stores join their halves to a b c d and e f g h.
    const __m128i feba = _mm_shuffle_epi32(abef, 0x1B);
    const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xB1);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(&state[0]), _mm_blend_epi16(feba, dchg, 0xF0));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(&state[4]), _mm_alignr_epi8(dchg, feba, 8));
}
#endif

}  // namespace

#if defined(__x86_64__)
// Not every compiler knows "sha" in __builtin_cpu_supports.
static const bool hasShaInstructions = [] {
    // The instructions are used only with SSE4.1 as well, since CompressByInstructions is built
    // for both. Until this initializer has run the flag is false, so a hash made during earlier
    // static initialization takes the plain path.
    unsigned a, b = 0, c, d;
    return __get_cpuid_count(7, 0, &a, &b, &c, &d) && (b & bit_SHA) != 0 && __builtin_cpu_supports("sse4.1");
}();
#endif

bool HasShaInstructions() {
#if defined(__x86_64__)
    return hasShaInstructions;
#else
    return false;
#endif
}

void Sha256Traits::CompressPlain(std::array<Word, 8>& state, const std::byte* blocks, std::size_t count) {
    for (; count > 0; --count, blocks += 64) CompressBlock(state, blocks);
}

// Both ways leave the same state, so a message may be hashed partly by one and partly by the
// other. A count of 0 changes nothing.
void Sha256Traits::Compress(std::array<Word, 8>& state, const std::byte* blocks, std::size_t count) {
#if defined(__x86_64__)
    if (HasShaInstructions()) return CompressByInstructions(state, blocks, count);
#endif
    CompressPlain(state, blocks, count);
}

// The 64-bit state selects the CompressBlock for blocks of 128 bytes.
void Sha512Traits::Compress(std::array<Word, 8>& state, const std::byte* blocks, std::size_t count) {
    for (; count > 0; --count, blocks += 128) CompressBlock(state, blocks);
}
