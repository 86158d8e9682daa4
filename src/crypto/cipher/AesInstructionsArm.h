#pragma once

#include <arm_neon.h>
#include <sys/auxv.h>

#include <cstdint>

// What AES and GHASH need of the processor, by names that all processors share; see AesHardware.cpp.

#define AES_CODE __attribute__((target("+crypto")))
#define AES_INLINE AES_CODE __attribute__((always_inline)) inline

using Block = uint8x16_t;

AES_INLINE Block Load(const void* from) { return vld1q_u8(static_cast<const std::uint8_t*>(from)); }
AES_INLINE void Store(void* to, Block value) { vst1q_u8(static_cast<std::uint8_t*>(to), value); }
AES_INLINE Block Xor(Block a, Block b) { return veorq_u8(a, b); }
AES_INLINE Block SwapHalves(Block value) { return vextq_u8(value, value, 8); }
AES_INLINE Block ReverseBytes(Block value) { return SwapHalves(vrev64q_u8(value)); }
AES_INLINE Block AddToFirstWord(Block value, int count) {
    const uint32x4_t addend = vsetq_lane_u32(static_cast<std::uint32_t>(count), vdupq_n_u32(0), 0);
    return vreinterpretq_u8_u32(vaddq_u32(vreinterpretq_u32_u8(value), addend));
}

// The instructions add a key at the beginning of a round, where the shared names add it at the end.
AES_INLINE Block EncryptLastRound(Block value, Block key) { return Xor(vaeseq_u8(value, vdupq_n_u8(0)), key); }
AES_INLINE Block EncryptRound(Block value, Block key) { return Xor(vaesmcq_u8(vaeseq_u8(value, vdupq_n_u8(0))), key); }
AES_INLINE Block DecryptLastRound(Block value, Block key) { return Xor(vaesdq_u8(value, vdupq_n_u8(0)), key); }
AES_INLINE Block DecryptRound(Block value, Block key) { return Xor(vaesimcq_u8(vaesdq_u8(value, vdupq_n_u8(0))), key); }

// The products, without carries, of two halves: 0 is the lower one.
template <int HalfOfA, int HalfOfB> AES_INLINE Block MultiplyHalves(Block a, Block b) {
    const auto half = [](Block value, int index) {
        return static_cast<poly64_t>(index == 0 ? vgetq_lane_u64(vreinterpretq_u64_u8(value), 0)
                                                : vgetq_lane_u64(vreinterpretq_u64_u8(value), 1));
    };
    return vreinterpretq_u8_p128(vmull_p64(half(a, HalfOfA), half(b, HalfOfB)));
}
AES_INLINE Block LowerToUpper(Block value) { return vextq_u8(vdupq_n_u8(0), value, 8); }  // with zeros below
AES_INLINE Block UpperToLower(Block value) { return vextq_u8(value, vdupq_n_u8(0), 8); }

inline bool FindAesInstructions() {
    constexpr unsigned long Needed = HWCAP_AES | HWCAP_PMULL;
    return (getauxval(AT_HWCAP) & Needed) == Needed;
}
