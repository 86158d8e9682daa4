/*
 * Reads, writes and compares intervals, which consist of months, days and microseconds that are
 * not converted into each other when whole. The reader goes through the text once, adds every
 * number with its unit to one of three sums, and applies the sign of a trailing "ago" at the end.
 * The time has two forms, the public Seconds and an exact count of ticks, and whoever needs it
 * exactly has to ask GetTicks, which notices when they differ. An infinite interval has all three
 * parts at their limits, so the text output tests for it before it spells any units.
 */
#include "pg/values/Interval.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "pg/values/TextScan.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeStampText.h"
#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

// Those of dates and of times stand together, in their order.
enum UnitKind { Year, Month, Day, Week, Hour, Minute, Second, Millisecond, Microsecond, Decade, Century, Millennium };

// What one of the unit adds to each of the three sums. In every row of the table just one of them
// is not zero.
struct Unit {
    std::string_view Names;
    std::int32_t Months = 0;
    std::int32_t Days = 0;
    std::int64_t Ticks = 0;
};
// The server knows these names and no others, and of a longer word the first ten letters count.
constexpr std::size_t LongestName = 10;
// The rows stand in the order of UnitKind: Add uses the kind as an index, and FindUnit turns a
// position back into a kind.
constexpr Unit Units[] = {
    {"year years y yr yrs", 12},
    {"mon mons month months", 1},
    {"day days d", 0, 1},
    {"week weeks w", 0, 7},
    {"hour hours h hr hrs", 0, 0, 3'600'000'000},
    {"min mins minute minutes m", 0, 0, 60'000'000},
    {"sec secs second seconds s", 0, 0, 1'000'000},
    {"ms msec msecs msecond mseconds millisecon", 0, 0, 1000},
    {"us usec usecs useconds microsecon", 0, 0, 1},
    {"decade decades dec decs", 120},
    {"century centuries c cent", 1200},
    {"millennium millennia mil mils", 12000},
};

[[noreturn]] void RaiseInvalid() { throw EConvertError("Invalid interval string"); }

// Raises when the product or the sum leaves 64 bits, instead of wrapping around.
void AddTo(std::int64_t& sum, std::int64_t number, std::int64_t size) {
    std::int64_t product = 0;
    if (__builtin_mul_overflow(number, size, &product) || __builtin_add_overflow(sum, product, &sum)) RaiseOutOfRange();
}

// These may stand between items and around them, as in "@ 1 day, 2 hours".
constexpr std::string_view Marks = " \t\n\r\v\f@,;";

// Good for one text: the sums and the units seen build up while reading and are not reset.
class IntervalReader {
public:
    IntervalReader(std::string_view text, bool signCoversClock) : rest_(text), signCoversClock_(signCoversClock) {}

    TPgInterval Read() {
        if (SkipMarks() && Take('P')) {
            ReadIsoItems();
        } else {
            // A text with nothing but marks gives zero, so that the empty text which GetAsString
            // writes for a zero interval can be read back.
            while (SkipMarks()) {
                // ReadItem consumes units along with their numbers, so the only word that can
                // begin here is "ago".
                if (const auto word = TakeWhile(rest_, IsLetter); word.empty()) {
                    ReadItem();
                } else if (EqualsNoCase(word, "ago")) {
                    // Turns around the whole interval, not just the item before it: "1 day 2 hours
                    // ago" is minus one day and minus two hours.
                    sign_ = -1;
                } else {
                    RaiseInvalid();
                }
            }
        }
        // The sums have 64 bits, and only the final values, with their sign, must fit into 32.
        TPgInterval result(NarrowTo<std::int32_t>(Signed(months_)), NarrowTo<std::int32_t>(Signed(days_)), 0);
        result.SetTicks(Signed(ticks_));
        return result;
    }

private:
    // The sign is kept apart from the digits, as it would be lost with a whole part of zero: -0.5
    // has the digits 0 and the fraction 0.5.
    struct Number {
        int Sign = 1;
        std::string_view Digits;
        double Fraction = 0;

        std::int64_t Whole() const { return Digits.empty() ? 0 : ParseInt64(Digits); }
    };

    std::int64_t Signed(std::int64_t sum) const {
        std::int64_t result = 0;
        AddTo(result, sum, sign_);
        return result;
    }

    bool SkipMarks() {
        SkipAny(rest_, Marks);
        return !rest_.empty();
    }
    bool Take(char mark) { return TakeMark(rest_, mark); }
    Number TakeNumber(int signOtherwise = 1) {
        Number number;
        // A sign in the text wins over `signOtherwise`, which is for numbers without one.
        number.Sign = Take('-') ? -1 : Take('+') ? 1 : signOtherwise;
        number.Digits = TakeWhile(rest_, IsDigit);
        const auto fraction = Take('.') ? TakeWhile(rest_, IsDigit) : "";
        // Digits may be missing on one side of the point, as in .5 or 5., but not on both.
        if (number.Digits.empty() && fraction.empty()) RaiseInvalid();
        if (!fraction.empty()) number.Fraction = ParseDouble("0." + std::string(fraction));
        return number;
    }

    // A number with its unit, or a clock: hours, minutes, seconds. A number alone counts seconds.
    void ReadItem() {
        const Number number = TakeNumber();
        if (Take(':')) return ReadClock(number);
        // 1-2 is 1 year and 2 months, 14 months in all. The sign in front covers both: -1-2 is -14
        // months.
        if (Take('-')) {  // years and months of the SQL standard
            const auto months = TakeNumber();
            if (months.Whole() > 11 || number.Fraction != 0 || months.Fraction != 0) RaiseInvalid();
            Add({number.Sign, months.Digits}, Month);
            AddTo(months_, number.Sign * number.Whole(), 12);
            return CheckEnd();
        }
        SkipMarks();
        // At the end of the text there is no unit to come: "1 day 30" has 30 seconds.
        if (rest_.empty()) return Add(number, Second);
        if (const auto word = TakeWhile(rest_, IsLetter); !word.empty()) return Add(number, FindUnit(word));

        // Days in front of a clock, as in the same standard, or of hours.
        Add(number, Day);
        // With -1 2:00 the flag decides whether the clock is minus two hours, like the day, or
        // plus two. A sign of its own, as in -1 +2:00, counts either way.
        const Number hours = TakeNumber(signCoversClock_ ? number.Sign : 1);
        if (Take(':')) return ReadClock(hours);
        SkipMarks();
        if (FindUnit(TakeWhile(rest_, IsLetter)) != Hour) RaiseInvalid();
        Add(hours, Hour);
    }

    // 10:20, 10:20:30.5, or minutes with seconds that have a fraction: 20:30.5
    void ReadClock(const Number& first) {
        constexpr int most = 59;
        const auto take = [&] {
            // Requires a digit, because TakeNumber alone would accept a sign in the middle of a
            // clock.
            if (rest_.empty() || !IsDigit(rest_.front())) RaiseInvalid();
            auto number = TakeNumber();
            // The sign in front holds for the whole clock: -1:30 is minus 90 minutes.
            number.Sign = first.Sign;
            return number;
        };
        Number minutes = take(), seconds;
        // With a single colon a fraction tells the two meanings apart: 10:20 is hours and minutes,
        // 20:30.5 is minutes and seconds.
        const bool hasSeconds = Take(':'), hasHours = hasSeconds || minutes.Fraction == 0;
        if (hasSeconds) seconds = take();
        if (first.Fraction != 0 || (hasSeconds && minutes.Fraction != 0)) RaiseInvalid();
        // Moves both numbers down by one place: the second one read becomes the seconds, and the
        // first the minutes.
        if (!hasHours) seconds = std::exchange(minutes, first);
        // Minutes are limited only below hours, so 90:30.5 is valid. Seconds may be 60.
        if ((hasHours && minutes.Whole() > most) || seconds.Whole() > most + 1) RaiseInvalid();
        seconds.Sign = first.Sign;
        // Units the clock does not have are added as zero, which marks them as seen: after 20:30.5
        // a further "1 hour" is refused.
        Add(hasHours ? first : Number(), Hour);
        Add(minutes, Minute);
        Add(seconds, Second);
        for (const auto part : {Millisecond, Microsecond}) Add(Number(), part);  // the seconds have them
        CheckEnd();
    }
    void CheckEnd() const {
        // The next item must be set off by a mark, so that 1-2x raises.
        if (!rest_.empty() && Marks.find(rest_.front()) == Marks.npos) RaiseInvalid();
    }

    // 1Y2M3DT4H5M6.5S, or 0001-02-03T04:05:06
    void ReadIsoItems() {
        if (rest_.empty()) RaiseInvalid();
        for (bool isTime = false; !rest_.empty();) {
            if (!isTime && Take('T')) {
                isTime = true;
                continue;
            }
            if (rest_.starts_with('+')) RaiseInvalid();
            const Number number = TakeNumber();
            // The letters stand in the order of UnitKind from Hour or Year on, so that a position
            // in them gives the unit. M is a month before the T and a minute after it.
            const std::string_view letters = isTime ? "HMS" : "YMDW";
            const auto unit = letters.find(rest_.empty() ? ' ' : rest_.front());
            if (unit == letters.npos) {
                ReadIsoFields(number, isTime);
            } else {
                Add(number, UnitKind((isTime ? Hour : Year) + unit));
                rest_.remove_prefix(1);
            }
        }
    }

    // The fields of a date or a time: 0001-02-03 or 00010203, 04:05:06 or 040506.
    void ReadIsoFields(Number number, bool isTime) {
        const std::size_t first = isTime ? 2 : 4;
        const bool isShort = number.Digits.size() == first + 4;
        for (std::size_t i = 0; i < 3; ++i) {
            Number field = number;
            if (isShort) {
                // 00010203 has 4 + 4 digits and is cut into 0001, 02 and 03; a time of 2 + 4
                // digits, 040506, into 04, 05 and 06.
                field.Digits = number.Digits.substr(i == 0 ? 0 : first + 2 * (i - 1), i == 0 ? first : 2);
                // A fraction belongs to the last field: 040506.5 has 6.5 seconds.
                if (i < 2) field.Fraction = 0;
            }
            Add(field, UnitKind((isTime ? Hour : Year) + i));
            if (!isShort && i < 2) {
                // Fields may be missing at the end, so 0001-02 is a year and two months.
                if (!Take(isTime ? ':' : '-')) break;
                number = TakeNumber();
            }
        }
        // After a date only the T of a time may follow, and after a time nothing.
        if (!rest_.empty() && (isTime || rest_.front() != 'T')) RaiseInvalid();
    }

    // Each unit comes once. Parts of a unit go on in smaller ones: a month has 30 days, a day 24 hours.
    void Add(const Number& number, UnitKind kind) {
        const auto bit = 1U << kind;
        // Catches repeated units, such as "1 day 2 days".
        if ((seen_ & bit) != 0) RaiseInvalid();
        seen_ |= bit;
        const Unit& unit = Units[kind];
        const std::int64_t whole = number.Sign * number.Whole();
        AddTo(months_, whole, unit.Months);
        AddTo(days_, whole, unit.Days);
        AddTo(ticks_, whole, unit.Ticks);
        if (number.Fraction == 0) return;

        const double part = number.Sign * number.Fraction;
        if (unit.Months > 1) {
            // Parts of years and longer units are rounded to whole months and leave no days: 1.3
            // years are 12 + 4 months, since 0.3 * 12 = 3.6.
            months_ += std::llrint(part * unit.Months);
        } else {
            // 1.25 months are one month and 7.5 days, of which 7 are added as days and the half as
            // 12 hours. Cutting towards zero keeps the sign of both parts for negative numbers.
            // For hours and less the days are 0, and only the ticks of the unit count.
            const double days = part * (unit.Months * 30 + unit.Days), wholeDays = std::trunc(days);
            days_ += std::llrint(wholeDays);
            AddTo(ticks_, std::llrint((days - wholeDays) * PgDayTicks + part * static_cast<double>(unit.Ticks)), 1);
        }
    }

    static UnitKind FindUnit(std::string_view word) {
        // Longer words are cut to the length the table has: "milliseconds" is looked up as
        // "millisecon".
        const auto isNamed = [&](const Unit& unit) { return HasWord(unit.Names, word.substr(0, LongestName)); };
        const auto* unit = std::ranges::find_if(Units, isNamed);
        if (unit == std::end(Units)) RaiseInvalid();
        return UnitKind(unit - Units);
    }

    std::string_view rest_;
    const bool signCoversClock_;
    unsigned seen_ = 0;
    int sign_ = 1;
    std::int64_t months_ = 0;
    std::int64_t days_ = 0;
    std::int64_t ticks_ = 0;
};

void AppendUnits(std::string& text, std::int32_t count, std::string_view one, std::string_view many) {
    // A count of zero writes nothing, and -1 takes the plural, as in "-1 days". The blank at the
    // end separates the next part.
    if (count != 0) text.append(std::to_string(count)).append(1, ' ').append(count == 1 ? one : many).append(1, ' ');
}

std::string TwoDigits(std::uint64_t value) { return (value < 10 ? "0" : "") + std::to_string(value); }

TPgInterval ReadInterval(std::string_view text, bool signCoversClock) {
    const auto infinity = ReadInfinity(TrimAny(text, Marks));
    if (infinity == 0) return IntervalReader(text, signCoversClock).Read();
    const auto end = infinity > 0 ? PgDateInfinity : PgDateMinusInfinity;
    // All three parts go to their limit, as IsInfinite requires.
    TPgInterval interval(end, end, 0);
    interval.SetTicks(infinity);
    return interval;
}

}  // namespace

