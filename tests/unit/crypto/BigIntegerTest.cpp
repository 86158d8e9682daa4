/*
 * Checks the big-number arithmetic on two levels. A long random run sends the operands and each
 * result as hexadecimal text to Reference, which calculates the same in Python. Fixed cases then
 * cover what random operands do not reach: text and byte forms, the state after a move, error
 * codes, primality and the length of random draws. CodeOf turns a thrown error into its code so
 * that it can be compared.
 */
#include "crypto/math/BigInteger.h"

#include <functional>

#include "Reference.h"
#include "crypto/QsError.h"
#include "unit/crypto/CodeOf.h"

namespace {

// Of up to `limbs` limbs, many of them all ones or all zeros: there the carries and corrections hide.
TBigInteger RandomNumber(std::mt19937& generator, std::size_t limbs) {
    // Draws 1 to `limbs` limbs. Kind 0 gives zero, 1 all ones, 2 a full random limb from two
    // 32-bit draws, and 3 the same shifted right by 0 to 63 bits, which varies the length.
    LimbVector value(1 + generator() % limbs);
    for (Limb& limb : value) {
        const auto kind = generator() % 4;
        limb = kind == 0 ? 0 : kind == 1 ? ~Limb{0} : Limb{generator()} << 32 | generator();
        if (kind == 3) limb >>= generator() % 64;
    }
    // Keeps the number from being zero. The callers use the results as divisors and moduli, where
    // zero is an error.
    value.back() |= 1;
    const TBigInteger number{std::span<const Limb>(value)};
    return generator() % 3 == 0 ? -number : number;
}

}  // namespace

TEST(BigInteger, CalculatesAsPythonDoes) {
    Reference reference;
    // The fixed seed gives the same numbers on each run, so a failure can be repeated.
    std::mt19937 generator(3);
    for (int i = 0; i < 1500; ++i) {
        const std::size_t limbs = i % 10 == 0 ? 70 : 6;
        const TBigInteger a = RandomNumber(generator, limbs), b = RandomNumber(generator, limbs);
        const TBigInteger m = RandomNumber(generator, i % 50 == 0 ? 20 : 3);
        // Passes a, b and m for each operation, even where it uses fewer, so the reference needs
        // only one form of call.
        const auto compare = [&](const char* operation, const TBigInteger& result) {
            reference.Compare(AsBytes(result.ToString(16)), "number", operation, a.ToString(16).c_str(), b.ToString(16).c_str(),
                              m.ToString(16).c_str());
        };
        compare("sum", a + b);
        compare("difference", a - b);
        compare("product", a * b);
        compare("quotient", a / b);
        compare("residue", TBigInteger::Modulo(a, b));
        compare("gcd", TBigInteger::Gcd(a, b));
        compare("bits", ((a & b) << 1) + (a | m) - (b ^ m));
        compare("decimal", TBigInteger(a.ToString(), 10));
        // A shift of 0 to 199 bits, so it can cross several 64-bit limbs and also be an exact
        // multiple of 64.
        const auto shift = static_cast<std::size_t>(std::stoull(TBigInteger::Modulo(b, 200).ToString()));
        // The right shift takes the absolute value, which keeps the rounding of negative numbers
        // out of the comparison.
        compare("shifts", (a << shift) + (TBigInteger::Abs(a) >> shift));
        // -1 stands for "no inverse" on both sides. It cannot be mistaken for a result, as long as
        // inverses are not negative.
        TBigInteger inverse = -1;
        if (CodeOf([&] { inverse = TBigInteger::ModInverse(a, m); }) == TQsErrorCode::seValueHasNoInverse) inverse = -1;
        compare("inverse", inverse);
        // Powers of 70-limb numbers are slow. Of the 150 rounds with such operands only the 30
        // divisible by 50 calculate them, and those are also the rounds where m may have 20 limbs.
        if (i % 10 != 0 || i % 50 == 0) {
            // ModPow refuses a negative base or exponent, so the signs are dropped first.
            const TBigInteger base = TBigInteger::Abs(a), exponent = TBigInteger::Abs(b);
            compare("power", TBigInteger::ModPow(base, exponent, m));
            compare("power", TBigInteger::ModPowPublic(base, exponent, m));
        }
        // Ties the comparison operators to subtraction, which was already checked against the
        // reference above.
        EXPECT_EQ(a < b, (a - b).IsNegative());
        EXPECT_EQ(a == b, (a - b).IsZero());
    }
}

TEST(BigInteger, ReadsAndWritesTextAndBytes) {
    EXPECT_EQ(TBigInteger("  ff ", 16), 255);
    EXPECT_EQ(TBigInteger("000", 10), 0);
    // Digits are read in either case and written in capitals.
    EXPECT_EQ(TBigInteger("-Zz", 36).ToString(36), "-ZZ");
    // The magnitude 2^63 does not fit into a signed 64-bit integer, so plain negation would
    // overflow.
    EXPECT_EQ(TBigInteger(INT64_MIN).ToString(), "-9223372036854775808");
    // Zero still takes one byte, while no bytes at all read back as zero.
    EXPECT_EQ(BytesToHex(TBigInteger().GetBytes()), "00");
    EXPECT_EQ(BytesToHex(TBigInteger().GetBytesPadded(4)), "00000000");
    EXPECT_EQ(BytesToHex(TBigInteger(0x10203).GetBytes()), "010203");
    EXPECT_EQ(BytesToHex(TBigInteger(1).GetBytesPadded(10)), "00000000000000000001");
    EXPECT_EQ(TBigInteger(Bytes()), 0);
    for (std::size_t size = 1; size < 40; ++size) {
        Bytes bytes = RandomBytes(size);
        // GetBytes writes no leading zeros. A first byte of zero would therefore come back shorter
        // and the comparison would fail.
        bytes[0] |= std::byte{1};
        const auto back = TBigInteger(bytes).GetBytes();
        EXPECT_EQ(Bytes(back.begin(), back.end()), bytes);
    }
    EXPECT_EQ(TBigInteger().BitCount(), 0u);
    EXPECT_EQ(TBigInteger(1).BitCount(), 1u);
    EXPECT_EQ((TBigInteger(1) << 64).BitCount(), 65u);
}

