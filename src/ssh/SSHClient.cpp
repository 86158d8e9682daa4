/*
 * Opens, shares and ends one SSH session on demand, and changes the user's password through a
 * shell on it. Connection returns the open connection or, under connectLock_, logs in anew:
 * MakeParameters adds the keys, OpenVio reaches the server, and Login brings both together. Where
 * both locks are needed, connectLock_ comes before lock_. A session is taken out under the locks
 * but destroyed after the method has released them, since its end waits for handlers that may need
 * them. StopConnecting needs only lock_, so it can end a login that holds connectLock_.
 */
#include "ssh/SSHClient.h"

#include <cmath>

#include "crypto/QsError.h"
#include "runtime/Number.h"
#include "ssh/SSHShell.h"

using enum TQsErrorCode;

// Without a letter the number counts in K: "100" gives 102400, and "1.5M" gives 1572864.
std::uint64_t ParseRekeyLimit(std::string_view text) {
    constexpr double kilo = 1024;
    text = Trim(text);
    if (text.empty()) return 0;
    double unit = kilo;
    if (const char last = UpperAscii(text.back()); !IsDigit(last) && last != '.') {
        // An unknown letter makes the unit 0, which is refused below together with a text that is
        // no number.
        unit = last == 'K' ? kilo : last == 'M' ? kilo * kilo : last == 'G' ? kilo * kilo * kilo : 0;
        text.remove_suffix(1);
    }
    const auto number = TryParseDouble(Trim(text));
    // Written as a negated range, the test refuses NaN as well. The upper bound keeps llround and
    // the cast within 64 bits.
    if (!number || unit == 0 || !(*number >= 0 && *number * unit < 1e18)) throw EConvertError("Invalid rekey limit");
    return static_cast<std::uint64_t>(std::llround(*number * unit));
}

namespace {

// What may change while a client is connected.
auto Changeable(TQsSSHClientOptions& options) {
    auto& parameters = options.Parameters;
    // The tuple holds references, so assigning one such tuple to another copies these members
    // between two sets of options. A member not listed here cannot change while connected.
    return std::tie(options.BeforeConnect, options.AfterConnect, options.BeforeDisconnect, parameters.OnBanner,
                    parameters.OnServerKeyValidate, parameters.OnAuthenticationPrompt, parameters.OnDisconnected,
                    parameters.OnError, parameters.OnAcceptForwardedConnection, options.SocketReceiveBufferSize,
                    options.SocketSendBufferSize);
}

}  // namespace

void TQsSSHClient::SetOptions(TQsSSHClientOptions options) {
    options.HostName = Trim(options.HostName);
    options.BindAddress = Trim(options.BindAddress);
    options.Parameters.User = Trim(options.Parameters.User);
    SecretBytes& password = options.Parameters.Password;
    const auto trimmed = AsBytes(Trim(AsText(password)));
    password = SecretBytes(trimmed.begin(), trimmed.end());
    // Any number ends up within 0 to 100: -150 leaves the remainder -49 and so becomes 49.
    options.Parameters.MsgIgnoreRate = std::abs(options.Parameters.MsgIgnoreRate % 101);

    std::unique_lock connecting(connectLock_);
    if (GetConnected() && options.KeyStorage != options_.KeyStorage) {
        connecting.unlock();  // Disconnect waits for handlers, which may need it
        Disconnect();
        connecting.lock();
    }
    // The present options with the changeable members of the new ones. If the result still differs
    // from the new ones, something else was to change.
    TQsSSHClientOptions allowed = options_;
    Changeable(allowed) = Changeable(options);
    // Asked again, because another thread may have connected while the lock was released.
    const bool isConnected = GetConnected();
    if (isConnected && allowed != options) throw EQsError(seClientOpened);
    {
        const std::lock_guard lock(lock_);
        // Swapping leaves the old options, with their handlers, to be destroyed after lock_ is
        // released.
        std::swap(options_, options);
    }
    if (!isConnected) return;
    // session_ can be read without lock_ here, as it is replaced only under connectLock_.
    if (const auto socket = session_->Connection->GetSocket()) ApplyBufferSizes(*socket);
}

