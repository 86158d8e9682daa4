#include "pg/values/TimeStampText.h"

#include <algorithm>
#include <array>

#include "pg/values/TextScan.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeZones.h"
#include "pg/values/ZoneHistory.h"
#include "runtime/DateTime.h"
#include "runtime/Error.h"

namespace {

enum class Wanted { Date, Time, TimeStamp };

[[noreturn]] void RaiseInvalid(Wanted wanted) {
    constexpr std::array Messages = {"Invalid DATE string", "Invalid TIME string", "Invalid TIMESTAMP string"};
    throw EConvertError(Messages[static_cast<std::size_t>(wanted)]);
}

void SkipBlanks(std::string_view& text) { SkipAny(text, " "); }

bool TakeWord(std::string_view& text, std::string_view word) {
    std::string_view rest = text;
    SkipBlanks(rest);
    if (!EqualsNoCase(rest.substr(0, word.size()), word)) return false;
    text = rest.substr(word.size());
    return true;
}

// The server's syntax in a date style; with dsUnknown that of the format settings.
DateTimeSyntax SyntaxOf(TDateStyle style, TDateOrder order) {
    DateTimeSyntax syntax;
    if (style == TDateStyle::dsUnknown) {
        syntax.ZoneByName = FindTimeZone;
        return syntax;
    }
    syntax.ServerStyle = true;
    syntax.FirstYear = 1970;
    syntax.DateSeparator = style == TDateStyle::dsSQL ? '/' : style == TDateStyle::dsGerman ? '.' : '-';
    syntax.Order = order == TDateOrder::doDMY   ? DateOrder::DayMonthYear
                   : order == TDateOrder::doMDY ? DateOrder::MonthDayYear
                                                : DateOrder::YearMonthDay;
    return syntax;
}

// "Wed Dec 17 07:37:16 1997 PST" or "Wed 17 Dec ..." becomes "1997-Dec-17 07:37:16 PST".
std::string ReorderPostgresStyle(std::string_view text) {
    std::array<std::string_view, 5> words;
    for (std::string_view& word : words) word = FetchToken(text, " ");
    const bool monthFirst = !words[1].empty() && words[1].front() > '9';
    std::string result;
    for (std::string_view part : {words[4], monthFirst ? words[1] : words[2], monthFirst ? words[2] : words[1]}) {
        result.append(part).append(1, '-');
    }
    result.back() = ' ';
    return result.append(words[3]).append(1, ' ').append(text);
}

bool StartsWithLetter(std::string_view text) { return !text.empty() && (text.front() | 0x20) >= 'a'; }

ParsedTimeStamp Parse(std::string_view text, Wanted wanted, TDateStyle style, TDateOrder order,
                      const std::string& timeZone = {}) {
    const bool fromServer = style != TDateStyle::dsUnknown;
    std::string reordered;
    if (style == TDateStyle::dsPostgres && wanted == Wanted::TimeStamp && StartsWithLetter(text)) {
        text = reordered = ReorderPostgresStyle(text);
        order = TDateOrder::doYMD;
    }
    const DateTimeSyntax syntax = SyntaxOf(style, order);

    DateTimeFields fields;
    std::optional<int> zone;
    std::string_view rest = text;
    // The server writes a time always in the same way, without a date.
    const bool hasDate = (wanted != Wanted::Time || !fromServer) && ScanDate(rest, syntax, fields);
    if (hasDate && order > TDateOrder::doYMD) fields.Month = 0;  // no order of the three numbers, so there is no month
    if (!hasDate) rest = text;
    SkipBlanks(rest);
    bool hasTime = false;
    if (!rest.empty() && (wanted != Wanted::Date || fromServer)) {
        const std::string_view start = rest;
        hasTime = ScanTime(rest, syntax, fields, zone);
        if (!hasTime) rest = start;
    }
    if (!(hasDate && wanted != Wanted::Time) && !(hasTime && wanted != Wanted::Date)) RaiseInvalid(wanted);
    const bool hasZoneName = fromServer && hasTime && StartsWithLetter(rest) && rest != "BC";
    const std::string_view zoneName = hasZoneName ? FetchToken(rest, " ") : "";
    if (hasDate && TakeWord(rest, "BC")) {
        fields.Year = 1 - fields.Year;
    } else if (hasDate) {
        TakeWord(rest, "AD");
    }
    SkipBlanks(rest);
    if (!rest.empty()) RaiseInvalid(wanted);

    ParsedTimeStamp result;
    result.ZoneSeconds = zone;
    if (hasDate) result.Days = EncodePgDate(fields);
    if (wanted == Wanted::Time) result.Days = 0;
    if (!hasTime || wanted == Wanted::Date) return result;
    // The one time of 24 hours that the server knows.
    const bool isDayEnd = fromServer && fields.Hour == 24 && fields.Minute + fields.Second + fields.Microsecond == 0;
    result.Ticks = isDayEnd ? PgDayTicks : EncodePgTime(fields);
    if (hasZoneName) {
        const auto days = std::int64_t{result.Days} + DayOf2000 - DayOf1970;
        result.ZoneSeconds = FindOffset(timeZone, zoneName, days * 86400 + result.Ticks / 1'000'000);
    }
    return result;
}

// "2024-01-02 03:04:05.678901+02:30", as the server writes nearly all time stamps. Nothing for any other text.
std::optional<ParsedTimeStamp> ParseIso(std::string_view text) {
    const char* at = text.data();
    const char* const end = at + text.size();
    bool isRight = true;
    const auto take = [&](int digits) {
        int number = 0;
        for (isRight &= end - at >= digits; isRight && digits > 0; --digits, ++at) {
            isRight = IsDigit(*at);
            number = number * 10 + (*at - '0');
        }
        return number;
    };
    const auto skip = [&](char mark) {
        const bool isThere = at != end && *at == mark;
        at += isThere;
        return isThere;
    };
    DateTimeFields fields;
    fields.Year = take(4), isRight &= skip('-');
    fields.Month = take(2), isRight &= skip('-');
    fields.Day = take(2);
    ParsedTimeStamp result;
    if (isRight && at != end) {
        isRight = skip(' ');
        fields.Hour = take(2), isRight &= skip(':');
        fields.Minute = take(2), isRight &= skip(':');
        fields.Second = take(2);
        if (skip('.')) {
            int unit = 1'000'000;
            for (; at != end && IsDigit(*at) && unit > 1; ++at) fields.Microsecond += (*at - '0') * (unit /= 10);
        }
        if (const int sign = skip('+') ? 1 : skip('-') ? -1 : 0; sign != 0) {
            int zone = take(2) * 3600;
            if (skip(':')) zone += take(2) * 60;
            if (skip(':')) zone += take(2);
            result.ZoneSeconds = sign * zone;
        }
    }
    if (!isRight || at != end) return std::nullopt;
    result.Days = EncodePgDate(fields);
    result.Ticks = EncodePgTime(fields);
    return result;
}

}  // namespace

