#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "json/JsonValue.h"
#include "json/JsonWriter.h"
#include "runtime/Number.h"
#include "runtime/Ref.h"
#include "runtime/Text.h"

// An object that goes to JSON and comes back by its properties. A class names them once:
//
//   class TCustomer : public JsonProperties<TCustomer> {
//   public:
//       std::int32_t Id = 0;
//       std::optional<std::string> Note;
//       Ref<TAddress> Address;
//       static constexpr std::tuple Properties{Property{"Id", &TCustomer::Id}, Property{"Note", &TCustomer::Note},
//                                              Property{"Address", &TCustomer::Address}};
//   };
//
// Properties may be numbers, enumerations, Booleans, texts, dates, other such objects behind a Ref, and vectors or optionals of
// these. A class that inherits from another gives it as the second argument, and has its properties too.
class TSerializedObject : public TSharedObject {
public:
    virtual void WriteProperties(TJSONTextWriter&) const {}
    // Whether the value is of the right kind; nothing when there is no such property. Ignores ASCII case.
    virtual std::optional<bool> SetProperty(std::string_view, const TVkJSONValue&) { return std::nullopt; }
};

template <class Class, class T> struct Property {
    std::string_view Name;
    T Class::*Member;
};

// Nullable values.
using IntegerNullable = std::optional<std::int64_t>;
using DoubleNullable = std::optional<double>;
using BooleanNullable = std::optional<bool>;
using StringNullable = std::optional<std::string>;
using DateTimeNullable = std::optional<DateTime>;
using TIntArrNullable = std::optional<std::vector<std::int32_t>>;

std::string DateTimeToJSONText(DateTime value);                    // 2020-01-02T03:04:05.678
DateTime JSONTextToDateTime(std::string_view text);                // the fraction may be missing; an empty text is day 0
std::optional<std::string> NumberText(const TVkJSONValue& value);  // of every kind of number
std::optional<DateTime> ToDateTime(const TVkJSONValue& value);     // of a date, a text or a day count

// Sets what the object has of the members; the others are ignored. A value that does not fit raises JSONException.
void SetProperties(TSerializedObject& object, const TVkJSONObject& members);

namespace detail {

template <class T> constexpr bool IsOptional = false;
template <class T> constexpr bool IsOptional<std::optional<T>> = true;
template <class T> constexpr bool IsVector = false;
template <class T> constexpr bool IsVector<std::vector<T>> = true;
template <class T> constexpr bool IsObject = false;
template <class T> constexpr bool IsObject<Ref<T>> = std::is_base_of_v<TSerializedObject, T>;

}  // namespace detail

// What a text takes: other texts, and the kinds that only BSON has, as they stand in JSON.
bool IsTextual(const TVkJSONValue& value);

// An array that may be null is null when it is empty.
template <class T> bool IsEmptyArray(const T& value) {
    if constexpr (detail::IsVector<T>) return value.empty();
    return false;
}

// Any value that a property can have.
template <class T> void WriteProperty(TJSONTextWriter& writer, const T& value) {
    if constexpr (std::is_same_v<T, bool>) {
        writer.WriteBoolean(value);
    } else if constexpr (std::is_enum_v<T>) {
        WriteProperty(writer, static_cast<std::underlying_type_t<T>>(value));
    } else if constexpr (std::is_integral_v<T>) {
        writer.WriteRaw(std::to_string(value));
    } else if constexpr (std::is_floating_point_v<T>) {
        writer.WriteDouble(value);
    } else if constexpr (std::is_same_v<T, std::string>) {
        writer.WriteString(value);
    } else if constexpr (std::is_same_v<T, DateTime>) {
        writer.WriteString(DateTimeToJSONText(value));
    } else if constexpr (detail::IsVector<T>) {
        writer.WriteArrayBegin();
        for (const typename T::value_type& element : value) {
            if constexpr (std::is_same_v<typename T::value_type, DateTime>) {
                writer.WriteDouble(element.Days);  // dates in arrays go as day counts
            } else {
                WriteProperty(writer, element);
            }
        }
        writer.WriteArrayEnd();
    } else if (!value || IsEmptyArray(*value)) {
        writer.WriteNull();
    } else if constexpr (detail::IsObject<T>) {
        writer.WriteObjectBegin();
        value->WriteProperties(writer);
        writer.WriteObjectEnd();
    } else {
        static_assert(detail::IsOptional<T>, "not a type that properties can have");
        WriteProperty(writer, *value);
    }
}

