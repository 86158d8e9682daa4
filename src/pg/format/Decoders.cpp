/*
 * Turns values as the server sends them, in binary or text format, into the cells of a record.
 * FindDecoder picks a function by data type, type OID and format; each one is a reader that checks
 * and normalises the value, joined to a function that stores it. Where both formats are supported,
 * their readers give the same kind of result, so one store function serves both. Readers return
 * numbers, times or views, and a view shows either the incoming bytes or a copy in the arena of
 * the context. Malformed input raises EConvertError instead of giving a guess.
 */
#include "pg/format/Decoders.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <limits>
#include <optional>
#include <string>

#include "pg/gis/Ewkb.h"
#include "pg/gis/Wkt.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Bytes.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

namespace {

// A decoder is a reader for the wire type and format, and a function that stores what was read. Both are known when the
// decoder is chosen, so the compiler makes one straight function of them.
template <auto Read, auto Store> void Decode(std::string_view value, Cell& cell, const DecodeContext& context) {
    // A view that a reader returns must outlive this call, so readers return the value itself or
    // memory of context.Memory, not a view of a local buffer.
    Store(Read(value, context), cell, context);
}

[[noreturn]] void RaiseMalformed() { throw EConvertError("The server sent a malformed value"); }

void CheckSize(std::string_view value, std::size_t size) {
    if (value.size() != size) [[unlikely]]
        RaiseMalformed();
}

// The size has to match exactly, which also keeps LoadBE from reading beyond the value. The wire
// has the highest byte first.
template <class T> T LoadWhole(std::string_view value) {
    CheckSize(value, sizeof(T));
    return LoadBE<T>(value.data());
}

// The number has to fill the text: "12a", an empty text and a number too large for T raise.
template <class T> T ParseWhole(std::string_view value) {
    T number{};
    const char* end = value.data() + value.size();
    const auto [stop, error] = std::from_chars(value.data(), end, number);
    if (error != std::errc() || stop != end) [[unlikely]]
        RaiseMalformed();
    return number;
}

// The buffer belongs to the caller and dies with it, so its bytes move to the arena.
std::string_view KeepBytes(const ByteBuffer& bytes, const DecodeContext& context) {
    return context.Memory.Copy(AsText(bytes.Data()));
}
// Writes a parsed value in the binary format, so that a cell holds the same layout whichever
// format the value came in.
template <class Value> std::string_view WireOf(const Value& value, const DecodeContext& context) {
    ByteBuffer wire;
    value.WriteWire(wire);
    return KeepBytes(wire, context);
}

// Integers, floats, booleans

template <class T> std::int64_t BinaryInteger(std::string_view value, const DecodeContext&) { return LoadWhole<T>(value); }
std::int64_t TextInteger(std::string_view value, const DecodeContext&) { return ParseWhole<std::int64_t>(value); }
std::int64_t BinaryBool(std::string_view value, const DecodeContext&) { return LoadWhole<std::uint8_t>(value) != 0; }
std::int64_t TextBool(std::string_view value, const DecodeContext&) { return value.starts_with('t'); }
double BinaryFloat8(std::string_view value, const DecodeContext&) { return LoadWhole<double>(value); }
double TextFloat(std::string_view value, const DecodeContext&) {
    double number = 0;
    const char* end = value.data() + value.size();
    const auto [stop, error] = std::from_chars(value.data(), end, number);
    // A result out of range is no malformed text and goes on to the limit below. Infinity and NaN
    // are read by from_chars itself.
    if (stop != end || error == std::errc::invalid_argument) [[unlikely]]
        RaiseMalformed();
    if (error == std::errc()) [[likely]]
        return number;
    // A session that rounds its floats writes the largest one as 1.79769313486232e+308, which is more.
    constexpr double largest = std::numeric_limits<double>::max();
    return value.starts_with('-') ? -largest : largest;
}

// The double with the shortest text that names the float: 1.1, not 1.10000002384.
double BinaryFloat4(std::string_view value, const DecodeContext&) {
    constexpr std::array Powers = {1., 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9};
    constexpr double exactWhole = 1 << 24;
    const float single = LoadWhole<float>(value);
    // Zero keeps its sign this way, and infinities and NaN have no decimal to look for.
    if (single == 0 || !std::isfinite(single)) return single;
    // In this range a decimal with few digits is usually found without writing a text. Numbers
    // outside it, or without a match in the loop, take the slower way through to_chars.
    if (const double size = std::fabs(single); size < exactWhole && size >= 1e-3) {
        // A quotient of two exact numbers is the double nearest to that decimal.
        for (const double power : Powers) {
            // The first match has the fewest decimals. For the float nearest to 1.1 the power 1
            // gives 1, which is another float; the power 10 gives 11 / 10, which becomes the same
            // float again, so 1.1 is returned.
            const double decimal = std::nearbyint(single * power) / power;
            if (static_cast<float>(decimal) == single) return decimal;
        }
    }
    std::array<char, 32> text;
    const auto parse = [&](std::to_chars_result written) {
        return ParseWhole<double>({text.data(), static_cast<std::size_t>(written.ptr - text.data())});
    };
    // Without a precision, to_chars writes the shortest text that reads back as the same float,
    // and that text is then read as a double.
    double decimal = parse(std::to_chars(text.begin(), text.end(), single, std::chars_format::scientific));
    // For the server a text halfway between two floats names neither.
    const auto isHalfway = [&] {
        // Takes the next double beyond the decimal, away from the float. If that one rounds to
        // another float, the decimal sits on the very edge between the two and belongs to this one
        // merely by the rule for ties.
        return static_cast<float>(std::nextafter(decimal, decimal > single ? HUGE_VAL : -HUGE_VAL)) != single;
    };
    // Each round writes one more digit behind the point. The decimal comes closer to the float
    // with them and so leaves the edge, which ends the loop.
    for (int digits = 1; isHalfway(); ++digits) {
        decimal = parse(std::to_chars(text.begin(), text.end(), single, std::chars_format::scientific, digits));
    }
    return decimal;
}

// In cents, or whatever the smallest unit is.
std::int64_t BinaryMoney(std::string_view value, const DecodeContext& context) {
    // The setting tells the width, eight bytes or four. LoadWhole raises when the value has
    // another size than the setting says.
    return context.Settings.WideMoney ? LoadWhole<std::int64_t>(value) : LoadWhole<std::int32_t>(value);
}
// "-$1,234.56" or "($1,234.56)", with the marks of any country.
std::int64_t TextMoney(std::string_view value, const DecodeContext&) {
    std::string digits;
    // The sign goes in front before the number is parsed, so that the lowest 64-bit amount fits,
    // whose positive counterpart would not. "($1,234.56)" becomes "-123456".
    if (value.find_first_of("(-") != std::string_view::npos) digits = "-";
    std::ranges::copy_if(value, std::back_inserter(digits), IsDigit);
    return ParseWhole<std::int64_t>(digits);
}

void StoreInteger(std::int64_t value, Cell& cell, const DecodeContext&) { cell.SetInteger(value); }
void StoreNumber(double value, Cell& cell, const DecodeContext&) { cell.SetNumber(value); }
// An integer of cents means nothing without its unit, so the session's unit is stored next to it
// in the cell.
void StoreMoney(std::int64_t cents, Cell& cell, const DecodeContext& context) {
    cell.SetInteger(cents, static_cast<std::uint32_t>(context.Settings.Money.Unit));
}

// Numeric

std::string_view NumericWire(std::string_view value, const DecodeContext& context) {
    // Four 16-bit words come first, for the number of groups, the weight, the sign and the scale,
    // then two bytes for each group. 12.5 has two groups and takes 8 + 4 = 12 bytes. The first
    // test has to come first, since the second reads the count.
    if (value.size() < 8 || value.size() != 8 + std::size_t{LoadBE<std::uint16_t>(value.data())} * 2) RaiseMalformed();
    // The sign is the third word. Finite numbers have none above Negative and stay as they came,
    // without a copy; NaN and the infinities are read and written anew.
    if (LoadBE<std::uint16_t>(value.data() + 4) <= TPgNumeric::Negative) [[likely]]
        return value;
    TPgNumeric numeric;
    numeric.ReadWire(value);
    return WireOf(numeric, context);  // without the scale that the server gives infinity
}
std::string_view NumericWireOfText(std::string_view value, const DecodeContext& context) {
    TPgNumeric numeric(value);
    // std::identity makes find_if stop at the first group that is not zero.
    const auto zeros = std::ranges::find_if(numeric.Digits, std::identity()) - numeric.Digits.begin();  // the server sends none
    numeric.Digits.erase(numeric.Digits.begin(), numeric.Digits.begin() + zeros);
    // Each group removed lowers the weight by one, or the number would grow by 10000. The groups
    // 0, 0, 1234 with weight 0, which are 0.00001234, become 1234 with weight -2.
    numeric.Weight -= static_cast<std::int32_t>(zeros);
    return WireOf(numeric, context);
}

// Texts and bytes

std::string_view PlainText(std::string_view value, const DecodeContext& context) {
    // Without an encoding the bytes stay as they are, and the view needs no copy. StoreWideText
    // takes the result for UTF-8.
    if (!context.Settings.ClientEncoding) [[likely]]
        return value;
    return context.Memory.Copy(context.Settings.ClientEncoding->Decode(AsBytes(value), Encoding::Unmappable::Raise));
}
std::string_view FixedText(std::string_view value, const DecodeContext& context) {
    // The length is given because a plain literal would end at its zero byte. A value of blanks
    // alone becomes empty, as npos + 1 is 0.
    if (context.Settings.TrimFixedChar) value = value.substr(0, value.find_last_not_of(std::string_view(" \0", 2)) + 1);
    return PlainText(value, context);
}
std::string_view JsonbText(std::string_view value, const DecodeContext& context) {
    if (!value.starts_with('\1')) RaiseMalformed();  // the version of the format
    return PlainText(value.substr(1), context);
}
// Beyond ASCII the server's text of a "char" is an octal escape, and that of the zero byte is empty.
std::string_view CharText(std::string_view value, const DecodeContext& context) {
    CheckSize(value, 1);
    // As an unsigned number, since char may be signed and codes from 0x80 up would be negative.
    const auto code = static_cast<std::uint8_t>(value[0]);
    if (code == 0) return {};
    if (code < 0x80) return value;
    // Three octal digits of two, three and three bits: 0xE9 is written as \351.
    const char escape[]{'\\', static_cast<char>('0' + (code >> 6)), static_cast<char>('0' + (code >> 3 & 7)),
                        static_cast<char>('0' + (code & 7))};
    return context.Memory.Copy({escape, sizeof escape});
}
std::string_view BitText(std::string_view value, const DecodeContext& context) {
    if (value.size() < 4) RaiseMalformed();
    const std::size_t count = LoadBE<std::uint32_t>(value.data());
    value.remove_prefix(4);
    // Comes before the allocation, so a wrong count cannot ask for more memory than eight
    // characters for each byte received. Ten bits take (10 + 7) / 8 = 2 bytes.
    CheckSize(value, (count + 7) / 8);
    char* text = context.Memory.Allocate(count);
    // The first bit is the highest of its byte: bit 9 is in byte 1, shifted by 7 - 1 = 6.
    for (std::size_t i = 0; i < count; ++i) text[i] = static_cast<char>('0' + (value[i / 8] >> (7 - i % 8) & 1));
    return {text, count};
}

template <bool Braces> std::string_view UuidText(std::string_view value, const DecodeContext& context) {
    CheckSize(value, 16);
    // Room for 32 hex digits, 4 dashes and 2 braces. Without braces 36 characters are used.
    char* text = context.Memory.Allocate(38);
    char* to = text;
    if (Braces) *to++ = '{';
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) *to++ = '-';
        const auto byte = static_cast<std::uint8_t>(value[i]);
        *to++ = "0123456789abcdef"[byte >> 4];
        *to++ = "0123456789abcdef"[byte & 15];
    }
    if (Braces) *to++ = '}';
    return {text, static_cast<std::size_t>(to - text)};
}
std::string_view BinaryGuid(std::string_view value, const DecodeContext& context) {
    return context.Settings.UuidWithBraces ? UuidText<true>(value, context) : UuidText<false>(value, context);
}
std::string_view TextGuid(std::string_view value, const DecodeContext& context) {
    // The server's text has no braces. One that has them already, or an empty one, is left alone
    // so that it does not get a second pair.
    if (!context.Settings.UuidWithBraces || value.empty() || value.starts_with('{')) return value;
    return context.Memory.Copy("{" + std::string(value) + "}");
}

