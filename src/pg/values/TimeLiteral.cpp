/*
 * Turns the text of a date, a time of day or a time stamp into days since 2000-01-01, microseconds
 * of the day and, where it can be told, an offset in seconds east. ReadTimeLiteral deals with the
 * infinities and hands the rest to a TimeLiteral, which splits the text into pieces and reads them
 * from left to right. Each reader notes in known_ what it has found, and a thing found twice is an
 * error. Days, ticks and zone are worked out after the last piece, because a later word can change
 * what an earlier number means. The pieces are views, so the caller's text must outlive the
 * reading.
 */
#include "pg/values/TimeLiteral.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <ctime>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "pg/values/TextScan.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TimeZones.h"
#include "pg/values/ZoneHistory.h"
#include "runtime/DateTime.h"
#include "runtime/Error.h"
#include "runtime/Number.h"

namespace {

bool IsBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool IsDateMark(char c) { return c == '-' || c == '/' || c == '.'; }

// What a text says. Each thing may come once.
enum Part : unsigned {
    // One bit each, so that known_ can hold any mix of them. A test for Date succeeds once year,
    // month and day are all there.
    Year = 1,
    Month = 2,
    Day = 4,
    Date = Year | Month | Day,
    Clock = 8,
    Zone = 16,
    HalfDay = 32,
    Era = 64,
    Weekday = 128,
};

// Words

// From 1 on; 0 for any other word.
int FindMonth(std::string_view word) {
    // The index is the month less one. HasWord compares whole words, so every accepted spelling
    // has to be listed.
    constexpr std::string_view months[] = {"jan january",  "feb february", "mar march",  "apr april",          "may",
                                           "jun june",     "jul july",     "aug august", "sep sept september", "oct october",
                                           "nov november", "dec december"};
    const auto* month = std::ranges::find_if(months, [&](std::string_view names) { return HasWord(names, word); });
    return month == std::end(months) ? 0 : static_cast<int>(month - months) + 1;
}

bool IsWeekday(std::string_view word) {
    return HasWord("mon monday tue tues tuesday wed wednesday thu thur thurs thursday fri friday sat saturday sun sunday", word);
}

// All others that the server knows. What it does not know may be a time zone.
bool IsWord(std::string_view word) {
    constexpr auto words = "at on am pm ad bc yesterday today tomorrow now epoch allballs t y m d j jd julian";
    return HasWord(words, word) || FindMonth(word) != 0 || IsWeekday(word);
}

// Pieces

struct Piece {
    // The order matters: ReadWord tests for Kind <= Time to find the pieces that can follow a T.
    enum { Number, Date, Time, Offset, Word } Kind;
    std::string_view Text;
};

// As the server splits a text: 2024-02-03 and America/New_York are one piece, 3 Feb 2024 and T10:00 are several. None when a
// character has no place in any.
std::vector<Piece> Split(std::string_view text) {
    // An empty result is how a failure is reported: Read then finds neither a clock nor a date and
    // raises the error.
    std::vector<Piece> pieces;
    pieces.reserve(8);
    for (std::size_t size = 0; !text.empty(); text.remove_prefix(size)) {
        const char first = text.front();
        size = 1;
        // The '\0' at the end of the text is no digit, letter or mark, so the tests below need no
        // check of the size.
        const auto next = [&] { return size < text.size() ? text[size] : '\0'; };
        const auto skip = [&](auto belongs) {
            while (size < text.size() && belongs(text[size])) ++size;
        };
        auto kind = Piece::Number;
        if (IsDigit(first)) {
            skip(IsDigit);
            const char mark = next();
            if (mark == ':') {
                kind = Piece::Time;
                skip([](char c) { return IsDigit(c) || c == ':' || c == '.'; });
            } else if (IsDateMark(mark)) {
                ++size;
                // A letter behind the mark, as in 3-Feb-2024, lets the rest of the piece have
                // letters too. Otherwise a second mark must equal the first: 2024-02-03 is one
                // piece.
                const bool hasWord = !IsDigit(next());
                if (!hasWord) skip(IsDigit);
                const bool hasMore = hasWord || next() == mark;
                if (hasMore) skip([&](char c) { return c == mark || IsDigit(c) || (hasWord && IsLetter(c)); });
                // Digits with a single point stay a Number, since 101112.5 is a time. With another
                // mark, as in 101112-05, they become a Date, and ReadPiece sorts out what they
                // are.
                if (hasMore || mark != '.') kind = Piece::Date;
            }
        } else if (IsLetter(first)) {
            kind = Piece::Word;
            skip(IsLetter);
            // A known word ends where the digits begin, so T10:00 gives T and 10:00. An unknown
            // one goes on, as it may be the name of a zone.
            const bool mayGoOn = next() == '+' || IsDigit(next());
            if (IsDateMark(next()) || (mayGoOn && !IsWord(text.substr(0, size)))) {  // Feb-3-2024, EST5EDT
                kind = Piece::Date;
                skip([](char c) { return IsLetter(c) || IsDigit(c) || std::string_view("+-/_.:").find(c) != std::string::npos; });
            }
        } else if (first == '+' || first == '-') {
            kind = Piece::Offset;
            skip(IsBlank);
            // A sign needs a number behind it, though blanks may stand between the two.
            if (!IsDigit(next())) return {};
            skip([](char c) { return IsDigit(c) || c == ':' || c == '.' || c == '-'; });
        } else if (first == '.') {
            skip(IsDigit);
        } else if (IsBlank(first) || (first > ' ' && first < '\x7f')) {
            continue;
        } else {
            return {};
        }
        pieces.push_back({kind, text.substr(0, size)});
    }
    return pieces;
}

// The clock on the wall, with its offset.
ParsedTimeStamp LocalNow() {
    const auto now = std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now()).time_since_epoch().count();
    const auto offset = ToLocalTime(now / 1'000'000).tm_gmtoff;
    // The system clock counts from 1970. The offset is added before the split, so that the day
    // changes at local midnight, and the 10957 days up to 2000 are taken off.
    const auto [days, ticks] = SplitTicks(now + offset * 1'000'000 - (DayOf2000 - DayOf1970) * PgDayTicks);
    return {days, ticks, static_cast<int>(offset)};
}

