#pragma once

#include <array>
#include <bit>
#include <initializer_list>
#include <span>

#include "crypto/ByteUtils.h"
#include "crypto/math/Limbs.h"

// Multiplying points of a curve, five bits of the scalar at a time, for curves whose addition holds for all points.
// Point is a struct of limbs. Group has Add(p, q), Double(p) and NegateIf(1 or 0, p). No branch or index depends on a scalar.

// 0 to 16 times a point.
template <class Point> using PointMultiples = std::array<Point, 17>;

template <class Group, class Point>
constexpr PointMultiples<Point> MakeMultiples(const Group& group, const Point& neutral, const Point& point) {
    PointMultiples<Point> multiples{neutral, point};
    for (std::size_t i = 2; i < multiples.size(); ++i)
        multiples[i] = i % 2 == 0 ? group.Double(multiples[i / 2]) : group.Add(multiples[i - 1], point);
    return multiples;
}

// Looks at every entry, whichever is wanted.
template <class Point, std::size_t Count> Point SelectMultiple(const std::array<Point, Count>& multiples, Limb index) {
    constexpr std::size_t Size = sizeof(Point) / sizeof(Limb);
    std::array<Limb, Size> sum{};
    for (Limb entry = 0; entry < multiples.size(); ++entry) {
        const Limb mask = MaskIfEqual(entry, index);
        const auto limbs = std::bit_cast<std::array<Limb, Size>>(multiples[entry]);
        for (std::size_t i = 0; i < Size; ++i) sum[i] |= limbs[i] & mask;
    }
    return std::bit_cast<Point>(sum);
}

// A scalar in digits from -16 to 16, so that half of the multiples are enough: digit `index` counts 32^index.
struct SignedDigit {
    static constexpr std::size_t Bits = 5;

    SignedDigit(std::span<const Limb> scalar, std::size_t index) {
        // Its five bits, less 32 when the highest of them is set, which the digit above makes up for.
        const std::size_t first = Bits * index, limb = first / 64, shift = first % 64;
        Limb bits = limb < scalar.size() ? scalar[limb] >> shift : 0;
        if (shift > 64 - Bits && limb + 1 < scalar.size()) bits |= scalar[limb + 1] << (64 - shift);
        const Limb below = first == 0 ? 0 : scalar[(first - 1) / 64] >> (first - 1) % 64 & 1;
        const Limb value = (bits & 31) + below;
        IsNegative = bits >> 4 & 1;
        Magnitude = (value ^ -IsNegative) + (33 & -IsNegative);
    }
    static std::size_t Count(std::span<const Limb> scalar) { return 64 * scalar.size() / Bits + 1; }

    Limb Magnitude, IsNegative;
};

template <class Point> struct PointTerm {
    const PointMultiples<Point>& Multiples;
    std::span<const Limb> Scalar;  // of equal length in all terms
};

// The sum of all points, each times its scalar.
template <class Point, class Group>
Secret<Point> SumOfMultiples(const Group& group, std::initializer_list<PointTerm<Point>> terms) {
    Secret<Point> sum = terms.begin()->Multiples[0], multiple;
    for (std::size_t index = SignedDigit::Count(terms.begin()->Scalar); index-- > 0;) {
        for (std::size_t i = 0; i < SignedDigit::Bits; ++i) sum = group.Double(sum);
        for (const auto& [multiples, scalar] : terms) {
            const SignedDigit digit(scalar, index);
            multiple = group.NegateIf(digit.IsNegative, SelectMultiple(multiples, digit.Magnitude));
            sum = group.Add(sum, multiple);
        }
    }
    return sum;
}

// For a point that is multiplied again and again. The scalar is cut into rows of `Columns` bits, and each comb takes one bit of
// every second row, those that stand in the same column. It knows the multiple that they make together, so that only the columns
// are doubled.
template <class Entry> struct PointCombs {
    static constexpr std::size_t Teeth = 5, Count = 2;
    using Comb = std::array<Entry, 1 << Teeth>;

    static constexpr std::size_t ColumnsFor(std::size_t bits) { return (bits + Teeth * Count - 1) / (Teeth * Count); }

    std::size_t Columns;
    std::array<Comb, Count> Combs;
};

template <class Group, class Point>
constexpr PointCombs<Point> MakeCombs(const Group& group, const Point& neutral, Point point, std::size_t bits) {
    using Result = PointCombs<Point>;
    Result result{Result::ColumnsFor(bits), {}};
    for (auto& comb : result.Combs) comb[0] = neutral;
    for (std::size_t row = 0; row < Result::Teeth * Result::Count; ++row) {
        auto& comb = result.Combs[row % Result::Count];
        const std::size_t tooth = std::size_t{1} << row / Result::Count;
        comb[tooth] = point;
        for (std::size_t i = 1; i < tooth; ++i) comb[tooth + i] = group.Add(comb[i], point);
        for (std::size_t i = 0; i < result.Columns; ++i) point = group.Double(point);
    }
    return result;
}

// The point times the scalar. What is added has bits of the scalar that the sum does not have yet, so two equal points never
// meet.
template <class Point, class Entry, class Group>
Secret<Point> SumOfCombs(const Group& group, const PointCombs<Entry>& combs, const Point& neutral, std::span<const Limb> scalar) {
    using Combs = PointCombs<Entry>;
    Secret<Point> sum = neutral;
    Secret<Entry> multiple;
    for (std::size_t column = combs.Columns; column-- > 0;) {
        sum = group.Double(sum);
        for (std::size_t comb = 0; comb < Combs::Count; ++comb) {
            Limb teeth = 0;
            for (std::size_t tooth = 0; tooth < Combs::Teeth; ++tooth) {
                const std::size_t bit = (tooth * Combs::Count + comb) * combs.Columns + column;
                if (bit < 64 * scalar.size()) teeth |= (scalar[bit / 64] >> bit % 64 & 1) << tooth;
            }
            multiple = SelectMultiple(combs.Combs[comb], teeth);
            sum = group.Add(sum, multiple);
        }
    }
    return sum;
}
