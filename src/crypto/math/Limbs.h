#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

#include "crypto/ByteUtils.h"

// GCC does not find the carry flag by itself.
#if defined(__x86_64__) && !defined(__clang__)
#define HAS_CARRY_INTRINSICS
#include <x86gprintrin.h>
#endif

// The loops under all modular arithmetic. Numbers are rows of 64-bit limbs, the lowest first, `count` limbs each.
// None of them branches on a value or takes one as an index, so all are fit for secrets.
// A constant `count` unfolds them completely.

using Limb = std::uint64_t;
using WideLimb = unsigned __int128;

#define LIMB_LOOP [[gnu::always_inline]] constexpr inline

// One step of a long sum or difference: a + b + carry, a - b - carry. The carry is 1 or 0.
using Carry = unsigned char;
LIMB_LOOP Limb AddWithCarry(Limb a, Limb b, Carry& carry) {
#if defined(HAS_CARRY_INTRINSICS)
    if (!std::is_constant_evaluated()) {
        unsigned long long sum;
        carry = _addcarry_u64(carry, a, b, &sum);
        return sum;
    }
#endif
    const WideLimb sum = WideLimb{a} + b + carry;
    carry = static_cast<Carry>(sum >> 64);
    return static_cast<Limb>(sum);
}
LIMB_LOOP Limb SubtractWithCarry(Limb a, Limb b, Carry& carry) {
#if defined(HAS_CARRY_INTRINSICS)
    if (!std::is_constant_evaluated()) {
        unsigned long long difference;
        carry = _subborrow_u64(carry, a, b, &difference);
        return difference;
    }
#endif
    const WideLimb difference = WideLimb{a} - b - carry;
    carry = static_cast<Carry>(difference >> 64 & 1);
    return static_cast<Limb>(difference);
}

// result = a + b. Returns what is carried out.
LIMB_LOOP Limb AddLimbs(Limb* result, const Limb* a, const Limb* b, std::size_t count) {
    Carry carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < count; ++i) result[i] = AddWithCarry(a[i], b[i], carry);
    return carry;
}

// result = a - b. Returns 1 when b is the greater one.
LIMB_LOOP Limb SubtractLimbs(Limb* result, const Limb* a, const Limb* b, std::size_t count) {
    Carry carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < count; ++i) result[i] = SubtractWithCarry(a[i], b[i], carry);
    return carry;
}

// result = takeA ? a : b, where takeA is 1 or 0.
LIMB_LOOP void SelectLimbs(Limb* result, Limb takeA, const Limb* a, const Limb* b, std::size_t count) {
    const Limb mask = MaskOf(takeA);
#pragma GCC unroll 9
    for (std::size_t i = 0; i < count; ++i) result[i] = (a[i] & mask) | (b[i] & ~mask);
}

// 1 when all limbs are zero, else 0.
LIMB_LOOP Limb IsZero(std::span<const Limb> number) {
    Limb bits = 0;
    for (const Limb limb : number) bits |= limb;
    return ((bits | -bits) >> 63) ^ 1;
}

// result = a + b modulo m, for a and b below m. `scratch` has `count` limbs.
LIMB_LOOP void AddModulo(Limb* result, const Limb* a, const Limb* b, const Limb* m, std::size_t count, Limb* scratch) {
    const Limb carry = AddLimbs(result, a, b, count);
    const Limb borrow = SubtractLimbs(scratch, result, m, count);
    SelectLimbs(result, borrow & (carry ^ 1), result, scratch, count);
}

// result = a - b modulo m, for a and b below m.
LIMB_LOOP void SubtractModulo(Limb* result, const Limb* a, const Limb* b, const Limb* m, std::size_t count) {
    const Limb mask = MaskOf(SubtractLimbs(result, a, b, count));
    Carry carry = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < count; ++i) result[i] = AddWithCarry(result[i], m[i] & mask, carry);
}

// -1 / m modulo 2^64, for an odd m.
constexpr Limb NegativeInverse(Limb m) {
    Limb inverse = m;  // right in the lowest three bits; each step doubles them
    for (int i = 0; i < 5; ++i) inverse *= 2 - m * inverse;
    return -inverse;
}