// Good for one Read: the fields gather what the pieces say and are not reset. It keeps a reference
// to the settings, which must live as long.
class TimeLiteral {
public:
    // Numeric dates from the server follow the order it writes them in, those from elsewhere the
    // order set for input.
    TimeLiteral(std::string_view text, TDataType type, const CodecSettings& settings, bool isFromServer)
        : pieces_(Split(text)),
          type_(type),
          settings_(settings),
          isFromServer_(isFromServer),
          order_(isFromServer ? settings.DateOrder : settings.InputOrder) {}

    ParsedTimeStamp Read() {
        for (std::size_t i = 0; i < pieces_.size(); ++i) ReadPiece(i);
        // A time of day needs a clock and any other type a whole date. A date in front of a time
        // of day is allowed, and serves to find the offset.
        Expect(Has(IsTimeOfDay() ? Clock : Date));

        ParsedTimeStamp result;
        if (Has(Date)) result.Days = GetDays();
        result.Ticks = GetTicks();
        // Comes after days and ticks, because the offset of a named zone depends on the moment.
        result.ZoneSeconds = GetZone(result);
        // A timetz with a date but no zone gets the local offset of that date. Without a date the
        // zone stays empty.
        if (type_ == dtPgTimeTZ && Has(Date) && !result.ZoneSeconds) {
            result.ZoneSeconds = GetUtcOffsetSecondsAt(DecodePgTimeStamp(result.Days, result.Ticks));
        }
        // For a time stamp, 2024-02-03 24:00 is 2024-02-04 00:00. A time of day keeps its 24:00,
        // and a date its day.
        if (!IsTimeOfDay() && type_ != dtPgDate && result.Ticks == PgDayTicks) {
            ++result.Days;
            result.Ticks = 0;
        }
        if (IsTimeOfDay()) result.Days = 0;
        return result;
    }

private:
    bool Has(unsigned parts) const { return (known_ & parts) == parts; }
    bool IsTimeOfDay() const { return type_ == dtPgTime || type_ == dtPgTimeTZ; }
    // What a text says of the date. Without one, numbers are times.
    unsigned KnownDate() const { return IsTimeOfDay() ? Date : known_ & Date; }

