#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "python/ErrorHandler.h"
#include "python/PyRef.h"

// Everything that C++ code and the interpreter need to meet: exceptions, the interpreter lock, texts.

// Turns the exception being handled into the interpreter's error. Only for Guard.
void SetPythonError(const char* type) noexcept;

// The one place where C++ exceptions end. Every function that the interpreter calls is written as
//
//     return Guard([&] { ... });
//
// and raises by throwing; a failure of the driver itself becomes an exception of the class `type`.
// `function` returns a PyRef, a PyObject* (a new reference), nothing for None, or a number that is -1 on failure.
template <class F> auto Guard(const char* type, F&& function) noexcept {
    using Result = std::invoke_result_t<F>;
    try {
        if constexpr (std::is_void_v<Result>) {
            function();
            return PyRef::Borrow(Py_None).Release();
        } else if constexpr (std::is_same_v<Result, PyRef>) {
            return function().Release();
        } else {
            return function();
        }
    } catch (...) {
        SetPythonError(type);
    }
    if constexpr (std::is_arithmetic_v<Result>) {
        return Result{-1};
    } else {
        return static_cast<PyObject*>(nullptr);
    }
}

template <class F> auto Guard(F&& function) noexcept { return Guard(OperationalError, std::forward<F>(function)); }

// For the interpreter's own exceptions: IndexError and the like.
[[noreturn]] void RaisePython(PyObject* type, const char* message);

// Gives the interpreter lock back for as long as this object lives. No PyObject may be touched meanwhile.
class WithoutPython {
public:
    WithoutPython() { GiveLock(); }
    ~WithoutPython() { TakeLock(); }
    WithoutPython(const WithoutPython&) = delete;
    WithoutPython& operator=(const WithoutPython&) = delete;

private:
    friend class WithPython;
    void GiveLock();
    void TakeLock() noexcept;

    PyThreadState* state_;  // nullptr: the lock has been kept
};

// Takes the interpreter lock again for a short while inside a WithoutPython of the same thread.
class WithPython {
public:
    explicit WithPython(WithoutPython& outer) : outer_(outer) { outer_.TakeLock(); }
    ~WithPython() { outer_.GiveLock(); }
    WithPython(const WithPython&) = delete;
    WithPython& operator=(const WithPython&) = delete;

private:
    WithoutPython& outer_;
};

// For a loop over many items that runs no Python code of its own: now and then it lets the handlers of signals run. True when one
// of them has raised an error, as that for Ctrl-C does.
inline bool WasInterrupted(Py_ssize_t item) { return item % 8192 == 8191 && PyErr_CheckSignals() != 0; }

// Some web servers run several programs in one process, each in an interpreter of its own. Nothing of one may reach another, so
// what is kept for longer than a call is kept by this number, which no later interpreter gets.
inline std::int64_t GetInterpreterId() { return PyInterpreterState_GetID(PyInterpreterState_Get()); }

// Something of Python's own library, looked up once; without a module the name itself, for calls of a method.
class LibraryObject {
public:
    constexpr LibraryObject(const char* module, const char* name) : module_(module), name_(name) {}
    PyObject* Get();  // borrowed

private:
    const char* module_;
    const char* name_;
    PyObject* object_ = nullptr;  // belongs to the interpreter lock
    std::int64_t interpreter_ = 0;
};

// Whether Python has begun to end. It then ends every other thread that asks for the interpreter lock.
bool IsInterpreterEnding();

// Texts

// The UTF-8 form of a str, which lives as long as the str. Raises for lone surrogates.
std::string_view GetText(PyObject* str);
// What a bytes object holds, for as long as it lives.
std::string_view GetBytes(PyObject* bytes);
// The text of a str or bytes; anything else gives an empty one.
std::string PyObjectToString(PyObject* value);
PyRef NewText(std::string_view utf8);

// Numbers and arguments

// The value of an int, or -1 for one that does not fit.
int ToInt(PyObject* number);
double ToFloat(PyObject* number);  // raises for an object that is none

// Positional and keyword arguments together; either may be missing.
Py_ssize_t CountArguments(PyObject* args, PyObject* keywords);

// Reads them as the format says: "i|s" is an int, and maybe a text. This may run any Python code.
template <class... T> void ReadArguments(PyObject* args, const char* format, T*... values) {
    if (!PyArg_ParseTuple(args, format, values...)) throw PythonError{};
}
template <class... T> void ReadArguments(PyObject* args, PyObject* keywords, const char* format,
                                         std::array<const char*, sizeof...(T) + 1> names, T*... values) {
    if (!PyArg_ParseTupleAndKeywords(args, keywords, format, const_cast<char**>(names.data()), values...)) throw PythonError{};
}
