#include "pg/session/ConnectionKeys.h"

#include "pg/session/PropertyIds.h"

namespace {

// Members by ordinal.
constexpr std::string_view sslModes[] = {"smDisable", "smRequire", "smPrefer", "smAllow", "smVerifyCA", "smVerifyFull"};
constexpr std::string_view protocolVersions[] = {"pv20", "pv30", "pvAuto"};
constexpr std::string_view ipVersions[] = {"ivIPv4", "ivIPv6", "ivIPBoth"};
constexpr std::string_view authenticationTypes[] = {"atBasic", "atBearerToken"};

using Names = std::array<std::string_view, 6>;

constexpr TConnectionStringParam Text(std::string_view name, Names synonyms, Prop id) {
    return {.Name = name, .Synonyms = synonyms, .Id = id};
}

constexpr TConnectionStringParam Secret(std::string_view name, Names synonyms, Prop id) {
    return {.Name = name, .Synonyms = synonyms, .Id = id, .Secret = true};
}

constexpr TConnectionStringParam Number(std::string_view name, Names synonyms, Prop id, std::string_view value,
                                        std::string_view sameAsValue = {}) {
    return {.Name = name,
            .Synonyms = synonyms,
            .Id = id,
            .Type = ConnectionKeyType::Integer,
            .Default = value,
            .ImplicitDefault = sameAsValue};
}

constexpr TConnectionStringParam Flag(std::string_view name, Names synonyms, Prop id, bool value) {
    return {
        .Name = name, .Synonyms = synonyms, .Id = id, .Type = ConnectionKeyType::Boolean, .Default = value ? "True" : "False"};
}

constexpr TConnectionStringParam Choice(std::string_view name, Names synonyms, Prop id, std::span<const std::string_view> members,
                                        std::string_view value) {
    return {.Name = name,
            .Synonyms = synonyms,
            .Id = id,
            .Type = ConnectionKeyType::Enumeration,
            .Default = value,
            .Members = members};
}

// A typing error must not switch encryption off.
constexpr TConnectionStringParam StrictChoice(std::string_view name, Names synonyms, Prop id,
                                              std::span<const std::string_view> members, std::string_view value) {
    TConnectionStringParam param = Choice(name, synonyms, id, members, value);
    param.OnlyMembers = true;
    return param;
}

constexpr TConnectionStringParam transportKeys[] = {
    Text("Data Source", {"Server", "Host"}, Prop::prServer),
    Text("Database", {}, Prop::prDatabase),
    Text("User ID", {"UserID", "UID", "User", "User Name", "UserName"}, Prop::prUsername),
    Secret("Password", {"PWD"}, Prop::prPassword),
    Number("Connection Timeout", {"ConnectionTimeout", "Connect Timeout", "ConnectTimeout"}, Prop::prConnectionTimeout, "15"),
    Choice("IP Version", {"IPVersion"}, Prop::prIPVersion, ipVersions, "ivIPv4"),
    Flag("EnablePgGIS", {}, PgProp::prEnablePgGIS, false),
    Flag("Use SSL", {"UseSSL"}, Prop::prUseSSL, false),
    Text("SSL CA Cert", {"SSL CACert", "SSLCACert"}, Prop::prSSLCA),
    Text("SSL Cert", {"SSLCert"}, Prop::prSSLCert),
    Text("SSL Cipher List",
         {"SSL Cipher", "SSL Chipher List", "SSL CipherList", "SSL ChipherList", "SSLCipherList", "SSLChipherList"},
         Prop::prSSLCipherList),
    Text("SSL Key", {"SSLKey"}, Prop::prSSLKey),
    Secret("SSL Key Password", {"SSLKeyPassword"}, Prop::prSSLKeyPassword),
    StrictChoice("SSL Mode", {"SSLMode"}, PgProp::prSSLMode, sslModes, "smDisable"),
    Flag("Ignore Server Certificate Validity", {"SSLIgnoreServerCertificateValidity"}, Prop::prSSLIgnoreServerCertificateValidity,
         true),
    Flag("Ignore Server Certificate Constraints", {"SSLIgnoreServerCertificateConstraints"},
         Prop::prSSLIgnoreServerCertificateConstraints, true),
    Flag("Trust Server Certificate", {"SSLTrustServerCertificate"}, Prop::prSSLTrustServerCertificate, false),
    Flag("Ignore Server Certificate Insecurity", {"SSLIgnoreServerCertificateInsecurity"},
         Prop::prSSLIgnoreServerCertificateInsecurity, false),
    Flag("Use Http", {"UseHttp"}, Prop::prUseHttp, false),
    Text("Http Url", {"HttpUrl"}, Prop::prHttpUrl),
    Text("Http User Name", {"Http Username", "HttpUsername"}, Prop::prHttpUsername),
    Secret("Http Password", {"HttpPassword"}, Prop::prHttpPassword),
    Secret("Http Token", {"HttpToken"}, Prop::prHttpToken),
    Choice("Http Authentication Type", {"HttpAuthenticationType"}, Prop::prHttpAuthenticationType, authenticationTypes,
           "atBasic"),
    Flag("Http Trust Server Certificate", {"HttpTrustServerCertificate"}, Prop::prHttpTrustServerCertificate, false),
    Text("Proxy Host Name", {"Proxy Hostname", "ProxyHostname"}, Prop::prProxyHostname),
    Number("Proxy Port", {"ProxyPort"}, Prop::prProxyPort, "0"),
    Text("Proxy User Name", {"Proxy Username", "ProxyUsername"}, Prop::prProxyUsername),
    Secret("Proxy Password", {"ProxyPassword"}, Prop::prProxyPassword),
    Flag("Use SSH", {"UseSSH"}, Prop::prUseSSH, false),
    Text("SSH Host Name", {"SSH Hostname", "SSHHostname"}, Prop::prSSHHostname),
    Number("SSH Port", {"SSHPort"}, Prop::prSSHPort, "22"),
    Text("SSH User Name", {"SSH Username", "SSHUsername"}, Prop::prSSHUsername),
    Secret("SSH Password", {"SSHPassword"}, Prop::prSSHPassword),
    Text("SSH Client Key", {"SSH ClientKey", "SSHClientKey"}, Prop::prSSHClientKey),
    Secret("SSH Client Key Password", {"SSH ClientKeyPassword", "SSHClientKeyPassword"}, Prop::prSSHClientKeyPassword),
    Text("SSH Server Key", {"SSH ServerKey", "SSHServerKey"}, Prop::prSSHServerKey),
    Text("SSH Storage Path", {"SSH StoragePath", "SSHStoragePath"}, Prop::prSSHStoragePath),
};

constexpr TConnectionStringParam pgKeys[] = {
    Choice("Protocol", {"Protocol Version", "ProtocolVersion"}, PgProp::prProtocolVersion, protocolVersions, "pvAuto"),
    Number("Port", {}, Prop::prPort, "5432", "0"),
    Text("Schema", {"Initial Schema", "InitialSchema"}, PgProp::prSchema),
    Text("Character Set", {"CharacterSet", "Charset"}, PgProp::prCharset),
    Flag("Use Unicode", {"UseUnicode"}, Prop::prUseUnicode, false),
    Flag("Multiple Connections", {"MultipleConnections"}, Prop::prMultipleConnections, true),
    Flag("Uuid With Braces", {"UuidWithBraces"}, Prop::prUuidWithBraces, true),
};

}  // namespace

constinit const std::span<const TConnectionStringParam> TransportConnectionKeys = transportKeys;
constinit const std::span<const TConnectionStringParam> PgConnectionKeys = pgKeys;
