#include "python/Boundary.h"

#include <cxxabi.h>
#include <unistd.h>

#include <new>

namespace {

// While the interpreter shuts down, it ends threads that ask for its lock by unwinding them, which would abort the process in a
// destructor. Such a thread waits here for the end instead.
[[noreturn]] void SleepUntilExit() {
    for (;;) pause();
}

}  // namespace

void SetPythonError(const char* type) noexcept {
    try {
        throw;
    } catch (const PythonError&) {
    } catch (const DbApiError& failure) {
        SetDbException(failure.Class, failure);
    } catch (const std::bad_alloc&) {
        PyErr_NoMemory();
    } catch (const std::exception& failure) {
        if (PyErr_CheckSignals() == 0) SetDbException(type, failure);  // else it was ended by Ctrl-C
    } catch (const abi::__forced_unwind&) {
        SleepUntilExit();
    }
}

void RaisePython(PyObject* type, const char* message) {
    PyErr_SetString(type, message);
    throw PythonError{};
}

// While Python ends, no other thread gets the lock. This one would not get it back either when it ends an interpreter on the way.
void WithoutPython::GiveLock() { state_ = IsInterpreterEnding() ? nullptr : PyEval_SaveThread(); }

void WithoutPython::TakeLock() noexcept {
    if (!state_) return;
    try {
        PyEval_RestoreThread(state_);
    } catch (...) {  // only the end of a thread comes out of there
        SleepUntilExit();
    }
}

PyObject* LibraryObject::Get() {
    const std::int64_t interpreter = GetInterpreterId();
    if (!object_ || interpreter_ != interpreter) {
        PyObject* const found = module_ ? PyObject_GetAttrString(Check(PyImport_ImportModule(module_)).Get(), name_)
                                        : PyUnicode_InternFromString(name_);
        object_ = Check(found).Release();
        interpreter_ = interpreter;
    }
    return object_;
}

bool IsInterpreterEnding() {
#if PY_VERSION_HEX >= 0x030D0000
    return Py_IsFinalizing();
#else
    return _Py_IsFinalizing();
#endif
}

std::string_view GetText(PyObject* str) {
    Py_ssize_t size;
    const char* text = PyUnicode_AsUTF8AndSize(str, &size);
    if (!text) throw PythonError{};
    return {text, static_cast<std::size_t>(size)};
}

std::string_view GetBytes(PyObject* bytes) {
    return {PyBytes_AS_STRING(bytes), static_cast<std::size_t>(PyBytes_GET_SIZE(bytes))};
}

std::string PyObjectToString(PyObject* value) {
    if (value && PyUnicode_Check(value)) return std::string(GetText(value));
    if (value && PyBytes_Check(value)) return std::string(GetBytes(value));
    return {};
}

PyRef NewText(std::string_view utf8) {
    return Check(PyUnicode_DecodeUTF8(utf8.data(), static_cast<Py_ssize_t>(utf8.size()), TextErrors));
}

int ToInt(PyObject* number) {
    int isTooLarge = 0;
    const long value = CheckNumber(PyLong_AsLongAndOverflow(number, &isTooLarge));
    return std::in_range<int>(value) ? static_cast<int>(value) : -1;
}

double ToFloat(PyObject* number) { return CheckNumber(PyFloat_AsDouble(number)); }

Py_ssize_t CountArguments(PyObject* args, PyObject* keywords) {
    return (args ? PyTuple_GET_SIZE(args) : 0) + (keywords ? PyDict_GET_SIZE(keywords) : 0);
}