// False when the value is of another kind. A text that does not convert raises EConvertError.
template <class T> bool ReadProperty(const TVkJSONValue& value, T& to) {
    [[maybe_unused]] const bool isNull = value.Tag == TVkJSONTag::jtNull;
    if constexpr (std::is_same_v<T, bool>) {
        if (value.Tag != TVkJSONTag::jtBoolean) return false;
        to = static_cast<const TVkJSONBoolean&>(value).Value;
    } else if constexpr (std::is_enum_v<T>) {
        std::underlying_type_t<T> number;
        if (!ReadProperty(value, number)) return false;
        to = static_cast<T>(number);
    } else if constexpr (std::is_arithmetic_v<T>) {
        const auto text = NumberText(value);
        if (!text) return false;
        if constexpr (std::is_integral_v<T>) {
            const auto number = TryParseDecimal<T>(*text);
            to = number ? *number : NarrowTo<T>(ParseInt64(*text));  // which raises its error
        } else {
            to = static_cast<T>(ParseDouble(*text));
        }
    } else if constexpr (std::is_same_v<T, std::string>) {
        if (!IsTextual(value)) return false;
        to = value.AsString();
    } else if constexpr (std::is_same_v<T, DateTime>) {
        const auto date = ToDateTime(value);
        if (!date) return false;
        to = *date;
    } else if constexpr (detail::IsVector<T>) {
        to.clear();
        if (isNull) return true;
        if (value.Tag != TVkJSONTag::jtArray) return false;
        for (const auto& element : static_cast<const TVkJSONArray&>(value).Elements()) {
            typename T::value_type item{};
            if (!ReadProperty(*element, item)) return false;
            to.push_back(std::move(item));
        }
    } else if constexpr (detail::IsObject<T>) {
        to = nullptr;
        if (isNull) return true;
        if (value.Tag != TVkJSONTag::jtObject) return false;
        to = T(new std::remove_reference_t<decltype(*to)>());
        SetProperties(*to, static_cast<const TVkJSONObject&>(value));
    } else {
        static_assert(detail::IsOptional<T>, "not a type that properties can have");
        if (!isNull) return ReadProperty(value, to.emplace());
        to.reset();
    }
    return true;
}

// Gives the class `Self` its two operations; see above.
template <class Self, class Base = TSerializedObject> class JsonProperties : public Base {
public:
    void WriteProperties(TJSONTextWriter& writer) const override {
        Base::WriteProperties(writer);
        std::apply([&](const auto&... properties) { (Write(writer, properties), ...); }, Self::Properties);
    }
    std::optional<bool> SetProperty(std::string_view name, const TVkJSONValue& value) override {
        std::optional<bool> fits = Base::SetProperty(name, value);
        std::apply([&](const auto&... properties) { (Set(name, value, properties, fits), ...); }, Self::Properties);
        return fits;
    }

private:
    void Write(TJSONTextWriter& writer, const auto& property) const {
        writer.WriteName(property.Name);
        WriteProperty(writer, static_cast<const Self*>(this)->*property.Member);
    }
    void Set(std::string_view name, const TVkJSONValue& value, const auto& property, std::optional<bool>& fits) {
        if (fits || !EqualsNoCase(name, property.Name)) return;
        fits = ReadProperty(value, static_cast<Self*>(this)->*property.Member);
    }
};
