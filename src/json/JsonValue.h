#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <ranges>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "json/JsonText.h"
#include "runtime/Bytes.h"
#include "runtime/DateTime.h"

// What a reader meets, and the kinds of values: those of JSON and those of BSON.
enum class TVkJSONTag : std::uint8_t {
    jtNone,
    jtObject,
    jtObjectEnd,
    jtPair,
    jtArray,
    jtArrayEnd,
    jtString,
    jtNumber,
    jtBoolean,
    jtNull,
    jtComma,
    jtColon,
    jtObjectId,
    jtInt32,
    jtInt64,
    jtDateTime,
    jtJavaCode,
    jtUndefined,
    jtJavaScopeCode,
    jtRegex,
    jtTimestamp,
    jtBinary,
    jtDouble,
    jtBytes,
    jtMinKey,
    jtMaxKey,
    jtDBPointer,
    jtDecimal128,
};
std::string_view GetTokenString(TVkJSONTag tag);  // "jtNone"

// One value of a document; objects and arrays own those inside them. A tree is used by one thread at a time.
class TVkJSONValue {
public:
    virtual ~TVkJSONValue() = default;
    TVkJSONValue(const TVkJSONValue&) = delete;
    TVkJSONValue& operator=(const TVkJSONValue&) = delete;

    const TVkJSONTag Tag;
    // Of its encoded form, as CalcSize has found it or a BSON document has told; 0: not known.
    mutable std::int32_t Size = 0;

    // The value around this one; nullptr for a root.
    const TVkJSONValue* Parent() const { return parent_; }
    // The way from the root: member names, indexes and parts, "a.b.0.c". A root may be given a path to count from.
    std::string Path() const;
    void SetPath(std::string path);
    // A pointer of the caller's that the tree only carries. Set for a value, it holds for everything inside it.
    void* ObjectContext() const;
    void SetObjectContext(void* context);

    // The text of strings, numbers and decimals; nullptr for other kinds.
    const std::string* Text() const;
    std::string AsString() const;  // that text, or the JSON text of the value

    // A deep copy that remembers the path.
    std::unique_ptr<TVkJSONValue> Clone(void* objectContext = nullptr) const;
    // Takes over the contents of a value of the same kind; a string also those of numbers and decimals. Containers keep their
    // shape: members are assigned by name and elements by index where both sides have them.
    void Assign(const TVkJSONValue& source);
    // Whether both have the same shape: equal kinds, and equal names in the same order. Scalars are not compared.
    bool IsEqual(const TVkJSONValue& other) const;

protected:
    explicit TVkJSONValue(TVkJSONTag tag) : Tag(tag) {}
    void Adopt(TVkJSONValue& child, std::size_t place) const;  // the place is that of the member, element or part

private:
    friend class JsonMember;
    struct Own {
        std::string Path;
        void* ObjectContext = nullptr;
    };
    Own& GetOwn();

    const TVkJSONValue* parent_ = nullptr;
    std::unique_ptr<Own> own_;  // few values have something of their own
    std::uint32_t place_ = 0;
};

template <TVkJSONTag Kind> class JsonConstant final : public TVkJSONValue {
public:
    JsonConstant() : TVkJSONValue(Kind) {}
};
using TVkJSONNull = JsonConstant<TVkJSONTag::jtNull>;
using TVkJSONUndefined = JsonConstant<TVkJSONTag::jtUndefined>;
using TVkJSONMinKey = JsonConstant<TVkJSONTag::jtMinKey>;
using TVkJSONMaxKey = JsonConstant<TVkJSONTag::jtMaxKey>;

template <TVkJSONTag Kind, class T> class JsonScalar final : public TVkJSONValue {
public:
    explicit JsonScalar(T value = {}) : TVkJSONValue(Kind), Value(std::move(value)) {}
    T Value;
};
using TVkJSONString = JsonScalar<TVkJSONTag::jtString, std::string>;
using TVkJSONDecimal128 = JsonScalar<TVkJSONTag::jtDecimal128, std::string>;  // its text
using TVkJSONBoolean = JsonScalar<TVkJSONTag::jtBoolean, bool>;
using TVkJSONObjectId = JsonScalar<TVkJSONTag::jtObjectId, JsonObjectId>;
using TVkJSONInt32 = JsonScalar<TVkJSONTag::jtInt32, std::int32_t>;
using TVkJSONInt64 = JsonScalar<TVkJSONTag::jtInt64, std::int64_t>;
using TVkJSONDouble = JsonScalar<TVkJSONTag::jtDouble, double>;
using TVkJSONDateTime = JsonScalar<TVkJSONTag::jtDateTime, DateTime>;
using TVkJSONBytes = JsonScalar<TVkJSONTag::jtBytes, Bytes>;  // only inside a binary value

