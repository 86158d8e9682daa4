#include "pki/KeyInfo.h"

#include <optional>

#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "crypto/curve/CurveNames.h"
#include "crypto/curve/EcParameters.h"

namespace {

using enum TQsErrorCode;

constexpr std::string_view RsaOid = "1.2.840.113549.1.1.1", RsaPssOid = "1.2.840.113549.1.1.10", DsaOid = "1.2.840.10040.4.1",
                           EcOid = "1.2.840.10045.2.1", Ed25519Oid = "1.3.101.112";
constexpr std::string_view PrimeFieldOid = "1.2.840.10045.1.1", BinaryFieldOid = "1.2.840.10045.1.2",
                           TrinomialOid = "1.2.840.10045.1.2.3.2", PentanomialOid = "1.2.840.10045.1.2.3.3";

TBigInteger PowerOfTwo(int exponent) {
    if (exponent > 1024) throw EQsError(seUnsupportedECParameters);
    return TBigInteger(1) << static_cast<std::size_t>(exponent);
}

// The prime, or the bits of the binary polynomial.
TBigInteger ReadField(DerReader field) {
    const std::string kind = field.ReadOid();
    if (kind == PrimeFieldOid) return field.ReadInteger();
    if (kind != BinaryFieldOid) throw EQsError(seUnsupportedECParameters);
    DerReader binary = field.Enter();
    TBigInteger polynomial = PowerOfTwo(binary.ReadSmallInteger()) + 1;
    const std::string basis = binary.ReadOid();
    if (basis == TrinomialOid) return polynomial + PowerOfTwo(binary.ReadSmallInteger());
    if (basis != PentanomialOid) throw EQsError(seUnsupportedECParameters);
    DerReader exponents = binary.Enter();
    for (int i = 0; i < 3; ++i) polynomial = polynomial + PowerOfTwo(exponents.ReadSmallInteger());
    return polynomial;
}

// A curve of our own choice could be a weak one, so only the numbers of a named curve are taken.
TQsECName MatchCurve(DerReader parameters) {
    parameters.ReadSmallInteger();
    const TBigInteger field = ReadField(parameters.Enter());
    DerReader curve = parameters.Enter();
    const TBigInteger a(curve.Read(DerTag::OctetString)), b(curve.Read(DerTag::OctetString));
    const auto basePoint = parameters.Read(DerTag::OctetString);
    const TBigInteger order = parameters.ReadInteger();

    for (auto name = TQsECName::secp160r1; name <= TQsECName::sect571k1;
         name = static_cast<TQsECName>(static_cast<int>(name) + 1)) {
        const TQsECParameters& known = GetECParameters(name);
        const auto is = [](const TBigInteger& number, std::string_view hex) { return number == TBigInteger(hex, 16); };
        if (!is(order, known.N) || !is(field, known.P) || !is(a, known.A) || !is(b, known.B)) continue;
        const std::size_t size = ECNameToByteSize(name);
        if (basePoint.size() == 1 + 2 * size && basePoint[0] == std::byte{4} &&
            is(TBigInteger(basePoint.subspan(1, size)), known.GX) && is(TBigInteger(basePoint.subspan(1 + size)), known.GY)) {
            return name;
        }
    }
    throw EQsError(seUnsupportedECParameters);
}

TQsECName ReadCurve(DerReader& parameters) {
    if (parameters.NextIs(DerTag::Sequence)) return MatchCurve(parameters.Enter());
    const TQsECName curve = ECNameByOID(parameters.ReadOid());
    if (curve == TQsECName::x25519) throw EQsError(seUnsupportedECParameters);
    return curve;
}

struct DsaGroup {
    TBigInteger P, Q, G;
};

DsaGroup ReadDsaGroup(DerReader& numbers) {
    DsaGroup group;
    group.P = numbers.ReadInteger();
    group.Q = numbers.ReadInteger();
    group.G = numbers.ReadInteger();
    return group;
}

TQsKey MakeDsaPrivateKey(const DsaGroup& group, const TBigInteger& x) {
    // The public value is not secret, but made of one that is; numbers that cannot be used for it are refused later.
    const bool isUsable =
        group.P.IsOdd() && !group.P.IsNegative() && group.P.BitCount() <= 16384 && !x.IsNegative() && x < group.P;
    if (!isUsable) throw EQsError(seBrokenKey);
    return TQsKey(TDsaPrivateKey{{group.P, group.Q, group.G, TBigInteger::ModPow(group.G, x, group.P)}, x});
}

SecretBytes ToSecret(std::span<const std::byte> bytes) { return SecretBytes(bytes.begin(), bytes.end()); }

// SEC 1. The curve stands in the key, or in what is around it.
TQsKey ReadEcPrivateKey(std::span<const std::byte> der, std::optional<TQsECName> curve) {
    DerReader content = DerReader::EnterWhole(der);
    if (content.ReadSmallInteger() != 1) throw EQsError(seWrongDataFormat);
    TEcKey key;
    key.PrivateValue = ToSecret(content.Read(DerTag::OctetString));
    if (auto parameters = content.EnterOptional(DerTag::ContextConstructed(0))) curve = ReadCurve(*parameters);
    if (auto point = content.EnterOptional(DerTag::ContextConstructed(1))) key.PublicPoint = ToBytes(point->ReadBitString());
    if (!curve) throw EQsError(seWrongDataFormat);
    key.Curve = *curve;
    return TQsKey(std::move(key));
}

Bytes AlgorithmIdentifier(std::string_view oid, std::span<const std::byte> parameters) {
    return Der(DerTag::Sequence, {DerOid(oid), parameters});
}

}  // namespace

