#include "json/JsonWriter.h"

#include <cmath>
#include <iterator>

#include "crypto/Base64.h"
#include "json/JsonSerializer.h"
#include "json/SpecialForms.h"
#include "runtime/Number.h"

static bool LooksWhole(std::string_view number) { return number.find_first_not_of("-0123456789") == number.npos; }

void TJSONTextWriter::Separate() {
    if (!text_.empty() && std::string_view("{[:").find(text_.back()) == std::string_view::npos) text_ += ',';
}

void TJSONTextWriter::Begin(char character) {
    Separate();
    text_ += character;
}

void TJSONTextWriter::Flush() {
    if (!stream_ || text_.empty()) return;
    WriteToStream(*stream_, std::string_view(text_).substr(sent_));
    text_.erase(0, text_.size() - 1);
    sent_ = 1;
}

void TJSONTextWriter::Clear() {
    text_.clear();
    sent_ = 0;
    depth_ = {};
}

void TJSONTextWriter::Open(char bracket) {
    depth_.Enter();
    Begin(bracket);
    Flush();
}

void TJSONTextWriter::Close(char bracket) {
    depth_.Leave();
    text_ += bracket;
    Flush();
}

void TJSONTextWriter::WriteName(std::string_view name) {
    Begin('"');
    AppendEscapedName(text_, name);
    text_ += "\":";
    Flush();
}

void TJSONTextWriter::WriteEscapedName(std::string_view name) {
    Begin('"');
    text_ += name;
    text_ += "\":";
    Flush();
}

void TJSONTextWriter::WriteString(std::string_view text) {
    Begin('"');
    AppendEscaped(text_, text);
    text_ += '"';
    Flush();
}

void TJSONTextWriter::WriteRaw(std::string_view json) {
    Separate();
    text_ += json;
    Flush();
}

void TJSONTextWriter::WriteInt(std::int64_t value) { WriteRaw(std::to_string(value)); }

void TJSONTextWriter::WriteDouble(double value, bool keepsKind) {
    std::string text = FloatToText(value, 0);
    if (!std::isfinite(value)) throw JSONException("JSON has no number for " + text);
    if (keepsKind && LooksWhole(text)) text += ".0";
    WriteRaw(text);
}

void TJSONTextWriter::WriteBoolean(bool value) { WriteRaw(value ? "true" : "false"); }

void TJSONTextWriter::WriteNull() { WriteRaw("null"); }

namespace {

// What each kind of value looks like.
struct ValueWriter {
    TJSONTextWriter& Writer;

