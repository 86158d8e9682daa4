/*
 * Converts calendar fields, day counts, SQL time stamps and text to and from a pair of days and
 * ticks. The setters pass their input through the encoders, which raise EConvertError for a field
 * out of range, and all end in SetTo. HasDate and HasTime let the derived types share this code: a
 * part that the type lacks is stored as 0. Infinity is a marker and no real day or time, so the
 * conversions here test for it before they decode.
 */
#include "pg/values/TimeStamp.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>

#include "pg/values/TimeStampText.h"
#include "runtime/Error.h"

namespace {

constexpr std::int64_t TicksPerSecond = 1'000'000;

void CheckField(int value, int low, int high, const char* message) {
    if (value < low || value > high) throw EConvertError(message);
}

}  // namespace

std::int32_t EncodePgDate(const DateTimeFields& date) {
    // Year 0 is 1 BC, so -4713 is 4714 BC, where November 24 is the first day taken. This comes
    // before the month check, so month 0 of that year raises the error about size.
    const bool isTooEarly = date.Year < -4713 || (date.Year == -4713 && date.Month * 100 + date.Day < 1124);
    if (isTooEarly || date.Year > 5874897) throw EConvertError("Value is either too large or too small for PgTimeStamp");
    CheckField(date.Month, 1, 12, "Month is out of range");
    // The month has to be checked by now, since DaysInMonth depends on it.
    CheckField(date.Day, 1, DaysInMonth(date.Year, date.Month), "Day is out of range");
    return DayNumber(date.Year, date.Month, date.Day) - DayOf2000;
}

// Refuses 24:00 and second 60. 01:02:03.5 is 3723 seconds and gives 3'723'500'000.
std::int64_t EncodePgTime(const DateTimeFields& time) {
    CheckField(time.Hour, 0, 23, "Hour is out of range");
    CheckField(time.Minute, 0, 59, "Minute is out of range");
    CheckField(time.Second, 0, 59, "Second is out of range");
    CheckField(time.Microsecond, 0, 999999, "Microsecond is out of range");
    return ((time.Hour * 60 + time.Minute) * 60 + time.Second) * TicksPerSecond + time.Microsecond;
}

// Needs finite values. Ticks of PgDayTicks come out as hour 24, which EncodePgTime does not take
// back.
DateTimeFields DecodePgTimeStamp(std::int32_t days, std::int64_t ticks) {
    DateTimeFields fields = DateOfDay(days + DayOf2000);
    const int seconds = static_cast<int>(ticks / TicksPerSecond);
    fields.Hour = seconds / 3600;
    fields.Minute = seconds / 60 % 60;
    fields.Second = seconds % 60;
    fields.Microsecond = static_cast<int>(ticks % TicksPerSecond);
    return fields;
}

DaysAndTicks EncodePgTimeStamp(DateTime value) {
    constexpr double maxDays = 2'147'000'000;  // dates go that far
    // Written as a negation so that NaN, which is not less than anything, is refused too.
    if (!(std::fabs(value.Days) < maxDays)) throw EConvertError("Value is either too large or too small for PgTimeStamp");
    const auto fields = DecodeDateTimeExactly(value);
    return {DayNumber(fields.Year, fields.Month, fields.Day) - DayOf2000, EncodePgTime(fields)};
}

std::int64_t ShiftTimeOfDay(std::int64_t ticks, std::int32_t seconds) {
    // The day that SplitTicks carries is dropped: 23:00 moved by 7200 is 01:00.
    return ticks == PgDayTicks ? ticks : SplitTicks(ticks + seconds * TicksPerSecond).Ticks;
}

void ShiftTimeStampBySeconds(std::int32_t& days, std::int64_t& ticks, std::int32_t seconds) {
    const auto shifted = SplitTicks(ticks + seconds * TicksPerSecond);
    days += shifted.Days;
    ticks = shifted.Ticks;
}

std::optional<std::int32_t> TCustomPgTimeStamp::GetZone() const {
    // What a text said wins over the type, until a SetTo without isZoned clears it.
    return isZoned_.value_or(HasTimeZone) ? std::optional(TimeZoneOffset) : std::nullopt;
}

// Leaves TimeZoneOffset alone; a setter that knows the zone has to store it itself.
void TCustomPgTimeStamp::SetTo(std::int32_t days, std::int64_t ticks, std::optional<bool> isZoned) {
    Days = days;
    Ticks = ticks;
    isZoned_ = isZoned;
    SetIsNull(false);
}

std::strong_ordering Compare(const TCustomPgTimeStamp& a, const TCustomPgTimeStamp& b) {
    const int infinity = FindInfinity(a.Days, a.Ticks), other = FindInfinity(b.Days, b.Ticks);
    // A date has its infinity in Days and a time stamp in Ticks, with Days possibly 0. Compared as
    // plain pairs, such a time stamp would come before 2001.
    if (infinity != 0 || other != 0) return infinity <=> other;
    return std::tie(a.Days, a.Ticks) <=> std::tie(b.Days, b.Ticks);
}

