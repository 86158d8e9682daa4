/*
 * Opens a WebSocket over an HTTP upgrade and keeps one connection at a time. Connect claims the
 * client by its state, and Open does the handshake and sets Arrived as the connection's receive
 * callback. Arrived cuts what comes into frames, and Process answers pings and queues data and
 * close frames in parts_, from which either the Receive operations or OnMessage take them. Frames
 * go out through WriteFrames under sendMutex_, which is taken before mutex_, the guard of the
 * state. A connection that ends goes through Disconnect, which acts once for it, and Inside counts
 * the threads at work so that the destructor can wait for them.
 */
#include "websocket/WebSocketClient.h"

#include <algorithm>
#include <array>
#include <cerrno>

#include "crypto/Base64.h"
#include "crypto/Random.h"
#include "crypto/hash/Hash.h"
#include "http/Request.h"
#include "net/Socket.h"
#include "runtime/OnFailure.h"
#include "runtime/TimeLimit.h"

using enum TQsWebSocketState;
using enum TQsWebSocketMessageType;
using enum TQsWebSocketCloseStatus;
using enum TQsWebSocketFrameType;

namespace {

// Who asks for a whole message may have more than MaxUnread.
constexpr std::size_t MaxMessage = 256 * 1024 * 1024;
constexpr std::size_t MaxControlPayload = 125;

constexpr auto ClientClosed = "The operation is not allowed when the client is closed";
constexpr auto ClientOpened = "The operation is not allowed when the client is open";
constexpr auto NotEnoughData = "There is no enough data to read";

std::string MakeKey() {
    std::array<std::byte, 16> bytes;
    DefaultRandom().Random(bytes);
    return TBase64::Encode(bytes);
}

// Hashes the key as its Base64 text, not as the 16 bytes behind it. Open compares the result with
// the server's header, which shows that the answer belongs to this very request.
std::string AcceptOf(const std::string& key) {
    return TBase64::Encode(THash_SHA1().ComputeHash(AsBytes(key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11")));
}

// A header that is there but empty counts as missing, too.
std::string RequireHeader(const TVkHttpWebResponse& response, const std::string& name) {
    std::string value = response.FindHeader(name);
    if (value.empty()) throw WebSocketException('"' + name + "\" header field is not found");
    return value;
}

void Check(bool condition, const std::string& headerName) {
    if (!condition) throw WebSocketException('"' + headerName + "\" header field is incorrect");
}

Bytes ClosePayload(TQsWebSocketCloseStatus status, std::string_view description) {
    if (status == csEmpty) return {};  // servers take the number for an error
    // The status takes two of the 125 bytes, which leaves 123 for the text. With csNormalClosure
    // and "bye" the payload is 03 E8 and three letters, 5 bytes in all.
    description = CutText(description, MaxControlPayload - sizeof status);
    Bytes payload(sizeof status + description.size());
    StoreBE<std::uint16_t>(payload.data(), static_cast<std::uint16_t>(status));
    std::ranges::copy(AsBytes(description), payload.begin() + sizeof status);
    return payload;
}

// What may change while the client is open. Handlers are functions, and copies of those cannot be told from others.
auto Changeable(TQsWebSocketClientOptions& options) {
    // The tuple holds references, so that SetOptions can assign through it. An option that is to
    // be changeable while the client is open must be listed here, or SetOptions refuses it.
    return std::tie(options.BeforeConnect, options.AfterConnect, options.AfterDisconnect, options.OnConnectFail,
                    options.OnAsyncError, options.OnMessage, options.OnControlMessage, options.Handlers, options.ReadWriteTimeout,
                    options.MaxFragmentSize);
}

}  // namespace

TQsWebSocketClient::~TQsWebSocketClient() {
    if (IsInherited()) return;
    {
        // Has to come before Abort: from here on Deliver drops events, Connect refuses to start,
        // and Disconnect ends in sClosed instead of sAborted.
        const Lock lock(mutex_);
        isLeaving_ = true;
    }
    Abort();
    keeper_.reset();
    {
        Lock lock(mutex_);
        changed_.wait(lock, [&] { return inside_ == 0; });
    }
    // mutex_ must be free here, since Arrived needs it to come to its end. Reading connection_
    // without it is possible because no operation is inside any more and Connect lets none begin.
    if (connection_) connection_->SetOnAsyncReceive({});  // waits for its thread
    calls_.End();
}

// Throws before it counts: a constructor that fails has no destructor run, so inside_ would stay
// too high and the client's destructor would wait forever.
TQsWebSocketClient::Inside::Inside(TQsWebSocketClient& client) : client_(client) {
    if (client_.IsInherited()) throw WebSocketException("The connection belongs to the parent process");
    if (client_.forkMark_.Inherited()) client_.forkMark_ = ForkMark();  // otherwise it is right, and others may be reading it
    const Lock lock(client_.mutex_);
    ++client_.inside_;
}

TQsWebSocketClient::Inside::~Inside() {
    const Lock lock(client_.mutex_);
    --client_.inside_;
    // Notifies while mutex_ is held, because the destructor may go on and destroy changed_ as soon
    // as it can see inside_ at 0.
    if (client_.isLeaving_) client_.changed_.notify_all();
}

// Reads an atomic and not options_, since Receive and Close call this while they hold mutex_,
// which cannot be locked twice.
int TQsWebSocketClient::Timeout() const { return ToMilliseconds(readWriteTimeout_); }

void TQsWebSocketClient::SetReadWriteTimeout(int seconds) {
    const Lock lock(mutex_);
    options_.ReadWriteTimeout = readWriteTimeout_ = seconds;
    // Under the same lock as the stored value, so that a connection which Open is just installing
    // cannot be left with the old one. Negative values become 0, no limit.
    if (connection_) connection_->SetTimeout(std::max(seconds, 0));
}

void TQsWebSocketClient::Deliver(std::function<void()> event) {
    Lock lock(mutex_);
    if (isLeaving_) return;
    const TQsEventCallMode mode = options_.EventsCallMode;
    // A synchronous event runs on this thread and may call the client, which would deadlock if
    // mutex_ were still held.
    lock.unlock();
    if (mode == TQsEventCallMode::ecAsynchronous) {
        events_.Enqueue(std::move(event));
    } else {
        event();
    }
}

// Nobody hears of what the handler raises.
void TQsWebSocketClient::Report(std::exception_ptr error) {
    try {
        Tell<&TQsWebSocketClientOptions::OnAsyncError>(error);
    } catch (...) {
    }
}

void TQsWebSocketClient::SetOptions(TQsWebSocketClientOptions options) {
    const Inside inside(*this);
    TQsWebSocketClientOptions previous;  // whose functions go without the lock
    std::size_t left = 0;
    {
        const Lock lock(mutex_);
        previous = options_;
        TQsWebSocketClientOptions allowed = options_;
        // Copies the changeable options into the present ones. Whatever still differs from the
        // request is something that may not change now: a new OnMessage passes, a new Origin does
        // not.
        Changeable(allowed) = Changeable(options);
        if (allowed != options) {
            if (state_ != sClosed && state_ != sAborted) {
                throw WebSocketException("Changing an option is not allowed when the client is open");
            }
            isWanted_ = false;  // what the watch-dog was to bring back
        }
        options_ = options;
        // Parts that came while there was no handler have had no event queued, so each gets one
        // below. With three parts waiting, HandOverPart is delivered three times; parts that come
        // later bring their own.
        if (options.OnMessage && !previous.OnMessage) left = parts_.size();
    }
    SetReadWriteTimeout(options.ReadWriteTimeout);
    for (; left > 0; --left) Deliver([this] { HandOverPart(); });
}

// While the client is open a different address fails in SetOptions, and the same address in
// Connect.
void TQsWebSocketClient::ConnectTo(std::string requestUri, std::stop_token stop) {
    auto options = GetOptions();
    options.RequestUri = std::move(requestUri);
    SetOptions(std::move(options));
    Connect(std::move(stop));
}

void TQsWebSocketClient::Connect(std::stop_token stop, bool isReturn) {
    const Inside inside(*this);
    Connection old;
    std::stop_source connecting;
    {
        const Lock lock(mutex_);
        // Tested under the lock that also sets sConnecting, so a Close or Abort that came just
        // before keeps the watch-dog from connecting again.
        if (isReturn && !isWanted_) return;
        if (options_.RequestUri.empty()) throw WebSocketException("The RequestUri cannot be empty");
        if (isLeaving_ || (state_ != sClosed && state_ != sAborted)) throw WebSocketException(ClientOpened);
        state_ = sConnecting;
        // The copy shares its stop state with the local source, which lets StopConnecting cancel
        // this attempt from another thread.
        connecting_ = connecting;
        old = connection_;
        if (!keeper_ && (options_.HeartBeat.Enabled || options_.WatchDog.Enabled)) {
            keeper_.emplace([this](std::stop_token end) { KeepAlive(end); });
        }
    }
    if (old) old->SetOnAsyncReceive({});  // waits for its thread, which deals with its end
    {
        const Lock lock(mutex_);
        closeStatus_ = csUnknown;
        closeDescription_.clear();
        while (!parts_.empty() && !options_.OnMessage) TakeFirstPart();
    }

    // Ties the caller's token to the attempt, so that either of the two can end it. If the stop
    // was requested already, the callback runs right here.
    const std::stop_callback cancel(stop, [&] { connecting.request_stop(); });
    try {
        options_.BeforeConnect();
        Open(connecting.get_token());
    } catch (...) {
        const Lock lock(mutex_);
        // Also reached when BeforeConnect raises. From sAborted another Connect is allowed, while
        // sConnecting would lock the client for good.
        state_ = sAborted;
        throw;
    }
    // Stands outside the try block, so the connection stays open whatever the handler raises.
    options_.AfterConnect();
}

// The client counts as open only in the last block, after all checks have passed; a failure before
// that leaves connection_ as it was.
void TQsWebSocketClient::Open(std::stop_token stop) {
    const std::string key = MakeKey();
    const TQsWebSocketClientOptions options = GetOptions();
    HttpRequestOptions http{.RequestUri = options.RequestUri,
                            .Connection = "Upgrade",
                            .Cookies = TQsHttpParser::Split(options.Cookies, ';'),
                            .Upgrade = "websocket",
                            .UserAgent = options.UserAgent,
                            .Headers = options.RequestHeaders,
                            .AllowsAnyHeader = true,
                            .Credentials = options.Credentials,
                            .Proxy = options.Proxy,
                            .IPVersion = options.IPVersion,
                            .SSLOptions = options.SSLOptions,
                            .Handlers = options.Handlers,
                            .ReadWriteTimeout = std::max(options.ReadWriteTimeout, 0)};
    const auto add = [&](const char* name, const std::string& value) {
        if (!value.empty()) http.Headers.emplace_back(name, value);
    };
    add("Origin", options.Origin);
    add("Sec-WebSocket-Key", key);
    add("Sec-WebSocket-Protocol", options.SubProtocols);
    add("Sec-WebSocket-Version", "13");
    add("Sec-WebSocket-Extensions", options.Extensions);

    TVkHttpWebRequest request(std::move(http));
    const TimeLimit limit(AfterSeconds(options.ReadWriteTimeout));  // for all of it, however slowly the server answers
    const auto response = request.GetResponse(stop);
    if (response->StatusCode() != TQsHttpStatusCode::scSwitchingProtocols) {
        throw WebSocketException("WebSocket protocol is not used by the server");
    }
    Check(EqualsNoCase(RequireHeader(*response, "Upgrade"), "websocket"), "Upgrade");
    Check(TQsHttpParser::ContainsToken("Upgrade", RequireHeader(*response, "Connection")), "Connection");
    // Compared exactly, unlike the Upgrade value, because upper and lower case differ in Base64.
    Check(RequireHeader(*response, "Sec-WebSocket-Accept") == AcceptOf(key), "Sec-WebSocket-Accept");
    // The server may leave out extensions and sub-protocol, but what it names must be among those
    // that were asked for.
    const std::string extensions = response->FindHeader("Sec-WebSocket-Extensions");
    Check(extensions.empty() || TQsHttpParser::ContainsToken(extensions, options.Extensions), "Sec-WebSocket-Extensions");
    const std::string subProtocol = response->FindHeader("Sec-WebSocket-Protocol");
    Check(subProtocol.empty() || TQsHttpParser::ContainsToken(subProtocol, options.SubProtocols), "Sec-WebSocket-Protocol");

    const Connection connection = response->TakeConnection();
    {
        // A message left unfinished on the last connection must not be continued on this one. This
        // happens before sOpen is set, as from then on other threads may send.
        const std::lock_guard sending(sendMutex_);
        unfinished_.reset();
    }
    {
        const Lock lock(mutex_);
        // Close or Abort may have come during the handshake. StopConnecting has then replaced
        // connecting_, so the tokens differ and the new connection is given up instead of being
        // installed.
        if (connecting_.get_token() != stop || stop.stop_requested()) throw OperationCanceledException("Operation canceled");
        state_ = sOpen;
        connection_ = connection;
        connection_->SetTimeout(std::max(readWriteTimeout_.load(), 0));
        isConnected_ = true;
        isWanted_ = true;
        hasFailed_ = false;
        extensions_ = extensions;
        subProtocol_ = subProtocol;
        responseHeaders_ = response->Headers;
        changed_.notify_all();
        // Each connection has a reader of its own, so half a frame from the last one cannot mix
        // with the new bytes. The callback holds a plain pointer, since a shared one would make
        // the connection keep itself alive. Arrived cannot get past mutex_ until this block ends.
        const auto reader = std::make_shared<WebSocketFrameReader>();
        connection->SetOnAsyncReceive([this, from = connection.get(), reader, calls = calls_] {
            bool goesOn = false;
            calls.Run([&] { goesOn = Arrived(*from, *reader); });
            return goesOn;
        });
    }
}

// The end of a connection, whoever notices it first.
void TQsWebSocketClient::Disconnect(const Connection& connection) {
    {
        const Lock lock(mutex_);
        // The connection is compared first, so that a late call for an old one leaves the flag of
        // its successor alone. The exchange lets just one caller go on, hence one AfterDisconnect
        // for each connection.
        if (connection_ != connection || !std::exchange(isConnected_, false)) return;
        // A state of sClosed stays as it is. After Close the state is sCloseSent: if the server
        // answers, ProcessClose has made it sClosed by now; if the wait ran out, it becomes
        // sAborted with status 1006.
        if (state_ == sCloseReceived || isLeaving_) {
            state_ = sClosed;
        } else if (state_ == sOpen || state_ == sCloseSent) {
            state_ = sAborted;
            closeStatus_ = csAbnormalClosure;
        }
        changed_.notify_all();
    }
    connection->Close();
    Tell<&TQsWebSocketClientOptions::AfterDisconnect>();
}

// No attempt to connect goes on, and the watch-dog makes no other. Returns the last connection.
TQsWebSocketClient::Connection TQsWebSocketClient::StopConnecting() {
    Lock lock(mutex_);
    isWanted_ = false;
    std::stop_source attempt = std::exchange(connecting_, std::stop_source(std::nostopstate));
    Connection connection = connection_;
    changed_.notify_all();
    lock.unlock();
    // Runs the stop callbacks on this thread, which is why the lock is given back first.
    attempt.request_stop();
    return connection;
}

void TQsWebSocketClient::Close(TQsWebSocketCloseStatus status, std::string_view description) {
    const Inside inside(*this);
    {
        const Lock lock(mutex_);
        if (!connection_ && state_ != sConnecting) throw WebSocketException(ClientClosed);
        if (state_ == sOpen) {  // else the server has said why
            closeStatus_ = status;
            closeDescription_ = description;
        }
    }
    // During an attempt this cancels it. SendFrame then throws as the state is not open, the wait
    // is over at once, and Disconnect finds nothing to end.
    const Connection connection = StopConnecting();
    try {
        SendFrame(ftClose, ClosePayload(status, description));
    } catch (const WebSocketException&) {  // somebody was faster
    } catch (const SocketException& failure) {
        // So was the server, unless it does not read.
        if (failure.ErrorCode == EAGAIN) {
            Disconnect(connection);
            throw;
        }
    }
    {
        // On the thread that would read the answer there is no use in waiting for it.
        Lock lock(mutex_);
        if (receiver_ != std::this_thread::get_id()) {
            // Another thread may connect anew in the meantime, so a changed connection_ ends the
            // wait as well.
            WaitUntil(changed_, lock, Deadline(Timeout()), [&] { return state_ != sCloseSent || connection_ != connection; });
        }
    }
    Disconnect(connection);
}

// An open connection ends here as sAborted, yet the watch-dog leaves it alone because
// StopConnecting has cleared isWanted_.
void TQsWebSocketClient::Abort() {
    const Inside inside(*this);
    Disconnect(StopConnecting());
}

// With endOfMessage false the message stays open: the next Send must have the same type and goes
// out as its continuation.
void TQsWebSocketClient::Send(std::span<const std::byte> data, TQsWebSocketMessageType type, bool endOfMessage) {
    if (type == mtClose) throw WebSocketException("Use the Close method to send the close message");
    SendFrame(type == mtText ? ftText : ftBinary, data, endOfMessage);
}

void TQsWebSocketClient::Ping(std::span<const std::byte> data) {
    const Inside inside(*this);
    Lock lock(mutex_);
    // Noted before the ping goes out, so that a pong which arrives before the wait begins still
    // counts. The payload is not compared; any pong will do.
    const std::uint64_t before = pongs_;
    lock.unlock();
    SendPing(data);
    lock.lock();
    WaitUntil(changed_, lock, Deadline(Timeout()), [&] { return pongs_ != before || !isConnected_; });
    if (pongs_ == before) throw WebSocketException("Timeout expired, server has not responded");
}

void TQsWebSocketClient::SendFrame(TQsWebSocketFrameType type, std::span<const std::byte> data, bool endOfMessage) {
    const Inside inside(*this);
    const std::lock_guard sending(sendMutex_);
    WriteFrames(type, data, endOfMessage);
}

bool TQsWebSocketClient::TrySendFrame(TQsWebSocketFrameType type, std::span<const std::byte> data) {
    const std::unique_lock sending(sendMutex_, std::try_to_lock);
    if (sending) WriteFrames(type, data, true);
    return sending.owns_lock();
}

// The caller holds sendMutex_, which guards sendBuffer_ and unfinished_ and keeps the fragments of
// one call together.
void TQsWebSocketClient::WriteFrames(TQsWebSocketFrameType type, std::span<const std::byte> data, bool endOfMessage) {
    Connection connection;
    std::size_t most;
    {
        const Lock lock(mutex_);
        // sCloseReceived is let through because the answer to the server's close frame is sent in
        // that state.
        if (state_ != sOpen && state_ != sCloseReceived) throw WebSocketException(ClientClosed);
        connection = connection_;
        most = options_.MaxFragmentSize > 0 ? options_.MaxFragmentSize : data.size();
        // Nothing follows a close frame, whether it arrives or not.
        if (type == ftClose) state_ = state_ == sCloseReceived ? sClosed : sCloseSent;
    }
    const auto write = [&](TQsWebSocketFrameType frameType, bool isFinal, std::span<const std::byte> payload) {
        std::array<std::byte, 4> mask;
        // The protocol wants every frame of a client masked, each with a new random mask.
        DefaultRandom().Random(mask);
        sendBuffer_.Clear();
        AppendFrame(sendBuffer_, frameType, isFinal, payload, mask);
        const OnFailure end([&] { connection->Shutdown(); });  // the server may have half a frame
        connection->Write(sendBuffer_.Data());
    };
    // Control frames are never split and do not touch unfinished_, so they may go out between the
    // parts of a message. ClosePayload has cut its text to fit, which leaves only ping and pong to
    // fail the length test.
    if (IsControlFrame(type)) {
        if (data.size() > MaxControlPayload) throw WebSocketException("Invalid input argument: Data");
        return write(type, true, data);
    }
    if (unfinished_ && *unfinished_ != type)
        throw WebSocketException("The MessageType argument is not equal to the previous value");
    // With a limit of 4, ten bytes of text go out as a text frame of 4 and continuations of 4 and
    // 2, the last one final if endOfMessage is set. The test comes last so that an empty message
    // still sends one frame.
    do {
        const auto piece = data.first(std::min(most, data.size()));
        data = data.subspan(piece.size());
        const bool isFinal = data.empty() && endOfMessage;
        write(unfinished_ ? ftContinue : type, isFinal, piece);
        if (isFinal) {
            unfinished_.reset();
        } else {
            unfinished_ = type;
        }
    } while (!data.empty());
}

// Runs on the thread of the connection, which may have been replaced by another one meanwhile.
bool TQsWebSocketClient::Arrived(TQsSecureConnection& from, WebSocketFrameReader& reader) {
    Connection connection;
    // To be called with mutex_ held.
    const auto isPresent = [&] { return connection_.get() == &from && isConnected_; };
    {
        Lock lock(mutex_);
        receiver_ = std::this_thread::get_id();
        changed_.wait(lock, [&] {
            const bool takesMore = wantsMessage_ || state_ != sOpen;  // for the close frame may lie behind messages
            // Reading stops at 64 MiB of unread parts, which makes the server wait. ReceiveBytes
            // raises this to 256 MiB, as the end of its message could not arrive otherwise.
            return unread_ < (takesMore ? MaxMessage : MaxUnread) || !isPresent();
        });
        if (!isPresent()) return false;
        // This copy keeps the connection alive to the end of the call, even if another one
        // replaces it.
        connection = connection_;
    }
    try {
        if (reader.Received.Receive(65536, [&](auto memory) { return from.ReadNoWait(memory); }) == 0) {
            Lock lock(mutex_);
            // In any other state a close frame has gone one way or the other, and the end of the
            // stream is what should follow.
            const bool isUnexpected = state_ == sOpen;
            lock.unlock();
            if (isUnexpected) throw WebSocketException("The server has closed the connection without a word");
            Disconnect(connection);
            return false;
        }
        // One read may bring several frames. After each the connection is looked at again, since a
        // close frame or a handler may have ended it; the frames behind that are dropped.
        while (auto frame = reader.Next()) {
            Process(connection, std::move(*frame));
            const Lock lock(mutex_);
            if (!isPresent()) return false;
        }
        return true;
    } catch (...) {
        Fail(connection, std::current_exception());
        return false;
    }
}

void TQsWebSocketClient::Fail(const Connection& connection, std::exception_ptr error) {
    {
        const Lock lock(mutex_);
        if (connection_ != connection || !isConnected_) return;  // it was closed here, which is why it failed
        // Set before the farewell below: when the server answers that, ProcessClose leaves
        // isWanted_ alone and the watch-dog can still bring the connection back.
        hasFailed_ = true;
    }
    if (error) Report(error);
    try {
        // Does not wait for sendMutex_, because a sender stuck in a write would put off the
        // Disconnect below.
        TrySendFrame(ftClose, ClosePayload(csAbnormalClosure, {}));
    } catch (const Exception&) {
    }
    Disconnect(connection);
}

void TQsWebSocketClient::Process(const Connection& connection, WebSocketFrame frame) {
    if (frame.Type == ftClose) return ProcessClose(connection, frame.Payload);
    if (!IsControlFrame(frame.Type)) {
        // A continuation has no type of its own and takes that of the frame which began the
        // message. Control frames in between leave receiving_ untouched.
        if (frame.Type != ftContinue) receiving_ = frame.Type == ftText ? mtText : mtBinary;
        return AddPart(std::move(frame.Payload), receiving_, frame.IsFinal);
    }
    using enum TQsWebSocketControlMessageType;
    if (frame.Type == ftPing) {
        try {
            SendPong(frame.Payload);
        } catch (const WebSocketException&) {  // the close frame was the last one
        }
    } else {
        const Lock lock(mutex_);
        ++pongs_;
        changed_.notify_all();
    }
    if (options_.OnControlMessage) TellOfControl(frame.Type == ftPing ? cmtPing : cmtPong);
}

// A server that says more than the program can be told of has to wait, as with messages.
void TQsWebSocketClient::TellOfControl(TQsWebSocketControlMessageType type) {
    {
        const Lock lock(mutex_);
        // Each waiting event counts like an empty part, so that a flood of pings reaches the limit
        // in Arrived. The event takes the same amount off again before it calls the handler.
        unread_ += sizeof(Part);
    }
    Deliver([this, type] {
        {
            const Lock lock(mutex_);
            unread_ -= sizeof(Part);
            changed_.notify_all();
        }
        options_.OnControlMessage(type);
    });
}

void TQsWebSocketClient::ProcessClose(const Connection& connection, std::span<const std::byte> payload) {
    auto status = csEmpty;
    std::string description;
    // A payload of less than two bytes has no status and stays csEmpty. The bytes 03 E8 give 1000,
    // and the rest is the description.
    if (payload.size() >= sizeof status) {
        status = static_cast<TQsWebSocketCloseStatus>(LoadBE<std::uint16_t>(payload.data()));
        description = AsText(payload.subspan(sizeof status));
    }
    bool answers;
    {
        const Lock lock(mutex_);
        if (connection_ != connection || !isConnected_) return;
        if (!hasFailed_) isWanted_ = false;  // else it answers our own farewell
        // If the client was still open, this frame is the server's wish and gets an answer, with
        // which WriteFrames moves on to sClosed. After sCloseSent it is the answer itself, and the
        // state is final at once.
        answers = state_ == sOpen;
        state_ = answers ? sCloseReceived : sClosed;
        closeStatus_ = status;
        closeDescription_ = description;
        changed_.notify_all();
    }
    // Queued before Disconnect, so that a waiting Receive finds the close frame, behind all
    // earlier messages, instead of failing for lack of data.
    AddPart(ToBytes(payload), mtClose, true);
    try {
        if (answers) SendFrame(ftClose, ClosePayload(status, description));
    } catch (const Exception&) {
    }
    Disconnect(connection);
}

void TQsWebSocketClient::AddPart(Bytes data, TQsWebSocketMessageType type, bool endOfMessage) {
    {
        const Lock lock(mutex_);
        unread_ += Part::SizeOf(data);
        parts_.push_back({std::move(data), type, endOfMessage});
        // Whoever waits wants either any part or a whole message.
        if (parts_.size() == 1 || endOfMessage || unread_ >= MaxMessage) changed_.notify_all();
    }
    if (options_.OnMessage) Deliver([this] { HandOverPart(); });
}

// Takes whatever part is first, not the one that queued this event, and does nothing if there is
// none left. Receive may have read some of it before the handler was set, so only the bytes from
// Position on are passed.
void TQsWebSocketClient::HandOverPart() {
    const auto handler = options_.OnMessage;
    Lock lock(mutex_);
    if (!handler || parts_.empty()) return;
    const Part part = TakeFirstPart();
    lock.unlock();
    handler(std::span(part.Data).subspan(part.Position), part.Type, part.EndOfMessage);
}

// Returns the lock still held, so nothing can change between this test and the caller's wait.
// Parts of a connection that has ended can still be read.
TQsWebSocketClient::Lock TQsWebSocketClient::BeginReceive() const {
    if (options_.OnMessage) {
        throw WebSocketException("Calling the Receive method is prohibited when the OnMessage event handler is set");
    }
    Lock lock(mutex_);
    if (!connection_) throw WebSocketException(ClientClosed);
    return lock;
}

// Needs mutex_ held and a part in the queue. Takes off the full size that AddPart added, however
// much has been read, and wakes Arrived, which may now read on.
TQsWebSocketClient::Part TQsWebSocketClient::TakeFirstPart() {
    Part part = std::move(parts_.front());
    parts_.pop_front();
    unread_ -= Part::SizeOf(part.Data);
    changed_.notify_all();
    return part;
}

TQsWebSocketClient::Received TQsWebSocketClient::Receive(std::span<std::byte> to) {
    const Inside inside(*this);
    Lock lock = BeginReceive();
    WaitUntil(changed_, lock, Deadline(Timeout()), [&] { return !parts_.empty() || !isConnected_; });
    // When time runs out the result is empty; when the connection is gone and nothing is left, it
    // is an error.
    if (parts_.empty()) {
        if (isConnected_) return {};
        throw WebSocketException(NotEnoughData);
    }
    Received received{0, parts_.front().Type, false};
    // Joins parts of one message until the buffer is full. With room for 8 and parts of 5 and 6
    // bytes, this call returns 8 without an end and leaves Position at 3; the next one starts with
    // the remaining 3 bytes.
    while (received.Count < to.size() && !parts_.empty() && parts_.front().Type == received.MessageType &&
           !received.EndOfMessage) {
        Part& part = parts_.front();
        const auto piece = std::span(part.Data).subspan(part.Position);
        const std::size_t count = std::min(piece.size(), to.size() - received.Count);
        std::copy_n(piece.begin(), count, to.begin() + static_cast<std::ptrdiff_t>(received.Count));
        received.Count += count;
        part.Position += count;
        if (part.Position < part.Data.size()) break;
        received.EndOfMessage = part.EndOfMessage;
        TakeFirstPart();
    }
    return received;
}

TQsWebSocketClient::Message TQsWebSocketClient::ReceiveBytes(int milliseconds) {
    const Inside inside(*this);
    Lock lock = BeginReceive();
    const auto findEnd = [&] { return std::ranges::find(parts_, true, &Part::EndOfMessage); };
    wantsMessage_ = true;
    // Arrived may be waiting at the lower limit and has to test again.
    changed_.notify_all();
    WaitUntil(changed_, lock, Deadline(milliseconds),
              [&] { return findEnd() != parts_.end() || !isConnected_ || unread_ >= MaxMessage; });
    wantsMessage_ = false;
    const auto end = findEnd();
    // Nothing has been taken from the queue yet, so after a timeout a later call can still get the
    // whole message.
    if (end == parts_.end()) throw WebSocketException(unread_ < MaxMessage ? NotEnoughData : "The message is too large");
    // What the server did not finish before it closed will never be a message.
    while (parts_.front().Type != end->Type) TakeFirstPart();
    Message message{{}, parts_.front().Type};
    for (bool isEnd = false; !isEnd;) {
        const Part part = TakeFirstPart();
        message.Data.insert(message.Data.end(), part.Data.begin() + static_cast<std::ptrdiff_t>(part.Position), part.Data.end());
        isEnd = part.EndOfMessage;
    }
    return message;
}

TQsWebSocketMessageType TQsWebSocketClient::ReceiveToStream(std::ostream& stream, int milliseconds) {
    const Message message = ReceiveBytes(milliseconds);
    WriteToStream(stream, AsText(message.Data));
    return message.MessageType;
}

TQsWebSocketCloseStatus TQsWebSocketClient::GetCloseStatus() const {
    constexpr std::array known = {csNormalClosure, csEndpointUnavailable, csProtocolError,       csUnsupportedData,
                                  csEmpty,         csAbnormalClosure,     csInvalidPayloadData,  csPolicyViolation,
                                  csMessageTooBig, csMandatoryExtension,  csInternalServerError, csTLSHandshakeError};
    const Lock lock(mutex_);
    // The server may send any number: 4000, for one, is stored as it came but reported as
    // csUnknown.
    return std::ranges::find(known, closeStatus_) == known.end() ? csUnknown : closeStatus_;
}

bool TQsWebSocketClient::GetIsSecure() const {
    const Lock lock(mutex_);
    // isConnected_ has to be tested first, as connection_ is null before the first connection.
    return isConnected_ && connection_->GetIsSecure();
}
