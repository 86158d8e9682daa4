#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <istream>
#include <memory>
#include <span>
#include <string>
#include <string_view>

// Codes of lexemes. A symbol or keyword that the configuration lists has its code there, from 1 on.
enum LexemCode : int {
    lkEnd = 0,
    lkSymbol = -102,  // a symbol character that is not listed
    lkIdent = -103,   // also a quoted one, with its quotes
    lkNumber = -105,
    lkString = -106,
    lkBlank = -107,
    lkComment = -108,

    // One-character symbols that readers look for.
    syOpen = 8,
    syClose = 9,
    syStar = 10,
    syPlus = 11,
    syComma = 12,
    syMinus = 13,
    syDot = 14,
    syColon = 16,
    sySemicolon = 17,
    syEqual = 19,
    syQuestion = 21,
    syOpenSquare = 23,
    syCloseSquare = 25,
};

// An entry of a symbol or keyword table. Keywords are upper case and match any letter case.
struct LexemEntry {
    std::string_view Text;
    int Code;
};

template <std::size_t N, std::size_t M>
constexpr std::array<LexemEntry, N + M> JoinLexems(const std::array<LexemEntry, N>& a, const std::array<LexemEntry, M>& b) {
    std::array<LexemEntry, N + M> all{};
    std::copy(b.begin(), b.end(), std::copy(a.begin(), a.end(), all.begin()));
    return all;
}

// Finds the entries of a constant array by their text.
class LexemTable {
public:
    constexpr LexemTable() = default;
    template <std::size_t N> constexpr LexemTable(const std::array<LexemEntry, N>& entries) : entries_(entries) {
        static_assert(N < 256);
        for (std::size_t i = 0; i < N; ++i) {
            std::size_t slot = Slot(entries[i].Text);
            while (slots_[slot] != 0) slot = (slot + 1) % slots_.size();
            slots_[slot] = static_cast<std::uint8_t>(i + 1);
            maxLength_ = std::max(maxLength_, entries[i].Text.size());
        }
    }

    std::size_t MaxLength() const { return maxLength_; }
    const LexemEntry* Find(std::string_view text) const;  // nullptr when there is none; text is not empty

private:
    static constexpr std::size_t Slot(std::string_view text) {  // the same for both letter cases
        return ((text.front() & 31) * 37 + (text.back() & 31) * 5 + text.size() * 11) % 512;
    }

    std::span<const LexemEntry> entries_;
    std::array<std::uint8_t, 512> slots_{};  // number of the entry, from 1; a taken slot passes on to the next
    std::size_t maxLength_ = 0;
};

enum class CharClass : std::uint8_t { Unknown, Blank, Alpha, Digit, Symbol, StringQuote, IdentQuote };
using CharClasses = std::array<CharClass, 256>;

constexpr CharClasses MakeCharClasses(std::string_view stringQuotes, std::string_view identQuotes = {},
                                      std::string_view moreLetters = {}) {
    CharClasses classes{};
    for (int c = 33; c < 128; ++c) classes[c] = CharClass::Symbol;
    for (int c = '0'; c <= '9'; ++c) classes[c] = CharClass::Digit;
    for (int c = 'A'; c <= 'Z'; ++c) classes[c] = classes[c + 32] = CharClass::Alpha;
    for (int c = 128; c < 256; ++c) classes[c] = CharClass::Alpha;
    classes['_'] = CharClass::Alpha;
    for (char c : std::string_view(" \t\r\n")) classes[static_cast<unsigned char>(c)] = CharClass::Blank;
    for (char c : stringQuotes) classes[static_cast<unsigned char>(c)] = CharClass::StringQuote;
    for (char c : identQuotes) classes[static_cast<unsigned char>(c)] = CharClass::IdentQuote;
    for (char c : moreLetters) classes[static_cast<unsigned char>(c)] = CharClass::Alpha;
    return classes;
}

// The 28 symbols of one character, "!" to "`", and AND, OR, NOT.
extern const LexemTable BaseSymbols;
extern const LexemTable BaseKeywords;

