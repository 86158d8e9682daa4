/*
 * Wraps the x86 intrinsics for AES rounds, carry-less products and byte moves in small functions
 * on one 128-bit Block, so that AES and GHASH can be written once for several processors. The
 * wrappers are forced inline and carry the target attribute, so a caller has to be compiled for
 * the same instructions, which AES_CODE does. FindAesInstructions has to return true before such
 * code runs.
 */
#pragma once

#include <immintrin.h>

// What AES and GHASH need of the processor, by names that all processors share; see AesHardware.cpp.

#define AES_CODE __attribute__((target("aes,pclmul,sse4.1")))
#define AES_INLINE AES_CODE __attribute__((always_inline)) inline

using Block = __m128i;

AES_INLINE Block Load(const void* from) { return _mm_loadu_si128(static_cast<const Block*>(from)); }
AES_INLINE void Store(void* to, Block value) { _mm_storeu_si128(static_cast<Block*>(to), value); }
AES_INLINE Block Xor(Block a, Block b) { return _mm_xor_si128(a, b); }
AES_INLINE Block ReverseBytes(Block value) {
    // The first argument is the upper half, so byte 0 of the result takes byte 15 and byte 15
    // takes byte 0.
    return _mm_shuffle_epi8(value, _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f));
}
// The other three words get zero added, and the sum wraps within its 32 bits.
AES_INLINE Block AddToFirstWord(Block value, int count) { return _mm_add_epi32(value, _mm_cvtsi32_si128(count)); }

AES_INLINE Block EncryptRound(Block value, Block key) { return _mm_aesenc_si128(value, key); }
AES_INLINE Block EncryptLastRound(Block value, Block key) { return _mm_aesenclast_si128(value, key); }
// Expects the round keys of the equivalent inverse cipher, not those for encryption read
// backwards.
AES_INLINE Block DecryptRound(Block value, Block key) { return _mm_aesdec_si128(value, key); }
AES_INLINE Block DecryptLastRound(Block value, Block key) { return _mm_aesdeclast_si128(value, key); }

// The products, without carries, of two halves: 0 is the lower one.
template <int HalfOfA, int HalfOfB> AES_INLINE Block MultiplyHalves(Block a, Block b) {
    // Bit 0 selects the half of a, bit 4 that of b: <1, 0> gives 0x01, <0, 1> gives 0x10.
    return _mm_clmulepi64_si128(a, b, HalfOfA | HalfOfB << 4);
}
AES_INLINE Block LowerToUpper(Block value) { return _mm_slli_si128(value, 8); }  // with zeros below
AES_INLINE Block UpperToLower(Block value) { return _mm_srli_si128(value, 8); }
AES_INLINE Block SwapHalves(Block value) { return _mm_shuffle_epi32(value, 0x4E); }

inline bool FindAesInstructions() {
    return __builtin_cpu_supports("aes") && __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");
}
