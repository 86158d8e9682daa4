#pragma once

#include <optional>
#include <string>

#include "sql/ParsedSql.h"

class EPgError;

// The message for a syntax error at a marker, which it names as the program has written it. Where a name or a keyword belongs, as
// in "CREATE TABLE :name" and "ORDER BY x :direction", it says so. Nothing when the error is at another place.
std::optional<std::string> ExplainMisplacedMarker(const EPgError& error, const ParsedSql& sql);
