/*
 * Does AES and GHASH with the instructions of the processor, on x86-64 and AArch64, over round
 * keys expanded elsewhere. Counter mode and GHASH take 16 blocks at a time where x86-64 has the
 * wide instructions; otherwise, and for what is left, blocks go in eights and then singly. GHASH
 * needs the powers that InitGHash lays out, highest first, so that a whole group shares one
 * reduction. The functions are for use only where HasAesInstructions says yes; a build without
 * these instructions has empty ones and answers no.
 */
#include "crypto/cipher/AesHardware.h"

#include "runtime/Bytes.h"

#if defined(__x86_64__)
#include <cpuid.h>

#include "crypto/cipher/AesInstructionsX86.h"
#elif defined(__aarch64__)
#include "crypto/cipher/AesInstructionsArm.h"
#endif

#if defined(AES_CODE)

namespace {

// So many blocks at once hide the time each instruction takes.
constexpr int Lanes = 8;

// Takes all lanes through a round before the next one begins. Only the first Count lanes are read
// or written. Decryption expects the round keys reversed and unmixed, as ExpandKey leaves them in
// keys.Decrypt.
template <bool Encrypts, int Count> AES_INLINE void CryptLanes(const AesKeys& keys, Block (&lanes)[Lanes]) {
    const std::uint32_t* key = (Encrypts ? keys.Encrypt : keys.Decrypt).data();
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = Xor(lanes[i], Load(key));
    for (int round = 1; round < keys.Rounds; ++round) {
        const Block roundKey = Load(key + 4 * round);
#pragma GCC unroll 8
        for (int i = 0; i < Count; ++i) lanes[i] = Encrypts ? EncryptRound(lanes[i], roundKey) : DecryptRound(lanes[i], roundKey);
    }
    const Block lastKey = Load(key + 4 * keys.Rounds);
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i)
        lanes[i] = Encrypts ? EncryptLastRound(lanes[i], lastKey) : DecryptLastRound(lanes[i], lastKey);
}

template <bool Encrypts, int Count> AES_INLINE void CryptAt(const AesKeys& keys, std::byte* data) {
    Block lanes[Lanes];
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = Load(data + 16 * i);
    CryptLanes<Encrypts, Count>(keys, lanes);
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) Store(data + 16 * i, lanes[i]);
}

// `counter` is byte-reversed, so that its last four bytes are an ordinary number; moves it on.
template <int Count> AES_INLINE void XorCountersAt(const AesKeys& keys, Block& counter, std::byte* data) {
    Block lanes[Lanes];
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = ReverseBytes(AddToFirstWord(counter, i));
    counter = AddToFirstWord(counter, Count);
    CryptLanes<true, Count>(keys, lanes);
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) Store(data + 16 * i, Xor(lanes[i], Load(data + 16 * i)));
}

// GHASH works on byte-reversed blocks and a hash key multiplied by x (RFC 8452, appendix A): then the product of two
// elements needs no shift, and its reduction is two multiplications by the upper half of the polynomial.
struct Product {
    // The parts of a product before reduction: middle overlaps the upper half of low and the lower
    // half of high, and Reduce adds it there.
    Block low, middle, high;
};

constexpr std::uint64_t PolynomialHigh = 0xc200000000000000;

// Adding is xor and nothing is reduced here, so the products of many blocks can pile up in one
// sum; both cross products belong to the same middle part.
AES_INLINE void AddProduct(Product& sum, Block a, Block b) {
    sum.low = Xor(sum.low, MultiplyHalves<0, 0>(a, b));
    sum.high = Xor(sum.high, MultiplyHalves<1, 1>(a, b));
    sum.middle = Xor(sum.middle, Xor(MultiplyHalves<1, 0>(a, b), MultiplyHalves<0, 1>(a, b)));
}

AES_INLINE Block Reduce(const Product& sum) {
    constexpr std::uint64_t Polynomial[] = {PolynomialHigh, 0};
    const Block polynomial = Load(Polynomial);
    Block low = Xor(sum.low, LowerToUpper(sum.middle));
    const Block high = Xor(sum.high, UpperToLower(sum.middle));
    // The polynomial ends in 1, so adding it times the lowest 64 bits clears them, and the rest
    // moves down by 64. Two passes leave the product divided by x^128, which the form of the hash
    // key allows for.
    for (int i = 0; i < 2; ++i) low = Xor(SwapHalves(low), MultiplyHalves<0, 0>(low, polynomial));
    return Xor(high, low);
}

// The sum after Count more blocks, with one reduction for all.
template <int Count> AES_INLINE Block AbsorbAt(const GHashPowers& powers, Block sum, const std::byte* data) {
    Product product{};
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) {
        Block block = ReverseBytes(Load(data + 16 * i));
        if (i == 0) block = Xor(block, sum);
        // For eight blocks, block 0, which carries the sum so far, meets the eighth power of the
        // hash key and block 7 the first. That equals multiplying once after each block.
        AddProduct(product, block, Load(powers.end() - Count + i));
    }
    return Reduce(product);
}

