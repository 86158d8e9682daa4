#include "pg/protocol/ErrorResponse.h"

#include "runtime/Encoding.h"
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

    auto severity = TPgSeverity::sUnknown;
    std::string code, text, detail, hint, callStack, fileName, procedureName;
    std::int32_t position = 0, lineNumber = 0;
    WireReader body(message.Body);
    while (const char field = static_cast<char>(body.ReadByte())) {
        const auto value = body.ReadCString();
        switch (field) {
            case 'S':
                severity = StrToSeverity(value);
                break;
            case 'C':
                code = value;
                break;
            case 'M':
                text = decode(value);
                break;
            case 'D':
                detail = decode(value);
                break;
            case 'H':
                hint = decode(value);
                break;
            case 'W':
                callStack = decode(value);
                break;
            case 'F':
                fileName = decode(value);
                break;
            case 'R':
                procedureName = decode(value);
                break;
            case 'P':
                position = TryParseDecimal<std::int32_t>(value).value_or(0);
                break;
            case 'L':
                lineNumber = TryParseDecimal<std::int32_t>(value).value_or(0);
                break;
            default:
                break;
        }
    }
    // The severity is translated by the server.
    if (severity == TPgSeverity::sUnknown) severity = code == "28000" ? TPgSeverity::sFatal : TPgSeverity::sError;
    return {severity, code, text, detail, hint, callStack, fileName, procedureName, position, lineNumber};
}
