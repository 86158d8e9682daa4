/*
 * Sets up the lexer for filter texts and adds what its tables cannot express: names in square
 * brackets, which are cut straight from the text.
 */
#include "records/filter/BoolParser.h"

#include <array>

namespace {

constexpr auto symbols = std::to_array<LexemEntry>({
    {"=", fsEqual},
    {">", fsMore},
    {"<", fsLess},
    {">=", fsMoreEqual},
    {"<=", fsLessEqual},
    {"<>", fsNoEqual},
    {"(", fsOpen},
    {")", fsClose},
    {"-", fsMinus},
    {"+", fsPlus},
    {"*", fsMul},
    {"/", fsDiv},
    {"[", fsOpenSquare},
});
constexpr auto keywords = std::to_array<LexemEntry>({
    {"AND", fkAnd},
    {"FALSE", fkFalse},
    {"IS", fkIs},
    {"LIKE", fkLike},
    {"NOT", fkNot},
    {"NULL", fkNull},
    {"OR", fkOr},
    {"TRUE", fkTrue},
    {"IN", fkIn},
    {"LOWER", fkLower},
    {"UPPER", fkUpper},
    {"BETWEEN", fkBetween},
    {"YEAR", fkYear},
    {"MONTH", fkMonth},
    {"DAY", fkDay},
    {"HOUR", fkHour},
    {"MINUTE", fkMinute},
    {"SECOND", fkSecond},
    {"GETDATE", fkGetDate},
    {"DATE", fkDate},
    {"TIME", fkTime},
    {"TRIM", fkTrim},
    {"TRIMLEFT", fkTrimLeft},
    {"TRIMRIGHT", fkTrimRight},
    {"SUBSTRING", fkSubstring},
    {"SUBSTR", fkSubstring},
});

constinit const LexerConfig filterLexer{
    .Symbols = symbols, .Keywords = keywords, .Classes = MakeCharClasses("\"'"), .DoubledQuotes = true};

}  // namespace

TBoolParser::TBoolParser(std::string_view text) : TParser(text, filterLexer), text_(text) {}

// The lexer must stand directly behind the "[", because CurrPos is taken as the start of the name.
// Of "[First Name] IN" the view covers First Name with its blank, and the caller then reads IN
// itself. Without a "]" the name is all the rest of the text.
std::string_view TBoolParser::ReadBracketedName() {
    const auto rest = text_.substr(static_cast<std::size_t>(CurrPos()));
    const auto name = rest.substr(0, rest.find(']'));
    PassOver(name);
    GetNext();  // the bracket
    return name;
}
