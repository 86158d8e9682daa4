#include "ssh/PortForwarding.h"

#include <fmt/printf.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <cerrno>

#include "crypto/QsError.h"
#include "net/Proxy.h"
#include "runtime/TimeLimit.h"
#include "ssh/SSHClient.h"

namespace {

constexpr std::size_t bufferSize = 32768;

void CarryToChannel(TVkVioTcp& socket, TSsh2Channel& channel) {
    std::vector<std::byte> buffer(bufferSize);
    while (socket.WaitForData(-1)) {
        const std::size_t count = socket.ReadNoWait(buffer);
        if (count == 0) break;
        if (channel.SendData(std::span(buffer).first(count)) < count) throw EQsError(TQsErrorCode::seCannotSendData);
    }
    if (socket.LastErrorCode() != 0) throw SocketException(socket.LastError(), socket.LastErrorCode());
    channel.SendEOF();
}

void CarryToSocket(TSsh2Channel& channel, TVkVioTcp& socket) {
    std::vector<std::byte> buffer(bufferSize);
    while (channel.WaitForData(1, -1)) {
        const std::size_t count = channel.ReadData(buffer);
        if (count == 0) break;
        for (auto rest = std::span(std::as_const(buffer)).first(count); !rest.empty();) {
            const std::size_t written = socket.WriteBesideReader(rest, true);
            if (written == 0) throw SocketException(socket.LastError(), socket.LastErrorCode());
            rest = rest.subspan(written);
        }
    }
    socket.Shutdown(SHUT_WR);
}

// A client that has said everything may wait for the answer, or be gone. TCP does not tell which. The system of the client does
// when it is asked: ours at once, another one after a minute.
void WaitUntilGone(const TVkVioTcp& client) {
    constexpr int firstQuestion = 30, nextQuestion = 10;  // seconds
    constexpr int firstPause = 20, longestPause = 5000;   // milliseconds
    const auto socket = client.GetSocket();
    if (!socket) return;
    socket->SetOption(SOL_SOCKET, SO_KEEPALIVE, 1);
    socket->SetOption(IPPROTO_TCP, TCP_KEEPIDLE, firstQuestion);
    socket->SetOption(IPPROTO_TCP, TCP_KEEPINTVL, nextQuestion);
    for (int pause = firstPause; !socket->Wait(0, Deadline(pause)) && !socket->IsAbandoned();)
        pause = std::min(2 * pause, longestPause);
}

std::vector<TIPVersion> VersionsOf(TIPVersion version) {
    if (version == TIPVersion::ivIPBoth) return {TIPVersion::ivIPv4, TIPVersion::ivIPv6};
    return {version};
}

const char* AnyAddress(TIPVersion version) { return version == TIPVersion::ivIPv6 ? "::" : "0.0.0.0"; }
const char* LocalAddress(TIPVersion version) { return version == TIPVersion::ivIPv6 ? "::1" : "127.0.0.1"; }

}  // namespace

// What one side has ended sending stays open the other way: the answer may still be to come.
void CarryBytes(TVkVioTcp& socket, TSsh2Channel& channel, std::stop_token stop) {
    const auto close = [&] {
        channel.CloseChannel();
        socket.Shutdown();
    };
    const std::stop_callback end(stop, close);
    channel.SetTimeout(-1);
    channel.ReadsAside();
    std::mutex failureLock;
    std::exception_ptr failure;  // the first one: others follow from it
    std::atomic<int> ended = 0;
    const auto carry = [&](auto direction, auto& from, auto& to) {
        try {
            direction(from, to);
            if (++ended == 2) channel.CloseChannel();
        } catch (const std::exception&) {
            {
                const std::lock_guard lock(failureLock);
                if (!failure) failure = std::current_exception();
            }
            close();
        }
    };
    {
        const WorkerThread toChannel([&](std::stop_token) {
            carry(CarryToChannel, socket, channel);
            WaitUntilGone(socket);
            close();
        });
        carry(CarryToSocket, channel, socket);
        channel.WaitForExit();
        socket.Shutdown();
    }
    if (failure) std::rethrow_exception(failure);
}

// That a client has left is noticed only a little later. One that connects anew must not be turned away until then.
void TListRWFlows::Start(std::function<void(std::stop_token stop)> carry) {
    constexpr int patience = 1000;  // milliseconds
    constexpr std::chrono::milliseconds pause{5};
    const Deadline deadline(patience);
    std::unique_lock lock(lock_);
    const auto hasRoom = [this] {
        flows_->remove_if([](const WorkerThread& flow) { return flow.IsFinished(); });
        return flows_->size() < most_;
    };
    while (!hasRoom()) {
        if (!waits_ || deadline.Left() == 0) return;
        lock.unlock();
        std::this_thread::sleep_for(pause);
        lock.lock();
    }
    flows_->emplace_back(std::move(carry));
}

void TListRWFlows::Clear() {
    if (flows_.IsInherited()) return;  // a thread of the parent process may have held the lock
    std::list<WorkerThread> flows;
    {
        const std::lock_guard lock(lock_);
        flows.swap(*flows_);
    }
    for (WorkerThread& flow : flows) flow.RequestStop();
}

