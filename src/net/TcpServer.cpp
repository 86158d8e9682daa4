#include "net/TcpServer.h"

#include <utility>

#include "crypto/QsError.h"

TQsTCPServerThread::TQsTCPServerThread(TQsTCPServerEvents events, const std::string& host, int port, TIPVersion version,
                                       int timeout, bool keepAlive, int backlog, int maxConnections)
    : events_(std::move(events)), maxConnections_(maxConnections), listener_(host, port, version) {
    listener_.SetBindAddress(host, port);
    listener_.SetReceiveTimeout(timeout);
    events_.OnBeforeBind(*this);
    listener_.Bind();
    listener_.SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, keepAlive ? 1 : 0);
    listener_.Listen(backlog);
    thread_.emplace([this](std::stop_token stop) { Execute(stop); });
}

TQsTCPServerThread::~TQsTCPServerThread() {
    Terminate();
    thread_.reset();
}

void TQsTCPServerThread::Terminate() {
    thread_->RequestStop();
    listener_.Shutdown();  // a closed socket alone does not end the wait on it
}

void TQsTCPServerThread::Execute(const std::stop_token& stop) {
    if (!started_.Wait(-1, stop)) return;
    try {
        events_.OnStart(*this);
        while (!stop.stop_requested() && !CheckStop()) AcceptNext(stop);
        listener_.Close();
    } catch (const std::exception&) {  // the server ends, and OnEnd tells
    }
    events_.OnEnd(*this);
}

bool TQsTCPServerThread::CheckStop() {
    if (maxConnections_ > 0 && acceptedCount_ >= maxConnections_) return true;
    bool stop = false;
    events_.OnCheckStop(*this, stop);
    return stop;
}

void TQsTCPServerThread::AcceptNext(const std::stop_token& stop) {
    bool isAccepted = false;
    try {
        auto accepted = listener_.Accept();
        isAccepted = true;
        ++acceptedCount_;
        events_.OnAccept(*this, std::move(accepted));
    } catch (const std::exception& error) {
        if (stop.stop_requested()) return;
        events_.OnError(*this, error);
        if (!isAccepted) Event().Wait(100, stop);  // such as when there are no more files to open: the next try would fail, too
    }
}

TQsTCPConnection::TQsTCPConnection(std::string host, int port, TIPVersion version)
    : TQsTCPConnection(std::make_shared<TVkVioTcp>(std::move(host), port, version)) {}

TQsTCPConnection::TQsTCPConnection(std::shared_ptr<TVkVioTcp> vio) : vio_(std::move(vio)) {
    if (!vio_) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    auto previous = vio_->SetOnClose(nullptr);
    vio_->SetOnClose([this, calls = calls_, previous = std::move(previous)](TVkVio& closed) {
        try {
            calls.Run([this] { OnClose(*this); });
        } catch (...) {  // the other one learns of it, too
        }
        if (previous) previous(closed);
    });
}

TQsTCPConnection::~TQsTCPConnection() {
    if (vio_.use_count() == 1) vio_->Close();
    calls_.End();
}
