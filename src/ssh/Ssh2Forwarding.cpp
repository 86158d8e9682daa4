#include "crypto/QsError.h"
#include "crypto/SshData.h"
#include "ssh/Ssh2Connection.h"
#include "ssh/SshMessages.h"

// Opening channels in both directions, and the ports that the server listens on for us.

using enum TQsErrorCode;

namespace {

enum OpenFailure : std::uint32_t { Prohibited = 1, ConnectFailed = 2, UnknownType = 3 };

TSSHDataStream AddressAndPort(const std::string& address, int port) {
    TSSHDataStream fields;
    fields.WriteString(address).WriteUInt32(static_cast<std::uint32_t>(port));
    return fields;
}

}  // namespace

template <class... Accepted> std::shared_ptr<TSsh2Channel> TSsh2Connection::AddChannel(const Accepted&... accepted) {
    const std::lock_guard lock(channelLock_);
    if (IsClosed()) throw EQsError(seConnectionClosed);  // later, CloseAll finds the channel
    auto channel = std::make_shared<TSsh2Channel>(transport_, accepted..., ++lastChannelId_, parameters_.WindowSize);
    channels_[lastChannelId_] = channel;
    return channel;
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::OpenChannel(std::string_view name, std::span<const std::byte> fields) {
    auto channel = AddChannel();
    TSSHDataStream message(SSH_MSG_CHANNEL_OPEN);
    message.WriteString(name).WriteUInt32(channel->GetLocalId());
    message.WriteUInt32(parameters_.WindowSize).WriteUInt32(parameters_.MaxPacketSize).WriteBytes(fields);
    transport_->Send(message.Data());
    return channel;
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::OpenDirectTcpipChannel(const std::string& host, int port,
                                                                      const std::string& originatorHost, int originatorPort) {
    if (host.empty()) throw EQsError(seWrongHostname);
    TSSHDataStream fields = AddressAndPort(host, port);
    fields.WriteBytes(AddressAndPort(originatorHost, originatorPort).Data());
    return OpenChannel("direct-tcpip", fields.Data());
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::OpenSession() { return OpenChannel("session"); }

std::shared_ptr<TSsh2Channel> TSsh2Connection::AcceptForwardedChannel(const TChannelRequest& request) {
    auto channel = AddChannel(request);
    TSSHDataStream message(SSH_MSG_CHANNEL_OPEN_CONFIRMATION);
    message.WriteUInt32(request.RemoteChannel).WriteUInt32(channel->GetLocalId());
    transport_->Send(message.WriteUInt32(parameters_.WindowSize).WriteUInt32(parameters_.MaxPacketSize).Data());
    return channel;
}

void TSsh2Connection::RefuseForwardedChannel(const TChannelRequest& request, std::uint32_t reason) {
    TSSHDataStream message(SSH_MSG_CHANNEL_OPEN_FAILURE);
    transport_->Send(message.WriteUInt32(request.RemoteChannel).WriteUInt32(reason).WriteString("").WriteString("").Data());
}

void TSsh2Connection::ProcessChannelOpen(TSSHDataReader reader) {
    const auto type = reader.ReadText();
    TChannelRequest request;
    request.RemoteChannel = reader.ReadUInt32();
    request.WindowSize = reader.ReadUInt32();
    request.MaxPacketSize = reader.ReadUInt32();
    if (type != "forwarded-tcpip")
        return RefuseForwardedChannel(request, type == "direct-tcpip" || type == "session" ? Prohibited : UnknownType);

    reader.ReadString();  // the address that the server listens on
    const std::uint32_t port = reader.ReadUInt32();
    {
        const std::lock_guard lock(channelLock_);
        for (const Forwarding& forwarding : forwardings_) {
            if (static_cast<std::uint32_t>(forwarding.Port) != port) continue;
            request.Host = forwarding.LocalHost;
            request.Port = forwarding.LocalPort;
            request.OnError = forwarding.OnError;
            break;  // the first one has the port
        }
    }
    if (request.Host.empty() || request.MaxPacketSize == 0 || !parameters_.OnAcceptForwardedConnection)
        return RefuseForwardedChannel(request, Prohibited);
    try {
        parameters_.OnAcceptForwardedConnection(request);
    } catch (const SocketException&) {
        RefuseForwardedChannel(request, ConnectFailed);
    } catch (const std::exception&) {
        RefuseForwardedChannel(request, Prohibited);
    }
}

// Global requests.

void TSsh2Connection::SendGlobalRequest(std::shared_ptr<GlobalRequest> request, std::string_view name,
                                        std::span<const std::byte> fields) {
    TSSHDataStream message(SSH_MSG_GLOBAL_REQUEST);
    message.WriteString(name).WriteBoolean(true).WriteBytes(fields);
    const std::lock_guard lock(requestLock_);
    if (IsClosed()) return EndWait(*request);  // later, CloseAll finds it
    globalRequests_.push_back(std::move(request));
    transport_->Send(message.Data());
}

std::optional<int> TSsh2Connection::RequestRemoteForwarding(const std::string& address, int port, const std::string& localHost,
                                                            int localPort, int milliseconds,
                                                            std::function<void(const std::exception&)> onError) {
    if (address.empty() || localHost.empty()) throw EQsError(seWrongHostname);
    if (IsClosed()) throw EQsError(seConnectionClosed);
    const auto request = std::make_shared<GlobalRequest>();
    request->Wanted = Forwarding{address, port, localHost, localPort, std::move(onError)};
    SendGlobalRequest(request, "tcpip-forward", AddressAndPort(address, port).Data());
    {
        std::unique_lock lock(transport_->Receiver.Lock);
        transport_->Receiver.WaitFor(lock, Deadline(milliseconds), [&] { return request->IsAnswered; });
    }
    const std::lock_guard lock(requestLock_);
    request->IsAbandoned = !request->Succeeded;
    return request->Succeeded ? std::optional(request->Wanted->Port) : std::nullopt;
}

void TSsh2Connection::CancelRemoteForwarding(const std::string& address, int port) {
    if (address.empty()) throw EQsError(seWrongHostname);
    {
        const std::lock_guard lock(channelLock_);
        std::erase_if(forwardings_, [&](const auto& known) { return known.Address == address && known.Port == port; });
    }
    if (!IsClosed())
        SendGlobalRequest(std::make_shared<GlobalRequest>(), "cancel-tcpip-forward", AddressAndPort(address, port).Data());
}

void TSsh2Connection::ProcessGlobalReply(bool succeeded, TSSHDataReader reader) {
    std::unique_lock lock(requestLock_);
    keepAliveMisses_ = 0;
    if (globalRequests_.empty()) return;
    const auto request = std::move(globalRequests_.front());
    globalRequests_.pop_front();
    if (succeeded && request->Wanted) {
        Forwarding& forwarding = *request->Wanted;
        if (forwarding.Port == 0) forwarding.Port = static_cast<int>(reader.ReadUInt32());
        if (request->IsAbandoned) {  // the server has begun to listen when nobody waited for it any more
            lock.unlock();
            return CancelRemoteForwarding(forwarding.Address, forwarding.Port);
        }
        // Known before anybody can connect to it.
        const std::lock_guard channelLock(channelLock_);
        forwardings_.push_back(forwarding);
    }
    request->Succeeded = succeeded;
    EndWait(*request);
}

void TSsh2Connection::EndWait(GlobalRequest& request) {
    const std::lock_guard lock(transport_->Receiver.Lock);
    request.IsAnswered = true;
    transport_->Receiver.Notify();
}

// Servers ask for nothing that a client could do.
void TSsh2Connection::ProcessGlobalRequest(TSSHDataReader reader) {
    reader.ReadString();
    constexpr std::byte failure[]{std::byte{SSH_MSG_REQUEST_FAILURE}};
    if (reader.ReadBoolean()) transport_->Send(failure);
}
