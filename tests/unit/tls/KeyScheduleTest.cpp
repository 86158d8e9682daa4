/*
 * Checks key derivation, handshake MACs and record protection against fixed expected bytes,
 * without any connection. The tests for TLS 1.3 follow one published handshake: its messages go
 * into a transcript, the hash of that and the shared secret give the traffic secrets, and those
 * give the keys that seal the records. Transcript and key schedule move forward in step, so each
 * secret has to be derived at the point where the handshake would derive it.
 */
#include "tls/KeySchedule.h"

#include <gtest/gtest.h>

#include "crypto/hash/Hash.h"
#include "tls/RecordLayer.h"
#include "tls/Ssl3Mac.h"
#include "tls/Tls13KeySchedule.h"
#include "tls/Transcript.h"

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
    // The 21 bytes matter for TLS 1.0, which splits the secret into two halves of eleven bytes
    // that share the middle one, here 0a.
    constexpr std::string_view secret = "0005c52bc87281f05da2d500b74f02befbe4d5e4b5";  // of odd length
    // haNone stands where the version itself fixes the hashes, MD5 and SHA-1 together; from TLS
    // 1.2 on the suite chooses.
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
        // The length asked for comes from the expected text. The 80 digits of the SSL 3.0 row ask
        // for 40 bytes, which is no multiple of the 16 bytes of MD5, so its last block has to be
        // cut.
        const auto result =
            PseudoRandom(row.Version, row.Hash, Hex(row.Secret), "test label", Hex(row.Seed), row.Expected.size() / 2);
        EXPECT_EQ(BytesToHex(result), row.Expected);
    }
}

// The first handshake of RFC 8448.
TEST(KeySchedule, Tls13) {
    Tls13KeySchedule keys(TQsHashAlgorithm::haSHA2_256);
    keys.Advance(Hex("8bd4054fb55b9d63fdfbacf9f04b9f0d35e6d63f537563efd46272900f89492d"));
    // Mixing in the shared secret has brought the schedule to its handshake stage; this value is
    // what the next stage starts from.
    EXPECT_EQ(BytesToHex(keys.DeriveEmpty("derived")), "43de77e0c77713859a944db9db2590b53190a65b3ee2e4f12dd7a0bb7ce254b4");
    const auto serverKeys = DeriveTrafficKeys(*TCipherSuites::Find(TQsSSLCipherAlgorithm::caAES_128_GCM_SHA256),
                                              Hex("b67b7d690cc16c4e75e54213cb2d37b4e9c912bcded9105d42befd59d391ad38"));
    EXPECT_EQ(BytesToHex(serverKeys.Key), "3fce516009c21727d0f2e4e86ee403bc");
    EXPECT_EQ(BytesToHex(serverKeys.IV), "5d313eb2671276ee13000b30");
}

