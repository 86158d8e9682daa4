#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "sql/SqlInfo.h"

// An item of the FROM clause of a query. The names are SQL text in normal form.
struct TVkTableInfo {
    std::string TableName;   // empty for a subquery, a function and a query of the WITH clause
    std::string TableAlias;  // empty without one

    // Whether the rest of the query can call the item so: schema.name goes by its bare name, too.
    bool IsCalled(std::string_view name) const {
        if (!TableAlias.empty()) return name == TableAlias;
        return name == TableName || TableName.ends_with("." + std::string(name));
    }
};
using TVkTablesInfo = std::vector<TVkTableInfo>;

// An item of a select list: a column, or an expression that may begin with one.
struct TVkColumnInfo {
    std::string Name;   // "*" for several columns; empty for an expression that begins otherwise
    std::string Table;  // what stands before the name, in normal form
};
using TVkColumnsInfo = std::vector<TVkColumnInfo>;

// Both functions read the outermost SELECT of a query.
TVkTablesInfo ParseTablesInfo(std::string_view sql, const TSQLInfo& info);
TVkColumnsInfo ParseColumnsInfo(std::string_view sql, const TSQLInfo& info);

// All names, as the catalog holds them, in the subqueries that its rows are made from: those of its WITH and FROM clauses.
std::set<std::string> ParseSubqueryNames(std::string_view sql, const TSQLInfo& info);
