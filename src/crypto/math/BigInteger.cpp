/*
 * Arithmetic on integers of any length, held as a sign and a magnitude of 64-bit limbs, lowest
 * first. Normalize keeps one form for each value: no zero limb on top, and zero without limbs or
 * sign. Comparison and bit counting rely on that form, so results are normalized before they are
 * returned. Modulo, Gcd and ModInverse are built on Divide, and Power uses Montgomery arithmetic
 * where the modulus is odd.
 */
#include "crypto/math/BigInteger.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

#include "crypto/QsError.h"
#include "crypto/math/Montgomery.h"
#include "runtime/Text.h"

namespace {

constexpr std::size_t LimbBits = 64;
constexpr std::string_view Digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";

// More limbs mean a greater number only because neither side has a zero limb on top. Equal lengths
// are compared from the highest limb down.
std::strong_ordering CompareMagnitudes(std::span<const Limb> a, std::span<const Limb> b) {
    if (a.size() != b.size()) return a.size() <=> b.size();
    return std::lexicographical_compare_three_way(a.rbegin(), a.rend(), b.rbegin(), b.rend());
}

// a * factor + addend in place.
void MultiplyAdd(LimbVector& a, Limb factor, Limb addend) {
    for (Limb& limb : a) {
        // Cannot overflow: the greatest limb times the greatest factor plus the greatest addend is
        // still below 2^128.
        const WideLimb product = WideLimb{limb} * factor + addend;
        limb = static_cast<Limb>(product);
        addend = static_cast<Limb>(product >> LimbBits);
    }
    // Zero stays without limbs when 0 is added, so leading zeros of a text add none.
    if (addend != 0) a.push_back(addend);
}

// a / divisor in place. Returns the remainder.
Limb DivideByLimb(std::span<Limb> a, Limb divisor) {
    Limb remainder = 0;
    // Goes from the top limb down. The remainder is always less than the divisor, so the next
    // partial quotient fits in one limb.
    for (std::size_t i = a.size(); i-- > 0;) {
        const WideLimb part = WideLimb{remainder} << LimbBits | a[i];
        a[i] = static_cast<Limb>(part / divisor);
        remainder = static_cast<Limb>(part % divisor);
    }
    return remainder;
}

// Takes quotient * divisor off the limbs at `a`, which has one more than the divisor. Returns 1 when that was too much.
Limb SubtractProduct(Limb* a, Limb quotient, std::span<const Limb> divisor) {
    Limb carry = 0, borrow = 0;
    // Runs one step past the divisor, with 0 as its limb, to take the last carry and borrow off
    // the top limb.
    for (std::size_t i = 0; i <= divisor.size(); ++i) {
        const WideLimb product = WideLimb{quotient} * (i < divisor.size() ? divisor[i] : 0) + carry;
        const WideLimb difference = WideLimb{a[i]} - static_cast<Limb>(product) - borrow;
        a[i] = static_cast<Limb>(difference);
        carry = static_cast<Limb>(product >> LimbBits);
        // A negative difference wraps around in 128 bits and fills the upper half with ones, so
        // its lowest bit is the borrow.
        borrow = static_cast<Limb>(difference >> LimbBits) & 1;
    }
    return borrow;
}

// The next limb of a quotient, guessed from the top limbs: never too small, and too great by 2 at most
// because the top bit of the divisor is set.
Limb EstimateQuotient(const Limb* top, std::span<const Limb> divisor) {
    // Needs a divisor of two limbs or more. `top` points at the highest limb of the window, and
    // the two below it are read too.
    const Limb first = divisor.back(), second = divisor[divisor.size() - 2];
    // The quotient of the top limbs would not fit in one limb here, so the greatest limb is the
    // guess.
    if (top[0] >= first) return ~Limb{0};
    const WideLimb part = WideLimb{top[0]} << LimbBits | top[-1];
    auto quotient = static_cast<Limb>(part / first);
    auto remainder = WideLimb{static_cast<Limb>(part % first)};
    // The second limb of the divisor corrects the guess. In decimal digits, 412 / 59 starts with
    // 41 / 5 = 8, rest 1. 8 * 9 is more than 12, so 7, rest 6; 7 * 9 is more than 62, so 6, rest
    // 11. A rest of more than one digit ends the loop, since the test could no longer succeed and
    // the shift would overflow.
    while (remainder >> LimbBits == 0 && WideLimb{quotient} * second > (remainder << LimbBits | top[-2])) {
        --quotient;
        remainder += first;
    }
    return quotient;
}

}  // namespace