#if defined(__x86_64__)
// Lets the compiler use these instructions in the marked functions alone, so they may run only
// after hasWideInstructions has been checked.
#define WIDE_CODE __attribute__((target("aes,pclmul,sse4.1,avx2,vaes,vpclmulqdq")))

// Newer processors do each instruction on two blocks at a time.
constexpr std::size_t WideStep = 2 * Lanes;

// Not every compiler knows these two in __builtin_cpu_supports.
const bool hasWideInstructions = [] {
    constexpr unsigned Needed = bit_VAES | bit_VPCLMULQDQ;
    unsigned a, b, c = 0, d;
    // The bits of leaf 7 tell of the instructions only; the check for avx2 also covers whether the
    // system saves the 256-bit registers. A processor without that leaf ends the test at once.
    return __get_cpuid_count(7, 0, &a, &b, &c, &d) && (c & Needed) == Needed && __builtin_cpu_supports("avx2");
}();

#define WIDE_INLINE WIDE_CODE __attribute__((always_inline)) inline
WIDE_INLINE __m256i Twice(Block value) { return _mm256_broadcastsi128_si256(value); }
WIDE_INLINE __m256i LoadPair(const void* from) { return _mm256_loadu_si256(static_cast<const __m256i*>(from)); }
WIDE_INLINE Block XorOfPair(__m256i pair) { return Xor(_mm256_castsi256_si128(pair), _mm256_extracti128_si256(pair, 1)); }

// The same as XorCountersAt and AbsorbAt, for `count` blocks, a multiple of WideStep.
WIDE_CODE Block XorCountersWide(const AesKeys& keys, Block counter, std::byte* data, std::size_t count) {
    const __m256i reversal = Twice(_mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f)), two = Twice(_mm_cvtsi32_si128(2));
    const std::uint32_t* key = keys.Encrypt.data();
    // A pair holds two successive counters: from 5 on, the lanes get 5 and 6, 7 and 8, up to 19
    // and 20, and the next pass begins with 21. The additions carry nothing beyond 32 bits.
    __m256i counters = _mm256_add_epi32(Twice(counter), _mm256_set_epi32(0, 0, 0, 1, 0, 0, 0, 0));
    for (; count > 0; count -= WideStep, data += 16 * WideStep) {
        __m256i lanes[Lanes];
#pragma GCC unroll 8
        for (auto& lane : lanes) {
            lane = _mm256_xor_si256(_mm256_shuffle_epi8(counters, reversal), Twice(Load(key)));
            counters = _mm256_add_epi32(counters, two);
        }
        for (int round = 1; round < keys.Rounds; ++round) {
            const __m256i roundKey = Twice(Load(key + 4 * round));
#pragma GCC unroll 8
            for (auto& lane : lanes) lane = _mm256_aesenc_epi128(lane, roundKey);
        }
        const __m256i lastKey = Twice(Load(key + 4 * keys.Rounds));
#pragma GCC unroll 8
        for (int i = 0; i < Lanes; ++i) {
            std::byte* pair = data + 32 * i;
            // The last round ends with an xor of its key, so data mixed into that key beforehand
            // comes out encrypted, without a separate step.
            const __m256i result = _mm256_aesenclast_epi128(lanes[i], _mm256_xor_si256(lastKey, LoadPair(pair)));
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(pair), result);
        }
    }
    return _mm256_castsi256_si128(counters);
}

WIDE_CODE Block AbsorbWide(const GHashPowers& powers, Block sum, const std::byte* data, std::size_t count) {
    const __m256i reversal = Twice(_mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f));
    for (; count > 0; count -= WideStep, data += 16 * WideStep) {
        __m256i low{}, middle{}, high{};
#pragma GCC unroll 8
        for (int i = 0; i < Lanes; ++i) {
            __m256i pair = _mm256_shuffle_epi8(LoadPair(data + 32 * i), reversal);
            if (i == 0) pair = _mm256_xor_si256(pair, _mm256_zextsi128_si256(sum));
            // The first pair of blocks gets the 16th and 15th powers, the last pair the second and
            // first, so the table must hold at least 16.
            const __m256i power = LoadPair(powers.end() - WideStep + 2 * i);
            low = _mm256_xor_si256(low, _mm256_clmulepi64_epi128(pair, power, 0x00));
            high = _mm256_xor_si256(high, _mm256_clmulepi64_epi128(pair, power, 0x11));
            middle = _mm256_xor_si256(middle, _mm256_xor_si256(_mm256_clmulepi64_epi128(pair, power, 0x01),
                                                               _mm256_clmulepi64_epi128(pair, power, 0x10)));
        }
        // Each half has gathered products of its own; they are added together before the one
        // reduction.
        sum = Reduce({XorOfPair(low), XorOfPair(middle), XorOfPair(high)});
    }
    return sum;
}
#endif

}  // namespace

