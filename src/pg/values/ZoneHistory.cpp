#include "pg/values/ZoneHistory.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
#include <vector>

#include "runtime/Bytes.h"
#include "runtime/DateTime.h"
#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

[[noreturn]] void RaiseUnknown(const std::string& timeZone, std::string_view abbreviation) {
    throw EConvertError("It is unclear which time \"" + std::string(abbreviation) + "\" is in the time zone \"" + timeZone +
                        "\". With the DateStyle ISO the server writes a number instead");
}

// A period lasts until the next one starts.
struct Period {
    std::int64_t Start;  // seconds since 1970, UTC
    int Offset;
    std::string Name;
};

// Empty for an unknown zone.
std::vector<Period> ReadPeriods(const std::string& timeZone) {
    // The name comes from the server. It may be empty, or that of a folder such as America.
    const std::string path = "/usr/share/zoneinfo/" + timeZone;
    std::error_code unreadable;
    if (timeZone.find("..") != timeZone.npos || !std::filesystem::is_regular_file(path, unreadable)) return {};
    std::ifstream file(path, std::ios::binary);
    const std::string data(std::istreambuf_iterator<char>(file), {});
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
    add(std::numeric_limits<std::int64_t>::min(), 0);
    for (std::size_t i = 0; i < numbers.size(); ++i) add(LoadBE<std::int64_t>(starts.data() + i * 8), numbers[i]);
    return periods;
}

// A zone without a file is a rule, such as EST5EDT: EST is 5 hours behind UTC, and the other name an hour less. When each of them
// holds does not matter here.
std::vector<Period> ReadRule(std::string_view rule) {
    std::vector<Period> periods;
    int offset = 0;
    while (!rule.empty() && periods.size() < 2) {
        const bool isQuoted = rule.starts_with('<');
        const auto nameEnd = isQuoted ? rule.find('>') : std::min(rule.find_first_of("+-0123456789,"), rule.size());
        if (nameEnd == rule.npos || nameEnd == 0) return {};
        const auto name = rule.substr(isQuoted, nameEnd - isQuoted);
        rule.remove_prefix(nameEnd + isQuoted);

        offset += 3600;
        const auto digits = rule.substr(0, rule.find_first_not_of("+-0123456789:"));
        rule.remove_prefix(digits.size());
        if (!digits.empty()) {
            const bool isEast = digits.starts_with('-');
            offset = 0;
            int unit = 3600;
            const auto parts = SplitText(digits.substr(digits.find_last_of("+-") + 1), ":");
            if (parts.empty()) return {};
            for (const auto& part : parts) {
                const auto number = TryParseDecimal<std::uint8_t>(part);
                if (!number) return {};
                offset += unit * *number;
                unit /= 60;
            }
            if (!isEast) offset = -offset;
        } else if (periods.empty()) {
            return {};
        }
        periods.push_back({std::numeric_limits<std::int64_t>::min(), offset, std::string(name)});
        if (rule.starts_with(',')) break;
    }
    return periods;
}

}  // namespace

int FindOffset(const std::string& timeZone, std::string_view abbreviation, std::int64_t localTime) {
    thread_local std::string knownZone;
    thread_local std::vector<Period> periods;
    if (knownZone != timeZone) {
        periods = ReadPeriods(timeZone);
        if (periods.empty()) periods = ReadRule(timeZone);
        knownZone = timeZone;
    }
    // The last one of that name that had begun by then. It need not last until then: for the future there is only a rule, by
    // which the last periods come again and again.
    const Period* found = nullptr;
    for (const auto& period : periods) {
        if (period.Name != abbreviation || localTime - period.Offset < period.Start) continue;
        // The clock was set back, but the time kept its name.
        const bool cameTwice = found && found->Offset != period.Offset && localTime - found->Offset < found[1].Start;
        if (cameTwice) RaiseUnknown(timeZone, abbreviation);
        found = &period;
    }
    if (!found) RaiseUnknown(timeZone, abbreviation);
    return found->Offset;
}

std::optional<int> FindRegionOffset(const std::string& region, std::int64_t localTime) {
    // Beyond 2036 there is only a rule. Clocks change on the same days as in a known year with the same calendar.
    constexpr int lastKnown = 2036;
    constexpr std::int64_t daySeconds = 86400;
    const int year = DateOfDay(static_cast<std::int32_t>(localTime / daySeconds) + DayOf1970).Year;
    if (year > lastKnown) {
        const auto first = DayNumber(year, 1, 1), size = DayNumber(year + 1, 1, 1) - first;
        int known = lastKnown;
        while ((first - DayNumber(known, 1, 1)) % 7 != 0 || DayNumber(known + 1, 1, 1) - DayNumber(known, 1, 1) != size) --known;
        localTime -= (first - DayNumber(known, 1, 1)) * daySeconds;
    }
    auto periods = ReadPeriods(region);
    if (periods.empty()) periods = ReadRule(region);
    if (periods.size() > 1 && periods[1].Start == periods[0].Start) return std::nullopt;  // when does which one hold?
    for (auto period = periods.rbegin(); period != periods.rend(); ++period) {
        if (localTime - period->Offset >= period->Start) return period->Offset;
    }
    return std::nullopt;
}