TBigInteger::TBigInteger(std::int64_t value) : negative_(value < 0) {
    // The cast comes before the minus, so that the lowest int64 works too: it becomes 2^63, which
    // has no positive int64.
    if (value != 0) magnitude_.push_back(negative_ ? -static_cast<Limb>(value) : static_cast<Limb>(value));
}

// Nine bytes take two limbs. Leading zero bytes can leave zero limbs on top, which Normalize
// removes.
TBigInteger::TBigInteger(std::span<const std::byte> bytes) : magnitude_((bytes.size() + 7) / 8) {
    LoadLimbs(magnitude_, bytes);
    Normalize();
}

TBigInteger::TBigInteger(std::string_view text, int radix) {
    text = Trim(text);
    const bool isNegative = text.starts_with('-');
    if (isNegative) text.remove_prefix(1);
    // A lone minus gets past this check and is refused below as a negative zero, like "-0".
    if (text.empty() && !isNegative) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    for (const char character : text) {
        const std::size_t digit = Digits.find(UpperAscii(character));
        // An unknown character gives npos, which is greater than any radix, so one test covers
        // both cases.
        if (digit >= static_cast<std::size_t>(radix)) throw EQsError(TQsErrorCode::seInvalidInputArgs);
        // Each digit multiplies what came before: "1F" in radix 16 is 1, then 1 * 16 + 15 = 31.
        MultiplyAdd(magnitude_, static_cast<Limb>(radix), digit);
    }
    Normalize();
    if (isNegative && IsZero()) throw EQsError(TQsErrorCode::seNegativeUnderflow);
    negative_ = isNegative;
}

void TBigInteger::Normalize() {
    while (!magnitude_.empty() && magnitude_.back() == 0) magnitude_.pop_back();
    if (magnitude_.empty()) negative_ = false;
}

std::string TBigInteger::ToString(int radix) const {
    if (radix < 2 || radix > 36) throw EQsError(TQsErrorCode::seInvalidBigIntegerRadix);
    if (IsZero()) return "0";
    std::string text;
    // The division leaves the quotient in `rest` and yields the lowest digit. Normalize has to
    // drop emptied limbs, or the loop would not see the zero. Digits thus come out backwards: -255
    // in radix 16 is "FF-" until it is reversed.
    for (TBigInteger rest = Abs(*this); !rest.IsZero(); rest.Normalize())
        text += Digits[DivideByLimb(rest.magnitude_, static_cast<Limb>(radix))];
    if (negative_) text += '-';
    std::ranges::reverse(text);
    return text;
}

// Zero still gives one byte. A negative number throws in BitCount.
SecretBytes TBigInteger::GetBytes() const { return GetBytesPadded(std::max<std::size_t>((BitCount() + 7) / 8, 1)); }

SecretBytes TBigInteger::GetBytesPadded(std::size_t size) const {
    // A number too long for the size is refused, not cut: 256 has 9 bits and needs two bytes.
    if (size == 0 || BitCount() > 8 * size) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    SecretBytes bytes(size);
    StoreLimbs(bytes, magnitude_);
    return bytes;
}

SecretBytes TBigInteger::GetBytesLE() const {
    SecretBytes bytes = GetBytes();
    std::ranges::reverse(bytes);
    return bytes;
}

std::size_t TBigInteger::BitCount() const {
    if (negative_) throw EQsError(TQsErrorCode::seNegativeUnderflow);
    // 256 is one limb with 55 leading zero bits, so 64 - 55 = 9.
    return IsZero() ? 0 : magnitude_.size() * LimbBits - static_cast<std::size_t>(std::countl_zero(magnitude_.back()));
}

bool TBigInteger::TestBit(std::size_t bit) const {
    // Looks at the magnitude alone, without the sign. Bits above the top limb read as 0.
    return bit / LimbBits < magnitude_.size() && (magnitude_[bit / LimbBits] >> bit % LimbBits & 1) != 0;
}

