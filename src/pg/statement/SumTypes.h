#pragma once

#include <cstddef>
#include <optional>
#include <set>

#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "sql/ParsedSql.h"

class TextDescriber;

// at >= :a AND at < :a + interval '1 month' is a whole month. Where the column has a zone, the first :a is our local time, so the
// sum must be, too: what runs is (:a + interval '1 month') AT TIME ZONE with our zone, unless that is the server's or only hours
// are added to a time of day, which are the same everywhere. And where the column has no zone, a moment with one keeps its clock
// in both places. That goes for sums, choices, periods and ranges, when another such moment stands beside such a column by
// itself.
//
// A text is a date in day < :a + 7, as it would be in day < :a. So it is in CASE WHEN day < :a THEN :a END, once it was refused.

// The text to run for values of these kinds, in which the marker of another place stands for each that is AsElsewhere. text: the
// one to change, if it is another than that of the statement. Nothing means that of the statement, too.
std::string JoinMarkers(const ParsedSql& sql, const std::string& text, const ParameterTypes& kinds);

// The values that this may concern, by their kinds. isRefused: the text was, so a text may be meant that is added to a column.
// inferred: what the server takes the markers for, when that is known.
std::set<std::size_t> FindInSums(const ParsedSql& sql, const ParameterTypes& kinds, bool isRefused = false,
                                 const ParameterTypes& inferred = {});

// Asks the server what these would be in the place of the whole sum, and notes the types to declare and the text to run. Returns
// its description when that is sure by then: a date and an interval make a moment.
std::optional<StatementDescription> DeclareInSums(TextDescriber& describer, KnownStatement& known, bool isRefused);
