#include "tunnel/SSHIOHandler.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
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

// The keys of the gateways that have let somebody in: in the folder that was named, or else in the current one and, where nobody
// can write there, in one of the user. Other threads and processes may be meeting the same gateway.
class KnownGateways {
public:
    explicit KnownGateways(const TSSHOptions& options)
        : name_((options.Hostname.empty() ? "localhost" : options.Hostname) + "026434889C6F") {
        if (!options.Path.empty()) {
            folders_.emplace_back(options.Path);
            return;
        }
        std::error_code isGone;
        if (::access(".", X_OK) == 0) folders_.emplace_back(std::filesystem::current_path(isGone).string());
        if (const char* home = std::getenv("HOME"); home && *home) {
            ownFolder_ = std::string(home) + "/.config/postgresql/ssh";
            folders_.emplace_back(ownFolder_);
        }
    }

    std::optional<TQsKey> Find() const {
        for (const auto& folder : folders_)
            if (auto key = folder.FindKey(name_)) return key;
        return std::nullopt;
    }

    // One that nobody has met yet may go on when it can be remembered.
    void Check(const TQsKey& key) {
        for (const auto& folder : folders_) {
            const auto known = folder.FindKey(name_);
            if (known && known->EqualsPublic(key)) return;
            if (known) RefuseGateway(folder.GetKeyFile(name_));
        }
        Meet(key);
    }

    // The user knows the key, which takes the place of another one as soon as the gateway has proven that it has it.
    void Expect(const TQsKey& key) {
        replaces_ = true;
        try {
            if (const auto known = Find(); !known || !known->EqualsPublic(key)) Meet(key);
        } catch (const EQsError&) {
            // Then he has to name it again.
        }
    }

    // It has let the user in. What a gateway says before that is forgotten.
    void Remember() {
        if (met_ && !met_->Keep(replaces_)) Check(metKey_);  // somebody else was faster
        met_.reset();
    }

private:
    void Meet(const TQsKey& key) {
        std::string reason = "There is no folder to write to";
        for (const auto& folder : folders_) {
            std::error_code isMissing;
            if (folder.GetPath() == ownFolder_) std::filesystem::create_directories(ownFolder_, isMissing);
            try {
                met_ = std::make_unique<NewFile>(folder.GetKeyFile(name_), AsBytes(ExportSSHPublicKey(key)));
                metKey_ = key;
                return;
            } catch (const EFileError& error) {
                reason = error.what();
            }
        }
        throw EQsError(TQsErrorCode::seStreamReadError,
                       reason +
                           ". So the SSH server would not be known again: set SSH Server Key to a file with its key, or SSH "
                           "Storage Path to a folder that can be written");
    }

    const std::string name_;
    std::vector<TQsFileStorage> folders_;
    std::string ownFolder_;  // made when it is needed
    std::unique_ptr<NewFile> met_;
    TQsKey metKey_;
    bool replaces_ = false;
};

// Another program may put the file there a moment later, or be just writing it.
TQsKey AwaitKey(const std::string& fileName, std::string_view password, const std::stop_token& stop) {
    constexpr int attempts = 10, pause = 500;
    for (int attempt = 1;; ++attempt) {
        const auto givesUp = [&] { return attempt == attempts || Deadline(-1).Left() == 0 || stop.stop_requested(); };
        try {
            return ImportKeyFromFile(fileName, password);
        } catch (const EFileError&) {
            if (givesUp()) throw;
        } catch (const EQsError& error) {
            if (error.ErrorCode != TQsErrorCode::seWrongDataFormat) throw;
            if (givesUp()) throw EQsError(error.ErrorCode, "There is no key in the file \"" + ShowSetting(fileName) + '"');
        }
        Event().Wait(pause, stop);
    }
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
        parameters.HostKey = gateways->Find().value_or(TQsKey());
        parameters.OnServerKeyValidate = [gateways](const TQsKey& key) {
            gateways->Check(key);
            return true;
        };
    }
    if (!options.ClientKey.empty()) {
        parameters.Authentication = TQsSSHAuthentication::atPublicKey;
        parameters.PrivateKey = AwaitKey(options.ClientKey, options.ClientKeyPassword, stop);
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
    channel->WaitForOpen(deadline, stop);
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
