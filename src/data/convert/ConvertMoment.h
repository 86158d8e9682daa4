#pragma once

#include <cstdlib>
#include <string>
#include <string_view>

#include "data/SqlTimeStamp.h"
#include "data/convert/ConvertNumber.h"

// The dates and times of DataConverters.cpp. Whatever the type, a value is first a moment: its fields, and what is wrong with it.
// A time alone is one on 1899-12-30, day 0 of the day counts.

struct CheckedMoment {
    DateTimeFields Fields = DateOfDay(DayOf1899);
    TConvertStatus Status = csSuccess;
    bool HasDate = true, HasTime = true;  // what a text says
};

CheckedMoment MomentOf(TTimeStamp stamp);
CheckedMoment MomentOf(double milliseconds);                                      // of a dtDateTime, which has a day 0
CheckedMoment ParseMoment(const TValueConvertInfo& info, std::string_view text);  // by info.Format, or the settings

// A format that is too long for its destination loses AM and PM, or digits of the second.
std::string_view TrimDateTimeFormat(std::string_view format, int length);

template <TDataType Type> CheckedMoment MomentOfValue(const Stored<Type>& value) {
    if constexpr (Type == dtDate) {
        return MomentOf(TTimeStamp{0, value});
    } else if constexpr (Type == dtTime) {
        return MomentOf(TTimeStamp{value, DayOf1899});
    } else if constexpr (Type == dtDateTime) {
        return MomentOf(value);
    } else if constexpr (Type == dtSQLTimeStamp) {
        if (!IsValidSQLTimeStamp(value)) return {.Status = csInvalidSQLTimeStampValue};
        return {FullFieldsOf(value)};
    } else {
        if (!IsValidSQLTimeStamp(value)) return {.Status = csInvalidSQLTimeStampValue};
        const bool isZone = std::abs(value.TimeZoneMinute) < 60;
        // Also a time alone moves into the local zone.
        const TSQLTimeStampOffset full{ToSQLTimeStamp(FullFieldsOf(value)), value.TimeZoneHour,
                                       isZone ? value.TimeZoneMinute : std::int16_t{0}};
        return {FieldsOf(ToLocalSQLTimeStamp(full)), isZone ? csSuccess : csInvalidSQLTimeStampValue};
    }
}

// A date loses the time of day, and a time its date, only with errors ignored.
template <TDataType Type> TConvertStatus StoreMoment(TValueConvertInfo& info, CheckedMoment moment) {
    const auto& fields = moment.Fields;
    const auto day = DayNumber(fields.Year, fields.Month, fields.Day);
    const bool hasEra = Type != dtSQLTimeStamp && Type != dtSQLTimeStampOffset;  // for years before the first
    if (!hasEra && day < 1) return StoreMoment<Type>(info, {.Status = csInvalidDateTimeValue});
    const bool hasTime = fields.Hour || fields.Minute || fields.Second || fields.Microsecond;
    const bool loses = (Type == dtDate && hasTime) || (Type == dtTime && day != DayOf1899 && day != 0);
    if (moment.Status == csSuccess && loses) moment.Status = csDataTruncated;
    if (moment.Status != csSuccess && !info.IgnoreConvertErrors) return moment.Status;
    if constexpr (Type == dtDate) Store<Type>(info, day);
    if constexpr (Type == dtTime) Store<Type>(info, MSecsOfDay(fields));
    if constexpr (Type == dtDateTime) Store<Type>(info, JoinMSecs({MSecsOfDay(fields), day}));
    if constexpr (Type == dtSQLTimeStamp) Store<Type>(info, ToSQLTimeStamp(fields));
    if constexpr (Type == dtSQLTimeStampOffset) Store<Type>(info, WithLocalOffset(ToSQLTimeStamp(fields)));
    if constexpr (Type == dtVariant) *static_cast<Variant*>(info.Dest) = Variant(EncodeDateTime(fields));
    return moment.Status;
}

template <TDataType Type>
std::string MomentText(const TValueConvertInfo& info, const Stored<Type>& value, const DateTimeFields& fields) {
    const auto format = TrimDateTimeFormat(info.Format, info.DestLen);
    if constexpr (Type == dtSQLTimeStamp) {
        return SQLTimeStampToText(value, format, info.SourceScale, *info.FormatSettings);
    } else if constexpr (Type == dtSQLTimeStampOffset) {
        return SQLTimeStampToText(value, format, info.SourceScale) + ' ' + ZoneToStr(value);
    } else {
        constexpr auto usual = Type == dtDate ? "ddddd" : Type == dtTime ? "tt" : "c";
        return FormatDateTime(format.empty() ? usual : format, fields);
    }
}
