/*
 * Tests the elliptic curves in three ways: by the laws of their groups, by exchanging secrets and
 * signatures with OpenSSL through Reference, and by malformed input whose error code CodeOf
 * catches. Make builds a curve object that also offers its order, base point and multiplications,
 * while GetECCryptography gives the general interface. Most keys and hashes are random and differ
 * from run to run, so loops over curves name the curve in their messages. Curve25519 and the
 * arithmetic of the binary fields follow with fixed values.
 */
#include "crypto/curve/EcCryptography.h"
#include "crypto/curve/Gf2Field.h"

#include "Reference.h"
#include "crypto/QsError.h"
#include "crypto/curve/Curve25519.h"
#include "crypto/curve/CurveNames.h"
#include "crypto/curve/EcWeierstrass.h"
#include "crypto/curve/EcdsaSignature.h"
#include "unit/crypto/CodeOf.h"

namespace {

using enum TQsErrorCode;
using enum TQsSignatureForm;

// Every curve of the table but x25519.
std::vector<TQsECName> AllNames() {
    std::vector<TQsECName> names;
    // Counts through the enumerators, so the curves from secp160r1 to sect571k1 must have
    // consecutive values, with x25519 outside of them.
    for (auto name = TQsECName::secp160r1; name <= TQsECName::sect571k1; name = TQsECName(int(name) + 1)) names.push_back(name);
    return names;
}

std::unique_ptr<const TQsECCryptographyBI> Make(TQsECName name) {
    // Relies on the order of the enumerators: those before sect163r1 are the curves over prime
    // fields, the others those over binary fields. A new curve has to be put on the right side.
    return name < TQsECName::sect163r1 ? MakePrimeCurve(name) : MakeBinaryCurve(name);
}

LimbVector Scalar(const TQsECCryptographyBI& curve, const TBigInteger& number) {
    // The multiplications get scalars as long as the order, so a small number is filled up with
    // zero limbs. A number with more limbs than the order would be written past the end.
    LimbVector scalar(curve.Order().size());
    std::ranges::copy(number.GetLimbs(), scalar.begin());
    return scalar;
}

}  // namespace

TEST(EcCryptography, MultiplesOfTheBasePointFormItsGroup) {
    for (const TQsECName name : AllNames()) {
        SCOPED_TRACE(ECNameToSSHName(name));
        const auto curve = Make(name);
        const Bytes base(curve->BasePoint().begin(), curve->BasePoint().end());
        const TBigInteger order(curve->Order());
        const auto multiple = [&](const TBigInteger& number) {
            return ToBytes(curve->MultiplyPoint(base, Scalar(*curve, number)));
        };
        // u times the base point plus v times the given point, the sum that verifying a signature
        // needs.
        const auto sum = [&](const TBigInteger& u, const TBigInteger& v, const Bytes& point) {
            return curve->MultiplyAndAdd(Scalar(*curve, u), Scalar(*curve, v), point);
        };

        EXPECT_EQ(multiple(1), base);
        // Both give the point at infinity, which has no coordinates. MultiplyPoint throws for it,
        // whereas MultiplyAndAdd returns an empty result, as the first sum below shows.
        for (const TBigInteger& none : {TBigInteger(0), order}) EXPECT_EQ(CodeOf([&] { multiple(none); }), sePointInfinitive);
        const Bytes opposite = multiple(order - 1);
        EXPECT_NE(opposite, base);
        // A point and its opposite share x and differ in y. The bytes compared are the format byte
        // and x.
        EXPECT_TRUE(std::equal(base.begin(), base.begin() + 1 + curve->ByteSize(), opposite.begin()));

        // The cases in which a formula for two different points would fail.
        EXPECT_EQ(sum(1, 1, opposite), Bytes());
        // Both summands are the same point here, so the addition has to become a doubling.
        EXPECT_EQ(sum(1, 1, base), multiple(2));
        EXPECT_EQ(sum(0, 5, base), multiple(5));
        EXPECT_EQ(sum(5, 0, base), multiple(5));
        // The scalars count modulo the order: order - 3 + 5 is 2.
        EXPECT_EQ(sum(order - 3, 5, base), multiple(2));
        // 12345 + 6 * 1000 = 18345.
        EXPECT_EQ(sum(12345, 6, multiple(1000)), multiple(18345));
    }
}

