/*
 * Reads and writes the server's geometric values as text and reads their binary form, a run of
 * big-endian doubles. ShapeReader moves through a view of the text and raises the error it was
 * given as soon as something does not fit. The SetAsString methods gather their numbers in locals
 * and assign them after the end of the text has been checked, so a refused text changes nothing.
 * The binary readers check no lengths: the caller has to pass the bytes of a whole value.
 */
#include "pg/values/Geometric.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "pg/values/TextScan.h"
#include "runtime/Bytes.h"
#include "runtime/Number.h"

namespace {

constexpr auto InvalidPoint = "Invalid POINT string", InvalidShape = "Invalid geometric string";

// The brackets of the server, with which it is generous: around the points, around all of them, or none at all.
class ShapeReader {
public:
    ShapeReader(std::string_view text, const char* error) : rest_(text), error_(error) {}

    [[noreturn]] void RaiseInvalid() const { throw EConvertError(error_); }

    // Blanks are consumed even when the mark is not there; the mark itself only when it is.
    bool Take(char mark) {
        SkipBlanks();
        return TakeMark(rest_, mark);
    }
    void Expect(bool isThere) const {
        if (!isThere) RaiseInvalid();
    }
    void ExpectEnd() {
        SkipBlanks();
        Expect(rest_.empty());
    }

    double ReadNumber() {
        SkipBlanks();
        // The number runs up to the next mark or blank, so that words such as NaN and exponents
        // reach ParseServerFloat in one piece.
        const auto number = rest_.substr(0, rest_.find_first_of(",()[]{}<> \t\r\n\v\f"));
        Expect(!number.empty());
        rest_.remove_prefix(number.size());
        return ParseServerFloat(number);
    }
    TPgPoint ReadPoint() {
        const bool hasBracket = Take('(');
        const double x = ReadNumber();
        Expect(Take(','));
        const TPgPoint point(x, ReadNumber());
        // A closing bracket is due only after an opening one: (1,2) and 1,2 are both points.
        Expect(!hasBracket || Take(')'));
        return point;
    }

    // Whether a bracket around the whole comes first: another one follows, or there is no other.
    bool TakeOuterBracket(bool mayBeTheOnly = true) {
        // Looks ahead and then puts the text back. In ((0,0),(1,1)) a second bracket follows at
        // once, and in (0,0,1,1) there is no other, so both have an outer one. In (0,0),(1,1) the
        // first bracket belongs to the point. Circles pass false, because the only bracket of
        // (1,2),3 is that of the center.
        const auto before = rest_;
        const bool isOuter = Take('(') && (Take('(') || (mayBeTheOnly && rest_.find('(') == rest_.npos));
        rest_ = before;
        return isOuter && Take('(');
    }

private:
    void SkipBlanks() { SkipAny(rest_, Blanks); }

    std::string_view rest_;
    const char* error_;
};

// The index counts doubles, not bytes.
double LoadCoordinate(std::string_view wire, std::size_t index) { return LoadBE<double>(wire.data() + index * sizeof(double)); }

}  // namespace

double ParseServerFloat(std::string_view text) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    auto word = Trim(text);
    const bool isNegative = TakeMinus(word);
    if (EqualsNoCase(word, "nan")) return std::numeric_limits<double>::quiet_NaN();
    if (EqualsNoCase(word, "infinity") || EqualsNoCase(word, "inf")) return isNegative ? -infinity : infinity;
    constexpr std::string_view hexDigits = "0123456789abcdefABCDEF.";
    // The prefix is cut off because from_chars does not take it. The third character is checked
    // first, since from_chars would accept a minus there and read 0x-1 as a number.
    if (word.size() > 2 && StartsWithNoCase(word, "0x") && hexDigits.find(word[2]) != word.npos) {  // 0x1.8p3
        double number = 0;
        const auto* const end = word.data() + word.size();
        const auto [stop, error] = std::from_chars(word.data() + 2, end, number, std::chars_format::hex);
        if (error == std::errc::result_out_of_range) RaiseOutOfRange();
        if (error == std::errc() && stop == end) return isNegative ? -number : number;
    }
    const double number = ParseDouble(text);
    // A zero is believed only if the digits before the exponent are zeros, too: 0e5 is 0, but a
    // 1e-400 that came out as 0 is out of range.
    const bool isTooSmall = number == 0 && word.substr(0, word.find_first_of("eE")).find_first_of("123456789") != word.npos;
    if (std::isinf(number) || isTooSmall) RaiseOutOfRange();
    return number;
}

std::string TPgPoint::ToText(int digits) const { return "(" + FloatToText(X, digits) + "," + FloatToText(Y, digits) + ")"; }

void TPgPoint::SetAsString(std::string_view text) {
    ShapeReader reader(text, InvalidPoint);
    const auto point = reader.ReadPoint();
    reader.ExpectEnd();
    *this = point;
}

void TPgPoint::ReadWire(std::string_view bytes) { *this = TPgPoint(LoadCoordinate(bytes, 0), LoadCoordinate(bytes, 1)); }

// Also true when there are no points at all.
bool TPgPointsArray::IsZero() const { return std::ranges::all_of(Points, &TPgPoint::GetIsNull); }

std::string TPgPointsArray::ToText(int digits) const {
    std::string text(1, GetClosed() ? '(' : '[');
    for (const TPgPoint& point : Points) {
        if (text.size() > 1) text += ',';
        text += point.ToText(digits);
    }
    return text += GetClosed() ? ')' : ']';
}

