/*
 * Tests four ways of deriving keys: HKDF, the PKCS #12 function, the bcrypt function of OpenSSH
 * and Argon2. The first two are compared with the process behind Reference on pseudo-random input,
 * the other two with fixed keys in hex, whose length also sets how many bytes are asked for. Each
 * test ends with parameters that must be refused with EQsError.
 */
#include "Reference.h"
#include "crypto/QsError.h"
#include "crypto/hash/Argon2.h"
#include "crypto/hash/BcryptPbkdf.h"
#include "crypto/hash/Hkdf.h"
#include "crypto/hash/Pkcs12Kdf.h"

using enum TQsHashAlgorithm;

TEST(Hkdf, AgreesWithOpenSsl) {
    Reference reference;
    for (const auto& [name, hash] : {std::pair{"SHA256", haSHA2_256}, {"SHA384", haSHA2_384}}) {
        for (const std::size_t size : {1, 32, 48, 200}) {
            // The size is the length of the secret and of the output, and the smallest one goes
            // with an empty salt. An output of 200 bytes needs seven SHA-256 digests, of which the
            // last gives only 8 bytes.
            const Bytes salt = RandomBytes(size == 1 ? 0 : 60), secret = RandomBytes(size), info = RandomBytes(size / 3 + 1);
            reference.Compare(HkdfExpand(hash, HkdfExtract(hash, salt, secret), info, size), "hkdf", name, salt, secret, info,
                              size);
        }
    }
    // HKDF numbers its output blocks in a single byte, so 255 digests are the limit: 8160 bytes
    // for SHA-256 pass and 8161 must fail.
    EXPECT_EQ(HkdfExpand(haSHA2_256, {}, {}, 255 * 32).size(), 255u * 32);
    EXPECT_THROW(HkdfExpand(haSHA2_256, {}, {}, 255 * 32 + 1), EQsError);
}

TEST(Pkcs12Kdf, AgreesWithOpenSsl) {
    Reference reference;
    for (const auto& [name, hash] : {std::pair{"SHA1", haSHA1}, {"SHA256", haSHA2_256}, {"SHA512", haSHA2_512}}) {
        // An output of 150 bytes takes eight SHA-1 digests, which tests the step that changes the
        // input between blocks. The salt has the same length and then exceeds one block of each
        // hash. In the request, 2 is the number the standard gives to the purpose IV, and 5 is the
        // iteration count.
        for (const std::size_t size : {8, 24, 150}) {
            const Bytes salt = RandomBytes(size);
            for (const char* password : {"", "smeg", "gr\xC3\xBC\xC3\x9F dich, a password of more than one block of the hash"})
                reference.Compare(Pkcs12Kdf(hash, Pkcs12KeyPurpose::IV, password, salt, 5, size), "pkcs12kdf", name,
                                  std::size_t{2}, AsBytes(password), salt, std::size_t{5}, size);
        }
    }
    // An iteration count of zero is refused.
    EXPECT_THROW(Pkcs12Kdf(haSHA1, Pkcs12KeyPurpose::Mac, "", {}, 0, 20), EQsError);
}

// Results of the bcrypt package of Python.
TEST(BcryptPbkdf, GivesTheKeysOfOpenSsh) {
    // "7a" asks for one byte, while keys of more than 32 bytes are woven together from several
    // blocks, so a longer key is no simple continuation of a shorter one. The password with a zero
    // inside carries its length of 9, since it would otherwise end after "pass".
    const std::tuple<std::string_view, std::string_view, unsigned, const char*> cases[] = {
        {"password", "salt", 4, "5bbc74b59ca91f2ec64fa1bf91352b2dd3eaf925994e28acf772f46e658aa8c1"},
        {"password", "salt", 1, "7a"},
        {std::string_view("pass\0word", 9), "0123456789abcdef", 8,
         "306b00b9e9f4b410c06a6db097474167b0debf7308aa822cfc902b48528ac6409af631cf574db2346e7376a120e93fbb"},
        {"x", "yyyyyyyyyyyyyyyy", 2,
         "0df686761a35441838a78f54017d4e7b70897cb518103ecb9dd2aff848b1a037056822591cf4c83e6a09cb476cbf00770185897ab43a5d107f9e294"
         "2"
         "9bf5b03867079f750a8611c74d3c9374975d31383581edbd4092d0a76c14500195806ad03d887f29"}};
    for (const auto& [password, salt, rounds, key] : cases)
        EXPECT_EQ(BytesToHex(BcryptPbkdf(AsBytes(password), AsBytes(salt), rounds, std::strlen(key) / 2)), key);
    // Refused are zero rounds, an empty salt and 1025 bytes of output, one more than the limit of
    // 32 blocks of 32 bytes.
    EXPECT_THROW(BcryptPbkdf(AsBytes("a"), AsBytes("b"), 0, 32), EQsError);
    EXPECT_THROW(BcryptPbkdf(AsBytes("a"), {}, 1, 32), EQsError);
    EXPECT_THROW(BcryptPbkdf(AsBytes("a"), AsBytes("b"), 1, 1025), EQsError);
}

