#include "tunnel/SSHIOHandler.h"

#include <algorithm>
#include <cerrno>

#include "crypto/QsError.h"
#include "net/Socket.h"
#include "pki/File.h"
#include "pki/KeyFile.h"
#include "pki/Storage.h"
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

// Where the keys of the servers that have been met are kept. The current folder will do when nothing was said, and if it cannot
// be written, this process remembers them alone; but only when a key proves who the user is, and no password is given away.
class KnownServers {
public:
    explicit KnownServers(const TSSHOptions& options)
        : files_(options.Path.empty() ? "." : options.Path),
          canForget_(options.Path.empty() && !(options.ServerKey.empty() && options.ClientKey.empty())),
          name_((options.Hostname.empty() ? "localhost" : options.Hostname) + "026434889C6F") {}

    std::optional<TQsKey> Find() const {
        const auto known = files_.FindKey(name_);
        return known || !canForget_ ? known : Memory().FindKey(name_);
    }

    void Add(const TQsKey& key, bool replace) {
        try {
            files_.AddKey(name_, key, replace);
        } catch (const EFileError&) {
            if (!canForget_) throw;
            Memory().AddKey(name_, key, replace);
        }
    }

    // Trusts a server on first use. Other threads and processes may be meeting it at the same time.
    bool IsKnown(const TQsKey& key) {
        if (!Find()) {
            try {
                Add(key, false);
                return true;
            } catch (const EQsError& error) {
                if (error.ErrorCode != TQsErrorCode::seDuplicateObjName) throw;
            }
        }
        const auto known = Find();
        return known && known->EqualsPublic(key);
    }

private:
    static TQsMemoryStorage& Memory() {
        static std::atomic<TQsMemoryStorage*> storage;
        return MakeOnce(storage, [] { return std::make_unique<TQsMemoryStorage>(); });
    }

    TQsFileStorage files_;
    const bool canForget_;
    const std::string name_;
};

// What a file shows that is only just being written.
bool MayBeIncomplete(const std::exception& error) {
    const auto* badContent = dynamic_cast<const EQsError*>(&error);
    return dynamic_cast<const EFileError*>(&error) || (badContent && badContent->ErrorCode == TQsErrorCode::seWrongDataFormat);
}

// Another program may put the file there a moment later.
TQsKey AwaitKey(const std::string& fileName, std::string_view password, const std::stop_token& stop) {
    constexpr int attempts = 10, pause = 500;
    for (int attempt = 1;; ++attempt) {
        try {
            return ImportKeyFromFile(fileName, password);
        } catch (const std::exception& error) {
            const bool isLast = attempt == attempts || Deadline(-1).Left() == 0 || stop.stop_requested();
            if (isLast || !MayBeIncomplete(error)) throw;
        }
        Event().Wait(pause, stop);
    }
}

TSshConnectionParameters MakeParameters(const TSSHOptions& options, const std::stop_token& stop) {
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
    const auto servers = std::make_shared<KnownServers>(options);
    if (!options.ServerKey.empty()) {
        parameters.HostKey = AwaitKey(options.ServerKey, {}, stop).GetPublic();
        if (const auto known = servers->Find(); !known || !known->EqualsPublic(parameters.HostKey))
            servers->Add(parameters.HostKey, true);
    } else {
        parameters.HostKey = servers->Find().value_or(TQsKey());
        parameters.OnServerKeyValidate = [servers](const TQsKey& key) { return servers->IsKnown(key); };
    }
    if (!options.ClientKey.empty()) {
        parameters.Authentication = TQsSSHAuthentication::atPublicKey;
        parameters.PrivateKey = AwaitKey(options.ClientKey, options.ClientKeyPassword, stop);
    }
    return parameters;
}

std::unique_ptr<TVkIOHandle> OpenTunnel(const TransportPlan& plan, const TSshConnectionParameters& parameters,
                                        std::stop_token stop) {
    const Deadline deadline = AfterSeconds(plan.Timeout);
    auto connection = std::make_unique<TSsh2Connection>(parameters);
    auto vio = plan.ToGateway().Open(false, stop);
    const std::stop_callback abort(stop, [gateway = vio.get()] { gateway->Close(); });
    connection->Connect(std::move(vio), deadline);
    auto channel = connection->OpenDirectTcpipChannel(plan.Host, plan.Port, "localhost", 4000);
    channel->WaitForOpen(deadline, stop);
    return std::make_unique<Tunnel>(std::move(connection), std::move(channel));
}

}  // namespace

std::unique_ptr<TVkIOHandle> TSSHIOHandler::Connect(const TransportPlan& given, std::stop_token stop) {
    TransportPlan plan = given;
    plan.SSHOptions.Hostname = Trim(plan.SSHOptions.Hostname);
    if (plan.SSHOptions.Port == 0) plan.SSHOptions.Port = 22;

    TSshConnectionParameters parameters = MakeParameters(plan.SSHOptions, stop);
    try {
        return OpenTunnel(plan, parameters, stop);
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
    return OpenTunnel(plan, parameters, stop);
}
