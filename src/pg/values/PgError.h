#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/Error.h"

// Severities as the server writes them: "ERROR", "FATAL"...
enum class TPgSeverity : std::uint8_t { sError, sFatal, sPanic, sWarning, sNotice, sDebug, sInfo, sLog, sUnknown };

TPgSeverity StrToSeverity(std::string_view text);      // exact, case counts; anything else is sUnknown
std::string_view SeverityToStr(TPgSeverity severity);  // "UNKNOWN" for sUnknown

// An error or notice of the server, or a failure of the session told in the server's terms.
// The primary message is what(). Fields that the server left out are empty or 0.
class EPgError : public EVkError {
public:
    EPgError(TPgSeverity severity, const std::string& message) : EPgError(severity, std::string(), message) {}
    EPgError(TPgSeverity severity, std::int32_t systemError, const std::string& message)
        : EPgError(severity, std::to_string(systemError), message) {}
    EPgError(TPgSeverity severity, std::string errorCode, const std::string& message, std::string detailMsg = {},
             std::string hint = {}, std::string callStack = {}, std::string fileName = {}, std::string procedureName = {},
             std::int32_t position = 0, std::int32_t lineNumber = 0);

    void SetMessage(const std::string& message);  // the other fields stay

    bool IsFatal() const { return Severity == TPgSeverity::sFatal || Severity == TPgSeverity::sPanic; }

    TPgSeverity Severity;
    std::string ErrorCode;  // the SQLSTATE; EVkError::ErrorCode keeps the number in it, 0 when it holds letters
    std::string DetailMsg;
    std::string Hint;
    std::string CallStack;
    std::string FileName;
    std::string ProcedureName;
    std::int32_t Position = 0;    // in the statement's text, from 1
    std::int32_t LineNumber = 0;  // in the server's source file
};

using TPgErrors = std::vector<EPgError>;

// The error of a connection that ends without a reason given.
inline constexpr const char* ServerClosedConnection = "The server forcibly closed the connection";

// The error of every later request on a session that is gone, whoever has ended it.
inline constexpr const char* ConnectionIsLost = "The connection is lost";

// As the server's own, for a statement that ends here.
inline EPgError CancelledError() { return {TPgSeverity::sError, "57014", "The statement was cancelled"}; }

// The error of a COPY ... FROM STDIN that runs without a loader.
inline constexpr const char* NoDataToCopy = "COPY FROM STDIN finds no data here. Use executemany, or in C++ a loader";

// What the server sent makes no sense, or is no answer to what it was asked. Nothing that it says afterwards can be trusted, so
// the session ends with this error.
class EUnexpectedResponse final : public EPgError {
public:
    EUnexpectedResponse() : EPgError(TPgSeverity::sFatal, "Unexpected server response") {}
};
[[noreturn]] void RaiseUnexpectedResponse();
