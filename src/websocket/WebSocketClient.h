#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <iosfwd>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <thread>

#include "http/Connection.h"
#include "http/Settings.h"
#include "runtime/AsyncEvents.h"
#include "runtime/EventHandler.h"
#include "runtime/HandlerCalls.h"
#include "runtime/Text.h"
#include "websocket/WebSocketFrame.h"

enum class TQsWebSocketState { sConnecting, sOpen, sCloseSent, sCloseReceived, sClosed, sAborted };
enum class TQsWebSocketMessageType { mtBinary, mtText, mtClose };
enum class TQsWebSocketControlMessageType { cmtPing, cmtPong };
enum class TQsWebSocketCloseStatus : std::uint16_t {
    csUnknown = 0,
    csNormalClosure = 1000,
    csEndpointUnavailable = 1001,
    csProtocolError = 1002,
    csUnsupportedData = 1003,
    csEmpty = 1005,            // the other side gave none
    csAbnormalClosure = 1006,  // the connection was lost
    csInvalidPayloadData = 1007,
    csPolicyViolation = 1008,
    csMessageTooBig = 1009,
    csMandatoryExtension = 1010,
    csInternalServerError = 1011,
    csTLSHandshakeError = 1015,
};

// Pings keep the connection alive, and drop it when the server does not answer. In seconds.
struct TQsHeartBeatOptions {
    bool Enabled = false;
    int Interval = 15;
    int Timeout = 120;

    bool operator==(const TQsHeartBeatOptions&) const = default;
};

// A connection that is lost, not closed, is opened again.
struct TQsWatchDogOptions {
    bool Enabled = false;
    int Attempts = 0;   // 0: without limit
    int Interval = -1;  // seconds between them; -1: a random time that grows

    bool operator==(const TQsWatchDogOptions&) const = default;
};

struct TQsWebSocketClientOptions {
    std::string RequestUri;  // ws:, wss:, http: or https:
    TIPVersion IPVersion = TIPVersion::ivIPv4;
    int ReadWriteTimeout = 30;  // seconds, for connecting and for every wait; 0 or less: none
    TQsNetworkCredential Credentials;
    std::string Origin;
    std::string SubProtocols;  // lists, separated by commas
    std::string Extensions;
    std::string Cookies;  // separated by semicolons
    std::string UserAgent;
    NameValues RequestHeaders;
    std::uint32_t MaxFragmentSize = 0;  // bytes of a frame; 0: a message is sent in one
    TQsWebProxy Proxy;
    TSSLOptions SSLOptions;
    TransportHandlers Handlers;  // Tls, for wss:
    TQsHeartBeatOptions HeartBeat;
    TQsWatchDogOptions WatchDog;

    // Events come from a thread of their own, or with another mode from the thread where they happen.
    TQsEventCallMode EventsCallMode = TQsEventCallMode::ecAsynchronous;
    EventHandler<void()> BeforeConnect;  // these two on the thread that connects
    EventHandler<void()> AfterConnect;
    EventHandler<void()> AfterDisconnect;
    EventHandler<void()> OnConnectFail;  // the watch-dog has given up
    EventHandler<void(std::exception_ptr error)> OnAsyncError;
    // Takes every frame instead of the Receive operations, also what they have left.
    EventHandler<void(std::span<const std::byte> data, TQsWebSocketMessageType type, bool endOfMessage)> OnMessage;
    EventHandler<void(TQsWebSocketControlMessageType type)> OnControlMessage;

    bool operator==(const TQsWebSocketClientOptions&) const = default;
};

// A client of RFC 6455. Every operation may be called from any thread. Failures are WebSocketException, those of the way to the
// server as for HTTP requests.
//
// An asynchronous event may destroy the client, also while another thread is in the operation that led to it. The destructor
// aborts the connection, lets nothing more be told and waits for every thread that is at work here, but not for itself. Other
// events must not destroy the client.
//
// A forked child leaves a client that has been connected to its parent: it can destroy it, and nothing else.
class TQsWebSocketClient {
public:
    explicit TQsWebSocketClient(TQsWebSocketClientOptions options) : options_(std::move(options)) {}
    ~TQsWebSocketClient();
    TQsWebSocketClient(const TQsWebSocketClient&) = delete;
    TQsWebSocketClient& operator=(const TQsWebSocketClient&) = delete;

