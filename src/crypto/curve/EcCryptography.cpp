#include "crypto/curve/EcCryptography.h"

#include <array>
#include <memory>
#include <mutex>

#include "crypto/QsError.h"
#include "crypto/curve/Curve25519.h"
#include "crypto/curve/EcWeierstrass.h"

TQsECKeyPair TQsCustomECCryptography::GenerateKeyPair(IQsRandom& random) const {
    TQsECKeyPair pair{DrawPrivateValue(random), {}};
    pair.PublicPoint = ComputePublicPoint(pair.PrivateValue);
    return pair;
}

const TQsCustomECCryptography& GetECCryptography(TQsECName name) {
    struct Entry {
        std::once_flag Once;
        std::unique_ptr<const TQsCustomECCryptography> Curve;
    };
    // Never destroyed: threads may still sign while the process ends.
    static auto& entries = *new std::array<Entry, static_cast<std::size_t>(TQsECName::sect571k1) + 1>;
    const auto index = static_cast<std::size_t>(name);
    if (index >= entries.size()) throw EQsError(TQsErrorCode::seUnknownEllipticCurveId);
    std::call_once(entries[index].Once, [&] {
        auto& curve = entries[index].Curve;
        if (name == TQsECName::x25519) {
            curve = std::make_unique<TQsECCryptographyX25519>();
        } else if (name < TQsECName::sect163r1) {
            curve = MakePrimeCurve(name);
        } else {
            curve = MakeBinaryCurve(name);
        }
    });
    return *entries[index].Curve;
}