    // Callers rely on not coming back from a failure: ToNumber dereferences its result right
    // after.
    void Expect(bool isRight) const {
        if (!isRight) RaiseInvalidTime(type_);
    }
    // Fails if even one of the parts is known, so a whole date cannot follow a year that was read
    // before.
    void Add(unsigned parts) {
        Expect((known_ & parts) == 0);
        known_ |= parts;
    }
    int ToNumber(std::string_view digits) const {
        const auto number = TryParseDecimal<std::int32_t>(digits);
        Expect(number.has_value());
        return *number;
    }
    // 10:11:12
    std::array<int, 3> ToNumbers(std::string_view text) const {
        // Parts that are left out stay 0: 10:11 gives 10, 11 and 0.
        Expect(std::ranges::count(text, ':') <= 2);
        std::array<int, 3> numbers{};
        for (int& number : numbers) {
            if (const auto digits = FetchToken(text, ":"); !digits.empty()) number = ToNumber(digits);
        }
        return numbers;
    }

    void SetDatePart(Part part, int value) {
        Add(part);
        (part == Year ? date_.Year : part == Month ? date_.Month : date_.Day) = value;
    }

    void ReadPiece(std::size_t index) {
        const auto [kind, text] = pieces_[index];
        switch (kind) {
            case Piece::Time:
                // In T10:00 the colon already tells that it is a time. The letter is used up here,
                // or it would be applied to a later number.
                mark_ = 0;
                return ReadClock(text);
            case Piece::Offset:
                return ReadOffset(text);
            case Piece::Number:
                return ReadNumber(text);
            case Piece::Word:
                return ReadWord(text, index + 1 < pieces_.size() ? &pieces_[index + 1] : nullptr);
            case Piece::Date: {
                // A time of day may have its date in front.
                const auto count = pieces_.size();
                // In a time of day, a leading Date piece could also be digits with an offset, as
                // in 101112-05. It counts as a date when a clock comes second or the last piece is
                // one like America/New_York. For other types it is a date until month and day are
                // known.
                const bool mayBeDate =
                    IsTimeOfDay()
                        ? index == 0 && count > 1 && (pieces_[count - 1].Kind == Piece::Date || pieces_[1].Kind == Piece::Time)
                        : !Has(Month | Day);
                if (mark_ == 0 && mayBeDate) return ReadDate(text);
                if (mark_ == 0 && !IsDigit(text.front())) return SetZoneName(text);
                const auto offset = text.find('-');  // 101112-05, J2460344-05
                Expect(offset != text.npos);
                // What precedes the minus is a time, or the number that belongs to a letter read
                // before. The rest, with its sign, is the offset.
                mark_ == 0 ? AddDigits(text.substr(0, offset)) : ReadMarked(text.substr(0, offset));
                return ReadOffset(text.substr(offset));
            }
        }
    }

    // 2024-02-03, 3/2/2024, Feb-3-2024, 2024-034...
    void ReadDate(std::string_view text) {
        hasMonthName_ = false;
        // Numbers wait until the whole piece is read, so that a month name is known before they
        // are given their places, even in 3-Feb-2024.
        std::vector<std::string_view> numbers;
        while (!text.empty()) {
            const auto isNumber = IsDigit(text.front());
            const auto part = TakeWhile(text, isNumber ? IsDigit : IsLetter);
            if (isNumber) numbers.push_back(part);
            if (!isNumber && !part.empty()) SetMonth(part);
            text.remove_prefix(std::min<std::size_t>(1, text.size()));
        }
        // Takes known_ itself, since KnownDate claims a full date for a time of day and would turn
        // the numbers into times.
        for (const auto number : numbers) AddNumber(number, known_ & Date);
        Expect((known_ & ~Zone) == Date);  // the server wants it to come first
    }

