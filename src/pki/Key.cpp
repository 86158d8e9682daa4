#include "pki/Key.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"
#include "crypto/curve/Curve25519.h"
#include "runtime/Sync.h"

namespace {

using enum TQsErrorCode;

// Bits beyond which a DSA key is an attack on our time rather than a protection. No standard goes beyond 3072 and 256.
constexpr std::size_t MaxDsaBits = 8192, MaxDsaOrderBits = 256;

void Check(bool isSound) {
    if (!isSound) throw EQsError(seBrokenKey);
}

// The curve on which a key signs.
const TQsCustomECCryptography& GetCurve(TQsECName name) {
    if (name != TQsECName::x25519) return GetECCryptography(name);
    static std::atomic<const TQsECCryptographyEd25519*> curve;
    return MakeOnce(curve, [] { return std::make_unique<const TQsECCryptographyEd25519>(); });
}

// What a key must fulfil before anybody computes with it. The private half has to be that of the public one: signatures
// made by two halves that do not match give the key away.

void CheckNumbers(const TRsaPublicKey& key) { Check(IsUsable(key)); }

void CheckNumbers(const TRsaPrivateKey& key) {
    CheckNumbers(key.Public);
    for (const TBigInteger* prime : {&key.P, &key.Q}) Check(prime->IsOdd() && *prime > 1);
    Check(key.P * key.Q == key.Public.Modulus);
    for (const TBigInteger* number : {&key.DP, &key.DQ, &key.InverseOfQ}) Check(!number->IsNonPositive());
    Check(key.DP < key.P && key.DQ < key.Q && key.InverseOfQ < key.P);
}

void CheckNumbers(const TDsaPublicKey& key) {
    for (const TBigInteger* number : {&key.P, &key.Q}) Check(number->IsOdd() && !number->IsNegative());
    Check(key.P.BitCount() <= MaxDsaBits && key.Q.BitCount() >= 160 && key.Q.BitCount() <= MaxDsaOrderBits && key.Q < key.P);
    for (const TBigInteger* number : {&key.G, &key.Y}) Check(*number > 1 && *number < key.P);
}

void CheckNumbers(const TDsaPrivateKey& key) {
    CheckNumbers(key.Public);
    Check(!key.X.IsNonPositive() && key.X < key.Public.Q);
    Check(TBigInteger::ModPow(key.Public.G, key.X, key.Public.P) == key.Public.Y);
}

// Some tools write in front which of the two points with this X is meant, and may leave Y out. The private half says it all, too.
bool IsOtherFormOf(std::span<const std::byte> written, std::span<const std::byte> point) {
    const bool isShort = 2 * written.size() == point.size() + 1;
    if (!isShort && written.size() != point.size()) return false;
    const auto form = std::to_integer<int>(written[0]) & ~1;
    return form == (isShort ? 2 : 6) && std::ranges::equal(written.subspan(1), point.subspan(1, written.size() - 1));
}

void CheckNumbers(TEcKey& key) {
    const TQsCustomECCryptography& curve = GetCurve(key.Curve);
    if (!key.PrivateValue.empty()) {
        const Bytes point = curve.ComputePublicPoint(key.PrivateValue);
        Check(key.PublicPoint.empty() || key.PublicPoint == point || IsOtherFormOf(key.PublicPoint, point));
        key.PublicPoint = point;
    }
    curve.CheckPoint(key.PublicPoint);
}

TQsKey::Data Checked(TQsKey::Data data) {
    std::visit([](auto& key) { CheckNumbers(key); }, data);
    return data;
}

template <class... Functions> struct Overloaded : Functions... { using Functions::operator()...; };

Bytes HashOf(std::span<const std::byte> message, TQsHashAlgorithm hash) {
    return CipherFactory::CreateHash(hash)->ComputeHash(message);
}

// SSH writes the two numbers of a DSA signature side by side, each as long as Q.
Bytes EncodeDsaSignature(const TDsaPublicKey& key, const TEcdsaSignature& signature, TQsSignatureForm form) {
    if (form == TQsSignatureForm::Der) return EncodeEcdsaSignature(signature, form);
    const std::size_t size = (key.Q.BitCount() + 7) / 8;
    Bytes bytes;
    for (const TBigInteger* number : {&signature.R, &signature.S}) {
        const SecretBytes padded = number->GetBytesPadded(size);
        bytes.insert(bytes.end(), padded.begin(), padded.end());
    }
    return bytes;
}

TEcdsaSignature DecodeDsaSignature(const TDsaPublicKey& key, std::span<const std::byte> signature, TQsSignatureForm form) {
    if (form == TQsSignatureForm::Der) return DecodeEcdsaSignature(signature, form);
    const std::size_t size = (key.Q.BitCount() + 7) / 8;
    if (signature.size() != 2 * size) throw EQsError(seWrongDataFormat);
    return {TBigInteger(signature.first(size)), TBigInteger(signature.subspan(size))};
}

}  // namespace

