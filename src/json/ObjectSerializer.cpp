#include "json/ObjectSerializer.h"

#include <algorithm>

#include "json/JsonDeserializer.h"

using enum TVkJSONTag;

std::string TObjectSerializer::ObjectToText(const TSerializedObject& object) {
    TJSONTextWriter writer;
    writer.WriteObjectBegin();
    object.WriteProperties(writer);
    writer.WriteObjectEnd();
    return std::move(writer).GetText();
}

void TObjectSerializer::WriteVariantTo(TJSONTextWriter& writer, const Variant& value) {
    switch (value.Type()) {
        case VarType::Empty:
        case VarType::Null:
            return writer.WriteNull();
        case VarType::Int8:
        case VarType::Int16:
        case VarType::Int32:
        case VarType::UInt8:
        case VarType::UInt16:
        case VarType::UInt32:
            return writer.WriteInt(value.ToInt64());
        case VarType::Int64:
        case VarType::UInt64:
            writer.WriteObjectBegin();
            writer.WriteName("$numberLong");
            writer.WriteString(value.ToText());
            return writer.WriteObjectEnd();
        case VarType::Single:
        case VarType::Double:
        case VarType::Currency:
            return writer.WriteDouble(value.ToDouble());
        case VarType::DateTime:
            return writer.WriteString(DateTimeToJSONText(value.ToDateTime()));
        case VarType::Bool:
            return writer.WriteBoolean(value.ToBool());
        case VarType::Object:
            if (auto* object = value.Get<TSerializedObject>()) return WriteProperty(writer, Ref(object));
            [[fallthrough]];
        default:
            return writer.WriteString(value.ToText());
    }
}

namespace {

// The kinds of one value by name: "TVkJSONNumber".
std::string ClassNameOf(TVkJSONTag tag) { return "TVkJSON" + std::string(GetTokenString(tag).substr(2)); }

template <class T> std::unique_ptr<T> ReadAs(std::string_view text, TVkJSONTag tag, const char* error) {
    auto value = TJSONDeserializer::FromText(text);
    if (!value || value->Tag != tag) throw JSONException(error);
    return std::unique_ptr<T>(static_cast<T*>(value.release()));
}

constexpr auto NotObject = "JSON is not an object declaration", NotList = "JSON is not an object array declaration";

}  // namespace

std::unique_ptr<TVkJSONObject> TObjectDeserializer::ReadObject(std::string_view text) {
    return ReadAs<TVkJSONObject>(text, jtObject, NotObject);
}

std::unique_ptr<TVkJSONArray> TObjectDeserializer::ReadList(std::string_view text) {
    auto list = ReadAs<TVkJSONArray>(text, jtArray, NotList);
    if (!std::ranges::all_of(list->Elements(), [](const auto& element) { return element->Tag == jtObject; })) {
        throw JSONException(NotList);
    }
    return list;
}

Variant TObjectDeserializer::ValueToVariant(const TVkJSONValue& value, const JsonType& type) {
    if (value.Tag == jtNull) return Variant::NullValue();
    const auto fail = [&](TVkJSONTag expected) -> Variant {
        throw InvalidDataException("Unexpected JSON token type '" + ClassNameOf(value.Tag) + "'. Expected a " +
                                   ClassNameOf(expected) + " type");
    };
    const auto convert = [&]<class T>(T to, TVkJSONTag expected) {
        try {
            if (ReadProperty(value, to)) return Variant(to);
        } catch (const EConvertError&) {
        }
        return fail(expected);
    };
    switch (type.Type) {
        case VarType::Null:
            return fail(jtNull);
        case VarType::Int8:
        case VarType::Int16:
        case VarType::Int32:
        case VarType::UInt8:
        case VarType::UInt16:
            return convert(std::int32_t(), jtInt32);
        case VarType::UInt32:
            return convert(std::uint32_t(), jtInt32);
        case VarType::Int64:
            return convert(std::int64_t(), jtInt64);
        case VarType::UInt64:
            return convert(std::uint64_t(), jtInt64);
        case VarType::Single:
        case VarType::Double:
        case VarType::Currency:
            return convert(double(), jtDouble);
        case VarType::DateTime:
            return convert(DateTime(), jtDateTime);
        case VarType::Bool:
            return convert(bool(), jtBoolean);
        case VarType::Text:
            return value.AsString();
        case VarType::Object: {
            if (value.Tag != jtObject) return fail(jtObject);
            if (!type.NewObject) throw ArgumentException("Can not deserialize the nil class");
            auto object = type.NewObject();
            SetProperties(*object, static_cast<const TVkJSONObject&>(value));
            return object;
        }
        default:
            return value.Text() ? Variant(*value.Text()) : fail(jtString);
    }
}
