#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "data/ObjectType.h"
#include "pg/format/TypeOptions.h"
#include "pg/values/TypeCodes.h"

// The choices of one command or record set.
struct PgFieldOptions {
    bool LongStrings = false;      // strings of more than 255 characters stay strings
    bool InRecordStrings = false;  // no heap strings
    bool OidAsInteger = false;
    bool EnableBCD = false;
    bool EnableFMTBCD = false;
    bool CursorAsString = false;
    bool UnboundedStrings = false;  // strings without a declared length are strings of 8191 characters
    bool AllFieldsAsText = false;
    bool TrimFixedChar = true;
    bool KeepsStyles = false;  // texts with dates inside are sent as they were read, though the DateStyle is another one by now

    bool operator==(const PgFieldOptions&) const = default;
};

// How a column, or the value of a parameter, is stored and described.
struct PgFieldType {
    TDataType DataType = dtUnknown;
    std::uint16_t SubDataType = 0;  // the type's own code
    int Length = 0;
    int Scale = 0;
    int Size = 0;
    bool Fixed = false;
    PgDatabaseType DatabaseType = dbNone;
    std::uint32_t WireType = 0;  // what FindDecoder wants to know
    bool Binary = false;         // ask for it in the binary format
};

// The type registry of one connection. It knows the built-in types by heart; of others it learns from the catalog once.
class TPgSQLTypes {
public:
    // Runs a query on the connection, which is ready for one, and returns its rows as texts (empty for NULL).
    using CatalogQuery = std::function<std::vector<std::vector<std::string>>(const std::string& sql, int columns)>;

    explicit TPgSQLTypes(const PgTypeOptions& options) : Options(options) {}  // may change, and must outlive this object

    const PgTypeOptions& Options;

    // Learns the kinds of all types in the list that are neither built in nor known yet, by one query or none. The members of
    // row types are read each time, because anybody may change them.
    // A type that is not known yet is taken for text, which is what its values are anyway.
    void LookUp(std::span<const std::uint32_t> oids, const CatalogQuery& query);
    bool NeedsLookUp(std::uint32_t oid) const;
    // The same for the type of a parameter: in whose form its values are written does not depend on the options.
    bool NeedsWireType(std::uint32_t oid) const;

    // Reads the members of a row type, with those of the rows inside it.
    void DescribeRowType(TObjectType& type, std::uint32_t oid, const CatalogQuery& query);
    // A row type that LookUp has read; nullptr for any other type.
    Ref<TObjectType> GetRowType(std::uint32_t oid) const;

    // The type's own code; 0 for a type that is only text to the driver.
    TDataType GetInternalType(std::uint32_t oid) const { return Identify(oid).DataType; }
    // The built-in type whose formats the values have: the base type of a domain, text for an enumeration.
    std::uint32_t GetWireType(std::uint32_t oid) const { return Identify(oid).Oid; }
    bool HasMoney(std::uint32_t oid) const;  // also as a member of a row

    PgFieldType GetFieldType(std::uint32_t oid, std::int32_t typeModifier, const PgFieldOptions& options) const;

private:
    struct UserType {
        PgBuiltInType Known;                    // what it would be if it were built in; the OID is that of the wire type
        bool PgTypeOptions::*Option = nullptr;  // without it, the type is only text
        bool IsDomain = false;
    };

    static UserType ReadUserType(const std::vector<std::string>& row);
    PgBuiltInType Identify(std::uint32_t oid) const;
    TDataType GetStorageType(TDataType type, const PgFieldOptions& options) const;
    void SetStringType(PgFieldType& field, const PgFieldOptions& options) const;
    void SetNumericType(PgFieldType& field, const PgFieldOptions& options) const;

    bool IsRow(std::uint32_t oid) const { return GetInternalType(oid) == dtObject; }

    std::unordered_map<std::uint32_t, UserType> userTypes_;
    std::unordered_map<std::uint32_t, Ref<TObjectType>> rowTypes_;
    std::atomic<int> depth_ = 0;  // of the row that is described, in the rows around it
};

// Length and scale declared by a type modifier, 0 when it declares none.
struct PgTypeModifier {
    int Length = 0;
    int Scale = 0;
};
PgTypeModifier DecodeTypeModifier(std::uint32_t oid, std::int32_t typeModifier);