TEST(EcCryptography, AgreesWithOpenSslOnEveryCurve) {
    Reference reference;
    for (const TQsECName name : AllNames()) {
        const auto* curve = &GetECCryptography(name);
        const std::string oid(ECNameToOID(name));
        SCOPED_TRACE(oid);
        const TQsECKeyPair ours = curve->GenerateKeyPair(), theirs = curve->GenerateKeyPair();
        const SecretBytes secret = curve->ComputeSharedSecret(ours.PrivateValue, theirs.PublicPoint);
        // Either side gets the same secret from its own private value and the public point of the
        // other.
        EXPECT_EQ(secret, curve->ComputeSharedSecret(theirs.PrivateValue, ours.PublicPoint));
        reference.Compare(secret, "derive", oid.c_str(), ours.PrivateValue, theirs.PublicPoint);

        // A hash longer than nearly every order, which does not end with a whole byte on some curves, and one that is shorter.
        const Bytes longHash = RandomBytes(64), hash = RandomBytes(20), yes(1, std::byte{1});
        // ECDSA signatures depend on a nonce, so the bytes cannot be compared with those of
        // OpenSSL. It verifies ours instead and answers with the single byte 1, and below we
        // verify one of its own.
        reference.Compare(yes, "verify", oid.c_str(), ours.PublicPoint, longHash, curve->Sign(longHash, ours.PrivateValue, Der));
        const Bytes signature = Reference::Ask("sign", oid.c_str(), ours.PrivateValue, hash);
        EXPECT_TRUE(curve->Verify(hash, signature, ours.PublicPoint, Der));
        // The signature must be bound to the key and to the hash: another key and another hash
        // each make it fail, with false and not with an exception.
        EXPECT_FALSE(curve->Verify(hash, signature, theirs.PublicPoint, Der));
        EXPECT_FALSE(curve->Verify(RandomBytes(20), signature, ours.PublicPoint, Der));
    }
}

TEST(EcCryptography, SshSignaturesHoldTheSameNumbers) {
    const auto* curve = &GetECCryptography(TQsECName::secp521r1);
    const TQsECKeyPair key = curve->GenerateKeyPair();
    const Bytes hash = RandomBytes(64);
    const Bytes signature = curve->Sign(hash, key.PrivateValue, Ssh);
    EXPECT_TRUE(curve->Verify(hash, signature, key.PublicPoint, Ssh));
    // Taken out of the SSH form and written again as DER, the two numbers must still verify, so
    // the forms differ in nothing but the encoding.
    const TEcdsaSignature numbers = DecodeEcdsaSignature(signature, Ssh);
    EXPECT_TRUE(curve->Verify(hash, EncodeEcdsaSignature(numbers, Der), key.PublicPoint, Der));
    // Both forms store signed numbers: 0x80 gets a zero byte in front to stay positive, 0x7FFF
    // needs none. SSH puts four bytes of length before each number.
    EXPECT_EQ(BytesToHex(EncodeEcdsaSignature({0x80, 0x7FFF}, Ssh)), "000000020080000000027fff");
    EXPECT_EQ(BytesToHex(EncodeEcdsaSignature({0x80, 0x7FFF}, Der)), "30080202008002027fff");
}

