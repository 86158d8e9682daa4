#include "pg/values/ZoneHistory.h"

#include <algorithm>
#include <array>
#include <limits>
#include <span>
#include <vector>

#include "pg/values/TextScan.h"
#include "runtime/BufferedFileStream.h"
#include "runtime/Bytes.h"
#include "runtime/DateTime.h"
#include "runtime/Error.h"
#include "runtime/Number.h"

namespace {

// A period lasts until the next one starts.
struct Period {
    std::int64_t Start;  // seconds since 1970, UTC
    int Offset;
    std::string Name;
};

constexpr std::int64_t DaySeconds = 86400;
constexpr auto Always = std::numeric_limits<std::int64_t>::min();

// Rules, such as EST5EDT,M3.2.0,M11.1.0: EST is 5 hours behind UTC, and EDT an hour less, from the second Sunday of March to the
// first of November. These functions take what they read from the front.

// 5, -3:30 or +02:00:00; nothing for anything else.
std::optional<int> TakeSeconds(std::string_view& rule) {
    const auto digits = rule.substr(0, rule.find_first_not_of("+-0123456789:"));
    rule.remove_prefix(digits.size());
    const auto parts = SplitText(digits.substr(digits.find_last_of("+-") + 1), ":");
    int seconds = 0, unit = 3600;
    for (const auto& part : parts) {
        const auto number = TryParseDecimal<std::uint8_t>(part);
        if (!number) return std::nullopt;
        seconds += unit * *number;
        unit /= 60;
    }
    if (parts.empty()) return std::nullopt;
    return digits.starts_with('-') ? -seconds : seconds;
}

// The names with their offsets, one or two. Empty for what is no rule.
std::vector<Period> TakeNames(std::string_view& rule) {
    std::vector<Period> periods;
    int offset = 0;
    while (!rule.empty() && !rule.starts_with(',') && periods.size() < 2) {
        const bool isQuoted = rule.starts_with('<');
        const auto nameEnd = isQuoted ? rule.find('>') : std::min(rule.find_first_of("+-0123456789,"), rule.size());
        if (nameEnd == rule.npos || nameEnd == 0) return {};
        const auto name = rule.substr(isQuoted, nameEnd - isQuoted);
        rule.remove_prefix(nameEnd + isQuoted);

        const bool hasOffset = !rule.empty() && !rule.starts_with(',');
        const auto behind = hasOffset ? TakeSeconds(rule) : std::nullopt;
        if (hasOffset ? !behind : periods.empty()) return {};
        offset = behind ? -*behind : offset + 3600;
        periods.push_back({Always, offset, std::string(name)});
    }
    return periods;
}

// When clocks change in a year, in local seconds since 1970: on M3.2.0, a Sunday, in its fifth week if it is the last one; on
// J60, which is always the first of March; or 59 days after New Year. At two o'clock, or as it says: M3.2.0/3:30
std::int64_t TakeChange(std::string_view& rule, int year) {
    TakeMark(rule, ',');
    auto date = rule.substr(0, rule.find_first_of(",/"));
    rule.remove_prefix(date.size());
    const char kind = date.empty() ? '0' : date.front();
    if (!IsDigit(kind)) date.remove_prefix(1);
    std::array<int, 3> numbers{};
    for (std::size_t i = 0; const auto& part : SplitText(date, ".")) {
        if (i < numbers.size()) numbers[i++] = TryParseDecimal<int>(part).value_or(0);
    }

    auto day = DayNumber(year, 1, 1) + numbers[0];
    if (kind == 'J') day -= numbers[0] < 60 || DaysInMonth(year, 2) == 28;
    if (kind == 'M') {
        const int month = std::clamp(numbers[0], 1, 12), first = DayNumber(year, month, 1);  // whose remainder is its weekday
        day = first + (numbers[2] - first % 7 + 7) % 7 + (numbers[1] - 1) * 7;
        if (day >= first + DaysInMonth(year, month)) day -= 7;
    }
    int time = 2 * 3600;
    if (TakeMark(rule, '/')) time = TakeSeconds(rule).value_or(time);
    return (day - DayOf1970) * DaySeconds + time;
}

// The last year whose periods are known one by one.
constexpr int LastKnownYear = 2037;

// Many files leave out what follows from the rule at their end.
void AddByRule(std::vector<Period>& periods, std::string_view rule) {
    const auto names = TakeNames(rule);
    if (names.size() < 2 || rule.empty()) return;
    const auto last = periods.back().Start;
    for (int year = last == Always ? 1900 : DateOfDay(static_cast<std::int32_t>(last / DaySeconds) + DayOf1970).Year;
         year <= LastKnownYear; ++year) {
        auto dates = rule;
        std::array<Period, 2> changes{names[1], names[0]};
        changes[0].Start = TakeChange(dates, year) - names[0].Offset;
        changes[1].Start = TakeChange(dates, year) - names[1].Offset;
        std::ranges::sort(changes, {}, &Period::Start);
        for (const auto& period : changes) {
            if (period.Start > last) periods.push_back(period);
        }
    }
}

// Empty when it cannot be read, as a folder.
std::string ReadAll(const std::string& path) {
    try {
        TBufferedFileStream file(path, TBufferedFileStream::Mode::Read, 0);
        std::string data(static_cast<std::size_t>(file.Seek(0, TBufferedFileStream::Origin::End)), '\0');
        file.Seek(0, TBufferedFileStream::Origin::Beginning);
        file.Read(std::as_writable_bytes(std::span(data)));
        return data;
    } catch (const Exception&) {
        return {};
    }
}

// Empty for an unknown zone.
std::vector<Period> ReadFile(const std::string& timeZone) {
    // The name comes from the server. It may be empty, or that of a folder such as America.
    const std::string data = timeZone.find("..") == timeZone.npos ? ReadAll("/usr/share/zoneinfo/" + timeZone) : "";
    std::string_view rest = data, starts, numbers, types, names;
    bool isWhole = data.starts_with("TZif");
    const auto take = [&](std::size_t size) {
        isWhole &= size <= rest.size();
        const auto part = rest.substr(0, size);
        rest.remove_prefix(part.size());
        return part;
    };
    // Everything is there twice. The second time its times have 64 bits.
    for (const std::size_t timeSize : {4, 8}) {
        const auto head = take(44);
        if (!isWhole) return {};
        const auto count = [&](std::size_t index) { return std::size_t{LoadBE<std::uint32_t>(head.data() + 20 + index * 4)}; };
        starts = take(count(3) * timeSize);
        numbers = take(count(3));
        types = take(count(4) * 6);
        names = take(count(5));
        take(count(2) * (timeSize + 4) + count(1) + count(0));
    }
    if (!isWhole) return {};

    std::vector<Period> periods;
    const auto add = [&](std::int64_t start, char number) {
        const auto type = types.substr(std::size_t{static_cast<std::uint8_t>(number)} * 6, 6);
        const auto name = names.substr(static_cast<std::uint8_t>(type.at(5)));
        periods.push_back({start, LoadBE<std::int32_t>(type.data()), std::string(name.substr(0, name.find('\0')))});
    };
    add(Always, 0);
    for (std::size_t i = 0; i < numbers.size(); ++i) add(LoadBE<std::int64_t>(starts.data() + i * 8), numbers[i]);
    AddByRule(periods, Trim(rest));
    return periods;
}

// A zone without a file is a rule, such as EST5EDT. When each of its names holds does not matter here.
std::vector<Period> ReadPeriods(const std::string& timeZone) {
    auto periods = ReadFile(timeZone);
    std::string_view rule = timeZone;
    return periods.empty() ? TakeNames(rule) : periods;
}

}  // namespace

