#pragma once

#include <string>
#include <string_view>

#include "sql/SqlLexer.h"

// Takes the first of several names, and the delimiter behind it. Delimiters between double quotes do not count.
std::string_view FetchName(std::string_view& names, char delimiter);

// What a server makes of the letters of an unquoted name.
enum class TIdentCase { icUpper, icLower, icMixed };

// The parts of a name such as catalog.schema.name, as they were written. Missing ones are empty.
struct TObjectNameParts {
    std::string Name;
    std::string Schema;
    std::string Catalog;
};

// How a server reads names and literals. One constant for each provider.
// "Raw" is a name as the catalog holds it; other names are SQL text.
class TSQLInfo {
public:
    constexpr TSQLInfo(const SqlLexerConfig& lexer, TIdentCase identCase) : lexer_(lexer), identCase_(identCase) {}

    const SqlLexerConfig& Lexer() const { return lexer_; }

    // One whole name in quotes, with those inside it doubled.
    bool IsQuoted(std::string_view name) const;
    std::string UnQuote(std::string_view name) const;  // the raw name, when it is quoted; else the same text

    std::string Quote(std::string_view raw) const;
    bool QuotesNeeded(std::string_view raw) const;  // bare, it would name something else or nothing
    std::string QuoteIfNeeded(std::string_view raw) const { return QuotesNeeded(raw) ? Quote(raw) : std::string(raw); }

    // Brings a name, qualified or not, into one form: letters as the server folds them, and quotes only where they are needed.
    // quoteNames puts each part in quotes as it is written. unquote gives the form of the catalog; with both, quotes stay where
    // they are needed.
    std::string NormalizeName(std::string_view name, bool quoteNames = false, bool unquote = false) const;

    TObjectNameParts SplitObjectName(std::string_view name) const;

    // The text as a string literal.
    virtual std::string QuoteStr(std::string_view text) const;

protected:
    virtual bool IsReserved(std::string_view) const { return false; }

private:
    std::string Fold(std::string_view name) const;
    std::string NormalizePart(std::string_view part, bool quoteNames, bool unquote) const;

    const SqlLexerConfig& lexer_;
    TIdentCase identCase_;
};
