/*
 * Cuts text from memory or from a stream into lexemes, as a LexerConfig directs. GetNext calls
 * Scan, which passes blanks and comments and then picks a scanning method by the class of the next
 * character. That method moves cursor_ behind the lexeme and returns its code with a view of the
 * text. For streams, ReadMore shifts and refills the window that text_ shows, and GetNext then
 * scans the same lexeme again from scanStart_.
 */
#include "runtime/Lexer.h"

#include "runtime/Bytes.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

namespace {

constexpr std::size_t BlockSize = 65536;
constexpr std::size_t LookAhead = 4;  // no decision looks further than this behind a lexeme

constexpr auto baseSymbols = std::to_array<LexemEntry>({
    {"!", 1},  {"\"", 2}, {"#", 3},  {"$", 4},   {"%", 5},  {"&", 6},  {"'", 7},  {"(", 8},  {")", 9},  {"*", 10},
    {"+", 11}, {",", 12}, {"-", 13}, {".", 14},  {"/", 15}, {":", 16}, {";", 17}, {"<", 18}, {"=", 19}, {">", 20},
    {"?", 21}, {"@", 22}, {"[", 23}, {"\\", 24}, {"]", 25}, {"^", 26}, {"_", 27}, {"`", 28},
});
constexpr auto baseKeywords = std::to_array<LexemEntry>({{"AND", 29}, {"NOT", 30}, {"OR", 31}});

constexpr bool ContinuesIdent(CharClass c, char text) { return c == CharClass::Alpha || c == CharClass::Digit || text == '$'; }

}  // namespace

constinit const LexemTable BaseSymbols = baseSymbols;
constinit const LexemTable BaseKeywords = baseKeywords;
constinit const LexerConfig BaseLexer{.Symbols = baseSymbols, .Keywords = baseKeywords, .Classes = MakeCharClasses("\"'")};

const LexemEntry* LexemTable::Find(std::string_view text) const {
    // Probes onward from the hashed slot just as the constructor did when it filled the table.
    // With fewer than 256 entries in 512 slots there is an empty one, which ends the search.
    for (std::size_t slot = Slot(text); slots_[slot] != 0; slot = (slot + 1) % slots_.size()) {
        const LexemEntry& entry = entries_[slots_[slot] - 1];
        // Only the searched text is raised to upper case, so an entry with lower-case letters
        // would not be found.
        if (std::equal(text.begin(), text.end(), entry.Text.begin(), entry.Text.end(),
                       [&](char a, char b) { return UpperAscii(a) == b; })) {
            return &entry;
        }
    }
    return nullptr;
}

TParser::TParser(std::istream& stream, std::int64_t count, const LexerConfig& config)
    : config_(&config), source_(new Source{stream, count, {}}) {}

// Text that ends close behind a lexeme may still change it, as "1." becomes "1.5", so the lexeme
// is scanned anew while fewer than LookAhead characters follow and the source has more.
int TParser::GetNext(std::string_view& lexem) {
    scanStart_ = cursor_;
    int code = Scan(lexem);
    while (source_ && text_.size() - cursor_ < LookAhead && ReadMore()) code = Scan(lexem);
    return code;
}

// ReadMore moves cursor_ back to scanStart_, so the two must be equal here, as they are before the
// first GetNext.
void TParser::PassOver(std::string_view text) {
    while (source_ && text_.size() - cursor_ < text.size() && ReadMore()) {
    }
    if (text_.substr(cursor_).starts_with(text)) cursor_ += text.size();
}

// Drops what lies before the lexeme and reads as much as is held again, so that a long lexeme is scanned a few times only.
bool TParser::ReadMore() {
    auto& [stream, left, window] = *source_;
    if (left == 0) return false;
    window.erase(0, scanStart_);
    dropped_ += static_cast<std::int64_t>(scanStart_);
    cursor_ = scanStart_ = 0;

    const std::size_t held = window.size();
    std::size_t wanted = std::max(held, BlockSize);
    if (left > 0) wanted = static_cast<std::size_t>(std::min<std::int64_t>(left, static_cast<std::int64_t>(wanted)));
    window.resize(held + wanted);
    stream.read(window.data() + held, static_cast<std::streamsize>(wanted));
    const auto got = static_cast<std::size_t>(stream.gcount());
    window.resize(held + got);
    if (left > 0) left -= static_cast<std::int64_t>(got);
    if (got < wanted) left = 0;
    // resize may have moved the buffer, so text_ is set anew. The result is true even if no byte
    // came, for cursor_ went back and the lexeme must be scanned again.
    text_ = window;
    return true;
}

