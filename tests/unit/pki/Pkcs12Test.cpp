#include "pki/Pkcs12.h"

#include "crypto/QsError.h"
#include "pki/KeyFile.h"
#include "unit/crypto/CodeOf.h"
#include "unit/pki/ProgramTest.h"

namespace {

using enum TQsErrorCode;

class Pkcs12Test : public ProgramTest {
protected:
    static void SetUpTestSuite() {
        ProgramTest::SetUpTestSuite();
        Run("openssl req -x509 -newkey rsa:1024 -nodes -keyout key -out cert -subj /CN=user");
        Run("openssl req -x509 -newkey ed25519 -nodes -keyout ca.key -out ca -subj /CN=ca");
    }

    static TQsErrorCode ErrorOf(std::span<const std::byte> data, std::string_view password) {
        return CodeOf([&] { TQsPKCS12Processor::Import(data, password); });
    }
};

TEST_F(Pkcs12Test, ReadsWhatOthersWrite) {
    const TQsKey key = ImportKey(Read("key"));
    const auto certificate = TQsCertificate::Import(Read("cert")), ca = TQsCertificate::Import(Read("ca"));
    for (const std::string options : {
             "",
             "-legacy",
             "-descert -legacy -macalg sha512",
             "-keypbe aes-128-cbc -certpbe NONE -iter 1 -macalg sha384",
             "-keypbe NONE -certpbe PBE-SHA1-RC4-40 -legacy -maciter",
         }) {
        SCOPED_TRACE(options);
        ASSERT_TRUE(
            Run("openssl pkcs12 -export -inkey key -in cert -certfile ca -name 'J\xC3\xBCrgen' -passout env:PASSWORD -out p12 " +
                options));
        SecretBytes data = Read("p12");
        EXPECT_EQ(ErrorOf(data, "wrong"), sePKCS12DataBroken);
        EXPECT_EQ(ErrorOf(std::span(data).first(data.size() / 2), Password), seWrongPKCS12Context);
        const auto items = TQsPKCS12Processor::Import(data, Password);
        ASSERT_EQ(items.Keys.size(), 1u);
        EXPECT_TRUE(items.Keys[0].Item.GetIsPrivate() && items.Keys[0].Item.EqualsPublic(key));
        EXPECT_EQ(items.Keys[0].FriendlyName, "J\xC3\xBCrgen");
        ASSERT_EQ(items.Certificates.size(), 2u);
        EXPECT_EQ(*items.Certificates[0].Item, *certificate);

        TQsMemoryStorage storage;
        ImportPKCS12Items(storage, items);
        ImportPKCS12Items(storage, items);  // finds everything there already
        EXPECT_EQ(storage.GetCertificates().size(), 2u);
        EXPECT_EQ(*storage.FindCertificate("J\xC3\xBCrgen"), *certificate);
        EXPECT_EQ(*storage.FindCertificate("cert"), *ca);
        EXPECT_TRUE(storage.FindPrivateKeyOf(certificate->GetKey()));
        ASSERT_EQ(storage.FindBySubject(ca->GetSubjectName()).size(), 1u);

        data[data.size() / 2] ^= std::byte{1};
        EXPECT_EQ(ErrorOf(data, Password), sePKCS12DataBroken);
    }
    ASSERT_TRUE(
        Run("openssl pkcs12 -export -inkey key -in cert -name own -passout env:PASSWORD -out p12 && mkdir nss && "
            "certutil -N -d nss --empty-password && pk12util -i p12 -d nss -W \"$PASSWORD\" && "
            "pk12util -o browser.p12 -n own -d nss -W \"$PASSWORD\""));  // leaves lengths open
    const auto items = TQsPKCS12Processor::Import(Read("browser.p12"), Password);
    ASSERT_TRUE(items.Keys.size() == 1 && items.Certificates.size() == 1);
    EXPECT_TRUE(items.Keys[0].Item.EqualsPublic(key) && *items.Certificates[0].Item == *certificate);

    ASSERT_TRUE(Run("openssl pkcs12 -export -inkey key -in cert -passout pass: -out p12"));
    EXPECT_EQ(ErrorOf(Read("p12"), ""), seSuccess);
    ASSERT_TRUE(Run("openssl pkcs12 -export -inkey key -in cert -nomac -passout pass: -out p12"));
    EXPECT_EQ(ErrorOf(Read("p12"), ""), sePKCS12DataBroken);
    EXPECT_EQ(ErrorOf(Read("cert"), ""), seWrongPKCS12Context);
}

// Not even an empty one: libraries can write what the openssl command cannot.
TEST_F(Pkcs12Test, ReadsFilesWithoutAPassword) {
    Write("without.py", R"(
import ctypes
crypto = ctypes.CDLL("libcrypto.so.3")

def call(function, *arguments):
    getattr(crypto, function).restype = ctypes.c_void_p
    return ctypes.c_void_p(getattr(crypto, function)(*arguments))

key, cert = (call("PEM_read_bio_" + kind, call("BIO_new_file", name, b"r"), None, None, None)
             for kind, name in (("PrivateKey", b"key"), ("X509", b"cert")))
for name, cipher in (b"plain.p12", -1), (b"des3.p12", 146):
    file = call("BIO_new_file", name, b"w")
    call("i2d_PKCS12_bio", file, call("PKCS12_create", None, None, key, cert, None, cipher, cipher, 0, 0, 0))
    call("BIO_free", file)
)");
    ASSERT_TRUE(Run("python3 without.py"));
    for (const char* name : {"plain.p12", "des3.p12"}) {
        SCOPED_TRACE(name);
        EXPECT_EQ(ErrorOf(Read(name), "wrong"), sePKCS12DataBroken);
        const auto items = TQsPKCS12Processor::Import(Read(name), "");
        ASSERT_TRUE(items.Keys.size() == 1 && items.Certificates.size() == 1);
        EXPECT_TRUE(items.Keys[0].Item.EqualsPublic(items.Certificates[0].Item->GetKey()));
    }
}

}  // namespace