std::string_view RawBytes(std::string_view value, const DecodeContext&) { return value; }

std::string_view HexBytes(std::string_view value, const DecodeContext& context) {
    char* bytes = context.Memory.Allocate(value.size() / 2);
    const std::size_t count = DecodeHex(value, {reinterpret_cast<std::byte*>(bytes), value.size() / 2});
    // Catches characters that are no hex digits, and an odd length as well: three digits give at
    // most one byte, and 2 is not 3.
    if (count * 2 != value.size()) RaiseMalformed();
    return {bytes, count};
}
// A backslash is doubled, other bytes may come as three octal digits behind one.
std::string_view EscapedBytes(std::string_view value, const DecodeContext& context) {
    // Unescaping does not lengthen a value, so its own size is enough.
    char* bytes = context.Memory.Allocate(value.size());
    char* to = bytes;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (value[i] != '\\') {
            *to++ = value[i];
        } else if (value.substr(i + 1).starts_with('\\')) {
            *to++ = '\\';
            // Skips the second backslash, which would otherwise start an escape of its own.
            ++i;
        } else {
            unsigned code = 0;
            const char* digits = value.data() + i + 1;
            // A backslash and three digits need four characters. The length is tested first, so
            // from_chars does not read beyond the value, and it must stop right behind the third
            // digit.
            if (value.size() - i < 4 || std::from_chars(digits, digits + 3, code, 8).ptr != digits + 3) RaiseMalformed();
            *to++ = static_cast<char>(code);
            // The loop itself moves on by the fourth character.
            i += 3;
        }
    }
    return {bytes, static_cast<std::size_t>(to - bytes)};
}
std::string_view TextBytes(std::string_view value, const DecodeContext& context) {
    // The two forms cannot be confused: in the escaped one a backslash is followed by another or
    // by a digit, not by an x.
    return value.starts_with("\\x") ? HexBytes(value.substr(2), context) : EscapedBytes(value, context);
}

