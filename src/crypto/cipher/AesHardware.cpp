#include "crypto/cipher/AesHardware.h"

#if defined(__x86_64__)

#include <immintrin.h>

#define AES_CODE __attribute__((target("aes,pclmul,sse4.1")))
#define AES_INLINE AES_CODE __attribute__((always_inline)) inline

namespace {

// So many blocks at once hide the time each instruction takes.
constexpr int Lanes = 8;

AES_INLINE __m128i Load(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
AES_INLINE void Store(void* to, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(to), value); }
AES_INLINE __m128i ReverseBytes(__m128i value) {
    return _mm_shuffle_epi8(value, _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f));
}

template <int Count> AES_INLINE void EncryptLanes(const AesKeys& keys, __m128i (&lanes)[Lanes]) {
    const auto* key = reinterpret_cast<const __m128i*>(keys.Encrypt.data());
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = _mm_xor_si128(lanes[i], key[0]);
    for (int round = 1; round < keys.Rounds; ++round) {
#pragma GCC unroll 8
        for (int i = 0; i < Count; ++i) lanes[i] = _mm_aesenc_si128(lanes[i], key[round]);
    }
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = _mm_aesenclast_si128(lanes[i], key[keys.Rounds]);
}

template <int Count> AES_INLINE void DecryptLanes(const AesKeys& keys, __m128i (&lanes)[Lanes]) {
    const auto* key = reinterpret_cast<const __m128i*>(keys.Decrypt.data());
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = _mm_xor_si128(lanes[i], key[0]);
    for (int round = 1; round < keys.Rounds; ++round) {
#pragma GCC unroll 8
        for (int i = 0; i < Count; ++i) lanes[i] = _mm_aesdec_si128(lanes[i], key[round]);
    }
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = _mm_aesdeclast_si128(lanes[i], key[keys.Rounds]);
}

template <int Count> AES_INLINE void EncryptAt(const AesKeys& keys, std::byte* data) {
    __m128i lanes[Lanes];
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = Load(data + 16 * i);
    EncryptLanes<Count>(keys, lanes);
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) Store(data + 16 * i, lanes[i]);
}

template <int Count> AES_INLINE void DecryptAt(const AesKeys& keys, std::byte* data) {
    __m128i lanes[Lanes];
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = Load(data + 16 * i);
    DecryptLanes<Count>(keys, lanes);
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) Store(data + 16 * i, lanes[i]);
}

// `counter` is byte-reversed, so that its last four bytes are an ordinary number; moves it on.
template <int Count> AES_INLINE void XorCountersAt(const AesKeys& keys, __m128i& counter, std::byte* data) {
    __m128i lanes[Lanes];
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) lanes[i] = ReverseBytes(_mm_add_epi32(counter, _mm_set_epi32(0, 0, 0, i)));
    counter = _mm_add_epi32(counter, _mm_set_epi32(0, 0, 0, Count));
    EncryptLanes<Count>(keys, lanes);
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) Store(data + 16 * i, _mm_xor_si128(lanes[i], Load(data + 16 * i)));
}

// GHASH works on byte-reversed blocks and a hash key multiplied by x (RFC 8452, appendix A): then the product of two
// elements needs no shift, and its reduction is two multiplications by the upper half of the polynomial.
struct Product {
    __m128i low, middle, high;
};

AES_INLINE void AddProduct(Product& sum, __m128i a, __m128i b) {
    sum.low = _mm_xor_si128(sum.low, _mm_clmulepi64_si128(a, b, 0x00));
    sum.high = _mm_xor_si128(sum.high, _mm_clmulepi64_si128(a, b, 0x11));
    sum.middle = _mm_xor_si128(sum.middle, _mm_xor_si128(_mm_clmulepi64_si128(a, b, 0x01), _mm_clmulepi64_si128(a, b, 0x10)));
}

AES_INLINE __m128i Reduce(const Product& sum) {
    const __m128i polynomial = _mm_set_epi64x(static_cast<long long>(0xc200000000000000), 1);
    __m128i low = _mm_xor_si128(sum.low, _mm_slli_si128(sum.middle, 8));
    const __m128i high = _mm_xor_si128(sum.high, _mm_srli_si128(sum.middle, 8));
    for (int i = 0; i < 2; ++i) low = _mm_xor_si128(_mm_shuffle_epi32(low, 0x4E), _mm_clmulepi64_si128(low, polynomial, 0x10));
    return _mm_xor_si128(high, low);
}

