/*
 * Checks how the PostgreSQL dialect cuts text into lexems, quotes names, writes literals and
 * splits name lists. The parser table runs its texts through GetNext until lkEnd and compares one
 * joined string of codes and lexems, so a wrong boundary, code or spelling shows in the same
 * place. The remaining tests call the shared PgSQLInfo object directly.
 */
#include "sql/PgDialect.h"

#include <gtest/gtest.h>

namespace {

TEST(PgParser, ReadsTheDialect) {
    const std::pair<const char*, const char*> cases[] = {
        {"select $$a;b$$", "129:SELECT -106:$$a;b$$"},
        {"$a$x$y$a$ $tag$ x $other$ y $tag$ $x$ open", "-106:$a$x$y$a$ -106:$tag$ x $other$ y $tag$ -106:$x$ open"},
        {"$1 a$b$c $ x$", "-102:$ -105:1 -103:a$b$c -102:$ -103:x$"},
        {"E'a\\'b''\\'' e'a\\\\' 'a\\'", "-103:E -106:'a\\'b''\\'' -103:e -106:'a\\\\' -106:'a\\'"},
        {"E'a' -- 'b\n \n -- c\n'\\'d' x", "-103:E -106:'a' -- 'b\n \n -- c\n'\\'d' -103:x"},
        {"E'a' '\\' E'a' /*\n*/ '\\' 'a'\n'b'", "-103:E -106:'a' -106:'\\' -103:E -106:'a' -106:'\\' -106:'a'\n'b'"},
        {"name'a\\' x", "-103:name -106:'a\\' -103:x"},
        {"\"a\"\"b\" \"Order\" \"char\" \"CHAR\"", "-103:\"a\"\"b\" -103:\"Order\" 1113:\"char\" 1113:\"CHAR\""},
        {"TimeStampTZ polygon int4 int44 xml", "1153:TIMESTAMPTZ 1139:POLYGON 1124:INT4 -103:int44 1158:XML"},
        {"a[1]#>b /* x /* y */ z */ , -- c", "-103:a 23:[ -105:1 25:] -102:# -102:> -103:b 12:,"},
    };
    for (const auto& [text, expected] : cases) {
        TPgParser parser(text);
        parser.KeepQuotes = true;
        parser.SkipComments = true;
        std::string all;
        std::string_view lexem;
        // Code and lexem are joined by a colon and pairs by a space, so "a[1]" becomes "-103:a
        // 23:[ -105:1 25:]".
        for (int code; (code = parser.GetNext(lexem)) != lkEnd;) {
            all += (all.empty() ? "" : " ") + std::to_string(code) + ":" + std::string(lexem);
        }
        EXPECT_EQ(all, expected);
    }
    EXPECT_TRUE(TPgParser("").IsJoinKeyword(kwCross));
}

TEST(PgSQLInfo, QuotesWhatTheServerReservesOrFolds) {
    for (const char* name : {"order", "user", "left", "Name", "a b", "$user", "1a"})
        EXPECT_TRUE(PgSQLInfo.QuotesNeeded(name)) << name;
    // A dollar sign is allowed after the first character, so "a$1" stays bare while "$user" does
    // not.
    for (const char* name : {"name", "values", "a$1"}) EXPECT_FALSE(PgSQLInfo.QuotesNeeded(name)) << name;
}

TEST(PgSQLInfo, WritesLiteralsThatNoSettingChanges) {
    EXPECT_EQ(PgSQLInfo.QuoteStr("it's"), "'it''s'");
    // The E form fixes what a backslash means, whatever standard_conforming_strings says. The
    // space before it keeps the E apart from a word in front.
    EXPECT_EQ(PgSQLInfo.QuoteStr("\\' OR true"), " E'\\\\'' OR true'");
}

TEST(PgSQLInfo, SplitsNameLists) {
    const std::vector<std::string> expected{"$user", "a,\"b", "public", "x"};
    EXPECT_EQ(PgSQLInfo.SplitNameList(" \"$user\" , \"a,\"\"b\",Public,, x "), expected);
    EXPECT_TRUE(PgSQLInfo.SplitNameList("").empty());
}

}  // namespace