    void SetMonth(std::string_view name) {
        SetDatePart(Month, FindMonth(name));
        // AddNumber and ReadWord need to tell a named month, which is certain, from a number that
        // was taken for one.
        hasMonthName_ = true;
    }

    void ReadNumber(std::string_view text) {
        if (mark_ != 0) return ReadMarked(text);
        const auto point = text.find('.');
        // 2024.034 arrives as a Number too, and is complete as the 34th day of its year.
        if (point != text.npos && KnownDate() == 0) return ReadDate(text);  // 3.2 lacks a year
        // Six digits or more are a date or a time by themselves. After a clock and a part of the
        // date they can be a year instead: Feb 3 10:00 102024.
        if (point != text.npos || (text.size() >= 6 && !(Has(Clock) && KnownDate() != 0))) return AddDigits(text);
        AddNumber(text, KnownDate());
    }

    // A number is what the date lacks, in the order of the session. Three digits are a year, or the day of one.
    void AddNumber(std::string_view digits, unsigned date) {
        const int value = ToNumber(digits);
        // More than two digits cannot be a month or a day of the month, so such a number goes
        // first as a year whatever the order is. 3/2/2024 is 3 February with doDMY, and March 2
        // with the month first.
        const bool isLong = digits.size() > 2, yearFirst = isLong || order_ == TDateOrder::doYMD;
        Part part = Day;
        switch (date) {
            case 0:
                part = yearFirst ? Year : order_ == TDateOrder::doDMY ? Day : Month;
                break;
            case Year:
                // Month and day are both taken, so no further number can be added to the date.
                // GetDays counts from January 1.
                if (digits.size() == 3 && value >= 1 && value <= 366) {
                    Add(Month | Day);
                    date_.Month = 1;
                    date_.Day = value;
                    isDayOfYear_ = true;
                    return;
                }
                [[fallthrough]];
            case Day:
                part = Month;
                break;
            case Month:
                // With the month named, a long number is the year, and so is a short one where the
                // year comes first. Otherwise it is the day.
                if (hasMonthName_ && yearFirst) part = Year;
                break;
            case Year | Month:
                if (hasMonthName_ && isLong && hasShortYear_) {  // 03 Feb 2024, also where the year comes first
                    date_.Day = date_.Year;
                    // Year is set and Day is not, so the flip swaps them and leaves room for the
                    // real year.
                    known_ ^= Year | Day;
                    part = Year;
                }
                break;
            case Month | Day:
                part = Year;
                break;
            case Date:
                // The date is complete, so the digits are a time: 1011 after it is 10:11.
                return AddDigits(digits);
            default:
                RaiseInvalidTime(type_);
        }
        SetDatePart(part, value);
        // The count of digits decides, not the value: 24 becomes 2024, but 0024 is the year 24.
        if (part == Year) hasShortYear_ = !isLong;
    }

    // 20240203 and 240203 are dates, 1011, 101112 and 101112.5 times.
    void AddDigits(std::string_view text) {
        const auto digits = text.substr(0, text.find('.'));
        const auto two = [&](std::size_t from) { return ToNumber(digits.substr(from, 2)); };
        if (KnownDate() != Date && digits.size() == text.size() && digits.size() >= 6) {
            // The last four digits are month and day, and all before them is the year: 20240203
            // has four for it, 240203 two.
            const auto yearSize = digits.size() - 4;
            Add(Date);
            date_ = {ToNumber(digits.substr(0, yearSize)), two(yearSize), two(yearSize + 2)};
            hasShortYear_ = yearSize == 2;
            return;
        }
        Expect(digits.size() == 4 || digits.size() == 6);
        SetClock({.Hour = two(0), .Minute = two(2), .Second = digits.size() == 6 ? two(4) : 0}, text.substr(digits.size()));
    }