TQsSSHClientOptions TQsSSHClient::Options() const {
    const std::lock_guard lock(lock_);
    return options_;
}

int TQsSSHClient::GetTimeout() const {
    const std::lock_guard lock(lock_);
    return ToMilliseconds(options_.Timeout);
}

void TQsSSHClient::ApplyBufferSizes(const Socket& socket) const {
    if (options_.SocketReceiveBufferSize > 0) socket.SetOption(SOL_SOCKET, SO_RCVBUF, options_.SocketReceiveBufferSize);
    if (options_.SocketSendBufferSize > 0) socket.SetOption(SOL_SOCKET, SO_SNDBUF, options_.SocketSendBufferSize);
}

// A session whose connection has closed may stay in session_ until TakeSession fetches it, but
// counts as not connected.
std::shared_ptr<TSsh2Connection> TQsSSHClient::OpenConnection() const {
    const std::lock_guard lock(lock_);
    return session_ && !session_->Connection->IsClosed() ? session_->Connection : nullptr;
}

TQsSSHClient::Session::~Session() {
    if (!Connection) return;
    if (!Connection->IsInherited()) {
        // The connection ends before Forwarded is destroyed, which waits for the flows that still
        // use it.
        Connection->Disconnect();
        return;
    }
    Connection->CloseInherited();
    // Never deleted: the threads of the flows do not exist in a forked child, where TListRWFlows
    // must not be cleared.
    new std::pair(std::move(Connection), std::move(Forwarded));
}

std::shared_ptr<TSsh2Connection> TQsSSHClient::Connection() {
    // A handler with the lock, such as BeforeDisconnect, may wait for one of a channel that asks for this.
    if (auto open = OpenConnection()) return open;
    // Declared before the lock, so that the closed session is destroyed after connectLock_ is
    // released.
    std::unique_ptr<Session> previous;
    const std::lock_guard connecting(connectLock_);
    if (!GetConnected()) {
        previous = TakeSession();
        std::stop_token stop;
        {
            const std::lock_guard lock(lock_);
            if (isGoing_) throw EQsError(seConnectionClosed);
            // A stop source stays stopped once asked, so each attempt needs a new one, or an
            // earlier Disconnect would end it too.
            abort_ = std::stop_source();
            stop = abort_.get_token();
        }
        options_.BeforeConnect();
        if (GetConnected()) return Connection();  // the handler has done it
        auto session = Login(stop);
        {
            const std::lock_guard lock(lock_);
            session_ = std::move(session);
        }
        options_.AfterConnect();
    }
    const std::lock_guard lock(lock_);
    if (!session_) throw EQsError(seConnectionClosed);  // by AfterConnect
    return session_->Connection;
}

