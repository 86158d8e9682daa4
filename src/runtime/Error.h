#pragma once

#include <cstdint>
#include <exception>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// The root of every exception the driver raises on purpose.
// The message is UTF-8 and reaches the Python program as it is.
class Exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// A text or value that does not convert.
class EConvertError : public Exception {
public:
    using Exception::Exception;
};

// A number that does not fit its target.
class ERangeError : public EConvertError {
public:
    using EConvertError::EConvertError;
};

// A Variant asked for what it cannot give.
class EVariantError : public Exception {
public:
    using Exception::Exception;
};

// An internal error: see VK_ASSERT.
class EAssertionFailed : public Exception {
public:
    using Exception::Exception;
};

class ArgumentException : public Exception {
public:
    using Exception::Exception;
};

class NotSupportedException : public Exception {
public:
    using Exception::Exception;
};

class InvalidDataException : public Exception {
public:
    using Exception::Exception;
};

class InvalidOperationException : public Exception {
public:
    using Exception::Exception;
};

class OperationCanceledException : public Exception {
public:
    using Exception::Exception;
};

// A failure of the data-access classes with its code, which may be any number.
class EVkError : public Exception {
public:
    EVkError(std::int32_t errorCode, const std::string& message) : Exception(message), ErrorCode(errorCode) {}

    std::int32_t ErrorCode;
};

// A transport failure with its errno.
class SocketException : public Exception {
public:
    SocketException(const std::string& message, int errorCode) : Exception(message), ErrorCode(errorCode) {}

    int ErrorCode;
};

// Several failures at once. Its message is that of the inner ones, joined by CR LF.
class AggregateException : public Exception {
public:
    explicit AggregateException(std::vector<std::exception_ptr> inner);

    std::vector<std::exception_ptr> InnerExceptions;
};

// What an errno value means, in English. Asking for a translation would take locks of the C library, which a forked child may
// inherit.
std::string SystemErrorText(int code);

// Raises EAssertionFailed with "text (source)".
[[noreturn]] void FailAssertion(std::string_view text, std::string_view source);

// An internal error that callers may catch; never abort().
#define VK_ASSERT(condition, text, source) ((condition) ? void() : FailAssertion(text, source))
