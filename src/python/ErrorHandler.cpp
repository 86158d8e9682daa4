#include "python/ErrorHandler.h"

#include <map>

#include "pg/values/PgError.h"
#include "python/Boundary.h"
#include "runtime/Text.h"

namespace {

struct ExceptionClass {
    const char* Name;
    const char* Base;  // nullptr: Exception
    const char* Doc;
    const char* OtherBase = nullptr;
    PyObject** PythonBase = nullptr;  // another base that Python has
};

constexpr const char* OperationalErrorDoc =
    "This exception is raised for what the server reports, for connections that fail or are\r\n"
    "lost, and for parameters that the driver refuses. An error of the server has its SQLSTATE\r\n"
    "in `error_code`, and more in `detail_msg`, `hint`, `position` and `severity`. After\r\n"
    "\"FATAL\" the session is gone.";

// Each class behind its base.
constexpr ExceptionClass classes[] = {
    {"Warning", nullptr, "This exception is provided for compatibility with DB API 2.0. It is never raised."},
    {"Error", nullptr,
     "The base of all exceptions of this module. Dates that Python cannot hold raise `ValueError`\r\n"
     "instead."},
    {"InterfaceError", "Error", "This exception is raised when a connection or cursor is used after it was closed."},
    {"DatabaseError", "Error", "The base of all exceptions but `InterfaceError`."},
    {"DataError", "DatabaseError",
     "This exception is provided for compatibility with DB API 2.0. Errors in\r\n"
     "data, such as a division by zero, raise `OperationalError`."},
    {"OperationalError", "DatabaseError", OperationalErrorDoc},
    {"IntegrityError", "DatabaseError",
     "This exception is raised when a statement violates a constraint, such as a foreign key. It\r\n"
     "is an `OperationalError` as well: to tell them apart, catch this one first."},
    {"InternalError", "DatabaseError",
     "This exception is provided for compatibility with DB API 2.0. Internal\r\n"
     "errors of the server raise `OperationalError`."},
    {"ProgrammingError", "DatabaseError",
     "This exception is raised when a method is called with wrong arguments or at the wrong\r\n"
     "time, such as `fetchone()` before `execute()`. Errors in SQL raise `OperationalError`."},
    {"NotSupportedError", "DatabaseError",
     "This exception is raised when something other than a type code or name is looked for in\r\n"
     "a type object such as `NUMBER`. What the server does not support raises `OperationalError`."},
    {"PgOperationalError", "OperationalError", OperationalErrorDoc},
    // Tools that go by the first class they know have to meet IntegrityError first.
    {"PgIntegrityError", "IntegrityError",
     "This exception is raised when a statement violates a constraint of the database.\r\n"
     "It is a subclass of both `IntegrityError` and `PgOperationalError`.",
     "PgOperationalError"},
    {"PgTextError", "PgOperationalError",
     "This exception is raised for a text of the server that is not UTF-8, as a database with the\r\n"
     "encoding SQL_ASCII may have. It is a subclass of both `PgOperationalError` and `UnicodeDecodeError`.",
     nullptr, &PyExc_UnicodeDecodeError},
};

// Filled at import and never freed: exceptions are raised until the very end.
auto& registry = *new std::map<std::string_view, PyObject*, LessNoCase>;

// What the server says may be in any encoding before the session has settled on one.
PyObject* NewMessage(std::string_view text) {
    return PyUnicode_DecodeUTF8(text.data(), static_cast<Py_ssize_t>(text.size()), "replace");
}

PyObject* RaiseTextError(PyObject*, PyObject* error) {
    return Guard([&]() -> PyRef {
        const PyRef details = Check(PyObject_GetAttrString(error, "args"));
        PyObject* type = TPythonErrorType::Find("PgTextError");
        PyErr_SetObject(type, Check(PyObject_Call(type, details.Get(), nullptr)).Get());
        throw PythonError{};
    });
}

PyMethodDef raiseTextError = {"raise_text_error", RaiseTextError, METH_O, nullptr};

void SetAttribute(PyObject* object, const char* name, PyObject* newValue) {
    const PyRef value = Check(newValue);
    Check(PyObject_SetAttrString(object, name, value.Get()));
}
void SetAttrStr(PyObject* object, const char* name, std::string_view text) { SetAttribute(object, name, NewMessage(text)); }
void SetAttrInt(PyObject* object, const char* name, int value) { SetAttribute(object, name, PyLong_FromLong(value)); }

// A traceback shows it below the message.
void AddNote(PyObject* error, const char* kind, std::string_view text) {
    constexpr bool hasNotes = PY_VERSION_HEX >= 0x030B0000;
    if (!hasNotes || text.empty()) return;
    const PyRef note = Check(NewMessage(std::string(kind) + ":  " + std::string(text)));
    Check(PyObject_CallMethod(error, "add_note", "O", note.Get()));
}

PyRef CreateErrorValue(PyObject* type, const std::exception& failure) {
    const PyRef message = Check(NewMessage(failure.what()));
    PyRef value = Check(PyObject_CallFunctionObjArgs(type, message.Get(), nullptr));
    if (const auto* error = dynamic_cast<const EPgError*>(&failure)) {
        SetAttrStr(value.Get(), "severity", SeverityToStr(error->Severity));
        SetAttrStr(value.Get(), "error_code", error->ErrorCode);
        SetAttrStr(value.Get(), "detail_msg", error->DetailMsg);
        SetAttrStr(value.Get(), "hint", error->Hint);
        SetAttrStr(value.Get(), "call_stack", error->CallStack);
        SetAttrStr(value.Get(), "file_name", error->FileName);
        SetAttrStr(value.Get(), "procedure_name", error->ProcedureName);
        SetAttrInt(value.Get(), "position", error->Position);
        SetAttrInt(value.Get(), "line_number", error->LineNumber);
        AddNote(value.Get(), "DETAIL", error->DetailMsg);
        AddNote(value.Get(), "HINT", error->Hint);
    } else if (const auto* coded = dynamic_cast<const EVkError*>(&failure)) {
        SetAttrStr(value.Get(), "error_code", std::to_string(coded->ErrorCode));
    }
    return value;
}

PyObject* FindToRaise(std::string_view name) {
    if (EqualsNoCase(name, "ImportError")) return PyExc_ImportError;
    PyObject* type = TPythonErrorType::Find("Pg" + std::string(name));
    return type ? type : TPythonErrorType::Find(name);
}

void RaiseUnknownClass(std::string_view name) {
    const std::string message = "exception class \"" + std::string(name) + "\" does not exist";
    PyErr_SetString(PyExc_ImportError, message.c_str());
}

}  // namespace

