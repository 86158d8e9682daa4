/*
 * Computes X25519 shared secrets and Ed25519 signatures, both from 32-byte keys. X25519Multiply
 * climbs a ladder that needs just the u coordinate of a peer's point; the Edwards struct has the
 * full addition that signatures need and also serves X25519 public keys, because tables for its
 * base point are made at compile time. Coordinates are computed in Field and scalars in Scalars,
 * whose products need Montgomery's form, so numbers are converted on the way in and out. The
 * classes at the end check lengths and forward to the free functions.
 */
#include "crypto/curve/Curve25519.h"

#include <optional>

#include "crypto/QsError.h"
#include "crypto/curve/Field25519.h"
#include "crypto/curve/PointMultiples.h"
#include "crypto/curve/PrimeField.h"
#include "crypto/hash/Hash.h"

namespace {

using Number = Field25519::Number;
using Element = Field25519::Element;

constexpr Field25519 Field;
constexpr Element Zero{}, One{1}, MinusOne = Field.Subtract(Zero, One);

// Scalars count modulo the order of the base point.
constexpr PrimeField<4> Scalars({0x5812631a5cf5d3ed, 0x14def9dea2f79cd6, 0, 0x1000000000000000});

// Copies 32 bytes as they lie in memory, so the limbs are right on a little-endian machine. Longer
// input is cut off, which ExpandedSeed uses to take half of its digest.
Number Load(std::span<const std::byte> bytes) {
    Number number;
    std::memcpy(number.data(), bytes.data(), sizeof number);
    return number;
}

T32Bytes Store(const Number& number) { return std::bit_cast<T32Bytes>(number); }

bool IsBelow(const Number& number, const Number& limit) {
    Number difference;
    return SubtractLimbs(difference.data(), number.data(), limit.data(), limit.size()) != 0;
}

// A multiple of 8 with the top bit at 254: what the standards make of any 32 bytes.
void Clamp(Number& scalar) {
    scalar[0] &= ~Limb{7};
    scalar[3] = (scalar[3] & ~Limb{0} >> 1) | Limb{1} << 62;
}

// With a mask of zero the XORs change nothing, so both cases run the same instructions and a
// secret bit does not show in a branch.
void SwapIf(Limb condition, Element& a, Element& b) {
    const Limb mask = MaskOf(condition);
    for (std::size_t i = 0; i < a.size(); ++i) {
        const Limb difference = (a[i] ^ b[i]) & mask;
        a[i] ^= difference;
        b[i] ^= difference;
    }
}

// -x^2 + y^2 = 1 + dx^2y^2, the form of the curve that signatures use. Points are (X : Y : Z : T) with x = X/Z, y = Y/Z and
// xy = T/Z. The sums are those of Hisil, Wong, Carter and Dawson (2008) and hold for every pair of points.
struct Edwards {
    struct Point {
        Element X, Y, Z, T;
    };
    static constexpr Element D = Field.Multiply(Field.Subtract(Zero, Element{121665}), Field.Inverse(Element{121666}));
    static constexpr Point Neutral{Zero, One, One, Zero};

