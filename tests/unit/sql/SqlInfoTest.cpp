/*
 * Checks how SQL names are quoted, folded and split, using two constant TSQLInfo objects that
 * differ in their TIdentCase. The table runs a name through NormalizeName in three modes and so
 * shows side by side what quotes and case do.
 */
#include "sql/SqlInfo.h"

#include <gtest/gtest.h>

namespace {

constexpr TSQLInfo lower(SqlLexer, TIdentCase::icLower);
constexpr TSQLInfo mixed(SqlLexer, TIdentCase::icMixed);

TEST(SqlInfo, QuotesNames) {
    EXPECT_EQ(lower.Quote("a\"b"), "\"a\"\"b\"");
    EXPECT_EQ(lower.UnQuote("\"a\"\"b\""), "a\"b");
    // In the last text the final quote belongs to a doubled pair, so the closing one is missing.
    for (const char* name : {"", "a", "\"", "\"a\"b\"", "\"a\"\""}) EXPECT_FALSE(lower.IsQuoted(name)) << name;
    EXPECT_EQ(lower.QuoteStr("it's"), "'it''s'");
}

TEST(SqlInfo, NormalizesNames) {
    // As written; with quotes added; as the catalog has it.
    const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
        {"MyTable", "mytable", "\"MyTable\"", "mytable"},
        {"\"MyTable\"", "\"MyTable\"", "\"MyTable\"", "MyTable"},
        {"S.\"a.b\".C", "s.\"a.b\".c", "\"S\".\"a.b\".\"C\"", "s.a.b.c"},
        {"\"a\"\".b\".c", "\"a\"\".b\".c", "\"a\"\".b\".\"c\"", "a\".b.c"},
        {"\xC3\x89LAN", "\"\xC3\x89lan\"", "\"\xC3\x89LAN\"", "\xC3\x89lan"},
        {"1a", "\"1a\"", "\"1a\"", "1a"},
        {"", "", "", ""},
    };
    for (const auto& [name, normal, quoted, raw] : cases) {
        EXPECT_EQ(lower.NormalizeName(name), normal);
        EXPECT_EQ(lower.NormalizeName(name, true), quoted);
        EXPECT_EQ(lower.NormalizeName(name, false, true), raw);
    }
    // Quotes that were there but are not needed go away even when quoting is asked for: "my" loses
    // them, "My" keeps them.
    EXPECT_EQ(lower.NormalizeName("\"my\".\"My\"", true, true), "my.\"My\"");
    EXPECT_EQ(mixed.NormalizeName("MyTable"), "MyTable");
}

TEST(SqlInfo, SplitsQualifiedNames) {
    // Parts are counted from the right, so a fourth one in front shifts nothing.
    const TObjectNameParts parts = lower.SplitObjectName("a.b.\"c.c\".d");
    EXPECT_EQ(parts.Name, "d");
    EXPECT_EQ(parts.Schema, "\"c.c\"");
    EXPECT_EQ(parts.Catalog, "b");
    EXPECT_EQ(lower.SplitObjectName("t").Schema, "");
}

}  // namespace