TEST(EcCryptography, RefusesMalformedSignatures) {
    // The two entries with TQsErrorCode{} are proper encodings of the pair (1, 1), which the
    // others damage. In the SSH form, input that ends too early has a code of its own, also when a
    // length of ffffffff claims far more than there is; a byte too many is a wrong format.
    const std::tuple<const char*, TQsSignatureForm, TQsErrorCode> cases[] = {
        {"", Der, seWrongDataFormat},
        {"3006020101020101", Der, TQsErrorCode{}},
        {"300602010102010100", Der, seWrongDataFormat},      // more behind it
        {"30070201010201010", Der, seWrongDataFormat},       // cut off
        {"3009020101020101020101", Der, seWrongDataFormat},  // a third number
        {"3107020101020101", Der, seWrongDataFormat},
        {"300702020001020101", Der, seWrongDataFormat},   // a needless zero
        {"3081060201010201010", Der, seWrongDataFormat},  // a needlessly long length
        {"3080020101020101", Der, seWrongDataFormat},
        {"30050200020101", Der, seWrongDataFormat},
        {"00000001010000000101", Ssh, TQsErrorCode{}},
        {"000000010100000002", Ssh, seUnexpectedEOP},
        {"ffffffff010000000101", Ssh, seUnexpectedEOP},
        {"0000000101", Ssh, seUnexpectedEOP},
        {"0000000101000000010100", Ssh, seWrongDataFormat},
    };
    for (const auto& [hex, form, code] : cases)
        EXPECT_EQ(CodeOf([&, form = form] { DecodeEcdsaSignature(FromHex(hex), form); }), code) << hex;
}

TEST(EcCryptography, NumbersOutOfRangeAreNoSignature) {
    const auto curve = Make(TQsECName::secp256r1);
    const TQsECKeyPair key = curve->GenerateKeyPair();
    const Bytes hash = RandomBytes(32);
    // A valid signature is taken apart so that one number at a time can be replaced. The first
    // check proves that putting it together again does no harm, so the later refusals come from
    // the replaced number.
    const TEcdsaSignature good = DecodeEcdsaSignature(curve->Sign(hash, key.PrivateValue, Ssh), Ssh);
    const TBigInteger order(curve->Order());
    const auto verify = [&](const TBigInteger& r, const TBigInteger& s) {
        return curve->Verify(hash, EncodeEcdsaSignature({r, s}, Der), key.PublicPoint, Der);
    };
    EXPECT_TRUE(verify(good.R, good.S));
    EXPECT_FALSE(verify(0, good.S));
    EXPECT_FALSE(verify(good.R, 0));
    EXPECT_FALSE(verify(order, good.S));
    EXPECT_FALSE(verify(good.R, order));
    // Adding the order leaves the number the same modulo the order, so the equation alone might
    // still hold. Only the check for 1 to order - 1 refuses this second form of a valid signature.
    EXPECT_FALSE(verify(good.R + order, good.S));
    EXPECT_FALSE(verify(good.R, good.S + order));
    // Here ff is the signed integer -1, for both numbers.
    EXPECT_FALSE(curve->Verify(hash, FromHex("30060201ff0201ff"), key.PublicPoint, Der));
}

// A hash of zeros takes the base point out of the sum, which must not count as an error.
TEST(EcCryptography, SignsAHashOfZeros) {
    // One curve over a prime field and one over a binary field.
    for (const TQsECName name : {TQsECName::secp256r1, TQsECName::sect163k1}) {
        const auto* curve = &GetECCryptography(name);
        const TQsECKeyPair key = curve->GenerateKeyPair();
        EXPECT_TRUE(curve->Verify(Bytes(32), curve->Sign(Bytes(32), key.PrivateValue, Der), key.PublicPoint, Der));
    }
}

