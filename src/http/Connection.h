#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <stop_token>

#include "http/WebHandler.h"
#include "net/AsyncReceiver.h"
#include "net/IdlePool.h"
#include "net/Transport.h"

// One connection of an HTTP client, to a server or to its proxy. After an upgrade it is the byte stream of another protocol:
// one thread reads, one writes, and Close and Shutdown may come from any thread.
class TQsSecureConnection final : public TVkWebHandler {
public:
    // Connects, still in the clear. With `isSecure` it can start TLS. A stop during either raises OperationCanceledException.
    TQsSecureConnection(const TransportPlan& plan, bool isSecure, std::stop_token stop = {});
    ~TQsSecureConnection() override;

    void SetTimeout(int seconds);
    // Raises when bytes have been read ahead that nothing protected.
    void StartTls(std::stop_token stop = {});
    bool GetIsSecure() const { return vio_->GetIsSecure(); }
    std::shared_ptr<const TQsSSLSessionInfo> GetSessionInfo() const { return vio_->GetSessionInfo(); }
    void Renegotiate();  // new keys for the encryption; for the thread that reads
    std::shared_ptr<Socket> GetSocket() const { return vio_->GetSocket(); }
    bool GetSystemProxyUsed() const { return systemProxyUsed_; }  // the way leads through the proxy of the environment

    bool GetConnected() const override { return vio_->GetConnected(); }
    bool WaitForData(int milliseconds) override;  // the end of the stream counts as data
    void Shutdown() { vio_->Shutdown(); }         // wakes a blocked reader
    void Close() { vio_->Close(); }
    void SetOnClose(std::function<void()> handler);  // called once, on the thread that closes

    // From now on a ReceiverOf calls `arrived`, beginning with what was read ahead. Without a function that ends.
    void SetOnAsyncReceive(std::function<bool()> arrived);

    // For the pool.
    bool CheckIsValid();  // open, and the server has not spoken out of turn
    void Disconnect() { Close(); }
    std::chrono::steady_clock::time_point GetConnectTime() const { return connectTime_; }
    std::chrono::steady_clock::time_point LastUse;

private:
    std::size_t InternalWrite(std::span<const std::byte> from) override { return vio_->Write(from); }
    std::size_t InternalReadNoWait(std::span<std::byte> to) override;
    [[noreturn]] void RaiseConnectionClosed() override;

    const std::chrono::steady_clock::time_point connectTime_ = std::chrono::steady_clock::now();
    const bool systemProxyUsed_;
    const std::unique_ptr<TVkVio> vio_;
    std::optional<ReceiverOf<TQsSecureConnection>> receiver_;
};

// What connections must have in common to serve each other's requests.
struct TQsSecureConnectionParameters {
    std::string ConnectionGroupName;
    TransportPlan Plan;  // to the server, or to its HTTP proxy
    bool IsSecure = false;
    std::string TunnelTarget;  // what the HTTP proxy was asked for

    int MinPoolSize = 0;
    int MaxPoolSize = 100;
    int ConnectionLifeTime = 0;  // milliseconds; 0: no limit
    static constexpr bool KeepsMinimum = false;
    static constexpr bool Overflow = false;
    static constexpr bool Validate = false;
    static bool LooksOpen(TQsSecureConnection& connection) { return connection.CheckIsValid(); }
    static void Reset(TQsSecureConnection& connection);

    bool operator==(const TQsSecureConnectionParameters&) const = default;
    bool Equals(const TQsSecureConnectionParameters& other) const;  // whatever the case of names
};

using TQsConnectionPoolManager = IdlePools<TQsSecureConnection, TQsSecureConnectionParameters>;

// The pools of this process.
TQsConnectionPoolManager& GetHttpPools();