void StoreSlice(std::string_view value, Cell& cell, const DecodeContext&) { cell.SetSlice(value); }
void StoreWideText(std::string_view value, Cell& cell, const DecodeContext& context) {
    // The wide text is a local string, so the cell gets a copy in the arena. The slice is measured
    // in bytes, two for each unit of UTF-16.
    const std::u16string wide = DecodeUtf8(value);
    cell.SetSlice(context.Memory.Copy({reinterpret_cast<const char*>(wide.data()), wide.size() * sizeof(char16_t)}));
}

// Dates and times

// What the server can mean. Beyond it, sums with an offset would overflow.
constexpr std::int64_t MinTicks = -211'813'488'000'000'000;   // 4714-11-24 BC
constexpr std::int64_t MaxTicks = 9'223'371'331'200'000'000;  // the start of the year 294277
// MinDays is the day of MinTicks: 2,451,545 days of 86,400 seconds are 211,813,488,000 seconds.
// MaxDays lies far beyond MaxTicks, since dates reach further than time stamps.
constexpr std::int32_t MinDays = -2'451'545, MaxDays = 2'145'031'948;

// Old servers may count seconds as floats.
std::int64_t LoadTicks(const char* from, const CodecSettings& settings) {
    if (settings.IntegerDateTimes) [[likely]]
        return LoadBE<std::int64_t>(from);
    const double seconds = LoadBE<double>(from);
    if (std::isinf(seconds)) return seconds > 0 ? PgInfinity : PgMinusInfinity;
    // Written as a negation so that NaN, for which each comparison fails, is refused too. The
    // limit keeps the conversion to integers below from overflowing.
    if (!(std::fabs(seconds) < static_cast<double>(MaxTicks) / 1e6)) RaiseMalformed();
    // Days are split off first, because a double cannot hold the microseconds of distant years
    // exactly. With floor the rest is not negative: -1.5 seconds are day -1 and 86398.5 seconds,
    // which add up to -1,500,000 ticks.
    const double days = std::floor(seconds / 86400);
    return static_cast<std::int64_t>(days) * PgDayTicks + std::llrint((seconds - days * 86400) * 1e6);
}

