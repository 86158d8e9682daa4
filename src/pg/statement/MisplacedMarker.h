#pragma once

#include <optional>
#include <string>

#include "sql/ParsedSql.h"

class EPgError;

// The message for a syntax error at a marker that stands where a name or a keyword belongs, as in "CREATE TABLE :name" and
// "ORDER BY x :direction". Nothing when the error has another cause, such as a missing comma, or a constant that must stand in
// the text.
std::optional<std::string> ExplainMisplacedMarker(const EPgError& error, const ParsedSql& sql);
