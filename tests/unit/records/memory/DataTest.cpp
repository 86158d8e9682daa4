/*
 * Writes variants to record cells of many field types, reads them back and compares cells of equal
 * and different types. The tests add their fields first and make records afterwards, because a
 * record's cells are reached by the position of the field. Store turns each outcome, be it a
 * value, null or an exception, into a text, and CompareAs puts two values side by side in one
 * record. Two comparisons are involved: the one for filters takes nearly equal times as equal, the
 * one for sorting does not.
 */
#include "records/memory/Data.h"

#include <gtest/gtest.h>

#include <cmath>

#include "runtime/Error.h"

using enum TCompareOption;
using namespace std::string_literals;

namespace {

// Records with one field of each type that a test asks for.
class Fields final : public TData {
public:
    // The storage owns the descriptor. CompareAs keeps the first reference while it adds a second
    // field, so adding must not move the descriptors that are already there.
    const TFieldDesc& Add(TDataType type, int length = 0, int scale = 0) {
        auto& field = storage_->Fields.Add(std::make_unique<TFieldDesc>());
        field.DataType = type;
        field.Length = length;
        field.Scale = scale;
        return field;
    }
    RecBuf Record() const { return RecBuf(storage_); }

private:
    void InternalOpen() override {}
};

// Bytes come back as hex digits, null as the word null, and a failure as its message, so that one
// table can expect them all.
std::string Store(const Variant& value, TDataType type, int length = 0, int scale = 0) {
    Fields data;
    const auto& field = data.Add(type, length, scale);
    RecBuf record = data.Record();
    try {
        data.PutFieldAsVariant(field, record, value);
        const Variant stored = data.GetFieldAsVariant(field, record);
        if (const auto* bytes = stored.Get<Bytes>()) return BytesToHex(*bytes);
        return stored.IsNull() ? "null" : stored.ToText();
    } catch (const std::exception& error) {
        return error.what();
    }
}

TEST(DataTest, StoresValues) {
    const Variant bytes = Bytes{std::byte{1}, std::byte{2}};
    // The length of a dtString counts characters, that of a dtWideString UTF-16 units. The emoji
    // takes two of these, so a length of 4 keeps it, while 3 drops it whole and not by half.
    // Rounding goes by the decimal digits: 1.005 gives 1.01 at scale 2, although the nearest
    // double lies slightly below 1.005. A scale of 0 leaves 0.1 as it is. dtDate drops the time
    // also before day 0, and dtTime moves the value to day 0.
    const struct {
        Variant Value;
        TDataType Type;
        int Length, Scale;
        const char* Expected;
    } cases[] = {
        {"é€😀x", dtString, 3, 0, "é€😀"},
        {"é€😀x", dtWideString, 4, 0, "é€😀"},
        {"é€😀x", dtWideString, 3, 0, "é€"},
        {std::u16string(u"é"), dtMemo, 0, 0, "é"},
        {"70000", dtInt16, 0, 0, "Value is out of range"},
        {"5000000000", dtInt64, 0, 0, "5000000000"},
        {std::uint64_t{1} << 63, dtUInt64, 0, 0, "9223372036854775808"},
        {std::int32_t{-1}, dtUInt64, 0, 0, "Value is out of range"},
        {2.5, dtInt32, 0, 0, "2"},
        {DateTime{1}, dtInt16, 0, 0, "Cannot convert type"},
        {"true", dtBoolean, 0, 0, "True"},
        {2.345, dtFloat, 0, 2, "2.35"},
        {1.005, dtFloat, 0, 2, "1.01"},
        {-1.005e-7, dtFloat, 0, 9, "-1.01E-7"},
        {-2.5, dtCurrency, 0, 0, "-2.5"},
        {0.1f, dtSingle, 0, 0, "0.1"},
        {1e300, dtSingle, 0, 0, "Value is out of range"},
        {0.1, dtExtended, 0, 0, "0.1"},
        {"12345678901234.5678", dtBCD, 0, 0, "12345678901234.5678"},
        {"12345678901234567890.123", dtFMTBCD, 0, 0, "12345678901234567890.123"},
        {"2021-03-04 05:06:07", dtDateTime, 0, 0, "2021-03-04 05:06:07"},
        {"2021-03-04 05:06:07", dtDate, 0, 0, "2021-03-04"},
        {"1821-03-04 05:06:07", dtDate, 0, 0, "1821-03-04"},
        {"1821-03-04 05:06:07", dtTime, 0, 0, "1899-12-30 05:06:07"},
        {"2021-03-04 05:06:07", dtSQLTimeStamp, 0, 0, "2021-03-04 05:06:07"},
        {bytes, dtBlob, 0, 0, "0102"},
        {bytes, dtVarBytes, 1, 0, "Invalid data size (MemData)"},
        {"ab", dtBytes, 2, 0, "Invalid VType (MemData)"},
        {"", dtGuid, 0, 0, "{00000000-0000-0000-0000-000000000000}"},
        {"x", dtCursor, 0, 0, "Cannot convert type"},
        {"any", dtVariant, 0, 0, "any"},
        {Variant::NullValue(), dtVariant, 0, 0, "null"},
    };
    for (const auto& [value, type, length, scale, expected] : cases) {
        EXPECT_EQ(Store(value, type, length, scale), expected) << type;
    }
}

TEST(DataTest, TrimsStrings) {
    Fields data;
    std::string read;
    for (const auto type : {dtString, dtHeapWideString, dtMemo}) {
        const auto& field = data.Add(type);
        RecBuf record = data.Record();
        // Six bytes: a blank, two for the letter, a blank, a zero and a blank. The suffix s keeps
        // the zero from ending the text. Trimming takes the last three, leaves the leading blank
        // and happens on reading, as the flag is set after the write. The memo is not trimmed.
        data.PutFieldAsVariant(field, record, " é \0 "s);
        for (const bool trims : {true, false}) {
            data.TrimVarChar = trims;
            read += std::to_string(data.GetFieldAsVariant(field, record).ToText().size()) + " ";
        }
    }
    EXPECT_EQ(read, "3 6 3 6 6 6 ");
}

TEST(DataTest, KeepsLargeValues) {
    Fields data;
    const auto& memo = data.Add(dtWideMemo);
    const auto& number = data.Add(dtInt32);
    RecBuf record = data.Record();
    EXPECT_TRUE(data.GetBlob(memo, record)->IsNull());
    data.PutFieldAsVariant(memo, record, "é€");
    const auto blob = data.GetBlob(memo, record);
    // Adds one UTF-16 unit, two bytes, behind the last one. The blob is a copy, so the field has
    // the new text only after SetBlob.
    blob->Write(blob->GetSize(), std::as_bytes(std::span(u"!", 1)));
    EXPECT_EQ(data.GetFieldAsVariant(memo, record).ToText(), "é€");
    data.SetBlob(memo, record, *blob);
    EXPECT_EQ(data.GetFieldAsVariant(memo, record).ToText(), "é€!");
    EXPECT_THROW(data.GetBlob(number, record), Exception);
}

// The values are converted to their field types before they are compared. Cells 0 and 1 follow the
// order of the two Add calls.
int CompareAs(TDataType aType, const Variant& a, TDataType bType, const Variant& b, TCompareOptions options = {}) {
    Fields data;
    const auto &first = data.Add(aType), &second = data.Add(bType);
    RecBuf record = data.Record();
    data.PutFieldAsVariant(first, record, a);
    data.PutFieldAsVariant(second, record, b);
    return data.InternalCompareFieldValue(record.Cells()[0], aType, record.Cells()[1], bType, options);
}

TEST(DataTest, ComparesValues) {
    const auto bytes = [](std::initializer_list<int> values) {
        Bytes result;
        for (const int value : values) result.push_back(static_cast<std::byte>(value));
        return Variant(result);
    };
    // NaN is above all numbers and equal to itself. Times half a millisecond apart are equal,
    // those two milliseconds apart are not. Before day 0 the later hour has the smaller double,
    // yet 18:00 is after 06:00. dtBytes ignores zeros at its end, dtVarBytes does not. Near
    // 900000000000000 doubles lie 0.125 apart, so the dtBCD values have to be compared as
    // decimals. Time stamps with an offset compare by their moment: 00:00 at -3:30 is 03:30 at
    // 0:00, the minutes taking the sign of the hours.
    const struct {
        TDataType AType;
        Variant A;
        TDataType BType;
        Variant B;
        int Expected;
    } cases[] = {
        {dtInt32, std::int32_t{5}, dtInt32, std::int32_t{7}, -1},
        {dtUInt32, std::int64_t{0xFFFFFFFF}, dtUInt32, std::int32_t{1}, 1},
        {dtUInt64, std::uint64_t{1} << 63, dtUInt64, std::int32_t{1}, -1},
        {dtInt64, std::int64_t{1} << 60, dtInt64, (std::int64_t{1} << 60) + 1, -1},
        {dtInt32, std::int32_t{2}, dtFloat, 1.5, 1},
        {dtFloat, 0.1 + 0.2, dtFloat, 0.3, 1},
        {dtFloat, std::nan(""), dtFloat, 1e300, 1},
        {dtFloat, std::nan(""), dtFloat, std::nan(""), 0},
        {dtDateTime, DateTime{44000}, dtDateTime, DateTime{44000 + 0.0005 / 86400}, 0},
        {dtDateTime, DateTime{44000}, dtDateTime, DateTime{44000 + 0.002 / 86400}, -1},
        {dtDateTime, "1850-01-01 18:00", dtDateTime, "1850-01-01 06:00", 1},
        {dtDateTime, DateTime{INFINITY}, dtDateTime, DateTime{INFINITY}, 0},
        {dtDateTime, DateTime{-INFINITY}, dtDate, DateTime{-5}, -1},
        {dtString, "abc", dtInt32, std::int32_t{12}, 1},
        {dtString, "12", dtInt32, std::int32_t{12}, 0},
        {dtString, "2021-03-04", dtDate, "2021-03-04", 0},
        {dtWideString, "é", dtMemo, "é", 0},
        {dtGuid, "{ABCDEF00-0000-0000-0000-000000000000}", dtString, "{abcdef00-0000-0000-0000-000000000000}", 0},
        {dtBytes, bytes({1, 2, 0, 0}), dtBytes, bytes({1, 2}), 0},
        {dtBytes, bytes({1, 2, 0, 3}), dtBytes, bytes({1, 2}), 1},
        {dtVarBytes, bytes({1, 2, 0}), dtVarBytes, bytes({1, 2}), 1},
        {dtBCD, "900000000000000.0001", dtBCD, "900000000000000.0002", -1},
        {dtFMTBCD, "-0.5", dtFMTBCD, "0.25", -1},
        {dtFMTBCD, "1.20", dtFMTBCD, "1.2", 0},
        {dtBoolean, true, dtBoolean, false, 1},
        {dtVariant, "10", dtVariant, std::int32_t{9}, -1},
        {dtVariant, bytes({1, 2}), dtVariant, bytes({1, 3}), -1},
        {dtSQLTimeStampOffset, TSQLTimeStampOffset{{2021, 3, 4, 0, 30}, 0, 30}, dtSQLTimeStampOffset,
         TSQLTimeStampOffset{{2021, 3, 4, 0, 0}, 0, 0}, 0},
        {dtSQLTimeStampOffset, TSQLTimeStampOffset{{2021, 3, 4, 0, 0}, -3, 30}, dtSQLTimeStampOffset,
         TSQLTimeStampOffset{{2021, 3, 4, 3, 30}, 0, 0}, 0},
    };
    for (const auto& [aType, a, bType, b, expected] : cases) {
        EXPECT_EQ(CompareAs(aType, a, bType, b), expected) << aType << ' ' << bType;
        // Swapping the sides has to turn the sign, or sorting would have no consistent order.
        EXPECT_EQ(CompareAs(bType, b, aType, a), -expected) << "reversed " << aType << ' ' << bType;
    }
    EXPECT_THROW(CompareAs(dtBoolean, true, dtInt32, std::int32_t{1}), Exception);
}

// Values that are equal for a filter have an order all the same: a, b and c may lie less than a millisecond apart in pairs only.
TEST(DataTest, SortsTimesToTheMicrosecond) {
    Fields data;
    for (const auto type : {dtTime, dtDateTime}) {
        const auto& field = data.Add(type);
        RecBuf early = data.Record(), late = data.Record();
        data.PutFieldAsVariant(field, early, DateTime{-1.5});
        data.PutFieldAsVariant(field, late, DateTime{-1.5 - 5e-9});  // before day 0 the fraction counts forward
        // 5e-9 days are about 0.43 milliseconds. Sorting tells the two apart, with the smaller
        // double being the later time, while the comparison for filters calls them equal. FieldNo
        // counts from 1, the cells from 0.
        EXPECT_EQ(data.CompareRecordFields(early, late, field, {}), -1);
        EXPECT_EQ(
            data.InternalCompareFieldValue(early.Cells()[field.FieldNo - 1], type, late.Cells()[field.FieldNo - 1], type, {}), 0);
    }
}

TEST(DataTest, PutsNullFirstOrLast) {
    Fields data;
    const auto& field = data.Add(dtInt32);
    RecBuf null = data.Record(), one = data.Record();
    data.PutFieldAsVariant(field, one, std::int32_t{1});
    // Null comes before a value unless coInvertNullOrder is given. Two nulls are equal even then.
    EXPECT_EQ(data.CompareRecordFields(null, one, field, {}), -1);
    EXPECT_EQ(data.CompareRecordFields(null, one, field, {coInvertNullOrder}), 1);
    EXPECT_EQ(data.CompareRecordFields(one, null, field, {}), 1);
    EXPECT_EQ(data.CompareRecordFields(null, null, field, {coInvertNullOrder}), 0);
}

}  // namespace
