#include "json/JsonWriter.h"

#include <cmath>

#include "crypto/Base64.h"
#include "json/JsonSerializer.h"
#include "runtime/Number.h"

void TJSONTextWriter::Separate() {
    if (!text_.empty() && std::string_view("{[:").find(text_.back()) == std::string_view::npos) text_ += ',';
}

void TJSONTextWriter::Begin(char bracket) {
    Separate();
    text_ += bracket;
}

void TJSONTextWriter::WriteName(std::string_view name) {
    Begin('"');
    AppendEscapedName(text_, name);
    text_ += "\":";
}

void TJSONTextWriter::WriteEscapedName(std::string_view name) {
    Begin('"');
    text_ += name;
    text_ += "\":";
}

void TJSONTextWriter::WriteString(std::string_view text) {
    Begin('"');
    AppendEscaped(text_, text);
    text_ += '"';
}

void TJSONTextWriter::WriteRaw(std::string_view json) {
    Separate();
    text_ += json;
}

void TJSONTextWriter::WriteInt(std::int64_t value) { WriteRaw(std::to_string(value)); }

void TJSONTextWriter::WriteDouble(double value) {
    if (!std::isfinite(value)) throw JSONException("JSON has no number for " + FloatToText(value, 0));
    WriteRaw(FloatToText(value, 0));
}

void TJSONTextWriter::WriteBoolean(bool value) { WriteRaw(value ? "true" : "false"); }

void TJSONTextWriter::WriteNull() { WriteRaw("null"); }

namespace {

// What each kind of value looks like.
struct ValueWriter {
    TJSONTextWriter& Writer;

    void operator()(const TVkJSONObject& value) const {
        Writer.WriteObjectBegin();
        for (const auto& pair : value.Pairs()) {
            Writer.WriteEscapedName(pair.Name);
            VisitValue(*pair.Value, *this);
        }
        Writer.WriteObjectEnd();
    }
    void operator()(const TVkJSONArray& value) const {
        Writer.WriteArrayBegin();
        for (const auto& element : value.Elements()) VisitValue(*element, *this);
        Writer.WriteArrayEnd();
    }
    void operator()(const TVkJSONString& value) const { Writer.WriteString(value.Value); }
    void operator()(const TVkJSONNumber& value) const { Writer.WriteRaw(value.Value); }
    void operator()(const TVkJSONBoolean& value) const { Writer.WriteBoolean(value.Value); }
    void operator()(const TVkJSONNull&) const { Writer.WriteNull(); }
    void operator()(const TVkJSONInt32& value) const { Writer.WriteInt(value.Value); }
    void operator()(const TVkJSONDouble& value) const { Writer.WriteDouble(value.Value); }

    void operator()(const TVkJSONInt64& value) const { Members("$numberLong", std::to_string(value.Value)); }
    void operator()(const TVkJSONDecimal128& value) const { Members("$numberDecimal", value.Value); }
    void operator()(const TVkJSONObjectId& value) const { Members("$oid", ObjectIdToString(value.Value)); }
    void operator()(const TVkJSONDateTime& value) const {
        Members("$date", FormatJSONDate("yyyy-mm-dd hh:nn:ss.zzz", value.Value));
    }
    void operator()(const TVkJSONUndefined&) const { Members("$undefined", TVkJSONBoolean(true)); }
    void operator()(const TVkJSONMinKey&) const { Members("$minkey", TVkJSONInt32(1)); }
    void operator()(const TVkJSONMaxKey&) const { Members("$maxkey", TVkJSONInt32(1)); }
    void operator()(const TVkJSONJavaCode& value) const { Members("$code", value.Code); }
    void operator()(const TVkJSONJavaScopeCode& value) const { Members("$code", value.Code, "$scope", value.Scope); }
    void operator()(const TVkJSONRegex& value) const { Members("$regex", value.Pattern, "$options", value.Options); }
    void operator()(const TVkJSONDBPointer& value) const { Members("$ref", value.Ref, "$id", ObjectIdToString(value.Id.Value)); }
    void operator()(const TVkJSONBinary& value) const {
        Members("$binary", value.Data, "$type", std::to_string(value.Subtype.Value & 0xFF));
    }
    void operator()(const TVkJSONTimestamp& value) const {
        Writer.WriteObjectBegin();
        Writer.WriteName("$timestamp");
        Members("t", value.Time, "i", value.Increment);
        Writer.WriteObjectEnd();
    }

    void operator()(const TVkJSONBytes& value) const { Writer.WriteRaw('"' + TBase64::Encode(value.Value) + '"'); }
    void operator()(const std::string& text) const { Writer.WriteString(text); }

    // An object with these members.
    template <class... Values> void Members(const Values&... namesAndValues) const {
        Writer.WriteObjectBegin();
        WriteMembers(namesAndValues...);
        Writer.WriteObjectEnd();
    }
    void WriteMembers() const {}
    template <class Value, class... Rest>
    void WriteMembers(std::string_view name, const Value& value, const Rest&... rest) const {
        Writer.WriteName(name);
        (*this)(value);
        WriteMembers(rest...);
    }
};

}  // namespace

void TJSONTextWriter::WriteValue(const TVkJSONValue& value) { VisitValue(value, ValueWriter{*this}); }

std::string TJSONSerializer::ToText(const TVkJSONValue& value) {
    TJSONTextWriter writer;
    writer.WriteValue(value);
    return std::move(writer).GetText();
}
