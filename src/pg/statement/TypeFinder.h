#pragma once

#include <optional>

#include "pg/session/KnownStatements.h"
#include "pg/values/PgError.h"
#include "sql/ParsedSql.h"

class StatementTypes;
class TextDescriber;

// Finds the types in which the parameters of a text are declared, for each of these statements, which are the same text for
// values of other kinds. refusal: of the only one, when the types that are sure were not enough.
//
// What is sure without a question is declared first, then what the server would make something else of: StatementTypes has the
// rules. When the text refuses a type, the value that is likely to be meant goes on to its next one, and if the error stays the
// same, another value does: from the inferred type to its own, from a float8 to a numeric, and at last to oidUnknown, which
// leaves it to the server. Where nothing helps, that raises what the server has said first about the place.
void FindTypes(TextDescriber& describer, const StatementTypes& rules, const KnownStatements::ByKinds& statements,
               std::optional<EPgError> refusal);
