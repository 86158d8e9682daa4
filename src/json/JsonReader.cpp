#include "json/JsonReader.h"

#include <algorithm>
#include <array>
#include <istream>
#include <utility>

#include "crypto/Base64.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

using enum TVkJSONTag;

namespace {

constexpr auto extendedKeys = std::to_array<std::pair<std::string_view, TVkJSONTag>>({
    {"$oid", jtObjectId},
    {"$numberLong", jtInt64},
    {"$date", jtDateTime},
    {"$regex", jtRegex},
    {"$timestamp", jtTimestamp},
    {"$binary", jtBinary},
    {"$undefined", jtUndefined},
    {"$code", jtJavaCode},
    {"$scope", jtJavaScopeCode},
    {"$minkey", jtMinKey},
    {"$maxkey", jtMaxKey},
    {"$ref", jtDBPointer},
    {"$numberDecimal", jtDecimal128},
});

// A backslash protects the quote behind it, and a NUL or another control character between lexemes is an error of the lexer.
const LexerConfig jsonLexer = [] {
    LexerConfig config = BaseLexer;
    config.Backslash = BackslashRule::Always;
    return config;
}();

}  // namespace

std::int64_t PositionOf(std::istream& stream) { return std::max<std::int64_t>(stream.tellg(), 0); }

TJSONTextReader::TJSONTextReader(std::string_view text) : parser_(text, jsonLexer) { parser_.KeepQuotes = true; }

TJSONTextReader::TJSONTextReader(std::istream& stream, std::int64_t size)
    : start_(PositionOf(stream)), parser_(stream, size, jsonLexer) {
    parser_.KeepQuotes = true;
}

int TJSONTextReader::NextLexem() {
    const bool again = std::exchange(isBack_, false) && (code_ != lkBlank || !parser_.SkipBlanks);
    if (!again) code_ = parser_.GetNext(lexem_);
    return code_;
}

bool TJSONTextReader::IsString() const {
    if (code_ != lkString || !IsQuoted(lexem_)) return false;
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
            return lexem_ == "{" ? ReadObjectTag() : lexem_ == "}" ? jtObjectEnd : jtNone;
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
            if (EqualsNoCase(lexem_, "null")) return jtNull;
            return pushBack(EqualsNoCase(lexem_, "true") || EqualsNoCase(lexem_, "false") ? jtBoolean : jtString);
        default:
            return jtNone;
    }
}

// The first name tells what an object stands for.
TVkJSONTag TJSONTextReader::ReadObjectTag() {
    NextLexem();
    const std::string_view name = UnquoteString(lexem_);
    if (name.starts_with('$')) {
        for (const auto& [key, tag] : extendedKeys) {
            if (EqualsNoCase(name, key)) return tag;
        }
    }
    Back();
    return jtObject;
}

std::string TJSONTextReader::ReadString() {
    NextLexem();
    return UnescapeJSONString(UnquoteString(lexem_));
}

// Up to a blank or the end of the value: signs and exponents are lexemes of their own.
std::string TJSONTextReader::ReadNumber(TVkJSONTag& numberType) {
    numberType = jtInt32;
    Check(NextLexem() != lkEnd, "Invalid Number");
    std::string text;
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
    Check(value || EqualsNoCase(lexem_, "false"), "Invalid Boolean");
    return value;
}

