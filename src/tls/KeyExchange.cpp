/*
 * Makes a key pair on construction, on a curve or in a finite field, and combines it with the
 * peer's value in Agree. Either curve_ or field_ is set, and curve_ decides which of them does the
 * arithmetic.
 */
#include "tls/KeyExchange.h"

#include "crypto/math/DHGroupPrimes.h"

namespace {

constexpr std::size_t fieldSecretBits = 512;  // twice the strength of the widest field

TBigInteger NamedPrime(TQsKExNamedGroupType group) {
    const std::size_t bits = TCipherSuites::FiniteFieldBits(group);
    if (bits == 0) throw EQsError(TQsErrorCode::seInvalidEllipticCurveName);
    return FfdhePrime(bits);
}

}  // namespace

TKeyExchange::TKeyExchange(TQsKExNamedGroupType group) {
    if (!TCipherSuites::IsKnownCurve(group)) {
        *this = TKeyExchange(NamedPrime(group), 2);
        // Must follow the assignment, which replaces the whole object and would reset the flag.
        isNamedField_ = true;
        return;
    }
    curve_ = &GetECCryptography(TCipherSuites::NamedCurveByCode(group));
    auto pair = curve_->GenerateKeyPair();
    privateValue_ = std::move(pair.PrivateValue);
    publicValue_ = std::move(pair.PublicPoint);
}

TKeyExchange::TKeyExchange(const TBigInteger& prime, const TBigInteger& generator)
    : field_(std::in_place, prime, generator, fieldSecretBits) {
    // Leading zeros are kept: a prime of 2048 bits always gives 256 bytes, the length that Agree
    // demands of the peer in a named field.
    const auto value = field_->PublicValue().GetBytesPadded((prime.BitCount() + 7) / 8);
    publicValue_.assign(value.begin(), value.end());
}

SecretBytes TKeyExchange::Agree(std::span<const std::byte> peerValue) const {
    try {
        // Thrown inside the try, so that a wrong length becomes the same alert as a failed
        // computation.
        if (isNamedField_ && peerValue.size() != publicValue_.size()) throw EQsError(TQsErrorCode::seWrongExtensionData);
        return curve_ ? curve_->ComputeSharedSecret(privateValue_, peerValue)
                      : field_->ComputeSharedSecret(TBigInteger(peerValue));
    } catch (const EQsError&) {
        using enum TQsErrorCode;
        throw EQsAlertError(TQsAlertDescription::adIllegalParameter,
                            isNamedField_ ? seWrongExtensionData : seIllegalKeyShareParameters);
    }
}

void StripZeros(SecretBytes& secret) {
    // 00 00 5A 00 becomes 5A 00; a secret of zeros alone becomes empty.
    secret.erase(secret.begin(), std::ranges::find_if(secret, [](std::byte b) { return b != std::byte{0}; }));
}
