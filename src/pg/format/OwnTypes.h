#pragma once

#include <cstdint>

#include "runtime/Variant.h"
#include "sql/MarkerPlace.h"

// What decides how a statement understands a value: the server's type that is most like it. 5 is an int4, 2.5 a float8, b"a" a
// bytea. 0 for what only the statement can tell: texts and NULL. An array is unknown, for its items are written for its type.
std::uint32_t GetKind(const Variant& value);
// The same at that place. Integers that go into columns are of one kind, and a float beyond any real is compared as a numeric.
std::uint32_t GetKind(const Variant& value, MarkerPlace place);

// The type to declare for a value of this kind where the server infers another one; 0 where that is right:
//
//   put into a column    always. What the column cannot hold is an error
//   compared with one    when the column can hold the value. 2.5 beside an integer is a float8, noon beside a date a timestamp
//   elsewhere            for a float, when the server expects a float8 or a numeric
// wireType: that in whose form the server reads the inferred one.
std::uint32_t GetOwnType(std::uint32_t kind, std::uint32_t inferredType, std::uint32_t wireType, MarkerPlace place);
