#include "pg/session/ConnectionKeys.h"

#include <algorithm>
#include <array>

#include "pg/protocol/Settings.h"

namespace {

template <auto Member> constexpr std::string_view NameOf() {
    std::string_view name = __PRETTY_FUNCTION__;
    name.remove_prefix(name.find(" Member = ") + 10);
    name = name.substr(0, name.find_first_of(";]"));
    return name.substr(name.rfind(':') + 1);  // or (TSSLMode)6, when there is no such member
}
// The names of an enumeration's members, by ordinal.
template <class E, int... Ordinals> constexpr auto GetMembers() {
    constexpr int next = sizeof...(Ordinals);
    if constexpr (NameOf<E{next}>().starts_with('(')) {
        return std::array{NameOf<E{Ordinals}>()...};
    } else {
        return GetMembers<E, Ordinals..., next>();
    }
}
template <class E> constexpr auto Members = GetMembers<E>();

using S = PgSettings;

constexpr TConnectionStringParam Secret(TConnectionStringParam key) {
    key.Secret = true;
    return key;
}

template <class E> constexpr TConnectionStringParam Choice(TConnectionStringParam key) {
    key.Members = Members<E>;
    return key;
}

constexpr TConnectionStringParam OnlyMembers(TConnectionStringParam key) {
    key.OnlyMembers = true;
    return key;
}

constexpr TConnectionStringParam WithSameAsDefault(std::string_view text, TConnectionStringParam key) {
    key.ImplicitDefault = text;
    return key;
}

// The keys of a protected road, which is taken only when one of these says so.
template <std::size_t Count>
constexpr auto WithSwitches(std::span<const std::string_view> switches, const TConnectionStringParam (&road)[Count]) {
    auto keys = std::to_array(road);
    for (auto& key : keys)
        if (std::ranges::count(switches, key.Name) == 0) key.Switches = switches;
    return keys;
}

template <std::size_t... Counts> constexpr auto Join(const std::array<TConnectionStringParam, Counts>&... parts) {
    std::array<TConnectionStringParam, (Counts + ...)> keys{};
    auto next = keys.begin();
    ((next = std::ranges::copy(parts, next).out), ...);
    return keys;
}

constexpr TConnectionStringParam loginKeys[] = {
    ConnectionKey<&S::Host>("Data Source", {"Server", "Host"}),
    ConnectionKey<&S::Database>("Database"),
    ConnectionKey<&S::Username>("User ID", {"UserID", "UID", "User", "User Name", "UserName"}),
    Secret(ConnectionKey<&S::Password>("Password", {"PWD"})),
    ConnectionKey<&S::Timeout>("Connection Timeout", {"ConnectionTimeout", "Connect Timeout", "ConnectTimeout"}),
    Choice<TIPVersion>(ConnectionKey<&S::IPVersion>("IP Version", {"IPVersion"})),
    ConnectionKey<&S::TypeOptions, &PgTypeOptions::EnablePgGIS>("EnablePgGIS"),
};

constexpr std::string_view tlsSwitches[] = {"SSL Mode", "Use SSL"};
constexpr TConnectionStringParam tlsKeys[] = {
    ConnectionKey<&S::SSLOptions, &TSSLOptions::Enabled>("Use SSL", {"UseSSL"}),
    ConnectionKey<&S::SSLOptions, &TSSLOptions::CA>("SSL CA Cert", {"SSL CACert", "SSLCACert"}),
    ConnectionKey<&S::SSLOptions, &TSSLOptions::Cert>("SSL Cert", {"SSLCert"}),
    ConnectionKey<&S::SSLOptions, &TSSLOptions::Cipher>(
        "SSL Cipher List",
        {"SSL Cipher", "SSL Chipher List", "SSL CipherList", "SSL ChipherList", "SSLCipherList", "SSLChipherList"}),
    ConnectionKey<&S::SSLOptions, &TSSLOptions::Key>("SSL Key", {"SSLKey"}),
    Secret(ConnectionKey<&S::SSLOptions, &TSSLOptions::KeyPassword>("SSL Key Password", {"SSLKeyPassword"})),
    // A typing error must not switch encryption off.
    OnlyMembers(Choice<TSSLMode>(ConnectionKey<&S::SSLMode>("SSL Mode", {"SSLMode"}))),
    ConnectionKey<&S::IgnoreServerCertificateValidity>("Ignore Server Certificate Validity",
                                                       {"SSLIgnoreServerCertificateValidity"}),
    ConnectionKey<&S::IgnoreServerCertificateConstraints>("Ignore Server Certificate Constraints",
                                                          {"SSLIgnoreServerCertificateConstraints"}),
    ConnectionKey<&S::SSLOptions, &TSSLOptions::TrustServerCertificate>("Trust Server Certificate",
                                                                        {"SSLTrustServerCertificate"}),
    ConnectionKey<&S::SSLOptions, &TSSLOptions::IgnoreServerCertificateInsecurity>("Ignore Server Certificate Insecurity",
                                                                                   {"SSLIgnoreServerCertificateInsecurity"}),
};

constexpr std::string_view httpSwitches[] = {"Use Http"};
constexpr TConnectionStringParam httpKeys[] = {
    ConnectionKey<&S::HttpOptions, &THttpOptions::Enabled>("Use Http", {"UseHttp"}),
    ConnectionKey<&S::HttpOptions, &THttpOptions::Url>("Http Url", {"HttpUrl"}),
    ConnectionKey<&S::HttpOptions, &THttpOptions::Username>("Http User Name", {"Http Username", "HttpUsername"}),
    Secret(ConnectionKey<&S::HttpOptions, &THttpOptions::Password>("Http Password", {"HttpPassword"})),
    Secret(ConnectionKey<&S::HttpOptions, &THttpOptions::Token>("Http Token", {"HttpToken"})),
    Choice<THttpAuthenticationType>(ConnectionKey<&S::HttpOptions, &THttpOptions::AuthenticationType>(
        "Http Authentication Type", {"HttpAuthenticationType"})),
    ConnectionKey<&S::HttpOptions, &THttpOptions::TrustServerCertificate>("Http Trust Server Certificate",
                                                                          {"HttpTrustServerCertificate"}),
};

constexpr TConnectionStringParam proxyKeys[] = {
    ConnectionKey<&S::ProxyOptions, &TProxyOptions::Hostname>("Proxy Host Name", {"Proxy Hostname", "ProxyHostname"}),
    ConnectionKey<&S::ProxyOptions, &TProxyOptions::Port>("Proxy Port", {"ProxyPort"}),
    ConnectionKey<&S::ProxyOptions, &TProxyOptions::Username>("Proxy User Name", {"Proxy Username", "ProxyUsername"}),
    Secret(ConnectionKey<&S::ProxyOptions, &TProxyOptions::Password>("Proxy Password", {"ProxyPassword"})),
};

constexpr std::string_view sshSwitches[] = {"Use SSH"};
constexpr TConnectionStringParam sshKeys[] = {
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Enabled>("Use SSH", {"UseSSH"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Hostname>("SSH Host Name", {"SSH Hostname", "SSHHostname"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Port>("SSH Port", {"SSHPort"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Username>("SSH User Name", {"SSH Username", "SSHUsername"}),
    Secret(ConnectionKey<&S::SSHOptions, &TSSHOptions::Password>("SSH Password", {"SSHPassword"})),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::ClientKey>("SSH Client Key", {"SSH ClientKey", "SSHClientKey"}),
    Secret(ConnectionKey<&S::SSHOptions, &TSSHOptions::ClientKeyPassword>("SSH Client Key Password",
                                                                          {"SSH ClientKeyPassword", "SSHClientKeyPassword"})),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::ServerKey>("SSH Server Key", {"SSH ServerKey", "SSHServerKey"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Path>("SSH Storage Path", {"SSH StoragePath", "SSHStoragePath"}),
};

constexpr TConnectionStringParam sessionKeys[] = {
    Choice<TProtocolVersion>(ConnectionKey<&S::ProtocolVersion>("Protocol", {"Protocol Version", "ProtocolVersion"})),
    WithSameAsDefault("5432", ConnectionKey<&S::Port>("Port")),
    ConnectionKey<&S::Schema>("Schema", {"Initial Schema", "InitialSchema"}),
    ConnectionKey<&S::Charset>("Character Set", {"CharacterSet", "Charset"}),
    ConnectionKey<&S::TypeOptions, &PgTypeOptions::UseUnicode>("Use Unicode", {"UseUnicode"}),
    ConnectionKey<&S::MultipleConnections>("Multiple Connections", {"MultipleConnections"}),
    ConnectionKey<&S::UuidWithBraces>("Uuid With Braces", {"UuidWithBraces"}),
};

constexpr auto keys = Join(std::to_array(loginKeys), WithSwitches(tlsSwitches, tlsKeys), WithSwitches(httpSwitches, httpKeys),
                           std::to_array(proxyKeys), WithSwitches(sshSwitches, sshKeys), std::to_array(sessionKeys));

}  // namespace

constinit const std::span<const TConnectionStringParam> PgConnectionKeys = keys;
