#include "pg/values/Interval.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

struct Unit {
    std::string_view Prefix;  // the shortest that tells the unit from those below
    std::int32_t Months;
    std::int32_t Days;
    double Seconds;
};
constexpr Unit Units[] = {
    {"mille", 12000, 0, 0}, {"milli", 0, 0, 1e-3}, {"mic", 0, 0, 1e-6}, {"mi", 0, 0, 60}, {"m", 1, 0, 0}, {"c", 1200, 0, 0},
    {"dec", 120, 0, 0},     {"d", 0, 1, 0},        {"h", 0, 0, 3600},   {"s", 0, 0, 1},   {"w", 0, 7, 0}, {"y", 12, 0, 0},
};

[[noreturn]] void RaiseInvalid() { throw EConvertError("Invalid interval string"); }

bool IsLetter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }

class IntervalReader {
public:
    explicit IntervalReader(std::string_view text) : rest_(text) {}

    void Read(TPgInterval& out) {
        while (SkipBlanks()) {
            if (TakeAgo()) {
                months_ = -months_;
                days_ = -days_;
                seconds_ = -seconds_;
                break;
            }
            if (TakeMark('P')) {
                ReadIsoItems();
            } else {
                ReadItem();
            }
        }
        out.Months = NarrowTo<std::int32_t>(months_);
        out.Days = NarrowTo<std::int32_t>(days_);
        out.Seconds = seconds_;
    }

private:
    bool SkipBlanks() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" @"), rest_.size()));
        return !rest_.empty();
    }
    std::string_view Take(bool (*belongs)(char)) {
        const auto end = std::find_if_not(rest_.begin(), rest_.end(), belongs);
        const std::string_view taken = rest_.substr(0, static_cast<std::size_t>(end - rest_.begin()));
        rest_.remove_prefix(taken.size());
        return taken;
    }
    bool TakeMark(char mark) {
        if (!rest_.starts_with(mark)) return false;
        rest_.remove_prefix(1);
        return true;
    }
    bool TakeAgo() {
        if (!EqualsNoCase(Trim(rest_), "ago")) return false;
        rest_ = {};
        return true;
    }
    std::int64_t TakeNumber() {
        constexpr std::int64_t most = 10'000'000'000;  // the server knows intervals of so many hours, not more
        const std::string_view digits = Take(IsDigit);
        if (digits.empty()) RaiseInvalid();
        const auto number = ParseInt64(digits);
        if (number > most) RaiseOutOfRange();
        return number;
    }
    double TakeFraction() { return TakeMark('.') ? ParseDouble("0." + std::string(Take(IsDigit)) + "0") : 0; }

    int TakeSign(int otherwise = 1) {
        if (TakeMark('-')) return -1;
        return TakeMark('+') ? 1 : otherwise;
    }
    void CheckEnd() const {
        if (!rest_.empty() && rest_.front() != ' ') RaiseInvalid();
    }

    // A number with its unit, or a clock: hours, minutes, seconds. A number alone counts seconds.
    void ReadItem() {
        const int sign = TakeSign();
        const std::int64_t number = TakeNumber();
        if (TakeMark(':')) return ReadClock(sign, number);
        if (TakeMark('-')) {  // years and months of the SQL standard
            months_ += sign * (12 * number + TakeNumber());
            return CheckEnd();
        }
        const double fraction = TakeFraction();
        SkipBlanks();
        const std::string_view word = Take(IsLetter);
        if (!word.empty() || rest_.empty()) return Add(sign, number, fraction, FindUnit(word.empty() ? "s" : word));

        // Days and a clock of the same standard: a minus in front of both counts for both.
        Add(sign, number, fraction, FindUnit("d"));
        const int clockSign = TakeSign(sign);
        const std::int64_t hours = TakeNumber();
        if (!TakeMark(':')) RaiseInvalid();
        ReadClock(clockSign, hours);
    }

    void ReadClock(int sign, std::int64_t hours) {
        double clock = static_cast<double>(hours * 3600 + TakeNumber() * 60);
        if (TakeMark(':')) clock += static_cast<double>(TakeNumber()) + TakeFraction();
        seconds_ += sign * clock;
        CheckEnd();
    }

    // 1Y2M3DT4H5M6.5S
    void ReadIsoItems() {
        bool isTime = false;
        do {
            isTime |= TakeMark('T');
            const int sign = TakeSign();
            const std::int64_t number = TakeNumber();
            const double fraction = TakeFraction();
            const std::string_view letter = rest_.substr(0, 1);
            rest_.remove_prefix(letter.size());
            Add(sign, number, fraction, FindUnit(isTime && letter == "M" ? "mi" : letter));
        } while (!rest_.empty() && rest_.front() != ' ');
    }

    void Add(int sign, std::int64_t number, double fraction, const Unit& unit) {
        if (fraction != 0 && unit.Seconds == 0) RaiseInvalid();
        months_ += sign * number * unit.Months;
        days_ += sign * number * unit.Days;
        seconds_ += sign * (static_cast<double>(number) + fraction) * unit.Seconds;
    }

    static const Unit& FindUnit(std::string_view word) {
        for (const Unit& unit : Units) {
            if (EqualsNoCase(word.substr(0, unit.Prefix.size()), unit.Prefix)) return unit;
        }
        RaiseInvalid();
    }

    std::string_view rest_;
    std::int64_t months_ = 0;
    std::int64_t days_ = 0;
    double seconds_ = 0;
};

