#include "pg/protocol/Settings.h"

#include "runtime/Text.h"

TransportOptions PgSettings::GetTransport() const {
    TransportOptions transport = *this;
    if (Host.empty()) transport.Host = "localhost";  // also where a tunnel ends
    if (Port == 0) transport.Port = RedshiftMode ? 5439 : TypeOptions.WireCompatibleMode ? 8812 : 5432;

    const bool verifies = SSLMode == TSSLMode::smVerifyCA || SSLMode == TSSLMode::smVerifyFull;
    auto& tls = transport.SSLOptions;
    tls.IgnoreServerCertificateValidity = IgnoreServerCertificateValidity.value_or(!verifies);
    tls.IgnoreServerCertificateConstraints = IgnoreServerCertificateConstraints.value_or(!verifies);
    if (verifies) tls.TrustServerCertificate = false;
    if (SSLMode == TSSLMode::smVerifyFull) tls.ServerName = transport.Host;
    return transport;
}

std::string PgSettings::IdentifyDatabase() const {
    const auto way = GetTransport();
    std::string name = LowerAscii(way.Host) + ':' + std::to_string(way.Port) + '/' + (Database.empty() ? Username : Database);
    // Behind a gateway "localhost" is another computer.
    if (way.SSHOptions.Enabled)
        name += " behind " + LowerAscii(way.SSHOptions.Hostname) + ':' + std::to_string(way.SSHOptions.Port);
    if (way.HttpOptions.Enabled) name += " behind " + way.HttpOptions.Url;
    return name;
}
