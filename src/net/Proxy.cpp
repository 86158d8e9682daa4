/*
 * Speaks the opening exchange with a proxy over a TVkVio, as a client for HTTP CONNECT, Socks 4
 * and Socks 5, and as the proxy itself for the two Socks versions. Messages are built in memory
 * and sent whole, and a reply is read to its last byte and no further, because what follows
 * belongs to the target. On the proxy's side ReadSocksRequest tells where the client wants to go,
 * and WriteSocksReply answers once that connection stands. The position in the stream is the state
 * that the steps share, so their order is fixed by the protocols.
 */
#include "net/Proxy.h"

#include <fmt/printf.h>

#include <array>

#include "crypto/Base64.h"
#include "net/Socket.h"
#include "net/UrlAuthority.h"
#include "net/Vio.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

namespace {

constexpr std::uint8_t socks4 = 4, socks5 = 5, connectCommand = 1;
// 255 is the proxy's answer that none of the offered methods suits it.
constexpr std::uint8_t noAuthentication = 0, passwordAuthentication = 2, noMethod = 255;
constexpr std::uint8_t ipv4Type = 1, nameType = 3, ipv6Type = 4;
constexpr int socks4Granted = 90;
// Bounds two things that finish with a mark instead of telling their length: the head of an HTTP
// reply, and the user's name in a Socks 4 request.
constexpr std::size_t maxReplySize = 1024;

constexpr auto isClosed = "The proxy has closed the connection";

// Exactly that many bytes, however they are cut up on the way: what follows belongs to the target.
void ReadExactly(TVkVio& vio, std::span<std::byte> to) {
    while (!to.empty()) {
        std::size_t count = vio.ReadNoWait(to);
        // Must not return: with a count of 0 the loop would ask for the same bytes again without
        // end.
        if (count == 0) vio.RaiseLastError(isClosed);
        to = to.subspan(count);
    }
}

// The array needs no initial value, since ReadExactly either fills it whole or raises.
template <std::size_t Size> std::array<std::uint8_t, Size> ReadNumbers(TVkVio& vio) {
    std::array<std::uint8_t, Size> numbers;
    ReadExactly(vio, std::as_writable_bytes(std::span(numbers)));
    return numbers;
}

void Send(TVkVio& vio, std::span<const std::byte> request) {
    if (vio.Write(request) != request.size()) vio.RaiseLastError(isClosed);
}

// A message that begins with these bytes.
ByteBuffer Message(std::initializer_list<std::uint8_t> start) {
    ByteBuffer message;
    message.Append(std::as_bytes(std::span(start.begin(), start.size())));
    return message;
}

// One byte tells the length.
template <class Buffer> void AppendShortText(Buffer& buffer, std::string_view text) {
    // Has to come before the cast below, which would turn a size of 256 into a length of 0.
    if (text.size() > 255) throw ArgumentException("A name or password for a Socks proxy has at most 255 bytes");
    const char size = static_cast<char>(text.size());
    buffer.Append(std::string_view(&size, 1));
    buffer.Append(text);
}

void AppendSocks5Address(ByteBuffer& buffer, const std::string& host, int port) {
    if (const auto address = SocketAddress::FromLiteral(host, TIPVersion::ivIPBoth)) {
        buffer.AppendBE<std::uint8_t>(address->Family() == AF_INET6 ? ipv6Type : ipv4Type);
        buffer.Append(address->AddressBytes());
    } else {
        buffer.AppendBE<std::uint8_t>(nameType);
        AppendShortText(buffer, host);
    }
    buffer.AppendBE<std::uint16_t>(CheckPort(port));
}

// The address block of a request or a reply.
ProxyAddress ReadSocks5Address(TVkVio& vio, int type, const std::string& unknownType) {
    // Checked before anything is read, since the type decides how many bytes follow.
    if (type != nameType && type != ipv4Type && type != ipv6Type) throw SocketException(unknownType, 0);
    std::string host(type == nameType ? ReadNumbers<1>(vio)[0] : type == ipv4Type ? 4 : 16, '\0');
    ReadExactly(vio, std::as_writable_bytes(std::span(host)));
    if (type != nameType) host = AddressText(AsBytes(host));
    auto port = ReadNumbers<2>(vio);
    return {host, LoadBE<std::uint16_t>(port.data())};
}

void LogInToSocks5(TVkVio& vio, const TProxyOptions& proxy) {
    ByteBuffer greeting = Message({socks5, 1, noAuthentication});
    if (!proxy.Username.empty()) greeting = Message({socks5, 2, noAuthentication, passwordAuthentication});
    Send(vio, greeting.Data());
    auto [version, method] = ReadNumbers<2>(vio);
    if (version != socks5 || method == noMethod) throw SocketException("Socks access denided", 0);
    if (method != passwordAuthentication) return;

    // The login message has a version number of its own, 1, not the 5 of the messages around it.
    SecretText login = "\1";
    AppendShortText(login, proxy.Username);
    AppendShortText(login, proxy.Password);
    Send(vio, AsBytes(login));
    if (ReadNumbers<2>(vio)[1] != 0) throw SocketException("Socks access denided", 0);
}

// The head of the reply without the empty line that ends it; not a byte more is read.
std::string ReadHttpResponseHeader(TVkVio& vio) {
    constexpr std::string_view end = "\r\n\r\n";
    std::string head;
    while (!head.ends_with(end)) {
        // As many bytes as are surely part of the head: what is missing of its end.
        std::size_t matched = end.size() - 1;
        while (!head.ends_with(end.substr(0, matched))) --matched;
        std::size_t size = head.size();
        // At most 4 bytes are asked for after the first read, so a head that passes here stays
        // below 1024.
        if (size + end.size() >= maxReplySize) throw SocketException("HTTP response is too large", 0);
        // The shortest head that CheckHttpResponse accepts, "HTTP/1.1 200" with the end, has 16
        // bytes, so the first read may ask for that many. Later a head that stops after "\r\n"
        // lacks at least 2 bytes, and one that stops after a letter at least 4. Asking for more
        // could swallow bytes of the target.
        head.resize(size + (head.empty() ? 16 : end.size() - matched));
        std::size_t count = vio.ReadNoWait(std::as_writable_bytes(std::span(head).subspan(size)));
        if (count == 0) vio.RaiseLastError(isClosed);
        // Fewer bytes may have come than asked for. The zeros left over must go, or the next
        // search for the end would look at them.
        head.resize(size + count);
    }
    head.resize(head.size() - end.size());
    return head;
}

void CheckHttpResponse(const std::string& head) {
    std::string version = head.substr(0, 9);
    if (version != "HTTP/1.1 " && version != "HTTP/1.0 ") throw SocketException("Unknown HTTP version: " + version, 0);
    // The check above guarantees nine characters, without which substr(9) would throw
    // std::out_of_range. Other codes of success, such as 204, count as errors too.
    if (head.substr(9, 3) != "200") throw SocketException("HTTP error: " + head.substr(9), 0);
}

SocksRequest ReadSocks4Request(TVkVio& vio) {
    // The version byte is already gone. The bytes 1, 0, 80, 10, 0, 0, 1 are the command, port 80
    // and the address 10.0.0.1.
    auto head = ReadNumbers<7>(vio);
    // The name has no length in front, so it is read byte by byte up to its zero, and dropped. An
    // empty name is just the zero.
    for (std::size_t size = 0; ReadNumbers<1>(vio)[0] != 0;) {  // the user's name
        if (++size > maxReplySize) throw SocketException("Socks response is too large", 0);
    }
    if (head[0] != connectCommand) throw SocketException("Unsupported Socks command type", 0);
    return {TVkSocksVersion::svSocks4, AddressText(std::as_bytes(std::span(head).subspan(3))), LoadBE<std::uint16_t>(&head[1])};
}

SocksRequest ReadSocks5Request(TVkVio& vio) {
    std::string methods(ReadNumbers<1>(vio)[0], '\0');
    ReadExactly(vio, std::as_writable_bytes(std::span(methods)));
    if (methods.find(noAuthentication) == methods.npos && methods.find(passwordAuthentication) == methods.npos) {
        throw SocketException("Unsupported Socks auth type", 0);
    }
    Send(vio, Message({socks5, noAuthentication}).Data());

    // The client sends this part after it has the choice of method, so the answer above must go
    // out first.
    auto [version, command, reserved, type] = ReadNumbers<4>(vio);
    if (version != socks5) throw SocketException("Unknown Socks version", 0);
    if (command != connectCommand) throw SocketException("Unsupported Socks command type", 0);
    ProxyAddress target = ReadSocks5Address(vio, type, "Unknown Socks address type");
    return {TVkSocksVersion::svSocks5, target.Host, target.Port};
}

}  // namespace

