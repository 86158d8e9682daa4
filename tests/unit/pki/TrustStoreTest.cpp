#include "pki/TrustStore.h"

#include <algorithm>

#include "TestCertificates.h"
#include "pki/CrlCache.h"
#include "runtime/Error.h"
#include "unit/runtime/ForkProbe.h"

namespace {

int Shell(const std::string& command) {
    return std::system(("cd '" + TestCertificates::GetFileName("") + "' && { " + command + "; } >/dev/null").c_str());
}

bool Trusts(const TrustAnchors& store, const char* name) {
    const auto certificate = TestCertificates::Load(name);
    const auto found = store.FindBySubject(certificate->GetSubjectName());
    return found.size() == 1 && *found[0] == *certificate;
}

}  // namespace

TEST(TrustStore, ReadsAFolderOfHashedNames) {
    ASSERT_EQ(Shell("mkdir hashed && cp root.crt other_root.crt hashed && cp new_root.crt hashed/a.crt && openssl rehash hashed"),
              0);
    const CertificateFolder store(TestCertificates::GetFileName("hashed"));
    for (const char* name : {"root", "other_root", "new_root", "root"}) EXPECT_TRUE(Trusts(store, name)) << name;
    EXPECT_FALSE(Trusts(store, "p256"));
    EXPECT_FALSE(Trusts(CertificateFolder("/missing"), "root"));
}

// Distributions without hashed names have one file, which also says whom not to trust.
TEST(TrustStore, ReadsABundleWithItsSettings) {
    ASSERT_EQ(Shell("mkdir bundle && openssl x509 -in root.crt -trustout -addtrust serverAuth -out bundle/1 && "
                    "openssl x509 -in other_root.crt -trustout -addreject serverAuth -out bundle/2 && "
                    "openssl x509 -in new_root.crt -trustout -addtrust emailProtection -out bundle/3 && "
                    "cat bundle/1 bundle/2 bundle/3 > bundle/ca-bundle.trust.crt"),
              0);
    const CertificateFolder store(TestCertificates::GetFileName("bundle"));
    EXPECT_TRUE(Trusts(store, "root"));
    EXPECT_FALSE(Trusts(store, "other_root"));
    EXPECT_FALSE(Trusts(store, "new_root"));

    ASSERT_EQ(Shell("mkdir small && cat root.crt other_root.crt > small/ca-certificates.crt"), 0);
    const CertificateFolder small(TestCertificates::GetFileName("small"));
    EXPECT_TRUE(Trusts(small, "root"));
    EXPECT_TRUE(Trusts(small, "other_root"));
}

// Every root of this machine can be read, has a key we can use, and is found by its name.
TEST(TrustStore, UnderstandsTheSystem) {
    std::size_t files = 0;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/etc/ssl/certs", error)) {
        const std::string name = entry.path().filename();
        if (name.size() != 10 || name[8] != '.') continue;
        ++files;
        const auto root = TQsCertificate::ImportAllFromFile(entry.path()).at(0);
        EXPECT_TRUE(root->GetIsSelfSigned()) << name << " " << root->GetSubjectName().GetText();
        const auto found = SystemTrustStore().FindBySubject(root->GetSubjectName());
        EXPECT_TRUE(std::ranges::any_of(found, [&](const auto& other) { return *other == *root; })) << name;
    }
    if (files == 0) GTEST_SKIP() << "This machine trusts nobody.";
}

TEST(TrustStore, AChildDoesNotWaitForItsParentsThreads) {
    const auto stranger = TestCertificates::Load("root");
    ExpectToWorkInForkedChildren([&] { SystemTrustStore().FindBySubject(stranger->GetSubjectName()); });
}

TEST(CrlCache, AsksOnceUntilTheNextUpdate) {
    const auto root = TestCertificates::Load("root"), other = TestCertificates::Load("other_root");
    const std::string folder = TestCertificates::GetFileName("cache");
    int downloads = 0;
    std::string list = "root";
    const CrlCache::Download download = [&](const std::string&) {
        ++downloads;
        if (list.empty()) throw SocketException("unreachable", 0);
        const auto content = ReadFile(TestCertificates::GetFileName(list + ".crl"));
        return Bytes(content.begin(), content.end());
    };
    {
        CrlCache cache(folder);
        for (int i = 0; i < 3; ++i)
            EXPECT_TRUE(cache.Obtain("http://a/root.crl", *root, download)->IsValid(*root, std::time(nullptr)));
        EXPECT_EQ(downloads, 1);
        list = "expired";
        for (int i = 0; i < 2; ++i) EXPECT_FALSE(cache.Obtain("http://a/b", *root, download)->IsValid(*root, std::time(nullptr)));
        EXPECT_EQ(downloads, 3);
        list = "other_point";  // put there by mistake: the next one may be right
        for (int i = 0; i < 2; ++i) EXPECT_NE(cache.Obtain("http://a/b", *root, download), nullptr);
        EXPECT_EQ(downloads, 5);
        list.clear();
        EXPECT_EQ(cache.Obtain("http://a/c", *root, download), nullptr);
        EXPECT_EQ(cache.Obtain("http://a/root.crl", *other, download), nullptr);  // the kept one is not this issuer's
    }
    downloads = 0;
    EXPECT_NE(CrlCache(folder).Obtain("http://a/root.crl", *root, download), nullptr);  // another process
    EXPECT_EQ(downloads, 0);
    for (const auto& file : std::filesystem::directory_iterator(folder)) std::filesystem::resize_file(file, 100);
    EXPECT_EQ(CrlCache(folder).Obtain("http://a/root.crl", *root, download), nullptr);
    EXPECT_EQ(downloads, 1);
}

// Whoever names more and more lists, long or short ones, does not fill the memory or the disk.
TEST(CrlCache, ForgetsTheOldest) {
    const auto root = TestCertificates::Load("root");
    const std::string folder = TestCertificates::GetFileName("full_cache");
    const auto list = ReadFile(TestCertificates::GetFileName("long.crl"));
    std::vector<std::string> asked;
    const auto obtain = [&](CrlCache& cache, int number) {
        cache.Obtain("http://a/" + std::to_string(number), *root, [&](const std::string& url) {
            asked.push_back(url);
            return Bytes(list.begin(), list.end());
        });
    };
    const int room = static_cast<int>(CrlCache::Capacity / TestCertificates::LoadCRL("long")->GetRawData().size());
    CrlCache cache(folder);
    for (int i = 0; i <= room; ++i) obtain(cache, i);
    asked.clear();
    obtain(cache, room);
    obtain(cache, 1);
    EXPECT_TRUE(asked.empty());
    CrlCache next(folder);  // another process
    obtain(next, 1);
    EXPECT_TRUE(asked.empty());
    for (CrlCache* each : {&cache, &next}) obtain(*each, 0);
    EXPECT_EQ(asked, std::vector<std::string>{"http://a/0"});  // once for both
    std::uintmax_t size = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder)) size += file.file_size();
    EXPECT_LE(size, CrlCache::Capacity);
}