    // Needs no special cases. Adding Neutral gives e = 2X, f = g = 2Z and h = 2Y, so the result is
    // (4XZ : 4YZ : 4Z^2 : 4XY), the same point at another scale.
    static constexpr Point Add(const Point& p, const Point& q) {
        const auto& f = Field;
        const Element a = f.Multiply(f.Subtract(p.Y, p.X), f.Subtract(q.Y, q.X));
        const Element b = f.Multiply(f.Add(p.Y, p.X), f.Add(q.Y, q.X));
        const Element c = f.Multiply(f.Multiply(f.Add(p.T, p.T), q.T), D);
        const Element d = f.Multiply(f.Add(p.Z, p.Z), q.Z);
        return Join(f.Subtract(b, a), f.Subtract(d, c), f.Add(d, c), f.Add(b, a));
    }
    static constexpr Point Double(const Point& p) {
        const auto& f = Field;
        const Element xx = f.Square(p.X), yy = f.Square(p.Y), zz = f.Square(p.Z);
        const Element sum = f.Add(xx, yy), difference = f.Subtract(xx, yy);
        return Join(f.Subtract(sum, f.Square(f.Add(p.X, p.Y))), f.Add(f.Add(zz, zz), difference), difference, sum);
    }
    static Point NegateIf(Limb condition, Point p) {
        Element x = Field.Subtract(Zero, p.X), t = Field.Subtract(Zero, p.T);
        SwapIf(condition, p.X, x);
        SwapIf(condition, p.T, t);
        return p;
    }
    // Takes x = e/g and y = h/f to the common denominator fg; T = eh keeps X * Y = Z * T, which
    // Add relies on.
    static constexpr Point Join(const Element& e, const Element& f, const Element& g, const Element& h) {
        return {Field.Multiply(e, f), Field.Multiply(g, h), Field.Multiply(f, g), Field.Multiply(e, h)};
    }
};

// The x that belongs to a y, even or odd as asked.
constexpr std::optional<Element> FindX(const Element& y, bool isOdd) {
    // x^2 = u/v. A root of that is u v^3 (u v^7)^((p - 5) / 8), perhaps times a root of -1.
    constexpr Element Two{2}, RootOfMinusOne = Field.Multiply(Field.Square(Field.RootPower(Two)), Two);
    const auto& f = Field;
    const Element yy = f.Square(y), u = f.Subtract(yy, One), v = f.Add(f.Multiply(Edwards::D, yy), One);
    const Element uv3 = f.Multiply(f.Multiply(u, f.Square(v)), v);
    Element x = f.Multiply(uv3, f.RootPower(f.Multiply(uv3, f.Square(v, 2))));
    // The candidate squared times v may be -u instead of u; a factor whose square is -1 mends
    // that. If it still fails, u/v has no root and no point has this y.
    if (!f.AreEqual(f.Multiply(f.Square(x), v), u)) x = f.Multiply(x, RootOfMinusOne);
    if (!f.AreEqual(f.Multiply(f.Square(x), v), u) || (f.AreEqual(x, Zero) && isOdd)) return std::nullopt;
    // Negation turns x into p - x, and as p is odd the parity changes; zero has no odd partner,
    // hence the check above.
    return (f.ToNumber(x)[0] & 1) == isOdd ? x : f.Multiply(x, MinusOne);
}

constexpr Edwards::Point BasePoint = [] {
    const Element y = Field.Multiply(Element{4}, Field.Inverse(Element{5}));
    const Element x = *FindX(y, false);
    return Edwards::Point{x, y, One, Field.Multiply(x, y)};
}();
constexpr auto BaseMultiples = MakeMultiples(Edwards(), Edwards::Neutral, BasePoint);
constexpr auto BaseCombs = MakeCombs(Edwards(), Edwards::Neutral, BasePoint, 256);

Secret<Edwards::Point> MultiplyBase(const Number& scalar) { return SumOfCombs(Edwards(), BaseCombs, Edwards::Neutral, scalar); }

T32Bytes Encode(const Edwards::Point& point) {
    const Element inverse = Field.Inverse(point.Z);
    Number y = Field.ToNumber(Field.Multiply(point.Y, inverse));
    // Shifting by 63 keeps just the lowest bit of x, as bit 255, which is free since y is below
    // 2^255.
    y[3] |= Field.ToNumber(Field.Multiply(point.X, inverse))[0] << 63;
    return Store(y);
}

std::optional<Edwards::Point> Decode(T32BytesView bytes) {
    Number number = Load(bytes);
    const bool isOdd = number[3] >> 63 != 0;
    number[3] &= ~Limb{0} >> 1;
    // y + p would otherwise be a second encoding of the same point wherever it fits into 255 bits.
    if (!IsBelow(number, Field.Prime)) return std::nullopt;
    const Element y = Field.FromNumber(number);
    const auto x = FindX(y, isOdd);
    if (!x) return std::nullopt;
    return Edwards::Point{*x, y, One, Field.Multiply(*x, y)};
}

// The hash of everything in turn as a scalar in Montgomery's form.
Number HashToScalar(std::initializer_list<std::span<const std::byte>> parts) {
    THash_SHA2_512 hash;
    for (const auto part : parts) hash.TransformBlock(part);
    const auto digest = hash.TransformFinalBlock();
    // The digest is low + 2^256 * high. One FromNumber multiplies by 2^256 modulo the order, so
    // applying it twice to the high half gives both its weight and Montgomery's form.
    return Scalars.Add(Scalars.FromNumber(Load(digest)), Scalars.FromNumber(Scalars.FromNumber(Load(digest.subspan(32)))));
}

// What a seed stands for: the scalar behind the public key, and the bytes that make nonces.
struct ExpandedSeed {
    explicit ExpandedSeed(T32BytesView seed) {
        Secret<std::array<std::byte, 64>> digest;
        THash_SHA2_512().ComputeHash(seed, digest);
        Scalar = Load(digest);
        Clamp(Scalar);
        std::copy_n(digest.begin() + 32, 32, Prefix.begin());
    }
    T32Bytes PublicKey() const { return Encode(MultiplyBase(Scalar)); }

