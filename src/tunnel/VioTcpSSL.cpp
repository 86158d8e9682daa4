#include "tunnel/VioTcpSSL.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <thread>

#include "net/Socket.h"
#include "pki/Certificate.h"
#include "runtime/Error.h"
#include "runtime/OnFailure.h"
#include "tunnel/OpenSSL.h"

namespace {

constexpr int PemFile = 1, VerifyPeer = 1, WantRead = 2, ZeroReturn = 6, SetHostName = 55;  // constants of the library
constexpr std::size_t MaxWrite = 64 * 1024;

void Check(bool isDone, const char* step) { VK_ASSERT(isDone, std::string(step) + " failure", "VioTcpSSL"); }

const char* OrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

int ToInt(std::size_t size) { return static_cast<int>(std::min<std::size_t>(size, INT_MAX)); }

}  // namespace

// The library's side of one connection. It never touches the socket: records go in and come out as bytes, so that time-outs,
// closing and taking in early answers work as without TLS. Any thread may call.
class TVkVioTcpSSL::Session {
public:
    Session(const Settings& settings, const std::string& host)
        : context_(lib_.SSL_CTX_new(lib_.TLS_client_method()), lib_.SSL_CTX_free) {
        Check(context_ != nullptr, "SSL_CTX_new");
        SetUp(settings);
        ssl_ = {lib_.SSL_new(context_.get()), lib_.SSL_free};
        Check(ssl_ != nullptr, "SSL_new");
        if (!SocketAddress::FromLiteral(host, TIPVersion::ivIPBoth)) lib_.SSL_ctrl(ssl_.get(), SetHostName, 0, host.c_str());
        input_ = lib_.BIO_new(lib_.BIO_s_mem());
        output_ = lib_.BIO_new(lib_.BIO_s_mem());
        Check(input_ && output_, "BIO_new");
        lib_.SSL_set_bio(ssl_.get(), input_, output_);  // which owns both from here on
        lib_.SSL_set_connect_state(ssl_.get());
    }

    // Whether the handshake is over; false: it needs more from the server.
    bool Handshake() {
        std::lock_guard guard(lock_);
        lib_.ERR_clear_error();
        const int result = lib_.SSL_do_handshake(ssl_.get());
        if (result == 1) return true;
        const int error = lib_.SSL_get_error(ssl_.get(), result);
        if (error == WantRead) return false;
        throw Exception("SSL_do_handshake = " + std::to_string(result) + "\r\nSSL_get_error(..., r2) = " + std::to_string(error) +
                        "\r\nr2 = " + std::to_string(result));
    }

    enum class State { Open, Ended, Broken };

    // What has been decrypted, or 0 and why.
    std::pair<std::size_t, State> Read(std::span<std::byte> to) {
        std::lock_guard guard(lock_);
        if (const std::size_t count = ahead_.Take(to)) return {count, State::Open};
        return Decrypt(to);
    }

    // Whether a read would end at once.
    bool LookAhead() {
        std::lock_guard guard(lock_);
        constexpr std::size_t recordSize = 16 * 1024;
        State state = State::Open;
        const auto decrypt = [&](auto memory) {
            const auto [count, now] = Decrypt(memory);
            state = now;
            return count;
        };
        return !ahead_.IsEmpty() || ahead_.Receive(recordSize, decrypt) > 0 || state != State::Open;
    }

    // What has been encrypted: everything, or 0 and why. An open session has a handshake to finish first.
    std::pair<std::size_t, State> Write(std::span<const std::byte> from) {
        std::lock_guard guard(lock_);
        if (isBroken_) return {0, State::Broken};
        lib_.ERR_clear_error();
        return Outcome(lib_.SSL_write(ssl_.get(), from.data(), ToInt(from.size())));
    }

    void Break() { isBroken_ = true; }  // for writing
    bool IsBroken() const { return isBroken_; }

    void AddInput(std::span<const std::byte> records) {
        std::lock_guard guard(lock_);
        Check(lib_.BIO_write(input_, records.data(), ToInt(records.size())) == ToInt(records.size()), "BIO_write");
    }

    std::size_t TakeOutput(std::span<std::byte> records) {
        std::lock_guard guard(lock_);
        return static_cast<std::size_t>(std::max(lib_.BIO_read(output_, records.data(), ToInt(records.size())), 0));
    }

