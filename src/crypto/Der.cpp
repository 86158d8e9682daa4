/*
 * Reads and writes DER elements, each made of a tag byte, a length and the content. Reading moves
 * a view forward over the caller's memory: ReadHeader checks tag and length against what is left,
 * ReadElement cuts the element off, and Read checks the tag and hands on the content, which the
 * typed readers then decode. Writing goes the other way: the content is made first, since the
 * length stands in front of it, and Der puts the header before it. Wrong input ends in
 * seWrongDataFormat. The signed number functions at the end serve both directions.
 */
#include "crypto/Der.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>

#include "crypto/QsError.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

[[noreturn]] void RaiseWrongFormat() { throw EQsError(TQsErrorCode::seWrongDataFormat); }

// Conditions on the input go through here, so malformed data raises the same error code wherever
// it is found. Checks joined by && rely on their order: the size is tested before the bytes are
// touched.
void Check(bool condition) {
    if (!condition) RaiseWrongFormat();
}

// Both sizes are in bytes, and their sum is the size of the whole element. What ReadHeader returns
// fits within the data it was given, so callers cut spans by it without another check.
struct Header {
    std::size_t HeaderSize;
    std::size_t ContentSize;
};

// Takes the length in either of its two forms. Below 0x80 the second byte is the length itself;
// above, its low seven bits tell how many bytes of length follow, highest first. 82 01 2C thus
// gives a header of 4 bytes and a content of 300.
Header ReadHeader(std::span<const std::byte> data) {
    Check(data.size() >= 2 && (data[0] & std::byte{0x1F}) != std::byte{0x1F});  // tags of one byte are all there is
    const auto first = std::to_integer<std::size_t>(data[1]);
    if (first < 0x80) {
        // Subtracting from the size of the data, which is at least 2 here, cannot wrap around;
        // adding to a length taken from the input is avoided in this way.
        Check(first <= data.size() - 2);
        return {2, first};
    }
    const std::size_t count = first - 0x80;
    // A count of zero, from the byte 0x80, is the indefinite length of BER, which DER does not
    // have. Four bytes at most keep the shifts below within 32 bits.
    Check(count >= 1 && count <= 4 && data.size() >= 2 + count);
    std::size_t size = 0;
    for (const std::byte byte : data.subspan(2, count)) size = size << 8 | std::to_integer<std::size_t>(byte);
    // Only the shortest form passes: 81 7F is refused because 127 fits the short form, and 82 00
    // 80 because its first length byte is zero.
    Check(size >= 0x80 && size >> 8 * (count - 1) != 0 && size <= data.size() - 2 - count);
    return {2 + count, size};
}

// Two bytes make one UTF-16 unit, highest byte first. An odd number of bytes is refused before the
// loop, which would otherwise read one byte past the end.
std::string FromUtf16BE(std::span<const std::byte> bytes) {
    Check(bytes.size() % 2 == 0);
    std::u16string text;
    for (std::size_t i = 0; i < bytes.size(); i += 2) text += LoadBE<std::uint16_t>(&bytes[i]);
    return EncodeUtf8(text);
}

// Four bytes make one code point, which goes through UTF-16 because EncodeUtf8 takes that. The
// size must be a multiple of four, or the last load would run past the end.
std::string FromUtf32BE(std::span<const std::byte> bytes) {
    Check(bytes.size() % 4 == 0);
    std::u16string text;
    for (std::size_t i = 0; i < bytes.size(); i += 4) {
        const auto code = LoadBE<std::uint32_t>(&bytes[i]);
        Check(code <= 0x10FFFF);
        // Code points from 0x10000 on need a surrogate pair. 0xD7C0 is 0xD800 less 0x10000 >> 10,
        // so the subtraction of 0x10000 is already in it: 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D
        // here and 0xDC00 + 0x200 = 0xDE00 below.
        if (code >= 0x10000) text += static_cast<char16_t>(0xD7C0 + (code >> 10));
        text += static_cast<char16_t>(code >= 0x10000 ? 0xDC00 + (code & 0x3FF) : code);
    }
    return EncodeUtf8(text);
}

// The first 256 code points of Unicode are those of Latin-1, so a byte becomes the unit of the
// same value: 0xE9 turns into U+00E9, which takes two bytes in UTF-8.
std::string FromLatin1(std::span<const std::byte> bytes) {
    std::u16string text;
    for (const std::byte byte : bytes) text += std::to_integer<char16_t>(byte);
    return EncodeUtf8(text);
}

}  // namespace

