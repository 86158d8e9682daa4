#include "crypto/curve/CurveNames.h"
#include "crypto/curve/EcWeierstrass.h"
#include "crypto/curve/PointMultiples.h"
#include "crypto/curve/PrimeField.h"

namespace {

// y^2 = x^3 + ax + b over a prime of N limbs, for the curves with a = -3 or a = 0, which all named ones are.
// Points are (X : Y : Z) with x = X/Z^2 and y = Y/Z^3; Z is 0 at infinity.
template <std::size_t N> class TQsECCryptographyFp final : public TQsECCryptographyBI {
    using Element = typename PrimeField<N>::Element;
    struct Point {
        Element X, Y, Z;
    };

public:
    TQsECCryptographyFp(const TQsECParameters& parameters, std::size_t byteSize)
        : TQsECCryptographyBI(parameters, byteSize),
          field_(Read(parameters.P)),
          b_(field_.FromNumber(Read(parameters.B))),
          isAMinusThree_(parameters.A != "0") {}

    std::size_t GetBitSize() const override { return TBigInteger(field_.Prime()).BitCount(); }

    Bytes MultiplyAndAdd(std::span<const Limb> u, std::span<const Limb> v, std::span<const std::byte> point) const override {
        const auto baseMultiples = Multiples(BasePoint()), multiples = Multiples(point);
        const SecretBytes sum = Encode(SumOfMultiples<Point>(*this, {{baseMultiples, u}, {multiples, v}}));
        return Bytes(sum.begin(), sum.end());
    }

    Point Double(const Point& p) const {
        const auto& f = field_;
        const Element yy = f.Square(p.Y), zz = f.Square(p.Z);
        const Element slope = Triple(isAMinusThree_ ? f.Multiply(f.Subtract(p.X, zz), f.Add(p.X, zz)) : f.Square(p.X));
        const Element twoYY = Twice(yy), s = Twice(f.Multiply(p.X, twoYY));
        const Element x = f.Subtract(f.Square(slope), Twice(s));
        return {x, f.Subtract(f.Multiply(slope, f.Subtract(s, x)), Twice(f.Square(twoYY))), f.Multiply(Twice(p.Y), p.Z)};
    }

    // The formula fails for two equal points. They never meet while a point is multiplied: one of them is less than 16 times
    // the point, the other at least 16 times and, before the last step, not yet the whole order. So that branch tells no secret.
    Point Add(const Point& p, const Point& q) const {
        const auto& f = field_;
        const Element pzz = f.Square(p.Z), qzz = f.Square(q.Z);
        const Element px = f.Multiply(p.X, qzz), py = f.Multiply(p.Y, f.Multiply(qzz, q.Z));
        const Element dx = f.Subtract(f.Multiply(q.X, pzz), px), dy = f.Subtract(f.Multiply(q.Y, f.Multiply(pzz, p.Z)), py);
        const Limb isPInfinite = IsZero(p.Z), isQInfinite = IsZero(q.Z);
        if ((IsZero(dx) & IsZero(dy) & ~isPInfinite & ~isQInfinite) != 0) return Double(p);

        const Element dxx = f.Square(dx), dxxx = f.Multiply(dxx, dx), v = f.Multiply(px, dxx);
        const Element x = f.Subtract(f.Subtract(f.Square(dy), dxxx), Twice(v));
        const Element y = f.Subtract(f.Multiply(dy, f.Subtract(v, x)), f.Multiply(py, dxxx));
        const Point sum{x, y, f.Multiply(f.Multiply(p.Z, q.Z), dx)};
        return Choose(isPInfinite, q, Choose(isQInfinite, p, sum));
    }

protected:
    bool IsInGroup(std::span<const std::byte> point) const override {
        const Element numbers[] = {Read(X(point)), Read(Y(point))};
        for (const Element& number : numbers)
            if (TBigInteger(number) >= TBigInteger(field_.Prime())) return false;
        const Element fieldX = field_.FromNumber(numbers[0]), fieldY = field_.FromNumber(numbers[1]);
        Element right = field_.Multiply(field_.Square(fieldX), fieldX);
        if (isAMinusThree_) right = field_.Subtract(right, Triple(fieldX));
        return field_.Square(fieldY) == field_.Add(right, b_);
    }

    SecretBytes Multiply(std::span<const std::byte> point, std::span<const Limb> scalar) const override {
        const auto multiples = Multiples(point);
        return Encode(SumOfMultiples<Point>(*this, {{multiples, scalar}}));
    }

private:
    static Element Read(std::string_view hex) { return Read(TBigInteger(hex, 16).GetLimbs()); }
    static Element Read(std::span<const Limb> limbs) {
        Element number{};
        std::ranges::copy(limbs, number.begin());
        return number;
    }
    static Element Read(std::span<const std::byte> bytes) {
        Element number;
        LoadLimbs(number, bytes);
        return number;
    }

    Element Twice(const Element& a) const { return field_.Add(a, a); }
    Element Triple(const Element& a) const { return field_.Add(Twice(a), a); }

    // 1 or 0.
    static Limb IsZero(const Element& a) {
        Limb bits = 0;
        for (const Limb limb : a) bits |= limb;
        return ((bits | -bits) >> 63) ^ 1;
    }
    static Point Choose(Limb first, const Point& a, const Point& b) {
        Point result;
        SelectLimbs(result.X.data(), first, a.X.data(), b.X.data(), N);
        SelectLimbs(result.Y.data(), first, a.Y.data(), b.Y.data(), N);
        SelectLimbs(result.Z.data(), first, a.Z.data(), b.Z.data(), N);
        return result;
    }

    PointMultiples<Point> Multiples(std::span<const std::byte> point) const {
        const Element one = field_.FromNumber(1);
        return MakeMultiples(*this, Point{{}, one, {}},
                             Point{field_.FromNumber(Read(X(point))), field_.FromNumber(Read(Y(point))), one});
    }

    SecretBytes Encode(const Point& point) const {
        const auto& f = field_;
        if (IsZero(point.Z) != 0) return {};
        const Element inverse = f.Inverse(point.Z), square = f.Square(inverse);
        const Secret<Element> x = f.ToNumber(f.Multiply(point.X, square));
        return EncodePoint(x, f.ToNumber(f.Multiply(point.Y, f.Multiply(square, inverse))));
    }

    PrimeField<N> field_;
    Element b_;
    bool isAMinusThree_;
};

}  // namespace

std::unique_ptr<const TQsECCryptographyBI> MakePrimeCurve(TQsECName name) {
    const TQsECParameters& parameters = GetECParameters(name);
    const std::size_t byteSize = ECNameToByteSize(name);
    switch ((byteSize + 7) / 8) {
        case 3:
            return std::make_unique<TQsECCryptographyFp<3>>(parameters, byteSize);
        case 4:
            return std::make_unique<TQsECCryptographyFp<4>>(parameters, byteSize);
        case 6:
            return std::make_unique<TQsECCryptographyFp<6>>(parameters, byteSize);
        default:
            return std::make_unique<TQsECCryptographyFp<9>>(parameters, byteSize);
    }
}
