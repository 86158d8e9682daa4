#include "access/Connection.h"

namespace {

using Row = PropRow<TVkConnection>;

// Most settings are plain members.
template <auto... Path> constexpr Row Stored(Prop id) { return StoredProp<TVkConnection, Path...>(id); }

constexpr Row WriteOnly(Row row) {
    row.Get = nullptr;
    return row;
}

using C = TVkConnection;
constexpr Row rows[] = {
    Stored<&C::Username>(Prop::prUsername),
    Stored<&C::Password>(Prop::prPassword),
    Stored<&C::Server>(Prop::prServer),
    Stored<&C::ConnectionTimeout>(Prop::prConnectionTimeout),
    Stored<&C::AutoCommit>(Prop::prAutoCommit),
    WriteOnly(Stored<&C::LineBreakConversion>(Prop::prLineBreakConversion)),
    {Prop::prIsolationLevel,
     [](C& owner, const Variant& value) {
         owner.GetInternalTransaction().IsolationLevel = PropFromVariant<TVkIsolationLevel>(value);
     },
     [](const C& owner) { return PropToVariant(owner.GetInternalTransaction().IsolationLevel); }},
    Stored<&C::Database>(Prop::prDatabase),
    Stored<&C::Port>(Prop::prPort),
    WriteOnly(Stored<&C::DefaultSortType>(Prop::prDefaultSortType)),
    Stored<&C::MultipleConnections>(Prop::prMultipleConnections),
    Stored<&C::UuidWithBraces>(Prop::prUuidWithBraces),
    Stored<&C::HttpOptions, &THttpOptions::Enabled>(Prop::prUseHttp),
    Stored<&C::HttpOptions, &THttpOptions::Url>(Prop::prHttpUrl),
    Stored<&C::HttpOptions, &THttpOptions::Username>(Prop::prHttpUsername),
    Stored<&C::HttpOptions, &THttpOptions::Password>(Prop::prHttpPassword),
    Stored<&C::HttpOptions, &THttpOptions::Token>(Prop::prHttpToken),
    Stored<&C::HttpOptions, &THttpOptions::AuthenticationType>(Prop::prHttpAuthenticationType),
    Stored<&C::HttpOptions, &THttpOptions::TrustServerCertificate>(Prop::prHttpTrustServerCertificate),
    Stored<&C::ProxyOptions, &TProxyOptions::Hostname>(Prop::prProxyHostname),
    Stored<&C::ProxyOptions, &TProxyOptions::Port>(Prop::prProxyPort),
    Stored<&C::ProxyOptions, &TProxyOptions::Username>(Prop::prProxyUsername),
    Stored<&C::ProxyOptions, &TProxyOptions::Password>(Prop::prProxyPassword),
    Stored<&C::ProxyOptions, &TProxyOptions::SocksVersion>(Prop::prProxySocksVersion),
    Stored<&C::ProxyOptions, &TProxyOptions::ResolveDNS>(Prop::prProxyResolveDNS),
    Stored<&C::ProxyOptions, &TProxyOptions::UseSystemSettings>(Prop::prProxyUseSystemSettings),
    Stored<&C::SSLOptions, &TSSLOptions::Enabled>(Prop::prUseSSL),
    Stored<&C::SSLOptions, &TSSLOptions::CA>(Prop::prSSLCA),
    Stored<&C::SSLOptions, &TSSLOptions::Cert>(Prop::prSSLCert),
    Stored<&C::SSLOptions, &TSSLOptions::Key>(Prop::prSSLKey),
    Stored<&C::SSLOptions, &TSSLOptions::Cipher>(Prop::prSSLCipherList),
    Stored<&C::SSLOptions, &TSSLOptions::IgnoreServerCertificateValidity>(Prop::prSSLIgnoreServerCertificateValidity),
    Stored<&C::SSLOptions, &TSSLOptions::IgnoreServerCertificateConstraints>(Prop::prSSLIgnoreServerCertificateConstraints),
    Stored<&C::SSLOptions, &TSSLOptions::TrustServerCertificate>(Prop::prSSLTrustServerCertificate),
    Stored<&C::SSLOptions, &TSSLOptions::IgnoreServerCertificateInsecurity>(Prop::prSSLIgnoreServerCertificateInsecurity),
    Stored<&C::SSLOptions, &TSSLOptions::KeyPassword>(Prop::prSSLKeyPassword),
    Stored<&C::SSHOptions, &TSSHOptions::Enabled>(Prop::prUseSSH),
    Stored<&C::SSHOptions, &TSSHOptions::Hostname>(Prop::prSSHHostname),
    Stored<&C::SSHOptions, &TSSHOptions::Port>(Prop::prSSHPort),
    Stored<&C::SSHOptions, &TSSHOptions::Username>(Prop::prSSHUsername),
    Stored<&C::SSHOptions, &TSSHOptions::Password>(Prop::prSSHPassword),
    Stored<&C::SSHOptions, &TSSHOptions::ClientKey>(Prop::prSSHClientKey),
    Stored<&C::SSHOptions, &TSSHOptions::ServerKey>(Prop::prSSHServerKey),
    Stored<&C::SSHOptions, &TSSHOptions::Path>(Prop::prSSHStoragePath),
    Stored<&C::SSHOptions, &TSSHOptions::ClientKeyPassword>(Prop::prSSHClientKeyPassword),
    Stored<&C::IPVersion>(Prop::prIPVersion),
    Stored<&C::TimeKind>(Prop::prTimeKind),
};

}  // namespace

