/*
 * Checks that keys in the formats of openssl, ssh-keygen and puttygen can be read, and that they
 * work together with these programs. The tests run shell commands that leave files in a common
 * working directory, and later commands and Read pick them up by name, so the order of the steps
 * matters. The public key a program writes is the measure for the private files of the same key.
 * CheckPrivateKey compares the two, CheckSignatures signs and verifies in both directions. The
 * last tests turn to damaged files, shortened signatures and halves that do not match.
 */
#include "pki/KeyFile.h"

#include <random>

#include "crypto/QsError.h"
#include "unit/crypto/CodeOf.h"
#include "unit/pki/ProgramTest.h"

namespace {

using enum TQsErrorCode;

// The keys are made by the programs that users make theirs with.
class KeyFileTest : public ProgramTest {
protected:
    // The file gives the private half of the key; a protected one only by its password.
    static void CheckPrivateKey(const std::string& file, const TQsKey& publicKey, bool isEncrypted) {
        SCOPED_TRACE(file);
        const SecretBytes data = Read(file);
        if (isEncrypted) {
            // A missing password and a wrong one must be told apart. Some forms, such as those
            // with RC4, carry no check of the password, so the garbage they decrypt to has to end
            // as seBadKeyData too.
            EXPECT_EQ(ErrorOf(data, ""), sePasswordNotSpecified);
            EXPECT_EQ(ErrorOf(data, "wrong"), seBadKeyData);
        }
        // The password is also handed over for files that need none, where it must do no harm. The
        // assertion leaves just this function; the caller goes on with its next form.
        ASSERT_EQ(ErrorOf(data, Password), seSuccess);
        const TQsKey key = ImportKey(data, isEncrypted ? Password : "");
        EXPECT_TRUE(key.GetIsPrivate());
        EXPECT_TRUE(key.EqualsPublic(publicKey));
        // Cuts the file to 10, 30 and 90 percent, 120, 360 and 1080 bytes of 1200. Which error
        // comes does not matter, but a part must not pass as a key.
        for (const std::size_t part : {1, 3, 9}) {
            EXPECT_NE(ErrorOf(std::span(data).first(data.size() * part / 10), Password), seSuccess) << part;
        }
    }

    // Imports for the error alone and drops the key; seSuccess means that nothing was thrown.
    static TQsErrorCode ErrorOf(std::span<const std::byte> data, std::string_view password) {
        return CodeOf([&] { ImportKey(data, password); });
    }

