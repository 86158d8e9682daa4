/*
 * Converts strings, dates, object ids and 128-bit decimals to and from the forms they have in JSON
 * documents. Escaping and unescaping share one pair of tables and copy the runs between escapes in
 * one piece. Decimals are taken apart into sign, digits and a power of ten, and put together again
 * from these. The functions keep no state between calls.
 */
#include "json/JsonText.h"

#include <algorithm>

#include "runtime/Bytes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

// The two tables go together by index: the character at a place here is written as a backslash and
// the letter at the same place below. A change to one needs the same change to the other.
constexpr std::string_view Escaped = "\b\t\n\f\r\"/\\";
constexpr std::string_view EscapeLetters = "btnfr\"/\\";

// Bytes from 128 up count as plain, which is why UTF-8 sequences pass through unchanged.
constexpr auto IsPlain = [] {
    std::array<bool, 256> plain{};
    for (int c = 32; c < 256; ++c) plain[c] = true;
    for (char c : Escaped) plain[static_cast<unsigned char>(c)] = false;
    return plain;
}();

// The code unit of "\uXXXX" at the start of the text.
std::optional<std::uint32_t> UnicodeEscape(std::string_view text) {
    std::array<std::byte, 2> unit;
    if (!text.starts_with("\\u") || text.size() < 6 || DecodeHex(text.substr(2, 4), unit) != 2) return std::nullopt;
    return LoadBE<std::uint16_t>(unit.data());
}

// Appends what the escape at the start of the text stands for, and returns its length; 0 when it is none.
std::size_t Unescape(std::string_view text, std::string& to) {
    if (text.size() < 2) return 0;
    if (const std::size_t letter = EscapeLetters.find(text[1]); letter != EscapeLetters.npos) {
        to += Escaped[letter];
        return 2;
    }
    const auto unit = UnicodeEscape(text);
    if (!unit) return 0;
    if (*unit < 0xD800 || *unit > 0xDFFF) {
        AppendUtf8(to, *unit);
        return 6;
    }
    // Only a high half, below 0xDC00, looks for a partner. A lone half takes up just its own 6
    // characters, so an escape behind it is still decoded by itself.
    const auto second = *unit < 0xDC00 ? UnicodeEscape(text.substr(6)) : std::nullopt;
    if (!second || *second < 0xDC00 || *second > 0xDFFF) {
        AppendUtf8(to, 0xFFFD);
        return 6;
    }
    AppendUtf8(to, 0x10000 + ((*unit - 0xD800) << 10) + (*second - 0xDC00));
    return 12;
}

}  // namespace

void AppendEscaped(std::string& to, std::string_view text) {
    for (std::size_t done = 0;;) {
        std::size_t next = done;
        while (next < text.size() && IsPlain[static_cast<unsigned char>(text[next])]) ++next;
        to += text.substr(done, next - done);
        if (next == text.size()) return;
        const char c = text[next];
        to += '\\';
        if (const std::size_t pair = Escaped.find(c); pair != Escaped.npos) {
            to += EscapeLetters[pair];
        } else {
            // Only control characters below 32 get here, so two hexadecimal digits behind the
            // zeros are enough.
            to += "u00" + BytesToHex(AsBytes({&c, 1}));
        }
        done = next + 1;
    }
}

void AppendEscapedName(std::string& to, std::string_view name) {
    // Going byte by byte does not harm UTF-8, as AppendEscaped copies each byte from 128 up as it
    // is.
    for (const char& c : name) {
        if (c == '/') {
            to += c;
        } else {
            AppendEscaped(to, {&c, 1});
        }
    }
}

std::string UnescapeJSONString(std::string_view text) {
    std::size_t next = text.find('\\');
    std::string plain(text.substr(0, next));
    while (next < text.size()) {
        const std::size_t length = Unescape(text.substr(next), plain);
        const std::size_t done = next + length;
        // Behind an escape the search starts at once, since another may follow directly. Where
        // there was none, it starts one character later: the backslash is then copied as text, and
        // the loop moves on. In \\n the first two characters become one backslash, and the n stays
        // an n.
        next = std::min(text.find('\\', length ? done : done + 1), text.size());
        plain += text.substr(done, next - done);
    }
    return plain;
}