void TVkConnection::SetProp(Prop id, const Variant& value) {
    if (!SetPropFrom(rows, *this, id, value)) RaiseInvalidProp("TVkConnection.SetProp", id);
}

Variant TVkConnection::GetProp(Prop id) const {
    Variant value;
    if (!GetPropFrom(rows, *this, id, value)) RaiseInvalidProp("TVkConnection.GetProp", id);
    return value;
}

void TVkConnection::Assign(const TVkConnection& source) {
    Server = source.Server;
    Port = source.Port;
    Username = source.Username;
    Password = source.Password;
    Database = source.Database;
    ConnectionTimeout = source.ConnectionTimeout;
    IPVersion = source.IPVersion;
    HttpOptions = source.HttpOptions;
    ProxyOptions = source.ProxyOptions;
    SSLOptions = source.SSLOptions;
    SSHOptions = source.SSHOptions;
    Handlers = source.Handlers;
    UuidWithBraces = source.UuidWithBraces;
    TimeKind = source.TimeKind;
    MultipleConnections = source.MultipleConnections;
    OnError = source.OnError;
}

void TVkConnection::SessionOpened() {
    connectTime_ = std::chrono::steady_clock::now();
    forkMark_ = ForkMark();
}

void TVkConnection::DoError(const std::exception& failure) {
    if (inProcessError_ || !OnError) return;
    // A failure while reconnecting must not start this again.
    const auto reset = [](bool* flag) { *flag = false; };
    inProcessError_ = true;
    const std::unique_ptr<bool, decltype(reset)> guard(&inProcessError_, reset);

    for (int attempt = 0;; ++attempt) {
        ErrorReaction reaction{.Attempt = attempt, .Retry = attempt > 0};
        OnError(failure, reaction);
        if (!reaction.Retry) {
            if (attempt > 0) TellConnectionLost();
            return;
        }
        if (!Reconnect(attempt == 0)) continue;
        if (reaction.FailOver) throw EFailOver(reaction.AllowRetry);
        return;
    }
}

bool TVkConnection::Reconnect(bool first) {
    try {
        if (first) Disconnect();
        Connect();
        if (OnReconnected) OnReconnected();
        return true;
    } catch (const std::exception&) {
        return false;  // the handler is asked again
    }
}

void TVkConnection::TellConnectionLost() {
    try {
        if (OnConnectionLost) OnConnectionLost();
    } catch (const std::exception&) {
        // The caller raises the failure that came first.
    }
}
