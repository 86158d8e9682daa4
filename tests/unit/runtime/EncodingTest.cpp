/*
 * Converts texts to the bytes of numbered code pages and back, and checks what happens to
 * characters and bytes that have no counterpart. GetEncoding looks an encoding up by its number;
 * Encode then gives bytes, and Decode gives UTF-8 again. By default Encode throws for a character
 * it cannot map and Decode puts a question mark, and an Unmappable argument reverses either
 * choice.
 */
#include "runtime/Encoding.h"

#include <gtest/gtest.h>

#include "ForkProbe.h"
#include "runtime/Bytes.h"
#include "runtime/Error.h"

// The bytes are those that the server's convert_to() gives.
TEST(Encoding, KnownTexts) {
    // In the 932 row the first character ends in 5c, the byte of a backslash, and the real
    // backslash must still come out as a second 5c. 1200 stores the low byte first (A is 4100),
    // 1201 the high byte (0041). 20127 passes what is not ASCII through as UTF-8.
    const struct {
        int CodePage;
        std::string_view Text, Hex;
    } cases[] = {
        {1252, "\u00E9\u20AC", "e980"},
        {1251, "\u0436a", "e661"},
        {932, "\u8868\\", "955c5c"},
        {936, "\u4E2D", "d6d0"},
        {949, "\uD55C", "c7d1"},
        {950, "\u4E2D", "a4a4"},
        {20866, "\u0436", "d6"},
        {28591, "\u00E9", "e9"},
        {28605, "\u20AC", "a4"},
        {51932, "\u2460", "ada1"},
        {20932, "\u3042", "a4a2"},
        {54936, "\U0001F600", "9439fc36"},
        {1200, "A\U0001F600", "41003dd800de"},
        {1201, "A\u20AC", "004120ac"},
        {65001, "\u00E9", "c3a9"},
        {20127, "\u00E9", "c3a9"},
        {51936, "\u4E2D", "d6d0"},
        {866, "\u0436", "a6"},
    };
    for (const auto& [codePage, text, hex] : cases) {
        const Encoding& encoding = Encoding::GetEncoding(codePage);
        const std::string encoded = encoding.Encode(text);
        EXPECT_EQ(BytesToHex(AsBytes(encoded)), hex) << codePage;
        EXPECT_EQ(encoding.Decode(AsBytes(encoded)), text) << codePage;
    }
}

TEST(Encoding, LongTextsKeepEveryCharacter) {
    std::string text;
    // The 5000 characters take 11668 bytes in UTF-8 and 8334 in 932. Mixing lengths of one and
    // more bytes lets a buffer end fall inside a character.
    for (int i = 0; i < 5000; ++i) text += i % 3 == 0 ? "\u3042" : i % 3 == 1 ? "\u8868" : "x";
    for (int codePage : {932, 20932, 51932, 936, 1201}) {
        const Encoding& encoding = Encoding::GetEncoding(codePage);
        EXPECT_EQ(encoding.Decode(AsBytes(encoding.Encode(text))), text) << codePage;
    }
    // This one combines with a mark that may follow, so the converter holds it back.
    const Encoding& japanese = Encoding::GetEncoding(20932);
    // Nothing follows the held character here, so it must be flushed at the end of the input, or
    // only "x" would come back.
    EXPECT_EQ(japanese.Decode(AsBytes(japanese.Encode("x\u304B"))), "x\u304B");
}

TEST(Encoding, WhatDoesNotConvert) {
    const Encoding& western = Encoding::GetEncoding(1252);
    EXPECT_THROW(western.Encode("a\u0436b"), EConvertError);
    // One question mark stands for one character, not for one byte: the last one has four bytes in
    // UTF-8.
    EXPECT_EQ(western.Encode("a\u0436b\U0001F600", Encoding::Unmappable::QuestionMark), "a?b?");
    EXPECT_EQ(western.Decode(AsBytes("a\x81\xE9")), "a?\u00E9");
    // 95 begins a two-byte character, and the text ends before its second byte.
    EXPECT_EQ(Encoding::GetEncoding(932).Decode(AsBytes("a\x95")), "a?");
    // 41 42 is one unit with the low byte first, 4241. The odd third byte is dropped without a
    // question mark.
    EXPECT_EQ(Encoding::GetEncoding(1200).Decode(AsBytes("ABC")), "\u4241");
}

// A character must neither become a backslash, which may end a literal, nor one that looks like it, nor vanish.
TEST(Encoding, NoCharacterBecomesAnother) {
    for (const int codePage : {932, 51932}) {
        const Encoding& japanese = Encoding::GetEncoding(codePage);
        for (const char* text : {"\u00A5", "\u3042\u00A5100", "\u203E", "\u301C", "\u2014", "a\U000E0041"})
            EXPECT_THROW(japanese.Encode(text), EConvertError);
        // Both pages have the Cyrillic letter, so it must stay while its neighbours are replaced.
        EXPECT_EQ(japanese.Encode("\u00A51\u203E\u0436\u00A5", Encoding::Unmappable::QuestionMark),
                  japanese.Encode("?1?\u0436?"));
    }
    // This page has a byte of its own for the yen sign, so nothing is refused.
    EXPECT_EQ(Encoding::GetEncoding(28591).Encode("\u00A5"), "\xA5");

    const Encoding& unknown = Encoding::GetUnknown();
    EXPECT_EQ(unknown.Encode("a\\~"), "a\\~");
    EXPECT_THROW(unknown.Encode("\u00E9"), EConvertError);
    EXPECT_THROW(unknown.Decode(AsBytes("\xE9"), Encoding::Unmappable::Raise), EConvertError);
}

TEST(Encoding, ByNumber) {
    // The addresses are compared: a second lookup must give the same object.
    EXPECT_EQ(&Encoding::GetEncoding(1252), &Encoding::GetEncoding(1252));
    EXPECT_TRUE(Encoding::GetEncoding(65001).IsUtf8());
    EXPECT_FALSE(Encoding::GetEncoding(1252).IsUtf8());
    for (int codePage : {0, -1, 4711, 28602}) EXPECT_THROW(Encoding::GetEncoding(codePage), NotSupportedException) << codePage;
}

TEST(Encoding, WorksInAForkedChild) {
    ExpectToWorkInForkedChildren([] { Encoding::GetEncoding(51932).Encode("\u3042"); });
}