// The last one that the binary format can write, or the first.
bool TPgInterval::IsInfinite() const {
    const bool isLast = Months > 0;
    return Months == (isLast ? PgDateInfinity : PgDateMinusInfinity) && Days == Months &&
           GetTicks() == (isLast ? PgInfinity : PgMinusInfinity);
}

std::int64_t TPgInterval::GetTicks() const {
    // A program may assign Seconds directly, and then the stored ticks are out of date. They are
    // used only while they still give the same Seconds; otherwise the ticks are rounded from it.
    // For long times they hold digits that a double has no room for.
    return static_cast<double>(ticks_) / 1e6 == Seconds ? ticks_ : RoundToInt64(static_cast<long double>(Seconds) * 1'000'000);
}

void TPgInterval::SetTicks(std::int64_t ticks) {
    ticks_ = ticks;
    Seconds = static_cast<double>(ticks) / 1e6;
}

TPgInterval::Fields TPgInterval::DecodeInterval() const {
    // Divisions cut towards zero, so all fields of the time have the same sign: -90 minutes give
    // -1 hour and -30 minutes. Hours are not carried into days and may exceed 23.
    const auto ticks = GetTicks(), seconds = ticks / 1'000'000;
    return {Months / 12,
            Months % 12,
            Days,
            NarrowTo<std::int32_t>(seconds / 3600),
            static_cast<std::int32_t>(seconds / 60 % 60),
            static_cast<std::int32_t>(seconds % 60),
            static_cast<std::int32_t>(ticks % 1'000'000)};
}

