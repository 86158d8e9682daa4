#pragma once

#include <atomic>
#include <mutex>

#include "net/Vio.h"
#include "ssh/SshPacket.h"
#include "ssh/SshReceiver.h"

class TSSHDataReader;

// For a DISCONNECT, of which the number has been read: seConnectionClosedWithMessage with the reason of the other side.
[[noreturn]] void RaiseDisconnected(TSSHDataReader message);

// The messages of one SSH connection over a byte stream. Any thread sends, one at a time receives.
//
// Between our KEXINIT and our NEWKEYS nothing but the key exchange may be sent: data wait for the new keys, and other messages
// are kept until then, so that the receiving thread never waits for itself. A failure to send or receive closes the transport.
//
// A peer that stops reading holds nobody: what the stream does not take at once is written by a thread that is there for it.
class SshTransport {
public:
    // msgIgnoreRate: percent of the messages that are followed by one without meaning.
    SshTransport(std::unique_ptr<TVkVio> vio, int msgIgnoreRate);
    ~SshTransport();

    // Tells who we are and returns the line by which the server does the same.
    std::string ExchangeIdentification(const std::string& ownLine);

    // These never wait, and do nothing on a closed transport.
    void Send(std::span<const std::byte> message);
    void SendAtOnce(std::span<const std::byte> message);  // also during a key exchange
    // Returns what BytesSent was behind it. Nothing when it was not sent: the transport is closed, or a key exchange has begun.
    std::optional<std::uint64_t> SendData(std::span<const std::byte> head, std::span<const std::byte> data);
    // Until both ends have the new ones: whoever wants to send data then receives, and the exchange does not wait for him.
    bool IsExchangingKeys() const { return exchanging_ || awaitsNewKeys_; }
    // `renew` is called when so many bytes have been sent, on the thread that has sent the last of them. Without it: never, and
    // it does not run any more.
    void SetRekeyLimit(std::uint64_t end, std::function<void()> renew);
    std::uint64_t BytesSent() const { return bytesSent_; }
    // Whether the stream has taken everything up to there. Receiver tells when it has changed.
    bool IsWritten(std::uint64_t end) const { return bytesWritten_ >= end; }
    // Whether the peer does not read what we have to say, although it makes us say more and more.
    bool IsStuck() const { return backlog_ > maxBacklog; }

    void StartKeyExchange(std::span<const std::byte> kexInit);
    void SendNewKeys(std::unique_ptr<PacketProtection> outgoing);
    void SetIncomingProtection(std::unique_ptr<PacketProtection> incoming) {
        incoming_.SetProtection(std::move(incoming), isStrict_);
        awaitsNewKeys_ = false;
    }
    // For the first message of a server that wants it, too. Before there are keys, anybody on the way could add a message that
    // means nothing, and remove one later: the numbers of the packets would agree again. So nothing but the key exchange may come
    // until then, and packets are counted anew with all new keys.
    void BeStrict();

    std::shared_ptr<Socket> GetSocket() const { return vio_->GetSocket(); }

    // For the receiving thread. A message is valid until the next call.
    std::optional<std::span<const std::byte>> NextMessage() { return incoming_.TryDecode(received_); }  // of what has arrived
    // Waits for bytes; false when time is over. Raises SocketException, or seSocketClosed at the end of the stream.
    bool ReadMore(const Deadline& deadline);
    // Waits for the next message that says something. A DISCONNECT raises seConnectionClosedWithMessage.
    std::span<const std::byte> Receive();
    void SetDeadline(const Deadline& deadline) { deadline_ = deadline; }  // of the identification and of Receive
    // Asks a person, whose time is not the server's.
    template <class Question> auto Ask(Question question) {
        const int left = deadline_.Left();
        auto answer = question();
        deadline_ = Deadline(left);
        return answer;
    }

    SshReceiver Receiver;  // once the session is open

    bool IsClosed() const { return closed_ || IsInherited(); }
    void Close();  // from any thread; wakes all who wait
    // In a forked child the threads and locks are the parent's. Its socket can be closed, so that the parent alone keeps it open.
    bool IsInherited() const { return forkMark_.Inherited(); }
    void CloseInherited() {
        closed_ = true;
        vio_.reset();
    }

private:
    static constexpr std::size_t maxBacklog = 1 << 20;

    void MustReadMore();
    void Encode(std::span<const std::byte> head, std::span<const std::byte> body = {});
    void Write();
    void WriteRest();
    bool WriteAll(std::span<const std::byte> rest);  // waits for the peer; false: the connection is of no use any more

    const ForkMark forkMark_;
    std::unique_ptr<TVkVio> vio_;
    const int msgIgnoreRate_;
    std::atomic<bool> closed_ = false;
    std::atomic<std::uint64_t> bytesSent_ = 0;     // encoded
    std::atomic<std::uint64_t> bytesWritten_ = 0;  // of them
    std::atomic<std::size_t> backlog_ = 0;         // bytes of messages, data apart, that wait for the peer

    std::mutex sendLock_;  // the members below; never held while waiting
    TSsh2Packet outgoing_;
    ByteBuffer wire_;  // encoded, and not written yet
    std::atomic<bool> exchanging_ = false;
    std::atomic<bool> awaitsNewKeys_ = false;
    bool encrypted_ = false;
    std::vector<Bytes> held_;  // until there are new keys
    bool writing_ = false;     // the writer is busy, and takes what is added
    std::condition_variable hasRest_;

    std::mutex renewLock_;  // the next member; held while it runs
    std::function<void()> renewKeys_;
    std::atomic<std::uint64_t> renewAt_ = UINT64_MAX;

    bool isStrict_ = false;  // set before there are other threads

    TSsh2Packet incoming_;  // of the receiving thread, as received_
    TDataPacket received_;
    Deadline deadline_{-1};

    std::unique_ptr<WorkerThread> writer_;  // when it has been needed
};