TQsKey ImportPublicKeyInfo(std::span<const std::byte> der) {
    DerReader info = DerReader::EnterWhole(der);
    DerReader algorithm = info.Enter();
    const std::string oid = algorithm.ReadOid();
    const auto bits = info.ReadBitString();
    info.Finish();

    if (oid == RsaOid || oid == RsaPssOid) return ImportRsaPublicKey(bits);
    if (oid == EcOid) return TQsKey(TEcKey{ReadCurve(algorithm), ToBytes(bits), {}});
    if (oid == Ed25519Oid) return TQsKey(TEcKey{TQsECName::x25519, ToBytes(bits), {}});
    if (oid != DsaOid) throw EQsError(seInvalidPublicKeyAlgorithm);
    DerReader numbers = algorithm.Enter();
    const DsaGroup group = ReadDsaGroup(numbers);
    DerReader value(bits);
    return TQsKey(TDsaPublicKey{group.P, group.Q, group.G, value.ReadInteger()});
}

Bytes ExportPublicKeyInfo(const TQsKey& key) {
    Bytes algorithm, value;
    if (const TRsaPublicKey* rsa = key.GetRsaPublic()) {
        algorithm = AlgorithmIdentifier(RsaOid, DerNull());
        value = Der(DerTag::Sequence, {DerInteger(rsa->Modulus), DerInteger(rsa->Exponent)});
    } else if (const TDsaPublicKey* dsa = key.GetDsaPublic()) {
        algorithm =
            AlgorithmIdentifier(DsaOid, Der(DerTag::Sequence, {DerInteger(dsa->P), DerInteger(dsa->Q), DerInteger(dsa->G)}));
        value = DerInteger(dsa->Y);
    } else if (const TEcKey* ec = key.GetEC(); ec->Curve == TQsECName::x25519) {
        algorithm = AlgorithmIdentifier(Ed25519Oid, {});
        value = ec->PublicPoint;
    } else {
        algorithm = AlgorithmIdentifier(EcOid, DerOid(ECNameToOID(ec->Curve)));
        value = ec->PublicPoint;
    }
    return Der(DerTag::Sequence, {algorithm, DerBitString(value)});
}

TQsKey ImportPrivateKeyInfo(std::span<const std::byte> der) {
    DerReader info = DerReader::EnterWhole(der);
    if (info.ReadSmallInteger() > 1) throw EQsError(seWrongDataFormat);
    DerReader algorithm = info.Enter();
    const std::string oid = algorithm.ReadOid();
    const auto content = info.Read(DerTag::OctetString);

    if (oid == RsaOid || oid == RsaPssOid) return ImportRsaPrivateKey(content);
    if (oid == EcOid) return ReadEcPrivateKey(content, ReadCurve(algorithm));
    DerReader value(content);
    if (oid == Ed25519Oid) {
        TEcKey key{TQsECName::x25519, {}, ToSecret(value.Read(DerTag::OctetString))};
        if (info.NextIs(DerTag::ContextConstructed(0))) info.Skip();  // attributes
        if (info.NextIs(DerTag::Context(1))) {
            const auto bits = info.Read(DerTag::Context(1));
            if (bits.empty()) throw EQsError(seWrongDataFormat);
            key.PublicPoint = ToBytes(bits.subspan(1));
        }
        return TQsKey(std::move(key));
    }
    if (oid != DsaOid) throw EQsError(seInvalidPublicKeyAlgorithm);
    DerReader numbers = algorithm.Enter();
    const DsaGroup group = ReadDsaGroup(numbers);
    return MakeDsaPrivateKey(group, value.ReadInteger());
}

TQsKey ImportRsaPublicKey(std::span<const std::byte> der) {
    DerReader numbers = DerReader::EnterWhole(der);
    TRsaPublicKey key;
    key.Modulus = numbers.ReadInteger();
    key.Exponent = numbers.ReadInteger();
    numbers.Finish();
    return TQsKey(std::move(key));
}

TQsKey ImportRsaPrivateKey(std::span<const std::byte> der) {
    DerReader numbers = DerReader::EnterWhole(der);
    if (numbers.ReadSmallInteger() != 0) throw EQsError(seWrongDataFormat);  // more than two primes
    TRsaPrivateKey key;
    for (TBigInteger* number :
         {&key.Public.Modulus, &key.Public.Exponent, &key.Exponent, &key.P, &key.Q, &key.DP, &key.DQ, &key.InverseOfQ}) {
        *number = numbers.ReadInteger();
    }
    return TQsKey(std::move(key));
}

TQsKey ImportDsaPrivateKey(std::span<const std::byte> der) {
    DerReader numbers = DerReader::EnterWhole(der);
    if (numbers.ReadSmallInteger() != 0) throw EQsError(seWrongDataFormat);
    const DsaGroup group = ReadDsaGroup(numbers);
    const TBigInteger y = numbers.ReadInteger(), x = numbers.ReadInteger();
    return TQsKey(TDsaPrivateKey{{group.P, group.Q, group.G, y}, x});
}

TQsKey ImportEcPrivateKey(std::span<const std::byte> der) { return ReadEcPrivateKey(der, std::nullopt); }
