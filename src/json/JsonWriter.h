#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "json/JsonValue.h"

// Writes compact JSON text in UTF-8. Commas come by themselves. Kinds that only BSON has become objects with one member
// whose name begins with "$".
class TJSONTextWriter {
public:
    void WriteObjectBegin() { Begin('{'); }
    void WriteObjectEnd() { text_ += '}'; }
    void WriteArrayBegin() { Begin('['); }
    void WriteArrayEnd() { text_ += ']'; }

    void WriteName(std::string_view name);         // of a member
    void WriteEscapedName(std::string_view name);  // one that has its escapes already

    void WriteString(std::string_view text);
    void WriteRaw(std::string_view json);  // a value that is JSON text already, such as a number
    void WriteInt(std::int64_t value);
    void WriteDouble(double value);  // the fewest digits that read back equal; NaN and infinities raise JSONException
    void WriteBoolean(bool value);
    void WriteNull();
    void WriteValue(const TVkJSONValue& value);

    const std::string& GetText() const& { return text_; }
    std::string GetText() && { return std::move(text_); }
    void Clear() { text_.clear(); }

private:
    void Separate();
    void Begin(char bracket);

    std::string text_;
};