TQsSignatureScheme TQsSignatureScheme::PSS(TQsHashAlgorithm hash) {
    return {.Hash = hash,
            .Padding = TQsPaddingMode::pmPSS,
            .PSSParams = {.HashAlgorithm = hash, .MaskGenHashAlgorithm = hash, .SaltLength = CipherFactory::GetHashSize(hash)}};
}

TQsKey::TQsKey(Data data) : data_(std::make_shared<const Data>(Checked(std::move(data)))) {}

TQsKey TQsKey::GenerateEC(TQsECName curve, IQsRandom& random) {
    TQsECKeyPair pair = GetCurve(curve).GenerateKeyPair(random);
    return TQsKey(TEcKey{curve, std::move(pair.PublicPoint), std::move(pair.PrivateValue)});
}

const TQsKey::Data& TQsKey::GetData() const {
    if (data_ == nullptr) throw EQsError(seKeyNotReady);
    return *data_;
}

TQsAsymmetricAlgorithm TQsKey::GetAlgorithm() const {
    if (GetRsaPublic() != nullptr) return TQsAsymmetricAlgorithm::aaRSA;
    return GetDsaPublic() != nullptr ? TQsAsymmetricAlgorithm::aaDSA : TQsAsymmetricAlgorithm::aaEC;
}

std::size_t TQsKey::GetBitCount() const {
    if (const TRsaPublicKey* rsa = GetRsaPublic()) return rsa->Modulus.BitCount();
    if (const TDsaPublicKey* dsa = GetDsaPublic()) return dsa->P.BitCount();
    return GetCurve(GetEC()->Curve).GetBitSize();
}

bool TQsKey::GetIsPrivate() const {
    if (const TEcKey* ec = GetEC()) return !ec->PrivateValue.empty();
    return std::holds_alternative<TRsaPrivateKey>(GetData()) || std::holds_alternative<TDsaPrivateKey>(GetData());
}

TQsKey TQsKey::GetPublic() const {
    if (!GetIsPrivate()) return *this;
    TQsKey key;
    key.data_ = std::make_shared<const Data>(std::visit(Overloaded{[](const TRsaPrivateKey& rsa) -> Data { return rsa.Public; },
                                                                   [](const TDsaPrivateKey& dsa) -> Data { return dsa.Public; },
                                                                   [](const TEcKey& ec) -> Data {
                                                                       return TEcKey{ec.Curve, ec.PublicPoint, {}};
                                                                   },
                                                                   [](const auto& other) -> Data { return other; }},
                                                        GetData()));
    return key;
}

bool TQsKey::EqualsPublic(const TQsKey& other) const {
    if (GetAlgorithm() != other.GetAlgorithm()) return false;
    if (const TRsaPublicKey* rsa = GetRsaPublic()) return *rsa == *other.GetRsaPublic();
    if (const TDsaPublicKey* dsa = GetDsaPublic()) return *dsa == *other.GetDsaPublic();
    return GetEC()->Curve == other.GetEC()->Curve && GetEC()->PublicPoint == other.GetEC()->PublicPoint;
}

const TEcKey* TQsKey::GetEC() const { return std::get_if<TEcKey>(&GetData()); }

const TRsaPublicKey* TQsKey::GetRsaPublic() const {
    if (const auto* key = std::get_if<TRsaPrivateKey>(&GetData())) return &key->Public;
    return std::get_if<TRsaPublicKey>(&GetData());
}

const TDsaPublicKey* TQsKey::GetDsaPublic() const {
    if (const auto* key = std::get_if<TDsaPrivateKey>(&GetData())) return &key->Public;
    return std::get_if<TDsaPublicKey>(&GetData());
}

bool TQsKey::IsEd25519() const { return GetEC() != nullptr && GetEC()->Curve == TQsECName::x25519; }