    void operator()(const TVkJSONObject& value) const {
        Writer.WriteObjectBegin();
        // Spelled in another way, the first name of an object that looks like a value of another kind says that it is none.
        bool isMistakable = HasSpecialForm(value);
        for (const auto& pair : value.Pairs()) {
            Writer.WriteEscapedName(std::exchange(isMistakable, false) ? "\\u0024" + pair.Name.substr(1) : pair.Name);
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
    void operator()(const TVkJSONNumber& value) const {
        // One that is too large for TVkJSONInt64, and came in its form.
        const bool isLarge = value.NumberType == TVkJSONTag::jtInt64 && !TryParseDecimal<std::int64_t>(value.Value);
        isLarge ? Members("$numberLong", value.Value) : Writer.WriteRaw(value.Value);
    }
    void operator()(const TVkJSONBoolean& value) const { Writer.WriteBoolean(value.Value); }
    void operator()(const TVkJSONNull&) const { Writer.WriteNull(); }
    void operator()(const TVkJSONInt32& value) const { Writer.WriteInt(value.Value); }
    void operator()(const TVkJSONDouble& value) const { Writer.WriteDouble(value.Value, true); }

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

// What each kind of value adds to the length of a text.
struct SizeCounter {
    TJSONTextWriter::Paths* Paths;

    template <class Value> std::int32_t Of(const Value& value) const {
        value.Size = NarrowTo<std::int32_t>((*this)(value));
        if (!Paths) return value.Size;
        if (std::string path = value.Path(); !path.empty()) Paths->emplace_back(std::move(path), &value);
        return value.Size;
    }

    std::int64_t operator()(const TVkJSONObject& value) const {
        std::int64_t size = 2 + Commas(value.Pairs().size());
        for (const auto& pair : value.Pairs()) size += 1 + Quoted(pair.Name) + OfAny(*pair.Value);
        return size;
    }
    std::int64_t operator()(const TVkJSONArray& value) const {
        std::int64_t size = 2 + Commas(value.Elements().size());
        for (const auto& element : value.Elements()) size += OfAny(*element);
        return size;
    }
    std::int64_t operator()(const TVkJSONString& value) const { return Quoted(value.Value); }
    std::int64_t operator()(const TVkJSONNumber& value) const { return std::ssize(value.Value); }
    std::int64_t operator()(const TVkJSONBoolean&) const { return 5; }
    std::int64_t operator()(const TVkJSONNull&) const { return 4; }
    std::int64_t operator()(const TVkJSONObjectId&) const { return 35; }
    std::int64_t operator()(const TVkJSONInt32& value) const { return std::ssize(std::to_string(value.Value)); }
    std::int64_t operator()(const TVkJSONInt64& value) const { return 18 + std::ssize(std::to_string(value.Value)); }
    std::int64_t operator()(const TVkJSONDateTime&) const { return 35; }
    std::int64_t operator()(const TVkJSONJavaCode& value) const { return 10 + Of(value.Code); }
    std::int64_t operator()(const TVkJSONUndefined&) const { return 19; }
    std::int64_t operator()(const TVkJSONJavaScopeCode& value) const { return 20 + Of(value.Code) + Of(value.Scope); }
    std::int64_t operator()(const TVkJSONRegex& value) const { return 23 + Of(value.Pattern) + Of(value.Options); }
    std::int64_t operator()(const TVkJSONTimestamp& value) const { return 26 + Of(value.Time) + Of(value.Increment); }
    std::int64_t operator()(const TVkJSONBinary& value) const { return 26 + (std::ssize(value.Data.Value) + 2) / 3 * 4; }
    std::int64_t operator()(const TVkJSONDouble& value) const {
        const std::string text = FloatToText(value.Value, 0);
        return std::ssize(text) + (LooksWhole(text) ? 2 : 0);
    }
    std::int64_t operator()(const TVkJSONMinKey&) const { return 13; }
    std::int64_t operator()(const TVkJSONMaxKey&) const { return 13; }
    std::int64_t operator()(const TVkJSONDBPointer& value) const { return 18 + Of(value.Ref) + Of(value.Id); }
    std::int64_t operator()(const TVkJSONDecimal128& value) const { return 21 + std::ssize(value.Value); }
    std::int64_t operator()(const TVkJSONBytes&) const {
        throw Exception("Internal error in TJSONTextWriter.CalcSize.\r\nInvalid Value.Tag: " +
                        std::to_string(static_cast<int>(TVkJSONTag::jtBytes)));
    }

    std::int32_t OfAny(const TVkJSONValue& value) const {
        return VisitValue(value, [this](const auto& exact) { return Of(exact); });
    }
    static std::int64_t Quoted(std::string_view text) { return 2 + std::ssize(text); }
    static std::int64_t Commas(std::size_t count) { return count > 0 ? static_cast<std::int64_t>(count) - 1 : 0; }
};

}  // namespace

std::int32_t TJSONTextWriter::CalcSize(const TVkJSONValue& value, Paths* paths) { return SizeCounter{paths}.OfAny(value); }

void TJSONTextWriter::WriteValue(const TVkJSONValue& value) { VisitValue(value, ValueWriter{*this}); }

std::string TJSONSerializer::ToText(const TVkJSONValue& value) {
    TJSONTextWriter writer;
    writer.WriteValue(value);
    return std::move(writer).GetText();
}

void TJSONSerializer::ToStream(const TVkJSONValue& value, std::ostream& stream) { TJSONTextWriter(stream).WriteValue(value); }
