#pragma once

#include <exception>
#include <string>
#include <string_view>

#include "python/PyRef.h"
#include "runtime/Error.h"

// The exception classes that the driver raises, by their names: those of the module, and ImportError.
inline constexpr const char* InterfaceError = "InterfaceError";
inline constexpr const char* OperationalError = "PgOperationalError";
inline constexpr const char* ProgrammingError = "ProgrammingError";
inline constexpr const char* NotSupportedError = "NotSupportedError";
inline constexpr const char* ImportError = "ImportError";

// Makes Guard raise a DB-API exception of that class.
//
//     throw DbApiError(InterfaceError, "connection is closed");
class DbApiError : public Exception {
public:
    DbApiError(const char* type, const std::string& message) : Exception(message), Class(type) {}
    const char* Class;
};

// For what a program does wrong.
[[noreturn]] inline void RaiseMisuse(const char* message) { throw DbApiError(ProgrammingError, message); }
[[noreturn]] inline void RaiseWrongType() { RaiseMisuse("incorrect argument type"); }
[[noreturn]] inline void RaiseWrongCount() { RaiseMisuse("incorrect number of arguments"); }

// The DB-API exception classes.
namespace TPythonErrorType {

void AddExceptions(PyObject* module);  // makes them, once, and adds them to the module

PyObject* Find(std::string_view name);  // borrowed

}  // namespace TPythonErrorType

// The error handler with which PyUnicode_DecodeUTF8 raises PgTextError. The usual one may be the program's own code.
inline constexpr const char* TextErrors = "postgresql.text";

// Sets the interpreter's error and returns. What a server has told becomes attributes of the exception.
void SetDbException(const char* type, const std::exception& failure);