int ReadInfinity(std::string_view text) {
    SkipBlanks(text);
    const int sign = TakeMinus(text) ? -1 : 1;
    if (!TakeWord(text, "infinity")) return 0;
    SkipBlanks(text);
    return text.empty() ? sign : 0;
}

ParsedTimeStamp ParseTimeStamp(std::string_view text, TDateStyle style, TDateOrder order, const std::string& timeZone) {
    if (style == TDateStyle::dsISO && order == TDateOrder::doYMD) {
        if (const auto parsed = ParseIso(text)) return *parsed;
    }
    if (const int sign = ReadInfinity(text)) return {0, sign > 0 ? PgInfinity : PgMinusInfinity, std::nullopt};
    return Parse(text, Wanted::TimeStamp, style, order, timeZone);
}

std::int32_t ParseDate(std::string_view text, TDateStyle style, TDateOrder order) {
    if (style == TDateStyle::dsISO && order == TDateOrder::doYMD) {
        if (const auto parsed = ParseIso(text)) return parsed->Days;
    }
    const int sign = style == TDateStyle::dsUnknown ? 0 : ReadInfinity(text);
    if (sign != 0) return sign > 0 ? PgDateInfinity : PgDateMinusInfinity;
    return Parse(text, Wanted::Date, style, order).Days;
}

ParsedTimeStamp ParseTime(std::string_view text, TDateStyle style, TDateOrder order) {
    return Parse(text, Wanted::Time, style, order);
}

std::string FormatTimeStamp(std::int32_t days, std::int64_t ticks, std::optional<int> zoneSeconds, std::string_view pattern) {
    if (const int infinity = FindInfinity(days, ticks)) return infinity > 0 ? "infinity" : "-infinity";
    const DateTimeFields fields = DecodePgTimeStamp(days, ticks);
    std::string text = FormatDateTime(pattern, fields);
    if (zoneSeconds) text += SpellZone(*zoneSeconds);
    if (fields.Year < 1) text += " BC";
    return text;
}

std::string FormatDate(std::int32_t days, std::string_view pattern) { return FormatTimeStamp(days, 0, std::nullopt, pattern); }

std::string FormatTime(std::int64_t ticks, std::optional<int> zoneSeconds, std::string_view pattern) {
    return FormatTimeStamp(0, ticks, zoneSeconds, pattern);
}