std::optional<int> FindOffset(const std::string& timeZone, std::string_view abbreviation, std::int64_t localTime) {
    thread_local std::string knownZone;
    thread_local std::vector<Period> periods;
    if (knownZone != timeZone) {
        periods = ReadPeriods(timeZone);
        knownZone = timeZone;
    }
    // The last one of that name that had begun by then. It need not last until then: for the future there is only a rule, by
    // which the last periods come again and again.
    const Period* found = nullptr;
    for (const auto& period : periods) {
        if (period.Name != abbreviation || localTime - period.Offset < period.Start) continue;
        // The clock was set back, but the time kept its name.
        const bool cameTwice = found && found->Offset != period.Offset && localTime - found->Offset < found[1].Start;
        if (cameTwice) return std::nullopt;
        found = &period;
    }
    return found ? std::optional(found->Offset) : std::nullopt;
}

std::optional<int> FindRegionOffset(const std::string& region, std::int64_t localTime) {
    // Beyond 2036 there is only a rule. Clocks change on the same days as in a known year with the same calendar.
    constexpr int lastKnown = LastKnownYear - 1;
    const int year = DateOfDay(static_cast<std::int32_t>(localTime / DaySeconds) + DayOf1970).Year;
    if (year > lastKnown) {
        const auto first = DayNumber(year, 1, 1);
        int known = lastKnown;
        while ((first - DayNumber(known, 1, 1)) % 7 != 0 || DaysInMonth(known, 2) != DaysInMonth(year, 2)) --known;
        localTime -= (first - DayNumber(known, 1, 1)) * DaySeconds;
    }
    const auto periods = ReadPeriods(region);
    if (periods.size() > 1 && periods[1].Start == periods[0].Start) return std::nullopt;  // when does which one hold?
    for (auto period = periods.rbegin(); period != periods.rend(); ++period) {
        if (localTime - period->Offset >= period->Start) return period->Offset;
    }
    return std::nullopt;
}
