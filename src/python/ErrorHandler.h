#pragma once

#include <exception>
#include <string>
#include <string_view>

#include "python/PyRef.h"
#include "runtime/Error.h"

// Makes Guard raise a DB-API exception of that class.
//
//     throw DbApiError("InterfaceError", "connection is closed");
class DbApiError : public Exception {
public:
    DbApiError(const char* className, const std::string& message) : Exception(message), ClassName(className) {}
    const char* ClassName;  // of the module, or ImportError
};

// For what a program does wrong.
[[noreturn]] inline void RaiseMisuse(const char* message) { throw DbApiError("ProgrammingError", message); }
[[noreturn]] inline void RaiseWrongType() { RaiseMisuse("incorrect argument type"); }
[[noreturn]] inline void RaiseWrongCount() { RaiseMisuse("incorrect number of arguments"); }

// The DB-API exception classes.
namespace TPythonErrorType {

void AddExceptions(PyObject* module);  // makes them, once, and adds them to the module

// Ignoring letter case; nullptr for an unknown name. Borrowed.
PyObject* Find(std::string_view name);

}  // namespace TPythonErrorType

// The error handler with which PyUnicode_DecodeUTF8 raises PgTextError. The usual one may be the program's own code.
inline constexpr const char* TextErrors = "postgresql.text";

// Both set the interpreter's error and return; RaiseDbException adds the details of `failure` as attributes.
void RaiseDbError(std::string_view className, std::string_view message);
void RaiseDbException(std::string_view className, const std::exception& failure);