// Where a backslash protects the quote behind it.
enum class BackslashRule : std::uint8_t { Never, InEscapeStrings, InTexts, Always };  // E'...'; also '...'; also "..."

// What differs between languages. Configurations are constants that outlive their lexers.
struct LexerConfig {
    LexemTable Symbols;
    LexemTable Keywords;
    CharClasses Classes;
    std::string_view LineComment = "//";  // empty: none. Block comments are always /* and */
    bool NestedComments = false;
    bool DollarQuoting = false;  // $tag$...$tag$ is a string
    bool DoubledQuotes = false;  // a doubled quote stands for one inside a string; else a new string begins there
    bool SplitTexts = false;     // '...' goes on with the next '...' when only blanks and a line's end are between them
    BackslashRule Backslash = BackslashRule::Never;
};

// Symbols, keywords and comments as above; both kinds of quotes make strings.
extern const LexerConfig BaseLexer;

// Cuts a text into lexemes: the one tokenizer under SQL, filters and JSON.
class TParser {
public:
    // The text must outlive the lexer.
    explicit TParser(std::string_view text, const LexerConfig& config = BaseLexer) : config_(&config), text_(text) {}
    // Reads count bytes in blocks, or everything with -1. Only the part around the last lexeme is held.
    explicit TParser(std::istream& stream, std::int64_t count = -1, const LexerConfig& config = BaseLexer);

    bool SkipBlanks = true;
    bool SkipComments = false;
    bool LineCommentsOff = false;
    bool UpperKeywords = true;
    bool KeepQuotes = false;  // around strings
    bool NoKeywordLookup = false;

    // Reads the next lexeme and returns its code; lkEnd again and again at the end. The text stays valid until the next call.
    // Strings, quoted names and comments that are not closed reach to the end of the text.
    int GetNext(std::string_view& lexem);
    int GetNext() {
        std::string_view lexem;
        return GetNext(lexem);
    }

    // Skips the text when the input goes on with just that, before any lexeme.
    void PassOver(std::string_view text);

    // Reads on until `code`, or lkEnd. Lexemes inside brackets do not count unless respectBrackets is false.
    int ToLexem(int code, bool respectBrackets);
    // The same for several codes, outside brackets.
    int ToAnyLexem(std::initializer_list<int> codes);

    void Back() { cursor_ = scanStart_; }  // before the last lexeme, one step only

    // Offsets from the start of the input.
    std::int64_t CurrPos() const { return dropped_ + static_cast<std::int64_t>(cursor_); }     // behind the last lexeme
    std::int64_t PrevPos() const { return dropped_ + static_cast<std::int64_t>(scanStart_); }  // before the blanks in front of it
    std::int64_t LexemPos() const { return dropped_ + static_cast<std::int64_t>(lexemStart_); }  // its first character

private:
    struct Source {
        std::istream& Stream;
        std::int64_t Left;   // bytes still to read; negative: until its end
        std::string Window;  // what text_ shows
    };

    CharClass ClassAt(std::size_t pos) const { return config_->Classes[static_cast<unsigned char>(text_[pos])]; }
    bool StartsWith(std::string_view text) const { return text_[cursor_] == text[0] && text_.substr(cursor_).starts_with(text); }
    std::string_view TextFrom(std::size_t start) const { return text_.substr(start, cursor_ - start); }

    int Scan(std::string_view& lexem);
    bool PassComment();
    int ScanIdent(std::string_view& lexem);
    int ScanNumber(std::string_view& lexem);
    int ScanQuoted(std::string_view& lexem, int code);
    bool ScanDollarString(std::string_view& lexem);
    int ScanSymbol(std::string_view& lexem);
    std::size_t FindClosingQuote(std::size_t opening) const;
    std::size_t FindNextPart(std::size_t pos) const;
    bool HasEscapes(std::size_t opening) const;
    bool ReadMore();

    const LexerConfig* config_;
    std::string_view text_;
    std::size_t cursor_ = 0;
    std::size_t scanStart_ = 0;
    std::size_t lexemStart_ = 0;
    std::int64_t dropped_ = 0;  // of the input, in front of text_
    std::unique_ptr<Source> source_;
};
