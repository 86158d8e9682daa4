/*
 * Translates the identifiers of signatures, ciphers and public keys between the library's
 * enumerators and the texts that certificates, key files and SSH use. Three constant tables hold
 * the pairs; FindByText goes from text to enumerator and GetRow the other way, each with the error
 * code for what has no row. SSH names need more than a table, because one kind of key goes by
 * several names and the name of an EC key depends on its curve.
 */
#include "pki/AlgorithmOids.h"

#include "crypto/AlgorithmTable.h"
#include "crypto/curve/CurveNames.h"

namespace {

using enum TQsSymmetricAlgorithm;
using enum TQsHashAlgorithm;
using enum TQsAsymmetricAlgorithm;
using enum TQsSignatureAlgorithm;
using enum TQsErrorCode;

struct SignatureRow {
    TQsSignatureAlgorithm Algorithm;
    std::string_view Oid;
    TQsHashAlgorithm Hash;
};
// haNone stands where the row itself names no hash. An RSA-PSS signature, for one, carries its
// hash in the parameters beside the OID.
constexpr SignatureRow Signatures[] = {
    {saUnknown, "", haNone},
    {saRSA_Encryption, "1.2.840.113549.1.1.1", haNone},
    {saRSA_PSS_Encryption, "1.2.840.113549.1.1.10", haNone},
    {saSHA1_RSA_Encryption, "1.2.840.113549.1.1.5", haSHA1},
    {saSHA256_RSA_Encryption, "1.2.840.113549.1.1.11", haSHA2_256},
    {saSHA224_RSA_Encryption, "1.2.840.113549.1.1.14", haSHA2_224},
    {saSHA512_RSA_Encryption, "1.2.840.113549.1.1.13", haSHA2_512},
    {saSHA384_RSA_Encryption, "1.2.840.113549.1.1.12", haSHA2_384},
    {saMD5_RSA_Encryption, "1.2.840.113549.1.1.4", haMD5},
    {saMD4_RSA_Encryption, "1.2.840.113549.1.1.3", haMD4},
    {saMD2_RSA_Encryption, "1.2.840.113549.1.1.2", haMD2},
    {saDSA_Encryption, "1.2.840.10040.4.1", haNone},
    {saDSA_SHA1, "1.2.840.10040.4.3", haSHA1},
    {saDSA_SHA256, "2.16.840.1.101.3.4.3.2", haSHA2_256},
    {saDSA_SHA224, "2.16.840.1.101.3.4.3.1", haSHA2_224},
    {saEC_SHA1, "1.2.840.10045.4.1", haNone},
    {saEC_SHA224, "1.2.840.10045.4.3.1", haNone},
    {saEC_SHA256, "1.2.840.10045.4.3.2", haNone},
    {saEC_SHA384, "1.2.840.10045.4.3.3", haNone},
    {saEC_SHA512, "1.2.840.10045.4.3.4", haNone},
};

struct CipherRow {
    TQsSymmetricAlgorithm Algorithm;
    std::string_view Oid;
};
// These OIDs fix the key length and the mode along with the cipher, so AES needs a row for each
// key length.
constexpr CipherRow Ciphers[] = {
    {saAES256_cbc, "2.16.840.1.101.3.4.1.42"},
    {saAES192_cbc, "2.16.840.1.101.3.4.1.22"},
    {saAES128_cbc, "2.16.840.1.101.3.4.1.2"},
    {saTripleDES_cbc, "1.2.840.113549.3.7"},
};

struct KeyRow {
    TQsAsymmetricAlgorithm Algorithm;
    std::string_view Name, SSHName;
};
// The SSH name of aaEC is only the start of a full one, which PublicKeyToSSHName builds from the
// curve.
constexpr KeyRow Keys[] = {{aaDSA, "DSA", "ssh-dss"}, {aaRSA, "RSA", "ssh-rsa"}, {aaEC, "EC", "ecdsa"}};

}  // namespace

TQsSignatureAlgorithm OidToSignatureAlgorithm(std::string_view oid) {
    return FindByText(Signatures, &SignatureRow::Oid, oid, seUnknownSignatureAlgorithm);
}
std::string_view SignatureAlgorithmToOid(TQsSignatureAlgorithm algorithm) {
    // saUnknown has a row, so GetRow alone would not refuse it. The second test goes by the order
    // of the enumerators: whatever comes after saDSA_SHA224 is refused here even if
    // OidToSignatureAlgorithm can return it.
    if (algorithm == saUnknown || algorithm > saDSA_SHA224) throw EQsError(seUnknownSignatureAlgorithm);
    return GetRow(Signatures, algorithm, seUnknownSignatureAlgorithm).Oid;
}
// Unlike the conversion to an OID, this accepts every algorithm with a row. The caller has to
// expect haNone as an answer.
TQsHashAlgorithm SignatureAlgorithmToHash(TQsSignatureAlgorithm algorithm) {
    return GetRow(Signatures, algorithm, seUnknownSignatureAlgorithm).Hash;
}

TQsSymmetricAlgorithm OidToCipher(std::string_view oid) {
    return FindByText(Ciphers, &CipherRow::Oid, oid, seCipherNotSupported);
}
std::string_view CipherToOid(TQsSymmetricAlgorithm algorithm) { return GetRow(Ciphers, algorithm, seCipherNotSupported).Oid; }

std::string_view PublicKeyAlgorithmToName(TQsAsymmetricAlgorithm algorithm) {
    return GetRow(Keys, algorithm, seInvalidPublicKeyAlgorithm).Name;
}
// Takes the short names, such as EC; those of SSH are for SSHNameToPublicKeyAlgorithm.
TQsAsymmetricAlgorithm NameToPublicKeyAlgorithm(std::string_view name) {
    return FindByText(Keys, &KeyRow::Name, name, seInvalidPublicKeyAlgorithm);
}

std::string_view PublicKeyAlgorithmToSSHName(TQsAsymmetricAlgorithm algorithm) {
    return GetRow(Keys, algorithm, seInvalidPublicKeyAlgorithm).SSHName;
}
std::string PublicKeyToSSHName(TQsAsymmetricAlgorithm algorithm, TQsECName curve) {
    // The curve matters for EC keys only and is ignored for the others.
    if (algorithm != aaEC) return std::string(PublicKeyAlgorithmToSSHName(algorithm));
    const std::string name(ECNameToSSHName(curve));
    // The name for x25519 is used as it is, the others get the prefix: nistp256 becomes
    // ecdsa-sha2-nistp256.
    return curve == TQsECName::x25519 ? name : "ecdsa-sha2-" + name;
}

TQsAsymmetricAlgorithm SSHNameToPublicKeyAlgorithm(std::string_view name) {
    if (EqualsNoCase(name, "ssh-dss")) return aaDSA;
    // The names with sha2 differ in the hash of the signature, not in the key. The way back
    // therefore gives ssh-rsa for all three.
    for (const std::string_view rsa : {"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"})
        if (EqualsNoCase(name, rsa)) return aaRSA;
    // The start is enough for ecdsa, whatever curve follows. The curve is not reported, so a
    // caller who needs it must take it from elsewhere.
    if (EqualsNoCase(name, "ssh-ed25519") || StartsWithNoCase(name, "ecdsa")) return aaEC;
    throw EQsError(seInvalidPublicKeyAlgorithm);
}
