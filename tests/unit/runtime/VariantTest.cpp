/*
 * Checks how a Variant takes its kind from the value it is made of, converts that value and
 * compares it. Conversions end in one of three ways: with the value, with ERangeError or
 * EConvertError where the content does not fit, or with EVariantError where the kind itself has no
 * such meaning. Currency counts ten-thousandths and DateTime counts days, which explains the raw
 * numbers in the cases.
 */
#include "runtime/Variant.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "runtime/Error.h"

namespace {

// Text that does not parse fails the running test, though the test goes on with the value as it
// stands.
TBcd Bcd(std::string_view text) {
    TBcd value;
    EXPECT_TRUE(TryTextToBcd(text, value));
    return value;
}

const Variant Null = Variant::NullValue{};

}  // namespace

TEST(VariantTest, KindsNeverChangeSilently) {
    struct Derived : TSharedObject {};
    const Ref<Derived> object = New<Derived>();
    const struct {
        Variant Value;
        VarType Type;
    } cases[] = {{{}, VarType::Empty},
                 {Null, VarType::Null},
                 {true, VarType::Bool},
                 {std::int8_t{1}, VarType::Int8},
                 {std::int16_t{1}, VarType::Int16},
                 {1, VarType::Int32},
                 {std::int64_t{1}, VarType::Int64},
                 {std::uint8_t{1}, VarType::UInt8},
                 {std::uint16_t{1}, VarType::UInt16},
                 {1u, VarType::UInt32},
                 {std::uint64_t{1}, VarType::UInt64},
                 {1.0f, VarType::Single},
                 {1.0, VarType::Double},
                 {Currency{1}, VarType::Currency},
                 {DateTime{1}, VarType::DateTime},
                 {"a", VarType::Text},
                 {std::string_view("a"), VarType::Text},
                 {std::u16string(u"a"), VarType::WideText},
                 {Bytes(1), VarType::Bytes},
                 {TBcd(), VarType::Bcd},
                 {TSQLTimeStamp{}, VarType::SQLTimeStamp},
                 {TSQLTimeStampOffset{}, VarType::SQLTimeStampOffset},
                 {std::make_shared<std::vector<Variant>>(), VarType::Array},
                 {object, VarType::Object}};
    for (const auto& c : cases) EXPECT_EQ(c.Value.Type(), c.Type);
    // One owner is object itself, the other the Variant in the table, which shares the object
    // instead of copying it.
    EXPECT_EQ(object->RefCount(), 2);
}

TEST(VariantTest, IntegersAreCheckedNotCut) {
    // Hex text is read as a 64-bit pattern, so sixteen F digits are -1 and not out of range.
    EXPECT_EQ(Variant("$FFFFFFFFFFFFFFFF").ToInt64(), -1);
    EXPECT_EQ(Variant("18446744073709551615").ToUInt64(), std::numeric_limits<std::uint64_t>::max());
    EXPECT_EQ(Variant(Bcd("18446744073709551615")).ToUInt64(), std::numeric_limits<std::uint64_t>::max());
    EXPECT_EQ(Variant(0x1p63).ToUInt64(), std::uint64_t{1} << 63);
    // Halves go to the even neighbour: 2.5 gives 2, and 35000 ten-thousandths, which are 3.5, give
    // 4.
    EXPECT_EQ(Variant(2.5).ToInt64(), 2);
    EXPECT_EQ(Variant(Currency{35000}).ToInt32(), 4);
    EXPECT_EQ(Variant(DateTime{1.75}).ToInt64(), 2);
    EXPECT_EQ(Variant(true).ToInt64(), 1);
    EXPECT_EQ(Variant().ToUInt64(), 0u);
    EXPECT_EQ(Variant(std::numeric_limits<std::int64_t>::min()).ToInt64(), std::numeric_limits<std::int64_t>::min());

    EXPECT_THROW(Variant(std::uint64_t{1} << 63).ToInt64(), ERangeError);
    EXPECT_THROW(Variant(std::int64_t{1} << 31).ToInt32(), ERangeError);
    EXPECT_THROW(Variant(-1).ToUInt64(), ERangeError);
    EXPECT_THROW(Variant("-1").ToUInt64(), ERangeError);
    EXPECT_THROW(Variant(0x1p64).ToUInt64(), ERangeError);
    EXPECT_THROW(Variant(std::nan("")).ToUInt64(), ERangeError);
    // 2^63 fits the unsigned type, as shown above, but is one more than the largest std::int64_t.
    EXPECT_THROW(Variant(0x1p63).ToInt64(), ERangeError);
    EXPECT_THROW(Variant("abc").ToInt64(), EConvertError);
}