// The same handshake, from its first message to the bytes of its records.
TEST(KeySchedule, Tls13Records) {
    // Both messages keep their four-byte handshake headers but have no record headers, as the
    // transcript hash covers messages only: 010000c0 is type 1 with 192 bytes to follow.
    constexpr std::string_view hellos =
        "010000c00303cb34ecb1e78163ba1c38c6dacb196a6dffa21a8d9912ec18a2ef6283024dece7000006130113031302010000910000000b00"
        "09000006736572766572ff01000100000a00140012001d0017001800190100010101020103010400230000003300260024001d002099381d"
        "e560e4bd43d23d8e435a7dbafeb3c06e51c13cae4d5413691e529aaf2c002b0003020304000d0020001e0403050306030203080408050806"
        "04010501060102010402050206020202002d00020101001c00024001020000560303a6af06a4121860dc5e6e60249cd34c95930c8ac5cb14"
        "34dac155772ed3e2692800130100002e00330024001d0020c9828876112095fe66762bdbf7c672e156d6cc253b833df1dd69b1b04e751f0f"
        "002b00020304";
    constexpr std::string_view serverFlight =  // up to its Finished
        "080000240022000a00140012001d00170018001901000101010201030104001c00024001000000000b0001b9000001b50001b0308201ac30"
        "820115a003020102020102300d06092a864886f70d01010b0500300e310c300a06035504031303727361301e170d31363037333030313233"
        "35395a170d3236303733303031323335395a300e310c300a0603550403130372736130819f300d06092a864886f70d010101050003818d00"
        "30818902818100b4bb498f8279303d980836399b36c6988c0c68de55e1bdb826d3901a2461eafd2de49a91d015abbc9a95137ace6c1af19e"
        "aa6af98c7ced43120998e187a80ee0ccb0524b1b018c3e0b63264d449a6d38e22a5fda430846748030530ef0461c8ca9d9efbfae8ea6d1d0"
        "3e2bd193eff0ab9a8002c47428a6d35a8d88d79f7f1e3f0203010001a31a301830090603551d1304023000300b0603551d0f0404030205a0"
        "300d06092a864886f70d01010b05000381810085aad2a0e5b9276b908c65f73a7267170618a54c5f8a7b337d2df7a594365417f2eae8f8a5"
        "8c8f8172f9319cf36b7fd6c55b80f21a03015156726096fd335e5e67f2dbf102702e608ccae6bec1fc63a42a99be5c3eb7107c3c54e9b9eb"
        "2bd5203b1c3b84e0a8b2f759409ba3eac9d91d402dcc0cc8f8961229ac9187b42b4de100000f000084080400805a747c5d88fa9bd2e55ab0"
        "85a61015b7211f824cd484145ab3ff52f1fda8477b0b7abc90db78e2d33a5c141a078653fa6bef780c5ea248eeaaa785c4f394cab6d30bbe"
        "8d4859ee511f602957b15411ac027671459e46445c9ea58c181e818e95b8c3fb0bf3278409d3be152a3da5043e063dda65cdf5aea20d53df"
        "acd42f74f3";
    constexpr auto hash = TQsHashAlgorithm::haSHA2_256;
    const auto& suite = *TCipherSuites::Find(TQsSSLCipherAlgorithm::caAES_128_GCM_SHA256);
    const auto record = [&](const SecretBytes& trafficSecret, TQsContentType type, std::span<const std::byte> data) {
        // A new layer for each call starts its sequence number at zero, which fits because each
        // record here is the first under its secret.
        TRecordLayer records;
        records.SetWriteCipher(
            std::make_unique<RecordCipher>(suite, TQsSSLProtocol::spTls13, DeriveTrafficKeys(suite, trafficSecret)));
        records.Write(type, data);
        return BytesToHex(records.Output().Data());
    };
    const auto finished = [&](const SecretBytes& trafficSecret, const Transcript& transcript) {
        SecretBytes message = Hex("14000020");
        // The MAC covers what came before this message, so the caller adds the message to the
        // transcript only afterwards.
        const Bytes mac = ComputeFinishedMac(hash, trafficSecret, transcript.Hash());
        message.insert(message.end(), mac.begin(), mac.end());
        return message;
    };

    Transcript transcript;
    transcript.Choose(TQsSSLProtocol::spTls13, hash);
    transcript.Add(Hex(hellos));
    Tls13KeySchedule keys(hash);
    keys.Advance(Hex("8bd4054fb55b9d63fdfbacf9f04b9f0d35e6d63f537563efd46272900f89492d"));
    // Both secrets depend on the hash over exactly the two hellos and have to be taken before the
    // server's flight is added.
    const auto client = keys.Derive("c hs traffic", transcript.Hash()), server = keys.Derive("s hs traffic", transcript.Hash());

    SecretBytes flight = Hex(serverFlight);
    transcript.Add(flight);
    const auto serverFinished = finished(server, transcript);
    transcript.Add(serverFinished);
    flight.insert(flight.end(), serverFinished.begin(), serverFinished.end());
    const auto serverRecord = record(server, TQsContentType::ctHandshake, flight);
    // The header says 17, which is application data, although handshake messages are inside: TLS
    // 1.3 hides the real type. The length 02a2 is 674: 657 bytes of messages, one byte for the
    // real type and 16 for the tag.
    EXPECT_TRUE(serverRecord.starts_with("17030302a2d1ff334a56f5bff6594a07cc87b580233f500f45e489e7f33af35edf"));
    EXPECT_TRUE(serverRecord.ends_with("bf0253fe5175be898e750edc53370d2b"));  // the tag covers the rest
    // The client's MAC covers the server's Finished too, as that is in the transcript by now.
    EXPECT_EQ(
        record(client, TQsContentType::ctHandshake, finished(client, transcript)),
        "170303003575ec4dc238cce60b298044a71e219c56cc77b0517fe9b93c7a4bfc44d87f38f80338ac98fc46deb384bd1caeacab6867d726c40546");

    // Without an argument the schedule moves on with no new secret. The client's Finished is not
    // in the transcript, as the secrets for application data end with the server's Finished.
    keys.Advance();
    SecretBytes data(50);
    for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::byte>(i);
    EXPECT_EQ(
        record(keys.Derive("c ap traffic", transcript.Hash()), TQsContentType::ctApplicationData, data),
        "1703030043a23f7054b62c94d0affafe8228ba55cbefacea42f914aa66bcab3f2b9819a8a5b46b395bd54a9a20441e2b62974e1f5a6292a2977014bd"
        "1e3deae63aeebb21694915e4");
}

// SSL 3.0 pads differently for each hash, 48 bytes for MD5 and 40 for SHA-1, so a right result for
// one does not vouch for the other.
TEST(KeySchedule, Ssl3Macs) {
    const auto secret = Hex("0005c52bc87281f05da2d500b74f02befbe4d5e4b5");
    EXPECT_EQ(BytesToHex(Ssl3Mac(THash_SHA1(), secret).ComputeHash(AsBytes("some data"))),
              "c8b55b7a64aa77c10faf4c6d111e1a4437ae459c");
    EXPECT_EQ(BytesToHex(Ssl3Mac(THash_MD5(), secret).ComputeHash(AsBytes("some data"))), "002def7a730d46a74f75490f67b12f91");
}
