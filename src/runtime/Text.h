#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Text is UTF-8 in std::string, may hold NUL, and is indexed by byte from 0.

// Cuts every byte up to 32 at both ends.
std::string_view Trim(std::string_view text);

// ASCII rules: only a-z and A-Z are equal to each other, bytes compare unsigned, a prefix comes first.
// For keywords, header names, option keys and SQL identifiers (the server folds only A-Z).
int CompareNoCase(std::string_view a, std::string_view b);  // -1, 0, 1
inline bool EqualsNoCase(std::string_view a, std::string_view b) { return a.size() == b.size() && CompareNoCase(a, b) == 0; }
inline bool StartsWithNoCase(std::string_view text, std::string_view start) {
    return EqualsNoCase(text.substr(0, start.size()), start);
}
struct LessNoCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return CompareNoCase(a, b) < 0; }
};
bool IsAscii(std::string_view text);
constexpr char UpperAscii(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }
constexpr char LowerAscii(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
inline bool IsDigit(char c) { return c >= '0' && c <= '9'; }
inline bool IsLetter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
std::string UpperAscii(std::string_view text);
std::string LowerAscii(std::string_view text);

// Language rules, for column names and for local sorting and filtering.
std::string UpperText(std::string_view text);  // per code point, the same in every locale
std::string LowerText(std::string_view text);
int CompareText(std::string_view a, std::string_view b, bool ignoreCase = false);  // collation of the user's LC_COLLATE; -1, 0, 1

// The only converters between UTF-8 and UTF-16. They never fail: a lone surrogate is dropped when encoding;
// a bad sequence, an overlong form, a surrogate or a three-byte value above FFFD gives one "?" when decoding.
// No byte order mark is added or removed.
std::string EncodeUtf8(std::u16string_view text);
std::u16string DecodeUtf8(std::string_view text);
void AppendUtf8(std::string& to, char32_t character);

std::size_t IncompleteUtf8Tail(std::string_view text);  // bytes at the end that belong to a character cut off by the end
std::string_view CutText(std::string_view text, std::size_t maxBytes);  // at most that long, never inside a character
std::u16string_view CutText(std::u16string_view text, std::size_t maxUnits);
std::string_view CutToCharacters(std::string_view text, std::size_t count);  // the first `count`
std::size_t CountCharacters(std::string_view text);

// Takes what stands before the delimiter, and drops the delimiter too; everything when there is none.
std::string_view FetchToken(std::string_view& text, std::string_view delimiter);
// Splits at any of the characters. Keeps empty pieces; an empty text gives none.
std::vector<std::string_view> SplitText(std::string_view text, std::string_view delimiters);

// Appends an item to "a, b, c".
void AddToList(std::string& list, std::string_view item, std::string_view separator = ", ");

// The text in quotes, with those inside it doubled.
std::string Enclose(std::string_view text, char quote);

// Pairs in order, duplicates allowed: headers, restrictions, cookies.
using NameValues = std::vector<std::pair<std::string, std::string>>;
// The first value of that name, ignoring ASCII case; nullptr when there is none.
const std::string* FindValue(const NameValues& list, std::string_view name);
