/*
 * Translates severities between text and enum, and fills in the errors that carry the server's
 * fields.
 */
#include "pg/values/PgError.h"

#include <algorithm>
#include <array>
#include <utility>

#include "runtime/Number.h"

namespace {

// In the order of TPgSeverity, whose values are the indexes here.
constexpr std::array<std::string_view, 9> SeverityTexts{"ERROR", "FATAL", "PANIC", "WARNING", "NOTICE",
                                                        "DEBUG", "INFO",  "LOG",   "UNKNOWN"};

}  // namespace

// The search leaves out the last entry, so a text that is not found ends on its index, which is
// sUnknown.
TPgSeverity StrToSeverity(std::string_view text) {
    const auto* unknown = SeverityTexts.end() - 1;
    return static_cast<TPgSeverity>(std::find(SeverityTexts.begin(), unknown, text) - SeverityTexts.begin());
}

std::string_view SeverityToStr(TPgSeverity severity) { return SeverityTexts[static_cast<std::size_t>(severity)]; }

// The base is initialized first, so it reads errorCode before the move: "57014" gives 57014,
// "42P01" gives 0.
EPgError::EPgError(TPgSeverity severity, std::string errorCode, const std::string& message, std::string detailMsg,
                   std::string hint, std::string callStack, std::string fileName, std::string procedureName,
                   std::int32_t position, std::int32_t lineNumber)
    : EVkError(TryParseDecimal<std::int32_t>(errorCode).value_or(0), message),
      Severity(severity),
      ErrorCode(std::move(errorCode)),
      DetailMsg(std::move(detailMsg)),
      Hint(std::move(hint)),
      CallStack(std::move(callStack)),
      FileName(std::move(fileName)),
      ProcedureName(std::move(procedureName)),
      Position(position),
      LineNumber(lineNumber) {}

// Assigns the base part alone and hands its number on.
void EPgError::SetMessage(const std::string& message) { static_cast<EVkError&>(*this) = EVkError(EVkError::ErrorCode, message); }

void RaiseUnexpectedResponse() { throw EUnexpectedResponse(); }
