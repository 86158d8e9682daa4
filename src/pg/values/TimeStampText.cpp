/*
 * Turns text into days and ticks and back. Parse chooses the reader: a person's text goes to
 * ReadPersonsTime, the server's first to ParseIso with its fixed layout and, if that returns
 * nothing, to ReadTimeLiteral. Both readers here collect DateTimeFields and leave the ranges to
 * EncodePgDate and EncodePgTime, so month 13 in a text of the right shape raises the error of the
 * encoder. Infinity travels as a tick value, which ParseDate turns into a day value.
 */
#include "pg/values/TimeStampText.h"

#include "pg/values/TextScan.h"
#include "pg/values/TimeLiteral.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeZones.h"
#include "runtime/DateTime.h"
#include "runtime/Error.h"
#include "runtime/Number.h"

namespace {

void SkipBlanks(std::string_view& text) { SkipAny(text, " "); }

bool TakeWord(std::string_view& text, std::string_view word) {
    // Works on a copy, so that a failed match leaves the text with its blanks. The end of the word
    // is not checked: "infinityx" leaves "x", which the callers refuse as a rest.
    std::string_view rest = text;
    SkipBlanks(rest);
    if (!StartsWithNoCase(rest, word)) return false;
    text = rest.substr(word.size());
    return true;
}

// What a person writes, by the format settings.
ParsedTimeStamp ReadPersonsTime(std::string_view text, TDataType type) {
    if (const auto infinity = type == dtPgTimeStamp ? ReadInfinity(text) : 0) return {.Ticks = infinity};
    DateTimeSyntax syntax;
    syntax.ZoneByName = FindTimeZone;
    DateTimeFields fields;
    ParsedTimeStamp result;
    std::string_view rest = text;
    const bool hasDate = ScanDate(rest, syntax, fields);
    // Whatever the failed scan took has to be read again as a clock.
    if (!hasDate) rest = text;
    SkipBlanks(rest);
    const std::string_view clock = rest;
    const bool hasTime = !rest.empty() && type != dtPgDate && ScanTime(rest, syntax, fields, result.ZoneSeconds);
    if (!hasTime) rest = clock;
    // A time needs a clock and a date needs a date. A time stamp can do with a clock alone and
    // then falls on day 0.
    if (!hasTime && (!hasDate || type == dtPgTime)) RaiseInvalidTime(type);
    if (hasDate && TakeWord(rest, "BC")) {
        // 1 BC becomes year 0 and 44 BC becomes -43, as EncodePgDate counts.
        fields.Year = 1 - fields.Year;
    } else if (hasDate) {
        TakeWord(rest, "AD");
    }
    SkipBlanks(rest);
    if (!rest.empty()) RaiseInvalidTime(type);

    // The date is encoded even for a time, which drops it in the next step, so that an impossible
    // date still raises.
    if (hasDate) result.Days = EncodePgDate(fields);
    if (type == dtPgTime) result.Days = 0;
    if (hasTime) result.Ticks = EncodePgTime(fields);
    return result;
}

// "2024-01-02 03:04:05.678901+02:30 BC" or a part of it, as the server writes nearly all values. Nothing for any other text.
std::optional<ParsedTimeStamp> ParseIso(std::string_view text) {
    const bool isBC = text.ends_with(" BC");
    const char* at = text.data();
    const char* const end = at + text.size() - (isBC ? 3 : 0);
    bool isRight = true;
    const auto take = [&](int digits) {
        int number = 0;
        // Checks the length before reading, so `at` never passes the end. Once isRight is false,
        // later calls take nothing and cannot make it true again.
        for (isRight &= end - at >= digits; isRight && digits > 0; --digits, ++at) {
            isRight = IsDigit(*at);
            number = number * 10 + (*at - '0');
        }
        return number;
    };
    // Does not touch isRight; where the mark is required, the caller combines the result with it.
    const auto skip = [&](char mark) {
        const bool isThere = at != end && *at == mark;
        at += isThere;
        return isThere;
    };
    // With this start a text without a date gets day 0.
    DateTimeFields fields{2000, 1, 1};
    // A colon at index 2 means that the text starts with a clock, as in 03:04:05.
    const bool hasDate = text.find(':') != 2;
    if (hasDate) {
        // Years may have more than four digits: 294276 is 2942, then 7 and 6. Stopping here keeps
        // the number below 100'000'000, so it cannot overflow.
        constexpr int beyondLast = 10'000'000;
        for (fields.Year = take(4); isRight && at != end && IsDigit(*at) && fields.Year < beyondLast; ++at)
            fields.Year = fields.Year * 10 + (*at - '0');
        if (isBC) fields.Year = 1 - fields.Year;
        isRight &= skip('-');
        fields.Month = take(2), isRight &= skip('-');
        fields.Day = take(2);
    }
    ParsedTimeStamp result;
    if (isRight && at != end) {
        isRight = !hasDate || skip(' ');
        fields.Hour = take(2), isRight &= skip(':');
        fields.Minute = take(2), isRight &= skip(':');
        fields.Second = take(2);
        if (skip('.')) {
            // ".05" adds 0 * 100000 and 5 * 10000. A seventh digit stays unread and makes the text
            // no match.
            int unit = 1'000'000;
            for (; at != end && IsDigit(*at) && unit > 1; ++at) fields.Microsecond += (*at - '0') * (unit /= 10);
        }
        if (const int sign = skip('+') ? 1 : skip('-') ? -1 : 0; sign != 0) {
            int zone = take(2) * 3600;
            if (skip(':')) zone += take(2) * 60;
            if (skip(':')) zone += take(2);
            // The sign applies to the whole sum: -03:30 is -(10800 + 1800) = -12600.
            result.ZoneSeconds = sign * zone;
        }
    }
    // Hour 24 is left to ReadTimeLiteral, because EncodePgTime would raise on it.
    if (!isRight || at != end || fields.Hour == 24) return std::nullopt;
    result.Days = EncodePgDate(fields);
    result.Ticks = EncodePgTime(fields);
    return result;
}

ParsedTimeStamp Parse(std::string_view text, TDataType type, const CodecSettings& settings) {
    if (settings.DateStyle == TDateStyle::dsUnknown) return ReadPersonsTime(text, type);
    if (const auto parsed = ParseIso(text)) return *parsed;
    // Under dsISO, a date or time stamp that ParseIso does not know and that is not infinite
    // contradicts the settings. It raises, since the order of day and month would be a guess.
    if (settings.DateStyle == TDateStyle::dsISO && type != dtPgTime && ReadInfinity(text) == 0)
        RaiseInvalid(text, "is in an unclear DateStyle. Set that in a statement of its own");
    return ReadTimeLiteral(text, type, settings, true);
}

}  // namespace

