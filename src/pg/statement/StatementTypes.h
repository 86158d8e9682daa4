#pragma once

#include <cstdint>

#include "pg/session/KnownStatements.h"
#include "pg/values/PgError.h"
#include "sql/ParsedSql.h"

// What the server is told of the values of a statement.
//
// Beside a column (MarkerPlace.h) a value takes the column's type. Anywhere else it is what its constant in SQL is: 5 an integer,
// 2.5 a numeric, True a boolean, a date a DATE '...', a datetime a TIMESTAMP '...'; only in a SELECT a float stays one, alone or
// beside integers, as programs go on calculating with it. Texts and None are left to the server, like 'a' and NULL.
//
// So most new texts run at once. The server is asked first where the type of a column makes a difference, about floats in a
// SELECT, and when it refuses a constant, as in name = 5.

// What is taken for granted of a new text with values of these types. keepsOurTime: the server's clock is ours, so moments
// without a zone are the same to both.
void Begin(const ParsedSql& sql, const ParameterTypes& kinds, bool keepsOurTime, KnownStatement& known);

std::uint32_t GetConstantType(std::uint32_t kind);  // that of the constant in SQL

// Whether the server must tell the type of a value that is declared so, for texts and None are right for any.
bool IsLeft(std::uint32_t type, std::uint32_t kind);
bool IsOpen(const KnownStatement& known);  // those of some values
// It has told them. True when others must be declared than those that it has inferred.
bool DeclareMore(const ParsedSql& sql, KnownStatement& known);

// Changes what is declared after such a refusal. False when there is nothing else to try.
bool FindOtherTypes(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known);