// Tries once, and a second time if the first try failed after the handler had accepted the
// server's key. Called with connectLock_ held, which is enough to read options_ here and in the
// methods it calls.
std::unique_ptr<TQsSSHClient::Session> TQsSSHClient::Login(std::stop_token stop) {
    auto session = std::make_unique<Session>();
    auto parameters = MakeParameters();
    // The connection calls what is set when something happens, not what was set before.
    const auto& events = options_.Parameters;
    parameters.OnBanner = [&events](const std::string& text) { events.OnBanner(text); };
    parameters.OnDisconnected = [&events, calls = calls_] { calls.Run([&] { events.OnDisconnected(); }); };
    parameters.OnError = [&events, calls = calls_](const std::exception& error) { calls.Run([&] { events.OnError(error); }); };
    parameters.OnAcceptForwardedConnection = [this, &to = *session](const auto& request) {
        AcceptForwardedConnection(to, request);
    };
    const auto accepted = std::make_shared<TQsKey>();
    parameters.OnServerKeyValidate = [&events, accepted](const TQsKey& key) {
        const bool isAccepted = events.OnServerKeyValidate(key);
        if (isAccepted) *accepted = key;
        return isAccepted;
    };
    const auto connect = [&] {
        auto connection = std::make_shared<TSsh2Connection>(parameters);
        auto vio = OpenVio(stop);
        // Closing the transport from the thread that asks to stop ends a login that waits for the
        // server. If the stop has been asked already, this runs at once.
        const std::stop_callback abort(stop, [server = vio.get()] { server->Close(); });
        connection->Connect(std::move(vio), Deadline(GetTimeout()));
        session->Connection = std::move(connection);
    };
    try {
        connect();
        return session;
    } catch (const EQsError& error) {
        // Without an accepted key, after a refused login or after a stop, another try is
        // pointless. Otherwise the second one gets a new deadline, free of the time that the
        // handler took.
        if (!accepted->IsReady() || error.ErrorCode == seAuthenticationFailed || stop.stop_requested()) throw;
    }
    parameters.HostKey = *accepted;  // nobody is asked twice about it
    connect();
    return session;
}

TQsSSHClient::~TQsSSHClient() {
    {
        const std::lock_guard lock(lock_);
        // Set under the same lock as abort_: a Connect on another thread either sees it and
        // raises, or has stored its stop source already and is stopped below.
        isGoing_ = true;
    }
    StopConnecting();
    std::unique_ptr<Session> last;
    {
        // Waits until a Connect under way has given up.
        const std::lock_guard connecting(connectLock_);
        last = TakeSession();
    }
    last.reset();
    calls_.End();
}

void TQsSSHClient::Disconnect() {
    // Must come before connectLock_, which a Connect holds until it is through.
    StopConnecting();
    std::unique_ptr<Session> last;
    const std::lock_guard connecting(connectLock_);
    if (GetConnected()) options_.BeforeDisconnect();
    last = TakeSession();
}

void TQsSSHClient::StopConnecting() {
    std::stop_source abort;
    {
        const std::lock_guard lock(lock_);
        abort = abort_;
    }
    // The copy shares its state with abort_. The callbacks run right here and close sockets, so
    // lock_ must be free by now.
    abort.request_stop();
}

// The caller becomes the owner and should let the session go only after its locks are released.
std::unique_ptr<TQsSSHClient::Session> TQsSSHClient::TakeSession() {
    const std::lock_guard lock(lock_);
    if (session_ && session_->Connection->IsInherited()) calls_ = {};  // those of the parent process
    return std::move(session_);
}

std::unique_ptr<TVkVio> TQsSSHClient::OpenVio(std::stop_token stop) const {
    // Such a transport comes connected, so address, port, proxy, timeout and socket options are
    // not applied to it.
    if (options_.CreateVio) return options_.CreateVio();
    auto vio = std::make_unique<TVkVioTcp>(options_.HostName, options_.Port > 0 ? options_.Port : 22, options_.IPVersion,
                                           options_.ProxyOptions);
    const std::stop_callback abort(stop, [&vio] { vio->Close(); });
    vio->SetTimeout(options_.Timeout);
    vio->SetBindAddress(options_.BindAddress);
    vio->Connect();
    vio->SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, options_.TCPKeepAlive ? 1 : 0);
    ApplyBufferSizes(*vio->GetSocket());
    return vio;
}