    Secret<Number> Scalar;
    Secret<T32Bytes> Prefix;
};

T32BytesView Check(std::span<const std::byte> bytes, TQsErrorCode code) {
    if (bytes.size() != 32) throw EQsError(code);
    return bytes.first<32>();
}

T32BytesView CheckPrivate(std::span<const std::byte> value) { return Check(value, TQsErrorCode::seInvalidInputArgs); }
T32BytesView CheckPublic(std::span<const std::byte> point) { return Check(point, TQsErrorCode::seWrongECPointFormat); }

}  // namespace

T32Bytes X25519Multiply(T32BytesView scalar, T32BytesView point) {
    const auto& f = Field;
    Secret<Number> bits = Load(scalar);
    Clamp(bits);
    Number number = Load(point);
    number[3] &= ~Limb{0} >> 1;
    const Element u = f.FromNumber(number);

    // Two neighbours on the way up, (X : Z) each. The steps are those of RFC 7748, the same for every bit.
    constexpr Element Factor{121665};
    // The pair starts as 0 and 1 times the point, and the second stays one ahead of the first.
    Secret<Element> x = One, z = Zero, nextX = u, nextZ = One;
    for (int bit = 254; bit >= 0; --bit) {
        const Limb isSet = bits[static_cast<std::size_t>(bit) / 64] >> bit % 64 & 1;
        // The step always doubles the first and puts the sum in the second. From n and n + 1 it
        // makes 2n and 2n + 1; swapped before and after, it makes 2n + 1 and 2n + 2 for a set bit.
        SwapIf(isSet, x, nextX);
        SwapIf(isSet, z, nextZ);
        const Element sum = f.Add(x, z), difference = f.Subtract(x, z);
        const Element cross = f.Multiply(f.Subtract(nextX, nextZ), sum), otherCross = f.Multiply(f.Add(nextX, nextZ), difference);
        const Element sumSquare = f.Square(sum), differenceSquare = f.Square(difference);
        const Element e = f.Subtract(sumSquare, differenceSquare);
        nextX = f.Square(f.Add(cross, otherCross));
        // The two differ by the input point at each step, which is why its u is enough to add
        // them.
        nextZ = f.Multiply(u, f.Square(f.Subtract(cross, otherCross)));
        x = f.Multiply(sumSquare, differenceSquare);
        z = f.Multiply(e, f.Add(sumSquare, f.Multiply(Factor, e)));
        SwapIf(isSet, x, nextX);
        SwapIf(isSet, z, nextZ);
    }
    return Store(Secret<Number>(f.ToNumber(f.Multiply(x, f.Inverse(z)))));
}

T32Bytes Ed25519PublicKey(T32BytesView seed) { return ExpandedSeed(seed).PublicKey(); }

std::array<std::byte, 64> Ed25519Sign(std::span<const std::byte> message, T32BytesView seed) {
    const ExpandedSeed secret(seed);
    // Never taken from outside: two signatures with different public keys would give the private one away.
    const T32Bytes publicKey = secret.PublicKey();
    // The nonce comes from the secret prefix and the message, so signing needs no random source;
    // one nonce under two different messages would reveal the scalar. MultiplyBase takes the plain
    // number, the sum for s the Montgomery form.
    const Secret<Number> nonce = HashToScalar({secret.Prefix, message}), nonceNumber = Scalars.ToNumber(nonce);
    const T32Bytes r = Encode(MultiplyBase(nonceNumber));
    const Number challenge = HashToScalar({r, publicKey, message});
    const Number s = Scalars.Add(nonce, Scalars.Multiply(challenge, Scalars.FromNumber(secret.Scalar)));

    std::array<std::byte, 64> signature;
    std::ranges::copy(r, signature.begin());
    std::ranges::copy(Store(Scalars.ToNumber(s)), signature.begin() + 32);
    return signature;
}