// User "a" with password "b" gives "Basic YTpi", the Base64 form of "a:b".
SecretText EncodeLogin(std::string_view user, std::string_view password) {
    const SecretText login = SecretText(user).Append(":").Append(password);
    return SecretText("Basic ").Append(SecretText(TBase64::Encode(AsBytes(login))));
}

void HttpConnect(TVkVio& vio, const ProxyAddress& target, const TProxyOptions& proxy, const std::string& userAgent) {
    // The length is given because the constructor would otherwise stop at the zero byte and leave
    // it out of the search. A line break in either text would start a header line of its own.
    constexpr std::string_view lineEnds("\r\n\0", 3);
    if ((target.Host + userAgent).find_first_of(lineEnds) != std::string::npos) {
        throw ArgumentException("A host name or user agent must not contain line breaks");
    }
    const std::string host = UrlAuthority{.Host = target.Host}.HostText() + ":" + std::to_string(target.Port);
    // An agent of nothing but blanks sends no header at all.
    const std::string agent = Trim(userAgent).empty() ? "" : "\r\nUser-Agent: " + userAgent;
    SecretText request;
    if (proxy.Username.empty() && proxy.Password.empty()) {
        request.Append(fmt::sprintf("CONNECT %s HTTP/1.0%s\r\n\r\n", host, agent));
    } else {
        // Some proxies refuse a request of version 1.1 that has no Host.
        request.Append(fmt::sprintf("CONNECT %s HTTP/1.1\r\nHost: %s%s\r\nProxy-Authorization: ", host, host, agent));
        request.Append(EncodeLogin(proxy.Username, proxy.Password)).Append("\r\n\r\n");
    }
    Send(vio, AsBytes(request));
    CheckHttpResponse(ReadHttpResponseHeader(vio));
}