void TPgInterval::EncodeInterval(int years, int months, int days, int hours, int minutes, int seconds, int microseconds) {
    // Multiplied in 64 bits, so that too many years raise instead of overflowing.
    Months = NarrowTo<std::int32_t>(std::int64_t{years} * 12 + months);
    Days = days;
    // Only Seconds is set; GetTicks sees the difference and derives the ticks from it. The factors
    // are doubles, as large hours would overflow an int.
    Seconds = hours * 3600.0 + minutes * 60.0 + seconds + microseconds / 1e6;
    SetIsNull(false);
}

std::string TPgInterval::GetAsString() const {
    if (IsInfinite()) return Months > 0 ? "infinity" : "-infinity";
    std::string text;
    AppendUnits(text, Months / 12, "year", "years");
    AppendUnits(text, Months % 12, "mon", "mons");
    // After negative months positive days get a plus sign: "-1 mons +2 days".
    if (Months < 0 && Days > 0) text += '+';
    AppendUnits(text, Days, "day", "days");
    if (Seconds == 0) return text;

    const std::int64_t signedTicks = GetTicks();
    // Negated as an unsigned number, because the lowest 64-bit value has no positive counterpart.
    const std::uint64_t ticks = signedTicks < 0 ? 0 - static_cast<std::uint64_t>(signedTicks) : signedTicks;
    const std::uint64_t seconds = ticks / 1000000;
    // The plus follows the nearest part in front that is not zero: "-1 days +02:00:00".
    text += Seconds < 0 ? "-" : Days < 0 || (Days == 0 && Months < 0) ? "+" : "";
    text += TwoDigits(seconds / 3600) + ':' + TwoDigits(seconds / 60 % 60) + ':' + TwoDigits(seconds % 60);
    if (ticks % 1000000 != 0) {
        // Adding a million keeps the leading zeros: 5000 becomes 1005000, then 005000, and without
        // the zeros at the end .005.
        text += '.' + std::to_string(1000000 + ticks % 1000000).substr(1);
        text.erase(text.find_last_not_of('0') + 1);
    }
    return text;
}