int TParser::Scan(std::string_view& lexem) {
    lexem = {};
    for (;;) {
        lexemStart_ = cursor_;
        while (cursor_ < text_.size() && ClassAt(cursor_) == CharClass::Blank) ++cursor_;
        if (!SkipBlanks && cursor_ > lexemStart_) {
            lexem = TextFrom(lexemStart_);
            return lkBlank;
        }
        lexemStart_ = cursor_;
        if (cursor_ == text_.size()) return lkEnd;
        if (ClassAt(cursor_) != CharClass::Symbol || !PassComment()) break;
        if (!SkipComments) {
            lexem = TextFrom(lexemStart_);
            return lkComment;
        }
    }
    switch (ClassAt(cursor_)) {
        case CharClass::Alpha:
            return ScanIdent(lexem);
        case CharClass::Digit:
            return ScanNumber(lexem);
        case CharClass::StringQuote:
            return ScanQuoted(lexem, lkString);
        case CharClass::IdentQuote:
            return ScanQuoted(lexem, lkIdent);
        case CharClass::Symbol:
            return ScanSymbol(lexem);
        default:
            break;
    }
    const std::string_view symbol = text_.substr(cursor_, 1);
    throw Exception("Parser: The unknown symbol $" + BytesToHex(AsBytes(symbol), true) + "  '" + std::string(symbol) + "'");
}

bool TParser::PassComment() {
    if (!LineCommentsOff && !config_->LineComment.empty() && StartsWith(config_->LineComment)) {
        cursor_ = std::min(text_.find_first_of("\r\n", cursor_), text_.size());
        return true;
    }
    if (!StartsWith("/*")) return false;
    if (!config_->NestedComments) {
        const std::size_t end = text_.find("*/", cursor_);  // "/*/" is a whole comment
        cursor_ = end == text_.npos ? text_.size() : end + 2;
        return true;
    }
    int depth = 0;
    do {
        // With one comment inside another, depth goes 1, 2, 1, 0. A marker is passed as two
        // characters, so that its second one cannot take part in another marker.
        const int change = StartsWith("/*") - StartsWith("*/");
        depth += change;
        cursor_ += change == 0 ? 1 : 2;
    } while (depth > 0 && cursor_ < text_.size());
    return true;
}

int TParser::ScanIdent(std::string_view& lexem) {
    while (cursor_ < text_.size() && ContinuesIdent(ClassAt(cursor_), text_[cursor_])) ++cursor_;
    lexem = TextFrom(lexemStart_);
    const LexemEntry* keyword = NoKeywordLookup ? nullptr : config_->Keywords.Find(lexem);
    if (!keyword) return lkIdent;
    // The table's spelling replaces the one in the input, so this view points to the entry's text
    // and not into text_.
    if (UpperKeywords) lexem = keyword->Text;
    return keyword->Code;
}

int TParser::ScanNumber(std::string_view& lexem) {
    const auto passDigits = [this] {
        while (cursor_ < text_.size() && ClassAt(cursor_) == CharClass::Digit) ++cursor_;
    };
    passDigits();
    // A point belongs to the number only with a digit behind it: 1.5 is one lexeme, while 1.
    // leaves the point for the next.
    if (cursor_ + 1 < text_.size() && text_[cursor_] == '.' && ClassAt(cursor_ + 1) == CharClass::Digit) {
        ++cursor_;
        passDigits();
    }
    lexem = TextFrom(lexemStart_);
    return lkNumber;
}

int TParser::ScanQuoted(std::string_view& lexem, int code) {
    const std::size_t closing = FindClosingQuote(cursor_);
    cursor_ = std::min(closing + 1, text_.size());
    lexem = TextFrom(lexemStart_);
    if (code == lkIdent) {
        const LexemEntry* keyword = NoKeywordLookup ? nullptr : config_->Keywords.Find(lexem);
        return keyword ? keyword->Code : code;
    }
    // Without a closing quote, closing is the size of the text and everything behind the opening
    // one is returned. Doubled quotes and backslashes inside stay as written.
    if (!KeepQuotes) lexem = text_.substr(lexemStart_ + 1, closing - lexemStart_ - 1);
    return code;
}

