/*
 * Implements the point arithmetic of the secp curves, on which the shared ECDSA and key exchange
 * code builds. Coordinates arrive as bytes, are converted to the field's own form, and are worked
 * on with a separate Z so that steps need no inversion; Encode does the one inversion at the end
 * and converts back. Multiples of the base point come from combs prepared in the constructor,
 * those of other points from a small table made for each call. The helpers that sum combs and
 * multiples call back into Double, Add and NegateIf.
 */
#include "crypto/curve/CurveNames.h"
#include "crypto/curve/EcWeierstrass.h"
#include "crypto/curve/PointMultiples.h"
#include "crypto/curve/PrimeField.h"

namespace {

// y^2 = x^3 + ax + b over a prime of N limbs, for the curves with a = -3 or a = 0, which all named ones are.
// Points are (X : Y : Z) with x = X/Z^2 and y = Y/Z^3; Z is 0 at infinity.
template <std::size_t N, class Field = PrimeField<N>> class TQsECCryptographyFp final : public TQsECCryptographyBI {
    using Element = typename Field::Element;
    struct Point {
        Element X, Y, Z;
    };
    // With Z = 1; zeros, which are no point of these curves, stand for infinity.
    struct PlainPoint {
        Element X, Y;
    };

public:
    TQsECCryptographyFp(const TQsECParameters& parameters, std::size_t byteSize)
        : TQsECCryptographyBI(parameters, byteSize),
          field_(MakeField(parameters)),
          b_(field_.FromNumber(Read(parameters.B))),
          isAMinusThree_(parameters.A != "0"),
          combs_(MakePlainCombs()) {}

    std::size_t GetBitSize() const override { return TBigInteger(field_.Prime()).BitCount(); }

    Bytes MultiplyAndAdd(std::span<const Limb> u, std::span<const Limb> v, std::span<const std::byte> point) const override {
        // The two halves may well be the same point here, and Add then turns to doubling. That
        // branch is acceptable because u, v and the point are public.
        const auto multiples = Multiples(point);
        return ToBytes(Encode(Add(SumOfCombs(*this, combs_, infinity_, u), SumOfMultiples<Point>(*this, {{multiples, v}}))));
    }

    // The slope is 3X^2 + aZ^4. With a = -3 this factors into 3(X - Z^2)(X + Z^2), which saves a
    // squaring; with a = 0 the second term drops out. Infinity needs no case, as a Z of 0 gives a
    // Z of 0.
    Point Double(const Point& p) const {
        const auto& f = field_;
        const Element yy = f.Square(p.Y), zz = f.Square(p.Z);
        const Element slope = Triple(isAMinusThree_ ? f.Multiply(f.Subtract(p.X, zz), f.Add(p.X, zz)) : f.Square(p.X));
        const Element twoYY = Twice(yy), s = Twice(f.Multiply(p.X, twoYY));
        const Element x = f.Subtract(f.Square(slope), Twice(s));
        return {x, f.Subtract(f.Multiply(slope, f.Subtract(s, x)), Twice(f.Square(twoYY))), f.Multiply(Twice(p.Y), p.Z)};
    }

    // The formula fails for two equal points. They never meet while a point is multiplied: one of them is at most 16 times the
    // point, the other at least 32 times and, but for a handful of scalars that nobody draws, not so close to the whole order.
    // So that branch tells no secret.
    Point Add(const Point& p, const Point& q) const {
        const auto& f = field_;
        // Compares the points without dividing: each x is multiplied by the square of the other's
        // Z, each y by its cube. Differences of zero then mean equal points, whatever their Z.
        const Element pzz = f.Square(p.Z), qzz = f.Square(q.Z);
        const Element px = f.Multiply(p.X, qzz), py = f.Multiply(p.Y, f.Multiply(qzz, q.Z));
        const Element dx = f.Subtract(f.Multiply(q.X, pzz), px), dy = f.Subtract(f.Multiply(q.Y, f.Multiply(pzz, p.Z)), py);
        const Limb isPInfinite = IsZero(p.Z), isQInfinite = IsZero(q.Z);
        // With infinity on either side the differences say nothing about equality, so those cases
        // are excluded here and settled by the choice at the end.
        if ((IsZero(dx) & IsZero(dy) & ~isPInfinite & ~isQInfinite) != 0) return Double(p);

        const Element dxx = f.Square(dx), dxxx = f.Multiply(dxx, dx), v = f.Multiply(px, dxx);
        const Element x = f.Subtract(f.Subtract(f.Square(dy), dxxx), Twice(v));
        const Element y = f.Subtract(f.Multiply(dy, f.Subtract(v, x)), f.Multiply(py, dxxx));
        // For opposite points dx is 0 and dy is not, so Z becomes 0 and the sum is infinity
        // without a case of its own.
        const Point sum{x, y, f.Multiply(f.Multiply(p.Z, q.Z), dx)};
        // The sum is computed even if one side is infinite, and is then discarded. Choosing by
        // mask instead of returning early keeps the timing the same.
        return Choose(isPInfinite, q, Choose(isQInfinite, p, sum));
    }

    // The same for a point with Z = 1, which is cheaper.
    Point Add(const Point& p, const PlainPoint& q) const {
        const auto& f = field_;
        const Element zz = f.Square(p.Z);
        const Element dx = f.Subtract(f.Multiply(q.X, zz), p.X), dy = f.Subtract(f.Multiply(q.Y, f.Multiply(zz, p.Z)), p.Y);
        const Limb isPInfinite = IsZero(p.Z), isQInfinite = IsZero(q.X) & IsZero(q.Y);
        const Point plain{q.X, q.Y, one_};
        if ((IsZero(dx) & IsZero(dy) & ~isPInfinite & ~isQInfinite) != 0) return Double(p);

        const Element dxx = f.Square(dx), dxxx = f.Multiply(dxx, dx), v = f.Multiply(p.X, dxx);
        const Element x = f.Subtract(f.Subtract(f.Square(dy), dxxx), Twice(v));
        const Element y = f.Subtract(f.Multiply(dy, f.Subtract(v, x)), f.Multiply(p.Y, dxxx));
        // The test of q has to come outermost. If both are infinite, p is returned with its Z of
        // 0; the other way round, the result would be plain, zeros with a Z of 1, which no longer
        // counts as infinity.
        return Choose(isQInfinite, p, Choose(isPInfinite, plain, Point{x, y, f.Multiply(p.Z, dx)}));
    }

    // The negative of (X : Y : Z) is (X : -Y : Z). It is computed in either case and the condition
    // only selects.
    Point NegateIf(Limb condition, const Point& p) const {
        Point result = p;
        SelectLimbs(result.Y.data(), condition, field_.Subtract({}, p.Y).data(), p.Y.data(), N);
        return result;
    }

protected:
    bool IsInGroup(std::span<const std::byte> point) const override {
        const Element numbers[] = {Read(X(point)), Read(Y(point))};
        // A coordinate from the prime upwards would be reduced and so give the same point a second
        // spelling.
        for (const Element& number : numbers)
            if (TBigInteger(number) >= TBigInteger(field_.Prime())) return false;
        const Element fieldX = field_.FromNumber(numbers[0]), fieldY = field_.FromNumber(numbers[1]);
        Element right = field_.Multiply(field_.Square(fieldX), fieldX);
        if (isAMinusThree_) right = field_.Subtract(right, Triple(fieldX));
        // The equation suffices: the secp curves have a prime number of points, so each point but
        // infinity generates the whole group. No multiplication by the order is needed, unlike on
        // the binary curves.
        return field_.Square(fieldY) == field_.Add(right, b_);
    }

    SecretBytes Multiply(std::span<const std::byte> point, std::span<const Limb> scalar) const override {
        const auto multiples = Multiples(point);
        return Encode(SumOfMultiples<Point>(*this, {{multiples, scalar}}));
    }
    SecretBytes MultiplyBase(std::span<const Limb> scalar) const override {
        return Encode(SumOfCombs(*this, combs_, infinity_, scalar));
    }

private:
    // With one inversion for all of them: each needs the product of the others, those before it and those behind it.
    PointCombs<PlainPoint> MakePlainCombs() const {
        const Point base{field_.FromNumber(Read(X(BasePoint()))), field_.FromNumber(Read(Y(BasePoint()))), one_};
        const auto combs = MakeCombs(*this, infinity_, base, 64 * Order().size());
        // Each entry is the product of the Z values before it. For Z values 2, 3 and 5 the list is
        // 1, 2, 6, 30; 30 is inverted and removed. Going backwards, 1/30 * 6 = 1/5 serves the last
        // point, 1/30 * 5 = 1/6 is carried on, 1/6 * 2 = 1/3 serves the one before, and so forth.
        std::vector<Element> products{one_};
        for (const auto& comb : combs.Combs)
            for (std::size_t i = 1; i < comb.size(); ++i) products.push_back(field_.Multiply(products.back(), comb[i].Z));
        Element inverse = field_.Inverse(products.back());
        products.pop_back();

        // Entry 0 of each comb is left out of both loops and keeps its zeros, which stand for
        // infinity. A Z of 0 among the factors would make the whole product 0 and spoil the other
        // entries.
        PointCombs<PlainPoint> result{combs.Columns, {}};
        for (std::size_t comb = combs.Combs.size(); comb-- > 0;) {
            for (std::size_t i = combs.Combs[comb].size(); i-- > 1; products.pop_back()) {
                const Point& point = combs.Combs[comb][i];
                result.Combs[comb][i] = ToPlain(point, field_.Multiply(inverse, products.back()));
                // Takes this point's Z out of the inverse, which then matches the shorter product
                // that the loop's pop_back uncovers. Both loops must therefore visit the points in
                // exactly opposite order.
                inverse = field_.Multiply(inverse, point.Z);
            }
        }
        return result;
    }

    static Field MakeField(const TQsECParameters& parameters) {
        // A field type without data needs no number from here; the other kind is given P. The test
        // is made at compile time because neither type has to offer the constructor of the other.
        if constexpr (std::is_empty_v<Field>) {
            return Field();
        } else {
            return Field(Read(parameters.P));
        }
    }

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

    // Reads both points whichever is wanted, so that the choice does not show in branches or
    // addresses.
    static Point Choose(Limb first, const Point& a, const Point& b) {
        Point result;
        SelectLimbs(result.X.data(), first, a.X.data(), b.X.data(), N);
        SelectLimbs(result.Y.data(), first, a.Y.data(), b.Y.data(), N);
        SelectLimbs(result.Z.data(), first, a.Z.data(), b.Z.data(), N);
        return result;
    }

    PointMultiples<Point> Multiples(std::span<const std::byte> point) const {
        return MakeMultiples(*this, infinity_, Point{field_.FromNumber(Read(X(point))), field_.FromNumber(Read(Y(point))), one_});
    }

    PlainPoint ToPlain(const Point& point, const Element& inverseOfZ) const {
        const Element square = field_.Square(inverseOfZ);
        return {field_.Multiply(point.X, square), field_.Multiply(point.Y, field_.Multiply(square, inverseOfZ))};
    }

    SecretBytes Encode(const Point& point) const {
        // Infinity has no coordinates, and its Z of 0 has no inverse. Callers recognise it by the
        // empty result.
        if (IsZero(point.Z) != 0) return {};
        const Secret<PlainPoint> plain = ToPlain(point, field_.Inverse(point.Z));
        const Secret<Element> x = field_.ToNumber(plain.X);
        return EncodePoint(x, field_.ToNumber(plain.Y));
    }

    // The order of these members matters, as they are initialised in it: one_ needs field_,
    // infinity_ needs one_, and combs_ comes last because making the combs already adds and
    // doubles points with the others.
    Field field_;
    Element one_ = field_.FromNumber(1);
    Point infinity_{{}, one_, {}};
    Element b_;
    // Taken from the text of A: whatever is not exactly "0" counts as -3.
    bool isAMinusThree_;
    PointCombs<PlainPoint> combs_;
};

}  // namespace

std::unique_ptr<const TQsECCryptographyBI> MakePrimeCurve(TQsECName name) {
    const TQsECParameters& parameters = GetECParameters(name);
    const std::size_t byteSize = ECNameToByteSize(name);
    if (name == TQsECName::secp256r1) {
        // What every TLS session begins with.
        using Prime = KnownPrime<std::array<Limb, 4>{0xFFFFFFFFFFFFFFFF, 0xFFFFFFFF, 0, 0xFFFFFFFF00000001}>;
        return std::make_unique<TQsECCryptographyFp<4, PrimeField<4, Prime>>>(parameters, byteSize);
    }
    // Limbs of 64 bits for a coordinate: 20 and 24 bytes need 3, 28 and 32 need 4, 48 need 6, and
    // the 66 of secp521r1 need 9.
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
