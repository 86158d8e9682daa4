#include "pg/values/TimeStamp.h"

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

DateTime ToDateTime(std::int32_t days, std::int64_t ticks) { return EncodeDateTime(FieldsOf(ToRecord(days, ticks))); }

std::int32_t DaysOf(TTimeStamp value) { return value.Date - DayOf2000; }
std::int64_t TicksOf(TTimeStamp value) { return value.Time * std::int64_t{1000}; }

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
    Days = parsed.Days;
    Ticks = parsed.Ticks;
    SetIsNull(false);
}

DateTime TPgTimeStamp::GetAsDateTime() const { return ToDateTime(Days, Ticks); }

void TPgTimeStamp::SetAsDateTime(DateTime value) {
    const TTimeStamp split = SplitDateTime(value);
    Days = DaysOf(split);
    Ticks = TicksOf(split);
    SetIsNull(false);
}

TSQLTimeStamp TPgTimeStamp::GetAsSQLTimeStamp() const { return ToRecord(Days, Ticks); }

void TPgTimeStamp::SetAsSQLTimeStamp(const TSQLTimeStamp& value) {
    Days = EncodePgDate(FieldsOf(value));
    Ticks = EncodePgTime(FieldsOf(value));
    SetIsNull(false);
}

// TPgDate

std::string TPgDate::GetAsString() const { return FormatDate(Days, "ddddd"); }

void TPgDate::SetAsString(std::string_view text) {
    Days = ParseDate(text, TDateStyle::dsUnknown, TDateOrder::doYMD);
    SetIsNull(false);
}

DateTime TPgDate::GetAsDateTime() const { return ToDateTime(Days, 0); }

void TPgDate::SetAsDateTime(DateTime value) {
    Days = DaysOf(SplitDateTime(value));
    SetIsNull(false);
}

TSQLTimeStamp TPgDate::GetAsSQLTimeStamp() const { return ToRecord(Days, 0); }

void TPgDate::SetAsSQLTimeStamp(const TSQLTimeStamp& value) {
    Days = EncodePgDate(FieldsOf(value));
    SetIsNull(false);
}

// TPgTime

std::string TPgTime::GetAsString() const { return FormatTime(Ticks, ZoneOf(*this), "tt.zzzzzz"); }

std::string TPgTime::GetServerText() const { return FormatTime(Ticks, ZoneOf(*this), PatternFor("tt", Ticks)); }

void TPgTime::SetAsString(std::string_view text) {
    const ParsedTimeStamp parsed = ParseTime(text, TDateStyle::dsUnknown, TDateOrder::doYMD);
    Ticks = parsed.Ticks;
    TimeZoneOffset = parsed.ZoneSeconds.value_or(GetUtcOffsetSeconds());
    SetIsNull(false);
}

DateTime TPgTime::GetAsDateTime() const { return {static_cast<double>(Ticks) / static_cast<double>(PgDayTicks)}; }

void TPgTime::SetAsDateTime(DateTime value) {
    Ticks = TicksOf(SplitDateTime(value));
    SetIsNull(false);
}

TSQLTimeStamp TPgTime::GetAsSQLTimeStamp() const {
    TSQLTimeStamp record = ToSQLTimeStamp(DecodePgTimeStamp(0, Ticks));
    record.Year = record.Month = record.Day = 0;
    return record;
}

void TPgTime::SetAsSQLTimeStamp(const TSQLTimeStamp& value) {
    Ticks = EncodePgTime(FieldsOf(value));
    SetIsNull(false);
}