void TBigInteger::SetBit(std::size_t bit) {
    // A limb added on top receives the bit at once, so the number stays normalized.
    if (magnitude_.size() <= bit / LimbBits) magnitude_.resize(bit / LimbBits + 1);
    magnitude_[bit / LimbBits] |= Limb{1} << bit % LimbBits;
}

// The two's complement in so many limbs.
LimbVector TBigInteger::Complement(std::size_t size) const {
    // A number that is not negative is only filled up with zeros. Otherwise the limbs are inverted
    // and 1 is added, which moves on only while a limb becomes 0. For -1 in two limbs, 1 and 0
    // both become all ones.
    LimbVector limbs = magnitude_;
    limbs.resize(size);
    Limb carry = 1;
    for (Limb& limb : limbs) {
        if (!negative_) break;
        limb = ~limb + carry;
        carry &= limb == 0;
    }
    return limbs;
}

template <class Operation> TBigInteger TBigInteger::Combine(const TBigInteger& a, const TBigInteger& b, Operation combine) {
    const std::size_t size = std::max(a.magnitude_.size(), b.magnitude_.size()) + 1;  // the last one has the sign alone
    TBigInteger result;
    result.magnitude_ = a.Complement(size);
    std::ranges::transform(result.magnitude_, b.Complement(size), result.magnitude_.begin(), combine);
    // The sign must be set before the next line, because Complement reads it and then turns a
    // negative pattern back into its magnitude. For -1 & 6 the pattern is 6 with an empty top
    // limb, so the result is 6.
    result.negative_ = result.magnitude_.back() >> (LimbBits - 1) != 0;
    result.magnitude_ = result.Complement(size);
    result.Normalize();
    return result;
}

TBigInteger operator&(const TBigInteger& a, const TBigInteger& b) { return TBigInteger::Combine(a, b, std::bit_and()); }
TBigInteger operator|(const TBigInteger& a, const TBigInteger& b) { return TBigInteger::Combine(a, b, std::bit_or()); }
TBigInteger operator^(const TBigInteger& a, const TBigInteger& b) { return TBigInteger::Combine(a, b, std::bit_xor()); }

std::strong_ordering TBigInteger::operator<=>(const TBigInteger& other) const {
    if (negative_ != other.negative_) return negative_ ? std::strong_ordering::less : std::strong_ordering::greater;
    // Of two negative numbers the one with the greater magnitude is less, hence the swapped
    // arguments.
    return negative_ ? CompareMagnitudes(other.magnitude_, magnitude_) : CompareMagnitudes(magnitude_, other.magnitude_);
}

TBigInteger TBigInteger::operator-() const {
    TBigInteger result = *this;
    // Zero never gets a minus.
    result.negative_ = !negative_ && !IsZero();
    return result;
}

TBigInteger operator+(const TBigInteger& a, const TBigInteger& b) {
    // With different signs the smaller magnitude is taken from the greater, so the difference
    // cannot fall below zero and has the sign of the greater: 3 + -5 is -(5 - 3).
    const bool isAGreater = CompareMagnitudes(a.magnitude_, b.magnitude_) >= 0;
    const TBigInteger &greater = isAGreater ? a : b, &smaller = isAGreater ? b : a;
    TBigInteger result;
    result.negative_ = greater.negative_;
    result.magnitude_.reserve(greater.magnitude_.size() + 1);
    result.magnitude_ = greater.magnitude_;

    // The rest of the greater number only has to take in what is left over.
    const bool subtracts = a.negative_ != b.negative_;
    Limb* limbs = result.magnitude_.data();
    const Limb* others = smaller.magnitude_.data();
    const std::size_t count = smaller.magnitude_.size();
    Limb rest = subtracts ? SubtractLimbs(limbs, limbs, others, count) : AddLimbs(limbs, limbs, others, count);
    for (std::size_t i = count; rest != 0 && i < result.magnitude_.size(); ++i) {
        limbs[i] += subtracts ? -rest : rest;
        // A carry goes on when the limb wrapped to 0, a borrow when it wrapped to all ones.
        rest = limbs[i] == (subtracts ? ~Limb{0} : 0);
    }
    // Only an addition can get here with something left over.
    if (rest != 0) result.magnitude_.push_back(rest);
    result.Normalize();
    return result;
}

