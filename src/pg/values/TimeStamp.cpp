#include "pg/values/TimeStamp.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "pg/values/TimeStampText.h"
#include "runtime/Error.h"

namespace {

constexpr std::int64_t TicksPerSecond = 1'000'000;

void CheckField(int value, int low, int high, const char* message) {
    if (value < low || value > high) throw EConvertError(message);
}

constexpr TSQLTimeStamp EarliestTimeStamp{1, 1, 1, 0, 0, 0, 0};
constexpr TSQLTimeStamp LatestTimeStamp{9999, 12, 31, 23, 59, 59, 999999};

TSQLTimeStamp ToRecord(std::int32_t days, std::int64_t ticks) {
    if (ticks == PgInfinity || days == PgDateInfinity) return LatestTimeStamp;
    if (ticks == PgMinusInfinity || days == PgDateMinusInfinity) return EarliestTimeStamp;
    const DateTimeFields fields = DecodePgTimeStamp(days, ticks);
    return fields.Year < 1 ? EarliestTimeStamp : fields.Year > 9999 ? LatestTimeStamp : ToSQLTimeStamp(fields);
}

// What a day count cannot hold becomes its first or last moment.
DateTime ToDateTime(std::int32_t days, std::int64_t ticks) {
    constexpr double first = -693593.99999999, last = 2958465.99999999;
    if (ticks == PgInfinity || days == PgDateInfinity) return {last};
    if (ticks == PgMinusInfinity || days == PgDateMinusInfinity) return {first};
    const double day = static_cast<double>(days) + (DayOf2000 - DayOf1899),
                 time = static_cast<double>(ticks) / static_cast<double>(PgDayTicks);
    return {std::clamp(day < 0 ? day - time : day + time, first, last)};
}

}  // namespace

std::int32_t EncodePgDate(const DateTimeFields& date) {
    const bool isTooEarly = date.Year < -4713 || (date.Year == -4713 && date.Month * 100 + date.Day < 1124);
    if (isTooEarly || date.Year > 5874897) throw EConvertError("Value is either too large or too small for PgTimeStamp");
    CheckField(date.Month, 1, 12, "Month is out of range");
    CheckField(date.Day, 1, DaysInMonth(date.Year, date.Month), "Day is out of range");
    return DayNumber(date.Year, date.Month, date.Day) - DayOf2000;
}

std::int64_t EncodePgTime(const DateTimeFields& time) {
    CheckField(time.Hour, 0, 23, "Hour is out of range");
    CheckField(time.Minute, 0, 59, "Minute is out of range");
    CheckField(time.Second, 0, 59, "Second is out of range");
    CheckField(time.Microsecond, 0, 999999, "Microsecond is out of range");
    return ((time.Hour * 60 + time.Minute) * 60 + time.Second) * TicksPerSecond + time.Microsecond;
}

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
    if (!(std::fabs(value.Days) < maxDays)) throw EConvertError("Value is either too large or too small for PgTimeStamp");
    const auto fields = DecodeDateTimeExactly(value);
    return {DayNumber(fields.Year, fields.Month, fields.Day) - DayOf2000, EncodePgTime(fields)};
}

std::int64_t ShiftTimeOfDay(std::int64_t ticks, std::int32_t seconds) {
    return ticks == PgDayTicks ? ticks : SplitTicks(ticks + seconds * TicksPerSecond).Ticks;
}

void ShiftTimeStampBySeconds(std::int32_t& days, std::int64_t& ticks, std::int32_t seconds) {
    ticks += seconds * TicksPerSecond;
    if (ticks < 0) {
        --days;
        ticks += PgDayTicks;
    } else if (ticks >= PgDayTicks) {
        ++days;
        ticks -= PgDayTicks;
    }
}

bool TCustomPgTimeStamp::IsInfinite() const {
    return IsInfiniteTicks(Ticks) || Days == PgDateInfinity || Days == PgDateMinusInfinity;
}

std::optional<std::int32_t> TCustomPgTimeStamp::GetZone() const {
    return isZoned_.value_or(HasTimeZone) ? std::optional(TimeZoneOffset) : std::nullopt;
}

void TCustomPgTimeStamp::SetTo(std::int32_t days, std::int64_t ticks, std::optional<bool> isZoned) {
    Days = days;
    Ticks = ticks;
    isZoned_ = isZoned;
    SetIsNull(false);
}

std::strong_ordering Compare(const TCustomPgTimeStamp& a, const TCustomPgTimeStamp& b) {
    const bool byTicks = a.IsInfinite() || b.IsInfinite();
    if (!byTicks && a.Days != b.Days) return a.Days <=> b.Days;
    const auto rank = [](const TCustomPgTimeStamp& value) {
        return !value.IsInfinite() ? 0 : value.Ticks == PgInfinity || value.Days == PgDateInfinity ? 1 : -1;
    };
    return byTicks ? rank(a) <=> rank(b) : a.Ticks <=> b.Ticks;
}

