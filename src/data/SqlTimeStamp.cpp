/*
 * Checks SQL time stamps, moves them between time zones, and reads and writes them as text or from
 * variants. A zone is kept as an hour and a minute field, and WithZone fills both from one signed
 * count of minutes, for the parser as for the conversions to and from local time. A text with a
 * zone is cut in two, its front goes through TryStrToSQLTimeStamp, and the joined result is
 * validated at the end. A stamp that cannot be read comes back as nullopt from the Try functions,
 * while ParseSQLTimeStampOffset raises for it.
 */
#include "data/SqlTimeStamp.h"

#include <algorithm>
#include <cstdlib>

#include "data/DatePattern.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

TSQLTimeStampOffset WithZone(const TSQLTimeStamp& value, int minutes) {
    // Less than an hour west cannot be told by the sign of the hour, so the sign goes to the minutes.
    const int minute = minutes > -60 && minutes < 0 ? minutes : std::abs(minutes) % 60;
    // Division truncates toward zero, so -210 becomes hour -3 and minute 30, while -30 becomes
    // hour 0 and minute -30.
    return {value, static_cast<std::int16_t>(minutes / 60), static_cast<std::int16_t>(minute)};
}

bool IsValidSQLTimeStamp(const TSQLTimeStamp& value) {
    const bool hasDate = value.Year || value.Month || value.Day;
    // A date is all or nothing: once one of its fields is set, year and day must be set too. Three
    // zeros pass, as a time of day has no date.
    if (hasDate && (!value.Year || !value.Day || value.Day > DaysInMonth(value.Year, value.Month))) return false;
    return value.Hour <= 23 && value.Minute <= 59 && value.Second <= 59;
}

bool IsValidSQLTimeStampOffset(const TSQLTimeStampOffset& value) {
    const int zone = ZoneMinutes(value);
    return IsValidSQLTimeStamp(value) && std::abs(value.TimeZoneMinute) <= 59 && zone > -13 * 60 && zone <= 14 * 60;
}

namespace {

[[noreturn]] void RaiseInvalidValues() { throw EConvertError("Invalid SQL date/time values"); }

}  // namespace

void RaiseIfInvalidSQLTimeStamp(const TSQLTimeStamp& value) {
    if (!IsValidSQLTimeStamp(value)) RaiseInvalidValues();
}

void RaiseIfInvalidSQLTimeStampOffset(const TSQLTimeStampOffset& value) {
    RaiseIfInvalidSQLTimeStamp(value);
    if (std::abs(value.TimeZoneMinute) > 59 || std::abs(ZoneMinutes(value)) > 14 * 60) RaiseInvalidValues();
}

TSQLTimeStamp ToLocalSQLTimeStamp(const TSQLTimeStampOffset& value) {
    // The fields are relabelled with the distance between the two zones, and ToUtc then takes that
    // distance off. For 10:00 at +05:00 with a local zone of +02:00 the distance is 180 minutes,
    // which gives 07:00.
    return ToUtc(WithZone(value, ZoneMinutes(value) - GetUtcOffsetMinutes()));
}

TSQLTimeStampOffset WithLocalOffset(const TSQLTimeStamp& value) { return WithZone(value, GetUtcOffsetMinutes()); }

std::optional<ParsedDateTime> TryStrToSQLTimeStamp(std::string_view text, std::string_view format,
                                                   const FormatSettings& settings) {
    text = Trim(text);
    auto own = settings;
    if (!format.empty()) {
        if (const auto written = ReadByPattern(text, format, settings)) return written;
        // The pattern did not fit, so only its date part, up to the first blank, still guides the
        // general parser.
        own.ShortDateFormat = format.substr(0, format.find(' '));
        own.DateSeparator = format.find('-') != std::string_view::npos ? '-' : '.';
        own.DecimalSeparator = '.';
    }
    constexpr std::size_t dateSize = 10;
    std::string spaced(text);
    // Only a T right behind a ten-character date such as 2020-01-01 is replaced; a T elsewhere
    // stays, as it may belong to a word.
    if (spaced.size() > dateSize && spaced[dateSize] == 'T') spaced[dateSize] = ' ';
    return TryParseDateTime(spaced, own);
}