void AppendUnits(std::string& text, std::int32_t count, std::string_view one, std::string_view many) {
    if (count != 0) text.append(std::to_string(count)).append(1, ' ').append(count == 1 ? one : many).append(1, ' ');
}

std::string TwoDigits(std::int64_t value) { return (value < 10 ? "0" : "") + std::to_string(value); }

}  // namespace

TPgInterval::Fields TPgInterval::DecodeInterval() const {
    const auto ticks = RoundToInt64(static_cast<long double>(Seconds) * 1'000'000), seconds = ticks / 1'000'000;
    return {Months / 12,
            Months % 12,
            Days,
            NarrowTo<std::int32_t>(seconds / 3600),
            static_cast<std::int32_t>(seconds / 60 % 60),
            static_cast<std::int32_t>(seconds % 60),
            static_cast<std::int32_t>(ticks % 1'000'000)};
}

void TPgInterval::EncodeInterval(int years, int months, int days, int hours, int minutes, int seconds, int microseconds) {
    Months = NarrowTo<std::int32_t>(std::int64_t{years} * 12 + months);
    Days = days;
    Seconds = hours * 3600.0 + minutes * 60.0 + seconds + microseconds / 1e6;
    SetIsNull(false);
}

std::string TPgInterval::GetAsString() const {
    std::string text;
    AppendUnits(text, Months / 12, "year", "years");
    AppendUnits(text, Months % 12, "mon", "mons");
    if (Months < 0 && Days > 0) text += '+';
    AppendUnits(text, Days, "day", "days");
    if (Seconds == 0) return text;

    const std::int64_t ticks = RoundToInt64(std::fabs(static_cast<long double>(Seconds)) * 1000000);
    const std::int64_t seconds = ticks / 1000000;
    text += Seconds < 0 ? "-" : Days < 0 || (Days == 0 && Months < 0) ? "+" : "";
    text += TwoDigits(seconds / 3600) + ':' + TwoDigits(seconds / 60 % 60) + ':' + TwoDigits(seconds % 60);
    if (ticks % 1000000 != 0) {
        text += '.' + std::to_string(1000000 + ticks % 1000000).substr(1);
        text.erase(text.find_last_not_of('0') + 1);
    }
    return text;
}

std::string TPgInterval::GetServerText() const {
    const std::string text = GetAsString();
    return text.empty() ? "00:00:00" : text;
}

void TPgInterval::SetAsString(std::string_view text) {
    IntervalReader(text).Read(*this);
    SetIsNull(false);
}

void TPgInterval::ReadWire(std::string_view bytes) {
    Seconds = static_cast<double>(LoadBE<std::int64_t>(bytes.data())) / 1e6;
    Days = LoadBE<std::int32_t>(bytes.data() + 8);
    Months = LoadBE<std::int32_t>(bytes.data() + 12);
    SetIsNull(false);
}

void TPgInterval::WriteWire(ByteBuffer& out) const {
    out.AppendBE<std::int64_t>(RoundToInt64(static_cast<long double>(Seconds) * 1'000'000));
    out.AppendBE<std::int32_t>(Days);
    out.AppendBE<std::int32_t>(Months);
}

std::optional<std::partial_ordering> TPgInterval::CompareWith(std::string_view text) const {
    TPgInterval other;
    try {
        other.SetAsString(text);
    } catch (const EConvertError&) {
        return std::nullopt;
    }
    return Compare(*this, other);
}

std::partial_ordering Compare(const TPgInterval& a, const TPgInterval& b) {
    const auto lengthOf = [](const TPgInterval& value) {
        const double days = std::floor(value.Seconds / 86400);
        return std::pair(30.0 * value.Months + value.Days + days, std::llround((value.Seconds - days * 86400) * 1e6));
    };
    return lengthOf(a) <=> lengthOf(b);
}
