#include "net/Socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <fmt/printf.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <memory>
#include <thread>
#include <utility>

#include "runtime/Bytes.h"
#include "runtime/Error.h"
#include "runtime/OnFailure.h"
#include "runtime/Text.h"
#include "runtime/TimeLimit.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// A short answer comes within this time, and sleeping and waking would take longer than that.
constexpr auto lookTime = 120us;
// Beyond this size the peer is streaming. A reader that sleeps on the socket is woken for every few kilobytes,
// at the peer's cost; one that naps finds much more at once.
constexpr std::size_t streamingSize = 256 * 1024;
constexpr auto napTime = 200us;

// A signal that arrives just before a wait begins does not interrupt it: so no sleep is longer than this, in milliseconds.
constexpr int sleepTime = 1000;

// The system numbers the sockets, too, and uses no number twice. 0: that is no socket.
std::uint64_t Identify(int handle) {
    std::uint64_t cookie = 0;
    socklen_t size = sizeof cookie;
    return getsockopt(handle, SOL_SOCKET, SO_COOKIE, &cookie, &size) == 0 ? cookie : 0;
}

// Calls a function that sends or receives without waiting.
template <class Call> Transfer Try(Call call) {
    ssize_t count;
    do count = call();
    while (count < 0 && errno == EINTR);
    if (count < 0) return {0, errno};
    return {static_cast<std::size_t>(count), 0};
}

Transfer Receive(int handle, std::span<std::byte> to) {
    return Try([&] { return recv(handle, to.data(), to.size(), MSG_DONTWAIT); });
}

bool HasSeveralCores() {
    cpu_set_t cores;
    return sched_getaffinity(0, sizeof cores, &cores) != 0 || CPU_COUNT(&cores) > 1;
}

// A look-up of the C library takes locks that a forked child would inherit, but holds none while it waits for a name server. So
// a fork waits for the quick ones, which may last a while on a busy machine. Others go on beside it, and no new one begins.
class QuickLookUp {
public:
    static constexpr int LongestTime = 100;  // milliseconds

    QuickLookUp() {
        const std::lock_guard lock(start_);
        ++count_;
    }
    ~QuickLookUp() { --count_; }
    QuickLookUp(const QuickLookUp&) = delete;
    QuickLookUp& operator=(const QuickLookUp&) = delete;

private:
    static void BeforeFork() {
        start_.lock();
        const Deadline end(LongestTime);
        while (count_ > 0 && end.Left() > 0) std::this_thread::sleep_for(100us);
    }
    static void InParent() { start_.unlock(); }
    static void InChild() {
        count_ = 0;
        start_.unlock();
    }

    static constinit inline std::mutex start_;
    static constinit inline std::atomic<int> count_ = 0;
    [[maybe_unused]] static inline const int isKnown_ = pthread_atfork(BeforeFork, InParent, InChild);
};

std::optional<SocketAddress> LookUp(const std::string& host, int family, int& error) {
    addrinfo hints{};
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    addrinfo* found = nullptr;
    int result = getaddrinfo(host.c_str(), nullptr, &hints, &found);
    if (result != 0) {
        error = result == EAI_SYSTEM ? errno : result == EAI_AGAIN ? result : 0;
        return std::nullopt;
    }
    SocketAddress address;
    std::memcpy(address.Data(), found->ai_addr, found->ai_addrlen);
    freeaddrinfo(found);
    return address;
}

std::optional<SocketAddress> LookUp(const std::string& host, TIPVersion version, int& error) {
    std::optional<SocketAddress> address;
    if (version != TIPVersion::ivIPv4) address = LookUp(host, AF_INET6, error);
    if (!address && version != TIPVersion::ivIPv6) address = LookUp(host, AF_INET, error);
    return address;
}

}  // namespace

std::string DescribeSocketError(std::string what, int code) {
    // EAGAIN only gets here when a wait was over.
    const std::string reason = SystemErrorText(code == EAGAIN ? ETIMEDOUT : code);
    return what + fmt::sprintf(":\r\n%s.\r\nSocket Error Code: %d($%X)", reason, code, code);
}

void RaiseSocketError(std::string what, int code) { throw SocketException(DescribeSocketError(std::move(what), code), code); }

std::uint16_t CheckPort(int port) {
    if (!std::in_range<std::uint16_t>(port)) throw SocketException("There is no port " + std::to_string(port), EINVAL);
    return static_cast<std::uint16_t>(port);
}

int ToMilliseconds(int seconds) { return seconds <= 0 || seconds > INT_MAX / 1000 ? -1 : seconds * 1000; }

Deadline AfterSeconds(int seconds) { return Deadline(ToMilliseconds(seconds)); }

