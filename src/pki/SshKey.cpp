/*
 * Converts public keys between TQsKey and the SSH format. The blob functions handle the binary
 * form, in which a leading name decides which numbers follow, and the text functions wrap that
 * blob in Base64 as a line or read it from a block. CompleteRsaKey and CurveBySSHKeyName help
 * readers of private keys, which get their numbers or curve names from elsewhere.
 */
#include "pki/SshKey.h"

#include "crypto/Base64.h"
#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "crypto/curve/CurveNames.h"
#include "crypto/math/Limbs.h"
#include "pki/AlgorithmOids.h"
#include "runtime/Text.h"

namespace {

constexpr std::string_view BlockBegin = "---- BEGIN SSH2 PUBLIC KEY ----", BlockEnd = "---- END SSH2 PUBLIC KEY ----";

// The Base64 of an RFC 4716 block: what stands behind its headers, whose lines go on after a backslash.
std::string_view BlockContent(std::string_view text) {
    text.remove_prefix(BlockBegin.size());
    text = FetchToken(text, BlockEnd);
    // Moves text behind a line while it is a header, empty or the continuation of one. After
    // "Comment: a\" the line "b" is skipped although it has no colon; a following "AAAA" ends the
    // loop, and text still starts with it.
    for (std::string_view rest = text, line; !rest.empty();) {
        // Looks at the previous line, so it must come before line is overwritten.
        const bool goesOn = line.ends_with('\\');
        line = Trim(FetchToken(rest, "\n"));
        if (!goesOn && !line.empty() && line.find(':') == line.npos) break;
        text = rest;
    }
    return text;
}

// Without the branches of a division, whose time would tell about the numbers.
TBigInteger ReduceSecret(const TBigInteger& number, const TBigInteger& modulus) {
    // Takes the bits from the top, doubles the rest and adds the bit, both modulo m. For 13 modulo
    // 5 the bits 1101 give 1, 3, 1 and 3. The number of rounds depends on the count of limbs, not
    // on the highest bit set.
    const auto m = modulus.GetLimbs();
    LimbVector rest(m.size()), bit(m.size()), scratch(m.size());
    for (std::size_t i = 64 * number.GetLimbs().size(); i-- > 0;) {
        AddModulo(rest.data(), rest.data(), rest.data(), m.data(), m.size(), scratch.data());
        bit[0] = number.GetLimbs()[i / 64] >> i % 64 & 1;
        AddModulo(rest.data(), rest.data(), bit.data(), m.data(), m.size(), scratch.data());
    }
    return TBigInteger(rest);
}

}  // namespace

Bytes ExportSSHPublicKeyBlob(const TQsKey& key) {
    const TEcKey* ec = key.GetEC();
    TSSHDataStream blob;
    // RSA and DSA have no curve, so x25519 just fills the argument.
    blob.WriteString(PublicKeyToSSHName(key.GetAlgorithm(), ec != nullptr ? ec->Curve : TQsECName::x25519));
    if (const TRsaPublicKey* rsa = key.GetRsaPublic()) {
        blob.WriteBigInteger(rsa->Exponent).WriteBigInteger(rsa->Modulus);
    } else if (const TDsaPublicKey* dsa = key.GetDsaPublic()) {
        for (const TBigInteger* number : {&dsa->P, &dsa->Q, &dsa->G, &dsa->Y}) blob.WriteBigInteger(*number);
    } else {
        // The name "ssh-ed25519" already tells the curve, the ECDSA blobs repeat theirs as a
        // string of its own.
        if (ec->Curve != TQsECName::x25519) blob.WriteString(ECNameToSSHName(ec->Curve));
        blob.WriteString(ec->PublicPoint);
    }
    return blob.ToBytes();
}

TQsKey ImportSSHPublicKeyBlob(std::span<const std::byte> blob) {
    TSSHDataReader reader(blob);
    const std::string_view name = reader.ReadText();
    // The argument is built before the call, so the last field has been read when Finish runs.
    const auto finish = [&reader](TQsKey::Data data) {
        reader.Finish();
        return TQsKey(std::move(data));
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
    if (name == "ssh-ed25519") return finish(TEcKey{TQsECName::x25519, ToBytes(reader.ReadString()), {}});

    const TQsECName curve = CurveBySSHKeyName(name);
    // The curve stands there twice, as in "ecdsa-sha2-nistp256" and then "nistp256", and the two
    // must agree.
    if (reader.ReadText() != ECNameToSSHName(curve)) throw EQsError(TQsErrorCode::seWrongDataFormat);
    return finish(TEcKey{curve, ToBytes(reader.ReadString()), {}});
}

TQsECName CurveBySSHKeyName(std::string_view name) {
    if (name == "ssh-ed25519") return TQsECName::x25519;
    constexpr std::string_view prefix = "ecdsa-sha2-";
    if (!name.starts_with(prefix)) throw EQsError(TQsErrorCode::seInvalidPublicKeyAlgorithm);
    const TQsECName curve = ECNameBySSHName(name.substr(prefix.size()));
    if (curve == TQsECName::x25519) throw EQsError(TQsErrorCode::seInvalidPublicKeyAlgorithm);
    return curve;
}

TQsKey CompleteRsaKey(TRsaPrivateKey key) {
    // P and Q above 1 keep P - 1 and Q - 1 from being 0, a modulus that ReduceSecret cannot work
    // with.
    if (key.P <= 1 || key.Q <= 1 || key.Exponent.IsNonPositive()) throw EQsError(TQsErrorCode::seBrokenKey);
    key.DP = ReduceSecret(key.Exponent, key.P - 1);
    key.DQ = ReduceSecret(key.Exponent, key.Q - 1);
    return TQsKey(std::move(key));
}

std::string ExportSSHPublicKey(const TQsKey& key, std::string_view comment) {
    const Bytes blob = ExportSSHPublicKeyBlob(key);
    // The name is read back from the blob, so the two cannot differ; ImportSSHPublicKey insists on
    // that.
    std::string line = std::string(TSSHDataReader(blob).ReadText()) + " " + TBase64::Encode(blob);
    if (!comment.empty()) line.append(" ").append(comment);
    return line + "\n";
}

bool IsSSHPublicKey(std::string_view text) {
    text = Trim(text);
    return text.starts_with(BlockBegin) || text.starts_with("ssh-") || text.starts_with("ecdsa-sha2-");
}

TQsKey ImportSSHPublicKey(std::string_view text) {
    text = Trim(text);
    if (text.starts_with(BlockBegin)) return ImportSSHPublicKeyBlob(TBase64::Decode(BlockContent(text)));
    text = Trim(FetchToken(text, "\n"));  // the first key of several
    const std::string_view name = FetchToken(text, " ");
    const Bytes blob = TBase64::Decode(FetchToken(text, " "));
    if (TSSHDataReader(blob).ReadText() != name) throw EQsError(TQsErrorCode::seWrongDataFormat);
    return ImportSSHPublicKeyBlob(blob);
}
