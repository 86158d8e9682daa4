#pragma once

#include <string>
#include <string_view>

#include "sql/StatementType.h"

class SqlLexems;

// What a text does, as far as its own words tell. What functions, triggers and rules do inside is not seen. A text that nobody
// has read calls unknown functions.
struct TextFacts {
    TParsedSQLType Type = TParsedSQLType::qtUnknown;  // of the first statement
    bool HasSeveralStatements = false;                // only the simple query protocol takes them
    bool AsksForData = false;                         // one of the statements is COPY ... FROM STDIN
    bool HasDollarQuotes = false;

    // It calls none but some of the server's own functions that everyone knows. Those that people write may do anything, such as
    // change settings and tables, or read what they claim not to. But what is called without a bracket, or bears one of those
    // names, is as hidden as what a trigger does.
    bool CallsOnlyKnownFunctions = false;

    // It locks rows, or asks for what only its session has, as currval does.
    bool DependsOnSession = false;

    // A quoted constant may say "now" or "today": the server replaces that when it parses the text, not when it runs it. So the
    // plan of such a text must not be kept.
    bool NamesTheMoment = false;

    // It is a SET that changes the meaning of no text, such as one for a time limit, or for a variable that only the program's
    // own functions read.
    bool SetsNoMeaning = false;

    bool MaySetConfig = false;    // by the function set_config, which does what SET does
    bool SetsSearchPath = false;  // for the session, not only for its transaction
    bool AddsRows = false;        // an INSERT or MERGE is in it
    bool MayStore = true;         // its values, or takes them as a column would: all but a SELECT without WITH and INTO
    bool IsShow = false;          // begins with SHOW
    bool RollsBack = false;       // begins with ROLLBACK or ABORT
    bool HoldsQuery = false;      // is no query but takes values for one: DECLARE, EXPLAIN, CREATE TABLE ... AS

    bool IsQuery() const;      // the server plans it
    bool ChangesData() const;  // by itself, whatever its functions do
};

// text: for the server, with the same lexemes.
TextFacts ReadFacts(const SqlLexems& lexems, const std::string& text);

// Whether the name stands anywhere in the text, in quotes and blocks as well. It must have an underscore: every new text is asked
// for such names, so only what stands around one is compared.
bool Mentions(std::string_view text, std::string_view name);

// Statements that change data, or may: they can run as a batch.
bool IsDML(TParsedSQLType type);