bool Ed25519Verify(std::span<const std::byte> message, std::span<const std::byte> signature, T32BytesView publicKey) {
    if (signature.size() != 64) return false;
    const auto r = signature.first(32);
    const Number s = Load(signature.subspan(32));
    auto point = Decode(publicKey);
    // s plus the order would satisfy the same equation, so a larger s is refused to keep a
    // signature from having a second valid form.
    if (!point || !IsBelow(s, Scalars.Prime())) return false;

    // R = s * base point - challenge * public key
    point->X = Field.Multiply(point->X, MinusOne);
    point->T = Field.Multiply(point->T, MinusOne);
    const auto multiples = MakeMultiples(Edwards(), Edwards::Neutral, *point);
    const Number challenge = Scalars.ToNumber(HashToScalar({r, publicKey, message}));
    // Compares encodings, so r is not decoded; bytes that do not encode a point simply do not
    // match.
    return std::ranges::equal(Encode(SumOfMultiples<Edwards::Point>(Edwards(), {{BaseMultiples, s}, {multiples, challenge}})), r);
}

void TQsECCryptography25519::CheckPoint(std::span<const std::byte> point) const { CheckPublic(point); }

// Any bytes will do: X25519 clamps them at each use and Ed25519 hashes them as a seed.
SecretBytes TQsECCryptography25519::DrawPrivateValue(IQsRandom& random) const {
    SecretBytes value(ByteSize());
    random.Random(value);
    return value;
}

// By way of the other form of the curve, which is prepared for its base point: u = (1 + y) / (1 - y).
Bytes TQsECCryptographyX25519::ComputePublicPoint(std::span<const std::byte> privateValue) const {
    Secret<Number> scalar = Load(CheckPrivate(privateValue));
    // X25519Multiply clamps too, and both must use the same scalar for the key pair to match.
    Clamp(scalar);
    const auto point = MultiplyBase(scalar);
    // With y = Y/Z the fraction becomes (Z + Y) / (Z - Y), which takes one inversion. Z = Y would
    // mean the neutral point, which no clamped scalar reaches: it is a nonzero multiple of 8 below
    // 2^255, less than 8 times the order.
    const Element u = Field.Multiply(Field.Add(point.Z, point.Y), Field.Inverse(Field.Subtract(point.Z, point.Y)));
    return ToBytes(Store(Field.ToNumber(u)));
}

SecretBytes TQsECCryptographyX25519::ComputeSharedSecret(std::span<const std::byte> privateValue,
                                                         std::span<const std::byte> peerPoint) const {
    const Secret<T32Bytes> secret = X25519Multiply(CheckPrivate(privateValue), CheckPublic(peerPoint));
    // A peer point of small order gives zero for any clamped scalar, a secret that does not depend
    // on the private value.
    if (ConstantTimeCompare(secret, T32Bytes{}) == 0) throw EQsError(TQsErrorCode::sePointInfinitive);
    return SecretBytes(secret.begin(), secret.end());
}

Bytes TQsECCryptographyX25519::Sign(std::span<const std::byte>, std::span<const std::byte>, TQsSignatureForm) const {
    throw EQsError(TQsErrorCode::seInvalidOperation);
}

bool TQsECCryptographyX25519::Verify(std::span<const std::byte>, std::span<const std::byte>, std::span<const std::byte>,
                                     TQsSignatureForm) const {
    throw EQsError(TQsErrorCode::seInvalidOperation);
}

Bytes TQsECCryptographyEd25519::ComputePublicPoint(std::span<const std::byte> privateValue) const {
    return ToBytes(Ed25519PublicKey(CheckPrivate(privateValue)));
}

SecretBytes TQsECCryptographyEd25519::ComputeSharedSecret(std::span<const std::byte>, std::span<const std::byte>) const {
    throw EQsError(TQsErrorCode::seInvalidOperation);
}

Bytes TQsECCryptographyEd25519::Sign(std::span<const std::byte> message, std::span<const std::byte> privateValue,
                                     TQsSignatureForm) const {
    return ToBytes(Ed25519Sign(message, CheckPrivate(privateValue)));
}

// A public key of the wrong length throws, while a bad signature or a key that does not decode
// returns false.
bool TQsECCryptographyEd25519::Verify(std::span<const std::byte> message, std::span<const std::byte> signature,
                                      std::span<const std::byte> publicPoint, TQsSignatureForm) const {
    return Ed25519Verify(message, signature, CheckPublic(publicPoint));
}
