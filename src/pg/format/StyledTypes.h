#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pg/values/CodecSettings.h"

// Arrays, ranges and rows travel as texts. The dates, time stamps and intervals inside them are written in the styles of the
// session, and mean something else to a session that has another DateStyle, TimeZone or IntervalStyle by then.

// What is inside the text of a type.
struct PgTextParts {
    static constexpr std::string_view Array = "{},", Range = "[](),", Multirange = "{}[](),", Row = "(),";

    std::string_view Marks;            // around and between the parts; a domain has none
    std::vector<std::uint32_t> Types;  // those of the attributes of a row; one for all parts of any other type
};

// By their OIDs, the types of the user's own that have such a value inside, at any depth.
struct PgStyledTypes : std::unordered_map<std::uint32_t, PgTextParts> {};

// Whether the type is a date, a time stamp or an interval, or has one inside.
bool IsStyled(std::uint32_t typeOid, const CodecSettings& settings);

// Whether the texts of the session mean the same in all others.
inline bool HasLastingStyles(const CodecSettings& settings) {
    return settings.DateStyle == TDateStyle::dsISO && !settings.SqlIntervals;
}

// The text of a value in a form that means the same in every session. Only dates, time stamps and intervals are spelled anew, and
// only where they need it. Raises EConvertError for one that is none.
std::string Restyle(std::string_view text, std::uint32_t typeOid, const CodecSettings& settings);
