/*
 * Checks text helpers mostly with tables of input and expected result, each run through one loop.
 * The cases look for the edges of text handling: NUL inside a view, bytes above 0x7F, broken or
 * cut UTF-8, surrogate pairs and empty pieces. Conversions and comparisons that have a counterpart
 * are checked in both directions.
 */
#include "runtime/Text.h"

#include <gtest/gtest.h>

using namespace std::literals;

TEST(Text, Trim) {
    EXPECT_EQ(Trim(" \t\0 a b \r\n"sv), "a b");
    EXPECT_EQ(Trim("\xC3\xA9 "), "\xC3\xA9");
    EXPECT_EQ(Trim(" \n "), "");
}

TEST(Text, CompareNoCaseFoldsOnlyAsciiLetters) {
    const struct {
        std::string_view A, B;
        int Order;
    } cases[] = {
        {"abc", "ABC", 0},
        {"ab", "abc", -1},
        {"", "a", -1},
        {"a_b", "aBb", 1},  // letters compare as capitals, which stand before "_"
        {"Application Name", "aPPLICATION nAME", 0},
        {"application_name", "application_namf", -1},
        {"application_nbme", "application_nazz", 1},  // the first difference decides, not the last
        {"[{@`12345678", "{[@`12345678", -1},         // neighbours of the letters are no letters
        {"\xC3\xA9tudiants", "\xC3\x89tudiants", 1},  // accented letters differ
        {"zzzzzzz\xE9", "ZZZZZZZ\x7F", 1},            // bytes are unsigned
    };
    for (const auto& [a, b, order] : cases) {
        EXPECT_EQ(CompareNoCase(a, b), order) << a << " / " << b;
        EXPECT_EQ(CompareNoCase(b, a), -order) << b << " / " << a;
        EXPECT_EQ(EqualsNoCase(a, b), order == 0) << a << " / " << b;
    }
    for (int c = 0; c < 256; ++c) {
        // Nine bytes are one more than a 64-bit word holds, so a comparison that goes by words has
        // to deal with a rest as well.
        const std::string word(9, static_cast<char>(c));
        EXPECT_EQ(CompareNoCase(word, LowerAscii(word)), 0) << c;
        // Flipping the bit of value 32 turns A (65) into a (97), but also [ (91) into { (123). The
        // two words may be equal only where the byte is a letter, which is where upper and lower
        // case differ.
        EXPECT_EQ(EqualsNoCase(word, std::string(9, static_cast<char>(c ^ 32))), UpperAscii(word) != LowerAscii(word)) << c;
    }
}

TEST(Text, CaseOfOtherLanguages) {
    // The sharp s and the byte that is not UTF-8 come through unchanged.
    EXPECT_EQ(UpperText("stra\u00DFe \u00E9\u0436\u03C9 \xFF"), "STRA\u00DFE \u00C9\u0416\u03A9 \xFF");
    EXPECT_EQ(LowerText("\u00C9\u0416\u03A9 A"), "\u00E9\u0436\u03C9 a");
    EXPECT_EQ(CompareText("\u00C9t\u00E9", "\u00E9T\u00C9", true), 0);
    EXPECT_NE(CompareText("\u00C9", "\u00E9"), 0);
    EXPECT_NE(CompareText("a\0b"sv, "a\0c"sv), 0);
}

TEST(Text, Utf8AndUtf16) {
    const struct {
        std::string Utf8;
        std::u16string Utf16;
    } both[] = {
        {"", u""},
        {"plain text, long enough for whole words", u"plain text, long enough for whole words"},
        {"\xEF\xBB\xBF\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80!", u"\uFEFF\u00E9\u20AC\U0001F600!"},
        {"\xF4\x8F\xBF\xBF\xEF\xBF\xBD"s + '\0', u"\U0010FFFF\uFFFD"s + u'\0'},
    };
    for (const auto& [utf8, utf16] : both) {
        EXPECT_EQ(DecodeUtf8(utf8), utf16);
        EXPECT_EQ(EncodeUtf8(utf16), utf8);
    }

    // Overlong forms, surrogates, U+FFFE and values above U+10FFFF give one question mark for the
    // whole sequence, while FF FF gives one for each byte. A valid byte after a broken start is
    // kept, like the bracket in the first case.
    const std::pair<std::string_view, std::u16string_view> broken[] = {
        {"\xC3\x28", u"?("},        {"a\x80z", u"a?z"},     {"\xC0\x80", u"?"},         {"\xE0\x80\x80", u"?"},
        {"\xED\xA0\x80", u"?"},     {"\xEF\xBF\xBE", u"?"}, {"\xF0\x80\x80\x80", u"?"}, {"\xF4\x90\x80\x80", u"?"},
        {"\xF8\x88\x80\x80", u"?"}, {"\xE2\x82", u"?"},     {"\xFF\xFF", u"??"},
    };
    for (const auto& [utf8, utf16] : broken) EXPECT_EQ(DecodeUtf8(utf8), utf16) << testing::PrintToString(utf8);

    const char16_t loneSurrogates[] = {0xD800, u'A', 0xDC00, 0xD83D};
    EXPECT_EQ(EncodeUtf8({loneSurrogates, 4}), "A");
}

TEST(Text, CutsBetweenCharacters) {
    const std::string_view text = "a\u20AC\U0001F600";  // 1, 3 and 4 bytes
    // Indexed by the size of the cut: at 3 bytes the text ends after two of the three bytes of the
    // euro sign, so 2 bytes must go and CutText leaves 1.
    const std::size_t tails[] = {0, 0, 1, 2, 0, 1, 2, 3, 0};
    for (std::size_t size = 0; size <= text.size(); ++size) {
        EXPECT_EQ(IncompleteUtf8Tail(text.substr(0, size)), tails[size]) << size;
        EXPECT_EQ(CutText(text, size), text.substr(0, size - tails[size])) << size;
    }
    // The emoji takes units 1 and 2, so a cut at 2 would split its pair and moves back to 1.
    EXPECT_EQ(CutText(u"a\U0001F600b"sv, 2), u"a");
    EXPECT_EQ(CutText(u"a\U0001F600b"sv, 3), u"a\U0001F600");
}

TEST(Text, Tokens) {
    std::string_view text = "key=va=lue";
    EXPECT_EQ(FetchToken(text, "="), "key");
    EXPECT_EQ(text, "va=lue");
    // The separator is matched as a whole, so a single = does not count and the rest is taken; in
    // SplitText below, each character separates by itself.
    EXPECT_EQ(FetchToken(text, "=="), "va=lue");
    EXPECT_EQ(text, "");

    using Pieces = std::vector<std::string_view>;
    EXPECT_EQ(SplitText("a,,b;c", ",;"), (Pieces{"a", "", "b", "c"}));
    EXPECT_EQ(SplitText(",", ","), (Pieces{"", ""}));
    EXPECT_EQ(SplitText("", ","), Pieces{});

    const NameValues headers{{"Host", "a"}, {"Cookie", "b"}, {"cookie", "c"}};
    ASSERT_TRUE(FindValue(headers, "COOKIE"));
    EXPECT_EQ(*FindValue(headers, "COOKIE"), "b");
    EXPECT_FALSE(FindValue(headers, "Hos"));
}
