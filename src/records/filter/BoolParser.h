#pragma once

#include <string_view>

#include "runtime/Lexer.h"

// Codes of the symbols and keywords that filters are made of.
enum FilterLexem : int {
    fsEqual = 1,
    fsMore,
    fsLess,
    fsMoreEqual,
    fsLessEqual,
    fsNoEqual,
    fsOpen,
    fsClose,
    fsMinus,
    fsPlus,
    fsMul,
    fsDiv,
    fsOpenSquare,
    fkAnd,
    fkBetween,
    fkFalse,
    fkGetDate,
    fkIn,
    fkIs,
    fkLike,
    fkNot,
    fkNull,
    fkOr,
    fkTrue,
    // Functions
    fkLower,
    fkUpper,
    fkYear,
    fkMonth,
    fkDay,
    fkHour,
    fkMinute,
    fkSecond,
    fkDate,
    fkTime,
    fkTrim,
    fkTrimLeft,
    fkTrimRight,
    fkSubstring,
};

// Cuts the text of a filter or a sort order. The text must outlive the parser.
class TBoolParser : public TParser {
public:
    explicit TBoolParser(std::string_view text);

    // What stands between a "[" that has just been read and its "]": a field name with blanks or quotes.
    std::string_view ReadBracketedName();

private:
    std::string_view text_;
};