void TPgPointsArray::SetAsString(std::string_view text) {
    // Each point has a comma inside and one between it and the next, so n points have 2n - 1, an
    // odd number: ((0,0),(1,1)) has three commas and (3 + 1) / 2 = 2 points. A text without
    // commas, such as (), has no points.
    const auto commas = std::ranges::count(text, ',');
    if (commas % 2 == 0 && commas > 0) throw EConvertError(InvalidShape);
    ReadPoints(text, (commas + 1) / 2);
}

void TPgPointsArray::ReadPoints(std::string_view text, std::ptrdiff_t count) {
    ShapeReader reader(text, InvalidShape);
    const bool isOpen = reader.Take('['), hasBracket = !isOpen && reader.TakeOuterBracket();
    std::vector<TPgPoint> points;
    for (; count > 0; --count) {
        points.push_back(reader.ReadPoint());
        reader.Take(',');
    }
    // An opening square bracket may be closed by either kind. Round ones around the whole must be
    // closed if they were opened.
    reader.Expect(isOpen ? reader.Take(']') || reader.Take(')') : !hasBracket || reader.Take(')'));
    reader.ExpectEnd();

    SetIsNull(false);
    // Only the square bracket makes a path open; points without any outer bracket are closed.
    SetClosed(!isOpen);
    Points = std::move(points);
}

void TPgPointsArray::ReadWire(std::string_view bytes) {
    constexpr std::size_t pointSize = 2 * sizeof(double);
    // What exceeds whole points of 16 bytes is the count in front: a triangle has 4 + 48 = 52
    // bytes, and 52 % 16 = 4 are dropped. Two points have 32 bytes and lose nothing.
    bytes.remove_prefix(bytes.size() % pointSize);  // the count of a polygon's points
    SetIsNull(false);
    Points.clear();
    for (std::size_t i = 0; i < bytes.size() / sizeof(double); i += 2) {
        Points.emplace_back(LoadCoordinate(bytes, i), LoadCoordinate(bytes, i + 1));
    }
}

void TPgTwoPoints::SetAsString(std::string_view text) { ReadPoints(text, 2); }

// There are two, also when a program has taken some away.
std::string TPgTwoPoints::JoinPoints(int digits) const {
    // A missing point is written as (0,0).
    const auto textOf = [&](std::size_t i) { return (i < Points.size() ? Points[i] : TPgPoint()).ToText(digits); };
    return textOf(0) + "," + textOf(1);
}

void TPgPath::ReadWire(std::string_view bytes) {
    // The flag is one byte in front of the count and the points, which the base class reads.
    Closed = bytes[0] != 0;
    TPgPointsArray::ReadWire(bytes.substr(1));
}

std::string TPgCircle::ToText(int digits) const { return "<" + Center.ToText(digits) + "," + FloatToText(Radius, digits) + ">"; }

void TPgCircle::SetAsString(std::string_view text) {
    ShapeReader reader(text, InvalidShape);
    const bool isAngled = reader.Take('<'), hasBracket = !isAngled && reader.TakeOuterBracket(false);
    const auto center = reader.ReadPoint();
    reader.Take(',');
    const double radius = reader.ReadNumber();
    // Written as a negation so that NaN passes, which radius >= 0 would refuse.
    reader.Expect(!(radius < 0));
    reader.Expect(!(isAngled || hasBracket) || reader.Take(')') || reader.Take('>'));
    reader.ExpectEnd();
    Center = center;
    Radius = radius;
}

void TPgCircle::ReadWire(std::string_view bytes) {
    Center.ReadWire(bytes);
    Radius = LoadCoordinate(bytes, 2);
}

std::string TPgLine::ToText(int digits) const {
    return "{" + FloatToText(A, digits) + "," + FloatToText(B, digits) + "," + FloatToText(C, digits) + "}";
}

void TPgLine::SetAsString(std::string_view text) {
    ShapeReader reader(text, InvalidShape);
    double a = 0, b = 0, c = 0;
    if (reader.Take('{')) {
        a = reader.ReadNumber();
        reader.Expect(reader.Take(','));
        b = reader.ReadNumber();
        reader.Expect(reader.Take(','));
        c = reader.ReadNumber();
        // With A and B both zero, the equation describes no line.
        reader.Expect(reader.Take('}') && (a != 0 || b != 0));
        reader.ExpectEnd();
    } else {
        TPgLSeg part;  // of the line
        // Take has consumed blanks at most, so the whole text is read again, now as two points.
        // The reader is needed further only to raise the error.
        part.SetAsString(text);
        const auto &from = part.Points[0], &to = part.Points[1];
        const double width = to.X - from.X, height = to.Y - from.Y;
        reader.Expect(width != 0 || height != 0);
        // The points (0,1) and (2,5) have the slope 4 / 2 = 2, which gives {2,-1,1}, that is 2x -
        // y + 1 = 0. A vertical line through x = 3 has no slope and becomes {-1,0,3}.
        a = width == 0 ? -1 : height / width + 0.0;  // no negative zero
        b = width == 0 ? 0 : -1;
        c = width == 0 ? from.X : from.Y - a * from.X;
    }
    *this = TPgLine(a, b, c);
}

void TPgLine::ReadWire(std::string_view bytes) {
    *this = TPgLine(LoadCoordinate(bytes, 0), LoadCoordinate(bytes, 1), LoadCoordinate(bytes, 2));
}
