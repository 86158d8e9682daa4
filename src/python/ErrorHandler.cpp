/*
 * Makes the driver's Python exception classes and turns C++ failures into Python errors of these
 * classes. AddExceptions has to run first in an interpreter: it creates the classes from a table,
 * keeps them in `registry` and registers the handler for undecodable text. After that, Find looks
 * classes up by name for the calling interpreter. SetDbException picks the class, lets
 * CreateErrorValue build an instance with the server's details as attributes, and sets it as the
 * interpreter's error.
 */
#include "python/ErrorHandler.h"

#include <map>

#include "pg/values/PgError.h"
#include "python/Boundary.h"
#include "python/TypeDefinition.h"

namespace {

// Bases are given by name because the class objects exist only at run time, and separately for
// each interpreter. A null OtherBase means a single base.
struct ExceptionClass {
    const char* Name;
    const char* Base;
    const char* Doc;
    const char* OtherBase = nullptr;
};

constexpr const char* OperationalErrorDoc =
    "This exception is raised for what the server reports, for connections that fail or are\r\n"
    "lost, and for parameters that the driver refuses. An error of the server has its SQLSTATE\r\n"
    "in `error_code`, and more in `detail_msg`, `hint`, `position` and `severity`. After\r\n"
    "\"FATAL\" the session is gone.";

// Each class behind its base.
constexpr ExceptionClass classes[] = {
    {"Warning", "Exception", "This exception is provided for compatibility with DB API 2.0. It is never raised."},
    {"Error", "Exception", "The base of all exceptions of this module. Dates beyond those of Python raise `ValueError`."},
    {"InterfaceError", "Error", "This exception is raised when a connection or cursor is used after it was closed or lost."},
    {"DatabaseError", "Error", "The base of all exceptions but `InterfaceError`."},
    {"DataError", "DatabaseError", "Provided for compatibility with DB API 2.0. A division by zero raises `OperationalError`."},
    {"OperationalError", "DatabaseError", OperationalErrorDoc},
    {"IntegrityError", "DatabaseError",
     "This exception is raised when a statement violates a constraint, such as a foreign key. It\r\n"
     "is an `OperationalError` as well: to tell them apart, catch this one first."},
    {"InternalError", "DatabaseError", "Provided for compatibility with DB API 2.0. It is never raised."},
    {"ProgrammingError", "DatabaseError",
     "This exception is raised when a method is called with wrong arguments or at the wrong\r\n"
     "time, such as `fetchone()` before `execute()`. Errors in SQL raise `OperationalError`."},
    {"NotSupportedError", "DatabaseError",
     "This exception is raised when something other than a type code or name is looked for in\r\n"
     "a type object such as `NUMBER`. What the server does not support raises `OperationalError`."},
    {"PgOperationalError", "OperationalError", OperationalErrorDoc},
    // Tools that go by the first class they know have to meet IntegrityError first.
    {"PgIntegrityError", "IntegrityError",
     "The class of each `IntegrityError` that is raised. It is a `PgOperationalError` as well.", "PgOperationalError"},
    {"PgTextError", "PgOperationalError",
     "This exception is raised for a text of the server that is not UTF-8, as a database with the\r\n"
     "encoding SQL_ASCII may have. It is a subclass of both `PgOperationalError` and `UnicodeDecodeError`.",
     "UnicodeDecodeError"},
};

// Of each interpreter, with those classes that Python has. Filled at import and never freed: exceptions are raised until the very
// end.
auto& registry = *new std::map<std::int64_t, std::map<std::string_view, PyObject*>>;

// What the server says may be in any encoding before the session has settled on one.
PyRef NewMessage(std::string_view text) {
    // With "replace", bytes that are not UTF-8 become replacement characters, so a badly encoded
    // message does not hide the error that it reports.
    return Check(PyUnicode_DecodeUTF8(text.data(), static_cast<Py_ssize_t>(text.size()), "replace"));
}

// Python calls this with a UnicodeDecodeError when decoding fails. The `args` of that error are
// the five values its constructor takes, and PgTextError inherits this constructor. Python unpacks
// the tuple into it, so the new error tells the same encoding, bytes, range and reason. The
// handler never returns a replacement text, so decoding stops here.
PyObject* RaiseTextError(PyObject*, PyObject* error) {
    return Guard([&]() -> PyRef {
        const PyRef details = Check(PyObject_GetAttrString(error, "args"));
        PyErr_SetObject(TPythonErrorType::Find("PgTextError"), details.Get());
        throw PythonError{};
    });
}

PyMethodDef raiseTextError = {"raise_text_error", RaiseTextError, METH_O};

// A traceback shows it below the message.
void AddNote(PyObject* error, const char* kind, std::string_view text) {
    // Exceptions have `add_note` from Python 3.11 on. Before that, the text is found only in the
    // attributes.
    constexpr bool hasNotes = PY_VERSION_HEX >= 0x030B0000;
    if (!hasNotes || text.empty()) return;
    // A kind of "HINT" and the text "Try again." give the note "HINT:  Try again.".
    Check(PyObject_CallMethod(error, "add_note", "O", NewMessage(std::string(kind) + ":  " + std::string(text)).Get()));
}

PyRef CreateErrorValue(PyObject* type, const std::exception& failure) {
    PyRef value = Check(PyObject_CallOneArg(type, NewMessage(failure.what()).Get()));
    const auto set = [&](const char* name, const PyRef& attribute) { AddAttribute(value.Get(), name, attribute); };
    // These attributes are set on the instance, where they hide the empty defaults that
    // AddExceptions gives the classes. A failure of neither kind keeps the defaults. The number of
    // an EVkError is turned into text, so `error_code` is a str in either case.
    if (const auto* error = dynamic_cast<const EPgError*>(&failure)) {
        set("severity", NewMessage(SeverityToStr(error->Severity)));
        set("error_code", NewMessage(error->ErrorCode));
        set("detail_msg", NewMessage(error->DetailMsg));
        set("hint", NewMessage(error->Hint));
        set("call_stack", NewMessage(error->CallStack));
        set("file_name", NewMessage(error->FileName));
        set("procedure_name", NewMessage(error->ProcedureName));
        set("position", Check(PyLong_FromLong(error->Position)));
        set("line_number", Check(PyLong_FromLong(error->LineNumber)));
        AddNote(value.Get(), "DETAIL", error->DetailMsg);
        AddNote(value.Get(), "HINT", error->Hint);
    } else if (const auto* coded = dynamic_cast<const EVkError*>(&failure)) {
        set("error_code", NewMessage(std::to_string(coded->ErrorCode)));
    }
    return value;
}

}  // namespace