// A number of JSON text, as it was written.
class TVkJSONNumber final : public TVkJSONValue {
public:
    explicit TVkJSONNumber(std::string value = "0", TVkJSONTag numberType = TVkJSONTag::jtInt32)
        : TVkJSONValue(TVkJSONTag::jtNumber), NumberType(numberType), Value(std::move(value)) {}
    TVkJSONTag NumberType;  // jtInt32, jtInt64 or jtDouble
    std::string Value;
};

// Where a container was read from: offsets in its text or stream.
struct JsonSource {
    std::int64_t Start = 0, End = 0;
};

// The value of a member: there always is one. Another one that is assigned takes its place in the document.
class JsonMember {
public:
    JsonMember(std::unique_ptr<TVkJSONValue> value);
    JsonMember& operator=(std::unique_ptr<TVkJSONValue> value);

    TVkJSONValue& operator*() const { return *value_; }
    TVkJSONValue* operator->() const { return value_.get(); }
    TVkJSONValue* get() const { return value_.get(); }

private:
    std::unique_ptr<TVkJSONValue> value_;
};

struct TVkJSONPair {
    std::string Name;  // as it stands in JSON text, with its escapes
    JsonMember Value;
    JsonSource Source;
};

class TVkJSONObject final : public TVkJSONValue {
public:
    TVkJSONObject() : TVkJSONValue(TVkJSONTag::jtObject) {}

    // Each stays where it is until it is removed.
    auto Pairs() const {
        return std::views::transform(pairs_, [](const auto& pair) -> const TVkJSONPair& { return *pair; });
    }
    TVkJSONPair& AddPair(std::string name, std::unique_ptr<TVkJSONValue> value);  // names may repeat
    const TVkJSONPair* FindPair(std::string_view name) const;                     // the first, ignoring ASCII case; or nullptr
    TVkJSONPair* FindPair(std::string_view name) { return const_cast<TVkJSONPair*>(std::as_const(*this).FindPair(name)); }
    void RemovePair(const TVkJSONPair& pair);  // nothing when it is not one of them
    void Take(TVkJSONObject& other);           // all it has, and where it was read from

    // The first value in the document whose path or member name is this one, ignoring ASCII case; or nullptr.
    const TVkJSONValue* FindValueByPath(std::string_view text) const;
    TVkJSONValue* FindValueByPath(std::string_view text) {
        return const_cast<TVkJSONValue*>(std::as_const(*this).FindValueByPath(text));
    }

    JsonSource Source;

private:
    std::vector<std::unique_ptr<TVkJSONPair>> pairs_;
};

class TVkJSONArray final : public TVkJSONValue {
public:
    TVkJSONArray() : TVkJSONValue(TVkJSONTag::jtArray) {}

    const std::vector<std::unique_ptr<TVkJSONValue>>& Elements() const { return elements_; }
    std::size_t AddElement(std::unique_ptr<TVkJSONValue> value);  // its index
    void RemoveElement(const TVkJSONValue& value);                // nothing when it is not one of them

    JsonSource Source;

private:
    std::vector<std::unique_ptr<TVkJSONValue>> elements_;
};

// The kinds below consist of a fixed set of values, with a fixed word each in their paths.
template <class Owner, class Part> struct JsonPart {
    std::string_view Key;
    Part Owner::*Member;
};

template <class Self, TVkJSONTag Kind> class JsonCompound : public TVkJSONValue {
protected:
    JsonCompound() : TVkJSONValue(Kind) {}
    void AdoptParts() {
        std::apply(
            [this](const auto&... parts) {
                std::size_t place = 0;
                (Adopt(static_cast<Self*>(this)->*parts.Member, place++), ...);
            },
            Self::Parts);
    }
};

class TVkJSONJavaCode final : public JsonCompound<TVkJSONJavaCode, TVkJSONTag::jtJavaCode> {
public:
    explicit TVkJSONJavaCode(std::string code = {}) : Code(std::move(code)) { AdoptParts(); }
    TVkJSONString Code;
    static constexpr std::tuple Parts{JsonPart{"code", &TVkJSONJavaCode::Code}};
};

class TVkJSONJavaScopeCode final : public JsonCompound<TVkJSONJavaScopeCode, TVkJSONTag::jtJavaScopeCode> {
public:
    explicit TVkJSONJavaScopeCode(std::string code = {}) : Code(std::move(code)) { AdoptParts(); }
    TVkJSONString Code;
    TVkJSONObject Scope;
    static constexpr std::tuple Parts{JsonPart{"code", &TVkJSONJavaScopeCode::Code},
                                      JsonPart{"scope", &TVkJSONJavaScopeCode::Scope}};
};

