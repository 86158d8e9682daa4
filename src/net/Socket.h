#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>

#include "net/AnswerWait.h"
#include "net/ConnectionOptions.h"
#include "runtime/Sync.h"

// "<what>:\r\n<the system's message>.\r\nSocket Error Code: <code>"
std::string DescribeSocketError(std::string what, int code);
[[noreturn]] void RaiseSocketError(std::string what, int code);

std::uint16_t CheckPort(int port);  // or SocketException

// For time-outs. 0 and less mean without limit, which is -1 in milliseconds.
int ToMilliseconds(int seconds);
Deadline AfterSeconds(int seconds);

// 4 bytes give dotted decimal, 16 bytes eight groups of four upper-case digits.
std::string AddressText(std::span<const std::byte> bytes);

// The address of one end of a connection, IPv4 or IPv6.
class SocketAddress {
public:
    static std::optional<SocketAddress> FromLiteral(const std::string& text, TIPVersion version);
    // Of a socket. errno tells why there is none.
    static std::optional<SocketAddress> LocalOf(int handle);
    static std::optional<SocketAddress> RemoteOf(int handle);

    int Family() const { return storage_.ss_family; }
    std::string Text() const { return AddressText(AddressBytes()); }
    int Port() const;
    void SetPort(int port);
    std::span<const std::byte> AddressBytes() const;  // 4 or 16, in network order; none: SocketException

    const sockaddr* Data() const { return reinterpret_cast<const sockaddr*>(&storage_); }
    sockaddr* Data() { return reinterpret_cast<sockaddr*>(&storage_); }
    socklen_t Size() const { return Family() == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in); }

private:
    sockaddr_storage storage_{};
};

// The first address of a host: IPv6 is asked for first when both versions will do. Waits for the name service until stop
// is asked. Without an address `error` is an errno value: EAGAIN when time was over, ECANCELED, or 0 for an unknown name;
// or it is EAI_AGAIN, when the name servers have no answer.
std::optional<SocketAddress> ResolveHost(const std::string& host, TIPVersion version, int& error, std::stop_token stop);

// The outcome of one transfer. Count 0: the end of the stream, or Error is an errno value, EAGAIN when time was over.
struct Transfer {
    std::size_t Count = 0;
    int Error = 0;
};

// Owns the handle of a stream socket. Signals never end a wait early.
//
// A handle is only a number. A daemon closes all that it has inherited, and ours goes to the next file or session that somebody
// opens. So the number is used only as long as it stands for our socket, also to close it.
class Socket {
public:
    explicit Socket(int handle);
    ~Socket();
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    int Handle() const;                         // -1 when it has been closed behind our back
    void Shutdown(int mode = SHUT_RDWR) const;  // nothing in a forked child: it would end the stream of the parent
    void SetOption(int level, int name, int value) const;

    // For a peer that has ended sending: whether its program has closed the socket, too, and will never read. Only known of
    // programs on this machine.
    bool IsAbandoned() const;

    // 0, or an errno value: EAGAIN when time was over, ECANCELED when stop was asked.
    int Connect(const SocketAddress& address, std::stop_token stop) const;

    Transfer TryRead(std::span<std::byte> to) const;  // never waits
    Transfer TryWrite(std::span<const std::byte> from) const;
    // Waits for at least one byte. `answered` is what has arrived of the current answer: it decides how to wait.
    Transfer Read(std::span<std::byte> to, std::size_t answered, const Deadline& deadline);
    // The poll events that came true; 0 when time is over.
    short Wait(short events, const Deadline& deadline) const;

private:
    Transfer ReadFirst(std::span<std::byte> to, const Deadline& deadline);
    Transfer SleepAndRead(int handle, std::span<std::byte> to, const Deadline& deadline) const;

    const int handle_;
    const std::uint64_t identity_;
    const ForkMark forkMark_;
    const bool hasSeveralCores_;
    AnswerWait answerWait_;
};
