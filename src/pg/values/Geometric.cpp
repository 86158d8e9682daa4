#include "pg/values/Geometric.h"

#include <cmath>
#include <limits>

#include "runtime/Bytes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

[[noreturn]] void RaiseInvalidPoint() { throw EConvertError("Invalid POINT string"); }
[[noreturn]] void RaiseInvalidText() { throw EConvertError("Invalid geometric string"); }

// The numbers between the commas, whatever brackets stand around them: the server, too, takes every figure in several forms.
std::vector<double> ParseCoordinates(std::string_view text) {
    constexpr std::string_view Marks = "()[]{}<> \t\r\n";
    std::vector<double> numbers;
    if (text.find_first_not_of(Marks) == std::string_view::npos) return numbers;
    for (bool isLast = false; !isLast;) {
        isLast = text.find(',') == std::string_view::npos;
        std::string_view number = FetchToken(text, ",");
        number.remove_prefix(std::min(number.find_first_not_of(Marks), number.size()));
        number = number.substr(0, number.find_last_not_of(Marks) + 1);
        numbers.push_back(ParseServerFloat(number));
    }
    return numbers;
}

std::vector<double> ParseCoordinates(std::string_view text, std::size_t count) {
    auto numbers = ParseCoordinates(text);
    if (numbers.size() != count) RaiseInvalidText();
    return numbers;
}

double LoadCoordinate(std::string_view wire, std::size_t index) { return LoadBE<double>(wire.data() + index * sizeof(double)); }

}  // namespace

double ParseServerFloat(std::string_view text) {
    constexpr double infinity = std::numeric_limits<double>::infinity();
    auto word = Trim(text);
    const bool isNegative = word.starts_with('-');
    word.remove_prefix(isNegative || word.starts_with('+'));
    if (EqualsNoCase(word, "nan")) return std::numeric_limits<double>::quiet_NaN();
    if (EqualsNoCase(word, "infinity") || EqualsNoCase(word, "inf")) return isNegative ? -infinity : infinity;
    const double number = ParseDouble(text);
    const bool isTooSmall = number == 0 && word.substr(0, word.find_first_of("eE")).find_first_of("123456789") != word.npos;
    if (std::isinf(number) || isTooSmall) RaiseOutOfRange();
    return number;
}

std::string TPgPoint::ToText(int digits) const { return "(" + FloatToText(X, digits) + "," + FloatToText(Y, digits) + ")"; }

void TPgPoint::SetAsString(std::string_view text) {
    text = Trim(text);
    if (text.starts_with('(')) {
        if (!text.ends_with(')')) RaiseInvalidPoint();
        text = text.substr(1, text.size() - 2);
    }
    if (text.find(',') == std::string_view::npos) RaiseInvalidPoint();
    const double x = ParseServerFloat(FetchToken(text, ","));
    *this = TPgPoint(x, ParseServerFloat(text));
}

void TPgPoint::ReadWire(std::string_view bytes) { *this = TPgPoint(LoadCoordinate(bytes, 0), LoadCoordinate(bytes, 1)); }

std::string TPgPointsArray::ToText(int digits) const {
    std::string text(1, GetClosed() ? '(' : '[');
    for (const TPgPoint& point : Points) {
        if (text.size() > 1) text += ',';
        text += point.ToText(digits);
    }
    return text += GetClosed() ? ')' : ']';
}

void TPgPointsArray::SetAsString(std::string_view text) {
    text = Trim(text);
    const bool isOpen = text.starts_with('[');
    if (isOpen && !text.ends_with(']')) RaiseInvalidText();
    const std::vector<double> numbers = ParseCoordinates(text);
    if (numbers.size() % 2 != 0) RaiseInvalidText();

    SetIsNull(false);
    SetClosed(!isOpen);
    Points.clear();
    for (std::size_t i = 0; i < numbers.size(); i += 2) Points.emplace_back(numbers[i], numbers[i + 1]);
}

void TPgPointsArray::ReadWire(std::string_view bytes) {
    constexpr std::size_t pointSize = 2 * sizeof(double);
    bytes.remove_prefix(bytes.size() % pointSize);  // the count of a polygon's points
    SetIsNull(false);
    Points.clear();
    for (std::size_t i = 0; i < bytes.size() / sizeof(double); i += 2) {
        Points.emplace_back(LoadCoordinate(bytes, i), LoadCoordinate(bytes, i + 1));
    }
}

void TPgTwoPoints::SetAsString(std::string_view text) {
    ParseCoordinates(text, 4);
    TPgPointsArray::SetAsString(text);
}

std::string TPgLSeg::GetServerText() const {
    auto text = ToText(0);
    text.front() = '[';
    text.back() = ']';
    return text;
}

std::string TPgBox::GetServerText() const {
    const auto text = ToText(0);
    return text.substr(1, text.size() - 2);
}

void TPgPath::ReadWire(std::string_view bytes) {
    Closed = bytes[0] != 0;
    TPgPointsArray::ReadWire(bytes.substr(1));
}

std::string TPgCircle::ToText(int digits) const { return "<" + Center.ToText(digits) + "," + FloatToText(Radius, digits) + ">"; }

void TPgCircle::SetAsString(std::string_view text) {
    const auto numbers = ParseCoordinates(text, 3);
    SetIsNull(false);
    Center = TPgPoint(numbers[0], numbers[1]);
    Radius = numbers[2];
}

void TPgCircle::ReadWire(std::string_view bytes) {
    SetIsNull(false);
    Center.ReadWire(bytes);
    Radius = LoadCoordinate(bytes, 2);
}

std::string TPgLine::ToText(int digits) const {
    return "{" + FloatToText(A, digits) + "," + FloatToText(B, digits) + "," + FloatToText(C, digits) + "}";
}

void TPgLine::SetAsString(std::string_view text) {
    auto numbers = ParseCoordinates(text);
    if (numbers.size() == 4) {  // two points on it
        const double x = numbers[0], y = numbers[1], width = numbers[2] - x, height = numbers[3] - y;
        if (width == 0 && height == 0) RaiseInvalidText();
        const double slope = height / width;
        numbers = width == 0 ? std::vector{-1.0, 0.0, x} : std::vector{slope, -1.0, y - slope * x};
    }
    if (numbers.size() != 3 || (numbers[0] == 0 && numbers[1] == 0)) RaiseInvalidText();
    SetIsNull(false);
    A = numbers[0];
    B = numbers[1];
    C = numbers[2];
}

void TPgLine::ReadWire(std::string_view bytes) {
    SetIsNull(false);
    A = LoadCoordinate(bytes, 0);
    B = LoadCoordinate(bytes, 1);
    C = LoadCoordinate(bytes, 2);
}
