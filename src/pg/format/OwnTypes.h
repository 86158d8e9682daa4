#pragma once

#include <cstdint>

#include "runtime/Variant.h"
#include "sql/MarkerPlace.h"

// What decides how a statement understands a value: the server's type that is most like it. 5 is an int4, 2.5 a float8, b"a" a
// bytea. 0 for what only the statement can tell: texts and NULL.
std::uint32_t GetKind(const Variant& value);

// The type to declare for a value of this kind where the server infers another one; 0 where the inferred one is right:
//
//   put into a column    always. What the column cannot hold is an error
//   compared with one    when the column can hold the value. 2.5 beside an integer is a float8, noon beside a date a timestamp
//   elsewhere            never, but a float is a numeric where the server expects one
std::uint32_t GetOwnType(std::uint32_t kind, std::uint32_t inferredType, MarkerPlace place);

// Whether such a value may be left to the server when it is taken for that type: '30' is also an interval, but 30 is none.
bool MayStandFor(std::uint32_t kind, std::uint32_t inferredType);
