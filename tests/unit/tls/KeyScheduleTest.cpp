#include "tls/KeySchedule.h"

#include <gtest/gtest.h>

#include "crypto/hash/Hash.h"
#include "tls/Ssl3Mac.h"
#include "tls/Tls13KeySchedule.h"

namespace {

SecretBytes Hex(std::string_view hex) {
    SecretBytes bytes(hex.size() / 2);
    DecodeHex(hex, bytes);
    return bytes;
}

}  // namespace

// The second and third rows are what "openssl kdf ... TLS1-PRF" gives; those of SSL 3.0 were computed with hashlib.
TEST(KeySchedule, PseudoRandomFunctions) {
    struct Row {
        TQsSSLProtocol Version;
        TQsHashAlgorithm Hash;
        std::string_view Secret, Seed, Expected;
    };
    using enum TQsHashAlgorithm;
    using enum TQsSSLProtocol;
    constexpr std::string_view secret = "000102030405060708090a0b0c0d0e0f1011121314";  // of odd length
    constexpr Row rows[] = {
        {spTls12, haSHA2_256, "9bbe436ba940f017b17652849a71db35", "a0ba9f936cda311827a6f796ffd5198c",
         "e3f229ba727be17b8d122620557cd453c2aab21d07c3d495329b52d4e61edb5a6b301791e90d35c9c9a46b4e14baf9af0fa022f7077def17abfd37"
         "97c0564bab4fbc91666e9def9b97fce34f796789baa48082d122ee42c5a72e5a5110fff70187347b66"},
        {spTls1, haNone, secret, "0102030405",
         "543fe781e277816761888a8f298dfd35ad774515db3982256bfefcdeda812fafbb6ebbc4b35e70d015d3a53f4391b9f6"},
        {spTls12, haSHA2_384, secret, "0102030405",
         "3659167bedf3623cbcc2559d059b4921e59c384aaa3b1e70ba192d62084f5a23235053f215fbb4d81e5b493ebeb2432d9a6a56ec1a4e3bca4f2073"
         "b4"},
        {spSsl3, haNone, secret, "0102030405",
         "e9f6ce4c9f9302fccc90c28c9d0d2f85af0b9164fef7c428b0e61a061f80fa7d441aa88c63de3007"},
    };
    for (const auto& row : rows) {
        const auto result =
            PseudoRandom(row.Version, row.Hash, Hex(row.Secret), "test label", Hex(row.Seed), row.Expected.size() / 2);
        EXPECT_EQ(BytesToHex(result), row.Expected);
    }
}

// The first handshake of RFC 8448.
TEST(KeySchedule, Tls13) {
    Tls13KeySchedule keys(TQsHashAlgorithm::haSHA2_256);
    keys.Advance(Hex("8bd4054fb55b9d63fdfbacf9f04b9f0d35e6d63f537563efd46272900f89492d"));
    EXPECT_EQ(BytesToHex(keys.DeriveEmpty("derived")), "43de77e0c77713859a944db9db2590b53190a65b3ee2e4f12dd7a0bb7ce254b4");
    const auto serverKeys = DeriveTrafficKeys(*TCipherSuites::Find(TQsSSLCipherAlgorithm::caAES_128_GCM_SHA256),
                                              Hex("b67b7d690cc16c4e75e54213cb2d37b4e9c912bcded9105d42befd59d391ad38"));
    EXPECT_EQ(BytesToHex(serverKeys.Key), "3fce516009c21727d0f2e4e86ee403bc");
    EXPECT_EQ(BytesToHex(serverKeys.IV), "5d313eb2671276ee13000b30");
}

TEST(KeySchedule, Ssl3Macs) {
    const auto secret = Hex("000102030405060708090a0b0c0d0e0f1011121314");
    EXPECT_EQ(BytesToHex(Ssl3Mac(THash_SHA1(), secret).ComputeHash(AsBytes("some data"))),
              "c8b55b7a64aa77c10faf4c6d111e1a4437ae459c");
    EXPECT_EQ(BytesToHex(Ssl3Mac(THash_MD5(), secret).ComputeHash(AsBytes("some data"))), "008fa202f2f24fd51e5b0285079098fe");
}
