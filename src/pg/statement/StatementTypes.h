#pragma once

#include "pg/session/KnownStatements.h"
#include "pg/values/PgError.h"
#include "sql/ParsedSql.h"

// What the server is told of the values of a statement.
//
// Beside a column (MarkerPlace.h) a value takes the column's type. Anywhere else it is what its constant in SQL is: 5 an integer,
// True a boolean, a date a DATE '...', a datetime a TIMESTAMP '...'; only a float takes the kind of number that the server
// expects there, unless that is an integer. Texts and None are left to the server, like 'a' and NULL.
//
// So most types follow from the text and the values, and a new text runs at once. Where the type of a column or a float counts,
// the server is asked first. What it refuses changes the types:
//
//   :v IS NULL, concat(:v)             no type can be found for a text or None: it is a text
//   GROUP BY a || :v                   which is another value than in SELECT a || :v: equal names become one parameter
//   name = 5, doc = true, small(5)     no such operator or function: numbers and bools are left to the server, as if quoted,
//                                      unless it takes them for a date, a time, an interval or bytes. Moments become texts then

// For values of these types the text is new.
void Begin(const ParsedSql& sql, const ParameterTypes& kinds, KnownStatement& known);

// Whether the server must tell the types of some values, for texts and None are right for any.
bool IsOpen(const KnownStatement& known);
// It has told them. True when others must be declared than those that it has inferred.
bool DeclareMore(const ParsedSql& sql, KnownStatement& known);

// Changes what is declared after such a refusal. False when there is nothing else to try: then it is what was refused first.
bool FindOtherTypes(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known);
