/*
 * Runs a lexer over short texts, with default and with special configurations, and compares codes
 * and texts of the lexemes. ReadAll turns a whole run into one string, so that a case is a pair of
 * strings. The last test drives a text lexer and a stream lexer in step and expects the same
 * results from both.
 */
#include "runtime/Lexer.h"

#include <gtest/gtest.h>

#include <sstream>

#include "runtime/Error.h"

namespace {

// Every lexeme as "code:text", joined by blanks.
std::string ReadAll(TParser& lexer) {
    std::string all;
    std::string_view lexem;
    for (int code; (code = lexer.GetNext(lexem)) != lkEnd;) {
        if (!all.empty()) all += ' ';
        all += std::to_string(code) + ":" + std::string(lexem);
    }
    // Asking again after the end must give the end again.
    EXPECT_EQ(lexer.GetNext(lexem), lkEnd);
    return all;
}

std::string ReadAll(std::string_view text) {
    TParser lexer(text);
    return ReadAll(lexer);
}

TEST(Lexer, CutsTextIntoLexemes) {
    // A point belongs to a number only between digits, so "1." gives 1 and a point, and "1e5"
    // gives 1 and the name e5. A doubled quote ends one string and begins another. A string or
    // comment left open runs to the end of the text.
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {" a_1$ AND\r\nÉlan ", "-103:a_1$ 29:AND -103:Élan"},
        {"and Not anda", "29:AND 30:NOT -103:anda"},
        {"1.5 1. .5 1e5", "-105:1.5 -105:1 14:. 14:. -105:5 -105:1 -103:e5"},
        {"'a\"b' \"it's\"", "-106:a\"b -106:it's"},
        {"'it''s' 'open", "-106:it -106:s -106:open"},
        {"/*/ x /* y */ z // w\n/* open", "-108:/*/ -103:x -108:/* y */ -103:z -108:// w -108:/* open"},
        {"{a<=[b]}", "-102:{ -103:a 18:< 19:= 23:[ -103:b 25:] -102:}"},
    };
    for (const auto& [text, lexemes] : cases) EXPECT_EQ(ReadAll(text), lexemes) << text;
}

TEST(Lexer, OptionsKeepWhatIsUsuallySkipped) {
    TParser lexer("and //x\n'y'");
    lexer.SkipBlanks = false;
    lexer.KeepQuotes = true;
    lexer.UpperKeywords = false;
    EXPECT_EQ(ReadAll(lexer), "29:and -107:  -108://x -107:\n -106:'y'");

    TParser skipping("a /* x */ // y\n b");
    skipping.SkipComments = true;
    EXPECT_EQ(ReadAll(skipping), "-103:a -103:b");
}

TEST(Lexer, NamesTheCharacterItCannotPlace) {
    try {
        ReadAll("a \v");
        FAIL();
    } catch (const Exception& error) {
        EXPECT_STREQ(error.what(), "Parser: The unknown symbol $0B  '\v'");
    }
}

TEST(Lexer, FindsTheLongestSymbol) {
    static constexpr auto symbols = std::to_array<LexemEntry>({{"<", 1}, {"<=", 2}, {"<>", 3}});
    static constexpr LexerConfig config{.Symbols = symbols, .Keywords = {}, .Classes = MakeCharClasses("'")};
    // At each place the longest match wins: the first "<" is followed by another "<" and stands
    // alone, then "<=" is taken whole.
    TParser lexer("<<=<><", config);
    EXPECT_EQ(ReadAll(lexer), "1:< 2:<= 3:<> 1:<");
}

TEST(Lexer, BackReturnsToTheLastLexeme) {
    TParser lexer("a (b c) b");
    std::string_view lexem;
    // The closing bracket is at offset 6, so the lexer then stands at 7.
    EXPECT_EQ(lexer.ToLexem(syClose, false), syClose);
    EXPECT_EQ(lexer.CurrPos(), 7);
    lexer.GetNext(lexem);
    // PrevPos is where the last read began, before the blank at 7, and LexemPos is where its
    // lexeme begins, at 8.
    EXPECT_EQ(lexer.PrevPos(), 7);
    EXPECT_EQ(lexer.LexemPos(), 8);
    lexer.Back();
    lexer.GetNext(lexem);
    EXPECT_EQ(lexem, "b");
}

// The same lexemes, wherever the blocks of a stream end: inside a string, a number, a comment or a blank run.
TEST(Lexer, ReadsStreamsLikeTexts) {
    // Longer than three times 65536, so the string and the comment each go on over several such
    // lengths.
    const std::string long_(200000, 'x');
    const std::string tail = " \"" + long_ + "\\\" y\" 12.5 /* " + long_ + " */ and \xC3\xA9t\xC3\xA9 'end'";
    static constexpr LexerConfig config{
        .Symbols = {}, .Keywords = {}, .Classes = MakeCharClasses("\"'"), .Backslash = BackslashRule::Always};
    // Moves the short lexemes over offset 65536 one character at a time. With a fill of 65533, for
    // instance, "12." lies before it and "5" after it.
    for (std::size_t fill = 65536 - 12; fill <= 65536; ++fill) {
        const std::string text = std::string(fill, ' ') + "12.5 //c\r\n" + tail;
        TParser expected(text, config);
        // The marks around the text show that the lexer starts where the stream stands and takes
        // no more than the size it is given.
        std::istringstream stream("?" + text + "?");
        stream.get();
        TParser lexer(stream, static_cast<std::int64_t>(text.size()), config);
        std::string_view a, b;
        int code;
        do {
            code = expected.GetNext(a);
            ASSERT_EQ(lexer.GetNext(b), code) << fill;
            ASSERT_EQ(a, b) << fill;
            ASSERT_EQ(lexer.CurrPos(), expected.CurrPos()) << fill;
        } while (code != lkEnd);
        EXPECT_EQ(stream.peek(), '?');
    }
}

}  // namespace
