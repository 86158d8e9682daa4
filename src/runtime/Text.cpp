/*
 * Compares, case-maps, converts, cuts and splits UTF-8 text. Pure ASCII takes short paths, partly
 * eight bytes at a time; other characters go through one decoder, TakeCharacter, and one encoder,
 * PutCharacter. Threads share two locales, one for case and one for the user's sorting order, each
 * looked up at first use and then kept. Malformed input is no error: case mapping copies it,
 * decoding writes a question mark for it, and encoding drops unpaired surrogates. What trims, cuts
 * or splits returns views into the caller's text, which has to outlive them.
 */
#include "runtime/Text.h"

#include <langinfo.h>
#include <locale.h>
#include <wctype.h>

#include <algorithm>
#include <bit>
#include <compare>
#include <cstdint>
#include <cstring>

#include "runtime/Sync.h"

namespace {

// Multiplied by a value of one byte, this repeats the value in all eight bytes.
constexpr std::uint64_t EveryByte = 0x0101010101010101;
constexpr std::uint64_t TopBits = 0x80 * EveryByte;

std::uint64_t LoadWord(const char* from) {
    std::uint64_t word;
    // The address may have any alignment, so the bytes are copied rather than read through a cast
    // pointer. Eight bytes must be readable there.
    std::memcpy(&word, from, sizeof word);
    return word;
}

// Eight characters at once: a to z become A to Z.
std::uint64_t UpperWord(std::uint64_t word) {
    // Without its top bit no byte exceeds 0x7F, so the additions below cannot carry into the next
    // byte.
    const std::uint64_t low = word & ~TopBits;
    const std::uint64_t fromA = low + (0x80 - 'a') * EveryByte;
    const std::uint64_t afterZ = low + (0x7F - 'z') * EveryByte;
    // A byte's top bit is set in fromA from 'a' on and in afterZ behind 'z'; ~word rules out bytes
    // that are not ASCII. What stays is 0x80 for each small letter, and shifted by 2 that is 0x20,
    // the distance to the capital: 0x61 becomes 0x41.
    const std::uint64_t letters = fromA & ~afterZ & ~word & TopBits;
    return word - (letters >> 2);
}

int Sign(std::strong_ordering order) { return order < 0 ? -1 : order > 0 ? 1 : 0; }

// The length of the ASCII text at the front, in whole words and then bytes.
std::size_t AsciiLength(std::string_view text) {
    // A word with a byte from 0x80 on ends the first loop, and the second then finds the exact
    // place inside it.
    std::size_t length = 0;
    while (length + 8 <= text.size() && (LoadWord(text.data() + length) & TopBits) == 0) length += 8;
    while (length < text.size() && static_cast<signed char>(text[length]) >= 0) ++length;
    return length;
}

constexpr bool IsContinuation(char c) { return (c & 0xC0) == 0x80; }
constexpr bool IsHighSurrogate(char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
constexpr bool IsLowSurrogate(char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

// Lies above 0x10FFFF, so no decoded character can equal it.
constexpr char32_t BadSequence = 0xFFFFFFFF;

// Takes one character from the front of a text that is not empty. A bad one is taken with its continuation bytes.
char32_t TakeCharacter(std::string_view& text) {
    const auto lead = static_cast<std::uint8_t>(text[0]);
    // The leading one bits of the first byte tell the length: 0xE2 is 11100010, so 3. A stray
    // continuation byte gives 1, which the check below refuses because it has no case for that
    // size.
    const std::size_t announced = lead < 0x80 ? 1 : std::countl_one(lead);
    char32_t value = lead & (lead < 0x80 ? 0x7F : 0x7F >> announced);
    std::size_t size = 1;
    // Stops at the first byte that does not continue the character, so that byte is left for the
    // next call. E2 82 AC gives 2, then 0x82, then 0x20AC.
    for (; size < announced && size < text.size() && IsContinuation(text[size]); ++size) value = value << 6 | (text[size] & 0x3F);
    text.remove_prefix(size);

    if (lead < 0x80) return value;
    // Refuses characters that are cut short, written longer than needed (C0 80 for 0), surrogates,
    // U+FFFE, U+FFFF and all above 0x10FFFF.
    const bool isValid =
        size == announced && (size == 2   ? value >= 0x80
                              : size == 3 ? value >= 0x800 && value <= 0xFFFD && (value < 0xD800 || value > 0xDFFF)
                              : size == 4 ? value >= 0x10000 && value <= 0x10FFFF
                                          : false);
    return isValid ? value : BadSequence;
}

// Returns the end of what it wrote: at most four bytes.
char* PutCharacter(char* to, char32_t value) {
    const auto tail = [value](int shift) { return static_cast<char>(0x80 | (value >> shift & 0x3F)); };
    if (value < 0x80) {
        *to++ = static_cast<char>(value);
    } else if (value < 0x800) {
        *to++ = static_cast<char>(0xC0 | value >> 6);
        *to++ = tail(0);
    } else if (value < 0x10000) {
        *to++ = static_cast<char>(0xE0 | value >> 12);
        *to++ = tail(6);
        *to++ = tail(0);
    } else {
        *to++ = static_cast<char>(0xF0 | value >> 18);
        *to++ = tail(12);
        *to++ = tail(6);
        *to++ = tail(0);
    }
    return to;
}

// The system makes and frees them under a lock, which a forked child may inherit. So both happen under one of ours.
locale_t NewLocale(int categories, const char* name) {
    // The mutex is not recursive: nobody may call NewLocale or FreeLocale while holding it.
    const std::lock_guard lock(ProcessMutex<locale_t>());
    return newlocale(categories, name, nullptr);
}
void FreeLocale(locale_t locale) {
    const std::lock_guard lock(ProcessMutex<locale_t>());
    freelocale(locale);
}

// Language rules for case. Where even C.UTF-8 is missing only ASCII letters have a case.
std::string MapCharacters(std::string_view text, wint_t (*map)(wint_t, locale_t)) {
    static std::atomic<const locale_t*> known;
    const locale_t rules = MakeOnce(known, [] { return std::make_unique<const locale_t>(NewLocale(LC_CTYPE_MASK, "C.UTF-8")); });
    std::string mapped;
    mapped.reserve(text.size());
    while (!text.empty()) {
        const std::string_view before = text;
        const char32_t value = TakeCharacter(text);
        // The bytes taken are the difference between the two views. They are copied unchanged, so
        // bad input survives the mapping.
        if (value == BadSequence || (value >= 0x80 && !rules)) {
            mapped.append(before.substr(0, before.size() - text.size()));
        } else if (value < 0x80) {
            mapped += static_cast<char>(map == towupper_l ? UpperAscii(value) : LowerAscii(value));
        } else {
            // Maps one character to one, so a letter whose capital form is two letters cannot
            // grow. The number of bytes may still change, which makes the reserved size only an
            // estimate.
            AppendUtf8(mapped, map(value, rules));
        }
    }
    return mapped;
}

// The user's sorting rules, or null where they are plain code-point order, are not installed, or are not for UTF-8 text.
locale_t FindCollation() {
    // The empty name selects the locale that the environment variables of the process ask for.
    const locale_t user = NewLocale(LC_ALL_MASK, "");
    if (!user) return user;
    const std::string_view name = nl_langinfo_l(NL_LOCALE_NAME(LC_COLLATE), user);
    const bool isForUtf8 = std::string_view(nl_langinfo_l(_NL_COLLATE_CODESET, user)) == "UTF-8";
    if (isForUtf8 && name != "C" && name != "POSIX" && !name.starts_with("C.")) return user;
    // Only after the last use of `name`, which points into the locale.
    FreeLocale(user);
    return nullptr;
}

locale_t UserCollation() {
    static std::atomic<const locale_t*> collation;
    // The kept pointer leads to a locale_t that may itself be null. So "no collation" is
    // remembered too, and later changes of the environment have no effect.
    return MakeOnce(collation, [] { return std::make_unique<const locale_t>(FindCollation()); });
}

}  // namespace

void AppendUtf8(std::string& to, char32_t character) {
    char bytes[4];
    to.append(bytes, PutCharacter(bytes, character));
}

std::string_view Trim(std::string_view text) {
    // Takes control characters and NUL as blanks too. Without the cast, bytes from 0x80 on would
    // be negative where char is signed, and would be trimmed as well.
    const auto isBlank = [](char c) { return static_cast<unsigned char>(c) <= 32; };
    while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
    return text;
}

int CompareNoCase(std::string_view a, std::string_view b) {
    const std::size_t common = std::min(a.size(), b.size());
    std::size_t at = 0;
    for (; at + 8 <= common; at += 8) {
        const std::uint64_t wordA = LoadWord(a.data() + at), wordB = LoadWord(b.data() + at);
        if (wordA == wordB) continue;
        const std::uint64_t upperA = UpperWord(wordA), upperB = UpperWord(wordB);
        // Swapped, so that the first character weighs most.
        if (upperA != upperB) return __builtin_bswap64(upperA) < __builtin_bswap64(upperB) ? -1 : 1;
    }
    for (; at < common; ++at) {
        // Compared unsigned, as in the words above, so the order does not depend on where in the
        // text the difference lies. Folding to capitals puts '_' behind the letters.
        const auto upperA = static_cast<unsigned char>(UpperAscii(a[at])), upperB = static_cast<unsigned char>(UpperAscii(b[at]));
        if (upperA != upperB) return upperA < upperB ? -1 : 1;
    }
    return Sign(a.size() <=> b.size());
}

bool IsAscii(std::string_view text) { return AsciiLength(text) == text.size(); }

std::string UpperAscii(std::string_view text) {
    std::string upper(text);
    for (char& c : upper) c = UpperAscii(c);
    return upper;
}

std::string LowerAscii(std::string_view text) {
    std::string lower(text);
    for (char& c : lower) c = LowerAscii(c);
    return lower;
}

std::string UpperText(std::string_view text) { return IsAscii(text) ? UpperAscii(text) : MapCharacters(text, towupper_l); }
std::string LowerText(std::string_view text) { return IsAscii(text) ? LowerAscii(text) : MapCharacters(text, towlower_l); }

int CompareText(std::string_view a, std::string_view b, bool ignoreCase) {
    const locale_t collation = UserCollation();
    if (ignoreCase) {
        // Saves the two upper-case copies; without a collation plain byte order decides anyway.
        if (!collation && IsAscii(a) && IsAscii(b)) return CompareNoCase(a, b);
        return CompareText(UpperText(a), UpperText(b));
    }
    if (collation && a != b) {
        // strcoll_l needs texts that end with a NUL, hence the copies; equal texts are spared
        // them.
        const int order = strcoll_l(std::string(a).c_str(), std::string(b).c_str(), collation);
        if (order != 0) return order < 0 ? -1 : 1;
    }
    // Also decides between texts that the collation cannot tell apart, or that differ only behind a NUL.
    return Sign(a <=> b);
}

std::string EncodeUtf8(std::u16string_view text) {
    // Enough for all input: a single unit needs at most three bytes, and a surrogate pair four for
    // its two units.
    std::string encoded(text.size() * 3, '\0');
    char* to = encoded.data();
    for (std::size_t i = 0; i < text.size(); ++i) {
        char32_t value = text[i];
        if (IsHighSurrogate(value) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
            // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600. The increment steps over
            // the second unit.
            value = 0x10000 + ((value - 0xD800) << 10) + (text[++i] - 0xDC00);
        } else if (IsHighSurrogate(value) || IsLowSurrogate(value)) {
            continue;
        }
        to = PutCharacter(to, value);
    }
    encoded.resize(to - encoded.data());
    return encoded;
}

std::u16string DecodeUtf8(std::string_view text) {
    // Enough for all input: no character has more units than bytes, and a bad sequence of one or
    // more bytes becomes one unit.
    std::u16string decoded(text.size(), u'\0');
    char16_t* to = decoded.data();
    while (!text.empty()) {
        const std::size_t ascii = AsciiLength(text);
        to = std::copy_n(text.data(), ascii, to);
        text.remove_prefix(ascii);
        if (text.empty()) break;

        // Not ASCII, so at least one byte is taken and the loop advances. 0x1F600 is written as
        // D83D DE00; its low ten bits can be used directly because 0x10000 has none of them.
        const char32_t value = TakeCharacter(text);
        if (value == BadSequence) {
            *to++ = u'?';
        } else if (value < 0x10000) {
            *to++ = static_cast<char16_t>(value);
        } else {
            *to++ = static_cast<char16_t>(0xD800 + ((value - 0x10000) >> 10));
            *to++ = static_cast<char16_t>(0xDC00 + (value & 0x3FF));
        }
    }
    decoded.resize(to - decoded.data());
    return decoded;
}

std::size_t IncompleteUtf8Tail(std::string_view text) {
    // Looks back for the byte that starts the last character. After E2 82 it is found at tail 2
    // and announces 3, so 2 bytes are incomplete; after E2 82 AC tail is 3 and the result 0. An
    // ASCII byte announces 0. With continuation bytes only, the result is 0 too.
    for (std::size_t tail = 1; tail <= std::min<std::size_t>(text.size(), 6); ++tail) {
        const char c = text[text.size() - tail];
        if (IsContinuation(c)) continue;
        const std::size_t announced = std::min(std::countl_one(static_cast<std::uint8_t>(c)), 6);
        return tail < announced ? tail : 0;
    }
    return 0;
}

std::string_view CutText(std::string_view text, std::size_t maxBytes) {
    if (text.size() <= maxBytes) return text;
    text = text.substr(0, maxBytes);
    // The result may be shorter than maxBytes: 61 E2 82 AC cut to 3 bytes leaves only 61.
    text.remove_suffix(IncompleteUtf8Tail(text));
    return text;
}

std::u16string_view CutText(std::u16string_view text, std::size_t maxUnits) {
    if (text.size() <= maxUnits) return text;
    // Reading text[maxUnits] is within bounds because the text is longer than that; the test for 0
    // protects the index before it.
    const bool splitsPair = maxUnits > 0 && IsHighSurrogate(text[maxUnits - 1]) && IsLowSurrogate(text[maxUnits]);
    return text.substr(0, splitsPair ? maxUnits - 1 : maxUnits);
}

std::string_view CutToCharacters(std::string_view text, std::size_t count) {
    // Each character has at least one byte, so such a text cannot have too many.
    if (text.size() <= count) return text;
    std::size_t end = 0;
    for (; count > 0 && end < text.size(); --count) {
        do {
            ++end;
        } while (end < text.size() && IsContinuation(text[end]));
    }
    return text.substr(0, end);
}

std::size_t CountCharacters(std::string_view text) {
    return text.size() - static_cast<std::size_t>(std::ranges::count_if(text, IsContinuation));
}

std::string_view FetchToken(std::string_view& text, std::string_view delimiter) {
    // An empty delimiter would be found at 0 each time and never shorten the text, so it takes all
    // the rest instead.
    const std::size_t end = delimiter.empty() ? std::string_view::npos : text.find(delimiter);
    const std::string_view token = text.substr(0, end);
    // Drops the delimiter as well. "a," and "a" both leave an empty text, so a caller cannot see
    // that a delimiter came last.
    text.remove_prefix(end == std::string_view::npos ? text.size() : end + delimiter.size());
    return token;
}

std::vector<std::string_view> SplitText(std::string_view text, std::string_view delimiters) {
    std::vector<std::string_view> pieces;
    // An empty text has no pieces, whereas "," has two empty ones and "a,,b" has three, the middle
    // one empty.
    if (text.empty()) return pieces;
    std::size_t start = 0;
    for (std::size_t end; (end = text.find_first_of(delimiters, start)) != std::string_view::npos; start = end + 1) {
        pieces.push_back(text.substr(start, end - start));
    }
    pieces.push_back(text.substr(start));
    return pieces;
}

void AddToList(std::string& list, std::string_view item, std::string_view separator) {
    // An empty item added to an empty list leaves it empty, so the next one gets no separator
    // either.
    if (!list.empty()) list += separator;
    list += item;
}

std::string Enclose(std::string_view text, char quote) {
    std::string result;
    result.reserve(text.size() + 2);
    result += quote;
    for (char c : text) {
        // A quote inside is doubled: it's in single quotes becomes 'it''s'.
        if (c == quote) result += quote;
        result += c;
    }
    result += quote;
    return result;
}

const std::string* FindValue(const NameValues& list, std::string_view name) {
    // The first match wins when a name occurs twice. The result points into the list and is valid
    // only as long as that entry is.
    const auto found = std::ranges::find_if(list, [name](const auto& pair) { return EqualsNoCase(pair.first, name); });
    return found == list.end() ? nullptr : &found->second;
}
