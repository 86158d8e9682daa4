/*
 * Implements the point arithmetic of the sect curves, on which the shared ECDSA and key exchange
 * code builds. Points come in as bytes, become field elements, pass through a ladder that works on
 * x coordinates only, and leave as bytes once y has been recovered. The base point takes the same
 * ladder, as nothing is prepared for it. Empty bytes stand for infinity throughout, and Add has to
 * be kept away from them.
 */
#include "crypto/ByteUtils.h"
#include "crypto/curve/CurveNames.h"
#include "crypto/curve/EcWeierstrass.h"
#include "crypto/curve/Gf2Field.h"

namespace {

// y^2 + xy = x^3 + ax^2 + b over binary polynomials.
class TQsECCryptographyF2m final : public TQsECCryptographyBI {
public:
    TQsECCryptographyF2m(const TQsECParameters& parameters, std::size_t byteSize)
        : TQsECCryptographyBI(parameters, byteSize),
          field_(TBigInteger(parameters.P, 16)),
          a_(Read(parameters.A)),
          b_(Read(parameters.B)) {}

    // Of the polynomial, hence one more than an element has.
    std::size_t GetBitSize() const override { return field_.Degree() + 1; }

    Bytes MultiplyAndAdd(std::span<const Limb> u, std::span<const Limb> v, std::span<const std::byte> point) const override {
        // Add reads coordinates and cannot take an empty point, so infinity on one side returns
        // the other side. If both are infinity, the result is empty as well.
        const SecretBytes first = Multiply(BasePoint(), u), second = Multiply(point, v);
        const SecretBytes sum = first.empty() ? second : second.empty() ? first : Add(first, second);
        return ToBytes(sum);
    }

protected:
    // There are two or four times as many points as multiples of the base point. The others give parts of a key away.
    bool IsInGroup(std::span<const std::byte> point) const override {
        // The point with x = 0 has order two and is refused, which also lets Multiply divide by x.
        // The equation alone is not enough here: only a point that the order takes to infinity is
        // a multiple of the base point.
        const Element x = Read(X(point)), y = Read(Y(point));
        if (x == Element{} || IsTooLong(x) || IsTooLong(y)) return false;
        const Element left = field_.Multiply(y, field_.Add(y, x));
        const Element right = field_.Add(field_.Multiply(field_.Square(x), field_.Add(x, a_)), b_);
        return left == right && Multiply(point, Order()).empty();
    }

    SecretBytes Multiply(std::span<const std::byte> point, std::span<const Limb> scalar) const override;

private:
    using Element = Gf2Field::Element;
    // The x coordinate of a point as X/Z; Z is 0 at infinity.
    struct Quotient {
        Element X, Z;
    };

    static Element Read(std::string_view hex) {
        Element element{};
        // Limbs run from the lowest up, so a short number fills the front and the zeros set above
        // remain behind it.
        std::ranges::copy(TBigInteger(hex, 16).GetLimbs(), element.begin());
        return element;
    }
    static Element Read(std::span<const std::byte> bytes) {
        Element element;
        LoadLimbs(element, bytes);
        return element;
    }
    // Whole bytes hold more than an element may have: 21 bytes are 168 bits, an element of a
    // sect163 curve has at most 163. Higher bits would be a second spelling of the same element.
    bool IsTooLong(const Element& element) const { return TBigInteger(element).BitCount() > field_.Degree(); }

    static void SwapIf(Limb condition, Quotient& p, Quotient& q);
    SecretBytes Add(std::span<const std::byte> p, std::span<const std::byte> q) const;