// Before day zero the time of day counts away from zero, as in a TDateTime: 06:00 on day -1 is
// -1.25, not -0.75.
double DayCount(std::int64_t daysSince2000, double timeOfDay) {
    const auto days = static_cast<double>(daysSince2000 + (DayOf2000 - DayOf1899));
    return days < 0 ? days - timeOfDay : days + timeOfDay;
}

bool IsInfiniteDate(std::int32_t days) { return days == PgDateInfinity || days == PgDateMinusInfinity; }

std::int32_t BinaryDate(std::string_view value, const DecodeContext&) {
    const auto days = LoadWhole<std::int32_t>(value);
    // The infinities lie outside the range of days and have to be let through first.
    if (!IsInfiniteDate(days) && (days < MinDays || days > MaxDays)) [[unlikely]]
        RaiseMalformed();
    return days;
}
std::int32_t TextDate(std::string_view value, const DecodeContext& context) { return ParseDate(value, context.Settings); }

void StoreDate(std::int32_t days, Cell& cell, const DecodeContext&) {
    // Infinite dates are stored as the infinities of time stamps, so a reader of the cell must
    // test for them before it takes the integer for a day.
    if (IsInfiniteDate(days)) [[unlikely]]
        return cell.SetInteger(days > 0 ? PgInfinity : PgMinusInfinity);
    // Days are counted here with 0001-01-01 as day 1, the numbering that FirstTick uses too.
    cell.SetInteger(std::int64_t{days} + DayOf2000);
}
void StoreDateNumber(std::int32_t days, Cell& cell, const DecodeContext&) {
    if (IsInfiniteDate(days)) return cell.SetNumber(days > 0 ? HUGE_VAL : -HUGE_VAL);
    cell.SetNumber(DayCount(days, 0));
}

// What the readers of times give. Ticks are microseconds since midnight, from 0 up to and
// including a whole day, as 24:00 is a time of its own.
struct TimeOfDay {
    std::int64_t Ticks;
    // Empty for a time without a zone, which differs from a zone of 0.
    std::optional<std::int32_t> Zone;  // seconds east
};

template <bool Zoned> TimeOfDay BinaryTime(std::string_view value, const DecodeContext& context) {
    CheckSize(value, Zoned ? 12 : 8);
    const std::int64_t ticks = LoadTicks(value.data(), context.Settings);
    const auto west = Zoned ? LoadBE<std::int32_t>(value.data() + 8) : 0;
    // Equal to a whole day is allowed, for 24:00. The zone has to be less than a day either way.
    if (ticks < 0 || ticks > PgDayTicks || west <= -86400 || west >= 86400) [[unlikely]]
        RaiseMalformed();
    // The wire counts seconds west of UTC and the cell seconds east, hence the sign: -3600 becomes
    // 3600 for an hour east.
    return {ticks, Zoned ? std::optional(-west) : std::nullopt};
}
TimeOfDay TextTime(std::string_view value, const DecodeContext& context) {
    const ParsedTimeStamp parsed = ParseTime(value, context.Settings);
    return {parsed.Ticks, parsed.ZoneSeconds};
}