namespace {

std::optional<int> ZoneOf(const TCustomPgTimeStamp& value) {
    return value.HasTimeZone ? std::optional<int>(value.TimeZoneOffset) : std::nullopt;
}

// A pattern that shows the microseconds without zeros at their end.
std::string PatternFor(std::string_view pattern, std::int64_t ticks) {
    std::string result(pattern);
    auto fraction = ticks % TicksPerSecond;
    if (fraction == 0) return result;
    std::size_t places = 6;
    for (; fraction % 10 == 0; fraction /= 10) --places;
    return result.append(1, '.').append(places, 'z');
}

}  // namespace

// TPgTimeStamp

std::string TPgTimeStamp::GetAsString() const { return FormatTimeStamp(Days, Ticks, ZoneOf(*this), "ddddd tt"); }

std::string TPgTimeStamp::GetServerText() const {
    return FormatTimeStamp(Days, Ticks, ZoneOf(*this), PatternFor("ddddd tt", Ticks));
}

void TPgTimeStamp::SetAsString(std::string_view text) {
    ParsedTimeStamp parsed = ParseTimeStamp(text, TDateStyle::dsUnknown, TDateOrder::doYMD);
    TimeZoneOffset = GetUtcOffsetSeconds();
    if (parsed.ZoneSeconds) {
        ShiftTimeStampBySeconds(parsed.Days, parsed.Ticks, -*parsed.ZoneSeconds);
        ShiftTimeStampBySeconds(parsed.Days, parsed.Ticks, TimeZoneOffset);
    }
    SetTo(parsed.Days, parsed.Ticks, parsed.ZoneSeconds.has_value());
}

DateTime TPgTimeStamp::GetAsDateTime() const { return ToDateTime(Days, Ticks); }

void TPgTimeStamp::SetAsDateTime(DateTime value) {
    const auto [days, ticks] = EncodePgTimeStamp(value);
    SetTo(days, ticks);
}

TSQLTimeStamp TPgTimeStamp::GetAsSQLTimeStamp() const { return ToRecord(Days, Ticks); }

void TPgTimeStamp::SetAsSQLTimeStamp(const TSQLTimeStamp& value) {
    SetTo(EncodePgDate(FieldsOf(value)), EncodePgTime(FieldsOf(value)));
}

// TPgDate

std::string TPgDate::GetAsString() const { return FormatDate(Days, "ddddd"); }

void TPgDate::SetAsString(std::string_view text) { SetTo(ParseDate(text, TDateStyle::dsUnknown, TDateOrder::doYMD), 0); }

DateTime TPgDate::GetAsDateTime() const { return ToDateTime(Days, 0); }

void TPgDate::SetAsDateTime(DateTime value) { SetTo(EncodePgTimeStamp(value).Days, 0); }

TSQLTimeStamp TPgDate::GetAsSQLTimeStamp() const { return ToRecord(Days, 0); }

void TPgDate::SetAsSQLTimeStamp(const TSQLTimeStamp& value) { SetTo(EncodePgDate(FieldsOf(value)), 0); }

// TPgTime

std::string TPgTime::GetAsString() const { return FormatTime(Ticks, ZoneOf(*this), "tt.zzzzzz"); }

std::string TPgTime::GetServerText() const { return FormatTime(Ticks, ZoneOf(*this), PatternFor("tt", Ticks)); }

void TPgTime::SetAsString(std::string_view text) {
    const ParsedTimeStamp parsed = ParseTime(text, TDateStyle::dsUnknown, TDateOrder::doYMD);
    TimeZoneOffset = parsed.ZoneSeconds.value_or(GetUtcOffsetSeconds());
    SetTo(0, parsed.Ticks, parsed.ZoneSeconds.has_value());
}

DateTime TPgTime::GetAsDateTime() const { return {static_cast<double>(Ticks) / static_cast<double>(PgDayTicks)}; }

void TPgTime::SetAsDateTime(DateTime value) { SetTo(0, EncodePgTimeStamp(value).Ticks); }

std::optional<std::int32_t> TPgTime::GetOwnZone() const {
    const auto shown = GetZone();
    const bool isUnchanged = shown && own_ && own_->Ticks == Ticks && own_->ShownZone == *shown;
    return isUnchanged ? own_->Zone : shown;
}

TSQLTimeStamp TPgTime::GetAsSQLTimeStamp() const {
    TSQLTimeStamp record = ToSQLTimeStamp(DecodePgTimeStamp(0, Ticks));
    record.Year = record.Month = record.Day = 0;
    return record;
}

void TPgTime::SetAsSQLTimeStamp(const TSQLTimeStamp& value) { SetTo(0, EncodePgTime(FieldsOf(value))); }