std::optional<SocketAddress> SocketAddress::FromLiteral(const std::string& text, TIPVersion version) {
    SocketAddress address;
    auto* v6 = reinterpret_cast<sockaddr_in6*>(&address.storage_);
    auto* v4 = reinterpret_cast<sockaddr_in*>(&address.storage_);
    if (version != TIPVersion::ivIPv4 && inet_pton(AF_INET6, text.c_str(), &v6->sin6_addr) == 1) {
        v6->sin6_family = AF_INET6;
        return address;
    }
    if (version != TIPVersion::ivIPv6 && inet_pton(AF_INET, text.c_str(), &v4->sin_addr) == 1) {
        v4->sin_family = AF_INET;
        return address;
    }
    return std::nullopt;
}

static std::optional<SocketAddress> FindEnd(int handle, decltype(getsockname)& find) {
    SocketAddress address;
    socklen_t size = sizeof(sockaddr_storage);
    if (find(handle, address.Data(), &size) != 0) return std::nullopt;
    return address;
}

std::optional<SocketAddress> SocketAddress::LocalOf(int handle) { return FindEnd(handle, getsockname); }
std::optional<SocketAddress> SocketAddress::RemoteOf(int handle) { return FindEnd(handle, getpeername); }

std::span<const std::byte> SocketAddress::AddressBytes() const {
    const auto* start = reinterpret_cast<const std::byte*>(&storage_);
    if (Family() == AF_INET) return {start + offsetof(sockaddr_in, sin_addr), sizeof(in_addr)};
    if (Family() == AF_INET6) return {start + offsetof(sockaddr_in6, sin6_addr), sizeof(in6_addr)};
    throw SocketException("Unknown socket error", 0);
}

std::string AddressText(std::span<const std::byte> bytes) {
    std::string text;
    if (bytes.size() == 4) {
        for (auto byte : bytes) AddToList(text, std::to_string(std::to_integer<int>(byte)), ".");
    } else {
        for (std::size_t i = 0; i < bytes.size(); i += 2) {
            text += fmt::sprintf(i == 0 ? "%.4X" : ":%.4X", LoadBE<std::uint16_t>(&bytes[i]));
        }
    }
    return text;
}

// The port lies at the same place in both forms.
static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));

int SocketAddress::Port() const {
    AddressBytes();  // refuses other families
    return ntohs(reinterpret_cast<const sockaddr_in*>(&storage_)->sin_port);
}

void SocketAddress::SetPort(int port) { reinterpret_cast<sockaddr_in*>(&storage_)->sin_port = htons(CheckPort(port)); }

std::optional<SocketAddress> ResolveHost(const std::string& host, TIPVersion version, int& error, std::stop_token stop) {
    error = 0;
    if (auto literal = SocketAddress::FromLiteral(host, version)) return literal;

    // The name service cannot be interrupted. So a thread asks it, and goes on alone when nobody waits any more; the last of the
    // two frees the answer.
    struct Question {
        std::optional<SocketAddress> address;
        int error = 0;
        Event answered;
    };
    auto question = std::make_shared<Question>();
    const auto ask = [question, host, version](const std::stop_token&) {
        question->address = LookUp(host, version, question->error);
        question->answered.Set();
    };
    std::optional<QuickLookUp> quickOne(std::in_place);
    std::jthread thread;  // its end takes a lock of the C library, too
    const OnFailure letGo([&] { thread.detach(); });
    try {
        thread = StartThread(ask);
    } catch (const std::system_error&) {
        ask({});  // no more threads may be made: then it takes as long as it takes
    }
    if (!question->answered.Wait(QuickLookUp::LongestTime, stop)) quickOne.reset();
    if (!question->answered.Wait(-1, stop)) {
        thread.detach();
        error = stop.stop_requested() ? ECANCELED : EAGAIN;
        return std::nullopt;
    }
    error = question->error;
    return question->address;
}

