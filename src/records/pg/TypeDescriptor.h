#pragma once

#include <cstdint>
#include <string_view>

#include "data/ObjectType.h"

class TPgSQLConnection;

// A type of the user's own, as the catalog describes it. A row type has its columns as attributes.
class TPgType final : public TObjectType {
public:
    std::uint32_t BaseTypeOID = 0;  // of a domain
    std::uint32_t TableOID = 0;     // of a row type

    // nullptr when there is no such type. The name may have a schema; without one the search path finds it.
    static Ref<TPgType> DescribeByOID(TPgSQLConnection& connection, std::uint32_t oid);
    static Ref<TPgType> DescribeByName(TPgSQLConnection& connection, std::string_view name);

private:
    static Ref<TPgType> Describe(TPgSQLConnection& connection, const std::string& oid);
};
