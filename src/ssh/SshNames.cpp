#include "ssh/SshNames.h"

#include "crypto/AlgorithmTable.h"
#include "crypto/curve/CurveNames.h"

namespace {

using enum TQsHashAlgorithm;
using enum TQsKeyExchangeAlgorithm;
using enum TQsAsymmetricAlgorithm;
using enum TQsErrorCode;

template <class T> struct NameRow {
    T Algorithm;
    std::string_view Name;
};

constexpr NameRow<TQsCompressionAlgorithm> Compressions[] = {
    {TQsCompressionAlgorithm::csaNone, "none"},
    {TQsCompressionAlgorithm::csaZLib, "zlib"},
    {TQsCompressionAlgorithm::csaZLibOpenSSH, "zlib@openssh.com"},
};

constexpr NameRow<TQsKeyExchangeAlgorithm> KeyExchanges[] = {
    {keCurve25519Sha256, "curve25519-sha256,curve25519-sha256@libssh.org"},
    {keCurve25519Sha256, "curve25519-sha256"},
    {keCurve25519Sha256, "curve25519-sha256@libssh.org"},
    {keECDHSha2Nistp521, "ecdh-sha2-nistp521"},
    {keECDHSha2Nistp384, "ecdh-sha2-nistp384"},
    {keECDHSha2Nistp256, "ecdh-sha2-nistp256"},
    {keDHExchSha256, "diffie-hellman-group-exchange-sha256"},
    {keDHGroup16Sha512, "diffie-hellman-group16-sha512"},
    {keDHGroup18Sha512, "diffie-hellman-group18-sha512"},
    {keDHGroup14Sha256, "diffie-hellman-group14-sha256"},
    {keDHGroup14Sha1, "diffie-hellman-group14-sha1"},
    {keDHGroup1Sha1, "diffie-hellman-group1-sha1"},
    {keDHExchSha1, "diffie-hellman-group-exchange-sha1"},
};

constexpr NameRow<TQsAsymmetricAlgorithm> HostKeys[] = {
    {aaDSA, "ssh-dss"},
    {aaRSA, "rsa-sha2-256,rsa-sha2-512,ssh-rsa"},
    {aaEC, "ecdsa-sha2-nistp521,ecdsa-sha2-nistp384,ecdsa-sha2-nistp256,ssh-ed25519"},
};

constexpr NameRow<TQsHashAlgorithm> SignatureHashes[] = {
    {haSHA2_256, "rsa-sha2-256"}, {haSHA2_256, "ecdsa-sha2-nistp256"}, {haSHA2_384, "ecdsa-sha2-nistp384"},
    {haSHA2_512, "rsa-sha2-512"}, {haSHA2_512, "ecdsa-sha2-nistp521"}, {haNone, "ssh-ed25519"},
};

}  // namespace

std::string_view CompressionToSSHName(TQsCompressionAlgorithm algorithm) {
    return GetRow(Compressions, algorithm, seInvalidCompressionAlgorithm).Name;
}
TQsCompressionAlgorithm SSHNameToCompression(std::string_view name) {
    return FindByText(Compressions, &NameRow<TQsCompressionAlgorithm>::Name, name, seInvalidCompressionAlgorithm);
}

std::string_view KeyExchangeToSSHName(TQsKeyExchangeAlgorithm algorithm) {
    return GetRow(KeyExchanges, algorithm, seInvalidKeyExchangeAlgorithm).Name;
}
TQsKeyExchangeAlgorithm SSHNameToKeyExchange(std::string_view name) {
    if (name.find(',') != name.npos) throw EQsError(seInvalidKeyExchangeAlgorithm);
    return FindByText(KeyExchanges, &NameRow<TQsKeyExchangeAlgorithm>::Name, name, seInvalidKeyExchangeAlgorithm);
}

std::string_view HostKeyAlgorithmNames(TQsAsymmetricAlgorithm algorithm) {
    return GetRow(HostKeys, algorithm, seInvalidPublicKeyAlgorithm).Name;
}

TQsHashAlgorithm SSHSignatureNameToHash(std::string_view name) {
    for (const auto& row : SignatureHashes)
        if (EqualsNoCase(row.Name, name)) return row.Algorithm;
    return haSHA1;
}

TQsHashAlgorithm GetKeyHashAlgorithm(TQsAsymmetricAlgorithm algorithm, TQsECName curve) {
    if (algorithm == aaDSA || algorithm == aaRSA) return haSHA1;
    if (algorithm != aaEC) throw EQsError(seInvalidPublicKeyAlgorithm);
    if (curve == TQsECName::x25519) return haNone;
    const std::size_t bits = 8 * ECNameToByteSize(curve);
    return bits <= 256 ? haSHA2_256 : bits <= 384 ? haSHA2_384 : haSHA2_512;
}