// Finish is called on the outer reader, so bytes after the SEQUENCE are refused. The content is
// not looked at yet: the caller reads it and calls Finish on the returned reader if nothing may be
// left over there.
DerReader DerReader::EnterWhole(std::span<const std::byte> data) {
    DerReader whole(data);
    const DerReader content = whole.Enter();
    whole.Finish();
    return content;
}

void DerReader::Finish() const { Check(AtEnd()); }

// At the end of the data NextIs is false, so a missing element raises the same error as one with
// another tag.
std::span<const std::byte> DerReader::Read(std::uint8_t tag) {
    Check(NextIs(tag));
    // The header has to be taken before ReadElement, which moves rest_ on to the next element.
    const Header header = ReadHeader(rest_);
    return ReadElement().subspan(header.HeaderSize);
}

// With another tag, or at the end, nothing is consumed and the next call sees the same element.
// Once the tag fits, a wrong length still raises an error and does not count as absent.
std::optional<DerReader> DerReader::EnterOptional(std::uint8_t tag) {
    if (!NextIs(tag)) return std::nullopt;
    return Enter(tag);
}

// ReadHeader raises before rest_ is changed, so an element with a broken header leaves the reader
// where it was. The typed readers check the content only after this step, so when they raise over
// the content the element is already consumed.
std::span<const std::byte> DerReader::ReadElement() {
    const Header header = ReadHeader(rest_);
    const auto element = rest_.first(header.HeaderSize + header.ContentSize);
    rest_ = rest_.subspan(element.size());
    return element;
}

// The tag can be given because other elements, such as ENUMERATED or a context tag, hold their
// number in the same form.
TBigInteger DerReader::ReadInteger(std::uint8_t tag) {
    const auto bytes = Read(tag);
    // An INTEGER has at least one byte; this must come before the first byte is looked at.
    Check(!bytes.empty());
    // The shortest form: the first nine bits are never all the same.
    Check(bytes.size() == 1 || (bytes[0] != std::byte{0} && bytes[0] != std::byte{0xFF}) ||
          ((bytes[0] ^ bytes[1]) & std::byte{0x80}) != std::byte{0});
    // The top bit of the first byte is the sign: FF is -1, while 255 needs a zero in front and is
    // written 00 FF. In 00 7F the zero would be needless, so the check above refuses it.
    return DecodeSignedNumber(bytes);
}

int DerReader::ReadSmallInteger() {
    const TBigInteger number = ReadInteger();
    // 31 bits are what a non-negative int holds; a larger number is refused, not cut off.
    Check(!number.IsNegative() && number.BitCount() <= 31);
    // Zero is answered on its own, so the first limb is asked for only when the number has a bit
    // set.
    return number.IsZero() ? 0 : static_cast<int>(number.GetLimbs()[0]);
}

bool DerReader::ReadBoolean() {
    const auto value = Read(DerTag::Boolean);
    // Exactly one byte of content is allowed; zero is false and any other value is true.
    Check(value.size() == 1);
    return value[0] != std::byte{0};
}

// The numbers are written in groups of seven bits, highest first, with the top bit set on all but
// the last byte of a number. Such groups are gathered in number until a byte without that bit ends
// it.
std::string DerReader::ReadOid() {
    const auto bytes = Read(DerTag::Oid);
    // A last byte with its top bit set would leave a number unfinished, and the loop would drop it
    // silently.
    Check(!bytes.empty() && (bytes.back() & std::byte{0x80}) == std::byte{0});
    std::string text;
    WideLimb number = 0;  // a UUID is one, too
    for (const std::byte byte : bytes) {
        // A number below 2^121 stays below 2^128 after the shift by seven, so no bits are lost. A
        // number may not begin with 0x80, a group of zeros that only makes it longer.
        Check(number >> 121 == 0 && (number != 0 || byte != std::byte{0x80}));
        number = number << 7 | std::to_integer<Limb>(byte & std::byte{0x7F});
        if ((byte & std::byte{0x80}) != std::byte{0}) continue;
        // The first two parts share one number, 40 times the first plus the second. The first is
        // at most 2, and only below 2 is the second limited to 39, hence the cap: 42 gives 1.2,
        // and 1079 gives 2.999 instead of 26.39.
        if (text.empty()) {
            const auto first = std::min<WideLimb>(number / 40, 2);
            text = fmt::to_string(first);
            number -= first * 40;
        }
        text += "." + fmt::to_string(number);
        number = 0;
    }
    return text;
}