class TVkJSONRegex final : public JsonCompound<TVkJSONRegex, TVkJSONTag::jtRegex> {
public:
    explicit TVkJSONRegex(std::string pattern = {}, std::string options = {})
        : Pattern(std::move(pattern)), Options(std::move(options)) {
        AdoptParts();
    }
    TVkJSONString Pattern, Options;
    static constexpr std::tuple Parts{JsonPart{"regex", &TVkJSONRegex::Pattern}, JsonPart{"options", &TVkJSONRegex::Options}};
};

class TVkJSONTimestamp final : public JsonCompound<TVkJSONTimestamp, TVkJSONTag::jtTimestamp> {
public:
    explicit TVkJSONTimestamp(std::int32_t time = 0, std::int32_t increment = 0) : Time(time), Increment(increment) {
        AdoptParts();
    }
    TVkJSONInt32 Time, Increment;
    static constexpr std::tuple Parts{JsonPart{"t", &TVkJSONTimestamp::Time}, JsonPart{"i", &TVkJSONTimestamp::Increment}};
};

class TVkJSONBinary final : public JsonCompound<TVkJSONBinary, TVkJSONTag::jtBinary> {
public:
    explicit TVkJSONBinary(Bytes data = {}, std::int32_t subtype = 0) : Data(std::move(data)), Subtype(subtype) { AdoptParts(); }
    TVkJSONBytes Data;
    TVkJSONInt32 Subtype;
    static constexpr std::tuple Parts{JsonPart{"binary", &TVkJSONBinary::Data}, JsonPart{"type", &TVkJSONBinary::Subtype}};
};

class TVkJSONDBPointer final : public JsonCompound<TVkJSONDBPointer, TVkJSONTag::jtDBPointer> {
public:
    explicit TVkJSONDBPointer(std::string ref = {}, JsonObjectId id = {}) : Ref(std::move(ref)), Id(id) { AdoptParts(); }
    TVkJSONString Ref;
    TVkJSONObjectId Id;
    static constexpr std::tuple Parts{JsonPart{"ref", &TVkJSONDBPointer::Ref}, JsonPart{"id", &TVkJSONDBPointer::Id}};
};

// Calls the function with the value as what it is.
template <class Value, class Function> decltype(auto) VisitValue(Value& value, Function&& function) {
    const auto as = [&]<class T>(std::type_identity<T>) -> decltype(auto) {
        return function(static_cast<std::conditional_t<std::is_const_v<Value>, const T, T>&>(value));
    };
    switch (value.Tag) {
        case TVkJSONTag::jtObject:
            return as(std::type_identity<TVkJSONObject>());
        case TVkJSONTag::jtArray:
            return as(std::type_identity<TVkJSONArray>());
        case TVkJSONTag::jtString:
            return as(std::type_identity<TVkJSONString>());
        case TVkJSONTag::jtNumber:
            return as(std::type_identity<TVkJSONNumber>());
        case TVkJSONTag::jtBoolean:
            return as(std::type_identity<TVkJSONBoolean>());
        case TVkJSONTag::jtNull:
            return as(std::type_identity<TVkJSONNull>());
        case TVkJSONTag::jtObjectId:
            return as(std::type_identity<TVkJSONObjectId>());
        case TVkJSONTag::jtInt32:
            return as(std::type_identity<TVkJSONInt32>());
        case TVkJSONTag::jtInt64:
            return as(std::type_identity<TVkJSONInt64>());
        case TVkJSONTag::jtDateTime:
            return as(std::type_identity<TVkJSONDateTime>());
        case TVkJSONTag::jtJavaCode:
            return as(std::type_identity<TVkJSONJavaCode>());
        case TVkJSONTag::jtUndefined:
            return as(std::type_identity<TVkJSONUndefined>());
        case TVkJSONTag::jtJavaScopeCode:
            return as(std::type_identity<TVkJSONJavaScopeCode>());
        case TVkJSONTag::jtRegex:
            return as(std::type_identity<TVkJSONRegex>());
        case TVkJSONTag::jtTimestamp:
            return as(std::type_identity<TVkJSONTimestamp>());
        case TVkJSONTag::jtBinary:
            return as(std::type_identity<TVkJSONBinary>());
        case TVkJSONTag::jtDouble:
            return as(std::type_identity<TVkJSONDouble>());
        case TVkJSONTag::jtBytes:
            return as(std::type_identity<TVkJSONBytes>());
        case TVkJSONTag::jtMinKey:
            return as(std::type_identity<TVkJSONMinKey>());
        case TVkJSONTag::jtMaxKey:
            return as(std::type_identity<TVkJSONMaxKey>());
        case TVkJSONTag::jtDBPointer:
            return as(std::type_identity<TVkJSONDBPointer>());
        case TVkJSONTag::jtDecimal128:
            return as(std::type_identity<TVkJSONDecimal128>());
        default:  // the others are marks in a text, never values
            throw JSONException("Invalid value");
    }
}