void Socks4Connect(TVkVio& vio, const SocketAddress& target, const TProxyOptions& proxy) {
    // A zero ends the name in the request, so one inside it would cut the name short and leave the
    // rest over as stray bytes.
    if (proxy.Username.find('\0') != std::string::npos) throw ArgumentException("A user name must not contain a zero byte");
    ByteBuffer request = Message({socks4, connectCommand});
    request.AppendBE<std::uint16_t>(CheckPort(target.Port()));
    request.Append(target.AddressBytes());
    request.Append(proxy.Username);
    request.AppendBE<std::uint8_t>(0);
    Send(vio, request.Data());
    // The second of the eight bytes is the verdict. The other six, port and address, are of no use
    // here but must leave the stream.
    if (ReadNumbers<8>(vio)[1] != socks4Granted) throw SocketException("Socks access denided", 0);
}

void Socks5Connect(TVkVio& vio, const ProxyAddress& target, const TProxyOptions& proxy) {
    LogInToSocks5(vio, proxy);
    ByteBuffer request = Message({socks5, connectCommand, 0});
    AppendSocks5Address(request, target.Host, target.Port);
    Send(vio, request.Data());

    auto [version, reply, reserved, type] = ReadNumbers<4>(vio);
    if (reply != 0) throw SocketException(fmt::sprintf("Socks access denided [%d]", reply), 0);
    // The address is dropped, but its length varies with the type, so it has to be parsed to find
    // where the target's bytes begin.
    ReadSocks5Address(vio, type, fmt::sprintf("Unknown Socks address type [%d]", type));
}

// The first byte picks the version and is consumed here, so the two readers start with the second.
SocksRequest ReadSocksRequest(TVkVio& vio) {
    switch (ReadNumbers<1>(vio)[0]) {
        case socks4:
            return ReadSocks4Request(vio);
        case socks5:
            return ReadSocks5Request(vio);
        default:
            throw SocketException("Unknown Socks version", 0);
    }
}

void WriteSocksReply(TVkVio& vio, const SocksRequest& request) {
    ByteBuffer reply;
    if (request.Version == TVkSocksVersion::svSocks4) {
        reply = Message({0, socks4Granted, 0, 0, 0, 0, 0, 0});
    } else if (request.Version == TVkSocksVersion::svSocks5) {
        reply = Message({socks5, 0, 0});
        // Some clients understand nothing but an address here.
        const bool isName = !SocketAddress::FromLiteral(request.Host, TIPVersion::ivIPBoth);
        // The port is kept even when zeros stand in for a name.
        AppendSocks5Address(reply, isName ? "0.0.0.0" : request.Host, request.Port);
    } else {
        throw SocketException("Unknown Socks version", 0);
    }
    Send(vio, reply.Data());
}
