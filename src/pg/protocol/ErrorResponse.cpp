#include "pg/protocol/ErrorResponse.h"

#include <array>

#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

// "FATAL:  the database is gone" in the form of servers that do not speak the protocol (yet).
EPgError ParseBareError(std::string_view text) {
    const auto colon = text.find(':');
    const auto severity = colon == text.npos ? TPgSeverity::sUnknown : StrToSeverity(Trim(text.substr(0, colon)));
    // A server that has no process for us says so without a severity.
    if (severity == TPgSeverity::sUnknown) return {TPgSeverity::sError, std::string(Trim(text))};
    return {severity, std::string(Trim(text.substr(colon + 1)))};
}

}  // namespace

EPgError ReadErrorResponse(const ServerMessage& message, const Encoding& encoding) {
    const auto decode = [&](std::string_view text) { return encoding.Decode(AsBytes(text)); };
    if (message.Code == TPgSQLNet::BareError) return ParseBareError(decode(AsText(message.Body)));

    std::array<std::string_view, 256> fields;
    WireReader body(message.Body);
    while (const auto field = body.ReadByte()) fields[field] = body.ReadCString();
    const auto text = [&](char field) { return decode(fields[field]); };
    const auto number = [&](char field) { return TryParseDecimal<std::int32_t>(fields[field]).value_or(0); };
    // The severity is translated by the server.
    auto severity = StrToSeverity(fields['S']);
    if (severity == TPgSeverity::sUnknown) severity = fields['C'] == "28000" ? TPgSeverity::sFatal : TPgSeverity::sError;
    return {severity, text('C'), text('M'), text('D'), text('H'), text('W'), text('F'), text('R'), number('P'), number('L')};
}
