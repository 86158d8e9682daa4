#include "pg/protocol/Settings.h"

#include "pg/protocol/EncodingNames.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

std::string_view PgSettings::GetClientEncoding() const {
    return !Charset.empty() && !RedshiftMode && FindClientEncoding(Charset) ? std::string_view(Charset) : "UTF8";
}

bool PgSettings::TellsSchemaAtLogin() const {
    const bool isClear = IsAscii(Schema);  // other letters would not be converted
    return !Schema.empty() && isClear && !SpeaksProtocol20() && !RedshiftMode && !TypeOptions.WireCompatibleMode;
}

std::string WriteSearchPath(std::string_view schemas) {
    std::string list;
    for (const auto& name : PgSQLInfo.SplitNameList(schemas)) AddToList(list, PgSQLInfo.QuoteIfNeeded(name), ",");
    return list;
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
