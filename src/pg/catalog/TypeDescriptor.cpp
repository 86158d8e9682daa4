/*
 * Reads from the server's catalog what one type is and builds a TPgType from it, with attributes
 * when a relation stands behind the type. Both lookups end in Describe, which pastes an SQL
 * expression for the OID into its query. A type with a relation goes on to DescribeColumns, and
 * that calls DescribeByOID for attributes that are composite themselves, so nested row types
 * become a tree. LookUpTypes gets the OIDs before the connection's types are asked about them.
 */
#include "pg/catalog/TypeDescriptor.h"

#include "pg/session/Connection.h"
#include "sql/PgDialect.h"
#include "pg/protocol/TextQuery.h"
#include "runtime/Number.h"

namespace {

// Text that is no number gives 0, which is also what the catalog stores for "no base type" and "no
// relation".
std::uint32_t ToOid(const std::string& text) { return TryParseDecimal<std::uint32_t>(text).value_or(0); }

}  // namespace

Ref<TPgType> TPgType::DescribeByOID(TPgSQLConnection& connection, std::uint32_t oid) {
    return Describe(connection, std::to_string(oid));
}

// to_regtype gives NULL for a name it does not find, so the comparison matches no row and the
// result is nullptr, not an error.
Ref<TPgType> TPgType::DescribeByName(TPgSQLConnection& connection, std::string_view name) {
    return Describe(connection, "pg_catalog.to_regtype(" + PgSQLInfo.QuoteStr(name) + ")");
}

Ref<TPgType> TPgType::Describe(TPgSQLConnection& connection, const std::string& oid) {
    // Held until the return, also while DescribeColumns comes back here for a nested type, so one
    // thread must be able to take it repeatedly.
    const auto lock = connection.GetProtocol().Lock();
    const auto found = QueryText(connection.GetProtocol(),
                                 "SELECT t.oid, t.typbasetype, t.typrelid, n.nspname, t.typname FROM pg_catalog.pg_type t"
                                 " JOIN pg_catalog.pg_namespace n ON n.oid = t.typnamespace WHERE t.oid = " +
                                     oid);
    if (found.RowCount() == 0) return nullptr;
    auto type = New<TPgType>();
    // GetValue takes the column first, then the row.
    type->OID = ToOid(found.GetValue(0, 0));
    type->BaseTypeOID = ToOid(found.GetValue(1, 0));
    type->TableOID = ToOid(found.GetValue(2, 0));
    type->Name = PgSQLInfo.QuoteIfNeeded(found.GetValue(3, 0)) + "." + PgSQLInfo.QuoteIfNeeded(found.GetValue(4, 0));
    if (type->TableOID != 0) {
        type->DescribeColumns(connection);
    } else {
        LookUpTypes(connection, {&type->OID, 1});
        type->DataType = connection.GetTypes().GetInternalType(type->OID);
    }
    return type;
}

void TPgType::DescribeColumns(TPgSQLConnection& connection) {
    DataType = dtObject;
    const auto columns = QueryText(connection.GetProtocol(),
                                   "SELECT a.attname, a.atttypid, a.atttypmod, t.typtype FROM pg_catalog.pg_attribute a"
                                   " JOIN pg_catalog.pg_type t ON t.oid = a.atttypid WHERE a.attnum > 0 AND NOT a.attisdropped"
                                   " AND a.attrelid = " +
                                       std::to_string(TableOID) + " ORDER BY a.attnum");
    // Collected first, so that one LookUpTypes call serves all attributes.
    std::vector<std::uint32_t> oids;
    for (int row = 0; row < columns.RowCount(); ++row) oids.push_back(ToOid(columns.GetValue(1, row)));
    LookUpTypes(connection, oids);
    for (int row = 0; row < columns.RowCount(); ++row) {
        TAttribute& attribute = Attributes.emplace_back();
        attribute.Name = columns.GetValue(0, row);
        attribute.TypeOID = oids[static_cast<std::size_t>(row)];
        // -1 is the catalog's own mark for a type without a modifier.
        const auto modifier = TryParseDecimal<std::int32_t>(columns.GetValue(2, row)).value_or(-1);
        const PgFieldType field = connection.GetTypes().GetFieldType(attribute.TypeOID, modifier, {});
        attribute.DataType = field.DataType;
        attribute.SubDataType = field.SubDataType;
        attribute.Length = field.Length;
        attribute.Scale = field.Scale;
        attribute.Fixed = field.Fixed;
        // Only "c", a composite type, is followed. An array of composites has typtype "b" and gets
        // no ObjectType. The recursion ends because the server lets no composite type contain
        // itself directly.
        if (columns.GetValue(3, row) == "c") attribute.ObjectType = DescribeByOID(connection, attribute.TypeOID);
    }
}