std::string FormatJSONDate(std::string_view pattern, DateTime value) {
    const DateTimeFields fields = DecodeDateTime(value);
    if (fields.Year < 1 || fields.Year > 9999) throw JSONException("A date in JSON lies in the years 1 to 9999");
    return FormatDateTime(pattern, fields);
}

std::optional<DateTime> TryParseJSONDate(std::string_view text) {
    std::string plain(text);
    // A date of the form 2020-01-02 takes up places 0 to 9, so the T stands at 10. The Z is
    // dropped only along with a T, and the time is not shifted.
    if (plain.size() > 10 && plain[10] == 'T') {
        plain[10] = ' ';
        if (plain.back() == 'Z') plain.pop_back();
    }
    const auto date = TryParseDateTime(plain);
    return date ? TryEncodeDateTime(date->Fields) : std::nullopt;
}

// A single quote character alone is not quoted; UnquoteString relies on this when it takes off two
// characters.
bool IsQuoted(std::string_view text) { return text.size() > 1 && text.front() == '"' && text.back() == '"'; }

// The result points into the given text and is valid only as long as that is.
std::string_view UnquoteString(std::string_view text) { return IsQuoted(text) ? text.substr(1, text.size() - 2) : text; }

std::string QuoteString(std::string_view text) { return IsQuoted(text) ? std::string(text) : '"' + std::string(text) + '"'; }

std::string ObjectIdToString(const JsonObjectId& id) { return BytesToHex(id, true); }

std::optional<JsonObjectId> TryParseObjectId(std::string_view digits) {
    JsonObjectId id;
    if (digits.size() != 2 * id.size() || DecodeHex(digits, id) != id.size()) return std::nullopt;
    return id;
}

JsonObjectId ObjectIdFromString(std::string_view text) {
    std::string digits;
    std::copy_if(text.begin(), text.end(), std::back_inserter(digits),
                 [](char c) { return std::string_view(" \":{}").find(c) == std::string_view::npos; });
    // Without blanks and punctuation the long form is $oid and 24 digits. Taking out the 4
    // characters of the name leaves the 24 that TryParseObjectId demands.
    if (const std::size_t name = digits.find("$oid"); name != digits.npos) digits.erase(name, 4);
    const auto id = TryParseObjectId(digits);
    if (!id) throw JSONException("Invalid ObjectId");
    return *id;
}

namespace {

using UInt128 = unsigned __int128;

// The largest exponent is stored as 6111 + 6176 = 12287, or 0x2FFF, so the two top bits of the
// 14-bit field are never both set. Decimal128ToString recognizes the other form by them.
constexpr int ExponentBias = 6176, MinExponent = -6176, MaxExponent = 6111;
constexpr std::size_t MaxDigits = 34;
constexpr std::uint64_t SignBit = std::uint64_t{1} << 63, Infinity = 0x78ull << 56, NaN = 0x7Cull << 56;

std::string DigitsOf(UInt128 number) {
    std::string digits;
    // The loop runs at least once, so that 0 gives "0" and not an empty text.
    do {
        digits += static_cast<char>('0' + static_cast<int>(number % 10));
        number /= 10;
    } while (number != 0);
    std::reverse(digits.begin(), digits.end());
    return digits;
}

}  // namespace