std::string TJSONTextReader::ReadName(TVkJSONTag& tag) {
    NextLexem();
    std::string name(UnquoteString(lexem_));
    Check(!name.empty() || tag == jtArray, "Invalid value");
    ReadSymbol(":", "Invalid Object");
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

void TJSONTextReader::Check(bool condition, const char* error) {
    if (!condition) throw JSONException(error);
}

void TJSONTextReader::ReadSymbol(std::string_view symbol, const char* error) {
    NextLexem();
    Check(lexem_ == symbol, error);
}

void TJSONTextReader::ReadKey(std::string_view name, const char* error) {
    Check(EqualsNoCase(ReadQuoted(error), name) && NextLexem() == syColon, error);
}

std::string TJSONTextReader::ReadQuoted(const char* error) {
    NextLexem();
    Check(IsString(), error);
    return UnescapeJSONString(UnquoteString(lexem_));
}

std::int32_t TJSONTextReader::ReadInt32(const char* error) {
    TVkJSONTag numberType;
    const auto value = TryParseDecimal<std::int32_t>(ReadNumber(numberType));
    Check(value.has_value(), error);
    return *value;
}

// The first name has been read; what follows is its value, perhaps other members, and the end.
template <class Value, class Read> std::unique_ptr<Value> TJSONTextReader::ReadExtended(const char* error, Read read) {
    auto value = std::make_unique<Value>();
    ReadSymbol(":", error);
    read(*value, error);
    ReadSymbol("}", error);
    return value;
}

std::unique_ptr<TVkJSONValue> TJSONTextReader::ReadScalar(TVkJSONTag tag) {
    const auto one = [this](auto&, auto error) { ReadSymbol("1", error); };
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
        case jtObjectId:
            return ReadExtended<TVkJSONObjectId>(
                "Invalid ObjectId", [this](auto& value, auto error) { value.Value = ObjectIdFromString(ReadQuoted(error)); });
        case jtInt64: {
            std::string large;  // an unsigned number beyond the kind
            auto value = ReadExtended<TVkJSONInt64>("Invalid Int64", [&](auto& value, auto error) {
                std::string digits = ReadQuoted(error);
                if (const auto number = TryParseDecimal<std::int64_t>(digits)) {
                    value.Value = *number;
                } else {
                    Check(TryParseDecimal<std::uint64_t>(digits).has_value(), error);
                    large = std::move(digits);
                }
            });
            if (!large.empty()) return std::make_unique<TVkJSONNumber>(std::move(large), jtInt64);
            return value;
        }
        case jtDecimal128:
            return ReadExtended<TVkJSONDecimal128>("Invalid Decimal128",
                                                   [this](auto& value, auto) { value.Value = ReadString(); });
        case jtDateTime:
            return ReadExtended<TVkJSONDateTime>("Invalid DateTime", [this](auto& value, auto error) {
                const auto date = TryParseJSONDate(ReadQuoted(error));
                Check(date.has_value(), error);
                value.Value = *date;
            });
        case jtUndefined:
            return ReadExtended<TVkJSONUndefined>("Invalid Undefined", [this](auto&, auto error) {
                NextLexem();
                Check(EqualsNoCase(lexem_, "true"), error);
            });
        case jtMinKey:
            return ReadExtended<TVkJSONMinKey>("Invalid Key", one);
        case jtMaxKey:
            return ReadExtended<TVkJSONMaxKey>("Invalid Key", one);
        case jtRegex:
            return ReadExtended<TVkJSONRegex>("Invalid Regex", [this](auto& value, auto error) {
                value.Pattern.Value = ReadString();
                ReadSymbol(",", error);
                ReadKey("$options", error);
                value.Options.Value = ReadString();
            });
        case jtTimestamp:
            return ReadExtended<TVkJSONTimestamp>("Invalid TimeStamp", [this](auto& value, auto error) {
                ReadSymbol("{", error);
                ReadKey("t", error);
                value.Time.Value = ReadInt32(error);
                ReadSymbol(",", error);
                ReadKey("i", error);
                value.Increment.Value = ReadInt32(error);
                ReadSymbol("}", error);
            });
        case jtBinary:
            return ReadExtended<TVkJSONBinary>("Invalid Binary", [this](auto& value, auto error) {
                value.Data.Value = TBase64::Decode(ReadQuoted(error));
                ReadSymbol(",", error);
                ReadKey("$type", error);
                const auto subtype = TryParseDecimal<std::int32_t>(ReadQuoted(error));
                Check(subtype.has_value(), error);
                value.Subtype.Value = *subtype;
            });
        case jtDBPointer:
            return ReadExtended<TVkJSONDBPointer>("Invalid DBPointer", [this](auto& value, auto error) {
                value.Ref.Value = ReadString();
                ReadSymbol(",", error);
                ReadKey("$id", error);
                value.Id.Value = ObjectIdFromString(ReadQuoted(error));
            });
        default:
            return nullptr;
    }
}

std::string TJSONTextReader::ReadJavaCode(TVkJSONTag, bool& hasScope) {
    constexpr auto error = "Invalid JavaScript";
    ReadSymbol(":", error);
    std::string code = ReadString();
    hasScope = NextLexem() == syComma;
    if (hasScope) {
        ReadKey("$scope", error);
    } else {
        Back();
        EndJavaCode();
    }
    return code;
}

void TJSONTextReader::EndJavaCode() { ReadSymbol("}", "Invalid JavaScript"); }
