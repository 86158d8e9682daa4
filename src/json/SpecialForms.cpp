#include "json/SpecialForms.h"

#include <algorithm>

#include "crypto/Base64.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

using enum TVkJSONTag;

namespace {

using Value = std::unique_ptr<TVkJSONValue>;

struct Member {
    std::string_view Name;
    TVkJSONTag Kind;
};

bool HasJust(const TVkJSONObject& object, std::initializer_list<Member> members) {
    return std::ranges::equal(object.Pairs(), members, [](const TVkJSONPair& pair, const Member& member) {
        const TVkJSONTag kind = pair.Value->Tag == jtInt32 ? jtNumber : pair.Value->Tag;  // which is what it will be in text
        return kind == member.Kind && EqualsNoCase(pair.Name, member.Name);
    });
}

std::string TextOf(const TVkJSONObject& form, std::size_t place = 0) { return form.Pairs()[place].Value->AsString(); }

Value ReadObjectId(const TVkJSONObject& form) {
    const auto id = TryParseObjectId(TextOf(form));
    return id ? std::make_unique<TVkJSONObjectId>(*id) : nullptr;
}

Value ReadDate(const TVkJSONObject& form) {
    const std::string text = TextOf(form);
    const bool hasYear = text.size() > 4 && text[4] == '-';  // people also write "3:04" and "02-01-03"
    const auto date = hasYear ? TryParseJSONDate(text) : std::nullopt;
    return date ? std::make_unique<TVkJSONDateTime>(*date) : nullptr;
}

Value ReadInt64(const TVkJSONObject& form) {
    const std::string digits = TextOf(form);
    if (const auto number = TryParseDecimal<std::int64_t>(digits)) return std::make_unique<TVkJSONInt64>(*number);
    // An unsigned one may be beyond that kind.
    return TryParseDecimal<std::uint64_t>(digits) ? std::make_unique<TVkJSONNumber>(digits, jtInt64) : nullptr;
}

Value ReadDecimal(const TVkJSONObject& form) {
    std::string text = TextOf(form);
    return StringToDecimal128(text) ? std::make_unique<TVkJSONDecimal128>(std::move(text)) : nullptr;
}

Value ReadTimestamp(const TVkJSONObject& form) {
    const auto& parts = static_cast<const TVkJSONObject&>(*form.Pairs()[0].Value);
    if (!HasJust(parts, {{"t", jtNumber}, {"i", jtNumber}})) return nullptr;
    const auto time = TryParseDecimal<std::int32_t>(TextOf(parts)), increment = TryParseDecimal<std::int32_t>(TextOf(parts, 1));
    return time && increment ? std::make_unique<TVkJSONTimestamp>(*time, *increment) : nullptr;
}

Value ReadBinary(const TVkJSONObject& form) {
    const std::string text = TextOf(form);
    Bytes data = TBase64::Decode(text);
    const auto subtype = TryParseDecimal<std::uint8_t>(TextOf(form, 1));
    if (!subtype || TBase64::Encode(data) != text) return nullptr;  // the decoder passes over what is no Base64
    return std::make_unique<TVkJSONBinary>(std::move(data), *subtype);
}

Value ReadDBPointer(const TVkJSONObject& form) {
    const auto id = TryParseObjectId(TextOf(form, 1));
    return id ? std::make_unique<TVkJSONDBPointer>(TextOf(form), *id) : nullptr;
}

template <class Constant> Value ReadConstant(const TVkJSONObject& form, std::string_view text) {
    return TextOf(form) == text ? std::make_unique<Constant>() : nullptr;
}

Value Read(const TVkJSONObject& object) {
    if (object.Pairs().empty() || !object.Pairs()[0].Name.starts_with('$')) return nullptr;
    const auto has = [&](std::initializer_list<Member> members) { return HasJust(object, members); };
    if (has({{"$oid", jtString}})) return ReadObjectId(object);
    if (has({{"$date", jtString}})) return ReadDate(object);
    if (has({{"$numberLong", jtString}})) return ReadInt64(object);
    if (has({{"$numberDecimal", jtString}})) return ReadDecimal(object);
    if (has({{"$timestamp", jtObject}})) return ReadTimestamp(object);
    if (has({{"$binary", jtString}, {"$type", jtString}})) return ReadBinary(object);
    if (has({{"$regex", jtString}, {"$options", jtString}}))
        return std::make_unique<TVkJSONRegex>(TextOf(object), TextOf(object, 1));
    if (has({{"$ref", jtString}, {"$id", jtString}})) return ReadDBPointer(object);
    if (has({{"$code", jtString}})) return std::make_unique<TVkJSONJavaCode>(TextOf(object));
    if (has({{"$code", jtString}, {"$scope", jtObject}})) return std::make_unique<TVkJSONJavaScopeCode>(TextOf(object));
    if (has({{"$undefined", jtBoolean}})) return ReadConstant<TVkJSONUndefined>(object, "true");
    if (has({{"$minkey", jtNumber}})) return ReadConstant<TVkJSONMinKey>(object, "1");
    if (has({{"$maxkey", jtNumber}})) return ReadConstant<TVkJSONMaxKey>(object, "1");
    return nullptr;
}

}  // namespace

std::unique_ptr<TVkJSONValue> ReadSpecialForm(TVkJSONObject& object) {
    Value value = Read(object);
    if (value && value->Tag == jtJavaScopeCode) {
        static_cast<TVkJSONJavaScopeCode&>(*value).Scope.Take(static_cast<TVkJSONObject&>(*object.Pairs()[1].Value));
    }
    return value;
}

bool HasSpecialForm(const TVkJSONObject& object) { return Read(object) != nullptr; }