TEST(EcCryptography, RefusesPointsAndKeysThatNoKeyHas) {
    for (const TQsECName name : {TQsECName::secp256r1, TQsECName::secp224r1, TQsECName::secp521r1, TQsECName::sect233k1}) {
        SCOPED_TRACE(ECNameToSSHName(name));
        const auto curve = Make(name);
        const TQsECKeyPair key = curve->GenerateKeyPair();
        const std::size_t size = curve->ByteSize();
        std::vector<Bytes> points(8, key.PublicPoint);
        // Flips the lowest bit of y and leaves x alone.
        points[0].back() ^= std::byte{1};   // off the curve
        points[1][0] = std::byte{2};        // compressed
        points[2].resize(1 + size);         // half of it
        points[3].push_back(std::byte{0});  // too long
        points[4] = Bytes(1);               // infinity
        points[5] = {};
        // Keeps the format byte but makes both coordinates zero. That would solve the equation of
        // a curve only if its b were zero.
        std::fill(points[6].begin() + 1, points[6].end(), std::byte{0});
        points[7][1] = std::byte{0xFF};  // a coordinate beyond the field
        for (const Bytes& point : points) {
            // Checking, key agreement and verifying each have to refuse the point themselves, as a
            // caller may use any of them first. Verify throws here instead of returning false; its
            // signature is the well-formed pair (1, 1), so the point is to blame. The message
            // gives the index of the point.
            EXPECT_EQ(CodeOf([&] { curve->CheckPoint(point); }), seWrongECPointFormat) << &point - points.data();
            EXPECT_EQ(CodeOf([&] { curve->ComputeSharedSecret(key.PrivateValue, point); }), seWrongECPointFormat);
            EXPECT_EQ(CodeOf([&] { curve->Verify({}, FromHex("3006020101020101"), point, Der); }), seWrongECPointFormat);
        }
        const TBigInteger order(curve->Order());
        // Private values go from 1 to order - 1. The last number is 64 bits longer than the order,
        // so it must be refused for its length and not cut down to fit.
        for (const TBigInteger& number : {TBigInteger(0), order, order + 1, order << 64})
            EXPECT_EQ(CodeOf([&] { curve->Sign({}, number.GetBytes(), Der); }), seInvalidInputArgs);
        // Leading zeros do not count: 1 in 100 bytes is longer than the order but still a valid
        // key, and its public point is the base point itself.
        EXPECT_EQ(curve->ComputePublicPoint(TBigInteger(1).GetBytesPadded(100)), ToBytes(curve->BasePoint()));
    }
}

// Points outside the group of the base point tell the lowest bits of a private value.
TEST(EcCryptography, RefusesPointsOfSmallOrder) {
    // x = 0 and y a root of b, which is 1.
    const auto* curve = &GetECCryptography(TQsECName::sect233k1);
    // 1 format byte and two coordinates of 30 bytes, so index 30 is the lowest byte of x and index
    // 60 that of y.
    Bytes point(61);
    point[0] = std::byte{4};
    point[60] = std::byte{1};
    EXPECT_EQ(CodeOf([&] { curve->CheckPoint(point); }), seWrongECPointFormat);
    // x = 1: y^2 + y = 1 + a + b, solved by y = 0 and y = 1.
    point[30] = std::byte{1};
    // With a = 0 and b = 1 the right side is 0, so both points are on the curve. Doubling them
    // leads to x = 0, the point of order 2 above, so their order is 4. Testing the equation alone
    // would let them through.
    for (const auto y : {std::byte{0}, std::byte{1}}) {
        point[60] = y;
        EXPECT_EQ(CodeOf([&] { curve->CheckPoint(point); }), seWrongECPointFormat);
    }
}

TEST(EcCryptography, PrivateValuesAreEvenlySpread) {
    for (const TQsECName name : {TQsECName::secp521r1, TQsECName::sect233k1}) {
        const auto curve = Make(name);
        // The top bit is left out of the count because its share depends on how far the order lies
        // above a power of two. For secp521r1 the bits counted are 519 down to 516.
        const std::size_t bits = TBigInteger(curve->Order()).BitCount();
        // The bits below the top one must be set about half of the time.
        int counts[4] = {};
        constexpr int Draws = 300;
        for (int draw = 0; draw < Draws; ++draw) {
            const TBigInteger value(curve->GenerateKeyPair().PrivateValue);
            EXPECT_LT(value, TBigInteger(curve->Order()));
            for (std::size_t i = 0; i < std::size(counts); ++i) counts[i] += value.TestBit(bits - 2 - i);
        }
        // The standard deviation of 300 fair draws is about 8.7, so a distance of 60 is nearly
        // seven of them and does not happen by chance.
        for (const int count : counts) EXPECT_NEAR(count, Draws / 2, 60) << ECNameToSSHName(name);
    }
}

