#include "pg/values/TimeLiteral.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <ctime>
#include <string>
#include <vector>

#include "pg/values/TimeStamp.h"
#include "pg/values/TimeZones.h"
#include "pg/values/ZoneHistory.h"
#include "runtime/DateTime.h"
#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

constexpr std::string_view DateMarks = "-/.";

// Names are written out, or have three letters. These are the exceptions.
bool IsLongForm(std::string_view word) {
    constexpr std::string_view words[] = {"sept", "tues", "thur", "thurs"};
    return std::ranges::any_of(words, [&](std::string_view known) { return EqualsNoCase(word, known); });
}

// The number of the month or weekday with this English name, from 1 on; 0 for any other word.
int FindName(std::string_view word, std::string_view pattern, int count) {
    constexpr std::size_t shortest = 3;
    if (word.size() < shortest) return 0;
    for (int number = 1; number <= count; ++number) {
        const auto name = FormatDateTime(pattern, {2023, count == 12 ? number : 1, number});  // 2023-01-01 was a Sunday
        const auto known = std::string_view(name).substr(0, word.size());
        if (EqualsNoCase(word, known) && (word.size() == shortest || known == name || IsLongForm(word))) return number;
    }
    return 0;
}
int FindMonth(std::string_view word) { return FindName(word, "mmmm", 12); }
int FindWeekday(std::string_view word) { return FindName(word, "dddd", 7); }

// The clock on the wall, with its offset.
ParsedTimeStamp LocalNow() {
    const auto now = std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now());
    const std::time_t seconds = std::chrono::system_clock::to_time_t(std::chrono::floor<std::chrono::seconds>(now));
    std::tm local{};
    localtime_r(&seconds, &local);
    const auto since2000 = now.time_since_epoch().count() - (DayOf2000 - DayOf1970) * PgDayTicks;
    const auto [days, ticks] = SplitTicks(since2000 + local.tm_gmtoff * 1'000'000);
    return {days, ticks, static_cast<int>(local.tm_gmtoff)};
}

class TimeLiteral {
public:
    TimeLiteral(std::string_view text, TDataType type, const CodecSettings& settings)
        : rest_(text), type_(type), settings_(settings) {}

    ParsedTimeStamp Read() {
        while (SkipBlanks()) {
            if (IsDigit(rest_.front())) {
                ReadNumber();
            } else if (IsLetter(rest_.front())) {
                ReadWord();
            } else if ((rest_.front() == '+' || rest_.front() == '-') && (hasTime_ || HasDate())) {
                ReadOffset();
            } else {
                RaiseInvalid();
            }
        }
        ParsedTimeStamp result;
        if (day_ || !date_.empty()) result.Days = GetDays();
        if (hasTime_) result.Ticks = GetTicks();
        if (IsTimeOfDay() ? !hasTime_ : !HasDate()) RaiseInvalid();
        result.ZoneSeconds = GetZone(result);
        if (type_ == dtPgTimeTZ && HasDate() && !result.ZoneSeconds) {
            result.ZoneSeconds = GetUtcOffsetSecondsAt(DecodePgTimeStamp(result.Days, result.Ticks));
        }
        if (!IsTimeOfDay() && type_ != dtPgDate && result.Ticks == PgDayTicks) {
            ++result.Days;
            result.Ticks = 0;
        }
        if (IsTimeOfDay()) result.Days = 0;
        return result;
    }

private:
    bool HasDate() const { return day_ || date_.size() == 3; }
    bool IsTimeOfDay() const { return type_ == dtPgTime || type_ == dtPgTimeTZ; }

    [[noreturn]] void RaiseInvalid() const {
        throw EConvertError(type_ == dtPgDate ? "Invalid DATE string"
                            : IsTimeOfDay()   ? "Invalid TIME string"
                                              : "Invalid TIMESTAMP string");
    }

