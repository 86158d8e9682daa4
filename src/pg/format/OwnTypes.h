#pragma once

#include <cstdint>
#include <string_view>

#include "pg/values/TypeCodes.h"
#include "runtime/Variant.h"

// What decides how a statement understands a value: the server's type that is most like it. 5 is an int4, 2.5 a float8, b"a" a
// bytea. 0 for what only the statement can tell: texts and NULL.
std::uint32_t GetKind(const Variant& value);
inline constexpr std::uint32_t LargeFloat = 1;  // a float8 that is no real and, on some servers, no numeric: 1e39, infinity

// The same for a text that counts as what it reads as, a whole number or a date in the server's zone.
std::uint32_t GetKindOfText(std::string_view text);
inline constexpr std::uint32_t OfText = 1U << 31;         // beside that type. By itself another place of its name may tell it
inline constexpr std::uint32_t AsElsewhere = OfText | 1;  // the marker of another place stands there, too

constexpr std::uint32_t TypeOfKind(std::uint32_t kind) { return kind == LargeFloat ? std::uint32_t{oidFloat8} : kind & ~OfText; }

// The server infers the type of a marker from what stands beside it, and would make a text of 5 beside JSON, and takes no 2.5
// beside an integer. Returns the type to declare instead; 0 when the inferred one does the value no harm.
//
// isCompared: with a column, say. One of the type real has rounded 9.99, and finds it only when the value is rounded, too.
std::uint32_t GetOwnType(std::uint32_t inferredType, std::uint32_t kind, bool isCompared);