// The end of the text when there is none.
std::size_t TParser::FindClosingQuote(std::size_t opening) const {
    const char quote = text_[opening];
    const bool escapes = HasEscapes(opening);
    // True after an odd number of backslashes. With one backslash at 2 and the quote at 3, the
    // last other character is at 1, and 3 - 1 is even; a second backslash makes the difference
    // odd. The opening quote bounds the search.
    const auto isEscaped = [&](std::size_t pos) { return (pos - text_.find_last_not_of('\\', pos - 1)) % 2 == 0; };
    for (std::size_t pos = opening + 1;; ++pos) {
        pos = text_.find(quote, pos);
        if (pos == text_.npos) return text_.size();
        if (escapes && isEscaped(pos)) continue;
        if (config_->DoubledQuotes && text_.substr(pos + 1).starts_with(quote)) {
            // Now at the second quote of the pair; the loop's own step passes it.
            ++pos;
        } else if (const std::size_t next = quote == '\'' ? FindNextPart(pos + 1) : text_.npos; next != text_.npos) {
            // Goes on inside the next part, with the escape rule found for the first.
            pos = next;
        } else {
            return pos;
        }
    }
}

// The opening quote of the next part of a text whose last one ended there.
std::size_t TParser::FindNextPart(std::size_t pos) const {
    if (!config_->SplitTexts) return text_.npos;
    bool isNewLine = false;
    for (; pos < text_.size(); ++pos) {
        // Stops at the comment's line end, which then counts below as the new line that a
        // continuation needs.
        if (text_.substr(pos).starts_with(config_->LineComment)) pos = text_.find_first_of("\r\n", pos);
        if (pos == text_.npos || ClassAt(pos) != CharClass::Blank) break;
        isNewLine |= text_[pos] == '\r' || text_[pos] == '\n';
    }
    return isNewLine && pos < text_.size() && text_[pos] == '\'' ? pos : text_.npos;
}

bool TParser::HasEscapes(std::size_t opening) const {
    if (config_->Backslash == BackslashRule::Never || config_->Backslash == BackslashRule::Always) {
        return config_->Backslash == BackslashRule::Always;
    }
    if (text_[opening] != '\'') return false;
    if (config_->Backslash == BackslashRule::InTexts) return true;
    // The prefix must be a whole word: E'a' has escapes, but in like'a' the e ends a longer
    // identifier.
    if (opening == 0 || (text_[opening - 1] | 32) != 'e') return false;
    return opening == 1 || !ContinuesIdent(ClassAt(opening - 2), text_[opening - 2]);
}

int TParser::ScanSymbol(std::string_view& lexem) {
    if (config_->DollarQuoting && text_[cursor_] == '$' && ScanDollarString(lexem)) return lkString;

    // Longest first, so that a listed "<=" wins over "<".
    std::size_t length = std::min(config_->Symbols.MaxLength(), text_.size() - cursor_);
    for (; length > 0; --length) {
        const LexemEntry* symbol = config_->Symbols.Find(text_.substr(cursor_, length));
        if (!symbol) continue;
        cursor_ += length;
        lexem = symbol->Text;
        return symbol->Code;
    }
    ++cursor_;
    lexem = TextFrom(lexemStart_);
    return lkSymbol;
}

// A tag is empty or an identifier without "$".
bool TParser::ScanDollarString(std::string_view& lexem) {
    std::size_t tagEnd = cursor_ + 1;
    // Keeps $1 from opening a string.
    if (tagEnd < text_.size() && ClassAt(tagEnd) == CharClass::Digit) return false;
    while (tagEnd < text_.size() && (ClassAt(tagEnd) == CharClass::Alpha || ClassAt(tagEnd) == CharClass::Digit)) ++tagEnd;
    if (tagEnd == text_.size() || text_[tagEnd] != '$') return false;

    // The tag includes both its dollars. In $a$x$a$ it takes 3 characters, body is 3, closing is
    // 4, and cursor_ ends at 7 with x as the lexeme.
    const std::string_view tag = text_.substr(cursor_, tagEnd + 1 - cursor_);
    const std::size_t body = tagEnd + 1;
    const std::size_t closing = std::min(text_.find(tag, body), text_.size());
    cursor_ = std::min(closing + tag.size(), text_.size());
    lexem = KeepQuotes ? TextFrom(lexemStart_) : text_.substr(body, closing - body);
    return true;
}

int TParser::ToLexem(int code, bool respectBrackets) {
    if (respectBrackets) return ToAnyLexem({code});
    for (;;) {
        const int next = GetNext();
        if (next == code || next == lkEnd) return next;
    }
}

int TParser::ToAnyLexem(std::initializer_list<int> codes) {
    int depth = 0;
    for (;;) {
        const int next = GetNext();
        if (next == lkEnd) return lkEnd;
        // Counted before the codes are compared, so a syClose that brings depth back to 0 can be
        // the result, but the syOpen that starts a group cannot.
        if (next == syOpen) ++depth;
        if (next == syClose) --depth;
        if (depth == 0 && std::find(codes.begin(), codes.end(), next) != codes.end()) return next;
    }
}