// The same moment in the zone that values are shown in. Some keep their own: 24:00 has no other name there, and a cell has room
// for whole minutes.
TimeOfDay ShownTime(TimeOfDay time, const DecodeContext& context) {
    const auto zone = time.Zone.value_or(0);
    const bool hasRoom = zone % 60 == 0 && std::abs(zone / 60) < Cell::UtcZone;
    if (!time.Zone || time.Ticks == PgDayTicks || !hasRoom) return time;
    // 10:00 at two hours east, shown in UTC, is shifted by 0 - 7200 seconds and becomes 08:00.
    return {ShiftTimeOfDay(time.Ticks, context.Settings.ShownZoneOffset - zone), context.Settings.ShownZoneOffset};
}

void StoreTime(TimeOfDay time, Cell& cell, const DecodeContext& context) {
    const auto shown = ShownTime(time, context);
    // An offset to the west is negative and wraps in the unsigned field, so a reader has to cast
    // it back to a signed number.
    cell.SetInteger(shown.Ticks, static_cast<std::uint32_t>(shown.Zone.value_or(0)));
    // The original zone is kept when the shown one replaced it. Zones differ only if the value had
    // one, so the dereference is valid. Adding UtcZone to the minutes keeps the sum above 0,
    // because ShownTime has checked their range: two hours east is UtcZone + 120.
    if (time.Zone != shown.Zone) cell.OwnZone = static_cast<std::uint16_t>(Cell::UtcZone + *time.Zone / 60);
}
void StoreTimeNumber(TimeOfDay time, Cell& cell, const DecodeContext& context) {
    // A fraction of a day: 06:00 is 0.25 and 24:00 is 1. The zone is not stored.
    cell.SetNumber(static_cast<double>(ShownTime(time, context).Ticks) / static_cast<double>(PgDayTicks));
}

// Microseconds since 2000-01-01, of UTC when the type has a time zone.
std::int64_t BinaryTimeStamp(std::string_view value, const DecodeContext& context) {
    CheckSize(value, 8);
    const std::int64_t ticks = LoadTicks(value.data(), context.Settings);
    // MaxTicks itself is excluded. The infinities are outside these limits and pass by their own
    // test.
    if ((ticks < MinTicks || ticks >= MaxTicks) && !IsInfiniteTicks(ticks)) [[unlikely]]
        RaiseMalformed();
    return ticks;
}
std::int64_t TextTimeStamp(std::string_view value, const DecodeContext& context) {
    const ParsedTimeStamp parsed = ParseTimeStamp(value, context.Settings);
    // Returned before the sum below, which an infinity would overflow.
    if (IsInfiniteTicks(parsed.Ticks)) return parsed.Ticks;
    // Keeps the product below from overflowing. On the last day allowed there is still room for
    // the time of day and the offset.
    if (parsed.Days > MaxTicks / PgDayTicks) RaiseMalformed();
    // The offset is subtracted to get to UTC: 12:00 at two hours east is 10:00.
    return parsed.Days * PgDayTicks + parsed.Ticks - parsed.ZoneSeconds.value_or(0) * std::int64_t{1'000'000};
}

constexpr std::int64_t FirstTick = (1 - std::int64_t{DayOf2000}) * PgDayTicks;      // 0001-01-01 00:00
constexpr std::int64_t EndTick = (3652060 - std::int64_t{DayOf2000}) * PgDayTicks;  // 10000-01-01 00:00

// The fields of a time stamp, packed as PackTimeStamp does it.
std::int64_t PackTicks(std::int64_t ticks) {
    // The arithmetic below is for years 1 to 9999, in unsigned numbers. Other years and the
    // infinities go to PackFarTicks.
    if (ticks < FirstTick || ticks >= EndTick) [[unlikely]]
        return PackFarTicks(ticks);
    const auto sinceFirst = static_cast<std::uint64_t>(ticks - FirstTick);
    const auto days = static_cast<std::uint32_t>(sinceFirst / PgDayTicks);
    const std::uint64_t ticksOfDay = sinceFirst % PgDayTicks;
    const auto seconds = static_cast<std::uint32_t>(ticksOfDay / 1'000'000);

    // Years begin in March here, and quarters of a day make all centuries, and all years of one, equally long.
    const std::uint32_t quarters = (days + 306) * 4 + 3;
    // A century has 146097 quarters of a day on average, and a year 1461. Setting the lowest two
    // bits moves to the last quarter of the day, so that the division by 1461 finds the right
    // year. For 2000-01-01, days is 730119 and quarters 2921703, which gives century 19 and 145863
    // quarters within it.
    const std::uint32_t century = quarters / 146097, centuryQuarters = quarters % 146097 | 3;
    const std::uint32_t yearOfCentury = centuryQuarters / 1461, dayOfYear = centuryQuarters % 1461 / 4;
    // Months of 31, 30, 31, 30 and 31 days make 153, a pattern that repeats from March on. In the
    // example the year of the century is 99 and the day 306, which gives month 10 and day 306 -
    // 306 + 1 = 1.
    const std::uint32_t month = (dayOfYear * 5 + 2) / 153, day = dayOfYear - (month * 153 + 2) / 5 + 1;
    // Months count from 0 for March, so 10 and 11 are January and February and belong to the next
    // calendar year: 1900 + 99 + 1 is 2000, and month 10 - 9 is 1.
    const bool endsYear = month >= 10;
    const std::uint32_t year = century * 100 + yearOfCentury + endsYear;
    return PackTimeStamp(static_cast<int>(year), static_cast<int>(endsYear ? month - 9 : month + 3), static_cast<int>(day),
                         static_cast<int>(seconds / 3600), static_cast<int>(seconds / 60 % 60), static_cast<int>(seconds % 60),
                         static_cast<int>(ticksOfDay % 1'000'000));
}