std::string TPgInterval::GetServerText() const {
    const std::string text = GetAsString();
    // The display text of a zero interval is empty, so the server gets an explicit zero time
    // instead.
    return text.empty() ? "00:00:00" : text;
}

void TPgInterval::SetAsString(std::string_view text) { *this = ReadInterval(text, false); }

// Differs from SetAsString only in the sign of a clock after days: here -1 2:00 is minus one day
// and minus two hours.
void TPgInterval::ReadServerText(std::string_view text) { *this = ReadInterval(text, true); }

// Sixteen bytes: 8 of ticks, then 4 of days and 4 of months. WriteWire must keep the same order.
void TPgInterval::ReadWire(std::string_view bytes) {
    SetTicks(LoadBE<std::int64_t>(bytes.data()));
    Days = LoadBE<std::int32_t>(bytes.data() + 8);
    Months = LoadBE<std::int32_t>(bytes.data() + 12);
    SetIsNull(false);
}

void TPgInterval::WriteWire(ByteBuffer& out) const {
    out.AppendBE<std::int64_t>(GetTicks());
    out.AppendBE<std::int32_t>(Days);
    out.AppendBE<std::int32_t>(Months);
}

std::optional<std::partial_ordering> TPgInterval::CompareWith(std::string_view text) const {
    TPgInterval other;
    try {
        other.SetAsString(text);
    } catch (const EConvertError&) {
        // A text that is no interval has no order relative to one, which is not an error.
        // Exceptions of other types go on to the caller.
        return std::nullopt;
    }
    return Compare(*this, other);
}

std::partial_ordering Compare(const TPgInterval& a, const TPgInterval& b) {
    const auto lengthOf = [](const TPgInterval& value) {
        const auto ticks = value.GetTicks(), rest = ticks % PgDayTicks;
        // For comparing, a month has 30 days and a day 24 hours, so that "1 mon" equals "30 days"
        // although their fields differ.
        const auto days = 30 * std::int64_t{value.Months} + value.Days + ticks / PgDayTicks;
        // The rest is brought into the range from 0 up to a day, so that equal lengths give equal
        // pairs: "1 day -01:00:00" becomes 0 days and 23 hours, the same as "23:00:00".
        return rest < 0 ? std::pair(days - 1, rest + PgDayTicks) : std::pair(days, rest);
    };
    return lengthOf(a) <=> lengthOf(b);
}
