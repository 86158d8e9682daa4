#include "pg/values/PgError.h"

#include <array>
#include <utility>

#include "runtime/Number.h"

namespace {

constexpr std::array<std::string_view, 9> SeverityTexts{"ERROR", "FATAL", "PANIC", "WARNING", "NOTICE",
                                                        "DEBUG", "INFO",  "LOG",   "UNKNOWN"};

}  // namespace

TPgSeverity StrToSeverity(std::string_view text) {
    for (std::size_t i = 0; i < SeverityTexts.size(); ++i) {
        if (SeverityTexts[i] == text) return static_cast<TPgSeverity>(i);
    }
    return TPgSeverity::sUnknown;
}

std::string_view SeverityToStr(TPgSeverity severity) { return SeverityTexts[static_cast<std::size_t>(severity)]; }

EPgError::EPgError(TPgSeverity severity, const std::string& message) : EVkError(0, message), Severity(severity) {}

EPgError::EPgError(TPgSeverity severity, std::int32_t code, const std::string& message)
    : EVkError(code, message), Severity(severity), ErrorCode(std::to_string(code)) {}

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

void EPgError::SetMessage(const std::string& message) { static_cast<EVkError&>(*this) = EVkError(EVkError::ErrorCode, message); }

void RaiseUnexpectedResponse() { throw EUnexpectedResponse(); }
