#pragma once

#include <optional>
#include <string>

#include "runtime/SecretText.h"

// How a connection reaches its server beyond host and port: plain values that are copied and compared whole.

enum class TIPVersion { ivIPv4, ivIPv6, ivIPBoth };
enum class TVkSocksVersion { svNoSocks, svSocks4, svSocks5 };
enum class TVkProxyType { ptAll, ptHttp, ptHttps, ptFtp, ptSocks };
enum class THttpAuthenticationType { atBasic, atBearerToken };

// Tunnelling through a script on a web server.
struct THttpOptions {
    bool Enabled = false;
    std::string Url;
    std::string Username;
    SecretText Password;
    SecretText Token;
    THttpAuthenticationType AuthenticationType = THttpAuthenticationType::atBasic;
    bool TrustServerCertificate = false;

    bool operator==(const THttpOptions&) const = default;
};

struct ProxyAddress {
    std::string Host;
    int Port = 0;
    bool operator==(const ProxyAddress&) const = default;
};

// A SOCKS proxy, or with svNoSocks one that understands HTTP CONNECT.
struct TProxyOptions {
    std::string Hostname;
    int Port = 0;
    std::string Username;
    SecretText Password;
    TVkSocksVersion SocksVersion = TVkSocksVersion::svNoSocks;
    bool ResolveDNS = true;          // SOCKS5: look the target up here, instead of leaving its name to the proxy
    bool IsWebProxy = false;         // the HTTP client speaks to its HTTP proxy itself
    bool UseSystemSettings = false;  // the environment has the first word: see For
    TVkProxyType SystemProxyType = TVkProxyType::ptSocks;
    bool SystemProxyFound = false;  // told by For

    // The proxy that the environment names for SystemProxyType (https_proxy, HTTPS_PROXY...) or else for everything
    // (all_proxy). The port is 0 when there is none.
    std::optional<ProxyAddress> GetSystemProxy() const;

    // The way to a host; without a Hostname it is the straight one. With UseSystemSettings, the proxy of the environment comes
    // with its kind and its login, when the address there has them, and the hosts of no_proxy have none.
    TProxyOptions For(const std::string& host) const;

    // What only looks for the proxy takes no part: it leads to the same one.
    bool operator==(const TProxyOptions& other) const;
};

struct TSSLOptions {
    bool Enabled = false;
    std::string CA;
    std::string Cert;
    std::string Key;
    SecretText KeyPassword;
    std::string Cipher;
    // These relax the check of the server's certificate.
    bool IgnoreServerCertificateValidity = false;
    bool IgnoreServerCertificateConstraints = false;
    bool IgnoreServerCertificateInsecurity = false;
    bool TrustServerCertificate = false;
    bool TrustSelfSignedCertificate = false;
    std::string WalletPath;    // a wallet that holds the keys, instead of the files above
    std::string ServerCertDN;  // the subject that the server's certificate must have; empty: any
    std::string ServerName;    // the host name that the certificate must be made for; empty: any
    // Asks for a ticket, with which later connections resume the session. Without tickets only servers that remember it can.
    bool UseSecureSessionResumption = false;

    bool operator==(const TSSLOptions&) const = default;
};

struct TSSHOptions {
    bool Enabled = false;
    std::string Hostname;
    int Port = 22;
    std::string Username;
    SecretText Password;
    std::string ClientKey;
    SecretText ClientKeyPassword;
    std::string ServerKey;
    std::string Path;  // folder of the key storage

    bool operator==(const TSSHOptions&) const = default;
};

// The whole way to a server.
struct TransportOptions {
    std::string Host;
    int Port = 0;
    TIPVersion IPVersion = TIPVersion::ivIPv4;
    std::string BindAddress;  // where connections start from; empty: as the system likes
    int Timeout = 0;          // seconds, for connecting and for each read; 0: none
    THttpOptions HttpOptions;
    TProxyOptions ProxyOptions;
    TSSLOptions SSLOptions;
    TSSHOptions SSHOptions;

    bool operator==(const TransportOptions&) const = default;
};
