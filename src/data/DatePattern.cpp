/*
 * Reads a date or time by walking through a format pattern and taking the matching piece off the
 * front of the text. Numbers are parsed, while names, marks and separators are compared with what
 * FormatDateTime writes under the same settings. The values gather in one set of fields, and
 * Finish decides at the end whether they make a whole date or time.
 */
#include "data/DatePattern.h"

#include <algorithm>

#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

class PatternReader {
public:
    PatternReader(std::string_view text, const FormatSettings& settings) : text_(text), settings_(settings) {}

    bool Read(std::string_view pattern);  // false when the text is another one
    std::optional<ParsedDateTime> Finish();

private:
    bool ReadRun(std::string_view run, bool afterHour);
    bool ReadNumber(int& field, std::size_t digits);
    bool ReadFraction(std::size_t digits);
    bool ReadYear(std::size_t digits);
    bool Skip(std::string_view expected);
    // Finds out which value the pattern has written: tries count of them.
    template <class Fields> std::optional<int> Find(std::string_view pattern, int count, Fields fields);

    std::string_view text_;
    const FormatSettings& settings_;
    // A text with only a time keeps this date.
    ParsedDateTime parsed_{DateOfDay(DayOf1899)};
    std::string read_;         // the letters of what the text has, with n for minutes
    std::optional<int> half_;  // 1 behind noon, where the text says so
};

bool PatternReader::Skip(std::string_view expected) {
    if (!text_.starts_with(expected)) return false;
    text_.remove_prefix(expected.size());
    return true;
}

// The first candidate whose written form starts the text wins, and upper and lower case must
// agree.
template <class Fields> std::optional<int> PatternReader::Find(std::string_view pattern, int count, Fields fields) {
    for (int i = 0; i < count; ++i) {
        if (Skip(FormatDateTime(pattern, fields(i), settings_))) return i;
    }
    return std::nullopt;
}

bool PatternReader::ReadNumber(int& field, std::size_t digits) {
    // Stops at the first other character, the end of the text or the digit limit: with 4 digits
    // "20240131" gives 2024 and leaves "0131".
    const auto end = std::min(text_.find_first_not_of("0123456789"), std::min(text_.size(), digits));
    const auto number = TryParseDecimal<int>(text_.substr(0, end));
    text_.remove_prefix(end);
    if (number) field = *number;
    return number.has_value();
}

bool PatternReader::ReadFraction(std::size_t digits) {
    const auto before = text_.size();
    auto& fraction = parsed_.Fields.Microsecond;
    if (!ReadNumber(fraction, digits)) return false;
    // Scales by the digits found, not those in the pattern: "25" becomes 250000 microseconds.
    for (auto i = before - text_.size(); i < 6; ++i) fraction *= 10;
    return true;
}

bool PatternReader::ReadYear(std::size_t digits) {
    if (!ReadNumber(parsed_.Fields.Year, digits)) return false;
    if (digits > 2) return true;
    const int first = DateTimeSyntax(settings_).FirstYear;
    // Picks the year within the hundred that begin at first. If that is 1950, then 50 gives 1950
    // and 49 gives 1950 + 99 = 2049.
    parsed_.Fields.Year = first + (parsed_.Fields.Year - first % 100 + 100) % 100;
    return true;
}

bool PatternReader::ReadRun(std::string_view run, bool afterHour) {
    auto& fields = parsed_.Fields;
    const auto count = run.size();
    const char letter = LowerAscii(run.front()) == 'm' && afterHour ? 'n' : LowerAscii(run.front());
    // Seven days in a row cover every weekday name. The name is only taken off the text: it is not
    // checked against the date and does not count as part of one.
    if (letter == 'd' && count > 2) return Find(run, 7, [](int day) { return DateOfDay(day + 1); }).has_value();
    read_ += letter;
    // One letter or two read alike, so "d" accepts 31 and "dd" accepts 5.
    if (letter == 'd') return ReadNumber(fields.Day, 2);
    if (letter == 'n') return ReadNumber(fields.Minute, 2);
    if (letter == 'h') return ReadNumber(fields.Hour, 2);
    if (letter == 's') return ReadNumber(fields.Second, 2);
    if (letter == 'z') return ReadFraction(std::min<std::size_t>(count, 6));
    if (letter == 'y') return ReadYear(count <= 2 ? 2 : 4);
    if (count <= 2) return ReadNumber(fields.Month, 2);
    const auto month = Find(run, 12, [](int index) { return DateTimeFields{.Month = index + 1}; });
    fields.Month = month.value_or(0) + 1;
    return month.has_value();
}

bool PatternReader::Read(std::string_view pattern) {
    char last = '\0';
    while (!pattern.empty()) {
        const char c = LowerAscii(pattern.front());
        std::size_t count = 1;
        while (count < pattern.size() && LowerAscii(pattern[count]) == c) ++count;
        bool isRead = true;
        if (c == '"' || c == '\'') {
            // Without a closing quote the rest of the pattern is literal, and the minimum below
            // keeps count within it.
            const auto quoted = pattern.substr(1, pattern.find(c, 1) - 1);
            count = std::min(quoted.size() + 2, pattern.size());
            isRead = Skip(quoted);
        } else if (c == 'a') {
            // A mark counts by its own length, not by how often its first letter repeats.
            count = 1;
            for (const std::string_view mark : {"am/pm", "a/p", "ampm"}) {
                if (LowerAscii(pattern.substr(0, mark.size())) == mark) count = std::max(count, mark.size());
            }
            half_ = Find(pattern.substr(0, count), 2, [](int half) { return DateTimeFields{.Hour = half * 12}; });
            isRead = half_.has_value();
        } else if (std::string_view("dhmnsyz").find(c) != std::string_view::npos) {
            const bool isNamed = c == 'd' && count > 4;
            // Five letters stand for the short date format, more for the long one, which is read
            // as a nested pattern.
            isRead = isNamed ? Read(count == 5 ? settings_.ShortDateFormat : settings_.LongDateFormat)
                             : ReadRun(pattern.substr(0, count), last == 'h');
        } else if (c == 't') {
            isRead = Read(count == 1 ? settings_.ShortTimeFormat : settings_.LongTimeFormat);
        } else {
            isRead = Skip(FormatDateTime(pattern.substr(0, count), {}, settings_));
        }
        if (!isRead) return false;
        // Separators do not count, so in "hh:mm" the colon leaves the hour as the last letter and
        // "mm" means minutes.
        if (IsLetter(c)) last = c;
        pattern.remove_prefix(count);
    }
    return true;
}

std::optional<ParsedDateTime> PatternReader::Finish() {
    // Done last because the mark may stand before the hour. 12 with 0 gives 0, 12 with 1 gives 12,
    // and 3 with 1 gives 15.
    if (half_) parsed_.Fields.Hour = parsed_.Fields.Hour % 12 + *half_ * 12;
    const auto has = [this](std::string_view letters) { return read_.find_first_of(letters) != read_.npos; };
    parsed_.HasTime = has("hnsz");
    parsed_.HasDate = has("y") && has("m") && has("d");
    const bool isPart = has("ymd") && !parsed_.HasDate;  // of a date
    // Refuses leftover text, a date that lacks year, month or day, and fields that cannot be
    // encoded.
    if (!text_.empty() || isPart || !TryEncodeDateTime(parsed_.Fields)) return std::nullopt;
    return parsed_;
}

}  // namespace

std::optional<ParsedDateTime> ReadByPattern(std::string_view text, std::string_view pattern, const FormatSettings& settings) {
    PatternReader reader(text, settings);
    return reader.Read(pattern) ? reader.Finish() : std::nullopt;
}
