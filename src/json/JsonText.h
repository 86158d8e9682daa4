#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/DateTime.h"
#include "runtime/Error.h"

// A document that is not well-formed, or a value that it cannot carry.
class JSONException : public Exception {
public:
    using Exception::Exception;
};

// So many objects and arrays may lie inside one another. Deeper ones are neither written nor read.
class JsonDepth {
public:
    void Enter() {
        if (++depth_ > 512) throw JSONException("The document is nested too deeply");
    }
    void Leave() { --depth_; }

private:
    int depth_ = 0;
};

// Appends the text with the escapes of JSON: backslash pairs where there are any, \u001e for other control characters.
// Everything else stays UTF-8.
void AppendEscaped(std::string& to, std::string_view text);
// The same for the name of a member. It is looked up in this form, so a "/", which needs no escape, gets none.
void AppendEscapedName(std::string& to, std::string_view name);
// Undoes all escapes. A surrogate pair is one character, a lone surrogate U+FFFD; what is no escape stays as written.
std::string UnescapeJSONString(std::string_view text);

// JSONException for a year that has no four digits: it would be read as another one.
std::string FormatJSONDate(std::string_view pattern, DateTime value);
// As people write it, "2020-01-02 3:04", or as programs do, "2020-01-02T03:04:05.12Z".
std::optional<DateTime> TryParseJSONDate(std::string_view text);

// Between two double quotes.
bool IsQuoted(std::string_view text);
std::string_view UnquoteString(std::string_view text);
std::string QuoteString(std::string_view text);  // nothing inside is escaped, and nothing quoted twice

using JsonObjectId = std::array<std::byte, 12>;
std::string ObjectIdToString(const JsonObjectId& id);
std::optional<JsonObjectId> TryParseObjectId(std::string_view digits);  // 24 hexadecimal ones
// The same, also in quotes or as a whole {"$oid": "..."}. Else JSONException.
JsonObjectId ObjectIdFromString(std::string_view text);

// A number of up to 34 decimal digits in the binary form of IEEE 754-2008 that BSON uses.
struct TDecimal128 {
    std::uint64_t Low = 0, High = 0;
    bool operator==(const TDecimal128&) const = default;
};
std::string Decimal128ToString(TDecimal128 value);  // 12.30, 1E-10, -Infinity, NaN
// Exact: nothing when the text is no number or would have to be rounded.
std::optional<TDecimal128> StringToDecimal128(std::string_view text);
