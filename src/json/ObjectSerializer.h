#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "json/SerializedObject.h"
#include "runtime/Variant.h"

// Objects and variants as JSON text.
namespace TObjectSerializer {

std::string ObjectToText(const TSerializedObject& object);
template <class T> std::string ListToText(const std::vector<Ref<T>>& list) {
    TJSONTextWriter writer;
    WriteProperty(writer, list);
    return std::move(writer).GetText();
}
// 64-bit integers are written as {"$numberLong":"5"}, dates as text, objects by their properties.
void WriteVariantTo(TJSONTextWriter& writer, const Variant& value);

}  // namespace TObjectSerializer

// What a JSON value is to become: the type of a variant, and for objects how to make a new one.
struct JsonType {
    VarType Type = VarType::Empty;
    Ref<TSerializedObject> (*NewObject)() = nullptr;

    template <class T> static JsonType Of() {
        return {VarType::Object, [] { return Ref<TSerializedObject>(New<T>()); }};
    }
};

// Objects and variants from JSON. Members that are no properties are ignored.
namespace TObjectDeserializer {

// Raises JSONException when the text is no object, or no array of objects.
std::unique_ptr<TVkJSONObject> ReadObject(std::string_view text);
std::unique_ptr<TVkJSONArray> ReadList(std::string_view text);

template <class T> Ref<T> ValueToObject(const TVkJSONObject& value) {
    auto object = New<T>();
    SetProperties(*object, value);
    return object;
}
template <class T> Ref<T> TextToObject(std::string_view text) { return ValueToObject<T>(*ReadObject(text)); }
template <class T> std::vector<Ref<T>> TextToList(std::string_view text) {
    const auto array = ReadList(text);
    std::vector<Ref<T>> list;
    for (const auto& element : array->Elements()) {
        list.push_back(ValueToObject<T>(static_cast<const TVkJSONObject&>(*element)));
    }
    return list;
}

// Null is null whatever the type. InvalidDataException when the value is of another kind or does not convert.
Variant ValueToVariant(const TVkJSONValue& value, const JsonType& type);

}  // namespace TObjectDeserializer
