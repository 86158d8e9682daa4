#include "pki/Storage.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <thread>

#include "crypto/QsError.h"
#include "pki/File.h"
#include "pki/SshKey.h"
#include "unit/crypto/CodeOf.h"

namespace {

namespace fs = std::filesystem;

class StorageTest : public testing::Test {
protected:
    StorageTest() {
        std::string name = fs::temp_directory_path() / "keys_XXXXXX";
        folder_ = mkdtemp(name.data());
    }
    ~StorageTest() override { fs::remove_all(folder_); }

    std::size_t CountFiles() const {
        return static_cast<std::size_t>(
            std::distance(fs::recursive_directory_iterator(folder_), fs::recursive_directory_iterator()));
    }

    fs::path folder_;
};

TEST_F(StorageTest, LearnedKeysAreThereForOtherProcesses) {
    const TQsKey key = TQsKey::GenerateEC(TQsECName::x25519), other = TQsKey::GenerateEC(TQsECName::secp256r1);
    for (const std::string name :
         {"gw026434889C6F", "../escape", "/etc/x", "..", "fe80::1%eth0", "a b", ".hidden", "caf\xC3\xA9"}) {
        TQsFileStorage writer(" " + folder_.string() + " "), reader(folder_.string());
        EXPECT_FALSE(reader.FindKey(name)) << name;
        writer.AddKey(name, key.GetPublic());
        ASSERT_TRUE(reader.FindKey(name)) << name;
        EXPECT_TRUE(reader.FindKey(name)->EqualsPublic(key));
        EXPECT_EQ(CodeOf([&] { reader.AddKey(name, other.GetPublic()); }), TQsErrorCode::seDuplicateObjName);
        EXPECT_TRUE(writer.FindKey(name)->EqualsPublic(key));
        reader.AddKey(name, other.GetPublic(), true);
        EXPECT_TRUE(writer.FindKey(name)->EqualsPublic(other));
        EXPECT_EQ(writer.GetNames(TQsItemKind::ikKey), std::vector<std::string>{name});
        EXPECT_EQ(CountFiles(), 1u) << name;
        struct stat status {};
        ASSERT_EQ(stat(fs::directory_iterator(folder_)->path().c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0644u);
        EXPECT_TRUE(writer.DeleteItem(TQsItemKind::ikKey, name));
        EXPECT_FALSE(writer.DeleteItem(TQsItemKind::ikKey, name));
    }
}

TEST_F(StorageTest, TheUserHasAFolderWithoutHome) {
    const char* home = getenv("HOME");
    const std::string before = home ? home : "";
    setenv("HOME", folder_.c_str(), 1);
    EXPECT_EQ(FindHome(), folder_);
    std::vector<std::string> others{"", "/dev/null"};
    if (chown(folder_.c_str(), 65534, 65534) == 0) others.push_back(folder_);  // what root makes there is closed to its owner
    for (const auto& other : others) {
        setenv("HOME", other.c_str(), 1);
        EXPECT_EQ(FindHome(), getpwuid(geteuid())->pw_dir) << other;
    }
    setenv("HOME", before.c_str(), 1);
}

// Anybody may put one into a folder that users share.
TEST_F(StorageTest, LinksAreNotFollowedWhenAKeyIsWritten) {
    const TQsKey key = TQsKey::GenerateEC(TQsECName::x25519).GetPublic();
    TQsFileStorage storage(folder_.string());
    const fs::path link = folder_ / "gw.pub", target = folder_ / "of somebody else";
    fs::create_symlink(target, link);
    EXPECT_EQ(CodeOf([&] { storage.AddKey("gw", key); }), TQsErrorCode::seDuplicateObjName);
    EXPECT_THROW(storage.FindKey("gw"), EFileError);  // else each gateway would be a new one, and trusted
    storage.AddKey("gw", key, true);
    EXPECT_FALSE(fs::exists(target));
    EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(link)));
}