TEST(EcCryptography, KnowsTheSizesOfKeys) {
    EXPECT_EQ(GetECCryptography(TQsECName::secp256r1).GetBitSize(), 256u);
    EXPECT_EQ(GetECCryptography(TQsECName::sect163k1).GetBitSize(), 164u);
    EXPECT_EQ(GetECCryptography(TQsECName::x25519).GetBitSize(), 256u);
    // The size by name and the size by curve object must agree for every curve in the list.
    for (const TQsECName name : AllNames()) EXPECT_EQ(GetECCryptography(name).ByteSize(), ECNameToByteSize(name));
}

TEST(Curve25519, GivesThePublishedResults) {
    const auto array = [](const char* hex) {
        T32Bytes bytes;
        DecodeHex(hex, bytes);
        return bytes;
    };
    EXPECT_EQ(BytesToHex(X25519Multiply(array("a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4"),
                                        array("e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c"))),
              "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552");
    // Scalar and point both start as 9, the base point of the curve, with the lowest byte first.
    T32Bytes scalar{std::byte{9}}, point = scalar;
    // The right side is calculated first with both old values. Then the result becomes the scalar
    // and the old scalar becomes the point, so the order of the two roles matters for the expected
    // value.
    for (int i = 0; i < 1000; ++i) point = std::exchange(scalar, X25519Multiply(scalar, point));
    EXPECT_EQ(BytesToHex(scalar), "684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51");

    const T32Bytes seed = array("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60");
    EXPECT_EQ(BytesToHex(Ed25519PublicKey(seed)), "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    EXPECT_EQ(BytesToHex(Ed25519Sign({}, seed)),
              "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bac"
              "c61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b");
}

TEST(Curve25519, AgreesWithOpenSsl) {
    Reference reference;
    const TQsECCryptographyX25519 exchange;
    const TQsECCryptographyEd25519 signing;
    for (std::size_t i = 0; i < 10; ++i) {
        const TQsECKeyPair ours = exchange.GenerateKeyPair(), theirs = exchange.GenerateKeyPair();
        reference.Compare(exchange.ComputeSharedSecret(ours.PrivateValue, theirs.PublicPoint), "derive", "1.3.101.110",
                          ours.PrivateValue, theirs.PublicPoint);
        const TQsECKeyPair key = signing.GenerateKeyPair();
        // Lengths from 1 to 451 bytes, so that the message ends at different places in the
        // 128-byte blocks of SHA-512 and also spans several of them.
        const Bytes message = RandomBytes(1 + 50 * i);
        Bytes signature = signing.Sign(message, key.PrivateValue, Der);
        // Ed25519 draws no random nonce, so the same key and message give the same bytes, and they
        // can be compared directly, unlike those of ECDSA.
        reference.Compare(signature, "sign", "1.3.101.112", key.PrivateValue, message);
        EXPECT_TRUE(signing.Verify(message, signature, key.PublicPoint, Der));
        // The changed byte moves from 0 to 54. Up to i = 5 it lies in the first half of the
        // signature, the point, and from i = 6 on, at byte 36, in the second half, the number.
        signature[i * 6] ^= std::byte{4};
        EXPECT_FALSE(signing.Verify(message, signature, key.PublicPoint, Der));
    }
}

