#pragma once

#include <cstdint>

#include "pg/values/TypeCodes.h"
#include "runtime/Variant.h"

// The type that the value has as a constant in SQL: 5 is an int4, b"a" a bytea. 0 for what only the statement can tell, such as
// texts and NULL.
std::uint32_t GetConstantType(const Variant& value);

// Whether a value of this constant type is best declared as one, whatever the server infers. A time stamp without a zone, say,
// is our own local time where the server wants one with a zone.
constexpr bool IsAlwaysItself(std::uint32_t constantType) {
    return constantType == oidInt4 || constantType == oidInt8 || constantType == oidBool;
}

// The server infers the type of a marker from what stands beside it, and would make something else of some values: a text of 5
// beside JSON, a whole number of 2.5 beside an integer. Returns the type that such a value is declared with instead; 0 when the
// inferred one does it no harm. The inferred type is 0 as long as nobody knows it, and oidUnknown where the server finds none.
std::uint32_t GetOwnType(std::uint32_t inferredType, const Variant& value);