// Files written by earlier versions have to be understood for ever: a key that is not found is learned anew, from anybody.
TEST_F(StorageTest, TheFormatOfStoredKeysStays) {
    const std::string line =
        "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAINdamAGCsQq31Uv+08lkBzoO4XLz2qYjJa8CGmj3B1Ea\n";  // RFC 8032, test 1
    std::ofstream(folder_ / "gw026434889C6F.pub") << line;
    TQsFileStorage storage(folder_.string());
    const auto key = storage.FindKey("gw026434889C6F");
    ASSERT_TRUE(key);
    EXPECT_EQ(BytesToHex(key->GetEC()->PublicPoint), "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    storage.AddKey("copy", *key);
    EXPECT_EQ(AsText(ReadFile(folder_ / "copy.pub")), line);

    for (const char* damage : {"", "ssh-ed25519", "ssh-ed25519 AAAA", "ssh-rsa AAAAC3NzaC1lZDI1NTE5AAAAINdamAGCsQq31Uv+08lk"}) {
        std::ofstream(folder_ / "gw026434889C6F.pub") << damage;
        EXPECT_THROW(storage.FindKey("gw026434889C6F"), Exception) << damage;
    }
}

TEST_F(StorageTest, FindsFilesThatPeopleHaveNamed) {
    const TQsKey key = TQsKey::GenerateEC(TQsECName::x25519).GetPublic();
    TQsFileStorage storage(folder_.string());
    for (const std::string name : {"our gateway", "100% sure", "a%41", "%"}) {
        std::ofstream(folder_ / (name + ".pub")) << ExportSSHPublicKey(key);
        EXPECT_EQ(storage.GetNames(TQsItemKind::ikKey), std::vector<std::string>{name});
        ASSERT_TRUE(storage.FindKey(name)) << name;
        EXPECT_EQ(CodeOf([&] { storage.AddKey(name, key); }), TQsErrorCode::seDuplicateObjName);
        EXPECT_TRUE(storage.DeleteItem(TQsItemKind::ikKey, name)) << name;
    }
    // A list that is overlooked makes revoked certificates valid.
    std::ofstream(folder_ / "revoked in May.crl") << "not a list";
    EXPECT_THROW(storage.GetCRLs(), Exception);
    storage.AddKey("gw", key);
    storage.Clear();
    EXPECT_EQ(CountFiles(), 0u);
}

TEST_F(StorageTest, PrivateKeysStayInMemoryAndTakeNobodysPlace) {
    const TQsKey user = TQsKey::GenerateEC(TQsECName::secp384r1), host = TQsKey::GenerateEC(TQsECName::x25519);
    TQsFileStorage storage(folder_.string());
    storage.AddKey("gw", user);
    EXPECT_EQ(CountFiles(), 0u);
    EXPECT_FALSE(storage.FindKey("gw"));
    storage.AddKey("gw", host.GetPublic());
    EXPECT_TRUE(storage.FindKey("gw")->EqualsPublic(host));
    EXPECT_TRUE(storage.FindPrivateKey("gw")->EqualsPublic(user));
    EXPECT_TRUE(storage.FindPrivateKeyOf(user.GetPublic())->GetIsPrivate());
    EXPECT_FALSE(storage.FindPrivateKeyOf(host.GetPublic()));
    EXPECT_EQ(CodeOf([&] { storage.AddKey("gw", host); }), TQsErrorCode::seDuplicateObjName);
}

TEST_F(StorageTest, OnlyOneOfManyLearnsAKey) {
    std::atomic<int> winners = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 16; ++i) {
        threads.emplace_back([&] {
            const TQsKey key = TQsKey::GenerateEC(TQsECName::x25519).GetPublic();
            TQsFileStorage storage(folder_.string());
            if (CodeOf([&] { storage.AddKey("gw", key); }) != TQsErrorCode::seSuccess) return;
            ++winners;
            EXPECT_TRUE(storage.FindKey("gw")->EqualsPublic(key));
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(winners, 1);
    EXPECT_EQ(CountFiles(), 1u);
}

TEST_F(StorageTest, AFolderThatCannotBeWrittenIsReported) {
    TQsFileStorage storage((folder_ / "missing").string());
    EXPECT_FALSE(storage.FindKey("gw"));
    EXPECT_TRUE(storage.GetNames(TQsItemKind::ikKey).empty());
    try {
        storage.AddKey("gw", TQsKey::GenerateEC(TQsECName::x25519).GetPublic());
        FAIL();
    } catch (const EFileError& error) {
        EXPECT_EQ(error.SystemError, ENOENT);
    }
    EXPECT_EQ(CodeOf([&] { storage.FindKey(""); }), TQsErrorCode::seNullName);
}

}  // namespace
