#include "pg/format/Converters.h"

#include <string>

#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertMoment.h"
#include "data/convert/DataConverters.h"
#include "data/RecordStorage.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "runtime/Bytes.h"

using enum TConvertStatus;

namespace {

constexpr bool WithLength = true;
constexpr bool WithScale = true;

constexpr TDBTypeInfo types[] = {
    {507, "Character", WithLength},
    {508, "Character Varying", WithLength},
    {515, "Smallint"},
    {511, "Integer"},
    {501, "BigInt"},
    {516, "Serial"},
    {502, "BigSerial"},
    {510, "Double Precision"},
    {514, "Real"},
    {512, "Money"},
    {513, "Numeric", WithLength, WithScale},
    {509, "Date"},
    {518, "Time"},
    {519, "Time With Time Zone"},
    {520, "TimeStamp"},
    {521, "TimeStamp With Time Zone"},
    {506, "Bytea"},
    {517, "Text"},
    {523, "UUID"},
    {562, "point"},
    {558, "line"},
    {559, "lseg"},
    {553, "box"},
    {555, "circle"},
    {561, "path"},
    {563, "polygon"},
    {569, "vector"},
    {570, "halfvec"},
    {571, "sparsevec"},
};

const Cell& CellOf(const TValueConvertInfo& info) { return *static_cast<const Cell*>(info.Source); }

// Texts, as the server writes them

template <class Value> Value ValueOf(const Cell& cell) {
    Value value;
    value.ReadWire(cell.Text());
    return value;
}

template <class Value> std::string ValueText(const Cell& cell) { return ValueOf<Value>(cell).GetServerText(); }

// A pattern that shows the microseconds without zeros at their end.
std::string PatternFor(std::string_view pattern, std::int64_t ticks) {
    std::string result(pattern);
    auto fraction = ticks % 1'000'000;
    if (fraction == 0) return result;
    std::size_t places = 6;
    for (; fraction % 10 == 0; fraction /= 10) --places;
    return result.append(1, '.').append(places, 'z');
}

std::string DateText(const Cell& cell) {
    if (IsInfiniteTicks(cell.Integer)) return cell.Integer > 0 ? "infinity" : "-infinity";
    return FormatDate(static_cast<std::int32_t>(cell.Integer) - DayOf2000, "ddddd");
}

template <bool Zoned> std::optional<int> ZoneOf(const Cell& cell) {
    return Zoned ? std::optional<int>(static_cast<std::int32_t>(cell.Length)) : std::nullopt;
}

template <bool Zoned> std::string TimeText(const Cell& cell) {
    return FormatTime(cell.Integer, ZoneOf<Zoned>(cell), PatternFor("tt", cell.Integer));
}

DaysAndTicks LocalTimeOf(const Cell& cell) {
    return SplitTicks(cell.Integer + static_cast<std::int32_t>(cell.Length) * std::int64_t{1'000'000});
}

template <bool Zoned> std::string TimeStampText(const Cell& cell) {
    if (IsInfiniteTicks(cell.Integer)) return cell.Integer > 0 ? "infinity" : "-infinity";
    const auto [days, ticks] = LocalTimeOf(cell);
    return FormatTimeStamp(days, ticks, ZoneOf<Zoned>(cell), PatternFor("ddddd tt", ticks));
}

std::string BoxText(const Cell& cell) {
    const auto text = ValueText<TPgBox>(cell);
    return text.substr(1, text.size() - 2);
}

std::string LSegText(const Cell& cell) {
    auto text = ValueText<TPgLSeg>(cell);
    text.front() = '[';
    text.back() = ']';
    return text;
}

template <auto ToText, TDataType To> TConvertStatus ConvertToText(TValueConvertInfo& info) {
    return StoreValueText(info, To, ToText(CellOf(info)));
}

int SameSize(int size) { return size; }

template <auto ToText, TDataType To> void AddText(TConverterManager& manager, TDataType type) {
    manager.AddOnDemandConverter({type, To, ConvertToText<ToText, To>, nullptr, SameSize});
}

template <auto ToText> void AddTexts(TConverterManager& manager, TDataType type) {
    AddText<ToText, dtString>(manager, type);
    AddText<ToText, dtHeapString>(manager, type);
    AddText<ToText, dtWideString>(manager, type);
    AddText<ToText, dtHeapWideString>(manager, type);
}

// Numbers

TConvertStatus NumericToInt64(TValueConvertInfo& info) {
    const auto value = ValueOf<TPgNumeric>(CellOf(info));
    const bool isWhole = std::ssize(value.Digits) <= value.Weight + 1;
    try {
        return StoreInteger<dtInt64>(info, value.TruncateToInt64(), isWhole ? csSuccess : csFractionTruncated);
    } catch (const EConvertError&) {
        return csValueOutOfRange;
    }
}

TConvertStatus NumericToFloat(TValueConvertInfo& info) {
    try {
        return Store<dtFloat>(info, ValueOf<TPgNumeric>(CellOf(info)).GetAsFloat());
    } catch (const ERangeError&) {
        return csValueOutOfRange;
    }
}

TConvertStatus NumericToBoolean(TValueConvertInfo& info) {
    const auto value = ValueOf<TPgNumeric>(CellOf(info));
    return Store<dtBoolean>(info, value.IsFinite() && value.Digits.empty() ? 0 : -1);
}

// Dates and times. What is infinite, or outside the years 1 to 9999, has no other form.

TConvertStatus StoreLocalTime(TValueConvertInfo& info, DaysAndTicks time) {
    const auto fields = DecodePgTimeStamp(time.Days, time.Ticks);
    if (fields.Year < 1 || fields.Year > 9999) return csValueOutOfRange;
    return Store<dtSQLTimeStamp>(info, ToSQLTimeStamp(fields));
}

TConvertStatus DateToTimeStamp(TValueConvertInfo& info) {
    const auto& cell = CellOf(info);
    return IsInfiniteTicks(cell.Integer) ? csValueOutOfRange
                                         : StoreLocalTime(info, {static_cast<std::int32_t>(cell.Integer) - DayOf2000, 0});
}

TConvertStatus TimeStampToDate(TValueConvertInfo& info) {
    const auto& cell = CellOf(info);
    if (IsInfiniteTicks(cell.Integer)) return csValueOutOfRange;
    const auto [days, ticks] = LocalTimeOf(cell);
    if (ticks != 0 && !info.IgnoreConvertErrors) return csDataTruncated;
    Store<dtDate>(info, days + DayOf2000);
    return ticks != 0 ? csDataTruncated : csSuccess;
}

TConvertStatus TimeStampToTime(TValueConvertInfo& info) {
    const auto& cell = CellOf(info);
    if (IsInfiniteTicks(cell.Integer)) return csValueOutOfRange;
    if (!info.IgnoreConvertErrors) return csDataTruncated;
    Store<dtSQLTimeStamp>(info, ToSQLTimeStamp(DecodePgTimeStamp(0, LocalTimeOf(cell).Ticks)));
    return csDataTruncated;
}

template <TDataType From> TConvertStatus TextToPythonTime(TValueConvertInfo& info) {
    std::string memory;
    return StoreMoment<dtSQLTimeStamp>(info, ParseMoment(info, LoadText(info, From, memory), true));
}

template <TDataType To> TConvertStatus PythonTimeToText(TValueConvertInfo& info) {
    auto time = LoadStored<dtSQLTimeStamp>(info.Source);
    time.Year = time.Month = time.Day = 0;
    if (!IsValidSQLTimeStamp(time)) return csInvalidDateTimeValue;
    std::string pattern = "tt";
    if (info.SourceScale > 0) pattern.append(1, '.').append(static_cast<std::size_t>(std::min(info.SourceScale, 6)), 'z');
    return StoreValueText(info, To, FormatDateTime(pattern, FieldsOf(time), *info.FormatSettings));
}

template <TDataType Text> void AddPythonTimes(TConverterManager& manager) {
    for (const auto time : {dtPythonTime, dtPythonTimeStampTime}) {
        manager.AddOnDemandConverter({Text, time, TextToPythonTime<Text>, PythonTimeToText<Text>});
        manager.AddOnDemandConverter({time, Text, PythonTimeToText<Text>, TextToPythonTime<Text>});
    }
}

TConverterManager MakeConverters() {
    TConverterManager manager;
    for (const auto& converter : GetDataConverters()) manager.AddOnDemandConverter(converter);

    AddTexts<ValueText<TPgNumeric>>(manager, dtPgNumeric);
    AddTexts<DateText>(manager, dtPgDate);
    AddTexts<TimeText<false>>(manager, dtPgTime);
    AddTexts<TimeText<true>>(manager, dtPgTimeTZ);
    AddTexts<TimeStampText<false>>(manager, dtPgTimeStamp);
    AddTexts<TimeStampText<true>>(manager, dtPgTimeStampTZ);
    AddTexts<ValueText<TPgInterval>>(manager, dtPgInterval);
    AddTexts<ValueText<TPgPoint>>(manager, dtPgPoint);
    AddTexts<LSegText>(manager, dtPgLSeg);
    AddTexts<BoxText>(manager, dtPgBox);
    AddTexts<ValueText<TPgPath>>(manager, dtPgPath);
    AddTexts<ValueText<TPgPolygon>>(manager, dtPgPolygon);
    AddTexts<ValueText<TPgCircle>>(manager, dtPgCircle);
    AddTexts<ValueText<TPgLine>>(manager, dtPgLine);

    manager.AddOnDemandConverter({dtPgNumeric, dtInt64, NumericToInt64});
    manager.AddOnDemandConverter({dtPgNumeric, dtFloat, NumericToFloat});
    manager.AddOnDemandConverter({dtPgNumeric, dtBoolean, NumericToBoolean});
    manager.AddOnDemandConverter({dtPgDate, dtSQLTimeStamp, DateToTimeStamp});
    for (const auto type : {dtPgTimeStamp, dtPgTimeStampTZ}) {
        manager.AddOnDemandConverter({type, dtDate, TimeStampToDate});
        manager.AddOnDemandConverter({type, dtPythonTime, TimeStampToTime});
    }
    AddPythonTimes<dtString>(manager);
    AddPythonTimes<dtHeapString>(manager);
    AddPythonTimes<dtWideString>(manager);
    AddPythonTimes<dtHeapWideString>(manager);
    AddPythonTimes<dtMemo>(manager);
    AddPythonTimes<dtWideMemo>(manager);
    return manager;
}

}  // namespace

constinit const TDBTypeInfos PgDBTypeInfos{types};

const TConverterManager& GetPgConverters() {
    static const auto& converters = *new TConverterManager(MakeConverters());
    return converters;
}