    bool SkipBlanks() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n\v\f,"), rest_.size()));
        return !rest_.empty();
    }
    std::string_view Take(std::size_t size) {
        const auto taken = rest_.substr(0, size);
        rest_.remove_prefix(taken.size());
        return taken;
    }
    std::string_view TakeWhile(bool (*belongs)(char)) {
        return Take(static_cast<std::size_t>(std::ranges::find_if_not(rest_, belongs) - rest_.begin()));
    }

    void ReadNumber() {
        const auto digits = static_cast<std::size_t>(std::ranges::find_if_not(rest_, IsDigit) - rest_.begin());
        const char next = digits < rest_.size() ? rest_[digits] : ' ';
        const bool hasMark = DateMarks.find(next) != DateMarks.npos;
        if (next == ':') return ReadTime();
        if (HasDate() || (IsTimeOfDay() && (!hasMark || digits == 6))) return ReadShortTime(digits);
        const bool hasTime = digits > 6 && (next == 'T' || next == 't');
        if (!hasMark && date_.empty() && (digits == 8 || digits == 6 || hasTime)) {  // 20240203
            date_ = {Take(digits - 4), Take(2), Take(2)};
            order_ = TDateOrder::doYMD;
        } else {
            date_.push_back(Take(digits));
            if (hasMark) ReadDateParts();
        }
        const bool isIso = (rest_.starts_with('T') || rest_.starts_with('t')) && rest_.size() > 1 && IsDigit(rest_[1]);
        if (isIso) rest_.remove_prefix(1);
    }

    // The rest of 2024-02-03, 3/2/2024, Feb-3-2024...
    void ReadDateParts() {
        while (date_.size() < 3) {
            if (rest_.empty() || DateMarks.find(rest_.front()) == DateMarks.npos) RaiseInvalid();
            rest_.remove_prefix(1);
            date_.push_back(TakeWhile(!rest_.empty() && IsDigit(rest_.front()) ? IsDigit : IsLetter));
            if (date_.back().empty()) RaiseInvalid();
            if (date_.size() == 2 && TakeDayOfYear()) return;
        }
    }

    // 2024-034
    bool TakeDayOfYear() {
        const auto year = date_[0], day = date_[1];
        const bool isOver = rest_.empty() || DateMarks.find(rest_.front()) == DateMarks.npos;
        if (!isOver || year.size() != 4 || day.size() != 3 || !IsDigit(year.front()) || !IsDigit(day.front())) return false;
        const int number = ParseInt32(day);
        if (number < 1 || number > 366) RaiseInvalid();
        day_ = EncodePgDate({ParseInt32(year), 1, 1}) + number - 1;
        date_.clear();
        return true;
    }

    // 10:00:00.5 or 10:00+02, or minutes and seconds: 10:00.5
    void ReadTime() {
        DateTimeSyntax syntax;
        syntax.ServerStyle = true;  // words come later
        const auto text = rest_;
        if (hasTime_ || !ScanTime(rest_, syntax, clock_, zone_)) RaiseInvalid();
        hasTime_ = true;
        if (rest_.starts_with('.')) {
            clock_ = {.Minute = clock_.Hour, .Second = clock_.Minute};
            return ReadFraction();
        }
        const auto point = text.substr(0, text.size() - rest_.size()).find('.');
        if (point != text.npos) roundsUp_ = TakesMore(text.substr(point + 1));
    }

    // The point, and the digits behind it.
    void ReadFraction() {
        rest_.remove_prefix(1);
        const auto digits = TakeWhile(IsDigit);
        clock_.Microsecond = ParseInt32((std::string(digits) + "000000").substr(0, 6));
        roundsUp_ = TakesMore(digits);
    }

    // Whether a fraction has a seventh digit that counts.
    static bool TakesMore(std::string_view fraction) {
        const auto end = std::min(fraction.find_first_not_of("0123456789"), fraction.size());
        return end > 6 && fraction[6] >= '5';
    }

    // +02 behind a date or a short time.
    void ReadOffset() {
        if (zone_ || !zoneName_.empty()) RaiseInvalid();
        const std::string text = "0" + std::string(rest_);  // an hour, with the offset behind it
        std::string_view rest = text;
        DateTimeSyntax syntax;
        syntax.ServerStyle = true;
        DateTimeFields hour;
        if (!ScanTime(rest, syntax, hour, zone_)) RaiseInvalid();
        rest_.remove_prefix(rest_.size() - rest.size());
    }

    // 1000, 100000 or 100000.5
    void ReadShortTime(std::size_t digits) {
        if (hasTime_ || (digits != 4 && digits != 6)) RaiseInvalid();
        clock_ = {.Hour = ParseInt32(Take(2)), .Minute = ParseInt32(Take(2)), .Second = digits == 6 ? ParseInt32(Take(2)) : 0};
        hasTime_ = true;
        if (digits == 6 && rest_.starts_with('.')) ReadFraction();
    }

    void SetHalfDay(int hours) {
        if (clock_.Hour > 12) RaiseInvalid();
        clock_.Hour = clock_.Hour % 12 + hours;
    }

    void SetTime(std::int64_t ticks, int zone) {
        if (hasTime_ || zone_) RaiseInvalid();
        clock_ = DecodePgTimeStamp(0, ticks);
        zone_ = zone;
        hasTime_ = true;
    }
    void SetDay(std::int32_t day) {
        if (day_ || !date_.empty()) RaiseInvalid();
        day_ = day;
    }

    // Words that stand for a moment. The day changes at the local midnight.
    bool ReadMoment(std::string_view word) {
        constexpr std::string_view days[] = {"yesterday", "today", "tomorrow"};
        const auto day = std::ranges::find_if(days, [&](std::string_view known) { return EqualsNoCase(word, known); });
        if (day != std::end(days)) {
            SetDay(LocalNow().Days + static_cast<std::int32_t>(day - days) - 1);
        } else if (EqualsNoCase(word, "now")) {
            const auto now = LocalNow();
            SetDay(now.Days);
            SetTime(now.Ticks, *now.ZoneSeconds);
        } else if (EqualsNoCase(word, "epoch") && !IsTimeOfDay()) {
            SetDay(DayOf1970 - DayOf2000);
            SetTime(0, 0);
        } else if (EqualsNoCase(word, "allballs")) {
            SetTime(0, 0);
        } else if (EqualsNoCase(word, "J") && !rest_.empty() && IsDigit(rest_.front())) {
            constexpr int julianDayOf2000 = 2'451'545;
            SetDay(EncodePgDate(DateOfDay(ParseInt32(TakeWhile(IsDigit)) - julianDayOf2000 + DayOf2000)));
        } else {
            return false;
        }
        return true;
    }

    void ReadWord() {
        const auto before = rest_;
        const auto word = TakeWhile(IsLetter);
        if (ReadMoment(word)) return;
        if (FindMonth(word) != 0 && !HasDate()) {
            date_.push_back(word);
            if (!rest_.empty() && DateMarks.find(rest_.front()) != DateMarks.npos && date_.size() == 1) ReadDateParts();
        } else if (FindWeekday(word) != 0 || EqualsNoCase(word, "AD") || EqualsNoCase(word, "at") || EqualsNoCase(word, "on")) {
            return;
        } else if (EqualsNoCase(word, "BC")) {
            isBC_ = true;
        } else if (hasTime_ && (EqualsNoCase(word, "AM") || EqualsNoCase(word, "PM"))) {
            SetHalfDay(EqualsNoCase(word, "AM") ? 0 : 12);
        } else if ((hasTime_ || HasDate()) && !zone_ && zoneName_.empty() && !EqualsNoCase(word, "T")) {
            rest_ = before;
            zoneName_ = rest_.substr(0, rest_.find_first_of(" ,"));
            rest_.remove_prefix(zoneName_.size());
        } else if (!EqualsNoCase(word, "T")) {
            RaiseInvalid();
        }
    }

    // Where year, month and day stand in date_.
    std::array<std::size_t, 3> GetPlaces() const {
        constexpr std::size_t yearSize = 3;
        const auto isName = [](std::string_view part) { return !IsDigit(part.front()); };
        const auto name = static_cast<std::size_t>(std::ranges::find_if(date_, isName) - date_.begin());
        if (name < date_.size()) {
            const std::size_t first = name == 0, last = name == 2 ? 1 : 2;
            const bool yearFirst =
                date_[first].size() >= yearSize || (order_ == TDateOrder::doYMD && date_[last].size() < yearSize);
            return yearFirst ? std::array{first, name, last} : std::array{last, name, first};
        }
        if (date_[0].size() >= yearSize || order_ == TDateOrder::doYMD) return {0, 1, 2};
        return order_ == TDateOrder::doDMY ? std::array<std::size_t, 3>{2, 1, 0} : std::array<std::size_t, 3>{2, 0, 1};
    }

    std::int32_t GetDays() const {
        if (!HasDate() || (day_ && isBC_)) RaiseInvalid();
        if (day_) return *day_;
        const auto [year, month, day] = GetPlaces();
        DateTimeFields date{ParseInt32(date_[year]), FindMonth(date_[month]), ParseInt32(date_[day])};
        if (date.Month == 0) date.Month = ParseInt32(date_[month]);
        if (date.Year == 0 && date_[year].size() > 2) RaiseInvalid();
        if (date_[year].size() <= 2 && !isBC_) date.Year += date.Year < 70 ? 2000 : 1900;
        if (isBC_) date.Year = 1 - date.Year;
        return EncodePgDate(date);
    }

    std::int64_t GetTicks() const {
        const bool isDayEnd = clock_.Hour == 24 && clock_.Minute + clock_.Second + clock_.Microsecond == 0;
        if (isDayEnd) return PgDayTicks;
        const bool isLeapSecond = clock_.Second == 60 && clock_.Microsecond == 0;
        auto clock = clock_;
        clock.Second -= isLeapSecond;
        return EncodePgTime(clock) + isLeapSecond * 1'000'000 + roundsUp_;
    }

    std::optional<int> GetZone(const ParsedTimeStamp& time) const {
        if (zoneName_.empty()) return zone_;
        const auto local = (std::int64_t{time.Days} + DayOf2000 - DayOf1970) * 86400 + time.Ticks / 1'000'000;
        if (!settings_.TimeZone.empty()) {
            try {
                return FindOffset(settings_.TimeZone, zoneName_, local);
            } catch (const EConvertError&) {
                // The name is not one of the session's own zone.
            }
        }
        if (const auto offset = FindAbbreviation(zoneName_)) return offset;
        if (const auto offset = FindRegionOffset(std::string(SpellTimeZone(zoneName_)), local)) return offset;
        const auto known = FindTimeZone(zoneName_);
        if (!known) RaiseInvalid();
        return known;
    }

    std::string_view rest_;
    const TDataType type_;
    const CodecSettings& settings_;
    TDateOrder order_ = settings_.InputOrder;
    std::vector<std::string_view> date_;  // its three parts, as they come
    std::optional<std::int32_t> day_;     // or the day itself
    bool isBC_ = false;
    bool hasTime_ = false;
    bool roundsUp_ = false;
    DateTimeFields clock_;
    std::optional<int> zone_;
    std::string_view zoneName_;
};

}  // namespace

ParsedTimeStamp ReadTimeLiteral(std::string_view text, TDataType type, const CodecSettings& settings) {
    const bool hasInfinity = type != dtPgTime && type != dtPgTimeTZ;
    const int sign = hasInfinity ? ReadInfinity(text) : 0;
    if (sign != 0) return {0, sign > 0 ? PgInfinity : PgMinusInfinity, std::nullopt};
    return TimeLiteral(text, type, settings).Read();
}
