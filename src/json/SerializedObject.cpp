#include "json/SerializedObject.h"

#include <cxxabi.h>

#include <cstdlib>
#include <typeinfo>

namespace {

std::string ClassNameOf(const TSerializedObject& object) {
    const std::unique_ptr<char, void (*)(void*)> full(abi::__cxa_demangle(typeid(object).name(), nullptr, nullptr, nullptr),
                                                      std::free);
    const std::string name = full ? full.get() : typeid(object).name();
    const std::size_t scope = name.rfind("::", name.find('<'));
    return scope == name.npos ? name : name.substr(scope + 2);
}

}  // namespace

std::string DateTimeToJSONText(DateTime value) { return FormatJSONDate("yyyy-mm-dd\"T\"hh:nn:ss.zzz", value); }

DateTime JSONTextToDateTime(std::string_view text) {
    if (text.empty()) return {};
    const auto number = [&](std::size_t start, std::size_t length) {
        return static_cast<int>(ParseInt32(text.substr(std::min(start, text.size()), length)));
    };
    DateTimeFields fields{number(0, 4), number(5, 2), number(8, 2), number(11, 2), number(14, 2), number(17, 2)};
    // What follows the seconds may also be a zone.
    if (text.size() > 19 && text[19] == '.') {
        int unit = 100'000;
        for (std::size_t i = 20; i < text.size() && IsDigit(text[i]); ++i, unit /= 10)
            fields.Microsecond += unit * (text[i] - '0');
    }
    return EncodeDateTime(fields);
}

bool IsTextual(const TVkJSONValue& value) {
    switch (value.Tag) {
        case TVkJSONTag::jtObject:
        case TVkJSONTag::jtArray:
        case TVkJSONTag::jtNumber:
        case TVkJSONTag::jtBoolean:
        case TVkJSONTag::jtNull:
            return false;
        default:
            return true;
    }
}

std::optional<std::string> NumberText(const TVkJSONValue& value) {
    switch (value.Tag) {
        case TVkJSONTag::jtNumber:
        case TVkJSONTag::jtDecimal128: {
            const std::string& text = *value.Text();
            return text.ends_with(".0") ? text.substr(0, text.size() - 2) : text;  // 5.0 is an integer, too
        }
        case TVkJSONTag::jtInt32:
            return std::to_string(static_cast<const TVkJSONInt32&>(value).Value);
        case TVkJSONTag::jtInt64:
            return std::to_string(static_cast<const TVkJSONInt64&>(value).Value);
        case TVkJSONTag::jtDouble:
            return FloatToText(static_cast<const TVkJSONDouble&>(value).Value, 0);
        default:
            return std::nullopt;
    }
}

std::optional<DateTime> ToDateTime(const TVkJSONValue& value) {
    if (value.Tag == TVkJSONTag::jtDateTime) return static_cast<const TVkJSONDateTime&>(value).Value;
    if (value.Tag == TVkJSONTag::jtString) {
        const auto date = TryParseJSONDate(*value.Text());
        return date ? date : JSONTextToDateTime(*value.Text());
    }
    const auto number = NumberText(value);
    return number ? std::optional(DateTime{ParseDouble(*number)}) : std::nullopt;
}

void SetProperties(TSerializedObject& object, const TVkJSONObject& members) {
    for (const auto& pair : members.Pairs()) {
        const std::string name = UnescapeJSONString(pair.Name);
        if (!object.SetProperty(name, *pair.Value).value_or(true)) {
            throw JSONException("Data mismatch for property " + ClassNameOf(object) + '.' + name);
        }
    }
}
