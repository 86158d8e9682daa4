#pragma once

#include <string>
#include <string_view>

#include "net/ConnectionOptions.h"

struct TQsVersion {
    int Major = 0, Minor = 0;
    int Build = -1, Revision = -1;  // below 0: none

    // Two to four numbers with points between them, else EConvertError.
    static TQsVersion Parse(std::string_view text);
    std::string ToText() const;
    auto operator<=>(const TQsVersion&) const = default;
};

enum class TQsWebAuthenticationType { watBasic, watDigest, watBearerToken, watOther };

// Basic and bearer credentials go out with every request to the host they are for; a digest answers a challenge.
struct TQsNetworkCredential {
    bool operator==(const TQsNetworkCredential&) const = default;

    TQsWebAuthenticationType AuthenticationType = TQsWebAuthenticationType::watBasic;
    std::string UserName;
    SecretText Password;
    SecretText Token;

    bool HasLogin() const { return !UserName.empty() || !Password.empty(); }
};

// Without an address and without system settings there is no proxy.
struct TQsWebProxy {
    std::string Address;
    int Port = 8080;
    TVkSocksVersion SocksVersion = TVkSocksVersion::svNoSocks;  // an HTTP proxy
    TQsNetworkCredential Credentials;
    bool UseSystemSettings = false;  // the proxy that the environment names, when it does
    bool SystemProxyUsed = false;    // told by the request: that one was found

    bool operator==(const TQsWebProxy&) const = default;
};
TQsWebProxy ToWebProxy(const TProxyOptions& options);
