#include "crypto/curve/EcCryptography.h"

#include "crypto/curve/Curve25519.h"
#include "crypto/curve/EcWeierstrass.h"

TQsECKeyPair TQsCustomECCryptography::GenerateKeyPair(IQsRandom& random) const {
    TQsECKeyPair pair{DrawPrivateValue(random), {}};
    pair.PublicPoint = ComputePublicPoint(pair.PrivateValue);
    return pair;
}

std::unique_ptr<const TQsCustomECCryptography> MakeECCryptography(TQsECName name) {
    if (name == TQsECName::x25519) return std::make_unique<TQsECCryptographyX25519>();
    return name < TQsECName::sect163r1 ? MakePrimeCurve(name) : MakeBinaryCurve(name);
}