    // While the client is open only the events, Handlers, ReadWriteTimeout and MaxFragmentSize may change.
    void SetOptions(TQsWebSocketClientOptions options);
    TQsWebSocketClientOptions GetOptions() const { return Read(options_); }

    void Connect(std::stop_token stop = {}) { Connect(std::move(stop), false); }
    void ConnectTo(std::string requestUri, std::stop_token stop = {});
    // Tells the server, waits for its answer and ends the connection. One that has ended already is no error.
    void Close(TQsWebSocketCloseStatus status = TQsWebSocketCloseStatus::csNormalClosure, std::string_view description = {});
    void Abort();  // ends it without a word

    void Send(std::span<const std::byte> data, TQsWebSocketMessageType type = TQsWebSocketMessageType::mtBinary,
              bool endOfMessage = true);
    void SendText(std::string_view text) { Send(AsBytes(text), TQsWebSocketMessageType::mtText); }
    void Ping(std::span<const std::byte> data = {});  // and waits for an answer
    void SendPing(std::span<const std::byte> data = {}) { SendFrame(TQsWebSocketFrameType::ftPing, data); }
    void SendPong(std::span<const std::byte> data = {}) { SendFrame(TQsWebSocketFrameType::ftPong, data); }

    struct Received {
        std::size_t Count = 0;
        TQsWebSocketMessageType MessageType = TQsWebSocketMessageType::mtBinary;
        bool EndOfMessage = false;
    };
    // The next part of a message; 0 bytes without an end when none comes in time.
    Received Receive(std::span<std::byte> to);
    struct Message {
        Bytes Data;
        TQsWebSocketMessageType MessageType = TQsWebSocketMessageType::mtBinary;
    };
    // A whole message, or an error when it is not complete in time.
    Message ReceiveBytes() { return ReceiveBytes(Timeout()); }
    Message ReceiveBytes(int milliseconds);
    TQsWebSocketMessageType ReceiveToStream(std::ostream& stream) { return ReceiveToStream(stream, Timeout()); }
    TQsWebSocketMessageType ReceiveToStream(std::ostream& stream, int milliseconds);

    void SetReadWriteTimeout(int seconds);  // at any time; a wait that has begun keeps its own

    TQsWebSocketState GetState() const { return Read(state_); }
    TQsWebSocketCloseStatus GetCloseStatus() const;
    std::string GetCloseStatusDescription() const { return Read(closeDescription_); }
    std::string GetSubProtocol() const { return Read(subProtocol_); }  // what the server chose
    std::string GetExtensions() const { return Read(extensions_); }
    NameValues GetResponseHeaders() const { return Read(responseHeaders_); }
    bool GetIsSecure() const;

private:
    // Bytes that wait for the user; with more, nothing is taken from the server.
    static constexpr std::size_t MaxUnread = 64 * 1024 * 1024;

    using Connection = std::shared_ptr<TQsSecureConnection>;
    using Lock = std::unique_lock<std::mutex>;
    struct Part {
        Bytes Data;
        TQsWebSocketMessageType Type;
        bool EndOfMessage;
        std::size_t Position = 0;

        // In memory: a server may send any number of empty ones.
        static std::size_t SizeOf(const Bytes& data) { return sizeof(Part) + data.size(); }
    };

    bool IsInherited() const { return forkMark_.Inherited() && (connection_ || keeper_); }  // with threads that are not here
    int Timeout() const;                                                                    // milliseconds
    template <class T> T Read(const T& member) const {
        const Lock lock(mutex_);
        return member;
    }
    void Deliver(std::function<void()> event);
    // Calls an event of the options as it is set when its turn comes.
    template <auto Event, class... Args> void Tell(Args... args) {
        if (options_.*Event) Deliver([this, args...] { (options_.*Event)(args...); });
    }
    void Report(std::exception_ptr error);

