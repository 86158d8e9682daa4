#include "net/ConnectionOptions.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string_view>
#include <tuple>

#include "net/Socket.h"
#include "net/UrlAuthority.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

std::string FromEnvironment(std::string_view scheme) {
    std::string name = std::string(scheme) + "_proxy";
    if (const char* value = std::getenv(name.c_str()); value && *value) return value;
    name = UpperAscii(name);
    // A web server puts the header "Proxy" of any request there.
    if (name == "HTTP_PROXY" && std::getenv("REQUEST_METHOD")) return {};
    const char* value = std::getenv(name.c_str());
    return value ? value : "";
}

// [scheme://][user:password@]host[:port][/...]
struct SystemProxy {
    std::string Scheme;
    UrlAuthority Address;
    int Port = 0;
};

std::optional<SystemProxy> FindSystemProxy(TVkProxyType type) {
    constexpr std::array schemes{"all", "http", "https", "ftp", "socks"};  // by TVkProxyType
    std::string value = FromEnvironment(schemes.at(static_cast<std::size_t>(type)));
    if (value.empty()) value = FromEnvironment("all");
    SystemProxy proxy;
    std::string_view rest = value;
    if (rest.find("://") != rest.npos) proxy.Scheme = LowerAscii(FetchToken(rest, "://"));
    proxy.Address = UrlAuthority::Parse(rest.substr(0, rest.find('/')));
    if (proxy.Address.Host.empty()) return std::nullopt;
    const std::string_view port = proxy.Address.PortText;
    if (!port.empty()) proxy.Port = TryParseDecimal<int>(port.substr(1)).value_or(0);
    return proxy;
}

// 10.0.0.0/8, or a single address.
bool HasAddress(std::string_view network, const SocketAddress& address) {
    const auto start = SocketAddress::FromLiteral(std::string(FetchToken(network, "/")), TIPVersion::ivIPBoth);
    if (!start || start->Family() != address.Family()) return false;
    const auto first = start->AddressBytes(), bytes = address.AddressBytes();
    const std::size_t size = 8 * bytes.size(), length = TryParseDecimal<std::size_t>(network).value_or(size);
    for (std::size_t bit = 0; bit < std::min(length, size); ++bit) {
        if (((first[bit / 8] ^ bytes[bit / 8]) & std::byte(0x80 >> bit % 8)) != std::byte(0)) return false;
    }
    return true;
}

// Whether no_proxy names the host: by its name, by one above it, by its address or with all others.
bool NeedsNoSystemProxy(const std::string& host) {
    const auto address = SocketAddress::FromLiteral(host, TIPVersion::ivIPBoth);
    const std::string name = '.' + LowerAscii(host), list = FromEnvironment("no");
    const auto entries = SplitText(list, ", ");
    return std::ranges::any_of(entries, [&](std::string_view entry) {
        if (entry.empty() || entry == "*") return !entry.empty();
        if (address) return HasAddress(entry, *address);
        return name.ends_with((entry.starts_with('.') ? "" : ".") + LowerAscii(entry));
    });
}

}  // namespace

bool TProxyOptions::operator==(const TProxyOptions& other) const {
    auto key = [](const TProxyOptions& o) {
        return std::tie(o.Hostname, o.Port, o.Username, o.Password, o.SocksVersion, o.IsWebProxy, o.UseSystemSettings);
    };
    return key(*this) == key(other);
}

std::optional<ProxyAddress> TProxyOptions::GetSystemProxy() const {
    const auto proxy = FindSystemProxy(SystemProxyType);
    if (!proxy) return std::nullopt;
    return ProxyAddress{proxy->Address.Host, proxy->Port};
}

TProxyOptions TProxyOptions::For(const std::string& host) const {
    TProxyOptions way = *this;
    way.SystemProxyFound = false;
    if (!UseSystemSettings) return way;
    if (NeedsNoSystemProxy(host)) {
        way.Hostname.clear();
        return way;
    }
    const auto proxy = FindSystemProxy(SystemProxyType);
    if (!proxy) return way;
    const auto& [scheme, address, port] = *proxy;
    way.SystemProxyFound = true;
    way.Hostname = address.Host;
    way.Port = port;
    if (address.HasLogin()) std::tie(way.Username, way.Password) = std::tie(address.User, address.Password);
    if (!scheme.empty()) {
        using enum TVkSocksVersion;
        way.SocksVersion = !scheme.starts_with("socks") ? svNoSocks : scheme.starts_with("socks4") ? svSocks4 : svSocks5;
        if (scheme == "socks5h") way.ResolveDNS = false;  // the proxy knows the hosts
    }
    return way;
}
