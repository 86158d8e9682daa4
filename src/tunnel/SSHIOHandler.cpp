#include "tunnel/SSHIOHandler.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "crypto/QsError.h"
#include "net/Socket.h"
#include "pki/File.h"
#include "pki/KeyFile.h"
#include "pki/SshKey.h"
#include "pki/Storage.h"
#include "runtime/SecretText.h"
#include "runtime/TimeLimit.h"
#include "ssh/Ssh2Connection.h"

namespace {

class Tunnel final : public TVkIOHandle {
public:
    Tunnel(std::unique_ptr<TSsh2Connection> connection, std::shared_ptr<TSsh2Channel> channel)
        : connection_(std::move(connection)), channel_(std::move(channel)) {}

    ~Tunnel() override {
        if (!connection_->IsInherited()) {
            channel_.reset();  // says good-bye while it can
            return;
        }
        connection_->CloseInherited();
        connection_.release();
        new std::shared_ptr(std::move(channel_));
    }

    void Shutdown() override { connection_->Shutdown(); }

    std::size_t ReadNoWait(std::span<std::byte> to) override {
        if (to.empty()) return 0;
        if (!channel_->WaitForData(1, channel_->GetTimeout()))
            RaiseSocketError("Error on data reading from the connection", EAGAIN);
        return channel_->ReadData(to);
    }

    std::size_t Write(std::span<const std::byte> from) override {
        const TimeLimit limit(AfterSeconds(sendTimeout_));
        try {
            return channel_->SendData(from);
        } catch (const EQsError& error) {
            if (error.ErrorCode != TQsErrorCode::seTimeoutSession) throw;
            RaiseSocketError("Error on data writing to the connection", EAGAIN);
        }
    }

    bool WaitForData(int milliseconds) override { return channel_->WaitForData(1, milliseconds); }

    int GetTimeout() const override { return std::max(channel_->GetTimeout(), 0) / 1000; }
    void SetTimeout(int seconds) override { channel_->SetTimeout(ToMilliseconds(seconds)); }
    void SetSendTimeout(int seconds) override { sendTimeout_ = seconds; }

private:
    std::atomic<int> sendTimeout_ = 0;
    std::unique_ptr<TSsh2Connection> connection_;
    std::shared_ptr<TSsh2Channel> channel_;
};

// The gateway is not the one whose key is in that file.
[[noreturn]] void RefuseGateway(const std::string& keyFile) {
    constexpr auto code = TQsErrorCode::seHostKeyNotVerifed;
    throw EQsError(code, std::string(QsErrorMessage(code)) + ": the SSH server does not have the key in the file \"" +
                             ShowSetting(keyFile) + "\"");
}

constexpr mode_t Others = S_IWGRP | S_IWOTH;

// Whether somebody else can have written there, or put it there. What an access list allows shows in the rights of the group.
// A folder above others may be open to everybody when each may only move what is his own, like /tmp.
bool IsForeign(const std::string& path, bool isAbove = false, mode_t others = Others) {
    const auto isForeign = [=](const struct stat& status) {
        if (status.st_uid != ::geteuid() && status.st_uid != 0) return true;
        return (status.st_mode & others) != 0 && !S_ISLNK(status.st_mode) && !(isAbove && (status.st_mode & S_ISVTX) != 0);
    };
    struct stat status {};
    return (::lstat(path.c_str(), &status) == 0 && isForeign(status)) ||
           (::stat(path.c_str(), &status) == 0 && isForeign(status));
}

bool IsForeignFolder(std::filesystem::path path) {
    bool isForeign = IsForeign(path);
    while (!isForeign && path.has_relative_path()) isForeign = IsForeign(path = path.parent_path(), true);
    return isForeign;
}

// The same for the folder of keys at home, where everybody can write to that or one may not enter the folder. Else it is the
// user's, whoever owns it: a home may be open to a group as well, and in a container belong to somebody else.
bool IsForeignAtHome(const std::string& home) {
    struct stat status {};
    const bool isOpen = ::stat(home.c_str(), &status) == 0 && (status.st_mode & S_IWOTH) != 0;
    bool isForeign = isOpen ? (status.st_mode & S_ISVTX) == 0 : IsForeign(home, false, S_IWOTH);
    isForeign = isForeign || ::access(home.c_str(), X_OK) != 0;
    std::string path = home;
    for (const std::string_view name : {"/.config", "/postgresql", "/ssh"})
        isForeign = IsForeign(path += name, name != "/ssh", S_IWOTH) || isForeign;
    return isForeign && (isOpen || (::access(path.c_str(), X_OK) != 0 && errno == EACCES));
}

// The keys of the gateways that have let somebody in: in the folder that was named, or else in one of the user. Where he has
// none, they are in the current one, and one that is there counts. Other threads and processes may be meeting the same gateway.
class KnownGateways {
public:
    explicit KnownGateways(const TSSHOptions& options)
        : name_((options.Hostname.empty() ? "localhost" : LowerAscii(options.Hostname)) + "026434889C6F"),
          isFolderNamed_(!Trim(options.Path).empty()) {
        if (isFolderNamed_) {
            folders_.emplace_back(options.Path);
            return;
        }
        if (const std::string home = FindHome(), own = home + "/.config/postgresql/ssh"; !home.empty()) {
            if (!IsForeignAtHome(home)) {
                folders_.emplace_back(ownFolder_ = own);
            } else if (::access(own.c_str(), X_OK) == 0) {
                shared_.emplace_back(own);
            }
        }
        std::error_code isGone;
        const std::string current = std::filesystem::current_path(isGone);
        if (::access(current.c_str(), X_OK) == 0) (IsForeignFolder(current) ? shared_ : folders_).emplace_back(current);
    }

