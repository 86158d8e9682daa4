/*
 * Makes random numbers and primes, and tests whether a number is prime. GenPseudoPrime takes
 * candidates from GenRandomBits, makes them odd and returns the first that IsProbablePrime
 * accepts. That test divides by the small primes and leaves the survivors to PassesMillerRabin,
 * whose bases come from DefaultRandom() even when the candidates come from another generator.
 */
#include <algorithm>
#include <array>

#include "crypto/QsError.h"
#include "crypto/math/BigInteger.h"
#include "crypto/math/Montgomery.h"

namespace {

// The odd primes below 2000: they sort out most candidates at little cost.
constexpr auto SmallPrimes = [] {
    std::array<int, 302> primes{};
    std::size_t count = 0;
    for (int candidate = 3; candidate < 2000; candidate += 2)
        if (std::none_of(primes.begin(), primes.begin() + count, [&](int prime) { return candidate % prime == 0; }))
            primes[count++] = candidate;
    return primes;
}();
// With one prime too few the table would end in 0, so this proves the count of 302.
static_assert(SmallPrimes.back() == 1999);

// Evenly spread from 2 to limit - 2.
TBigInteger RandomBase(const TBigInteger& limit) {
    SecretBytes bytes((limit.BitCount() + 7) / 8);
    for (;;) {
        DefaultRandom().Random(bytes);
        // For a limit of 10 bits, 0xFF >> 6 keeps two bits of the first of two bytes, so about
        // half the draws or more fit.
        bytes[0] &= static_cast<std::byte>(0xFF >> (8 * bytes.size() - limit.BitCount()));
        TBigInteger base(bytes);
        if (base >= 2 && base <= limit - 2) return base;
    }
}

}  // namespace

TBigInteger TBigInteger::GenRandomBits(std::size_t bits, IQsRandom& random) {
    if (bits == 0) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    SecretBytes bytes((bits + 7) / 8);
    random.Random(bytes);
    const std::size_t unused = 8 * bytes.size() - bits;
    const unsigned top = bits % 32 == 0 ? 0xC0 : 0x80 >> unused;
    bytes[0] = (bytes[0] & static_cast<std::byte>(0xFF >> unused)) | static_cast<std::byte>(top);
    return TBigInteger(bytes);
}

TBigInteger TBigInteger::GenPseudoPrime(std::size_t bits, int confidence, IQsRandom& random) {
    // The only number of one bit is 1, which is not prime, so the loop would never end.
    if (bits < 2) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    for (;;) {
        TBigInteger candidate = GenRandomBits(bits, random);
        candidate.magnitude_[0] |= 1;
        if (candidate.IsProbablePrime(confidence)) return candidate;
    }
}

bool TBigInteger::IsProbablePrime(int confidence) const {
    const TBigInteger value = Abs(*this);
    if (value < 2 || !value.IsOdd()) return value == 2;
    for (const int prime : SmallPrimes) {
        if (value == prime) return true;
        if (Modulo(value, prime).IsZero()) return false;
    }
    return value.PassesMillerRabin(std::max(confidence, 1));
}

bool TBigInteger::PassesMillerRabin(int rounds) const {
    const TBigInteger minusOne = *this - 1;
    std::size_t twos = 0;
    while (!minusOne.TestBit(twos)) ++twos;
    const TBigInteger odd = minusOne >> twos;

    for (; rounds > 0; --rounds) {
        TBigInteger power = ModPow(RandomBase(*this), odd, *this);
        if (power == 1 || power == minusOne) continue;
        std::size_t squares = 1;
        // For 13, minusOne is 12 = 4 * 3, so twos is 2 and odd is 3. Base 2 gives 8, and one
        // squaring gives 64, which is 12 modulo 13: the round is passed.
        for (; squares < twos && power != minusOne; ++squares) power = Modulo(power * power, *this);
        if (power != minusOne) return false;
    }
    return true;
}