// The first byte of content counts the unused bits at the end. It must be zero here, and it is not
// part of what is returned.
std::span<const std::byte> DerReader::ReadBitString() {
    const auto bytes = Read(DerTag::BitString);
    Check(!bytes.empty() && bytes[0] == std::byte{0});
    return bytes.subspan(1);
}

// A BIT STRING numbers its bits from the highest bit of the first byte, the flags from the lowest,
// so the order is turned round. The content 01 06 has bits 5 and 6 set and gives 0x60.
std::uint32_t DerReader::ReadFlags() {
    const auto bytes = Read(DerTag::BitString);
    Check(!bytes.empty() && bytes[0] < std::byte{8});
    std::uint32_t flags = 0;
    // Bits from 32 on are ignored, and bits missing at the end count as not set. With the count
    // byte alone the loop does not run and the result is 0.
    for (std::size_t bit = 0; bit < std::min<std::size_t>(8 * (bytes.size() - 1), 32); ++bit) {
        const auto byte = std::to_integer<unsigned>(bytes[1 + bit / 8]);
        flags |= (byte >> (7 - bit % 8) & 1u) << bit;
    }
    return flags;
}

// The kind of string is taken from the element itself, so Read cannot fail on the tag here; a tag
// that is no string is refused by the switch, after the element was consumed.
std::string DerReader::ReadText() {
    Check(!AtEnd());
    const auto tag = std::to_integer<std::uint8_t>(rest_[0]);
    const auto bytes = Read(tag);
    switch (tag) {
        case DerTag::Utf8String:
        case DerTag::NumericString:
        case DerTag::PrintableString:
        case DerTag::IA5String:
        case DerTag::VisibleString:
            // These bytes are copied as they are, without a check that they belong to the alphabet
            // of their type or are well-formed UTF-8.
            return std::string(AsText(bytes));
        case DerTag::T61String:
            // T61String is read as Latin-1, not by the tables of T.61.
            return FromLatin1(bytes);
        case DerTag::BmpString:
            return FromUtf16BE(bytes);
        case DerTag::UniversalString:
            return FromUtf32BE(bytes);
        default:
            RaiseWrongFormat();
    }
}

// YYMMDDHHMMSSZ for the years 1950 to 2049, YYYYMMDDHHMMSSZ for others.
std::int64_t DerReader::ReadTime() {
    const bool isShort = NextIs(DerTag::UtcTime);
    std::string_view text = AsText(Read(isShort ? DerTag::UtcTime : DerTag::GeneralizedTime));
    // Only the form with seconds and a final Z passes, so fractions of a second and offsets from
    // UTC are refused. The fixed length also lets take cut off digits without testing for the end.
    Check(text.size() == (isShort ? 13u : 15u) && text.back() == 'Z');
    // Cuts the given number of digits off the front of text, so the order of the calls below is
    // the order of the fields.
    const auto take = [&text](std::size_t digits) {
        const auto number = TryParseDecimal<unsigned>(text.substr(0, digits));
        Check(number.has_value());
        text.remove_prefix(digits);
        return *number;
    };
    unsigned year = take(isShort ? 2 : 4);
    // Two digits stand for 1950 to 2049: 49 becomes 2049 and 50 becomes 1950.
    if (isShort) year += year < 50 ? 2000 : 1900;
    const unsigned month = take(2), day = take(2), hour = take(2), minute = take(2), second = take(2);
    const std::chrono::year_month_day date{std::chrono::year(static_cast<int>(year)), std::chrono::month(month),
                                           std::chrono::day(day)};
    // ok() knows the length of months and leap years, so 30 February is refused. A second of 60 is
    // refused as well.
    Check(date.ok() && hour < 24 && minute < 60 && second < 60);
    const std::int64_t days = std::chrono::sys_days(date).time_since_epoch().count();
    // Days are negative before 1970 while the time of day still counts forward: 691231235959Z is
    // day -1 and gives -1, one second before 700101000000Z, which gives 0.
    return ((days * 24 + hour) * 60 + minute) * 60 + second;
}

