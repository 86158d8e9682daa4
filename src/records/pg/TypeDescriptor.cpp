/*
 * Looks a type up in the server's catalog and makes a TPgType of it. Both public methods only
 * build an SQL expression for the OID, a plain number or a subquery, and hand it to Describe
 * inside TellErrors. Describe reads the catalog row and has the type registry of the connection
 * add the attributes or the data type.
 */
#include "records/pg/TypeDescriptor.h"

#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "sql/PgDialect.h"

Ref<TPgType> TPgType::DescribeByOID(TPgSQLConnection& connection, std::uint32_t oid) {
    return connection.TellErrors([&] { return Describe(connection, std::to_string(oid)); });
}

// The server refuses a text that is no name. Other spellings of its own types, such as "double precision", are theirs alone.
Ref<TPgType> TPgType::DescribeByName(TPgSQLConnection& connection, std::string_view name) {
    const auto parts = PgSQLInfo.SplitObjectName(name);
    const auto typeName = PgSQLInfo.NormalizeName(parts.Name, false, true);
    if (typeName.empty()) return nullptr;
    auto text = PgSQLInfo.Quote(typeName);
    if (!parts.Schema.empty()) text = PgSQLInfo.Quote(PgSQLInfo.NormalizeName(parts.Schema, false, true)) + "." + text;
    // to_regtype gives null for an unknown name instead of an error, so coalesce goes on to the
    // second search. "double precision" is found there, since in quotes it is no type name. If
    // both find nothing, the OID is null, no catalog row equals it, and Describe returns nullptr.
    const auto found = "SELECT coalesce(pg_catalog.to_regtype(" + PgSQLInfo.QuoteStr(text) +
                       "), (SELECT b.oid FROM pg_catalog.pg_type b WHERE b.oid < 10000"
                       " AND pg_catalog.format_type(b.oid, NULL) = " +
                       PgSQLInfo.QuoteStr(name) + " LIMIT 1))";
    return connection.TellErrors([&] { return Describe(connection, found); });
}

Ref<TPgType> TPgType::Describe(TPgSQLConnection& connection, const std::string& oid) {
    const auto lock = connection.GetProtocol().Lock();
    const auto found = AskForRows(connection.GetProtocol(),
                                  "SELECT t.oid, t.typbasetype, t.typrelid, n.nspname, t.typname FROM pg_catalog.pg_type t"
                                  " JOIN pg_catalog.pg_namespace n ON n.oid = t.typnamespace WHERE t.oid = (" +
                                      oid + ")::pg_catalog.oid",
                                  5);
    if (found.RowCount() == 0) return nullptr;
    auto type = New<TPgType>();
    type->OID = ToOid(found.GetValue(0, 0));
    type->BaseTypeOID = ToOid(found.GetValue(1, 0));
    type->TableOID = ToOid(found.GetValue(2, 0));
    type->Name = PgSQLInfo.QuoteIfNeeded(found.GetValue(3, 0)) + "." + PgSQLInfo.QuoteIfNeeded(found.GetValue(4, 0));
    // typrelid is 0 for all but composite types, and only these have columns to describe.
    if (type->TableOID != 0) {
        connection.GetTypes().DescribeRowType(*type, type->OID, CatalogQueryOf(connection));
    } else {
        // The registry looks the type up first, so that it can then be asked for its data type.
        connection.GetTypes().LookUp({&type->OID, 1}, CatalogQueryOf(connection));
        type->DataType = connection.GetTypes().GetInternalType(type->OID);
    }
    return type;
}
