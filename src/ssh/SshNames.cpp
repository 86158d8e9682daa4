#include "ssh/SshNames.h"

#include "crypto/AlgorithmTable.h"
#include "crypto/curve/CurveNames.h"

namespace {

using enum TQsSymmetricAlgorithm;
using enum TQsHashAlgorithm;
using enum TQsHMACAlgorithm;
using enum TQsKeyExchangeAlgorithm;
using enum TQsAsymmetricAlgorithm;
using enum TQsErrorCode;

template <class T> struct NameRow {
    T Algorithm;
    std::string_view Name;
};

constexpr NameRow<TQsSymmetricAlgorithm> Ciphers[] = {
    {saAES256_ctr, "aes256-ctr"},
    {saAES192_ctr, "aes192-ctr"},
    {saAES128_ctr, "aes128-ctr"},
    {saAES256_gcm, "aes256-gcm@openssh.com"},
    {saAES128_gcm, "aes128-gcm@openssh.com"},
    {saAES256_cbc, "aes256-cbc"},
    {saAES192_cbc, "aes192-cbc"},
    {saAES128_cbc, "aes128-cbc"},
    {saChacha20Poly1305, "chacha20-poly1305@openssh.com"},
    {saBlowfish_ctr, "blowfish-ctr"},
    {saBlowfish_cbc, "blowfish-cbc"},
    {saCast128_cbc, "cast128-cbc"},
    {saTripleDES_ctr, "3des-ctr"},
    {saTripleDES_cbc, "3des-cbc"},
};

constexpr NameRow<TQsHMACAlgorithm> HMACs[] = {
    {hmacSHA2_256, "hmac-sha2-256"},
    {hmacSHA2_512, "hmac-sha2-512"},
    {hmacSHA2_224, "hmac-sha2-224"},
    {hmacSHA2_384, "hmac-sha2-384"},
    {hmacSHA2_256_etm, "hmac-sha2-256-etm@openssh.com"},
    {hmacSHA2_512_etm, "hmac-sha2-512-etm@openssh.com"},
    {hmacSHA2_224_etm, "hmac-sha2-224-etm@openssh.com"},
    {hmacSHA2_384_etm, "hmac-sha2-384-etm@openssh.com"},
    {hmacSHA1, "hmac-sha1"},
    {hmacSHA1_etm, "hmac-sha1-etm@openssh.com"},
    {hmacMD5, "hmac-md5"},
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

template <class Rows> auto ByName(const Rows& rows, std::string_view name, TQsErrorCode unknown) {
    return FindByText(rows, &std::remove_extent_t<Rows>::Name, name, unknown);
}

}  // namespace

std::string_view CipherToSSHName(TQsSymmetricAlgorithm algorithm) {
    return GetRow(Ciphers, algorithm, seInvalidCipherAlgorithm).Name;
}
TQsSymmetricAlgorithm SSHNameToCipher(std::string_view name) { return ByName(Ciphers, name, seInvalidCipherAlgorithm); }

std::string_view HMACToSSHName(TQsHMACAlgorithm algorithm) { return GetRow(HMACs, algorithm, seInvalidHashAlgorithm).Name; }
TQsHMACAlgorithm SSHNameToHMAC(std::string_view name) { return ByName(HMACs, name, seInvalidHashAlgorithm); }

std::string_view CompressionToSSHName(TQsCompressionAlgorithm algorithm) {
    return GetRow(Compressions, algorithm, seInvalidCompressionAlgorithm).Name;
}
TQsCompressionAlgorithm SSHNameToCompression(std::string_view name) {
    return ByName(Compressions, name, seInvalidCompressionAlgorithm);
}

std::string_view KeyExchangeToSSHName(TQsKeyExchangeAlgorithm algorithm) {
    return GetRow(KeyExchanges, algorithm, seInvalidKeyExchangeAlgorithm).Name;
}
TQsKeyExchangeAlgorithm SSHNameToKeyExchange(std::string_view name) {
    if (name.find(',') != name.npos) throw EQsError(seInvalidKeyExchangeAlgorithm);
    return ByName(KeyExchanges, name, seInvalidKeyExchangeAlgorithm);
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