Socket::Socket(int handle) : handle_(handle), identity_(Identify(handle)), hasSeveralCores_(HasSeveralCores()) {
    const timeval time{.tv_sec = sleepTime / 1000};
    setsockopt(handle, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
}

Socket::~Socket() {
    if (Handle() >= 0) close(handle_);
}

int Socket::Handle() const { return Identify(handle_) == identity_ ? handle_ : -1; }

void Socket::Shutdown(int mode) const {
    if (!forkMark_.Inherited()) shutdown(Handle(), mode);
}

void Socket::SetOption(int level, int name, int value) const { setsockopt(Handle(), level, name, &value, sizeof value); }

// The system knows the other end as a socket of its own. One that no program has belongs to no file.
bool Socket::IsAbandoned() const {
    const auto peer = SocketAddress::RemoteOf(Handle()), here = SocketAddress::LocalOf(Handle());
    const int system = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    if (system < 0) return false;
    const Socket diagnosis(system);
    if (!peer || !here) return false;

    struct {
        nlmsghdr Head;
        inet_diag_req_v2 Body;
    } question{};
    question.Head = {.nlmsg_len = sizeof question, .nlmsg_type = SOCK_DIAG_BY_FAMILY, .nlmsg_flags = NLM_F_REQUEST};
    question.Body.sdiag_family = static_cast<std::uint8_t>(peer->Family());
    question.Body.sdiag_protocol = IPPROTO_TCP;
    question.Body.idiag_states = ~0U;
    inet_diag_sockid& id = question.Body.id;
    id.idiag_sport = htons(CheckPort(peer->Port()));
    id.idiag_dport = htons(CheckPort(here->Port()));
    std::ranges::copy(peer->AddressBytes(), std::as_writable_bytes(std::span(id.idiag_src)).begin());
    std::ranges::copy(here->AddressBytes(), std::as_writable_bytes(std::span(id.idiag_dst)).begin());
    std::ranges::fill(id.idiag_cookie, INET_DIAG_NOCOOKIE);

    struct {
        nlmsghdr Head;
        inet_diag_msg Body;
    } answer{};
    return diagnosis.TryWrite(std::as_bytes(std::span(&question, 1))).Count == sizeof question &&
           diagnosis.TryRead(std::as_writable_bytes(std::span(&answer, 1))).Count == sizeof answer &&
           answer.Head.nlmsg_type == SOCK_DIAG_BY_FAMILY && answer.Body.idiag_inode == 0;
}

int Socket::Connect(const SocketAddress& address, std::stop_token stop) const {
    std::stop_callback wake(stop, [this] { Shutdown(); });
    const int handle = Handle(), flags = fcntl(handle, F_GETFL);
    fcntl(handle, F_SETFL, flags | O_NONBLOCK);
    const int result = connect(handle, address.Data(), address.Size());
    const int reason = errno;
    fcntl(handle, F_SETFL, flags);
    if (result != 0) {
        // An interrupted connect goes on by itself, like one that would block.
        if (reason != EINPROGRESS && reason != EINTR) return reason;
        if (!Wait(POLLOUT, Deadline(-1))) return EAGAIN;
    }
    if (stop.stop_requested()) return ECANCELED;
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(Handle(), SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

Transfer Socket::TryRead(std::span<std::byte> to) const { return Receive(Handle(), to); }

Transfer Socket::TryWrite(std::span<const std::byte> from) const {
    return Try([&] { return send(Handle(), from.data(), from.size(), MSG_NOSIGNAL | MSG_DONTWAIT); });
}

Transfer Socket::Read(std::span<std::byte> to, std::size_t answered, const Deadline& deadline) {
    if (!CheckNowAndThen()) return {0, EAGAIN};
    if (answered == 0 && hasSeveralCores_) return ReadFirst(to, deadline);
    const int handle = Handle();
    Transfer transfer = Receive(handle, to);
    if (transfer.Error == EAGAIN && answered > streamingSize) {
        std::this_thread::sleep_for(napTime);
        transfer = Receive(handle, to);
    }
    if (transfer.Error != EAGAIN) return transfer;
    // The peer may hold the last bytes back until it knows that the others have arrived, and we would tell it 40 ms later.
    constexpr int atOnce = 1;
    setsockopt(handle, IPPROTO_TCP, TCP_QUICKACK, &atOnce, sizeof atOnce);
    return SleepAndRead(handle, to, deadline);
}

// Sleeps in the read itself where it can: that is one call of the system less than waiting first.
Transfer Socket::SleepAndRead(int handle, std::span<std::byte> to, const Deadline& deadline) const {
    for (;; handle = Handle()) {
        if (const int left = deadline.Left(); left >= 0 && left < sleepTime) {
            if (!Wait(POLLIN, deadline)) return {0, EAGAIN};
            if (const Transfer transfer = TryRead(to); transfer.Error != EAGAIN) return transfer;
            continue;
        }
        const auto count = recv(handle, to.data(), to.size(), 0);
        if (count >= 0) return {static_cast<std::size_t>(count), 0};
        if (errno != EAGAIN && errno != EINTR) return {0, errno};
        CheckSignals();
    }
}

// The start of an answer: all of it, when it is a short one.
Transfer Socket::ReadFirst(std::span<std::byte> to, const Deadline& deadline) {
    const auto start = Clock::now();
    const int handle = Handle();
    Transfer transfer{0, EAGAIN};
    if (answerWait_.Looks()) {
        do {
            transfer = Receive(handle, to);
        } while (transfer.Error == EAGAIN && sched_yield() == 0 && Clock::now() < start + lookTime);
        if (Clock::now() > start + 20 * lookTime) answerWait_.LostCore();
    }
    if (transfer.Error == EAGAIN) {
        if (answerWait_.Looks()) answerWait_.HasMissed();
        transfer = SleepAndRead(handle, to, deadline);
    }
    answerWait_.Add(Clock::now() - start);
    return transfer;
}

short Socket::Wait(short events, const Deadline& deadline) const {
    for (;;) {
        pollfd watched{Handle(), events, 0};
        if (watched.fd < 0) return POLLNVAL;
        int time = deadline.Left();
        if (HasSignalCheck() && (time < 0 || time > sleepTime)) time = sleepTime;
        int ready = poll(&watched, 1, time);
        if (ready > 0) return watched.revents;
        if (ready == 0 && deadline.Left() == 0) return 0;
        if (ready < 0 && errno != EINTR) RaiseSocketError("Error on data waiting from the connection", errno);
        CheckSignals();
    }
}
