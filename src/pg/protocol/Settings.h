#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "access/ConnectionSettings.h"
#include "pg/format/TypeOptions.h"

enum class TSSLMode : std::uint8_t { smDisable, smRequire, smPrefer, smAllow, smVerifyCA, smVerifyFull };
enum class TProtocolVersion : std::uint8_t { pv20, pv30, pvAuto };

// Who logs in to which PostgreSQL server, how, and what the session is like.
struct PgSettings : ConnectionSettings {
    // What RFC 4013 (SASLprep) makes of Password, for SCRAM: the server has it in that form. Empty when it is the same, as for
    // all passwords in ASCII.
    SecretText PreparedPassword;
    std::string Schema;   // the search path; empty: as the server has it
    std::string Charset;  // the client encoding; empty: UTF8
    std::string ApplicationName;
    std::string MessagesCharset;  // encoding of the server's messages until the login is done; empty: UTF-8
    bool ImmediateNotices = false;
    TProtocolVersion ProtocolVersion = TProtocolVersion::pvAuto;
    bool RedshiftMode = false;

    TSSLMode SSLMode = TSSLMode::smDisable;
    // Without a choice these two follow SSLMode: the modes that verify the certificate check all of it.
    std::optional<bool> IgnoreServerCertificateValidity;
    std::optional<bool> IgnoreServerCertificateConstraints;

    PgTypeOptions TypeOptions;

    bool operator==(const PgSettings&) const = default;

    // What the server is asked for. An encoding that is not known here would garble texts: then the server converts to UTF-8.
    std::string_view GetClientEncoding() const;

    // A server for WireCompatibleMode speaks 3.0 only.
    bool SpeaksProtocol20() const { return ProtocolVersion == TProtocolVersion::pv20 && !TypeOptions.WireCompatibleMode; }

    // Whether Schema stands in the startup message. The server returns to it whenever the session is reset, and a pooler that
    // does not keep it for each client refuses the login.
    bool TellsSchemaAtLogin() const;

    // The way to the server, with whatever depends on several settings worked out.
    TransportOptions GetTransport() const;
};

std::string WriteSearchPath(std::string_view schemas);  // as SQL has it

inline constexpr const char* SchemaIsNotKept =
    "A pooler does not keep Schema for each client. Name the schemas in the statements, or set the search path of the user on "
    "the server";