void RaiseInvalidTime(TDataType type) {
    const bool isTime = type == dtPgTime || type == dtPgTimeTZ;
    throw EConvertError(isTime ? "Invalid TIME string" : type == dtPgDate ? "Invalid DATE string" : "Invalid TIMESTAMP string");
}

std::int64_t ReadInfinity(std::string_view text) {
    SkipBlanks(text);
    const auto infinity = TakeMinus(text) ? PgMinusInfinity : PgInfinity;
    if (!TakeWord(text, "infinity")) return 0;
    SkipBlanks(text);
    return text.empty() ? infinity : 0;
}

ParsedTimeStamp ParseTimeStamp(std::string_view text, const CodecSettings& settings) {
    return Parse(text, dtPgTimeStamp, settings);
}

std::int32_t ParseDate(std::string_view text, const CodecSettings& settings) {
    const auto date = Parse(text, dtPgDate, settings);
    return !IsInfiniteTicks(date.Ticks) ? date.Days : date.Ticks > 0 ? PgDateInfinity : PgDateMinusInfinity;
}

ParsedTimeStamp ParseTime(std::string_view text, const CodecSettings& settings) { return Parse(text, dtPgTime, settings); }

std::string FormatTimeStamp(std::int32_t days, std::int64_t ticks, std::optional<int> zoneSeconds, std::string_view pattern) {
    // Has to come before decoding, which needs a finite day.
    if (const int infinity = FindInfinity(days, ticks)) return infinity > 0 ? "infinity" : "-infinity";
    const DateTimeFields fields = DecodePgTimeStamp(days, ticks);
    std::string text = FormatDateTime(pattern, fields);
    if (zoneSeconds) text += SpellZone(*zoneSeconds);
    if (fields.Year < 1) text += " BC";
    return text;
}