    // 10:00, 10:00:00.5, or minutes and seconds: 10:00.5
    void ReadClock(std::string_view text) {
        const auto point = std::min(text.find('.'), text.size());
        auto [hour, minute, second] = ToNumbers(text.substr(0, point));
        // With one colon and a fraction, the numbers move down a place: 10:00.5 is read as hour 10
        // and minute 0, and becomes 00:10:00.5.
        if (point != text.size() && std::ranges::count(text, ':') == 1) second = std::exchange(minute, std::exchange(hour, 0));
        SetClock({.Hour = hour, .Minute = minute, .Second = second}, text.substr(point));
    }

    // The fraction begins with its point. The server takes it for a float, and rounds halves to even.
    void SetClock(DateTimeFields clock, std::string_view fraction) {
        Add(Clock);
        const auto digits = fraction.substr(std::min<std::size_t>(fraction.size(), 1));
        // A point without digits is refused.
        Expect(std::ranges::all_of(digits, IsDigit) && (fraction.empty() || !digits.empty()));
        // .9999999 rounds to 1000000 microseconds. GetTicks adds them up, so they carry over into
        // the next second.
        if (!digits.empty()) clock.Microsecond = static_cast<int>(std::nearbyint(ParseDouble("0" + std::string(fraction)) * 1e6));
        clock_ = clock;
    }

    // +02, -05:30, +0530
    void ReadOffset(std::string_view text) {
        Add(Zone);
        const auto digits = Trim(text.substr(1));
        auto [hours, minutes, seconds] = ToNumbers(digits);
        // Without a colon, +0530 is read as 530 hours. Division by 100 leaves 5 hours, and the
        // remainder is 30 minutes.
        if (digits.size() > 2 && digits.find(':') == digits.npos) minutes = std::exchange(hours, hours / 100) % 100;
        Expect(hours <= 15 && minutes <= 59 && seconds <= 59);
        seconds += (hours * 60 + minutes) * 60;
        zone_ = text.starts_with('-') ? -seconds : seconds;
    }

    // The name is kept as it is, since the date that decides its offset may still follow.
    void SetZoneName(std::string_view name) {
        Add(Zone);
        zoneName_ = name;
    }

    void ReadWord(std::string_view text, const Piece* next) {
        const auto is = [text](std::string_view words) { return HasWord(words, text); };
        // After the clock the server writes the zone, and abbreviations such as SAT would pass for
        // a weekday below.
        if (isFromServer_ && Has(Clock) && !is("bc")) return SetZoneName(text);  // whatever it is called
        if (is("at on")) return;
        // Any unknown word is taken for a zone here. GetZone raises the error if there is no such
        // zone.
        if (!IsWord(text)) return SetZoneName(text);
        if (is("am pm")) {
            Add(HalfDay);
            isAfternoon_ = is("pm");
        } else if (is("ad bc")) {
            Add(Era);
            isBC_ = is("bc");
        } else if (is("t y m d j jd julian")) {
            // The first letter is enough: j, jd and julian all become 'j'. The mark waits for the
            // next piece.
            mark_ = LowerAscii(text.front());
            const bool mayBeTime = KnownDate() == Date && next && next->Kind <= Piece::Time;
            Expect(mark_ != 't' || mayBeTime);
        } else if (FindMonth(text) != 0) {
            Expect(!IsTimeOfDay());
            // With the month first, 3 Feb has stored 3 as the month. It moves to the day, and the
            // flip frees Month for SetMonth.
            if (Has(Month) && !Has(Day) && !hasMonthName_) {  // 3 Feb: the first number was no month
                date_.Day = date_.Month;
                known_ ^= Month | Day;
            }
            SetMonth(text);
        } else if (IsWeekday(text)) {
            Expect(!IsTimeOfDay());
            // Noted so that it cannot come twice. It is not compared with the date.
            Add(Weekday);
        } else {
            // A word that stands for a moment. The day changes at the local midnight.
            const auto now = LocalNow();
            if (is("now epoch allballs")) {
                // These bring their own zone, so another one in the text is an error. today,
                // tomorrow and yesterday set the date alone, and a clock may be added.
                Add(Clock | Zone);
                clock_ = DecodePgTimeStamp(0, is("now") ? now.Ticks : 0);
                zone_ = is("now") ? now.ZoneSeconds : 0;
                if (is("allballs") || (is("now") && IsTimeOfDay())) return;
            }
            Expect(!IsTimeOfDay());
            Add(Date);
            // epoch is 10957 days before 2000-01-01. The comparisons count as 0 or 1, so tomorrow
            // adds a day, yesterday takes one off, and now and today leave it.
            day_ = is("epoch") ? DayOf1970 - DayOf2000 : now.Days + is("tomorrow") - is("yesterday");
        }
    }

