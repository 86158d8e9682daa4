#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>

#include "json/JsonValue.h"
#include "runtime/Lexer.h"

// What TJSONDeserializer needs of a document, whatever its encoding. Everything malformed raises JSONException.
class TCustomJSONReader {
public:
    virtual ~TCustomJSONReader() = default;

    virtual TVkJSONTag ReadTag() = 0;  // of what comes next; jtNone for the end of the input and for what fits nowhere

    // Called behind the tag of an object, array or scope, before its first member. Returns its size where the document tells it.
    virtual std::int32_t BeginContainer() = 0;
    virtual TVkJSONTag ArrayEnd() const = 0;  // the tag behind the last element
    // Called behind the tag of a member or element. ReadName turns the tag into that of the value.
    virtual std::string ReadName(TVkJSONTag& tag) = 0;
    virtual void ReadIndex() = 0;

    // The value behind a tag, when it holds no others; nullptr when the tag stands for none. A scope is still to be read.
    virtual std::unique_ptr<TVkJSONValue> ReadScalar(TVkJSONTag tag) = 0;
    // Objects of a fixed form stand for values of other kinds.
    virtual bool HasSpecialForms() const = 0;

    virtual std::int64_t TagPosition() const = 0;  // before the last tag, from the start of the text or stream
    virtual std::int64_t Position() const = 0;
};

// Reads JSON text lexeme by lexeme. It is lenient: commas may be missing or too many, names and strings of one word may
// stand without quotes, literals in any letter case.
class TJSONTextReader final : public TCustomJSONReader {
public:
    explicit TJSONTextReader(std::string_view text);                         // must outlive the reader
    explicit TJSONTextReader(std::istream& stream, std::int64_t size = -1);  // -1: to the end

    TVkJSONTag ReadTag() override;
    std::int32_t BeginContainer() override { return 0; }
    TVkJSONTag ArrayEnd() const override { return TVkJSONTag::jtArrayEnd; }
    std::string ReadName(TVkJSONTag& tag) override;
    void ReadIndex() override {}
    std::unique_ptr<TVkJSONValue> ReadScalar(TVkJSONTag tag) override;
    bool HasSpecialForms() const override { return true; }
    std::string ReadString();        // behind its tag, without quotes and escapes
    void SkipValue(TVkJSONTag tag);  // the value behind a tag, whatever it holds
    std::int64_t TagPosition() const override { return tagPosition_; }
    std::int64_t Position() const override { return start_ + (isBack_ ? parser_.PrevPos() : parser_.CurrPos()); }

private:
    void Begin();
    int NextLexem();
    void Back() { isBack_ = true; }

    std::string ReadNumber(TVkJSONTag& numberType);
    bool ReadBoolean();
    bool IsString() const;  // the last lexeme is one, and closed

    const std::int64_t start_ = 0;  // where the stream was when reading began
    TParser parser_;
    int code_ = 0;
    std::string_view lexem_;
    bool isBack_ = false;  // the last lexeme is to be read again
    std::int64_t tagPosition_ = 0;
};

// 0 for one that cannot tell.
std::int64_t PositionOf(std::istream& stream);
