#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "data/DataTypes.h"
#include "data/SharedObject.h"

class TObjectType;

// One member of a structured type.
struct TAttribute {
    std::string Name;
    TDataType DataType = dtUnknown;
    std::uint16_t SubDataType = 0;
    int Length = 0;
    int Scale = 0;
    bool Fixed = false;           // fixed-length characters
    std::uint32_t TypeOID = 0;    // the provider's number for the type
    Ref<TObjectType> ObjectType;  // of a member that is structured itself
};

// The shape of a structured value: a row with its columns.
class TObjectType : public TSharedObject {
public:
    std::string Name;
    TDataType DataType = dtUnknown;
    std::vector<TAttribute> Attributes;

    // Which members lead to ADDRESS.CITY: the index in this type, then the one in the type of ADDRESS. Ignores letter case.
    // Raises "Attribute %s not found".
    std::vector<std::size_t> FindPath(std::string_view path) const;
    const TAttribute& AttributeByName(std::string_view path) const;
};