TBigInteger operator*(const TBigInteger& a, const TBigInteger& b) {
    TBigInteger result;
    result.negative_ = a.negative_ != b.negative_;
    result.magnitude_.resize(a.magnitude_.size() + b.magnitude_.size());
    for (std::size_t i = 0; i < a.magnitude_.size(); ++i) {
        Limb carry = 0;
        Limb* row = result.magnitude_.data() + i;
        for (std::size_t j = 0; j < b.magnitude_.size(); ++j) {
            // Even with the greatest values the sum is exactly 2^128 - 1, so it fits.
            const WideLimb product = WideLimb{a.magnitude_[i]} * b.magnitude_[j] + row[j] + carry;
            row[j] = static_cast<Limb>(product);
            carry = static_cast<Limb>(product >> LimbBits);
        }
        // Assigned, not added, because earlier rows end one limb lower and this one is still 0.
        row[b.magnitude_.size()] = carry;
    }
    result.Normalize();
    return result;
}

// Long division, limb by limb, of the magnitudes.
TBigInteger TBigInteger::Divide(const TBigInteger& a, const TBigInteger& b, TBigInteger& remainder) {
    // The remainder is that of the magnitudes and the quotient is rounded toward zero: -7 / 2
    // gives -3 and 1. `remainder` must be neither a nor b, because their signs are read after it
    // is written.
    if (b.IsZero()) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    TBigInteger quotient;
    if (CompareMagnitudes(a.magnitude_, b.magnitude_) < 0) {
        remainder = Abs(a);
        return quotient;
    }
    // A single limb goes its own way, since EstimateQuotient reads two limbs of the divisor.
    if (b.magnitude_.size() == 1) {
        quotient.magnitude_ = a.magnitude_;
        const Limb rest = DivideByLimb(quotient.magnitude_, b.magnitude_[0]);
        remainder = TBigInteger(std::span(&rest, 1));
    } else {
        // Shifting both numbers sets the top bit of the divisor and leaves the quotient as it is.
        // Only the remainder is scaled and is shifted back at the end.
        const auto shift = static_cast<std::size_t>(std::countl_zero(b.magnitude_.back()));
        const TBigInteger divisor = Abs(b) << shift;
        TBigInteger rest = Abs(a) << shift;
        // The first window needs a limb above the number, even if it is 0 and the shift dropped
        // it. Five limbs by three give 6 - 3 = 3 limbs of quotient.
        rest.magnitude_.resize(a.magnitude_.size() + 1);
        const std::size_t size = divisor.magnitude_.size();
        quotient.magnitude_.resize(rest.magnitude_.size() - size);
        for (std::size_t i = quotient.magnitude_.size(); i-- > 0;) {
            Limb* window = rest.magnitude_.data() + i;
            Limb digit = EstimateQuotient(window + size, divisor.magnitude_);
            Limb borrow = SubtractProduct(window, digit, divisor.magnitude_);
            // The guess was too great and the window has wrapped below zero. The divisor is added
            // back until a carry leaves the top limb, which shows that the window is no longer
            // negative.
            while (borrow != 0) {
                --digit;
                const Limb carry = AddLimbs(window, window, divisor.magnitude_.data(), size);
                window[size] += carry;
                if (window[size] < carry) borrow = 0;
            }
            quotient.magnitude_[i] = digit;
        }
        rest.Normalize();
        remainder = rest >> shift;
    }
    quotient.negative_ = a.negative_ != b.negative_;
    quotient.Normalize();
    return quotient;
}

TBigInteger operator/(const TBigInteger& a, const TBigInteger& b) {
    TBigInteger remainder;
    return TBigInteger::Divide(a, b, remainder);
}

TBigInteger operator<<(const TBigInteger& a, std::size_t bits) {
    TBigInteger result;
    result.negative_ = a.negative_;
    const std::size_t limbs = bits / LimbBits;
    result.magnitude_.resize(a.magnitude_.size() + limbs + 1);
    for (std::size_t i = 0; i < a.magnitude_.size(); ++i) {
        const WideLimb shifted = WideLimb{a.magnitude_[i]} << bits % LimbBits;
        // Joins the bits that the limb below pushed up into this one. The next limb up is still
        // untouched and is simply set.
        result.magnitude_[i + limbs] |= static_cast<Limb>(shifted);
        result.magnitude_[i + limbs + 1] = static_cast<Limb>(shifted >> LimbBits);
    }
    result.Normalize();
    return result;
}