TQsSSHPortForwarding::TQsSSHPortForwarding(TQsSSHClient& client, TQsSSHForwarding settings)
    : settings_(std::move(settings)), timeout_(client.GetTimeout()), connection_(client.Connection()) {
    if (settings_.Kind == TQsSSHForwarding::Direction::Remote) {
        ListenRemotely();
        ended_.emplace(connection_->Ended(), [this] { TellEnd(); });
        return;
    }
    Listen();
    ended_.emplace(connection_->Ended(), [this] {
        for (const auto& server : servers_) server->Terminate();
    });
    for (const auto& server : servers_) server->StartAccepting();
}

// Servers that decide about the addresses by themselves have both versions at the first request, and refuse the second.
void TQsSSHPortForwarding::ListenRemotely() {
    port_ = settings_.SourcePort;
    for (const auto version : VersionsOf(settings_.IPVersion)) {
        const std::string address = AnyAddress(version);
        const auto port =
            connection_->RequestRemoteForwarding(address, port_, settings_.DestHost, settings_.DestPort, timeout_, ErrorTeller());
        if (!port && remoteAddresses_.empty()) throw EQsError(TQsErrorCode::seCannotListenPF);
        if (!port) break;
        port_ = *port;
        remoteAddresses_.push_back(address);
    }
}

// This machine may know one version only. But where another program has the port of one, clients could mistake it for us.
void TQsSSHPortForwarding::Listen() {
    const TQsTCPServerEvents events{.OnEnd =
                                        [this](auto&) {
                                            flows_.Clear();
                                            TellEnd();
                                        },
                                    .OnAccept = [this](auto&, auto socket) { Accept(std::move(socket)); },
                                    .OnError = [this](auto&, const auto& error) { Notify(settings_.OnError, error); }};
    port_ = settings_.SourcePort;
    std::exception_ptr failure;
    for (const auto version : VersionsOf(settings_.IPVersion)) {
        const char* host = settings_.GatewayPorts ? AnyAddress(version) : LocalAddress(version);
        try {
            servers_.push_back(std::make_unique<TQsTCPServerThread>(events, host, port_, version));
            port_ = servers_.back()->Listener().GetLocalPort();
        } catch (const SocketException& error) {
            failure = std::current_exception();
            if (error.ErrorCode != EADDRINUSE) continue;
            if (settings_.SourcePort != 0 || servers_.empty()) throw;
            servers_.clear();
            return Listen();  // at the next port that is free
        }
    }
    if (servers_.empty()) std::rethrow_exception(failure);
}

TQsSSHPortForwarding::~TQsSSHPortForwarding() {
    ended_.reset();
    if (!connection_->IsInherited())
        for (const auto& address : remoteAddresses_) connection_->CancelRemoteForwarding(address, port_);
    flows_.StopWaiting();
    servers_.clear();
    TellEnd();
    calls_.End();
}

void TQsSSHPortForwarding::SetOptions(TQsSSHForwarding settings) {
    const auto events = [](TQsSSHForwarding& from) {
        return std::tie(from.OnSocketConnect, from.OnSocketDisconnect, from.OnError, from.OnDisconnect);
    };
    TQsSSHForwarding allowed = settings_;
    events(allowed) = events(settings);
    if (allowed != settings) throw EQsError(TQsErrorCode::seClientOpened);
    events(settings_) = events(settings);
}

bool TQsSSHPortForwarding::GetConnected() const { return !hasToldEnd_ && !connection_->IsClosed(); }

void TQsSSHPortForwarding::TellEnd() {
    if (!hasToldEnd_.exchange(true)) Notify(settings_.OnDisconnect);
}

std::function<void(const std::exception&)> TQsSSHPortForwarding::ErrorTeller() const {
    return [this, calls = calls_](const std::exception& error) { calls.Run([&] { Notify(settings_.OnError, error); }); };
}

void TQsSSHPortForwarding::Accept(std::shared_ptr<TVkVioTcp> socket) {
    const bool isIPv6 = socket->IPVersion() == TIPVersion::ivIPv6;
    const std::string peer = fmt::sprintf(isIPv6 ? "[%s]:%d" : "%s:%d", socket->GetRemoteAddress(), socket->GetRemotePort());
    settings_.OnSocketConnect(peer);
    socket->SetOnClose([this, peer](TVkVio&) { settings_.OnSocketDisconnect(peer); });
    flows_.Start([this, socket](std::stop_token stop) { Carry(*socket, stop); });
}

void TQsSSHPortForwarding::Carry(TVkVioTcp& socket, std::stop_token stop) {
    try {
        const std::stop_callback abort(stop, [&] { socket.Shutdown(); });
        socket.SetTimeout(timeout_ / 1000);
        SocksRequest target{TVkSocksVersion::svNoSocks, settings_.DestHost, settings_.DestPort};
        const bool isDynamic = settings_.Kind == TQsSSHForwarding::Direction::Dynamic;
        if (isDynamic) {
            const TimeLimit limit{Deadline(timeout_)};  // for all of it, however slowly it comes
            target = ReadSocksRequest(socket);
        }
        const auto channel = connection_->OpenDirectTcpipChannel(target.Host, target.Port, "localhost", 4000);
        const std::stop_callback close(stop, [&] { channel->CloseChannel(); });
        channel->WaitForOpen(Deadline(timeout_));
        if (isDynamic) WriteSocksReply(socket, target);
        CarryBytes(socket, *channel, stop);
    } catch (const std::exception& error) {
        if (!stop.stop_requested()) Notify(settings_.OnError, error);
    }
}
