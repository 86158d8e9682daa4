#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "runtime/Error.h"

// The failures of reading columns as other types than their own.
class EDataTypeMappingError : public Exception {
public:
    using Exception::Exception;
};
class EInvalidDBTypeMapping : public EDataTypeMappingError {  // a rule that no column can fulfil
public:
    using EDataTypeMappingError::EDataTypeMappingError;
};
class EDataMappingError : public EDataTypeMappingError {  // a value that does not convert
public:
    using EDataTypeMappingError::EDataTypeMappingError;
};

// A column type of a database, as mapping rules and descriptions name it.
struct TDBTypeInfo {
    std::uint16_t DBType;
    std::string_view Name;
    bool LengthAllowed = false;  // a rule may ask for a range of lengths
    bool ScaleAllowed = false;
};

// Bounds on the declared length and scale of a column; -1 is none.
struct DBTypeRange {
    int LengthMin = -1;
    int LengthMax = -1;
    int ScaleMin = -1;
    int ScaleMax = -1;

    // An unknown length or scale (-1) lies within any bounds.
    bool Contains(int length, int scale) const;
    bool operator==(const DBTypeRange&) const = default;
};

// The column types of one database. Providers keep theirs as a constant.
class TDBTypeInfos {
public:
    constexpr explicit TDBTypeInfos(std::span<const TDBTypeInfo> types) : types_(types) {}

    const TDBTypeInfo* FindTypeInfo(int dbType) const;  // nullptr for an unknown one

    // What is wrong with a rule, if anything. Type 0 is any type, which only a rule for a named field may have.
    std::optional<EInvalidDBTypeMapping> CheckDBTypeInfo(int dbType, const DBTypeRange& range, bool noFieldName) const;

    auto begin() const { return types_.begin(); }
    auto end() const { return types_.end(); }

private:
    std::span<const TDBTypeInfo> types_;
};