template <bool Zoned> std::int64_t LocalTicks(std::int64_t ticks, const DecodeContext& context) {
    // An infinity must not be moved, or it would overflow or look like a finite moment.
    if (!Zoned || IsInfiniteTicks(ticks)) return ticks;
    return ticks + context.Settings.ShownZoneOffset * std::int64_t{1'000'000};
}

// The ticks stay in UTC and the offset goes beside them, so the reader of the cell does the shift.
// The two functions below shift before they store.
template <bool Zoned> void StoreTimeStamp(std::int64_t ticks, Cell& cell, const DecodeContext& context) {
    cell.SetInteger(ticks, Zoned ? static_cast<std::uint32_t>(context.Settings.ShownZoneOffset) : 0);
}
template <bool Zoned> void StoreSQLTimeStamp(std::int64_t ticks, Cell& cell, const DecodeContext& context) {
    // The packed fields are those of the local time, and the cell does not tell which offset was
    // applied.
    cell.SetInteger(PackTicks(LocalTicks<Zoned>(ticks, context)));
}
template <bool Zoned> void StoreDateTime(std::int64_t ticks, Cell& cell, const DecodeContext& context) {
    if (IsInfiniteTicks(ticks)) return cell.SetNumber(ticks > 0 ? HUGE_VAL : -HUGE_VAL);
    const std::int64_t local = LocalTicks<Zoned>(ticks, context);
    // Days and time of day are taken apart because DayCount needs them separately: 18:00 on
    // 2000-01-01 is day 0 and 0.75.
    const auto [days, timeOfDay] = SplitTicks(local);
    cell.SetNumber(DayCount(days, static_cast<double>(timeOfDay) / static_cast<double>(PgDayTicks)));
}
void StoreTimeAsTimeStamp(TimeOfDay time, Cell& cell, const DecodeContext& context) {
    StoreTime(time, cell, context);
    // StoreTime has to run first: it leaves the shown ticks in the cell, and its zones remain
    // there. Tick zero is the start of 2000-01-01, so that is the date packed with the time, and
    // 24:00 becomes midnight of the next day.
    cell.Integer = PackTicks(cell.Integer);
}

std::string_view BinaryInterval(std::string_view value, const DecodeContext& context) {
    CheckSize(value, 16);
    // The time comes first, then the days at byte 8 and the months at byte 12. With integer times
    // this is the layout that cells keep; a time in float seconds is read and written anew.
    if (context.Settings.IntegerDateTimes) return value;
    const TPgInterval interval(LoadBE<std::int32_t>(value.data() + 12), LoadBE<std::int32_t>(value.data() + 8),
                               LoadBE<double>(value.data()));
    return WireOf(interval, context);
}
std::string_view TextInterval(std::string_view value, const DecodeContext& context) {
    TPgInterval interval;
    interval.ReadServerText(value);
    return WireOf(interval, context);
}

// Geometric values: floats in a row

ByteBuffer ReadFloats(std::string_view text) {
    constexpr std::string_view Marks = "()[]{}<>, ";
    ByteBuffer floats;
    while (true) {
        // At the end of the text find_first_not_of gives npos, which min turns into the rest of
        // the text.
        text.remove_prefix(std::min(text.find_first_not_of(Marks), text.size()));
        if (text.empty()) return floats;
        const std::string_view number = text.substr(0, text.find_first_of(Marks));
        floats.AppendBE<double>(ParseWhole<double>(number));
        text.remove_prefix(number.size());
    }
}

template <std::size_t Count> std::string_view BinaryFloats(std::string_view value, const DecodeContext&) {
    CheckSize(value, Count * sizeof(double));
    return value;
}
template <std::size_t Count> std::string_view TextFloats(std::string_view value, const DecodeContext& context) {
    // The size check of the binary format counts the floats as well: a circle with two numbers has
    // 16 bytes instead of 24 and raises.
    return BinaryFloats<Count>(KeepBytes(ReadFloats(value), context), context);
}