void TPythonErrorType::AddExceptions(PyObject* module) {
    for (const ExceptionClass& item : classes) {
        PyObject*& type = registry[item.Name];
        if (!type) {
            const std::string name = std::string("postgresql.") + item.Name;
            PyRef bases = PyRef::Borrow(item.Base ? Find(item.Base) : PyExc_Exception);
            PyObject* other = item.OtherBase ? Find(item.OtherBase) : item.PythonBase ? *item.PythonBase : nullptr;
            if (other) bases = Check(PyTuple_Pack(2, bases.Get(), other));
            type = Check(PyErr_NewExceptionWithDoc(name.c_str(), item.Doc, bases.Get(), nullptr)).Release();
        }
        Check(PyObject_SetAttrString(module, item.Name, type));
    }
    Check(PyCodec_RegisterError(TextErrors, Check(PyCFunction_New(&raiseTextError, nullptr)).Get()));
}

PyObject* TPythonErrorType::Find(std::string_view name) {
    const auto found = registry.find(name);
    return found == registry.end() ? nullptr : found->second;
}

void SetDbError(std::string_view className, std::string_view message) {
    PyObject* type = FindToRaise(className);
    if (!type) return RaiseUnknownClass(className);
    const PyRef text(NewMessage(message));
    if (text) PyErr_SetObject(type, text.Get());
}

void SetDbException(std::string_view className, const std::exception& failure) {
    const auto* error = dynamic_cast<const EPgError*>(&failure);
    const bool isConstraint = error && error->ErrorCode.starts_with("23");
    PyObject* type = FindToRaise(isConstraint ? "IntegrityError" : className);
    if (!type) return RaiseUnknownClass(className);
    try {
        const PyRef value = CreateErrorValue(type, failure);
        PyErr_SetObject(type, value.Get());
    } catch (const PythonError&) {
        PyErr_Clear();
        SetDbError(className, failure.what());
    }
}
