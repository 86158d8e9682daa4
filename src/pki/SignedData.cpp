/*
 * Splits the signed DER structure of certificates and revocation lists into content, algorithm
 * identifier and signature, and checks the signature with a given key. The constructor does the
 * parsing and looks the identifier up in Kinds, which yields the key algorithm and the scheme.
 * IsSignedBy later relies on both and verifies the content bytes exactly as they were received.
 */
#include "pki/SignedData.h"

#include <algorithm>

#include "crypto/QsError.h"
#include "pki/AlgorithmOids.h"
#include "runtime/TimeLimit.h"

namespace {

using enum TQsHashAlgorithm;
using enum TQsAsymmetricAlgorithm;

struct SignatureKind {
    std::string_view Oid;
    TQsAsymmetricAlgorithm Key;
    TQsHashAlgorithm Hash;
};
constexpr std::string_view Ed25519Oid = "1.3.101.112";
// The hash in the PssOid row is replaced by the one from the parameters. Ed25519 is listed as aaEC
// like the other curves, so IsSignedBy has to tell them apart.
constexpr SignatureKind Kinds[] = {
    {"1.2.840.113549.1.1.11", aaRSA, haSHA2_256},  {"1.2.840.113549.1.1.12", aaRSA, haSHA2_384},
    {"1.2.840.113549.1.1.13", aaRSA, haSHA2_512},  {"1.2.840.113549.1.1.14", aaRSA, haSHA2_224},
    {"1.2.840.113549.1.1.5", aaRSA, haSHA1},       {"1.3.14.3.2.29", aaRSA, haSHA1},
    {"1.2.840.113549.1.1.4", aaRSA, haMD5},        {"1.2.840.113549.1.1.3", aaRSA, haMD4},
    {"1.2.840.113549.1.1.2", aaRSA, haMD2},        {PssOid, aaRSA, haSHA1},
    {"1.2.840.10045.4.3.2", aaEC, haSHA2_256},     {"1.2.840.10045.4.3.3", aaEC, haSHA2_384},
    {"1.2.840.10045.4.3.4", aaEC, haSHA2_512},     {"1.2.840.10045.4.3.1", aaEC, haSHA2_224},
    {"1.2.840.10045.4.1", aaEC, haSHA1},           {Ed25519Oid, aaEC, haNone},
    {"1.2.840.10040.4.3", aaDSA, haSHA1},          {"2.16.840.1.101.3.4.3.1", aaDSA, haSHA2_224},
    {"2.16.840.1.101.3.4.3.2", aaDSA, haSHA2_256},
};

TQsHashAlgorithm ReadHash(DerReader identifier) { return OidToHashAlgorithm(identifier.ReadOid()); }

}  // namespace

// The four fields are optional but come in the order of their tags, 0 to 3. One that is absent
// leaves the value that TQsPSSParams starts with.
TQsPSSParams ReadPssParams(DerReader params) {
    TQsPSSParams result;
    if (auto hash = params.EnterOptional(DerTag::ContextConstructed(0))) result.HashAlgorithm = ReadHash(hash->Enter());
    if (auto generator = params.EnterOptional(DerTag::ContextConstructed(1))) {
        DerReader identifier = generator->Enter();
        if (identifier.ReadOid() != "1.2.840.113549.1.1.8") throw EQsError(TQsErrorCode::seUnknownMGFId);
        // The parameter of the mask generator is a hash identifier itself, hence one more Enter.
        result.MaskGenHashAlgorithm = ReadHash(identifier.Enter());
    }
    if (auto length = params.EnterOptional(DerTag::ContextConstructed(2))) {
        result.SaltLength = static_cast<std::size_t>(length->ReadSmallInteger());
    }
    if (auto trailer = params.EnterOptional(DerTag::ContextConstructed(3))) {
        if (trailer->ReadSmallInteger() != 1) throw EQsError(TQsErrorCode::seWrongDataFormat);
    }
    params.Finish();
    return result;
}

SignedData::SignedData(std::span<const std::byte> der) : der_(ToBytes(der)) {
    DerReader parts = DerReader::EnterWhole(der_);
    const auto content = parts.ReadElement();
    // An offset stays right when the object is copied or moved, where a span would still point
    // into the old der_.
    contentOffset_ = static_cast<std::size_t>(content.data() - der_.data());
    contentSize_ = content.size();
    algorithm_ = ToBytes(parts.ReadElement());
    signature_ = ToBytes(parts.ReadBitString());
    parts.Finish();

    DerReader algorithm = DerReader(algorithm_).Enter();
    algorithmOid_ = algorithm.ReadOid();
    const auto kind = std::ranges::find(Kinds, algorithmOid_, &SignatureKind::Oid);
    // An unknown algorithm is no error: the object can be read, but keyAlgorithm_ stays empty and
    // IsSignedBy returns false.
    if (kind == std::end(Kinds)) return;
    scheme_.Hash = kind->Hash;
    if (kind->Oid == PssOid) {
        scheme_.PSSParams = ReadPssParams(algorithm.Enter());
        scheme_.Padding = TQsPaddingMode::pmPSS;
        scheme_.Hash = scheme_.PSSParams.HashAlgorithm;
    }
    keyAlgorithm_ = kind->Key;
}

void SignedData::CheckAlgorithm(std::span<const std::byte> identifier) const {
    // Compares the encoded bytes, so differing parameters count as well as a differing identifier.
    if (!std::ranges::equal(algorithm_, identifier)) throw EQsError(TQsErrorCode::seWrongDataFormat);
}

bool SignedData::IsSignedBy(const TQsKey& key) const {
    if (!keyAlgorithm_ || !key.IsReady() || key.GetAlgorithm() != *keyAlgorithm_) return false;
    // The Ed25519 identifier and the x25519 curve must come together or both be absent. A key on
    // another curve with the Ed25519 identifier gives false != true, and so no match.
    if (*keyAlgorithm_ == aaEC && (key.GetEC()->Curve == TQsECName::x25519) != (algorithmOid_ == Ed25519Oid)) return false;
    RaiseWhenLate();  // a peer can send many signatures that take long to check
    return key.VerifySign(GetContent(), signature_, scheme_);
}
