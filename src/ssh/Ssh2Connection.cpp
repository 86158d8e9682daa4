#include "ssh/Ssh2Connection.h"

#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "runtime/TimeLimit.h"
#include "ssh/SshAuthentication.h"
#include "ssh/SshMessages.h"

using enum TQsErrorCode;

TSsh2Connection::TSsh2Connection(TSshConnectionParameters parameters) : parameters_(std::move(parameters)) {}

TSsh2Connection::~TSsh2Connection() { End(); }

bool TSsh2Connection::IsClosed() const { return closed_ || transport_->IsClosed(); }

TQsSSHConnectionInfo TSsh2Connection::Info() const {
    const std::lock_guard lock(infoLock_);
    return info_;
}

void TSsh2Connection::Connect(std::unique_ptr<TVkVio> vio, const Deadline& deadline) {
    transport_ = std::make_shared<SshTransport>(std::move(vio), parameters_.MsgIgnoreRate);
    transport_->SetDeadline(deadline);
    info_.ServerVersion = transport_->ExchangeIdentification(parameters_.ClientVersion);
    RunKeyExchange();
    AuthenticateUser(parameters_, *transport_, sessionId_);
    // Nothing secret stays longer than it is needed.
    parameters_.Password = SecretBytes();
    parameters_.PrivateKey = TQsKey();
    parameters_.OnAuthenticationPrompt = nullptr;

    PlanNewKeys();
    closed_ = false;
    DispatchReceived();  // what has come together with the last answer
    transport_->Receiver.Start([this](const Deadline& end) { return ReceiveMessages(end); });
    const int interval = parameters_.ServerAliveInterval;
    if (interval > 0) keepAlive_ = std::make_unique<TQsIntervalProcessor>(interval * 1000, [this] { CheckServerAlive(); });
}

void TSsh2Connection::RunKeyExchange() {
    TKeyExchanger exchanger(parameters_, info_, *transport_);
    exchanger.Start();
    while (!exchanger.ProcessMessage(transport_->Receive())) {
    }
    info_ = exchanger.Info();
    sessionId_ = exchanger.SessionId();
    parameters_.HostKey = exchanger.ServerKey();  // trusted from now on
}

void TSsh2Connection::Disconnect(const std::string& message) {
    if (!IsClosed()) {
        isLeaving_ = true;
        constexpr std::uint32_t byApplication = 11;
        TSSHDataStream lastWords(SSH_MSG_DISCONNECT);
        transport_->SendAtOnce(lastWords.WriteUInt32(byApplication).WriteString(message).WriteString("").Data());
        const Farewell farewell;
        std::unique_lock lock(transport_->Receiver.Lock);
        transport_->Receiver.WaitFor(lock, Deadline(-1), [this, end = transport_->BytesSent()] {
            return transport_->IsWritten(end) || transport_->IsClosed();
        });
    }
    End();
}

void TSsh2Connection::End() {
    if (transport_) transport_->SetRekeyLimit(UINT64_MAX, nullptr);
    keepAlive_.reset();
    CloseAll({});
    if (transport_) transport_->Receiver.Stop();
}

// Ends everything that waits for the server. The reason is empty when nobody needs to hear of it.
void TSsh2Connection::CloseAll(const std::string& reason) {
    const bool wasOpen = !closed_.exchange(true);
    if (transport_) transport_->Close();
    end_.request_stop();
    std::map<std::uint32_t, std::weak_ptr<TSsh2Channel>> channels;
    {
        const std::lock_guard lock(channelLock_);
        channels.swap(channels_);
    }
    for (const auto& [id, known] : channels)
        if (const auto channel = known.lock()) channel->ConnectionLost(reason);
    {
        const std::lock_guard lock(requestLock_);
        for (const auto& request : std::exchange(globalRequests_, {})) EndWait(*request);
    }
    if (wasOpen) Notify(parameters_.OnDisconnected);
}

// Receiving.

bool TSsh2Connection::ReceiveMessages(const Deadline& deadline) {
    const auto self = weak_from_this().lock();  // a handler may let go of this object
    try {
        if (transport_->ReadMore(deadline)) DispatchReceived();
        return true;
    } catch (const std::exception& error) {
        const bool isNews = !IsClosed() && !isLeaving_;
        transport_->Close();  // so that the handler finds no open connection
        if (isNews) Notify(parameters_.OnError, error);
        CloseAll(isLeaving_ ? "" : error.what());
        return false;
    }
}