TEST(VariantTest, FloatsRoundOnce) {
    EXPECT_EQ(Variant("0.1").ToDouble(), 0.1);
    // The integer part is 2^53 + 1, halfway between the doubles ending in 992 and 994, and the
    // small fraction tips it upwards. Rounding in two steps would lose the fraction first and then
    // settle the tie at 992.
    EXPECT_EQ(Variant(std::u16string(u"9007199254740993.00001")).ToDouble(), 9007199254740994.0);
    EXPECT_EQ(Variant(Bcd("0.3")).ToDouble(), 0.3);
    EXPECT_EQ(Variant(Currency{3000}).ToDouble(), 0.3);
    EXPECT_EQ(Variant(std::numeric_limits<std::int64_t>::max()).ToExtended(), 9223372036854775807.0L);
    EXPECT_THROW(Variant("1,5").ToDouble(), EConvertError);
}

TEST(VariantTest, Booleans) {
    EXPECT_TRUE(Variant("TRUE").ToBool());
    // Must not be cut to an integer first, which would make it 0 and therefore false.
    EXPECT_TRUE(Variant("0.1").ToBool());
    EXPECT_TRUE(Variant(Bcd("0.0001")).ToBool());
    EXPECT_FALSE(Variant(Currency{}).ToBool());
    EXPECT_FALSE(Variant().ToBool());
    EXPECT_THROW(Variant("yes").ToBool(), EConvertError);
    EXPECT_THROW(Variant(DateTime{}).ToBool(), EVariantError);
}

