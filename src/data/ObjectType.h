#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/DataTypes.h"
#include "data/SharedObject.h"
#include "runtime/FunctionRef.h"
#include "runtime/Variant.h"

class TObjectType;

// One member of a structured type.
struct TAttribute {
    std::string Name;
    TDataType DataType = dtUnknown;
    std::uint16_t SubDataType = 0;
    int Length = 0;
    int Scale = 0;
    bool Fixed = false;              // fixed-length characters
    std::uint32_t TypeOID = 0;       // the provider's number for the type...
    std::uint32_t WireType = 0;      // ...and for the one in whose form values travel
    std::int32_t TypeModifier = -1;  // the provider's form of the declared length and scale
    Ref<TObjectType> ObjectType;     // of a member that is structured itself
    int AttributeNo = 0;             // 1 for the first member of its type
};

// The shape of a structured value: a row with its columns.
class TObjectType : public TSharedObject {
public:
    std::string Name;
    std::uint32_t OID = 0;  // the provider's number for the type
    TDataType DataType = dtUnknown;
    std::vector<TAttribute> Attributes;

    // The member behind a path such as ADDRESS.CITY or ITEMS[2].NAME; nullptr when there is none. Ignores letter case. The type
    // of an array has one member, ELEMENT, which stands for all of its elements.
    const TAttribute* FindAttribute(std::string_view path) const;
    const TAttribute& AttributeByName(std::string_view path) const;  // raises "Attribute %s not found"

    // Which members lead there: the index in this type, then the one in the type of ADDRESS. Raises the same.
    std::vector<std::size_t> FindPath(std::string_view path) const;

    // The provider may have described one type several times.
    bool IsSameType(const TObjectType& other) const { return this == &other || (OID != 0 && OID == other.OID); }

private:
    std::optional<std::vector<std::size_t>> TryFindPath(std::string_view path) const;
};

// A structured value. It belongs to one type.
class TDBObject : public TVkSharedObject {
public:
    const TObjectType& GetObjectType() const { return *type_; }

    // The text of the value, where `spell` says what those of its members are.
    using SpellMember = FunctionRef<std::string(const Variant& value, std::uint32_t wireType)>;
    virtual std::string JoinTexts(SpellMember spell) const = 0;

protected:
    explicit TDBObject(Ref<TObjectType> type) : type_(std::move(type)) {}

    Ref<TObjectType> type_;
};