TEST(BigInteger, IsZeroOnceItWasMovedAway) {
    TBigInteger first = -5, second = std::move(first);
    // The source of a move must be a true zero that has also lost its sign, and it must remain
    // assignable.
    EXPECT_EQ(first, 0);
    first = std::move(second);
    EXPECT_EQ(second, 0);
    EXPECT_EQ(first, -5);
}

TEST(BigInteger, RefusesWhatHasNoResult) {
    using enum TQsErrorCode;
    // A few of these are easy to break: a minus sign before zero or before nothing is an
    // underflow, while text without digits is invalid input. 256 needs two bytes, and 2 has no
    // inverse modulo 4 because both are even.
    const std::pair<std::function<void()>, TQsErrorCode> cases[] = {
        {[] { TBigInteger("1G", 16); }, seInvalidInputArgs},
        {[] { TBigInteger(" ", 16); }, seInvalidInputArgs},
        {[] { TBigInteger("-", 10); }, seNegativeUnderflow},
        {[] { TBigInteger("-00", 10); }, seNegativeUnderflow},
        {[] { TBigInteger(1).ToString(1); }, seInvalidBigIntegerRadix},
        {[] { TBigInteger(1).ToString(37); }, seInvalidBigIntegerRadix},
        {[] { TBigInteger(256).GetBytesPadded(1); }, seInvalidInputArgs},
        {[] { TBigInteger(1).GetBytesPadded(0); }, seInvalidInputArgs},
        {[] { TBigInteger(-1).GetBytes(); }, seNegativeUnderflow},
        {[] { TBigInteger(1) / 0; }, seInvalidInputArgs},
        {[] { TBigInteger::Modulo(1, 0); }, seInvalidInputArgs},
        {[] { TBigInteger::ModPow(2, 2, 0); }, seInvalidInputArgs},
        {[] { TBigInteger::ModPow(-2, 2, 7); }, seNotPositiveExponents},
        {[] { TBigInteger::ModPow(2, -2, 7); }, seNotPositiveExponents},
        {[] { TBigInteger::ModInverse(2, 4); }, seValueHasNoInverse},
        {[] { TBigInteger::ModInverse(0, 7); }, seValueHasNoInverse},
    };
    for (const auto& [action, code] : cases) EXPECT_EQ(CodeOf(action), code) << &action - &cases[0].first;
}

TEST(BigInteger, TellsPrimesFromCompositeNumbers) {
    std::vector<int> found;
    // Starts at 0 so that 0 and 1 are tested too; the list of expected primes starts at 2, so
    // neither may be reported.
    for (int i = 0; i < 2100; ++i)
        if (TBigInteger(i).IsProbablePrime()) found.push_back(i);
    std::vector<int> expected;
    for (int i = 2; i < 2100; ++i) {
        bool isPrime = true;
        // Trial division up to the square root: a composite number has a divisor no greater than
        // that.
        for (int divisor = 2; divisor * divisor <= i; ++divisor) isPrime = isPrime && i % divisor != 0;
        if (isPrime) expected.push_back(i);
    }
    EXPECT_EQ(found, expected);

    EXPECT_TRUE(((TBigInteger(1) << 521) - 1).IsProbablePrime());
    EXPECT_TRUE(((TBigInteger(1) << 255) - 19).IsProbablePrime());
    // No small factors: a square, a product of neighbours, a Carmichael number, and one that fools every base up to 41.
    for (const char* composite : {"4012009", "4028033", "65700513721", "3317044064679887385961981"})
        EXPECT_FALSE(TBigInteger(composite, 10).IsProbablePrime()) << composite;
}

TEST(BigInteger, DrawsNumbersOfExactLength) {
    for (std::size_t bits : {1, 2, 7, 8, 9, 31, 32, 33, 64, 100, 1024}) {
        Bytes seen(bits);
        for (int draw = 0; draw < 64; ++draw) {
            const TBigInteger number = TBigInteger::GenRandomBits(bits);
            ASSERT_EQ(number.BitCount(), bits);
            // At lengths divisible by 32 the second highest bit is set as well, so two numbers of
            // such a length have a product of full double length.
            EXPECT_TRUE(bits % 32 != 0 || number.TestBit(bits - 2));
            // A bit seen as 0 marks 1 and a bit seen as 1 marks 2, so the value 3 means that both
            // occurred. A fair bit misses one of them in 64 draws with probability 2^-63.
            for (std::size_t bit = 0; bit < bits; ++bit) seen[bit] |= static_cast<std::byte>(1 << number.TestBit(bit));
        }
        // Leaves out the two highest bits, which may be fixed. Written as bit + 2 < bits because
        // bits - 2 would wrap around for a length of 1.
        for (std::size_t bit = 0; bit + 2 < bits; ++bit) EXPECT_EQ(seen[bit], std::byte{3}) << bits << " " << bit;
    }
    // Two bits is the tightest case, where only 2 and 3 qualify.
    for (std::size_t bits : {2, 3, 20, 512}) {
        const TBigInteger prime = TBigInteger::GenPseudoPrime(bits);
        EXPECT_EQ(prime.BitCount(), bits);
        EXPECT_TRUE(prime.IsProbablePrime());
    }
}