TEST(VariantTest, DatesAndTexts) {
    const TSQLTimeStamp stamp{1899, 12, 29, 6, 0, 0, 0};
    // Day 0 is 1899-12-30. The day before it is -1, and the time of day is added away from zero,
    // so 06:00 gives -1.25 and not -0.75.
    EXPECT_EQ(Variant(stamp).ToDateTime().Days, -1.25);
    // The offset of five hours changes nothing: the local clock time is kept.
    EXPECT_EQ(Variant(TSQLTimeStampOffset{stamp, 5, 0}).ToDateTime().Days, -1.25);
    EXPECT_EQ(Variant(TSQLTimeStamp{}).ToDateTime().Days, 0);
    EXPECT_EQ(Variant("1899-12-29 06:00").ToDateTime().Days, -1.25);
    EXPECT_EQ(Variant(1.5f).ToDateTime().Days, 1.5);
    EXPECT_THROW(Variant("tomorrow").ToDateTime(), EConvertError);
    EXPECT_THROW(Variant(true).ToDateTime(), EVariantError);

    EXPECT_EQ(Variant(DateTime{-1.25}).ToText(), "1899-12-29 06:00:00");
    const TSQLTimeStamp day{2024, 2, 29}, moment{2024, 2, 29, 10, 11, 12, 500}, clock{0, 0, 0, 7, 8, 9};
    // A part that is all zero is left out: the time of day, the date of clock, the minutes of the
    // offset +02. A stamp with an offset shows its time even at midnight. The last field of moment
    // counts microseconds, so 500 becomes .000500.
    for (const auto& [value, text] : {std::pair<Variant, const char*>{day, "2024-02-29"},
                                      {moment, "2024-02-29 10:11:12.000500"},
                                      {clock, "07:08:09"},
                                      {TSQLTimeStampOffset{moment, -3, 30}, "2024-02-29 10:11:12.000500-03:30"},
                                      {TSQLTimeStampOffset{day, 2, 0}, "2024-02-29 00:00:00+02"},
                                      {DateTime{45000.5 + 0.000'250 / 86400}, "2023-03-15 12:00:00.000250"},
                                      {EncodeDateTime({9000, 1, 1, 10, 20, 30}), "9000-01-01 10:20:30"},
                                      {DateTime{-HUGE_VAL}, "-infinity"},
                                      {0.1 + 0.2, "0.30000000000000004"}}) {
        EXPECT_EQ(value.ToText(), text);
    }
    EXPECT_EQ(Variant(std::int8_t{65}).ToText(), "65");
    EXPECT_EQ(Variant(false).ToText(), "False");
    // Written with the digits a float needs; widened to double first, it would read
    // 0.10000000149011612.
    EXPECT_EQ(Variant(0.1f).ToText(), "0.1");
    EXPECT_EQ(Variant(Currency{-5000}).ToText(), "-0.5");
    EXPECT_EQ(Variant(std::u16string(u"\u00e9\U0001F600")).ToText(), "\xC3\xA9\xF0\x9F\x98\x80");
    // Null turns into empty text, although the conversions of Null to numbers, bool and date in
    // the next test throw.
    EXPECT_EQ(Null.ToText(), "");
}

TEST(VariantTest, RefusesWhatMakesNoSense) {
    // The empty Ref is refused too, rather than read as zero.
    const Variant values[] = {Bytes(4), std::make_shared<std::vector<Variant>>(), Ref<TSharedObject>()};
    for (const Variant& value : values) {
        EXPECT_THROW(value.ToInt64(), EVariantError);
        EXPECT_THROW(value.ToUInt64(), EVariantError);
        EXPECT_THROW(value.ToDouble(), EVariantError);
        EXPECT_THROW(value.ToBool(), EVariantError);
        EXPECT_THROW(value.ToDateTime(), EVariantError);
        EXPECT_THROW(value.ToText(), EVariantError);
    }
    // Null differs from an empty Variant here, which gives 0 or false in the tests above.
    EXPECT_THROW(Null.ToInt64(), EVariantError);
    EXPECT_THROW(Null.ToUInt64(), EVariantError);
    EXPECT_THROW(Null.ToDouble(), EVariantError);
    EXPECT_THROW(Null.ToBool(), EVariantError);
    EXPECT_THROW(Null.ToDateTime(), EVariantError);
}

TEST(VariantTest, Comparison) {
    const auto array = [](std::vector<Variant> values) { return std::make_shared<std::vector<Variant>>(std::move(values)); };
    const auto bytes = [](std::string_view text) { return Bytes(AsBytes(text).begin(), AsBytes(text).end()); };
    const auto less = std::partial_ordering::less, equal = std::partial_ordering::equivalent,
               unordered = std::partial_ordering::unordered;
    // Integers are compared with doubles by exact value: as a double, 9007199254740993 would
    // become 9007199254740992 and seem equal to it. Stamps with offsets are compared at UTC:
    // 00:30+01 is 23:30 on 31 December, 23:45-01 is 00:45 on 1 January, so the first is less
    // although its local date is later. Arrays are ordered by the first pair of elements that
    // differs. Text against a number, or Null against 0 or an empty Variant, has no order.
    const struct {
        Variant A, B;
        std::partial_ordering Order;
    } cases[] = {{std::int8_t{3}, 3.0, equal},
                 {std::int64_t{9007199254740992}, std::int64_t{9007199254740993}, less},
                 {9007199254740992.0, std::int64_t{9007199254740993}, less},
                 {Currency{1000}, 0.1, equal},
                 {Currency{9223372036854775806}, Currency{9223372036854775807}, less},
                 {std::uint64_t{1}, std::uint64_t{1} << 63, less},
                 {std::uint64_t{1}, 1, unordered},
                 {std::nan(""), 1, unordered},
                 {"a", std::u16string(u"a"), equal},
                 {"a", "\xC3\xA9", less},
                 {"1", 1, unordered},
                 {bytes("\x01\x7F"), bytes("\x01\x80"), less},
                 {Bcd("1.20"), Bcd("1.2"), equal},
                 {TSQLTimeStampOffset{{2024, 1, 1, 10}, 2, 0}, TSQLTimeStampOffset{{2024, 1, 1, 8}, 0, 0}, equal},
                 {TSQLTimeStampOffset{{2024, 1, 1, 0, 30}, 1, 0}, TSQLTimeStampOffset{{2023, 12, 31, 23, 45}, -1, 0}, less},
                 {array({1, "a"}), array({1, "b"}), less},
                 {array({1, "a"}), array({1.0, "a"}), equal},
                 {Null, Null, equal},
                 {Null, Variant(), unordered},
                 {Null, 0, unordered},
                 {Variant(), Variant(), equal}};
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const auto& [a, b, order] = cases[i];
        EXPECT_TRUE(Compare(a, b) == order) << i;
        // 0 <=> order swaps less and greater and leaves equivalent and unordered as they are.
        EXPECT_TRUE(Compare(b, a) == (0 <=> order)) << i;
        EXPECT_EQ(a == b, order == equal) << i;
    }
}