// Montgomery's product: result = a * b / 2^(64 * count) modulo the odd m, below m when b is; a may be any number.
// `scratch` has count + 1 limbs; `inverse` is NegativeInverse(m[0]).
LIMB_LOOP void MultiplyMontgomery(Limb* result, const Limb* a, const Limb* b, const Limb* m, Limb inverse, std::size_t count,
                                  Limb* scratch) {
#pragma GCC unroll 10
    for (std::size_t i = 0; i <= count; ++i) scratch[i] = 0;
#pragma GCC unroll 9
    for (std::size_t i = 0; i < count; ++i) {
        // One limb of a times b, and as much of m as makes the lowest limb zero, which then drops out.
        WideLimb product = WideLimb{a[i]} * b[0] + scratch[0];
        const Limb factor = static_cast<Limb>(product) * inverse;
        WideLimb reduction = WideLimb{factor} * m[0] + static_cast<Limb>(product);
#pragma GCC unroll 9
        for (std::size_t j = 1; j < count; ++j) {
            product = WideLimb{a[i]} * b[j] + scratch[j] + static_cast<Limb>(product >> 64);
            reduction = WideLimb{factor} * m[j] + static_cast<Limb>(product) + static_cast<Limb>(reduction >> 64);
            scratch[j - 1] = static_cast<Limb>(reduction);
        }
        const WideLimb top = WideLimb{scratch[count]} + static_cast<Limb>(product >> 64) + static_cast<Limb>(reduction >> 64);
        scratch[count - 1] = static_cast<Limb>(top);
        scratch[count] = static_cast<Limb>(top >> 64);
    }
    const Limb borrow = SubtractLimbs(result, scratch, m, count);
    SelectLimbs(result, borrow & (scratch[count] ^ 1), scratch, result, count);
}

// sum += a * factor. Returns the limb above.
LIMB_LOOP Limb AddMultiple(Limb* sum, const Limb* a, Limb factor, std::size_t count) {
    Limb carry = 0;
#pragma GCC unroll 4
    for (std::size_t i = 0; i < count; ++i) {
        const WideLimb product = WideLimb{a[i]} * factor + sum[i] + carry;
        sum[i] = static_cast<Limb>(product);
        carry = static_cast<Limb>(product >> 64);
    }
    return carry;
}

// The same as MultiplyMontgomery with b = a, faster for long numbers: most products of two limbs come twice.
// `scratch` has 2 * count limbs.
LIMB_LOOP void SquareMontgomery(Limb* result, const Limb* a, const Limb* m, Limb inverse, std::size_t count, Limb* scratch) {
    for (std::size_t i = 0; i < 2 * count; ++i) scratch[i] = 0;
    for (std::size_t i = 0; i < count; ++i) scratch[i + count] = AddMultiple(scratch + 2 * i + 1, a + i + 1, a[i], count - i - 1);
    Limb carry = 0, shifted = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const WideLimb square = WideLimb{a[i]} * a[i];
        const Limb low = scratch[2 * i], high = scratch[2 * i + 1];
        const WideLimb lower = WideLimb{low << 1 | shifted} + static_cast<Limb>(square) + carry;
        const WideLimb upper = WideLimb{high << 1 | low >> 63} + static_cast<Limb>(square >> 64) + static_cast<Limb>(lower >> 64);
        scratch[2 * i] = static_cast<Limb>(lower);
        scratch[2 * i + 1] = static_cast<Limb>(upper);
        carry = static_cast<Limb>(upper >> 64);
        shifted = high >> 63;
    }

    Limb top = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const Limb above = AddMultiple(scratch + i, m, scratch[i] * inverse, count);
        const WideLimb sum = WideLimb{scratch[i + count]} + above + top;
        scratch[i + count] = static_cast<Limb>(sum);
        top = static_cast<Limb>(sum >> 64);
    }
    const Limb borrow = SubtractLimbs(result, scratch + count, m, count);
    SelectLimbs(result, borrow & (top ^ 1), scratch + count, result, count);
}

// result = 2^(128 * count) modulo the odd m: what brings numbers into Montgomery's form. `scratch` has count + 1 limbs.
LIMB_LOOP void SquareOfRadix(Limb* result, const Limb* m, Limb inverse, std::size_t count, Limb* scratch) {
    // The highest power of two below m, then doubled up to 2^(64 * count), which stands for 1, and on to 2^count.
    const auto topBit = static_cast<std::size_t>(63 - std::countl_zero(m[count - 1]));
    for (std::size_t i = 0; i < count; ++i) result[i] = 0;
    result[count - 1] = Limb{1} << topBit;
    for (std::size_t i = 0; i < 64 - topBit + count; ++i) AddModulo(result, result, result, m, count, scratch);
    // Six squares make 2^(64 * count) of it.
    for (int i = 0; i < 6; ++i) MultiplyMontgomery(result, result, result, m, inverse, count, scratch);
}

#undef LIMB_LOOP

// Limbs from big-endian bytes, which fill them from the lowest one on, and back. What does not fit is dropped.
inline void LoadLimbs(std::span<Limb> limbs, std::span<const std::byte> bytes) {
    std::ranges::fill(limbs, 0);
    for (std::size_t i = 0; i < std::min(bytes.size(), 8 * limbs.size()); ++i)
        limbs[i / 8] |= std::to_integer<Limb>(bytes[bytes.size() - 1 - i]) << i % 8 * 8;
}
inline void StoreLimbs(std::span<std::byte> bytes, std::span<const Limb> limbs) {
    std::ranges::fill(bytes, std::byte{0});
    for (std::size_t i = 0; i < std::min(bytes.size(), 8 * limbs.size()); ++i)
        bytes[bytes.size() - 1 - i] = static_cast<std::byte>(limbs[i / 8] >> i % 8 * 8);
}