    TQsKey Find() {
        if (const auto known = FindEntry()) Expect(known->Key);  // it may be known in the current folder only
        return met_;
    }

    // One that nobody has met yet may go on when it can be remembered. Nothing is written before it has let the user in.
    void Check(const TQsKey& key) {
        if (const auto known = FindEntry()) return Compare(*known, key);
        // Where others can change a file of ours, it vouches for nobody. But another key is a warning.
        for (const auto& folder : shared_)
            if (const auto known = FindEntry(folder, 0)) Compare(*known, key);
        InSomeFolder([this](const auto& folder) { CheckRoom(folder); });
        met_ = key;
        isNew_ = true;
    }

    // The key is known, and takes the place of another one as soon as the gateway has proven that it has it.
    void Expect(const TQsKey& key) { met_ = key; }

    // It has let the user in. What a gateway says before that is forgotten.
    void Remember() {
        const TQsKey key = std::exchange(met_, {});
        if (!key.IsReady()) return;
        try {
            InSomeFolder([&](const auto& folder) { Write(folder, key); });
        } catch (const EQsError&) {
            if (isNew_) throw;  // else he has to name it again
        }
    }

private:
    struct Entry {
        TQsKey Key;
        std::string File;
    };

    std::optional<Entry> FindEntry() const {
        for (const auto* folders : {&folders_, &shared_})
            for (const auto& folder : *folders)
                if (auto known = FindEntry(folder)) return known;
        return std::nullopt;
    }

    // What others may have put there does not count, unless the folder is the user's own or he has named it.
    std::optional<Entry> FindEntry(const TQsFileStorage& folder, mode_t others = Others) const {
        std::string name = name_;
        if (::access(folder.GetKeyFile(name).c_str(), F_OK) != 0) {  // it may have been met under another spelling
            const auto names = GetNames(folder);
            const auto found = std::ranges::find_if(names, [&](const auto& other) { return EqualsNoCase(other, name_); });
            if (found != names.end()) name = *found;
        }
        const std::string file = folder.GetKeyFile(name);
        const bool isOurs = isFolderNamed_ || folder.GetPath() == ownFolder_;
        if (!isOurs && IsForeign(file, false, others)) return std::nullopt;
        const auto key = folder.FindKey(name);
        return key ? std::optional(Entry{*key, file}) : std::nullopt;
    }

    static std::vector<std::string> GetNames(const TQsFileStorage& folder) {
        try {
            return folder.GetNames(TQsItemKind::ikKey);
        } catch (const EFileError&) {
            return {};  // one can open files there, but not list them
        }
    }

    static void Compare(const Entry& known, const TQsKey& key) {
        if (!known.Key.EqualsPublic(key)) RefuseGateway(known.File);
    }

    template <class Action> void InSomeFolder(Action action) const {
        std::string reason = shared_.empty() ? "There is no folder to write to"
                                             : "Others can write to the folder \"" + shared_.front().GetPath() + '"';
        for (const auto& folder : folders_) {
            try {
                return action(folder);
            } catch (const EFileError& error) {
                reason = error.what();
            }
        }
        throw EQsError(TQsErrorCode::seStreamReadError,
                       reason +
                           ". So the SSH server would not be known again: set SSH Server Key to a file with its key, or SSH "
                           "Storage Path to a folder that can be written");
    }

    void CheckRoom(const TQsFileStorage& folder) const {
        std::filesystem::path path = folder.GetPath();
        std::error_code isMissing;
        if (path == ownFolder_)
            while (path.has_relative_path() && !std::filesystem::exists(path, isMissing)) path = path.parent_path();
        if (::eaccess(path.c_str(), W_OK | X_OK) != 0) throw EFileError("create", folder.GetKeyFile(name_), errno);
    }

    void Write(const TQsFileStorage& folder, const TQsKey& key) const {
        if (const auto known = FindEntry(folder); known && known->Key.EqualsPublic(key)) return;
        if (folder.GetPath() == ownFolder_) MakePrivateFolder(ownFolder_);
        const std::string file = folder.GetKeyFile(name_);
        if (WriteFile(file, AsBytes(ExportSSHPublicKey(key)), !isNew_)) return;
        const auto known = FindEntry(folder);  // somebody was faster
        if (!known) throw EFileError("create", file, EEXIST);
        Compare(*known, key);
    }

