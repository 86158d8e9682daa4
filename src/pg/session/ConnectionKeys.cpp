#include "pg/session/ConnectionKeys.h"

#include <algorithm>
#include <array>

#include "pg/protocol/Settings.h"

namespace {

using S = PgSettings;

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
    for (auto& key : keys) key.Switches = switches;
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
    ConnectionKey<&S::Password>("Password", {"PWD"}),
    ConnectionKey<&S::Timeout>("Connection Timeout", {"ConnectionTimeout", "Connect Timeout", "ConnectTimeout"}),
    ConnectionKey<&S::IPVersion>("IP Version", {"IPVersion"}),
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
    ConnectionKey<&S::SSLOptions, &TSSLOptions::KeyPassword>("SSL Key Password", {"SSLKeyPassword"}),
    // A typing error must not switch encryption off.
    OnlyMembers(ConnectionKey<&S::SSLMode>("SSL Mode", {"SSLMode"})),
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
    ConnectionKey<&S::HttpOptions, &THttpOptions::Password>("Http Password", {"HttpPassword"}),
    ConnectionKey<&S::HttpOptions, &THttpOptions::Token>("Http Token", {"HttpToken"}),
    ConnectionKey<&S::HttpOptions, &THttpOptions::AuthenticationType>("Http Authentication Type", {"HttpAuthenticationType"}),
    ConnectionKey<&S::HttpOptions, &THttpOptions::TrustServerCertificate>("Http Trust Server Certificate",
                                                                          {"HttpTrustServerCertificate"}),
};

constexpr TConnectionStringParam proxyKeys[] = {
    ConnectionKey<&S::ProxyOptions, &TProxyOptions::Hostname>("Proxy Host Name", {"Proxy Hostname", "ProxyHostname"}),
    ConnectionKey<&S::ProxyOptions, &TProxyOptions::Port>("Proxy Port", {"ProxyPort"}),
    ConnectionKey<&S::ProxyOptions, &TProxyOptions::Username>("Proxy User Name", {"Proxy Username", "ProxyUsername"}),
    ConnectionKey<&S::ProxyOptions, &TProxyOptions::Password>("Proxy Password", {"ProxyPassword"}),
};

constexpr std::string_view sshSwitches[] = {"Use SSH"};
constexpr TConnectionStringParam sshKeys[] = {
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Enabled>("Use SSH", {"UseSSH"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Hostname>("SSH Host Name", {"SSH Hostname", "SSHHostname"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Port>("SSH Port", {"SSHPort"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Username>("SSH User Name", {"SSH Username", "SSHUsername"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Password>("SSH Password", {"SSHPassword"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::ClientKey>("SSH Client Key", {"SSH ClientKey", "SSHClientKey"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::ClientKeyPassword>("SSH Client Key Password",
                                                                   {"SSH ClientKeyPassword", "SSHClientKeyPassword"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::ServerKey>("SSH Server Key", {"SSH ServerKey", "SSHServerKey"}),
    ConnectionKey<&S::SSHOptions, &TSSHOptions::Path>("SSH Storage Path", {"SSH StoragePath", "SSHStoragePath"}),
};

constexpr TConnectionStringParam sessionKeys[] = {
    ConnectionKey<&S::ProtocolVersion>("Protocol", {"Protocol Version", "ProtocolVersion"}),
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