// Asked once at start-up. Code that runs before this is initialized may still read false and then
// works by tables.
static const bool hasAesInstructions = FindAesInstructions();
bool HasAesInstructions() { return hasAesInstructions; }

AES_CODE void AesHardware::EncryptBlocks(const AesKeys& keys, std::byte* data, std::size_t count) {
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) CryptAt<true, Lanes>(keys, data);
    for (; count > 0; --count, data += 16) CryptAt<true, 1>(keys, data);
}

AES_CODE void AesHardware::DecryptBlocks(const AesKeys& keys, std::byte* data, std::size_t count) {
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) CryptAt<false, Lanes>(keys, data);
    for (; count > 0; --count, data += 16) CryptAt<false, 1>(keys, data);
}

// Each block needs the encrypted one before it, so only one lane is in use. `previous` ends up
// with the last block written, and keeps its value when count is 0.
AES_CODE void AesHardware::EncryptChained(const AesKeys& keys, std::byte* previous, std::byte* data, std::size_t count) {
    Block lanes[Lanes];
    lanes[0] = Load(previous);
    for (; count > 0; --count, data += 16) {
        lanes[0] = Xor(lanes[0], Load(data));
        CryptLanes<true, 1>(keys, lanes);
        Store(data, lanes[0]);
    }
    Store(previous, lanes[0]);
}

AES_CODE void AesHardware::XorKeyStream(const AesKeys& keys, const std::byte* counter, std::byte* data, std::size_t count) {
    Block number = ReverseBytes(Load(counter));
#if defined(__x86_64__)
    // Of 45 blocks, 32 go this way, eight in the next loop and five singly.
    if (const std::size_t wide = count - count % WideStep; wide > 0 && hasWideInstructions) {
        number = XorCountersWide(keys, number, data, wide);
        count -= wide;
        data += 16 * wide;
    }
#endif
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) XorCountersAt<Lanes>(keys, number, data);
    for (; count > 0; --count, data += 16) XorCountersAt<1>(keys, number, data);
}

AES_CODE void AesHardware::InitGHash(const std::byte* hashKey, GHashPowers& powers) {
    // Multiply by x: one bit to the left, and what falls out comes back through the polynomial.
    const std::uint64_t high = LoadBE<std::uint64_t>(hashKey), low = LoadBE<std::uint64_t>(hashKey + 8), fallen = high >> 63;
    // The lower half comes first in memory. -fallen is all ones or 0, which adds the polynomial
    // without a branch on the key.
    const std::uint64_t multiplied[] = {low << 1 ^ fallen, (high << 1 | low >> 63) ^ (-fallen & PolynomialHigh)};
    const Block first = Load(multiplied);

    Block power = first;
    // Filled from the end: the last entry is the hash key, the one before it the square, so that
    // the last n entries serve a group of n blocks.
    for (std::size_t i = powers.size(); i-- > 0;) {
        Store(&powers[i], power);
        Product product{};
        AddProduct(product, power, first);
        power = Reduce(product);
    }
}

AES_CODE void AesHardware::GHash(const GHashPowers& powers, std::byte* sum, const std::byte* data, std::size_t count) {
    // The sum is byte-reversed only while the work goes on; between calls it has the same order as
    // in the version with tables.
    Block total = ReverseBytes(Load(sum));
#if defined(__x86_64__)
    if (const std::size_t wide = count - count % WideStep; wide > 0 && hasWideInstructions) {
        total = AbsorbWide(powers, total, data, wide);
        count -= wide;
        data += 16 * wide;
    }
#endif
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) total = AbsorbAt<Lanes>(powers, total, data);
    for (; count > 0; --count, data += 16) total = AbsorbAt<1>(powers, total, data);
    Store(sum, ReverseBytes(total));
}

#else

// With this answer TCipher_Rijndael takes its tables by default; the empty functions are there so
// that its calls can be linked.
bool HasAesInstructions() { return false; }
void AesHardware::EncryptBlocks(const AesKeys&, std::byte*, std::size_t) {}
void AesHardware::DecryptBlocks(const AesKeys&, std::byte*, std::size_t) {}
void AesHardware::EncryptChained(const AesKeys&, std::byte*, std::byte*, std::size_t) {}
void AesHardware::XorKeyStream(const AesKeys&, const std::byte*, std::byte*, std::size_t) {}
void AesHardware::InitGHash(const std::byte*, GHashPowers&) {}
void AesHardware::GHash(const GHashPowers&, std::byte*, const std::byte*, std::size_t) {}

#endif