// Any number of points, which are counted in front. Before the count a path says whether it is closed.
template <bool IsPath> std::string_view BinaryPoints(std::string_view value, const DecodeContext&) {
    constexpr std::size_t pointSize = 2 * sizeof(double), head = IsPath ? 5 : 4;
    if (value.size() < head) RaiseMalformed();
    // The count is in the last four bytes of the head, at byte 1 for a path and at byte 0 for a
    // polygon. A path of two points has 5 + 2 * 16 = 37 bytes.
    CheckSize(value, head + LoadBE<std::uint32_t>(value.data() + head - 4) * pointSize);
    return value;
}
template <bool IsPath> std::string_view TextPoints(std::string_view value, const DecodeContext& context) {
    const ByteBuffer floats = ReadFloats(value);
    ByteBuffer wire;
    // An open path is written in square brackets; with another start it counts as closed.
    if (IsPath) wire.AppendBE<std::uint8_t>(!value.starts_with('['));
    // A point takes 16 bytes. With an odd number of floats the division leaves 8 bytes uncounted,
    // and BinaryPoints raises for them.
    wire.AppendBE<std::int32_t>(static_cast<std::int32_t>(floats.Size() / 16));
    wire.Append(floats.Data());
    return BinaryPoints<IsPath>(KeepBytes(wire, context), context);
}

// Geometries: as text, whatever format they came in, with all digits, since the program has nothing else of them

std::string_view GeometryText(const TPgGisBaseGeom& geometry, const DecodeContext& context) {
    // WKT is made as a temporary string, so the cell needs a copy in the arena.
    return context.Memory.Copy(WriteWkt(geometry, 0));
}
std::string_view BinaryGeometry(std::string_view value, const DecodeContext& context) {
    return GeometryText(ReadEwkb(AsBytes(value)), context);
}
std::string_view TextGeometry(std::string_view value, const DecodeContext& context) {
    // The text format of a geometry is the binary one in hex digits, not WKT.
    return GeometryText(ReadHexEwkb(value), context);
}

// Choosing

struct Format {
    // Either may be nullptr, when values cannot be read in that format.
    Decoder Binary, Text;
};
template <auto ReadBinary, auto ReadText, auto Store> constexpr Format For{&Decode<ReadBinary, Store>, &Decode<ReadText, Store>};
template <auto Store> constexpr Format OnlyText{nullptr, &Decode<PlainText, Store>};

// Texts have the same bytes in both formats but for a few types.
template <auto Store> Format FormatOfText(std::uint32_t typeOid) {
    // Chosen by the type of the column, as the data type says no more than that a text is wanted.
    // A uuid read as a text has no braces, whatever UuidWithBraces says; that setting is for
    // dtGuid.
    switch (typeOid) {
        case oidBpChar:
            return For<FixedText, FixedText, Store>;
        case oidBytea:
            return For<RawBytes, TextBytes, Store>;
        case oidChar:
            return For<CharText, PlainText, Store>;
        case oidJsonb:
            return For<JsonbText, PlainText, Store>;
        case oidBit:
        case oidVarBit:
            return For<BitText, PlainText, Store>;
        case oidUuid:
            return For<UuidText<false>, PlainText, Store>;
        case oidText:
        case oidVarChar:
        case oidName:
        case oidJson:
        case oidUnknown:
        case oidRefCursor:
        case oidVoid:
            return For<PlainText, PlainText, Store>;
        default:  // oidXml, too: in binary form the server writes the client's encoding in front
            return OnlyText<Store>;
    }
}

