/*
 * Turns a text that a person wrote into the Variant for a type code. ReadText chooses the reader
 * by type, and the readers raise an error that quotes the text as it was given when it fits no
 * value. The settings take part in money, moments and intervals, so one text can mean different
 * values in two sessions. ReadInnerText differs from ReadText for bytes alone.
 */
#include "pg/format/TextReader.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>

#include "pg/format/Decoders.h"
#include "pg/format/ValueObject.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeLiteral.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

bool ReadBoolean(std::string_view text) {
    const auto word = Trim(text);
    // Takes a beginning of the whole word, from the shortest one that is clear: "tr" is true and
    // "of" is false, but "o" fits both on and off and raises. An empty text raises too, since each
    // minimum is at least 1.
    const auto begins = [&](std::string_view whole, std::size_t shortest) {
        return word.size() >= shortest && StartsWithNoCase(whole, word);
    };
    if (word == "1" || begins("true", 1) || begins("yes", 1) || begins("on", 2)) return true;
    if (word == "0" || begins("false", 1) || begins("no", 1) || begins("off", 2)) return false;
    RaiseInvalid(text, "is not a valid boolean");
}

std::int64_t ReadInteger(std::string_view text, bool isOid) {
    auto digits = Trim(text);
    // The plus is dropped only before a digit, so +5 is parsed as 5 while +-5 keeps its plus.
    if (digits.size() > 1 && digits[0] == '+' && IsDigit(digits[1])) digits.remove_prefix(1);
    const auto number = TryParseDecimal<std::int64_t>(digits);
    if (!number) RaiseInvalid(text, "is an invalid integer");
    // An OID has 32 unsigned bits, so a negative text wraps: -1 becomes 4294967295 and -2147483648
    // becomes 2147483648.
    const bool isWrapped = isOid && *number < 0 && std::in_range<std::int32_t>(*number);  // -1 is the last one
    return isWrapped ? static_cast<std::uint32_t>(*number) : *number;
}

Ref<TPgNumeric> ReadNumeric(std::string_view text) {
    const auto word = Trim(text);
    const bool isNumber = word.find_first_of("nN") == word.npos;                                              // as in NaN and inf
    if (word.size() == 4 && EqualsNoCase(word.substr(1), "nan")) RaiseInvalid(text, "is an invalid number");  // with a sign
    return New<TPgNumeric>(isNumber ? std::string(word) : FloatToText(ParseServerFloat(word)));
}

// $1,234.50 or (1.234,50 €), as the session writes it.
Variant ReadMoney(std::string_view text, const MoneyForm& form) {
    constexpr std::string_view marks = " \t\r\n\v\f+-()";
    std::string rest(text);
    if (const auto symbol = rest.find(form.Symbol); symbol != rest.npos) rest.erase(symbol, form.Symbol.size());
    // With nothing but marks, first is the size and end is 0, since npos + 1 wraps, so the loop
    // does not run.
    const auto first = std::min(rest.find_first_not_of(marks), rest.size()), end = rest.find_last_not_of(marks) + 1;
    const bool isNegative = rest.find_first_of("(-") != rest.npos;

    std::string amount = isNegative ? "-" : "";
    bool hasPoint = false;  // behind it a separator is that of another country: 12,345.67 are no 12.35 €
    for (auto i = first; i < end; ++i) {
        if (IsDigit(rest[i])) {
            amount += rest[i];
        } else if (rest[i] == form.Point && !hasPoint) {
            amount += '.';
            hasPoint = true;
        } else if (!form.Separator.empty() && !hasPoint && rest.compare(i, form.Separator.size(), form.Separator) == 0) {
            // The loop's own step takes the last byte of the separator, so one of several bytes
            // works too.
            i += form.Separator.size() - 1;
        } else {
            RaiseInvalid(text, "is an invalid amount of money");
        }
    }
    TPgNumeric number(amount);
    constexpr std::int64_t maxCurrency = std::numeric_limits<std::int64_t>::max() / 10000;
    if (std::abs(number.TruncateToInt64()) >= maxCurrency) return New<TPgNumeric>(number);
    // Weight counts groups of four decimal digits, so one more multiplies by 10000: 1234.50
    // becomes 12345000, and what is behind the fourth place is cut. The check above has to come
    // first, as it keeps the product within an int64.
    ++number.Weight;
    return Currency{number.TruncateToInt64()};
}

