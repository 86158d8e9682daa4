#pragma once

#include <string>
#include <string_view>

#include "access/Params.h"
#include "pg/values/PgError.h"
#include "runtime/FunctionRef.h"
#include "sql/ParsedSql.h"

// Why the server refuses a statement before anything of it has run.

// What was guessed of a new text, or was known and is no longer true: a column more, a type that is gone (which is an internal
// error), does not fit or has other checks, a plan that was dropped. A statement that was cancelled meanwhile must not run again.
bool MayBeOurFault(std::string_view code);

// The server misses the type of a marker, or does not take the declared one.
bool IsAboutTypes(std::string_view code);

inline constexpr std::string_view NoSuchStatement = "26000", NoSuchFunction = "42883";  // or operator
// The number of the marker for which the server finds no type; 0 when that is not what the error says.
int FindUntyped(const EPgError& error);
// The marker that does not fit: in front of the operator at the place of the error, or the first one behind that, or the last
// one. Only some may be it. nullptr when none is.
const SqlMarker* FindCause(const ParsedSql& sql, const EPgError& error, FunctionRef<bool(const SqlMarker&)> mayBeIt);

// What the server says, and which marker is the cause, as far as it can be told. Where the server finds no type for a marker, or
// another than the program means, that says how to write one that fits the value.
std::string ExplainRefusal(const EPgError& error, const ParsedSql& sql, const TParamDescs& params, int item);
