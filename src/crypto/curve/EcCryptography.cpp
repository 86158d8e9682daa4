/*
 * Generates key pairs and hands out one shared object per curve, choosing its implementation by
 * the position of its name in the enum.
 */
#include "crypto/curve/EcCryptography.h"

#include <array>
#include <memory>

#include "crypto/QsError.h"
#include "crypto/curve/Curve25519.h"
#include "crypto/curve/EcWeierstrass.h"
#include "runtime/Sync.h"

TQsECKeyPair TQsCustomECCryptography::GenerateKeyPair(IQsRandom& random) const {
    TQsECKeyPair pair{DrawPrivateValue(random), {}};
    pair.PublicPoint = ComputePublicPoint(pair.PrivateValue);
    return pair;
}

const TQsCustomECCryptography& GetECCryptography(TQsECName name) {
    using Curve = const TQsCustomECCryptography;
    static std::array<std::atomic<Curve*>, static_cast<std::size_t>(TQsECName::sect571k1) + 1> curves;
    const auto index = static_cast<std::size_t>(name);
    if (index >= curves.size()) throw EQsError(TQsErrorCode::seUnknownEllipticCurveId);
    // The order of the enum decides: x25519 has to be taken out first, since it too lies below
    // sect163r1 and would pass for a prime curve.
    return MakeOnce(curves[index], [name]() -> std::unique_ptr<Curve> {
        if (name == TQsECName::x25519) return std::make_unique<TQsECCryptographyX25519>();
        return name < TQsECName::sect163r1 ? MakePrimeCurve(name) : MakeBinaryCurve(name);
    });
}