Variant ReadMoment(std::string_view text, TDataType type, const CodecSettings& settings) {
    constexpr std::int32_t maxDays = 106'751'991;  // of a time stamp
    auto [days, ticks, zone] = ReadTimeLiteral(text, type, settings);
    const auto value = NewValueObject(type).As<TCustomPgTimeStamp>();
    if (type == dtPgDate) {
        // Infinity is told by the ticks, but a date keeps only days, so it needs day values of its
        // own for both infinities.
        value->SetTo(!IsInfiniteTicks(ticks) ? days : ticks > 0 ? PgDateInfinity : PgDateMinusInfinity, 0);
        return value;
    }
    if (type == dtPgTimeTZ) {
        value->TimeZoneOffset = zone.value_or(GetUtcOffsetSeconds());
    } else if (type == dtPgTimeStampTZ && !IsInfiniteTicks(ticks)) {
        // Keeps the product of days and PgDayTicks below within an int64: that many days are about
        // 9.22e18 microseconds.
        if (days > maxDays) RaiseOutOfRange();
        const auto own = zone ? *zone : GetUtcOffsetSecondsAt(DecodePgTimeStamp(days, ticks));
        value->TimeZoneOffset = settings.ShownZoneOffset;
        // Moves the wall clock from the text's own offset to the shown one. 23:30 at offset 0,
        // shown at 7200 seconds, is 01:30 of the next day, which is why the sum is split into days
        // and ticks again.
        const auto shown = SplitTicks(days * PgDayTicks + ticks + (settings.ShownZoneOffset - own) * std::int64_t{1'000'000});
        days = shown.Days;
        ticks = shown.Ticks;
    }
    value->SetTo(days, ticks);
    return value;
}

Bytes ReadBytes(std::string_view text, const CodecSettings& settings) {
    Arena memory;
    Cell cell;
    // Cell and arena end with this call, so nothing that points into them may be returned.
    FindDecoder(dtBlob, oidBytea, false)(text, cell, {settings, memory});
    return ToBytes(AsBytes(cell.Text()));
}

}  // namespace

Variant ReadText(std::string_view text, TDataType type, const CodecSettings& settings) {
    switch (std::uint16_t{type}) {
        case dtBoolean:
            return ReadBoolean(text);
        case dtInt16:
        case dtInt32:
        case dtInt64:
        case dtPgOid:
            return ReadInteger(text, type == dtPgOid);
        case dtPgSingle:
        case dtFloat:
            return ParseServerFloat(text);
        case dtPgNumeric:
        case dtPgNumericUnconstrained:
            return ReadNumeric(text);
        case dtCurrency:
            return ReadMoney(text, settings.Money);
        case dtBlob:
            return ToBytes(AsBytes(text));
        case dtPgDate:
        case dtPgTime:
        case dtPgTimeTZ:
        case dtPgTimeStamp:
        case dtPgTimeStampTZ:
            return ReadMoment(text, type, settings);
        default: {
            const auto object = TextToObject(text, type);
            // This comes before the check for an empty text, because a type without an object
            // takes an empty text as its value.
            if (!object) return text;
            if (Trim(text).empty()) RaiseInvalid(text, "is no value");
            if (const auto interval = object.As<TPgInterval>(); interval && settings.SqlIntervals) interval->ReadServerText(text);
            return object;
        }
    }
}

Variant ReadInnerText(std::string_view text, TDataType type, const CodecSettings& settings) {
    return type == dtBlob ? Variant(ReadBytes(text, settings)) : ReadText(text, type, settings);
}
