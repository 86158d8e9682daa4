/*
 * Turns failures into message text: inner exceptions joined for an aggregate, errno values
 * described in untranslated English, failed assertions thrown with their source.
 */
#include "runtime/Error.h"

#include <cstring>

namespace {

std::string MessageOf(const std::exception_ptr& error) {
    if (!error) return {};
    // An exception_ptr shows its content only when rethrown; anything but a std::exception gives
    // an empty text.
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& e) {
        return e.what();
    } catch (...) {
        return {};
    }
}

std::string JoinMessages(const std::vector<std::exception_ptr>& errors) {
    std::string text;
    for (const std::exception_ptr& error : errors) {
        // Tests the text so far, so empty messages at the front add no separator.
        if (!text.empty()) text += "\r\n";
        text += MessageOf(error);
    }
    return text;
}

}  // namespace

// The base is initialized first, so the messages are read before the vector is moved away.
AggregateException::AggregateException(std::vector<std::exception_ptr> inner)
    : Exception(JoinMessages(inner)), InnerExceptions(std::move(inner)) {}

std::string SystemErrorText(int code) {
    // Null for a code that the C library does not know.
    const char* const text = strerrordesc_np(code);
    return text ? text : "Unknown error " + std::to_string(code);
}

void FailAssertion(std::string_view text, std::string_view source) {
    throw EAssertionFailed(std::string(text).append(" (").append(source).append(")"));
}
