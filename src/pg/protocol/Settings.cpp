#include "pg/protocol/Settings.h"

#include "pg/protocol/EncodingNames.h"

std::string_view PgSettings::GetClientEncoding() const {
    return !Charset.empty() && !RedshiftMode && FindClientEncoding(Charset) ? std::string_view(Charset) : "UTF8";
}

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