TSshConnectionParameters TQsSSHClient::MakeParameters() const {
    // A copy, so keys found in the storage do not get into options_ and are looked up again for
    // the next login.
    TSshConnectionParameters parameters = options_.Parameters;
    if (parameters.User.empty()) throw EQsError(seEmptyUsername);
    if (!options_.KeyStorage) {
        const bool isNamed = !options_.PrivateKeyName.empty() && !parameters.PrivateKey.IsReady();
        // A key that is named but not given can only come from a storage.
        if (isNamed || (!options_.HostKeyName.empty() && !parameters.HostKey.IsReady())) throw EQsError(seStorageNoSet);
    } else {
        const std::string host = options_.HostName.empty() ? "localhost" : options_.HostName;
        const auto& keyName = options_.PrivateKeyName.empty() ? parameters.User : options_.PrivateKeyName;
        const auto& hostKeyName = options_.HostKeyName.empty() ? host : options_.HostKeyName;
        // A key given directly wins over the storage. One that is not found stays empty without an
        // error here.
        if (!parameters.PrivateKey.IsReady())
            parameters.PrivateKey = options_.KeyStorage->FindPrivateKey(keyName).value_or(TQsKey());
        if (!parameters.HostKey.IsReady()) parameters.HostKey = options_.KeyStorage->FindKey(hostKeyName).value_or(TQsKey());
    }
    return parameters;
}

// On the receiving thread, which must not wait.
void TQsSSHClient::AcceptForwardedConnection(Session& session, const TChannelRequest& request) const {
    // The flow holds the connection itself, and a copy of the request, because it runs on after
    // this method has returned.
    const auto connection = session.Connection;
    constexpr std::uint32_t connectFailed = 2;
    const auto carry = [this, connection, request](std::stop_token stop) {
        TVkVioTcp socket(request.Host, request.Port, Options().IPVersion);
        bool isConnected = false;
        try {
            {
                // Needed only while connecting; afterwards CarryBytes watches the stop token
                // itself.
                const std::stop_callback abort(stop, [&socket] { socket.Close(); });
                socket.SetTimeout(Options().Timeout);
                socket.Connect();
            }
            isConnected = true;
            CarryBytes(socket, *connection->AcceptForwardedChannel(request), stop);
        } catch (const std::exception& error) {
            // The server still waits for an answer if the target was not reached. Later errors are
            // only reported, and those after a stop not even that.
            if (!isConnected) connection->RefuseForwardedChannel(request, connectFailed);
            if (!stop.stop_requested()) Notify(request.OnError, error);
        }
    };
    session.Forwarded->Start(carry);
}

bool TQsSSHClient::ChangePassword(const std::string& newPassword) {
    TQsSSHShell shell(*this);
    shell.Connect();
    // What is typed before the shell is ready may be lost. It is when it has greeted, and fallen silent.
    constexpr int pause = 500;  // milliseconds
    // Nothing within the whole timeout means that there is no shell to talk to.
    if (!shell.WaitForData(1, GetTimeout())) throw EQsError(seInvalidMessage);
    while (shell.WaitForData(1, pause) && !shell.ReadString().empty()) {
    }
    // Whether the shell says this, before it falls silent.
    const auto hears = [&](std::string_view expected) {
        constexpr int silence = 2000;  // milliseconds; checking a password takes a while
        std::string heard;
        // A prompt may arrive in pieces, so the search covers all that was heard since the last
        // input.
        while (heard.find(expected) == std::string::npos) {
            // The first output may take the whole timeout; after that, two seconds of silence
            // count as the end of the answer.
            if (!shell.WaitForData(1, heard.empty() ? GetTimeout() : silence) || shell.InDataLength() == 0) return false;
            heard += shell.ReadString();
        }
        return true;
    };
    const auto say = [&](std::string_view text, std::string_view expected, TQsErrorCode error) {
        shell.WriteString(text);
        shell.WriteString("\r");
        if (!hears(expected)) throw EQsError(error);
    };
    // Each answer is sent only after its prompt has appeared, and a missing prompt raises the
    // error given with it. The prompts are matched literally, so passwd must use exactly these
    // words.
    say("passwd", "Current password: ", sePasswdNotSupported);
    say(AsText(Options().Parameters.Password), "New password: ", seInvalidMessage);
    say(newPassword, "Retype new password: ", seInvalidMessage);
    // Not sent through say, because a refusal of the new password is a result to return, not an
    // error to raise.
    shell.WriteString(newPassword);
    shell.WriteString("\r");
    return hears("password updated successfully");
}