    // What follows a letter: y2024m02d03, J2460344.5, T1011
    void ReadMarked(std::string_view text) {
        // Clears the mark, as a letter applies to one number.
        const char mark = std::exchange(mark_, 0);
        if (mark == 't') return AddDigits(text);
        const auto point = std::min(text.find('.'), text.size());
        const int value = ToNumber(text.substr(0, point));
        Expect(point == text.size() || mark == 'j');
        // The year is taken as written: y24 is the year 24, as hasShortYear_ is not set.
        if (mark != 'j') return SetDatePart(mark == 'y' ? Year : mark == 'm' ? Month : Day, value);

        constexpr int julianDayOf2000 = 2'451'545;
        Add(Date);
        // J2460344 is 8799 days after 2000-01-01, which is 2024-02-03.
        day_ = EncodePgDate(DateOfDay(value - julianDayOf2000 + DayOf2000));
        if (point == text.size()) return;
        Add(Clock);
        // The fraction counts from midnight here, so .5 is 12:00.
        const double fraction = ParseDouble("0" + std::string(text.substr(point)));
        clock_ = DecodePgTimeStamp(0, static_cast<std::int64_t>(fraction * PgDayTicks));
    }

    std::int32_t GetDays() const {
        // Set by a Julian day or a word such as today, which leave date_ without a meaning.
        if (day_) return *day_;
        auto date = date_;
        if (hasShortYear_ && !isBC_) {
            // Short years run from 1970 to 2069: 69 is 2069 and 70 is 1970. Before Christ they are
            // taken as they are.
            date.Year += date.Year < 70 ? 2000 : 1900;
        } else {
            Expect(date.Year > 0);
        }
        // The calendar used for counting has a year 0, which is 1 BC. So 44 BC is -43.
        if (isBC_) date.Year = 1 - date.Year;
        // Day 34 of 2024 is January 1 plus 33 days, February 3.
        if (isDayOfYear_) return EncodePgDate({date.Year, 1, 1}) + date.Day - 1;
        return EncodePgDate(date);
    }

    std::int64_t GetTicks() const {
        auto clock = clock_;
        if (Has(HalfDay)) {
            Expect(clock.Hour <= 12);
            // 12 am is hour 0 and 12 pm is hour 12. This waits until now because am and pm usually
            // follow the clock.
            clock.Hour = clock.Hour % 12 + (isAfternoon_ ? 12 : 0);
        }
        // A minute may have a 60th second, and a day ends at 24:00.
        Expect(clock.Hour <= 24 && clock.Minute <= 59 && clock.Second <= 60);
        constexpr std::int64_t second = 1'000'000;
        const auto ticks = ((clock.Hour * 60 + clock.Minute) * 60 + clock.Second) * second + clock.Microsecond;
        // Refuses 24:00:01 and 23:59:60.5, which pass the checks above. 23:59:60 is exactly a full
        // day and stays.
        Expect(ticks <= PgDayTicks);
        return ticks;
    }

    std::optional<int> FindGivenAbbreviation() const {
        if (!settings_.Abbreviations) return std::nullopt;
        const auto found = settings_.Abbreviations->find(UpperAscii(zoneName_));
        return found == settings_.Abbreviations->end() ? std::nullopt : std::optional(found->second);
    }

    // Looks in the session's zone alone, and raises an error rather than guess, since one
    // abbreviation can stand for several offsets.
    int GetServerZone(std::int64_t local) const {
        if (const auto offset = FindOffset(settings_.TimeZone, zoneName_, local)) return *offset;
        throw EConvertError("It is unclear which time \"" + std::string(zoneName_) + "\" is in the time zone \"" +
                            settings_.TimeZone + "\". With the DateStyle ISO the server writes a number instead");
    }