Bytes TQsKey::Sign(std::span<const std::byte> message, const TQsSignatureScheme& scheme) const {
    if (!GetIsPrivate()) throw EQsError(seCannotSignData);
    if (IsEd25519()) return GetCurve(TQsECName::x25519).Sign(message, GetEC()->PrivateValue, scheme.Form);
    if (scheme.Hash == TQsHashAlgorithm::haNone) return SignHash(message, scheme);
    return SignHash(HashOf(message, scheme.Hash), scheme);
}

bool TQsKey::VerifySign(std::span<const std::byte> message, std::span<const std::byte> signature,
                        const TQsSignatureScheme& scheme) const {
    if (IsEd25519()) return GetCurve(TQsECName::x25519).Verify(message, signature, GetEC()->PublicPoint, scheme.Form);
    if (scheme.Hash == TQsHashAlgorithm::haNone) return VerifyHashSign(message, signature, scheme);
    return VerifyHashSign(HashOf(message, scheme.Hash), signature, scheme);
}

Bytes TQsKey::SignHash(std::span<const std::byte> digest, const TQsSignatureScheme& scheme) const {
    if (!GetIsPrivate()) throw EQsError(seCannotSignData);
    if (IsEd25519()) throw EQsError(seInvalidHashAlgorithm);
    if (const TEcKey* ec = GetEC()) return GetCurve(ec->Curve).Sign(digest, ec->PrivateValue, scheme.Form);
    if (const auto* dsa = std::get_if<TDsaPrivateKey>(&GetData())) {
        return EncodeDsaSignature(dsa->Public, DsaSign(*dsa, digest), scheme.Form);
    }
    const auto& rsa = std::get<TRsaPrivateKey>(GetData());
    if (scheme.Padding == TQsPaddingMode::pmPSS) return RsaSignPss(rsa, scheme.PSSParams, digest);
    return RsaSign(rsa, scheme.Hash, digest);
}

bool TQsKey::VerifyHashSign(std::span<const std::byte> digest, std::span<const std::byte> signature,
                            const TQsSignatureScheme& scheme) const {
    if (IsEd25519()) throw EQsError(seInvalidHashAlgorithm);
    if (const TRsaPublicKey* rsa = GetRsaPublic()) {
        if (scheme.Padding == TQsPaddingMode::pmPSS) return RsaVerifyPss(*rsa, scheme.PSSParams, digest, signature);
        if (scheme.Form == TQsSignatureForm::Der) return RsaVerify(*rsa, scheme.Hash, digest, signature);
        // In SSH it is a number, whose zeros in front may be missing.
        Bytes padded((rsa->Modulus.BitCount() + 7) / 8);
        if (signature.size() > padded.size()) return false;
        std::ranges::copy(signature, padded.end() - static_cast<std::ptrdiff_t>(signature.size()));
        return RsaVerify(*rsa, scheme.Hash, digest, padded);
    }
    try {
        if (const TDsaPublicKey* dsa = GetDsaPublic()) {
            return DsaVerify(*dsa, digest, DecodeDsaSignature(*dsa, signature, scheme.Form));
        }
        return GetCurve(GetEC()->Curve).Verify(digest, signature, GetEC()->PublicPoint, scheme.Form);
    } catch (const EQsError& error) {
        if (error.ErrorCode == seWrongDataFormat || error.ErrorCode == seUnexpectedEOP) return false;
        throw;
    }
}

const TRsaPrivateKey& TQsKey::GetDecryptionKey() const {
    CheckEncrypts();
    if (!GetIsPrivate()) throw EQsError(seCannotDecryptData);
    return std::get<TRsaPrivateKey>(GetData());
}

void TQsKey::CheckEncrypts() const {
    if (GetDsaPublic() != nullptr) throw EQsError(seDSACannotEncrypt);
    if (GetEC() != nullptr) throw EQsError(seECCannotEncrypt);
}

Bytes TQsKey::Encrypt(std::span<const std::byte> data) const {
    CheckEncrypts();
    return RsaEncrypt(*GetRsaPublic(), data);
}

SecretBytes TQsKey::Decrypt(std::span<const std::byte> data) const { return RsaDecrypt(GetDecryptionKey(), data); }

SecretBytes TQsKey::DecryptOr(std::span<const std::byte> data, std::span<const std::byte> instead) const {
    return RsaDecryptOr(GetDecryptionKey(), data, instead);
}
