#pragma once

#include <array>
#include <bit>
#include <initializer_list>
#include <span>

#include "crypto/ByteUtils.h"
#include "crypto/math/Limbs.h"

// Multiplying points of a curve, four bits of the scalar at a time, for curves whose addition holds for all points.
// Point is a struct of limbs. Group has Add(p, q) and Double(p). No branch or index depends on a scalar.

// 0 to 15 times a point.
template <class Point> using PointMultiples = std::array<Point, 16>;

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
        const Limb mask = -(((entry ^ index) - 1) >> 63);
        const auto limbs = std::bit_cast<std::array<Limb, Size>>(multiples[entry]);
        for (std::size_t i = 0; i < Size; ++i) sum[i] |= limbs[i] & mask;
    }
    return std::bit_cast<Point>(sum);
}

template <class Point> struct PointTerm {
    const PointMultiples<Point>& Multiples;
    std::span<const Limb> Scalar;  // of equal length in all terms
};

// The sum of all points, each times its scalar.
template <class Point, class Group>
Secret<Point> SumOfMultiples(const Group& group, std::initializer_list<PointTerm<Point>> terms) {
    Secret<Point> sum = terms.begin()->Multiples[0], multiple;
    for (std::size_t nibble = 16 * terms.begin()->Scalar.size(); nibble-- > 0;) {
        for (int i = 0; i < 4; ++i) sum = group.Double(sum);
        for (const auto& [multiples, scalar] : terms) {
            multiple = SelectMultiple(multiples, scalar[nibble / 16] >> nibble % 16 * 4 & 15);
            sum = group.Add(sum, multiple);
        }
    }
    return sum;
}
