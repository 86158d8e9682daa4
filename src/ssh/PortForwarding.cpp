#include "ssh/PortForwarding.h"

#include "crypto/QsError.h"
#include "net/Proxy.h"
#include "ssh/SSHClient.h"

namespace {

constexpr std::size_t bufferSize = 32768;

void CarryToChannel(TVkVioTcp& socket, TSsh2Channel& channel) {
    std::vector<std::byte> buffer(bufferSize);
    while (socket.WaitForData(-1)) {
        const std::size_t count = socket.ReadNoWait(buffer);
        if (count == 0) break;
        if (channel.SendData(std::span(buffer).first(count)) < count) return;
    }
    if (socket.LastErrorCode() != 0) return channel.CloseChannel();
    channel.SendEOF();
}

void CarryToSocket(TSsh2Channel& channel, TVkVioTcp& socket) {
    std::vector<std::byte> buffer(bufferSize);
    while (channel.WaitForData(1, -1)) {
        const std::size_t count = channel.ReadData(buffer);
        if (count == 0) break;
        if (socket.Write(std::span(buffer).first(count)) < count) return channel.CloseChannel();
    }
    socket.Shutdown(SHUT_WR);
}

const char* AnyAddress(TIPVersion version) { return version == TIPVersion::ivIPv6 ? "::" : "0.0.0.0"; }

}  // namespace

// What one side has ended sending stays open the other way: the answer may still be to come.
void CarryBytes(TVkVioTcp& socket, TSsh2Channel& channel, std::stop_token stop) {
    const auto close = [&] {
        channel.CloseChannel();
        socket.Shutdown();
    };
    const std::stop_callback end(stop, close);
    channel.SetTimeout(-1);
    std::atomic<int> ended = 0;
    const auto carry = [&](auto direction, auto& from, auto& to) {
        try {
            direction(from, to);
            if (++ended == 2) channel.CloseChannel();
        } catch (...) {
            close();
            throw;
        }
    };
    const WorkerThread toChannel([&](std::stop_token) { carry(CarryToChannel, socket, channel); });
    carry(CarryToSocket, channel, socket);
    channel.WaitForExit();
    socket.Shutdown();
}

bool TListRWFlows::Start(std::function<void(std::stop_token stop)> carry) {
    const std::lock_guard lock(lock_);
    flows_.remove_if([](const WorkerThread& flow) { return flow.IsFinished(); });
    if (flows_.size() >= maxFlows) return false;
    flows_.emplace_back(std::move(carry));
    return true;
}

void TListRWFlows::Clear() {
    std::list<WorkerThread> flows;
    {
        const std::lock_guard lock(lock_);
        flows.swap(flows_);
    }
    for (WorkerThread& flow : flows) flow.RequestStop();
}

TQsSSHPortForwarding::TQsSSHPortForwarding(TQsSSHClient& client, TQsSSHForwarding settings)
    : settings_(std::move(settings)), timeout_(client.GetTimeout()), connection_(client.Connection()) {
    if (settings_.Kind == TQsSSHForwarding::Direction::Remote) {
        const auto port = connection_->RequestRemoteForwarding(AnyAddress(settings_.IPVersion), settings_.SourcePort,
                                                               settings_.DestHost, settings_.DestPort, timeout_);
        if (!port) throw EQsError(TQsErrorCode::seCannotListenPF);
        port_ = *port;
        return;
    }
    const std::string host = settings_.GatewayPorts ? AnyAddress(settings_.IPVersion) : "localhost";
    const auto tell = [this](auto&, const std::exception& error) {
        if (settings_.OnError) settings_.OnError(error);
    };
    server_ = std::make_unique<TQsTCPServerThread>(
        TQsTCPServerEvents{.OnAccept = [this](auto&, auto socket) { Accept(std::move(socket)); }, .OnError = tell}, host,
        settings_.SourcePort, settings_.IPVersion);
    port_ = server_->Listener().GetLocalPort();
    ended_.emplace(connection_->Ended(), [this] { server_->Terminate(); });
    server_->StartAccepting();
}

TQsSSHPortForwarding::~TQsSSHPortForwarding() {
    if (!server_) connection_->CancelRemoteForwarding(AnyAddress(settings_.IPVersion), port_);
}

void TQsSSHPortForwarding::Accept(std::shared_ptr<TVkVioTcp> socket) {
    const std::string peer = socket->GetRemoteAddress();
    if (settings_.OnSocketConnect) settings_.OnSocketConnect(peer);
    if (settings_.OnSocketDisconnect) socket->SetOnClose([this, peer](TVkVio&) { settings_.OnSocketDisconnect(peer); });
    flows_.Start([this, socket](std::stop_token stop) { Carry(*socket, stop); });
}

void TQsSSHPortForwarding::Carry(TVkVioTcp& socket, std::stop_token stop) {
    try {
        const std::stop_callback abort(stop, [&] { socket.Shutdown(); });
        socket.SetTimeout(timeout_ / 1000);
        SocksRequest target{TVkSocksVersion::svNoSocks, settings_.DestHost, settings_.DestPort};
        const bool isDynamic = settings_.Kind == TQsSSHForwarding::Direction::Dynamic;
        if (isDynamic) target = ReadSocksRequest(socket);
        const auto channel = connection_->OpenDirectTcpipChannel(target.Host, target.Port, "localhost", 4000);
        channel->WaitForOpen(Deadline(timeout_), stop);
        if (isDynamic) WriteSocksReply(socket, target);
        CarryBytes(socket, *channel, stop);
    } catch (const std::exception& error) {
        if (settings_.OnError && !stop.stop_requested()) settings_.OnError(error);
    }
}
