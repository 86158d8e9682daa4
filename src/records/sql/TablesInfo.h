#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "sql/SqlInfo.h"

// An item of the FROM clause of a query. The names are SQL text, with quotes only where they are needed.
struct TVkTableInfo {
    std::string TableName;        // empty for a subquery, a function and a query of the WITH clause
    std::string TableAlias;       // empty without one
    std::string Schema, Name;     // of the table, without quotes; Schema is empty when it is not written
    bool IsOnly = false;          // without the records of tables that inherit from it
    bool RenamesColumns = false;  // alias (a, b)

    // Whether the rest of the query can call the item so. With or without its schema, a table is the same.
    bool IsCalled(std::string_view name) const;
};
using TVkTablesInfo = std::vector<TVkTableInfo>;

// A name, qualified or not, with quotes only where they are needed.
std::string GetPlainName(std::string_view name, const TSQLInfo& info);

// Whether a name in a statement means that of the catalog: servers cut long ones off.
bool IsSameName(std::string_view written, std::string_view known);

// An item of a select list: a column, or an expression that may begin with one.
struct TVkColumnInfo {
    std::string Name;   // "*" for several columns; empty for an expression that begins otherwise
    std::string Table;  // what stands before the name, in the form of TVkTableInfo
    bool IsExpression = false;
};
using TVkColumnsInfo = std::vector<TVkColumnInfo>;

// Both functions read the outermost SELECT of a query.
TVkTablesInfo ParseTablesInfo(std::string_view sql, const TSQLInfo& info);
TVkColumnsInfo ParseColumnsInfo(std::string_view sql, const TSQLInfo& info);

// What the text of a query tells about the records that its rows are made of. The server says from which table a column comes,
// but not by which way: a table may be there several times, also inside subqueries.
class TQuerySources {
public:
    TQuerySources(std::string_view query, const TSQLInfo& info);

    TVkTablesInfo Tables;
    TVkColumnsInfo Columns;
    bool MergesColumns = false;    // by USING or NATURAL: without a prefix, a column may be that of either table
    bool HasSetOperators = false;  // UNION and the like: other queries bring rows, too
    bool HasOuterJoins = false;    // rows may have no record of a table
    bool HasGroupingSets = false;  // rows may show null for a value that is there

    // Whether all values of a row that come from the table are those of one record. False when the text does not tell.
    bool HasOneRecordOf(std::string_view table) const;  // by its name in the catalog

private:
    std::map<std::string, int, std::less<>> counts_;  // of the names that may stand for tables
    bool repeatsQueries_ = false;                     // a query of a WITH clause is read more than once
};
