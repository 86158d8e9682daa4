#include "ssh/PortForwarding.h"

#include <netinet/tcp.h>

#include <algorithm>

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
        if (socket.Write(std::span(buffer).first(count)) < count)
            throw SocketException(socket.LastError(), socket.LastErrorCode());
    }
    socket.Shutdown(SHUT_WR);
}

// A client that has said everything may wait for the answer, or be gone. Only its system tells, when it is asked.
void WaitUntilGone(const TVkVioTcp& client) {
    constexpr int firstQuestion = 30, nextQuestion = 10;  // seconds
    const auto socket = client.GetSocket();
    if (!socket) return;
    socket->SetOption(SOL_SOCKET, SO_KEEPALIVE, 1);
    socket->SetOption(IPPROTO_TCP, TCP_KEEPIDLE, firstQuestion);
    socket->SetOption(IPPROTO_TCP, TCP_KEEPINTVL, nextQuestion);
    socket->Wait(0, Deadline(-1));
}

const char* AnyAddress(TIPVersion version) { return version == TIPVersion::ivIPv6 ? "::" : "0.0.0.0"; }

}  // namespace

// What one side has ended sending stays open the other way: the answer may still be to come.
void CarryBytes(TVkVioTcp& socket, TSsh2Channel& channel, std::stop_token stop, std::atomic<bool>& isLeaving) {
    const auto close = [&] {
        channel.CloseChannel();
        socket.Shutdown();
    };
    const std::stop_callback end(stop, close);
    channel.SetTimeout(-1);
    std::mutex failureLock;
    std::exception_ptr failure;  // the first one: others follow from it
    std::atomic<int> ended = 0;
    const auto carry = [&](auto direction, auto& from, auto& to) {
        try {
            direction(from, to);
            isLeaving = true;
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

bool TListRWFlows::Start(Carry carry) {
    const std::lock_guard lock(lock_);
    flows_.remove_if([](const Flow& flow) { return flow.Thread.IsFinished(); });
    if (std::ranges::count_if(flows_, [](const Flow& flow) { return !*flow.IsLeaving; }) >= maxFlows) return false;
    flows_.emplace_back(std::move(carry));
    return true;
}

void TListRWFlows::Clear() {
    std::list<Flow> flows;
    {
        const std::lock_guard lock(lock_);
        flows.swap(flows_);
    }
    for (Flow& flow : flows) flow.Thread.RequestStop();
}

TQsSSHPortForwarding::TQsSSHPortForwarding(TQsSSHClient& client, TQsSSHForwarding settings)
    : settings_(std::move(settings)), timeout_(client.GetTimeout()), connection_(client.Connection()) {
    if (settings_.Kind == TQsSSHForwarding::Direction::Remote) {
        const auto port = connection_->RequestRemoteForwarding(AnyAddress(settings_.IPVersion), settings_.SourcePort,
                                                               settings_.DestHost, settings_.DestPort, timeout_, ErrorTeller());
        if (!port) throw EQsError(TQsErrorCode::seCannotListenPF);
        port_ = *port;
        ended_.emplace(connection_->Ended(), [this] { TellEnd(); });
        return;
    }
    const std::string host = settings_.GatewayPorts ? AnyAddress(settings_.IPVersion) : "localhost";
    server_ = std::make_unique<TQsTCPServerThread>(
        TQsTCPServerEvents{.OnEnd =
                               [this](auto&) {
                                   flows_.Clear();
                                   TellEnd();
                               },
                           .OnAccept = [this](auto&, auto socket) { Accept(std::move(socket)); },
                           .OnError = [this](auto&, const auto& error) { Notify(settings_.OnError, error); }},
        host, settings_.SourcePort, settings_.IPVersion);
    port_ = server_->Listener().GetLocalPort();
    ended_.emplace(connection_->Ended(), [this] { server_->Terminate(); });
    server_->StartAccepting();
}

TQsSSHPortForwarding::~TQsSSHPortForwarding() {
    ended_.reset();
    if (!server_) connection_->CancelRemoteForwarding(AnyAddress(settings_.IPVersion), port_);
    server_.reset();
    TellEnd();
    life_->IsOver = true;
    life_->Telling.WaitForFree();
}

bool TQsSSHPortForwarding::GetConnected() const { return !hasToldEnd_ && !connection_->IsClosed(); }

void TQsSSHPortForwarding::TellEnd() {
    if (!hasToldEnd_.exchange(true)) Notify(settings_.OnDisconnect);
}

std::function<void(const std::exception&)> TQsSSHPortForwarding::ErrorTeller() const {
    return [life = life_, tell = settings_.OnError](const std::exception& error) {
        life->Telling.Enter();
        if (!life->IsOver) Notify(tell, error);
        life->Telling.Leave();
    };
}

void TQsSSHPortForwarding::Accept(std::shared_ptr<TVkVioTcp> socket) {
    const std::string peer = socket->GetRemoteAddress();
    if (settings_.OnSocketConnect) settings_.OnSocketConnect(peer);
    if (settings_.OnSocketDisconnect) socket->SetOnClose([this, peer](TVkVio&) { settings_.OnSocketDisconnect(peer); });
    flows_.Start([this, socket](std::stop_token stop, std::atomic<bool>& isLeaving) { Carry(*socket, stop, isLeaving); });
}

void TQsSSHPortForwarding::Carry(TVkVioTcp& socket, std::stop_token stop, std::atomic<bool>& isLeaving) {
    try {
        const std::stop_callback abort(stop, [&] { socket.Shutdown(); });
        socket.SetTimeout(timeout_ / 1000);
        SocksRequest target{TVkSocksVersion::svNoSocks, settings_.DestHost, settings_.DestPort};
        const bool isDynamic = settings_.Kind == TQsSSHForwarding::Direction::Dynamic;
        if (isDynamic) target = ReadSocksRequest(socket);
        const auto channel = connection_->OpenDirectTcpipChannel(target.Host, target.Port, "localhost", 4000);
        channel->WaitForOpen(Deadline(timeout_), stop);
        if (isDynamic) WriteSocksReply(socket, target);
        CarryBytes(socket, *channel, stop, isLeaving);
    } catch (const std::exception& error) {
        if (!stop.stop_requested()) Notify(settings_.OnError, error);
    }
}