// Results of the argon2 program, and the examples of RFC 9106 for what it does not take.
TEST(Argon2, GivesThePublishedKeys) {
    using enum Argon2Type;
    // The parameters are type, passes, memory in KiB and lanes. Argon2 rounds the memory down to a
    // multiple of four blocks per lane: 555 with 3 lanes becomes 552. The expected keys include
    // one of 7 bytes and others longer than a 64-byte BLAKE2b digest, which Argon2 has to chain
    // from several.
    const std::pair<Argon2Parameters, const char*> cases[] = {
        {{Argon2d, 2, 100, 1}, "093cc78865d4a641a47f9734a55837e84afff5d894ceb637cacdea0ab9665e07"},
        {{Argon2d, 1, 1100, 1},
         "fe6e5623aa0da6b6d8c47d2767ea688835b3e24eb3deb4e549e9cfc1d350b01aee0f7677d2ba85105df14a50c437ea85f985302122b6c7039eb4ad9"
         "a"
         "b5a3ff6bb6e12705c2fc616308ceb2498c48040151744f169783a2bf7502566ab60b56e4ea0be561"},
        {{Argon2d, 3, 555, 3}, "cd1ae72fe0901c"},
        {{Argon2i, 2, 100, 1}, "06c6a97e580bf1c41ef52d6601b51790c802b98a76c06aaffc6aa3bd7384d0bf"},
        {{Argon2i, 1, 1100, 1},
         "fe231ccfd983d24e10f57ae4cba712aeb194c1f816ffff35bbeb379d02cccf8a9fd67c0b526b00e6fdd6b0a1aa20ac7416073370f80a6fd80001a51"
         "9"
         "6a4e4894d826b1a708db8f3ce0fdee12edaeec4534c27f13935c40a1a088c11f5744b5cac13d2cc5"},
        {{Argon2i, 3, 555, 3}, "885f6221ec6882"},
        {{Argon2id, 2, 100, 1}, "aa419db2b985a0a86594dd85296400b8ea7e2a486c40045767de4e016e50f079"},
        {{Argon2id, 1, 1100, 1},
         "a19c54551f8c59665f24790612ad8f31dd5d69cfa1d2adcd575dda374d8f75f8f8854548d38ff5e5a2f9243abbff2576149dd588f148758edb49704"
         "5"
         "6a631602aacec957b37b04f5c864649f54f649ab61bc031771bcc627eff311213edea6c02a853d5b"},
        {{Argon2id, 3, 555, 3}, "735c2bed28409e"}};
    for (const auto& [parameters, key] : cases)
        EXPECT_EQ(BytesToHex(Argon2(parameters, AsBytes("a password"), AsBytes("saltsaltsalt"), std::strlen(key) / 2)), key);

    // These inputs add the optional secret and associated data. Memory of 32 KiB is the least that
    // four lanes may have, eight for each.
    const Bytes password(32, std::byte{1}), salt(16, std::byte{2}), secret(8, std::byte{3}), data(12, std::byte{4});
    for (const auto& [type, key] : {std::pair{Argon2d, "512b391b6f1162975371d30919734294f868e3be3984f3c1a13a4db9fabe4acb"},
                                    {Argon2i, "c814d9d1dc7f37aa13f0d77f2494bda1c8de6b016dd388d29952a4c4672b6ce8"},
                                    {Argon2id, "0d640df58d78766c08c037a34a8b53c9d01ef0452d75b65eb52520e96b01e659"}})
        EXPECT_EQ(BytesToHex(Argon2({type, 3, 32, 4}, password, salt, 32, secret, data)), key);
    // In turn: no passes, less than 8 KiB for one lane, no lanes, nine lanes that would need 72
    // KiB but get 64, and a memory size too large to accept.
    for (const Argon2Parameters& wrong : {Argon2Parameters{Argon2id, 0, 64, 1},
                                          {Argon2id, 1, 7, 1},
                                          {Argon2id, 1, 64, 0},
                                          {Argon2id, 1, 64, 9},
                                          {Argon2id, 1, 0xFFFFFFFF, 1}})
        EXPECT_THROW(Argon2(wrong, password, salt, 32), EQsError);
}
