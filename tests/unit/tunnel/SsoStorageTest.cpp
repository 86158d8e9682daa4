/*
 * Tests a file wallet that is read on first use, by way of a subclass whose LoadWallet imports a
 * PKCS #12 file with a known password and counts its runs. What was read stays cached until
 * ClearStorage, and GetFullName turns the location into a file name.
 */
#include "tunnel/SsoStorage.h"

#include "crypto/QsError.h"
#include "pki/Pkcs12.h"
#include "unit/pki/ProgramTest.h"

namespace {

// A wallet whose password is known.
class OpenWallet : public TSsoFileStorage {
public:
    using TSsoFileStorage::GetFullName;
    mutable int Reads = 0;

protected:
    void LoadWallet(TQsStorage& items) const override {
        // Counted before the file is read, so a failed attempt counts too: the missing file makes
        // 1, the first good read 2.
        ++Reads;
        ImportPKCS12Items(items, TQsPKCS12Processor::Import(ReadFile(GetFullName()), "wallet"));
    }
};

class SsoStorageTest : public ProgramTest {};

TEST_F(SsoStorageTest, IsReadOnFirstUse) {
    OpenWallet wallet;
    wallet.SetWalletLocation(folder_.string());
    EXPECT_THROW(wallet.GetCertificates(), EFileError);
    ASSERT_TRUE(
        Run("openssl req -x509 -newkey ed25519 -nodes -keyout key -out cert -subj /CN=user && "
            "openssl pkcs12 -export -inkey key -in cert -name me -passout pass:wallet -out cwallet.sso"));
    const auto certificate = wallet.FindCertificate("me");
    ASSERT_TRUE(certificate);
    EXPECT_TRUE(wallet.FindPrivateKeyOf(certificate->GetKey()));
    EXPECT_EQ(wallet.Reads, 2);
    // Still the same folder once the space is trimmed, so the cache holds.
    wallet.SetPath(" " + folder_.string());
    wallet.GetCertificates();
    EXPECT_EQ(wallet.Reads, 2);
    wallet.ClearStorage();
    wallet.GetCertificates();
    EXPECT_EQ(wallet.Reads, 3);
    EXPECT_THROW(wallet.AddCertificate("other", certificate, true), EQsError);
}

TEST_F(SsoStorageTest, FindsItsFile) {
    const std::string here = std::filesystem::current_path();
    // A name with an extension is taken as the file itself; otherwise cwallet.sso is added, even
    // to "wallet.", whose extension is empty. Relative folders start at the current one.
    const std::pair<std::string, std::string> locations[] = {
        {"/etc/wallets/client.sso", "/etc/wallets/client.sso"},
        {"/etc/wallets", "/etc/wallets/cwallet.sso"},
        {"/etc/wallets/wallet.", "/etc/wallets/wallet./cwallet.sso"},
        {"client.sso", "client.sso"},
        {".", here + "/./cwallet.sso"},
        {"./wallets", here + "/./wallets/cwallet.sso"},
    };
    for (const auto& [location, file] : locations) {
        OpenWallet wallet;
        EXPECT_EQ(wallet.GetFullName(), here + "/./cwallet.sso");
        wallet.SetWalletLocation(location);
        EXPECT_EQ(wallet.GetFullName(), file);
    }
}

// No key is made up for a header that nobody here can read.
TEST_F(SsoStorageTest, RefusesRealWallets) {
    Write("real.sso", std::string(100, 'x'));
    TSsoFileStorage wallet;
    wallet.SetWalletLocation((folder_ / "real.sso").string());
    // The second round shows that a failed load leaves nothing behind that the next call would
    // take for a wallet.
    for (int i = 0; i < 2; ++i) {
        try {
            wallet.GetCertificates();
            FAIL();
        } catch (const EQsError& error) {
            EXPECT_EQ(error.ErrorCode, TQsErrorCode::sePKCS12DataBroken);
        }
    }
}

}  // namespace