    Bytes GetPeerCertificate() {
        std::lock_guard guard(lock_);
        const Handle certificate(lib_.SSL_get_peer_certificate(ssl_.get()), lib_.X509_free);
        if (!certificate) return {};
        Bytes der(static_cast<std::size_t>(std::max(lib_.i2d_X509(certificate.get(), nullptr), 0)));
        auto* to = reinterpret_cast<unsigned char*>(der.data());
        lib_.i2d_X509(certificate.get(), &to);
        return der;
    }

private:
    using Handle = std::unique_ptr<void, OpenSSL::Function<void(void*)>>;

    void SetUp(const Settings& settings) {
        void* const context = context_.get();
        if (!settings.CipherList.empty()) {
            const std::string list = settings.CipherList + ":!aNULL:!eNULL";  // never without a certificate or encryption
            Check(lib_.SSL_CTX_set_cipher_list(context, list.c_str()) == 1, "SSL_CTX_set_cipher_list");
        }
        lib_.SSL_CTX_set_verify(context, VerifyPeer, nullptr);
        if (!settings.CertFile.empty()) {
            const std::string& keyFile = settings.KeyFile.empty() ? settings.CertFile : settings.KeyFile;
            Check(lib_.SSL_CTX_use_certificate_file(context, settings.CertFile.c_str(), PemFile) == 1,
                  "SSL_CTX_use_certificate_file");
            Check(lib_.SSL_CTX_use_PrivateKey_file(context, keyFile.c_str(), PemFile) == 1, "SSL_CTX_use_PrivateKey_file");
            Check(lib_.SSL_CTX_check_private_key(context) == 1, "SSL_CTX_check_private_key");
        }
        // Settings that name authorities trust no others, not even when the named ones cannot be read.
        if (settings.CAFile.empty() && settings.CAPath.empty()) {
            Check(lib_.SSL_CTX_set_default_verify_paths(context) == 1, "SSL_CTX_set_default_verify_paths");
        } else {
            Check(lib_.SSL_CTX_load_verify_locations(context, OrNull(settings.CAFile), OrNull(settings.CAPath)) == 1,
                  "SSL_CTX_load_verify_locations");
        }
    }

    std::pair<std::size_t, State> Decrypt(std::span<std::byte> to) {
        lib_.ERR_clear_error();
        return Outcome(lib_.SSL_read(ssl_.get(), to.data(), ToInt(to.size())));
    }

    std::pair<std::size_t, State> Outcome(int result) {
        if (result > 0) return {static_cast<std::size_t>(result), State::Open};
        const int error = lib_.SSL_get_error(ssl_.get(), result);
        // Asked again after a failure, the library may call it an end.
        if (state_ == State::Open && error != WantRead) state_ = error == ZeroReturn ? State::Ended : State::Broken;
        return {0, state_};
    }

    const OpenSSL& lib_ = OpenSSL::Load();
    std::mutex lock_;  // never held while waiting
    Handle context_, ssl_;
    void *input_ = nullptr, *output_ = nullptr;
    State state_ = State::Open;
    ByteQueue ahead_;  // decrypted while somebody asked whether there is data
    std::atomic<bool> isBroken_ = false;
};

TVkVioTcpSSL::TVkVioTcpSSL(std::string host, int port, Settings settings, TIPVersion version, TProxyOptions proxy)
    : TVkVioTcp(std::move(host), port, version, std::move(proxy)), settings_(std::move(settings)) {
    OpenSSL::Load();
}

TVkVioTcpSSL::~TVkVioTcpSSL() {
    Close();
    WaitForOnClose();
}

std::shared_ptr<TVkVioTcpSSL::Session> TVkVioTcpSSL::CurrentSession() const {
    if (Inherited()) return nullptr;
    std::lock_guard guard(sessionLock_);
    return session_;
}

void TVkVioTcpSSL::InternalClose() {
    TVkVioTcp::InternalClose();
    if (Inherited()) return;
    std::lock_guard guard(sessionLock_);
    session_.reset();
}

void TVkVioTcpSSL::SetIsSecure(bool secure) {
    VK_ASSERT(secure && GetConnected() && !GetIsSecure(), "TLS starts once, on an open connection", "VioTcpSSL");
    const OnFailure closing([this] { Close(); });  // what comes next is not for everybody's eyes
    if (HasBuffered()) throw SocketException("Unexpected data before the start of the secure connection", 0);
    const auto session = std::make_shared<Session>(settings_, Host());
    Handshake(*session);
    std::lock_guard guard(sessionLock_);
    session_ = session;
}