// Shifts the magnitude, so negative numbers round toward zero: -5 >> 1 is -2.
TBigInteger operator>>(const TBigInteger& a, std::size_t bits) {
    TBigInteger result;
    const std::size_t limbs = bits / LimbBits, size = a.magnitude_.size();
    if (limbs >= size) return result;
    result.negative_ = a.negative_;
    result.magnitude_.resize(size - limbs);
    for (std::size_t i = limbs; i < size; ++i) {
        // The low bits of the next limb move into the top of this one. Above the highest limb
        // there is 0.
        const WideLimb pair = WideLimb{i + 1 < size ? a.magnitude_[i + 1] : 0} << LimbBits | a.magnitude_[i];
        result.magnitude_[i - limbs] = static_cast<Limb>(pair >> bits % LimbBits);
    }
    result.Normalize();
    return result;
}

TBigInteger TBigInteger::Modulo(const TBigInteger& a, const TBigInteger& m) {
    TBigInteger remainder;
    Divide(a, m, remainder);
    // Brings the result into 0 to |m| - 1: for -7 and 3 the remainder is 1 and the result 3 - 1 =
    // 2.
    return a.negative_ && !remainder.IsZero() ? Abs(m) - remainder : remainder;
}

TBigInteger TBigInteger::Gcd(const TBigInteger& a, const TBigInteger& b) {
    TBigInteger x = Abs(a), y = Abs(b);
    while (!y.IsZero()) {
        // When x is less than y, the first step only exchanges them, so the order of arguments
        // does not matter.
        x = Modulo(x, y);
        std::swap(x, y);
    }
    return x;
}

TBigInteger TBigInteger::ModInverse(const TBigInteger& a, const TBigInteger& m) {
    // Euclid's algorithm. Each rest is a times its factor, modulo m.
    TBigInteger rest = Abs(m), next = Modulo(a, m), factor = 0, nextFactor = 1;
    while (!next.IsZero()) {
        TBigInteger remainder;
        const TBigInteger quotient = Divide(rest, next, remainder);
        rest = std::exchange(next, std::move(remainder));
        // The new factor is computed from the old values before the exchange. For 3 modulo 7 the
        // factors run 0, 1, -2 while the rests run 7, 3, 1; -2 becomes 5, and 3 * 5 = 15 leaves 1.
        factor = std::exchange(nextFactor, factor - quotient * nextFactor);
    }
    // The last rest is the greatest common divisor, and only 1 allows an inverse.
    if (rest != 1) throw EQsError(TQsErrorCode::seValueHasNoInverse);
    return Modulo(factor, m);
}

TBigInteger TBigInteger::ModPow(const TBigInteger& base, const TBigInteger& exponent, const TBigInteger& m) {
    return Power(base, exponent, m, false);
}

TBigInteger TBigInteger::ModPowPublic(const TBigInteger& base, const TBigInteger& exponent, const TBigInteger& m) {
    return Power(base, exponent, m, true);
}

TBigInteger TBigInteger::Power(const TBigInteger& base, const TBigInteger& exponent, const TBigInteger& m, bool isPublic) {
    if (base.negative_ || exponent.negative_) throw EQsError(TQsErrorCode::seNotPositiveExponents);
    if (m.IsZero()) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    if (exponent.IsZero()) return 1;
    const TBigInteger modulus = Abs(m);
    if (modulus == 1) return 0;
    // Montgomery arithmetic needs an odd modulus, so an even one goes to the loop below.
    if (modulus.IsOdd()) {
        const MontgomeryContext context = isPublic ? MontgomeryContext::OfPublic(modulus) : MontgomeryContext(modulus);
        const LimbVector residue = context.ToResidue(base.magnitude_);
        return TBigInteger(context.FromResidue(isPublic ? context.PowerPublic(residue, exponent.magnitude_)
                                                        : context.Power(residue, exponent.magnitude_)));
    }
    TBigInteger result = 1;
    // From the top bit down, squares for each bit and multiplies where it is 1: exponent 5 is 101
    // in binary and gives b, b^2, then b^4 * b. Reducing at each step keeps the result below the
    // modulus.
    for (std::size_t bit = exponent.BitCount(); bit-- > 0;) {
        result = Modulo(result * result, modulus);
        if (exponent.TestBit(bit)) result = Modulo(result * base, modulus);
    }
    return result;
}
