#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pg/values/CodecSettings.h"

// Arrays, ranges and rows travel as texts. Dates and time stamps inside them are written in the DateStyle of the session, and
// mean another day to a session that has another one by then.

// What is inside the text of a type.
struct PgTextParts {
    static constexpr std::string_view Array = "{},", Range = "[](),", Multirange = "{}[](),", Row = "(),";

    std::string_view Marks;            // around and between the parts; a domain has none
    std::vector<std::uint32_t> Types;  // those of the attributes of a row; one for all parts of any other type
};

// By their OIDs, the types of the user's own that have a date inside, at any depth.
struct PgDatedTypes : std::unordered_map<std::uint32_t, PgTextParts> {};

// Whether the type is a date or time stamp, or has one inside.
bool HasDates(std::uint32_t typeOid, const CodecSettings& settings);

// The text of a value of such a type, in a form that means the same in every session: its dates are spelled anew. Texts of other
// types stay as they are. Raises EConvertError for a date that is none.
std::string SpellDates(std::string_view text, std::uint32_t typeOid, const CodecSettings& settings);