    Gf2Field field_;
    Element a_, b_;
};

// Exchanges by exclusive or under a mask. Both points are read and written whether or not they
// trade places, so memory access does not show the bit.
void TQsECCryptographyF2m::SwapIf(Limb condition, Quotient& p, Quotient& q) {
    const Limb mask = MaskOf(condition);
    for (const auto coordinate : {&Quotient::X, &Quotient::Z}) {
        for (std::size_t i = 0; i < Gf2Field::MaxLimbs; ++i) {
            const Limb difference = ((p.*coordinate)[i] ^ (q.*coordinate)[i]) & mask;
            (p.*coordinate)[i] ^= difference;
            (q.*coordinate)[i] ^= difference;
        }
    }
}

// The ladder of Lopez and Dahab (1999): the same steps for every bit, on x coordinates alone.
SecretBytes TQsECCryptographyF2m::Multiply(std::span<const std::byte> point, std::span<const Limb> scalar) const {
    const auto& f = field_;
    const Element x = Read(X(point)), y = Read(Y(point));
    Secret<Quotient> now = Quotient{{1}, {}}, next = Quotient{x, {1}};  // next - now is always the point
    // Runs over whole limbs, not just the bits in use. Leading zeros do no harm: doubling infinity
    // leaves it at infinity, and next keeps the quotient x. For the scalar 5, binary 101, the
    // multiples held go (0, 1), (1, 2), (2, 3), (5, 6).
    for (std::size_t bit = 64 * scalar.size(); bit-- > 0;) {
        const Limb isSet = scalar[bit / 64] >> bit % 64 & 1;
        SwapIf(isSet, now, next);
        // The sum of both points, found from their x coordinates and that of their difference.
        // This is why the difference must stay the same in each step.
        const Element left = f.Multiply(now.X, next.Z), right = f.Multiply(next.X, now.Z);
        next.Z = f.Square(f.Add(left, right));
        next.X = f.Add(f.Multiply(x, next.Z), f.Multiply(left, right));
        // Doubling: Z becomes X^2 Z^2 and X becomes X^4 + b Z^4. The coefficient a has no part in
        // it.
        const Element xx = f.Square(now.X), zz = f.Square(now.Z);
        now.Z = f.Multiply(xx, zz);
        now.X = f.Add(f.Square(xx), f.Multiply(b_, f.Square(zz)));
        SwapIf(isSet, now, next);
    }
    if (now.Z == Element{}) return {};
    // The next multiple is infinity, so this one is the negative of the point, (x, x + y). The
    // formula below would have to invert a Z of 0.
    if (next.Z == Element{}) return EncodePoint(x, f.Add(x, y));

    // The y coordinate follows from those two and the point itself.
    const Secret<Element> resultX = f.Multiply(now.X, f.Inverse(now.Z)), nextX = f.Multiply(next.X, f.Inverse(next.Z));
    const Element sum = f.Add(resultX, x);
    const Element product = f.Add(f.Multiply(sum, f.Add(nextX, x)), f.Add(f.Square(x), y));
    return EncodePoint(resultX, f.Add(f.Multiply(f.Multiply(sum, product), f.Inverse(x)), y));
}

// For public points only.
SecretBytes TQsECCryptographyF2m::Add(std::span<const std::byte> p, std::span<const std::byte> q) const {
    const auto& f = field_;
    const Element px = Read(X(p)), py = Read(Y(p)), qx = Read(X(q)), qy = Read(Y(q));
    const bool isDouble = px == qx;
    // Same x but another y means that the points are negatives of each other, and their sum is
    // infinity.
    if (isDouble && py != qy) return {};
    const Element slope =
        isDouble ? f.Add(px, f.Multiply(py, f.Inverse(px))) : f.Multiply(f.Add(py, qy), f.Inverse(f.Add(px, qx)));
    // When doubling, px + qx cancels to 0, so the same line serves both cases.
    const Element x = f.Add(f.Add(f.Square(slope), slope), f.Add(a_, f.Add(px, qx)));
    return EncodePoint(x, f.Add(f.Multiply(slope, f.Add(px, x)), f.Add(x, py)));
}

}  // namespace

std::unique_ptr<const TQsECCryptographyBI> MakeBinaryCurve(TQsECName name) {
    return std::make_unique<TQsECCryptographyF2m>(GetECParameters(name), ECNameToByteSize(name));
}