void TPythonErrorType::AddExceptions(PyObject* module) {
    auto& own = registry[GetInterpreterId()];
    // Supplies the names that the table uses as bases without defining them, as well as
    // ImportError. On a repeated import, insert leaves the present entries alone.
    own.insert(
        {{"Exception", PyExc_Exception}, {"ImportError", PyExc_ImportError}, {"UnicodeDecodeError", PyExc_UnicodeDecodeError}});
    for (const ExceptionClass& item : classes) {
        // A new name starts out as null. When the module is imported again in the same
        // interpreter, the class is found here and reused, so an `except` clause that holds the
        // earlier class still matches. If making a class fails, null stays behind and the next
        // import tries again.
        PyObject*& type = own[item.Name];
        if (!type) {
            const std::string name = std::string("postgresql.") + item.Name;
            // Find reads the same map that this loop fills and throws for a missing name, so the
            // order of the table matters.
            PyRef bases = PyRef::Borrow(Find(item.Base));
            if (item.OtherBase) bases = Check(PyTuple_Pack(2, bases.Get(), Find(item.OtherBase)));
            // Release leaves the reference to the registry, from which Find lends it out.
            type = Check(PyErr_NewExceptionWithDoc(name.c_str(), item.Doc, bases.Get(), nullptr)).Release();
        }
        AddAttribute(module, item.Name, PyRef::Borrow(type));
        // Set on the class, so a program can read both attributes from an exception that carries
        // no details of a server.
        for (const char* name : {"error_code", "severity"}) AddAttribute(type, name, NewMessage(""));  // of what we refuse
    }
    // Python looks the handler up by name when text is decoded with TextErrors, so this has to be
    // done before the first such decoding.
    Check(PyCodec_RegisterError(TextErrors, Check(PyCFunction_New(&raiseTextError, nullptr)).Get()));
}

// Throws std::out_of_range for an unknown name, or in an interpreter that has not imported the
// module.
PyObject* TPythonErrorType::Find(std::string_view name) { return registry.at(GetInterpreterId()).at(name); }

void SetDbException(const char* type, const std::exception& failure) {
    const auto* error = dynamic_cast<const EPgError*>(&failure);
    // SQLSTATE class 23 stands for violated constraints. 23505, a duplicate key, becomes
    // PgIntegrityError whatever class the caller asked for, while 22012, a division by zero, keeps
    // the caller's class.
    const bool isConstraint = error && error->ErrorCode.starts_with("23");
    PyObject* const found = TPythonErrorType::Find(isConstraint ? "PgIntegrityError" : type);
    try {
        // The value is already an instance of `found`, so Python raises it as it is, with its
        // attributes, and does not call the class again.
        PyErr_SetObject(found, CreateErrorValue(found, failure).Get());
    } catch (const PythonError&) {
        // The interpreter has an error of its own, such as that of memory.
    }
}
