#include "net/ConnectionOptions.h"

#include <array>
#include <cstdlib>
#include <string_view>
#include <tuple>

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

// [scheme://][user:password@]host[:port][/...], the host in brackets when it is an IPv6 address.
ProxyAddress ParseProxy(std::string_view text) {
    if (auto scheme = text.find("://"); scheme != text.npos) text.remove_prefix(scheme + 3);
    text = text.substr(0, text.find('/'));
    if (auto user = text.rfind('@'); user != text.npos) text.remove_prefix(user + 1);
    std::string_view host;
    if (text.starts_with('[')) {
        text.remove_prefix(1);
        host = FetchToken(text, "]");
        if (text.starts_with(':')) text.remove_prefix(1);
    } else {
        host = FetchToken(text, ":");
    }
    return {std::string(host), TryParseDecimal<int>(text).value_or(0)};
}

}  // namespace

bool TProxyOptions::operator==(const TProxyOptions& other) const {
    auto key = [](const TProxyOptions& o) {
        return std::tie(o.Hostname, o.Port, o.Username, o.Password, o.SocksVersion, o.IsWebProxy, o.UseSystemSettings);
    };
    return key(*this) == key(other);
}

std::optional<ProxyAddress> TProxyOptions::GetSystemProxy() const {
    constexpr std::array schemes{"all", "http", "https", "ftp", "socks"};  // by TVkProxyType
    std::string value = FromEnvironment(schemes.at(static_cast<std::size_t>(SystemProxyType)));
    if (value.empty()) value = FromEnvironment("all");
    ProxyAddress proxy = ParseProxy(value);
    if (proxy.Host.empty()) return std::nullopt;
    return proxy;
}