// Gives the length in the shortest form, which is the only one ReadHeader accepts: 127 is the byte
// 7F, 128 is 81 80, and 300 is 82 01 2C.
Bytes DerHeader(std::uint8_t tag, std::size_t size) {
    if (size < 0x80) return {std::byte{tag}, static_cast<std::byte>(size)};
    std::size_t count = 1;
    while (size >> 8 * count != 0) ++count;
    Bytes header{std::byte{tag}, static_cast<std::byte>(0x80 + count)};
    while (count-- > 0) header.push_back(static_cast<std::byte>(size >> 8 * count));
    return header;
}

// The sizes are added up first because the header depends on their sum. The parts follow each
// other in the order given, under the tag of a SET as well: nothing is sorted here. They must be
// encoded already if they are to be elements.
Bytes Der(std::uint8_t tag, std::initializer_list<std::span<const std::byte>> contents) {
    std::size_t size = 0;
    for (const auto& content : contents) size += content.size();
    Bytes element = DerHeader(tag, size);
    element.reserve(element.size() + size);
    for (const auto& content : contents) element.insert(element.end(), content.begin(), content.end());
    return element;
}

// The braces choose the overload with the list; without them this function would call itself.
Bytes Der(std::uint8_t tag, std::span<const std::byte> content) { return Der(tag, {content}); }
// The number is written in the fewest bytes, as ReadInteger demands.
Bytes DerInteger(const TBigInteger& number) { return Der(DerTag::Integer, EncodeSignedNumber(number)); }
Bytes DerNull() { return Der(DerTag::Null, std::span<const std::byte>()); }

// The zero in front says that all bits of the last byte are used, which ReadBitString insists on.
Bytes DerBitString(std::span<const std::byte> bytes) {
    constexpr std::array noUnusedBits{std::byte{0}};
    return Der(DerTag::BitString, {noUnusedBits, bytes});
}

// The reverse of ReadOid: 1.2.840 becomes 2A 86 48. A part that is not a decimal number, such as
// an empty one between two dots, raises seWrongDataFormat.
Bytes DerOid(std::string_view oid) {
    Bytes content;
    std::uint64_t first = 0;
    int index = 0;
    for (const std::string_view part : SplitText(oid, ".")) {
        auto number = TryParseDecimal<std::uint64_t>(part);
        Check(number.has_value());
        // The first part writes nothing by itself; it is kept until the second, which is joined
        // with it as 40 times the first plus the second.
        if (index++ == 0) {
            first = *number;
            continue;
        }
        if (index == 2) *number += 40 * first;
        // Bit 63 begins the highest group of seven bits in 64. Groups of zeros are passed over
        // down to the first that holds something, but the last group stays, so that 0 is written
        // as one byte. 840 is 6 * 128 + 72 and gives 86 48.
        int shift = 63;
        while (shift > 0 && *number >> shift == 0) shift -= 7;
        for (; shift >= 0; shift -= 7) {
            content.push_back(static_cast<std::byte>((*number >> shift & 0x7F) | (shift > 0 ? 0x80 : 0)));
        }
    }
    return Der(DerTag::Oid, content);
}

Bytes EncodeSignedNumber(const TBigInteger& number) {
    // One bit more than the value needs is kept for the sign, hence the + 1 after the division:
    // 127 takes one byte, 128 takes two, 00 80. For a negative number -n - 1 is measured, since
    // the range reaches one further down: -128 is measured as 127 and takes one byte, -129 as 128
    // and takes two.
    const std::size_t size = (number.IsNegative() ? -number - 1 : number).BitCount() / 8 + 1;
    // A negative number is written as what it is short of a power of 256.
    const SecretBytes bytes = (number.IsNegative() ? number + (TBigInteger(1) << 8 * size) : number).GetBytesPadded(size);
    // For -129 the size is 2, and 65536 - 129 gives FF 7F.
    return ToBytes(bytes);
}

// The bytes are read as an unsigned number first; if the top bit is set, 256 to the power of their
// count is taken away, so FF is 255 - 256 = -1. Unlike ReadInteger this does not ask for the
// shortest form: 00 7F gives 127.
TBigInteger DecodeSignedNumber(std::span<const std::byte> bytes) {
    const TBigInteger number(bytes);
    const bool isNegative = !bytes.empty() && std::to_integer<int>(bytes[0]) >= 0x80;
    return isNegative ? number - (TBigInteger(1) << 8 * bytes.size()) : number;
}