    // A thread in an operation. What it does may lead to an event that destroys the client, which then waits for it.
    class Inside {
    public:
        explicit Inside(TQsWebSocketClient& client);
        ~Inside();

    private:
        TQsWebSocketClient& client_;
    };

    void Connect(std::stop_token stop, bool isReturn);  // a return may have become unwanted
    void Open(std::stop_token stop);
    Connection StopConnecting();
    void Disconnect(const Connection& connection);

    void SendFrame(TQsWebSocketFrameType type, std::span<const std::byte> data, bool endOfMessage = true);
    bool TrySendFrame(TQsWebSocketFrameType type, std::span<const std::byte> data);  // not while another one goes out
    void WriteFrames(TQsWebSocketFrameType type, std::span<const std::byte> data, bool endOfMessage);

    bool Arrived(TQsSecureConnection& from, WebSocketFrameReader& reader);
    void Process(const Connection& connection, WebSocketFrame frame);
    void ProcessClose(const Connection& connection, std::span<const std::byte> payload);
    void AddPart(Bytes data, TQsWebSocketMessageType type, bool endOfMessage);
    void HandOverPart();
    void TellOfControl(TQsWebSocketControlMessageType type);
    void Fail(const Connection& connection, std::exception_ptr error);

    Lock BeginReceive() const;
    Part TakeFirstPart();

    // The thread of the heart-beat and the watch-dog.
    bool IsLost() const { return options_.WatchDog.Enabled && isWanted_ && !isConnected_; }
    void KeepAlive(std::stop_token stop);
    void Beat(Lock& lock, const std::stop_token& stop);
    void Reconnect(Lock& lock, const std::stop_token& stop);

    TQsWebSocketClientOptions options_;  // under mutex_, but for calling its events

    ForkMark forkMark_;
    std::atomic<int> readWriteTimeout_ = options_.ReadWriteTimeout;  // set under mutex_, as the connection must have the same

    std::mutex sendMutex_;  // held while a frame goes out; taken before mutex_
    ByteBuffer sendBuffer_;
    std::optional<TQsWebSocketFrameType> unfinished_;  // the message whose end has not been sent

    mutable std::mutex mutex_;  // everything below; never held while waiting for the network or for a thread
    LeftToParent<std::condition_variable_any> condition_;
    std::condition_variable_any& changed_ = *condition_;
    TQsWebSocketState state_ = TQsWebSocketState::sClosed;
    std::stop_source connecting_{std::nostopstate};  // of the attempt that may become the connection
    Connection connection_;                          // the last one, also when it has ended; none only before the first
    bool isConnected_ = false;                       // connection_ has not ended
    bool isWanted_ = false;                          // neither side has closed it: if it ends now, it is lost
    bool hasFailed_ = false;                         // connection_ is being ended because something was wrong with it
    bool isLeaving_ = false;                         // the client is being destroyed
    int inside_ = 0;
    std::thread::id receiver_;
    TQsWebSocketCloseStatus closeStatus_{};  // any number that the server gives
    std::string closeDescription_;
    std::string subProtocol_, extensions_;
    NameValues responseHeaders_;
    std::deque<Part> parts_;
    std::size_t unread_ = 0;     // the size of parts_, and of control messages on their way to their event
    bool wantsMessage_ = false;  // somebody waits for the end of a message
    std::uint64_t pongs_ = 0;

    TQsWebSocketMessageType receiving_ = TQsWebSocketMessageType::mtBinary;  // only for the thread of the connection

    std::optional<WorkerThread> keeper_;
    const HandlerCalls calls_;  // by the threads of connections, which a handler may have replaced
    TQsAsyncEventProcessor events_;
};