    std::optional<int> GetZone(const ParsedTimeStamp& time) const {
        if (zoneName_.empty()) return zone_;
        // The wall clock as seconds since 1970, as if it were UTC. The lookups take it as local
        // time.
        const auto local = (std::int64_t{time.Days} + DayOf2000 - DayOf1970) * 86400 + time.Ticks / 1'000'000;
        if (isFromServer_) return GetServerZone(local);
        std::string abbreviated(FindAbbreviationRegion(zoneName_));
        const auto given = FindGivenAbbreviation();
        // The given table decides what an abbreviation means. If its offset is not the one that
        // the region has now, another place is meant and the region is dropped.
        if (given && !abbreviated.empty() && given != FindRegionOffset(abbreviated, std::time(nullptr))) abbreviated.clear();
        // The session's own zone comes first, so that an abbreviation used there has its local
        // meaning at that time.
        for (const auto& zone : {settings_.TimeZone, abbreviated}) {
            if (zone.empty()) continue;
            if (const auto offset = FindOffset(zone, zoneName_, local)) return offset;
        }
        if (Has(Date) && !abbreviated.empty()) return FindRegionOffset(abbreviated, local);
        // Where a table is given, it replaces the built-in abbreviations altogether.
        if (const auto offset = settings_.Abbreviations ? given : FindAbbreviation(zoneName_)) return offset;
        const std::string region(SpellTimeZone(zoneName_));
        const auto offset = FindRegionOffset(region, local);
        if (!Has(Date)) {  // only a zone whose clocks never changed needs none
            // The offset must be the same at three moments: the one given, one in 1811 before
            // zones were standardised, and one in June 1970 when summer time would show.
            constexpr std::int64_t in1811 = -5'000'000'000, inSummer = 15'000'000;
            Expect(offset && offset == FindRegionOffset(region, in1811) && offset == FindRegionOffset(region, inSummer));
        }
        if (offset) return offset;
        const auto known = FindTimeZone(zoneName_);
        Expect(known.has_value());
        return known;
    }

    const std::vector<Piece> pieces_;
    const TDataType type_;
    const CodecSettings& settings_;
    const bool isFromServer_;
    const TDateOrder order_;
    unsigned known_ = 0;
    // When set, GetDays ignores date_ and the era.
    std::optional<std::int32_t> day_;  // instead of its date
    DateTimeFields date_;
    bool hasMonthName_ = false;
    bool hasShortYear_ = false;  // 24 is 2024
    bool isDayOfYear_ = false;   // the day, with month 1
    bool isBC_ = false;
    DateTimeFields clock_;
    bool isAfternoon_ = false;
    std::optional<int> zone_;
    std::string_view zoneName_;
    char mark_ = 0;  // the letter in front of the next number
};

}  // namespace

bool HasZoneAbbreviation(std::string_view text) {
    const auto pieces = Split(text);
    return std::ranges::any_of(pieces, [](const Piece& piece) {
        // Names with a slash and numeric offsets are other kinds of pieces and do not count, nor
        // do words the reader knows, such as Sat or Feb.
        constexpr std::size_t shortest = 3;  // Z is the same everywhere
        return piece.Kind == Piece::Word && piece.Text.size() >= shortest && !HasWord("utc gmt", piece.Text) &&
               !IsWord(piece.Text);
    });
}

ParsedTimeStamp ReadTimeLiteral(std::string_view text, TDataType type, const CodecSettings& settings, bool isFromServer) {
    // A time of day has no infinity. The word then goes to the reader, which raises an error for
    // want of a clock.
    const bool hasInfinity = type != dtPgTime && type != dtPgTimeTZ;
    if (const auto infinity = hasInfinity ? ReadInfinity(text) : 0) return {.Ticks = infinity};
    return TimeLiteral(text, type, settings, isFromServer).Read();
}