// All others. One type stands for its family, but for dates, times and shapes.
struct KnownFormat {
    TDataType Type;
    std::uint32_t TypeOid;  // 0 for any
    Format Decoders;
};
// The store function decides what the cell holds, even within one data type: for dtFloat it is a
// double, an integer of cents for oidMoney, and the wire form for oidNumeric. Readers of cells
// have to agree with this table.
constexpr KnownFormat Formats[] = {
    {dtInt64, oidInt2, For<BinaryInteger<std::int16_t>, TextInteger, StoreInteger>},
    {dtInt64, oidInt4, For<BinaryInteger<std::int32_t>, TextInteger, StoreInteger>},
    {dtInt64, oidInt8, For<BinaryInteger<std::int64_t>, TextInteger, StoreInteger>},
    {dtInt64, oidOid, For<BinaryInteger<std::uint32_t>, TextInteger, StoreInteger>},
    {dtFloat, oidFloat4, For<BinaryFloat4, TextFloat, StoreNumber>},
    {dtFloat, oidFloat8, For<BinaryFloat8, TextFloat, StoreNumber>},
    {dtFloat, oidMoney, For<BinaryMoney, TextMoney, StoreMoney>},
    {dtFloat, oidNumeric, For<NumericWire, NumericWireOfText, StoreSlice>},
    {dtBCD, oidNumeric, For<NumericWire, NumericWireOfText, StoreSlice>},
    {dtPgNumeric, oidNumeric, For<NumericWire, NumericWireOfText, StoreSlice>},
    {dtBoolean, oidBool, For<BinaryBool, TextBool, StoreInteger>},
    {dtBlob, oidBytea, For<RawBytes, TextBytes, StoreSlice>},
    {dtGuid, oidUuid, For<BinaryGuid, TextGuid, StoreSlice>},

    {dtDate, oidDate, For<BinaryDate, TextDate, StoreDateNumber>},
    {dtPgDate, oidDate, For<BinaryDate, TextDate, StoreDate>},
    {dtTime, oidTime, For<BinaryTime<false>, TextTime, StoreTimeNumber>},
    {dtSQLTimeStamp, oidTime, For<BinaryTime<false>, TextTime, StoreTimeAsTimeStamp>},
    {dtPgTime, oidTime, For<BinaryTime<false>, TextTime, StoreTime>},
    {dtTime, oidTimeTZ, For<BinaryTime<true>, TextTime, StoreTimeNumber>},
    {dtSQLTimeStamp, oidTimeTZ, For<BinaryTime<true>, TextTime, StoreTimeAsTimeStamp>},
    {dtPgTime, oidTimeTZ, For<BinaryTime<true>, TextTime, StoreTime>},
    {dtDateTime, oidTimeStamp, For<BinaryTimeStamp, TextTimeStamp, StoreDateTime<false>>},
    {dtSQLTimeStamp, oidTimeStamp, For<BinaryTimeStamp, TextTimeStamp, StoreSQLTimeStamp<false>>},
    {dtPgTimeStamp, oidTimeStamp, For<BinaryTimeStamp, TextTimeStamp, StoreTimeStamp<false>>},
    {dtDateTime, oidTimeStampTZ, For<BinaryTimeStamp, TextTimeStamp, StoreDateTime<true>>},
    {dtSQLTimeStamp, oidTimeStampTZ, For<BinaryTimeStamp, TextTimeStamp, StoreSQLTimeStamp<true>>},
    {dtPgTimeStamp, oidTimeStampTZ, For<BinaryTimeStamp, TextTimeStamp, StoreTimeStamp<true>>},
    {dtPgInterval, oidInterval, For<BinaryInterval, TextInterval, StoreSlice>},

    {dtPgPoint, 0, For<BinaryFloats<2>, TextFloats<2>, StoreSlice>},
    {dtPgLSeg, 0, For<BinaryFloats<4>, TextFloats<4>, StoreSlice>},
    {dtPgBox, 0, For<BinaryFloats<4>, TextFloats<4>, StoreSlice>},
    {dtPgCircle, 0, For<BinaryFloats<3>, TextFloats<3>, StoreSlice>},
    {dtPgLine, 0, For<BinaryFloats<3>, TextFloats<3>, StoreSlice>},
    {dtPgPath, 0, For<BinaryPoints<true>, TextPoints<true>, StoreSlice>},
    {dtPgPolygon, 0, For<BinaryPoints<false>, TextPoints<false>, StoreSlice>},
    {dtPgGeometry, 0, For<BinaryGeometry, TextGeometry, StoreSlice>},
    {dtPgArray, 0, OnlyText<StoreSlice>},
    {dtVector, 0, OnlyText<StoreSlice>},
    {dtObject, 0, OnlyText<StoreSlice>},
};
// A shape is looked up by its own type with any OID, so it needs exactly one row. A new shape
// without one, or with two, fails to compile here.
static_assert(HoldForAll([](TDataType type) {
                  return FamilyOf(type) != PgFamily::Shape || std::ranges::count(Formats, type, &KnownFormat::Type) == 1;
              }),
              "a shape has no decoders");

Format FindFormat(TDataType type, std::uint32_t typeOid) {
    const auto family = FamilyOf(type);
    if (family == PgFamily::Text) return FormatOfText<StoreSlice>(typeOid);
    if (family == PgFamily::WideText) return FormatOfText<StoreWideText>(typeOid);
    // These types differ in how they are stored, so the row must name the very type. For the rest
    // a row of the same family will do: an integer type finds the rows of dtInt64.
    const bool isAlone = family == PgFamily::Moment || family == PgFamily::ServerMoment || family == PgFamily::Shape;
    for (const auto& known : Formats) {
        const bool isOfType = isAlone ? known.Type == type : FamilyOf(known.Type) == family;
        if (isOfType && (known.TypeOid == typeOid || known.TypeOid == 0)) return known.Decoders;
    }
    // Both decoders are nullptr for a pair that has no row.
    return {};
}

}  // namespace

// The caller has to check for nullptr, which means that this type and OID cannot be read in the
// format asked for. A text type with oidXml has a decoder for the text format but none for the
// binary one.
Decoder FindDecoder(TDataType type, std::uint32_t typeOid, bool binary) {
    const auto format = FindFormat(type, typeOid);
    return binary ? format.Binary : format.Text;
}
