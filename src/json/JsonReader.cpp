/*
 * Splits JSON text into lexemes and hands them out as tags, names and scalar values. ReadTag
 * consumes brackets, commas, colons and null, but pushes strings, words, numbers and booleans
 * back, so that ReadScalar, ReadName or SkipValue meets them again. One lexeme at most can be held
 * back: isBack_, code_ and lexem_ are the state that these methods share. A value therefore has to
 * be read straight after its tag.
 */
#include "json/JsonReader.h"

#include <algorithm>
#include <istream>
#include <utility>

#include "runtime/Text.h"

using enum TVkJSONTag;

namespace {

// A backslash protects the quote behind it. Between lexemes, control characters and what is no UTF-8, such as the byte order mark
// of another encoding, are errors of the lexer.
const LexerConfig jsonLexer = [] {
    LexerConfig config = BaseLexer;
    config.Backslash = BackslashRule::Always;
    config.Classes[0xFE] = config.Classes[0xFF] = CharClass::Unknown;
    return config;
}();

}  // namespace

std::int64_t PositionOf(std::istream& stream) { return std::max<std::int64_t>(stream.tellg(), 0); }

TJSONTextReader::TJSONTextReader(std::string_view text) : parser_(text, jsonLexer) { Begin(); }

// start_ is declared before parser_, so the position is taken before the parser gets the stream.
TJSONTextReader::TJSONTextReader(std::istream& stream, std::int64_t size)
    : start_(PositionOf(stream)), parser_(stream, size, jsonLexer) {
    Begin();
}

void TJSONTextReader::Begin() {
    // IsString tells a closed string by its quotes, and SkipValue tells the string "{" from a
    // bracket by them.
    parser_.KeepQuotes = true;
    parser_.PassOver("\xEF\xBB\xBF");  // the byte order mark of editors and programs on Windows
}

int TJSONTextReader::NextLexem() {
    // A lexeme that was pushed back is delivered once more. The exception is a blank on which
    // ReadNumber stopped: once the parser skips blanks again, it is dropped and the next lexeme is
    // fetched.
    const bool again = std::exchange(isBack_, false) && (code_ != lkBlank || !parser_.SkipBlanks);
    if (!again) code_ = parser_.GetNext(lexem_);
    return code_;
}

bool TJSONTextReader::IsString() const {
    if (code_ != lkString || !IsQuoted(lexem_)) return false;
    // The quote at the end closes the string only behind an even number of backslashes. The
    // opening quote stops the search at the latest. "a\" has size 4 and last 1, and the odd 3
    // means open; "a\\" has size 5, and the even 4 means closed.
    const std::size_t last = lexem_.find_last_not_of('\\', lexem_.size() - 2);
    return (lexem_.size() - last) % 2 == 0;
}

TVkJSONTag TJSONTextReader::ReadTag() {
    tagPosition_ = Position();
    const auto pushBack = [this](TVkJSONTag tag) {
        Back();
        return tag;
    };
    switch (NextLexem()) {
        case lkSymbol:
            return lexem_ == "{" ? jtObject : lexem_ == "}" ? jtObjectEnd : jtNone;
        case syComma:
            return jtComma;
        case syColon:
            return jtColon;
        case syOpenSquare:
            return jtArray;
        case syCloseSquare:
            return jtArrayEnd;
        case lkString:
            return IsString() ? pushBack(jtString) : jtNone;
        case lkNumber:
        case syMinus:
        case syPlus:
            return pushBack(jtNumber);
        case lkIdent:
            // Not pushed back: ReadScalar and SkipValue take nothing more from the text for a
            // null.
            if (EqualsNoCase(lexem_, "null")) return jtNull;
            return pushBack(EqualsNoCase(lexem_, "true") || EqualsNoCase(lexem_, "false") ? jtBoolean : jtString);
        default:
            return jtNone;
    }
}

std::string TJSONTextReader::ReadString() {
    NextLexem();
    return UnescapeJSONString(UnquoteString(lexem_));
}

// Up to a blank or the end of the value: signs and exponents are lexemes of their own.
std::string TJSONTextReader::ReadNumber(TVkJSONTag& numberType) {
    numberType = jtInt32;
    if (NextLexem() == lkEnd) throw JSONException("Invalid Number");
    std::string text;
    // Set only after the first lexeme. From here on a blank ends the number; if blanks were
    // skipped, "1 2" would be joined to "12".
    parser_.SkipBlanks = false;
    while (code_ != lkEnd && code_ != lkBlank && code_ != syComma && code_ != syCloseSquare && lexem_ != "}") {
        if (lexem_.find('.') != lexem_.npos || LowerAscii(lexem_[0]) == 'e') numberType = jtDouble;
        text += lexem_;
        NextLexem();
    }
    Back();
    parser_.SkipBlanks = true;
    return text;
}

bool TJSONTextReader::ReadBoolean() {
    NextLexem();
    const bool value = EqualsNoCase(lexem_, "true");
    if (!value && !EqualsNoCase(lexem_, "false")) throw JSONException("Invalid Boolean");
    return value;
}

std::string TJSONTextReader::ReadName(TVkJSONTag& tag) {
    // ReadTag pushes back just what can be a name. The flag must be taken before NextLexem clears
    // it.
    const bool isName = isBack_;  // not a bracket or the like
    NextLexem();
    std::string name(UnquoteString(lexem_));
    if (!isName || NextLexem() != syColon) throw JSONException("Invalid Object");
    tag = ReadTag();
    return name;
}

void TJSONTextReader::SkipValue(TVkJSONTag tag) {
    int depth = 0;
    switch (tag) {
        case jtNone:
        case jtObjectEnd:
        case jtArrayEnd:
        case jtComma:
        case jtColon:
            throw JSONException("Invalid value");
        case jtNull:
            return;
        case jtString:
        case jtNumber:
        case jtBoolean:
            break;
        default:  // the tag has taken the first bracket
            depth = 1;
    }
    while (NextLexem() != lkEnd) {
        // Both kinds of bracket share one depth. For [1,{}] the tag has set it to 1; "{" makes it
        // 2, "}" 1 and "]" 0, which ends the value with its bracket consumed. A scalar stays at 0
        // and ends before a comma or the bracket of its container, which the caller still needs.
        if (lexem_ == "{" || lexem_ == "[") {
            ++depth;
        } else if (lexem_ == "}" || lexem_ == "]") {
            if (depth == 0) return Back();
            if (--depth == 0) return;
        } else if (depth == 0 && code_ == syComma) {
            return Back();
        }
    }
}

std::unique_ptr<TVkJSONValue> TJSONTextReader::ReadScalar(TVkJSONTag tag) {
    switch (tag) {
        case jtString:
            return std::make_unique<TVkJSONString>(ReadString());
        case jtNumber: {
            TVkJSONTag numberType;
            std::string text = ReadNumber(numberType);
            return text.empty() ? nullptr : std::make_unique<TVkJSONNumber>(std::move(text), numberType);
        }
        case jtBoolean:
            return std::make_unique<TVkJSONBoolean>(ReadBoolean());
        case jtNull:
            return std::make_unique<TVkJSONNull>();
        default:
            return nullptr;
    }
}