TEST(Curve25519, RefusesWhatIsMalformed) {
    const TQsECCryptographyX25519 exchange;
    const TQsECCryptographyEd25519 signing;
    const Bytes key(32, std::byte{1});
    // Points that make every secret zero.
    for (const char* point : {"0000000000000000000000000000000000000000000000000000000000000000",
                              "0100000000000000000000000000000000000000000000000000000000000000",
                              "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"})
        EXPECT_EQ(CodeOf([&] { exchange.ComputeSharedSecret(key, FromHex(point)); }), sePointInfinitive);
    // Empty, one byte short and one byte too long. A public point of the wrong size has another
    // error code than a private value of the wrong size.
    for (const std::size_t size : {0, 31, 33}) {
        EXPECT_EQ(CodeOf([&] { exchange.CheckPoint(Bytes(size)); }), seWrongECPointFormat);
        EXPECT_EQ(CodeOf([&] { exchange.ComputeSharedSecret(key, Bytes(size)); }), seWrongECPointFormat);
        EXPECT_EQ(CodeOf([&] { exchange.ComputePublicPoint(Bytes(size)); }), seInvalidInputArgs);
        EXPECT_EQ(CodeOf([&] { signing.Verify({}, Bytes(64), Bytes(size), Der); }), seWrongECPointFormat);
    }
    // Each of the two classes does one half of the work: X25519 cannot sign and Ed25519 cannot
    // agree on a secret.
    EXPECT_EQ(CodeOf([&] { exchange.Sign({}, key, Der); }), seInvalidOperation);
    EXPECT_EQ(CodeOf([&] { signing.ComputeSharedSecret(key, key); }), seInvalidOperation);

    // The same signature with a greater number in it, and public keys that are no points.
    const Bytes publicKey = signing.ComputePublicPoint(key), signature = signing.Sign(key, key, Der);
    EXPECT_TRUE(signing.Verify(key, signature, publicKey, Der));
    // The second half of the signature holds its number with the lowest byte first, while
    // TBigInteger reads the highest first. Hence the reversal here and again when the new number
    // is written back.
    Bytes number(signature.rbegin(), signature.rbegin() + 32);
    // The order of the group. Added to the number, it changes nothing modulo the order, so Verify
    // has to insist on a number below it. The sum stays below 2^254 and so fits into 32 bytes.
    const TBigInteger order = (TBigInteger(1) << 252) + TBigInteger("27742317777372353535851937790883648493", 10);
    const SecretBytes greater = (TBigInteger(number) + order).GetBytesPadded(32);
    Bytes forged = signature;
    std::reverse_copy(greater.begin(), greater.end(), forged.begin() + 32);
    EXPECT_FALSE(signing.Verify(key, forged, publicKey, Der));
    EXPECT_FALSE(signing.Verify(key, std::span(signature).first(63), publicKey, Der));
    // This key means y = 2, for which the curve has no x. The next one is 2^255 - 1, which is not
    // below the prime 2^255 - 19 of the field.
    EXPECT_FALSE(
        signing.Verify(key, signature, FromHex("0200000000000000000000000000000000000000000000000000000000000000"), Der));
    EXPECT_FALSE(
        signing.Verify(key, signature, FromHex("ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f"), Der));
}

// Expected values by hand: x^3 = x + 1.
TEST(Gf2Field, CalculatesWithShortPolynomials) {
    // The bits are the coefficients of x^3 + x + 1, so elements have three bits and adding is XOR.
    const Gf2Field field(0b1011);
    const auto of = [&](int polynomial) { return field.Modulo(polynomial); };
    // x * (x^2 + 1) = x^3 + x = 1, so each is the inverse of the other.
    EXPECT_EQ(field.Inverse(of(0b10)), of(0b101));
    // x^4 = x * (x + 1) = x^2 + x, which is 110.
    EXPECT_EQ(field.Square(of(0b100)), of(0b110));
    EXPECT_EQ(field.Multiply(of(0b10), of(0b101)), of(1));
    // 700 is 7 * 100, so this is a power of x^7. The input is far longer than the field and must
    // be reduced over many limbs.
    EXPECT_EQ(field.Modulo(TBigInteger(1) << 700), of(1));  // x^7 is 1
    // 0 and 1 have no degree to build a field on, and 1111 is (x + 1)^3, so it is not irreducible.
    for (const int other : {0, 1, 0b1111}) EXPECT_THROW(Gf2Field field(other), EQsError) << other;
}
