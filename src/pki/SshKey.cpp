#include "pki/SshKey.h"

#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "crypto/curve/CurveNames.h"
#include "pki/AlgorithmOids.h"

Bytes ExportSSHPublicKeyBlob(const TQsKey& key) {
    const TEcKey* ec = key.GetEC();
    TSSHDataStream blob;
    blob.WriteString(PublicKeyToSSHName(key.GetAlgorithm(), ec != nullptr ? ec->Curve : TQsECName::x25519));
    if (const TRsaPublicKey* rsa = key.GetRsaPublic()) {
        blob.WriteBigInteger(rsa->Exponent).WriteBigInteger(rsa->Modulus);
    } else if (const TDsaPublicKey* dsa = key.GetDsaPublic()) {
        for (const TBigInteger* number : {&dsa->P, &dsa->Q, &dsa->G, &dsa->Y}) blob.WriteBigInteger(*number);
    } else {
        if (ec->Curve != TQsECName::x25519) blob.WriteString(ECNameToSSHName(ec->Curve));
        blob.WriteString(ec->PublicPoint);
    }
    return blob.ToBytes();
}

TQsKey ImportSSHPublicKeyBlob(std::span<const std::byte> blob) {
    TSSHDataReader reader(blob);
    const std::string_view name = reader.ReadText();
    const auto finish = [&reader](TQsKey::Data data) {
        reader.Finish();
        return TQsKey(std::move(data));
    };
    const auto readPoint = [&reader] {
        const auto point = reader.ReadString();
        return Bytes(point.begin(), point.end());
    };

    if (name == "ssh-rsa") {
        TRsaPublicKey key;
        key.Exponent = reader.ReadMPInt();
        key.Modulus = reader.ReadMPInt();
        return finish(std::move(key));
    }
    if (name == "ssh-dss") {
        TDsaPublicKey key;
        for (TBigInteger* number : {&key.P, &key.Q, &key.G, &key.Y}) *number = reader.ReadMPInt();
        return finish(std::move(key));
    }
    if (name == "ssh-ed25519") return finish(TEcKey{TQsECName::x25519, readPoint(), {}});

    constexpr std::string_view prefix = "ecdsa-sha2-";
    if (!name.starts_with(prefix)) throw EQsError(TQsErrorCode::seInvalidPublicKeyAlgorithm);
    const std::string_view curveName = reader.ReadText();
    if (curveName != name.substr(prefix.size())) throw EQsError(TQsErrorCode::seWrongDataFormat);
    const TQsECName curve = ECNameBySSHName(curveName);
    if (curve == TQsECName::x25519) throw EQsError(TQsErrorCode::seInvalidPublicKeyAlgorithm);
    return finish(TEcKey{curve, readPoint(), {}});
}
