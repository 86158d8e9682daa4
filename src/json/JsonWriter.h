#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <utility>

#include "json/JsonValue.h"

// Writes compact JSON text in UTF-8. Commas come by themselves. Kinds that only BSON has become objects with one member
// whose name begins with "$".
class TJSONTextWriter {
public:
    TJSONTextWriter() = default;                                          // into a text of its own
    explicit TJSONTextWriter(std::ostream& stream) : stream_(&stream) {}  // straight into the stream, which must outlive it

    void WriteObjectBegin() { Open('{'); }
    void WriteObjectEnd() { Close('}'); }
    void WriteArrayBegin() { Open('['); }
    void WriteArrayEnd() { Close(']'); }

    void WriteName(std::string_view name);         // of a member
    void WriteEscapedName(std::string_view name);  // one that has its escapes already

    void WriteString(std::string_view text);
    void WriteRaw(std::string_view json);  // a value that is JSON text already, such as a number
    void WriteInt(std::int64_t value);
    // The fewest digits that read back equal; a whole number reads back as an integer unless it has to keep its kind: 5.0. NaN
    // and infinities raise JSONException.
    void WriteDouble(double value, bool keepsKind = false);
    void WriteBoolean(bool value);
    void WriteNull();
    void WriteValue(const TVkJSONValue& value);

    // How long the text of the value will be. An estimate: it counts neither escapes nor the bytes of a character. All values in
    // it keep their Size, and those that have a path are added to `paths`.
    using Paths = std::vector<std::pair<std::string, const TVkJSONValue*>>;
    static std::int32_t CalcSize(const TVkJSONValue& value, Paths* paths = nullptr);

    const std::string& GetText() const& { return text_; }  // not of a stream
    std::string GetText() && { return std::move(text_); }
    void Clear();

private:
    void Separate();
    void Begin(char character);
    void Open(char bracket);
    void Close(char bracket);
    void Flush();

    std::ostream* const stream_ = nullptr;
    JsonDepth depth_;
    std::string text_;      // for a stream, just the last character and what follows it
    std::size_t sent_ = 0;  // of it, to the stream
};