std::string TCustomPgTimeStamp::Format(std::string_view pattern) const {
    // Goes by the type and not by GetZone, so a zone known just from a text is not printed.
    return FormatTimeStamp(Days, Ticks, HasTimeZone ? std::optional(TimeZoneOffset) : std::nullopt, pattern);
}

std::string TCustomPgTimeStamp::GetAsString() const {
    return Format(!HasDate() ? "tt.zzzzzz" : HasTime() ? "ddddd tt" : "ddddd");
}

std::string TCustomPgTimeStamp::GetServerText() const {
    std::string pattern = !HasDate() ? "tt" : HasTime() ? "ddddd tt" : "ddddd";
    // A fraction of 678900 loses two zeros and adds ".zzzz". Zero must stay out, as the loop would
    // never end on it.
    if (auto fraction = Ticks % TicksPerSecond; fraction != 0) {
        std::size_t places = 6;
        for (; fraction % 10 == 0; fraction /= 10) --places;
        pattern.append(1, '.').append(places, 'z');
    }
    return Format(pattern);
}

// What a day count cannot hold becomes its first or last moment.
DateTime TCustomPgTimeStamp::GetAsDateTime() const {
    constexpr double first = -693593.99999999, last = 2958465.99999999;
    if (const int infinity = FindInfinity(Days, Ticks)) return {infinity > 0 ? last : first};
    const double day = HasDate() ? static_cast<double>(Days) + (DayOf2000 - DayOf1899) : 0,
                 time = static_cast<double>(Ticks) / static_cast<double>(PgDayTicks);
    // Before day 0 the time is subtracted, since the fraction counts away from zero there: day -1
    // at 06:00 is -1.25.
    return {std::clamp(day < 0 ? day - time : day + time, first, last)};
}

void TCustomPgTimeStamp::SetAsDateTime(DateTime value) {
    const auto [days, ticks] = EncodePgTimeStamp(value);
    SetTo(HasDate() ? days : 0, HasTime() ? ticks : 0);
}

TSQLTimeStamp TCustomPgTimeStamp::GetAsSQLTimeStamp() const {
    constexpr TSQLTimeStamp earliest{1, 1, 1, 0, 0, 0, 0}, latest{9999, 12, 31, 23, 59, 59, 999999};
    if (const int infinity = FindInfinity(Days, Ticks)) return infinity > 0 ? latest : earliest;
    auto fields = GetFields();
    if (!HasDate()) fields.Year = fields.Month = fields.Day = 0;
    // Without the test of HasDate, the zero year just given to a time would turn it into the
    // earliest date.
    if (HasDate() && fields.Year < 1) return earliest;
    return fields.Year > 9999 ? latest : ToSQLTimeStamp(fields);
}

void TCustomPgTimeStamp::SetAsSQLTimeStamp(const TSQLTimeStamp& value) {
    // The date is not encoded for a time, so its zero month and day raise nothing.
    SetTo(HasDate() ? EncodePgDate(FieldsOf(value)) : 0, HasTime() ? EncodePgTime(FieldsOf(value)) : 0);
}

void TPgTimeStamp::SetAsString(std::string_view text) {
    ParsedTimeStamp parsed = ParseTimeStamp(text);
    TimeZoneOffset = GetUtcOffsetSeconds();
    // With local time at 7200, 10:00+05:30 moves by 7200 - 19800 and becomes 06:30. Infinity is
    // read without a zone and so is never moved.
    if (parsed.ZoneSeconds) ShiftTimeStampBySeconds(parsed.Days, parsed.Ticks, TimeZoneOffset - *parsed.ZoneSeconds);
    SetTo(parsed.Days, parsed.Ticks, parsed.ZoneSeconds.has_value());
}

void TPgDate::SetAsString(std::string_view text) { SetTo(ParseDate(text), 0); }

void TPgTime::SetAsString(std::string_view text) {
    const ParsedTimeStamp parsed = ParseTime(text);
    // Unlike a time stamp, a time stays as written and takes over the zone of the text.
    TimeZoneOffset = parsed.ZoneSeconds.value_or(GetUtcOffsetSeconds());
    SetTo(0, parsed.Ticks, parsed.ZoneSeconds.has_value());
}

std::optional<std::int32_t> TPgTime::GetOwnZone() const {
    const auto shown = GetZone();
    // The remembered zone is valid while both the ticks and the shown zone equal those stored by
    // SetOwnZone; after a change of either, the shown zone is the answer.
    const bool isUnchanged = shown && own_ && own_->Ticks == Ticks && own_->ShownZone == *shown;
    return isUnchanged ? own_->Zone : shown;
}