    const std::string name_;
    const bool isFolderNamed_;
    std::vector<TQsFileStorage> folders_;
    std::vector<TQsFileStorage> shared_;  // others can write there, too: only our own files count
    std::string ownFolder_;               // made when it is needed
    TQsKey met_;
    bool isNew_ = false;  // nobody has met it yet
};

// Another program may put the file there a moment later, or have just made it.
TQsKey AwaitKey(const std::string& fileName, std::string_view password, const std::stop_token& stop) {
    constexpr int attempts = 10, pause = 500;
    std::error_code error;
    const auto isThere = [&] { return std::filesystem::exists(fileName, error) && !std::filesystem::is_empty(fileName, error); };
    for (int attempt = 1; attempt < attempts && !isThere(); ++attempt) Event().Wait(pause, stop);
    return ImportKeyFromFile(fileName, password);
}

TSshConnectionParameters MakeParameters(const TSSHOptions& options, const std::shared_ptr<KnownGateways>& gateways,
                                        const std::stop_token& stop) {
    TSshConnectionParameters parameters;
    parameters.User = Trim(options.Username);
    if (parameters.User.empty()) throw EQsError(TQsErrorCode::seEmptyUsername);
    const auto password = AsBytes(Trim(options.Password));
    parameters.Password.assign(password.begin(), password.end());

    parameters.WindowSize = 4 * 1048576;  // rows keep coming while the server learns that there is room for more
    for (auto* ciphers : {&parameters.CiphersClient, &parameters.CiphersServer}) {
        ciphers->push_back(TQsSymmetricAlgorithm::saAES192_cbc);
        ciphers->push_back(TQsSymmetricAlgorithm::saAES256_cbc);
        // Rows come a quarter faster with the one that needs no HMAC beside it.
        std::ranges::stable_partition(*ciphers, [](auto cipher) { return cipher == TQsSymmetricAlgorithm::saAES256_gcm; });
    }
    parameters.HostKeyAlgorithms.push_back(TQsAsymmetricAlgorithm::aaDSA);

    CheckFileName(options.ServerKey, "SSH Server Key");
    CheckFileName(options.ClientKey, "SSH Client Key");
    if (!options.ServerKey.empty()) {
        parameters.HostKey = AwaitKey(options.ServerKey, {}, stop).GetPublic();
        parameters.OnServerKeyValidate = [file = options.ServerKey](const TQsKey&) -> bool { RefuseGateway(file); };
        gateways->Expect(parameters.HostKey);
    } else {
        parameters.HostKey = gateways->Find();
        parameters.OnServerKeyValidate = [gateways](const TQsKey& key) {
            gateways->Check(key);
            return true;
        };
    }
    if (!options.ClientKey.empty()) {
        parameters.Authentication = TQsSSHAuthentication::atPublicKey;
        parameters.PrivateKey = AwaitKey(options.ClientKey, options.ClientKeyPassword, stop);
        if (!parameters.PrivateKey.GetIsPrivate())
            throw EQsError(TQsErrorCode::seKeyNotPrivate, "SSH Client Key must be a private key, and not that of a .pub file");
    }
    return parameters;
}

std::unique_ptr<TVkIOHandle> OpenTunnel(const TransportPlan& plan, const TSshConnectionParameters& parameters,
                                        KnownGateways& gateways, std::stop_token stop) {
    const Deadline deadline = AfterSeconds(plan.Timeout);
    auto connection = std::make_unique<TSsh2Connection>(parameters);
    auto vio = plan.ToGateway().Open(false, stop);
    const std::stop_callback abort(stop, [gateway = vio.get()] { gateway->Close(); });
    connection->Connect(std::move(vio), deadline);
    gateways.Remember();
    auto channel = connection->OpenDirectTcpipChannel(plan.Host, plan.Port, "localhost", 4000);
    try {
        channel->WaitForOpen(deadline);
    } catch (const EQsError& error) {
        throw EQsError(error.ErrorCode, "The SSH server cannot connect to " + plan.Host + ": " + error.what());
    }
    return std::make_unique<Tunnel>(std::move(connection), std::move(channel));
}

}  // namespace

std::unique_ptr<TVkIOHandle> TSSHIOHandler::Connect(const TransportPlan& given, std::stop_token stop) {
    TransportPlan plan = given;
    plan.SSHOptions.Hostname = Trim(plan.SSHOptions.Hostname);
    if (plan.SSHOptions.Port == 0) plan.SSHOptions.Port = 22;

    const auto gateways = std::make_shared<KnownGateways>(plan.SSHOptions);
    TSshConnectionParameters parameters = MakeParameters(plan.SSHOptions, gateways, stop);
    try {
        return OpenTunnel(plan, parameters, *gateways, stop);
    } catch (const EQsError& error) {
        if (error.ErrorCode != TQsErrorCode::seAuthenticationFailed ||
            parameters.Authentication != TQsSSHAuthentication::atPassword)
            throw;
    }
    // Many servers take a password only as the answer to a question.
    parameters.Authentication = TQsSSHAuthentication::atKeyboardInteractive;
    parameters.OnAuthenticationPrompt = [&options = plan.SSHOptions](const auto&, const auto&, const auto&) {
        return std::vector<SecretText>{Trim(options.Password)};
    };
    return OpenTunnel(plan, parameters, *gateways, stop);
}