std::optional<TSQLTimeStampOffset> TryParseSQLTimeStampOffset(std::string_view text) {
    text = Trim(text);
    const auto time = text.find(DefaultFormatSettings.TimeSeparator);
    // The zone starts at the first blank behind the first time separator, so the blank between
    // date and time does not count. In 2020-01-01 10:00:00 -03:30 the separator is at 13 and the
    // cut at 19. Without a separator the whole text is the stamp.
    const auto end = std::min(text.find(' ', std::min(time, text.size())), text.size());
    const auto stamp = TryStrToSQLTimeStamp(text.substr(0, end), {});
    const auto zoneText = Trim(text.substr(end));
    int minutes = 0;
    if (!zoneText.empty()) {
        const auto zone = TryParseDateTime(zoneText.substr(1));
        // This comes before the test of the stamp, so a bad zone raises even when the stamp is
        // unreadable too.
        if (!zone || zone->HasDate) RaiseInvalid(zoneText, "is not a valid time");
        minutes = zone->Fields.Hour * 60 + zone->Fields.Minute;
        if (zoneText.front() == '-') minutes = -minutes;
    }
    if (!stamp) return std::nullopt;
    const auto value = WithZone(ToSQLTimeStamp(stamp->Fields), minutes);
    return IsValidSQLTimeStampOffset(value) ? std::optional(value) : std::nullopt;
}

TSQLTimeStampOffset ParseSQLTimeStampOffset(std::string_view text) {
    if (const auto value = TryParseSQLTimeStampOffset(text)) return *value;
    throw EConvertError("Could not parse SQL TimeStamp Offset string");
}

namespace {

TSQLTimeStamp StampOfDays(const Variant& value) {
    const auto* days = value.Get<double>();
    if (!days && !value.Get<DateTime>()) throw EVariantError("Invalid variant type cast");
    // A plain double counts as days, just like a DateTime.
    return ToSQLTimeStamp(DecodeDateTime(days ? DateTime{*days} : *value.Get<DateTime>()));
}

}  // namespace

TSQLTimeStamp VarToSQLTimeStamp(const Variant& value) {
    if (value.IsNull()) return {};
    const auto* stamp = value.Get<TSQLTimeStamp>();
    return stamp ? *stamp : StampOfDays(value);
}

TSQLTimeStampOffset VarToSQLTimeStampOffset(const Variant& value) {
    if (value.IsNull()) return {};
    if (value.IsText()) return ParseSQLTimeStampOffset(value.ToText());
    const auto* stamp = value.Get<TSQLTimeStampOffset>();
    return stamp ? *stamp : WithLocalOffset(StampOfDays(value));
}

std::string SQLTimeStampToStr(const TSQLTimeStamp& value, std::string_view format, const FormatSettings& settings) {
    return FormatDateTime(format, FieldsOf(value), settings);
}

std::string SQLTimeStampToText(const TSQLTimeStamp& value, std::string_view format, int fractionDigits,
                               const FormatSettings& settings) {
    const auto fields = FieldsOf(value);
    auto text = FormatDateTime(format, fields, settings);
    if (!value.Hour && !value.Minute && !value.Second && !value.Fractions) text += ' ' + FormatDateTime("tt", fields, settings);
    if (fractionDigits <= 0) return text;
    // At most six decimals are written, even if more are asked for.
    const std::string places(static_cast<std::size_t>(std::min(fractionDigits, 6)), 'z');
    return text + '.' + FormatDateTime(places, fields, settings);
}

std::string ZoneToStr(const TSQLTimeStampOffset& value) {
    // Adding 100 and dropping the first digit keeps the leading zero: 5 becomes 105, then 05.
    const auto twoDigits = [](int number) { return std::to_string(100 + std::abs(number)).substr(1); };
    // Either field can carry the sign, since WithZone stores half an hour west as 0 and -30.
    const bool isWest = value.TimeZoneHour < 0 || value.TimeZoneMinute < 0;
    return (isWest ? "-" : "+") + twoDigits(value.TimeZoneHour) + ":" + twoDigits(value.TimeZoneMinute);
}