void TVkVioTcpSSL::Handshake(Session& session) {
    for (bool isDone = false; !isDone;) {
        try {
            isDone = session.Handshake();
        } catch (const Exception&) {
            Send(session);  // tells the server why
            throw;
        }
        if (!Send(session) || (!isDone && !Receive(session))) RaiseLastError("");
    }
}

Bytes TVkVioTcpSSL::GetPeerCertificate() const {
    const auto session = CurrentSession();
    VK_ASSERT(session, "There is no TLS session", "VioTcpSSL");
    return session->GetPeerCertificate();
}

Bytes TVkVioTcpSSL::EndpointBinding() const {
    return GetIsSecure() ? ComputeEndpointBinding(*TQsCertificate::Import(GetPeerCertificate())) : Bytes();
}

// Passes on what the socket has for the library. False after a failure. That the connection has ended is one, too: the library
// knows when the server has told the end, and anybody on the way can cut it off.
bool TVkVioTcpSSL::Receive(Session& session) {
    std::array<std::byte, 32 * 1024> records;
    const std::size_t count = TVkVioTcp::ReadNoWait(records);
    session.AddInput(std::span(records).first(count));
    if (count == 0 && LastErrorCode() == 0) SetError("The connection has ended before the TLS session", ECONNRESET);
    return count > 0;
}

bool TVkVioTcpSSL::Send(Session& session) {
    std::lock_guard guard(sendLock_);
    return SendRecords(session);
}

// Everything that the library has for the server. The caller holds sendLock_.
bool TVkVioTcpSSL::SendRecords(Session& session) {
    if (session.IsBroken()) return false;
    std::array<std::byte, MaxWrite + 4096> records;
    while (const std::size_t size = session.TakeOutput(records)) {
        for (std::span<const std::byte> rest = std::span(records).first(size); !rest.empty();) {
            const std::size_t count = TVkVioTcp::WriteNoWait(rest);
            if (count == 0) {
                session.Break();  // the server has got half a record: nothing can follow
                return false;
            }
            rest = rest.subspan(count);
        }
    }
    return true;
}

std::size_t TVkVioTcpSSL::ReadNoWait(std::span<std::byte> to) {
    const auto session = CurrentSession();
    if (!session) return TVkVioTcp::ReadNoWait(to);
    if (to.empty()) return 0;
    std::lock_guard reading(receiveLock_);
    ClearError();
    for (;;) {
        const auto [count, state] = session->Read(to);
        if (count > 0 || state == Session::State::Ended) return count;
        if (state == Session::State::Broken) {
            SetError("The server has sent a record that cannot be decrypted", EPROTO);
            return 0;
        }
        // Some records want an answer at once. A writer that is busy takes it along. A server that has gone needs none, and may
        // have said more before.
        if (std::unique_lock guard(sendLock_, std::try_to_lock); guard) SendRecords(*session);
        if (!Receive(*session)) return 0;
    }
}

std::size_t TVkVioTcpSSL::WriteNoWait(std::span<const std::byte> from) {
    const auto session = CurrentSession();
    if (!session) return TVkVioTcp::WriteNoWait(from);
    if (from.empty()) return 0;
    from = from.first(std::min(from.size(), MaxWrite));
    const Deadline deadline = AfterSeconds(GetReceiveTimeout());
    for (;;) {
        const auto [count, state] = session->Write(from);
        if (state != Session::State::Open) {
            SetError("The TLS session takes no more data", EPROTO);
            return 0;
        }
        if (!Send(*session)) return 0;
        if (count > 0) return count;
        if (std::unique_lock reading(receiveLock_, std::try_to_lock); reading) {
            if (!Receive(*session)) return 0;
        } else if (deadline.Left() != 0) {  // another thread reads, and goes on with the handshake
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        } else {
            SetError("The server does not finish its new handshake", EAGAIN);
            return 0;
        }
    }
}

bool TVkVioTcpSSL::WaitForData(int milliseconds) {
    const auto session = CurrentSession();
    if (!session) return TVkVioTcp::WaitForData(milliseconds);
    const Deadline deadline(milliseconds);
    std::lock_guard reading(receiveLock_);
    // A record may hold nothing for the reader, such as a new session ticket.
    while (!HasBuffered() && !session->LookAhead()) {
        if (!TVkVioTcp::WaitForData(deadline.Left())) return false;
        if (!Receive(*session)) return true;
    }
    return true;
}
