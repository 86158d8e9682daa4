#include <gtest/gtest.h>

#include "crypto/QsError.h"
#include "pki/Certificate.h"
#include "pki/KeyFile.h"
#include "unit/pki/MemorySearch.h"

namespace {

// Keys of throw-away use, encrypted with the password "abc12345", and a part of their private values, masked.
struct File {
    std::string_view Text, Secret;
};
constexpr std::string_view OfP256("\xa3\xae\x49\x7f\x54\xe4\x98\x9e\xa3\xf5\xd6\xbd\xe8\x4c", 14);
constexpr std::string_view OfEd25519("\xb5\x0d\x9a\xd8\x92\x85\xab\xa8\x4c\xd8\x3f\x53\xd2\xec", 14);
constexpr File Files[] = {
    {
        "-----BEGIN ENCRYPTED PRIVATE KEY-----\n"
        "MIHrMFYGCSqGSIb3DQEFDTBJMCgGCSqGSIb3DQEFDDAbBAjVfQyrcJbaIQIBZDAM\n"
        "BggqhkiG9w0CCQUAMB0GCWCGSAFlAwQBKgQQ3DySVnfRq+1j6Uj1nClfWQSBkHsI\n"
        "Hp/AWFRfDkdVYyQGL9d2b0XymuNTtV2B+9FoVOmKb3zs/RaBLC9z6wHpioYG53d2\n"
        "YjDnd3/d+o2anxHK/VRsX572PMlu4ZK7JwE3ZDv74cq3i2DuuImrOc5Ohv32KZAN\n"
        "jGMZmQ12NpRKPafJtRth8o0RO13+y+D1wttkW3T+HVHJQGq7a8VaiaKfnrnb/g==\n"
        "-----END ENCRYPTED PRIVATE KEY-----\n",
        OfP256,
    },
    {
        "-----BEGIN EC PRIVATE KEY-----\n"
        "Proc-Type: 4,ENCRYPTED\n"
        "DEK-Info: AES-128-CBC,133507EF1AEF2F23B40819036BEFD504\n"
        "\n"
        "w00RIipkLI9umRTGK/xsounN0uqX4c2pzvgk+rlhCvwCUNWpVekkrhG5/EkQjA57\n"
        "uv901UfS3QhA6UxtnvdggUnVdrdmr5kWGnai19PgiKuyeE8OmmxhWSa3W01GDbNG\n"
        "E87LyjZQt+ISLW6gvcTxKRWglkVskq/Ku5hB9vCtUnc=\n"
        "-----END EC PRIVATE KEY-----\n",
        OfP256,
    },
    {
        "-----BEGIN OPENSSH PRIVATE KEY-----\n"
        "b3BlbnNzaC1rZXktdjEAAAAACmFlczI1Ni1jdHIAAAAGYmNyeXB0AAAAGAAAABATUUhguD\n"
        "623AyLUxEzykTrAAAAAQAAAAEAAAAzAAAAC3NzaC1lZDI1NTE5AAAAILAc+XYjWQ5Ky+v5\n"
        "s6ibNymXsulbVJTEET62foJ9R/dJAAAAkNe816AnIquNTBCRh+8xjMeHML1aIc3orwkYQX\n"
        "5XgXEAsjSf3d+yKXkp9S33uxQ1nTy8lUzFcayThZ6oEdOnWC/SzK2kTENPczhpJJWc/lif\n"
        "vBWKjMmk/Ly2h+pobUD/7uqsiongcF0E8KBvlIRlSexedw1lwRXazuGCCp0rRicISCNO+L\n"
        "iqJ8cqsqpcTrk7Wg==\n"
        "-----END OPENSSH PRIVATE KEY-----\n",
        OfEd25519,
    },
    {
        "PuTTY-User-Key-File-3: ssh-ed25519\n"
        "Encryption: aes256-cbc\n"
        "Comment: \n"
        "Public-Lines: 2\n"
        "AAAAC3NzaC1lZDI1NTE5AAAAILAc+XYjWQ5Ky+v5s6ibNymXsulbVJTEET62foJ9\n"
        "R/dJ\n"
        "Key-Derivation: Argon2id\n"
        "Argon2-Memory: 64\n"
        "Argon2-Passes: 1\n"
        "Argon2-Parallelism: 1\n"
        "Argon2-Salt: 0659790450cfe3516bcd12e7de5940e2\n"
        "Private-Lines: 1\n"
        "oZbXX9xMbMdXl7SbjK2DLwpNSGzB6mm7Pod8hUwKFWZhs/lO2p8n/+w+pjsPw8GB\n"
        "Private-MAC: 06a44a881f46009b6d742c0e1cecf757591d6db52c0e436ebbac80275f47bc8a\n",
        OfEd25519,
    },
};

TEST(KeyMemory, NothingIsLeftOfAKey) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer has too much memory of its own";
#endif
    const auto use = [](const File& file) {
        const TQsKey key = ImportKey(AsBytes(file.Text), "abc12345");
        const Bytes signature = key.Sign(AsBytes("message"), {});
        EXPECT_TRUE(key.VerifySign(AsBytes("message"), signature, {}));
        return key;
    };
    for (const File& file : Files) {
        use(file);
        EXPECT_EQ(CountCopies(file.Secret), 0u) << file.Text.substr(0, 40);
    }
    for (const File& file : Files) {
        const TQsKey key = use(file);
        EXPECT_GE(CountCopies(file.Secret), 1u) << "the search does not work";
    }
}

// A file may hold a certificate and its key.
TEST(KeyMemory, LookingForCertificatesLeavesNoKey) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer has too much memory of its own";
#endif
    std::string text = "-----BEGIN PRIVATE KEY-----\n";
    for (int i = 0; i < 20; ++i) {  // so long that its memory is not used again at once
        text +=
            "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg+fQTJQ6+wsT5r4zn\n"
            "shYFUnmPhFbzzY9+SPVri6JQaxWhRANCAATIoZLxiwa4pTMQQs3dEGBLnF+yW/WF\n"
            "aAoTE9YIHuaSc89juaRzV/Zn13x/l326YoSOTVgL81fTHAwmi8AHF/H7\n";
    }
    text += "-----END PRIVATE KEY-----\n";
    EXPECT_THROW(TQsCertificate::ImportAll(AsBytes(text)), EQsError);
    EXPECT_EQ(CountCopies(OfP256), 0u);
}

}  // namespace
