#pragma once

#include <mutex>

#include "tls/HandshakeLayer.h"

// One end of a TLS connection as a pure engine: received bytes go in, plain data and bytes to send come out. It knows nothing
// of sockets.
//     controller.Start();
//     repeat: send what Flush hands out; put what arrives into InputRoom; Process
//
// One thread may read (InputRoom to Take) while others write (Write, Flush).
class TSecureController {
public:
    using Sink = FunctionRef<void(std::span<const std::byte>)>;  // sends bytes; raises when it cannot

    explicit TSecureController(std::shared_ptr<const TQsSecurityOptions> options,
                               std::shared_ptr<const TQsSSLSessionInfo> resumed = nullptr);

    void Start();  // a client says hello; a server waits for that
    bool IsHandshaking() const { return handshake_->IsHandshaking(); }
    const TQsSSLSessionInfo& GetSessionInfo() const { return handshake_->GetSessionInfo(); }
    std::span<const TQsCertificate::Ptr> GetPeerCertificates() const { return handshake_->GetPeerCertificates(); }
    const TTLSHelloExtensions& GetPeerExtensions() const { return handshake_->GetPeerExtensions(); }

    std::span<std::byte> InputRoom() { return records_.InputRoom(); }
    void AddInput(std::size_t count) { records_.AddInput(count); }
    // Goes on with the records that are there until plain data appears. False: more input is needed. A failure leaves an
    // alert for the peer to be flushed, and nothing else is possible then.
    bool Process();
    bool HasAnswer() const { return hasAnswer_; }  // Process has left something to be flushed
    bool HasRecord() const { return records_.HasRecord(); }
    bool HasData() const { return !data_.empty(); }
    std::size_t Take(std::span<std::byte> to);  // plain data
    bool IsClosedByPeer() const { return handshake_->IsClosedByPeer(); }
    bool HasInputLeft() const { return records_.HasInput(); }

    // Everything in one piece for small data, a piece for many records at a time for large ones. Returns what has to wait until
    // IsRenegotiating ends.
    std::span<const std::byte> Write(std::span<const std::byte> data, Sink sink);
    void Flush(Sink sink);
    // In TLS 1.3 only new keys.
    void Renegotiate();
    // Any thread may ask.
    bool IsRenegotiating() const { return handshake_->IsHelloSent() || handshake_->IsHandshaking(); }
    // A client's wish for a new handshake has no answer yet. Some servers never give one.
    bool IsWishUnanswered() const { return handshake_->IsHelloSent() && !handshake_->IsHandshaking(); }
    void WaitForAnswerNoMore() { handshake_->WaitForHelloNoMore(); }
    void Shutdown(Sink sink);  // tells the peer that nothing more will come, unless another thread is writing

private:
    void ProcessRecord(const TRecordContent& content);
    bool MayRenewKeys() const;
    void RenewKeys();
    void CheckReadKeys();
    void FlushLocked(Sink sink);

    const std::shared_ptr<const TQsSecurityOptions> options_;
    TRecordLayer records_;
    std::mutex writeLock_;  // everything that writes records
    std::unique_ptr<THandshakeLayer> handshake_;
    std::span<const std::byte> data_;  // of the present record
    int emptyRecords_ = 0;
    bool hasAnswer_ = false;
};
