#pragma once

#include <string>
#include <string_view>

#include "sql/StatementType.h"

class SqlLexems;

// What a text does, as far as its own words tell. What functions, triggers and rules do inside is not seen.
struct TextFacts {
    TParsedSQLType Type = TParsedSQLType::qtUnknown;  // of the first statement
    bool HasSeveralStatements = false;                // only the simple query protocol takes them
    bool AsksForData = false;                         // one of the statements is COPY ... FROM STDIN
    bool HasDollarQuotes = false;

    // Those of the server that everyone knows. Others may do anything, such as change settings and tables.
    bool CallsOnlyKnownFunctions = false;

    // Its plan must not be kept. A constant may say "now" or "today", which the server replaces when it parses the text. And to
    // a ROLLUP two ? are the same only where the server sees their values.
    bool NeedsNewPlans = false;

    bool DependsOnSession = false;  // locks rows, or asks for what only its session has, as currval does
    bool SetsNoMeaning = false;     // is a SET on which no text depends: of a time limit, or a variable of the program's own
    bool MaySetConfig = false;      // by the function set_config, and more than a variable of the program's own
    bool HasSet = false;            // one of the statements may be a SET, or end one: RESET, DO, COMMIT...
    bool AddsRows = false;          // an INSERT or MERGE is in it
    bool ChangesRows = false;       // or makes some: perhaps within a WITH, or by CREATE TABLE ... AS
    bool MayStore = true;           // its values, or takes them as a column would: all but a SELECT without WITH and INTO
    bool RollsBack = false;         // begins with ROLLBACK or ABORT
    bool HoldsQuery = false;        // is no query but takes values for one: DECLARE, EXPLAIN, CREATE TABLE ... AS

    bool IsDML() const;    // changes data, or may: it can run as a batch
    bool IsQuery() const;  // the server plans it
    bool TakesValues() const { return IsQuery() || HoldsQuery || Type == TParsedSQLType::qtSelectInto; }
    // A part of it may run with other settings than the rest.
    bool MaySetStyles() const { return MaySetConfig || (HasSeveralStatements && (HasSet || !CallsOnlyKnownFunctions)); }
    // A query that changes no names or settings.
    bool KeepsMeanings() const { return IsQuery() && CallsOnlyKnownFunctions; }
};

// text: for the server, with the same lexemes.
TextFacts ReadFacts(const SqlLexems& lexems, const std::string& text);

// Whether the name stands anywhere in the text, also in quotes and blocks. It must have an underscore, which is quick to find.
bool Mentions(std::string_view text, std::string_view name);