    // Ours verifies what openssl has signed by the file, and the other way round.
    static void CheckSignatures(const std::string& privateFile, const std::string& publicFile) {
        SCOPED_TRACE(privateFile);
        Write("message", "what is signed");
        const TQsKey key = ImportKey(Read(privateFile)), publicKey = ImportKey(Read(publicFile));
        // An Ed25519 key is held as an EC key under the curve name x25519, so GetEC alone does not
        // tell it from the others.
        const bool isEd25519 = key.GetEC() != nullptr && key.GetEC()->Curve == TQsECName::x25519;
        // Ed25519 does its own hashing and openssl takes no digest for it. The scheme below still
        // names SHA-384, so the signatures agree only if the hash is ignored for such keys. With
        // P-256 the 48 bytes of the digest are longer than the group order, and both sides must
        // cut them to the same 32.
        const std::string digest = isEd25519 ? "" : " -digest sha384";
        const TQsSignatureScheme scheme{.Hash = TQsHashAlgorithm::haSHA2_384};
        const SecretBytes message = Read("message");

        ASSERT_TRUE(Run("openssl pkeyutl -sign -rawin -in message -out signature -inkey " + privateFile + digest));
        SecretBytes signature = Read("signature");
        EXPECT_TRUE(publicKey.VerifySign(message, signature, scheme));
        // One flipped bit in the middle must be noticed. The seven bytes after it test the length:
        // false is expected, not an exception.
        signature[signature.size() / 2] ^= std::byte{1};
        EXPECT_FALSE(publicKey.VerifySign(message, signature, scheme));
        EXPECT_FALSE(publicKey.VerifySign(message, std::span(signature).first(7), scheme));

        // The other direction: openssl gets our signature and nothing but the public file.
        Write("ours", AsText(key.Sign(message, scheme)));
        EXPECT_TRUE(Run("openssl pkeyutl -verify -rawin -in message -sigfile ours -pubin -inkey " + publicFile + digest));
        EXPECT_EQ(publicKey.GetIsPrivate(), false);
        EXPECT_THROW(publicKey.Sign(message, scheme), EQsError);
    }
};

TEST_F(KeyFileTest, FormsOfOpenssl) {
    // The odd ones have their reasons. A modulus of 1025 bits needs 129 bytes, with a single bit
    // in the first. With explicit parameters the curve is written out in numbers and has to be
    // recognized without its name. The entry for DSA is two commands, one for the group and one
    // for the key.
    const std::pair<const char*, const char*> kinds[] = {
        {"rsa", "genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:2048"},
        {"rsa1025", "genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1025"},
        {"ed25519", "genpkey -algorithm ED25519"},
        {"p256", "ecparam -name prime256v1 -genkey"},
        {"p384", "ecparam -name secp384r1 -genkey -param_enc explicit"},
        {"p521", "ecparam -name secp521r1 -genkey"},
        {"k256", "ecparam -name secp256k1 -genkey"},
        {"k233", "ecparam -name sect233k1 -genkey -param_enc explicit"},
        {"b571", "ecparam -name sect571r1 -genkey -param_enc explicit"},
        {"dsa", "genpkey -genparam -algorithm DSA -pkeyopt dsa_paramgen_bits:1024 -out group; openssl genpkey -paramfile group"},
    };
    // Name becomes the ending of the file and Command the arguments of openssl. IsForAll is false
    // for forms that Ed25519 does not have.
    struct Form {
        const char *Name, *Command;
        bool IsEncrypted = false, IsForAll = true;
    };
    // "legacy" stands for the provider of the old ciphers.
    const Form forms[] = {
        {"pkcs8.pem", "pkcs8 -topk8 -nocrypt"},
        {"pkcs8.der", "pkcs8 -topk8 -nocrypt -outform DER"},
        {"old.pem", "pkey -traditional", false, false},
        {"old.der", "pkey -traditional -outform DER", false, false},
        {"short.pem", "ec -conv_form compressed -param_enc named_curve", false, false},
        {"hybrid.pem", "ec -conv_form hybrid -param_enc named_curve", false, false},
        {"old.aes128", "pkey -traditional -aes128 -passout env:PASSWORD", true, false},
        {"old.aes256", "pkey -traditional -aes256 -passout env:PASSWORD", true, false},
        {"old.des3", "pkey -traditional -des3 -passout env:PASSWORD", true, false},
        {"old.des", "pkey -traditional -des legacy -passout env:PASSWORD", true, false},
        {"aes256", "pkcs8 -topk8 -v2 aes-256-cbc -v2prf hmacWithSHA512 -passout env:PASSWORD", true},
        {"aes192.der", "pkcs8 -topk8 -v2 aes-192-cbc -v2prf hmacWithSHA1 -outform DER -passout env:PASSWORD", true},
        {"des3", "pkcs8 -topk8 -v2 des3 -passout env:PASSWORD", true},
        {"des", "pkcs8 -topk8 -v2 des legacy -passout env:PASSWORD", true},
        {"rc2", "pkcs8 -topk8 -v2 rc2 legacy -passout env:PASSWORD", true},
        {"md5des", "pkcs8 -topk8 -v1 PBE-MD5-DES legacy -passout env:PASSWORD", true},
        {"sha1des", "pkcs8 -topk8 -v1 PBE-SHA1-DES legacy -passout env:PASSWORD", true},
        {"pkcs12rc2", "pkcs8 -topk8 -v1 PBE-SHA1-RC2-40 legacy -passout env:PASSWORD", true},
        {"pkcs12rc4", "pkcs8 -topk8 -v1 PBE-SHA1-RC4-128 legacy -passout env:PASSWORD", true},
        {"pkcs12des3", "pkcs8 -topk8 -v1 PBE-SHA1-3DES -passout env:PASSWORD", true},
        {"pkcs12des2", "pkcs8 -topk8 -v1 PBE-SHA1-2DES legacy -passout env:PASSWORD", true},
        {"sha1rc2", "pkcs8 -topk8 -v1 PBE-SHA1-RC2-64 legacy -passout env:PASSWORD", true},
    };
    for (const auto& [kind, generate] : kinds) {
        const std::string name = kind, key = name + ".key";
        // The output option goes to the end, so for DSA it belongs to the second command, while
        // the first writes to "group".
        ASSERT_TRUE(Run("openssl " + std::string(generate) + " -out " + key));
        ASSERT_TRUE(Run("openssl pkey -pubout -in " + key + " -out " + name + ".pub"));
        ASSERT_TRUE(Run("openssl pkey -pubout -outform DER -in " + key + " -out " + name + ".pub.der"));
        const TQsKey publicKey = ImportKey(Read(name + ".pub"));
        EXPECT_TRUE(ImportKey(Read(name + ".pub.der")).EqualsPublic(publicKey));
        // Our own export must survive the way back through the import.
        EXPECT_TRUE(ImportPublicKeyInfo(ExportPublicKeyInfo(publicKey)).EqualsPublic(publicKey));
        for (const Form& form : forms) {
            // Encryption does not look at what it protects.
            if (form.IsEncrypted && name != "rsa" && name != "ed25519") continue;
            if (!form.IsForAll && name == "ed25519") continue;
            // The ec command takes EC keys only. GetEC is set for Ed25519 too, so these forms also
            // need IsForAll = false to be skipped above.
            if (std::string_view(form.Command).starts_with("ec ") && !publicKey.GetEC()) continue;
            const std::string file = name + "." + form.Name;
            std::string command = form.Command;
            // "-v2 des legacy" becomes "-v2 des -provider legacy -provider default". The default
            // provider has to be named as well, since openssl no longer loads it by itself once
            // another is given.
            if (const auto at = command.find("legacy"); at != command.npos)
                command.replace(at, 6, "-provider legacy -provider default");
            ASSERT_TRUE(Run("openssl " + command + " -in " + key + " -out " + file));
            CheckPrivateKey(file, publicKey, form.IsEncrypted);
        }
        // Once for each kind is enough, as the forms above were already shown to hold the same
        // key.
        CheckSignatures(key, name + ".pub");
    }
}

TEST_F(KeyFileTest, FormsOfSsh) {
    struct Form {
        const char *Name, *Command;
        bool IsEncrypted = false;
    };
    // ssh-keygen -p changes the file in place, so it works on a copy and $KEY stays without a
    // password for the next form. Two rounds (-a 2) keep the key derivation short. For puttygen,
    // "password" after --new-passphrase is the name of a file to read it from.
    const Form forms[] = {
        {"openssh", "cp $KEY $OUT"},
        {"ctr", "cp $KEY $OUT; ssh-keygen -p -P '' -N \"$PASSWORD\" -a 2 -f $OUT", true},
        {"cbc", "cp $KEY $OUT; ssh-keygen -p -P '' -N \"$PASSWORD\" -a 2 -Z aes192-cbc -f $OUT", true},
        {"gcm", "cp $KEY $OUT; ssh-keygen -p -P '' -N \"$PASSWORD\" -a 2 -Z aes256-gcm@openssh.com -f $OUT", true},
        {"des3", "cp $KEY $OUT; ssh-keygen -p -P '' -N \"$PASSWORD\" -a 2 -Z 3des-cbc -f $OUT", true},
        {"chacha", "cp $KEY $OUT; ssh-keygen -p -P '' -N \"$PASSWORD\" -a 2 -Z chacha20-poly1305@openssh.com -f $OUT", true},
        {"2.ppk", "puttygen $KEY -o $OUT --ppk-param version=2"},
        {"2s.ppk", "puttygen $KEY -o $OUT --new-passphrase password --ppk-param version=2", true},
        {"3.ppk", "puttygen $KEY -o $OUT --ppk-param version=3"},
        {"id.ppk", "puttygen $KEY -o $OUT --new-passphrase password --ppk-param version=3,memory=64,passes=2", true},
        {"i.ppk", "puttygen $KEY -o $OUT --new-passphrase password --ppk-param version=3,kdf=argon2i,memory=1024,passes=3", true},
        {"d.ppk", "puttygen $KEY -o $OUT --new-passphrase password --ppk-param version=3,kdf=argon2d,memory=100,passes=1", true},
    };
    for (const char* kind : {"rsa -b 2048", "dsa", "ecdsa -b 256", "ecdsa -b 384", "ecdsa -b 521", "ed25519"}) {
        std::string name = std::string("ssh_") + kind;
        // Makes a file name of the arguments: "rsa -b 2048" becomes "ssh_rsab2048". The
        // comparisons below rely on this spelling, so a changed list of kinds may need changes
        // there.
        std::erase_if(name, [](char c) { return c == ' ' || c == '-'; });
        const bool isDsa = name == "ssh_dsa";  // which ssh-keygen has given up
        if (isDsa) {
            // An empty passphrase is given as /dev/null because puttygen reads it from a file. The
            // steps are joined by && so that a failure of any of them fails the whole.
            ASSERT_TRUE(
                Run("puttygen -q -t dsa -b 1024 --random-device=/dev/urandom -C 'a comment' --new-passphrase /dev/null "
                    "-O private-openssh-new -o ssh_dsa && puttygen ssh_dsa -O public-openssh -o ssh_dsa.pub && "
                    "puttygen ssh_dsa -O public -o ssh_dsa.rfc4716"));
        } else {
            ASSERT_TRUE(Run("ssh-keygen -q -N '' -C 'a comment' -f " + name + " -t " + kind));
            ASSERT_TRUE(Run("ssh-keygen -e -f " + name + " >" + name + ".rfc4716"));
        }
        const TQsKey publicKey = ImportKey(Read(name + ".pub"));
        EXPECT_TRUE(ImportKey(Read(name + ".rfc4716")).EqualsPublic(publicKey));
        // Two public keys in one file, the first without its comment. Both are the same key, so
        // this shows that such a file can be read, not which line is taken.
        ASSERT_TRUE(Run("cut -d' ' -f1,2 " + name + ".pub >several && puttygen -L " + name + " >>several"));
        EXPECT_TRUE(ImportKey(Read("several")).EqualsPublic(publicKey));
        // ssh-keygen does not write Ed25519 in this format.
        if (!isDsa && name != "ssh_ed25519") {
            ASSERT_TRUE(Run("ssh-keygen -e -m PKCS8 -f " + name + " >" + name + ".pem"));
            EXPECT_TRUE(ImportKey(Read(name + ".pem")).EqualsPublic(publicKey));
        }
        for (const Form& form : forms) {
            if (form.IsEncrypted && name != "ssh_rsab2048" && name != "ssh_ed25519") continue;
            const std::string file = name + "." + form.Name;
            // KEY and OUT are set in the same shell that then runs the command, which is why $KEY
            // and $OUT expand in it.
            ASSERT_TRUE(Run("KEY=" + name + " OUT=" + file + "; " + form.Command));
            CheckPrivateKey(file, publicKey, form.IsEncrypted);
        }
    }
}

// Whatever stands in a file: a key whose halves belong together, or an error.
TEST_F(KeyFileTest, DamagedFiles) {
    ASSERT_TRUE(
        Run("openssl genrsa -traditional -out rsa.pem 1024 && openssl rsa -traditional -outform DER -in rsa.pem -out m1"));
    // A single iteration, because this file is decrypted again for each of its 300 damaged copies.
    ASSERT_TRUE(Run("openssl pkcs8 -topk8 -passout env:PASSWORD -iter 1 -outform DER -in rsa.pem -out m2"));
    ASSERT_TRUE(Run("openssl ecparam -name sect233k1 -genkey -param_enc explicit | openssl pkey -outform DER -out m3"));
    ASSERT_TRUE(Run("ssh-keygen -q -t ecdsa -N '' -f m4 && puttygen m4 -o m5"));
    ASSERT_TRUE(Run("openssl genpkey -algorithm ED25519 -outform DER -out m6"));
    ASSERT_TRUE(Run("ssh-keygen -q -t rsa -b 1024 -N '' -f m7"));
    // The seed is fixed, but the keys are new in every run, so the results still vary a little.
    // That is why the limits at the end are loose.
    std::mt19937 random(1);
    int refused = 0, accepted = 0;
    for (int file = 1; file <= 7; ++file) {
        const SecretBytes original = Read("m" + std::to_string(file));
        for (int i = 0; i < 300; ++i) {
            SecretBytes data = original;
            // One to three changes. The position is drawn anew for each, since a removed byte
            // makes the data shorter.
            for (unsigned changes = 1 + random() % 3; changes > 0; --changes) {
                const std::size_t at = random() % data.size();
                switch (random() % 4) {
                    case 0:
                        // The remainder is taken before the shift, so this flips one of the eight
                        // bits.
                        data[at] ^= std::byte{1} << random() % 8;
                        break;
                    case 1:
                        data[at] = static_cast<std::byte>(random());
                        break;
                    case 2:
                        data.erase(data.begin() + static_cast<std::ptrdiff_t>(at));
                        break;
                    case 3:
                        data[at] = std::byte{0xFF};
                        break;
                }
            }
            // EQsError is the only exception a damaged file may cause; any other leaves the loop
            // and fails the test.
            try {
                const TQsKey key = ImportKey(data, Password);
                ++accepted;
                // Damage may leave something that reads as a public key. It counts as accepted but
                // cannot sign.
                if (!key.GetIsPrivate()) continue;
                // Signing may still refuse the key with an EQsError. Such a file is counted in
                // both numbers, so together they can exceed 2100.
                const Bytes signature = key.Sign(data, {});
                // The private half has signed and the public half verifies, which would fail if
                // they did not belong together.
                EXPECT_TRUE(key.VerifySign(data, signature, {}));
            } catch (const EQsError&) {
                ++refused;
            }
        }
    }
    // Both ways must have been taken often enough among the 2100 files for the test to mean
    // anything.
    EXPECT_GT(refused, 100);
    EXPECT_GT(accepted, 10);
}

// One in 256 begins with a zero, which some SSH servers leave out.
TEST_F(KeyFileTest, ShortSignaturesOfSsh) {
    ASSERT_TRUE(Run("openssl genrsa -out short.key 1024"));
    const TQsKey key = ImportKey(Read("short.key"));
    const TQsSignatureScheme ofSsh{.Form = TQsSignatureForm::Ssh};
    std::string message;
    Bytes signature;
    // Each round signs a longer message, since the same one could give the same signature again.
    // It takes about 256 rounds on average, and afterwards message and signature still belong
    // together.
    do {
        message += 'x';
        signature = key.Sign(AsBytes(message), ofSsh);
    } while (signature[0] != std::byte{0});
    // 127 of the 128 bytes. This is a view into signature and must not be used after the insertion
    // below, which may move the bytes.
    const auto rest = std::span(signature).subspan(1);
    EXPECT_TRUE(key.VerifySign(AsBytes(message), rest, ofSsh));
    EXPECT_FALSE(key.VerifySign(AsBytes(message), rest, {}));  // elsewhere they belong to it
    EXPECT_FALSE(key.VerifySign(AsBytes(message), {}, ofSsh));
    // Now 129 bytes. The number is unchanged, but SSH signatures may only be too short, not too
    // long.
    signature.insert(signature.begin(), std::byte{0});
    EXPECT_FALSE(key.VerifySign(AsBytes(message), signature, ofSsh));
}

TEST_F(KeyFileTest, HalvesOfDifferentKeys) {
    const TQsKey one = TQsKey::GenerateEC(TQsECName::secp256r1), other = TQsKey::GenerateEC(TQsECName::secp256r1);
    // A copy of the first key's parts that gets the other's public point. The constructor itself
    // has to notice, so that no TQsKey with such halves comes into being.
    TEcKey mixed = *one.GetEC();
    mixed.PublicPoint = other.GetEC()->PublicPoint;
    EXPECT_THROW(TQsKey{mixed}, EQsError);
    // Proper PEM, but not of a key: the same error as for no data at all.
    EXPECT_EQ(ErrorOf(AsBytes("-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n"), ""), seWrongDataFormat);
    EXPECT_EQ(ErrorOf({}, ""), seWrongDataFormat);
    // A file that cannot be opened is reported by its own exception type, apart from errors in the
    // contents.
    EXPECT_THROW(ImportKeyFromFile("/missing/id_rsa"), EFileError);
}

}  // namespace