void TSsh2Connection::DispatchReceived() {
    while (!closed_) {
        const auto message = transport_->NextMessage();
        if (!message) break;
        ProcessMessage(*message);
        if (transport_->IsStuck()) throw EQsError(seTimeoutSession);
    }
}

void TSsh2Connection::PlanNewKeys() {
    if (parameters_.RekeyLimit > 0) {
        transport_->SetRekeyLimit(transport_->BytesSent() + parameters_.RekeyLimit, [this] { RenewKeys(); });
    }
}

void TSsh2Connection::RenewKeys() {
    const std::lock_guard lock(exchangeLock_);
    if (exchanger_) return;
    exchanger_ = std::make_unique<TKeyExchanger>(parameters_, Info(), *transport_, sessionId_);
    exchanger_->Start();
}

void TSsh2Connection::ProcessMessage(std::span<const std::byte> message) {
    TSSHDataReader reader(message);
    const std::uint8_t number = reader.ReadByte();
    if (number >= SSH_MSG_KEXINIT && number <= SSH_MSG_KEX_LAST) return ProcessKeyExchange(message);
    if (number > SSH_MSG_CHANNEL_OPEN && number <= SSH_MSG_CHANNEL_FAILURE) return ProcessChannelMessage(number, reader);
    switch (number) {
        case SSH_MSG_DISCONNECT:
            RaiseDisconnected(reader);
        case SSH_MSG_GLOBAL_REQUEST:
            return ProcessGlobalRequest(reader);
        case SSH_MSG_REQUEST_SUCCESS:
        case SSH_MSG_REQUEST_FAILURE:
            return ProcessGlobalReply(number == SSH_MSG_REQUEST_SUCCESS, reader);
        case SSH_MSG_CHANNEL_OPEN:
            return ProcessChannelOpen(reader);
        default:  // IGNORE, DEBUG and what is unknown
            return;
    }
}

void TSsh2Connection::ProcessKeyExchange(std::span<const std::byte> message) {
    {
        const std::lock_guard exchanging(exchangeLock_);
        if (!exchanger_) exchanger_ = std::make_unique<TKeyExchanger>(parameters_, info_, *transport_, sessionId_);
        if (!exchanger_->ProcessMessage(message)) return;
        const std::lock_guard lock(infoLock_);
        info_ = exchanger_->Info();
        exchanger_.reset();
    }
    PlanNewKeys();
    const std::lock_guard lock(transport_->Receiver.Lock);
    transport_->Receiver.Notify();  // data may be sent again
}

void TSsh2Connection::ProcessChannelMessage(std::uint8_t number, TSSHDataReader reader) {
    const std::uint32_t id = reader.ReadUInt32();
    std::shared_ptr<TSsh2Channel> channel;
    {
        const std::lock_guard lock(channelLock_);
        const auto found = channels_.find(id);
        if (found == channels_.end()) return;
        channel = found->second.lock();
        if (number == SSH_MSG_CHANNEL_CLOSE || number == SSH_MSG_CHANNEL_OPEN_FAILURE) channels_.erase(found);
    }
    if (channel) {
        channel->HandleMessage(number, reader);
    } else if (number == SSH_MSG_CHANNEL_OPEN_CONFIRMATION) {  // nobody waits for it any more
        transport_->Send(TSSHDataStream(SSH_MSG_CHANNEL_CLOSE).WriteUInt32(reader.ReadUInt32()).Data());
    }
}

void TSsh2Connection::CheckServerAlive() {
    const auto self = weak_from_this().lock();
    if (IsClosed()) return;
    int misses;
    {
        const std::lock_guard lock(requestLock_);
        misses = ++keepAliveMisses_;
    }
    if (misses > parameters_.ServerAliveCountMax) {
        CloseAll(QsErrorMessage(seTimeoutSession));
    } else {
        SendGlobalRequest(std::make_shared<GlobalRequest>(), "keepalive@com");
    }
}