// The sum after Count more blocks, with one reduction for all.
template <int Count> AES_INLINE __m128i AbsorbAt(const GHashPowers& powers, __m128i sum, const std::byte* data) {
    Product product{};
#pragma GCC unroll 8
    for (int i = 0; i < Count; ++i) {
        __m128i block = ReverseBytes(Load(data + 16 * i));
        if (i == 0) block = _mm_xor_si128(block, sum);
        AddProduct(product, block, Load(&powers.Values[Lanes - Count + i]));
    }
    return Reduce(product);
}

}  // namespace

bool AesHardware::Available() {
    static const bool available =
        __builtin_cpu_supports("aes") && __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");
    return available;
}

AES_CODE void AesHardware::EncryptBlocks(const AesKeys& keys, std::byte* data, std::size_t count) {
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) EncryptAt<Lanes>(keys, data);
    for (; count > 0; --count, data += 16) EncryptAt<1>(keys, data);
}

AES_CODE void AesHardware::DecryptBlocks(const AesKeys& keys, std::byte* data, std::size_t count) {
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) DecryptAt<Lanes>(keys, data);
    for (; count > 0; --count, data += 16) DecryptAt<1>(keys, data);
}

AES_CODE void AesHardware::EncryptChained(const AesKeys& keys, std::byte* previous, std::byte* data, std::size_t count) {
    __m128i lanes[Lanes];
    lanes[0] = Load(previous);
    for (; count > 0; --count, data += 16) {
        lanes[0] = _mm_xor_si128(lanes[0], Load(data));
        EncryptLanes<1>(keys, lanes);
        Store(data, lanes[0]);
    }
    Store(previous, lanes[0]);
}

AES_CODE void AesHardware::XorKeyStream(const AesKeys& keys, const std::byte* counter, std::byte* data, std::size_t count) {
    __m128i number = ReverseBytes(Load(counter));
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) XorCountersAt<Lanes>(keys, number, data);
    for (; count > 0; --count, data += 16) XorCountersAt<1>(keys, number, data);
}

AES_CODE void AesHardware::InitGHash(const std::byte* hashKey, GHashPowers& powers) {
    // Multiply by x: one bit to the left, and what falls out comes back through the polynomial.
    const __m128i key = ReverseBytes(Load(hashKey));
    const __m128i carries = _mm_srli_epi64(key, 63);
    __m128i first = _mm_or_si128(_mm_slli_epi64(key, 1), _mm_slli_si128(carries, 8));
    const __m128i polynomial = _mm_set_epi64x(static_cast<long long>(0xc200000000000000), 1);
    const __m128i fallen = _mm_sub_epi64(_mm_setzero_si128(), _mm_shuffle_epi32(carries, 0xEE));
    first = _mm_xor_si128(first, _mm_and_si128(fallen, polynomial));

    __m128i power = first;
    for (int i = Lanes - 1; i >= 0; --i) {
        Store(&powers.Values[i], power);
        Product product{};
        AddProduct(product, power, first);
        power = Reduce(product);
    }
}

AES_CODE void AesHardware::GHash(const GHashPowers& powers, std::byte* sum, const std::byte* data, std::size_t count) {
    __m128i total = ReverseBytes(Load(sum));
    for (; count >= Lanes; count -= Lanes, data += 16 * Lanes) total = AbsorbAt<Lanes>(powers, total, data);
    for (; count > 0; --count, data += 16) total = AbsorbAt<1>(powers, total, data);
    Store(sum, ReverseBytes(total));
}

#else

bool AesHardware::Available() { return false; }
void AesHardware::EncryptBlocks(const AesKeys&, std::byte*, std::size_t) {}
void AesHardware::DecryptBlocks(const AesKeys&, std::byte*, std::size_t) {}
void AesHardware::EncryptChained(const AesKeys&, std::byte*, std::byte*, std::size_t) {}
void AesHardware::XorKeyStream(const AesKeys&, const std::byte*, std::byte*, std::size_t) {}
void AesHardware::InitGHash(const std::byte*, GHashPowers&) {}
void AesHardware::GHash(const GHashPowers&, std::byte*, const std::byte*, std::size_t) {}

#endif
