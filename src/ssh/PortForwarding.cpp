#include "ssh/PortForwarding.h"

#include <cerrno>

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
    listener_ = std::make_unique<TVkVioTcp>(host, settings_.SourcePort, settings_.IPVersion);
    listener_->SetBindAddress(host, settings_.SourcePort);
    listener_->Bind();
    listener_->Listen(SOMAXCONN);
    port_ = listener_->GetLocalPort();
    thread_ = std::make_unique<WorkerThread>([this](std::stop_token stop) { AcceptConnections(stop); });
}

TQsSSHPortForwarding::~TQsSSHPortForwarding() {
    if (thread_) {
        thread_->RequestStop();
        listener_->Shutdown();
        thread_.reset();
    } else {
        connection_->CancelRemoteForwarding(AnyAddress(settings_.IPVersion), port_);
    }
}

void TQsSSHPortForwarding::AcceptConnections(std::stop_token stop) {
    const std::stop_callback close(connection_->Ended(), [this] { listener_->Shutdown(); });
    while (!stop.stop_requested() && !connection_->IsClosed()) {
        try {
            std::shared_ptr<TVkVioTcp> socket = listener_->Accept();
            const std::string peer = socket->GetRemoteAddress();
            if (settings_.OnSocketConnect) settings_.OnSocketConnect(peer);
            const bool started = flows_.Start([this, socket, peer](std::stop_token stopFlow) {
                Carry(*socket, stopFlow);
                if (settings_.OnSocketDisconnect) settings_.OnSocketDisconnect(peer);
            });
            if (!started && settings_.OnSocketDisconnect) settings_.OnSocketDisconnect(peer);
        } catch (const std::exception& error) {
            if (stop.stop_requested() || connection_->IsClosed()) return;
            if (settings_.OnError) settings_.OnError(error);
            Event().Wait(100, stop);  // such as when there are no more files to open: the next try would fail, too
        }
    }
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