std::string Decimal128ToString(TDecimal128 value) {
    const auto [low, high] = value;
    const std::string sign = high & SignBit ? "-" : "";
    // Has to come before the test for infinity, whose bits are all set in a NaN too.
    if ((high & NaN) == NaN) return "NaN";
    if ((high & Infinity) == Infinity) return sign + "Infinity";

    // The form with two more bits in front of the exponent holds only significands that are too large; they count as 0.
    const bool tooLarge = (high >> 61 & 3) == 3;
    const int exponent = static_cast<int>(high >> (tooLarge ? 47 : 49) & 0x3FFF) - ExponentBias;
    const UInt128 significand = tooLarge ? 0 : UInt128(high & ((std::uint64_t{1} << 49) - 1)) << 64 | low;

    std::string digits = DigitsOf(significand);
    const int count = static_cast<int>(digits.size());
    // The exponent that the number has with one digit before the point. Digits 15 with exponent 3
    // give 4, hence 1.5E4.
    const int adjusted = count - 1 + exponent;
    if (exponent > 0 || adjusted < -6) {
        if (count > 1) digits.insert(1, ".");
        return sign + digits + 'E' + std::to_string(adjusted);
    }
    if (exponent == 0) return sign + digits;
    // How many digits stand before the point. 1230 with exponent -2 gives 2, hence 12.30; 12 with
    // exponent -5 gives -3, hence three zeros and 0.00012.
    const int point = count + exponent;
    if (point > 0) return sign + digits.insert(static_cast<std::size_t>(point), ".");
    return sign + "0." + std::string(static_cast<std::size_t>(-point), '0') + digits;
}

std::optional<TDecimal128> StringToDecimal128(std::string_view text) {
    const std::uint64_t sign = text.starts_with('-') ? SignBit : 0;
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    if (EqualsNoCase(text, "inf") || EqualsNoCase(text, "infinity")) return TDecimal128{0, sign | Infinity};
    if (EqualsNoCase(text, "nan")) return TDecimal128{0, NaN};

    // A text of any length; zeros at either end cost no digit.
    std::string digits;
    // Wide enough for the written 32-bit exponent together with the count of digits behind the
    // point.
    std::int64_t exponent = 0;
    bool seenPoint = false, seenDigit = false;
    for (; !text.empty() && (IsDigit(text[0]) || (text[0] == '.' && !seenPoint)); text.remove_prefix(1)) {
        if (text[0] == '.') {
            seenPoint = true;
            continue;
        }
        seenDigit = true;
        if (seenPoint) --exponent;
        // Leading zeros are not kept, but those behind the point have already lowered the
        // exponent: 0.05 becomes digits 5 and exponent -2.
        if (text[0] != '0' || !digits.empty()) digits += text[0];
    }
    if (!seenDigit) return std::nullopt;
    if (!text.empty()) {
        if (LowerAscii(text[0]) != 'e') return std::nullopt;
        text.remove_prefix(1);
        // "+-" stays as it is; without its plus, 1E+-5 would turn into the valid 1E-5.
        if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
        const auto written = TryParseDecimal<std::int32_t>(text);
        if (!written) return std::nullopt;
        exponent += *written;
    }

    // No digits means zero, which is exact with any exponent, so the nearest allowed one is taken.
    if (digits.empty()) {
        exponent = std::clamp<std::int64_t>(exponent, MinExponent, MaxExponent);
    }
    // Trailing zeros move into the exponent until both limits are met: 10E-6177 becomes 1E-6176.
    // Any other digit would be lost, so there is no result.
    while (!digits.empty() && (digits.size() > MaxDigits || exponent < MinExponent)) {
        if (digits.back() != '0') return std::nullopt;
        digits.pop_back();
        ++exponent;
    }
    // The opposite way for large exponents: 1E6112 becomes 10E6111, as long as there is room for
    // digits.
    while (exponent > MaxExponent && digits.size() < MaxDigits) {
        digits += '0';
        --exponent;
    }
    if (exponent > MaxExponent) return std::nullopt;

    UInt128 significand = 0;
    for (char digit : digits) significand = significand * 10 + static_cast<unsigned>(digit - '0');
    // Between 0 and 12287 after the steps above. 34 digits need at most 113 bits, so the upper
    // part of the significand stays below bit 49, where the exponent begins.
    const auto biased = static_cast<std::uint64_t>(exponent + ExponentBias);
    return TDecimal128{static_cast<std::uint64_t>(significand),
                       sign | biased << 49 | static_cast<std::uint64_t>(significand >> 64)};
}
