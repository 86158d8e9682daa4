/*
 * Checks how texts, bytes and variants compare, with the key first and the value that is searched
 * second. The results are compared with -1, 0 and 1 exactly, so the sign alone is not enough.
 */
#include "records/memory/Compare.h"

#include <gtest/gtest.h>

using enum TCompareOption;

namespace {

TEST(Compare, FindsKeysInTexts) {
    // With coPartialKey the value has to start with the key, with coPartialCompare it has to
    // contain it. An empty key matches neither way here.
    const struct {
        const char* Key;
        const char* Value;
        TCompareOptions Options;
        int Expected;
    } cases[] = {
        {"ab", "abc", {coOrdinalCompare}, -1}, {"B", "a", {coOrdinalCompare}, -1},
        {"É", "é", {coCaseInsensitive}, 0},    {"ab", "abc", {coPartialKey}, 0},
        {"ab", "a", {coPartialKey}, 1},        {"", "a", {coPartialKey}, -1},
        {"é€", "é€x", {coPartialKey}, 0},      {"BC", "abcd", {coPartialCompare, coCaseInsensitive}, 0},
        {"bc", "aBcd", {coPartialCompare}, 1}, {"", "a", {coPartialCompare}, 1},
    };
    for (const auto& [key, value, options, expected] : cases) {
        EXPECT_EQ(CompareStrings(key, value, options), expected) << key << ", " << value;
    }
}

TEST(Compare, FindsKeysInBytes) {
    // Bytes compare as unsigned numbers; as signed ones 0x80 would be the smaller.
    EXPECT_EQ(CompareBinary("\x80", "\x7f", {}), 1);
    EXPECT_EQ(CompareBinary("ab", "abc", {}), -1);
    EXPECT_EQ(CompareBinary("bc", "abc", {coPartialCompare}), 0);
    EXPECT_EQ(CompareBinary("", "", {coPartialCompare}), 0);
    EXPECT_EQ(CompareBinary("abcd", "abc", {coPartialKey}), 1);
}

TEST(Compare, KeepsNullAndEmptyTextApart) {
    const Variant null{Variant::NullValue()}, empty{""};
    EXPECT_TRUE(VarEqual("é", std::u16string(u"é")));
    EXPECT_TRUE(VarEqual(null, null));
    EXPECT_FALSE(VarEqual(null, empty));
    EXPECT_FALSE(VarEqual(empty, std::int32_t{0}));
    EXPECT_TRUE(VarEqual(std::int32_t{5}, std::int64_t{5}));
}

}  // namespace
