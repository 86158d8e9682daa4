#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "data/FieldDesc.h"
#include "sql/TablesInfo.h"

class TVkRecordSet;

// Where a field of a query comes from.
struct TFieldOrigin {
    int Table = -1;                 // index among the tables of the query; -1 for an expression
    bool IsKey = false;             // one of the fields that together tell the records of their table apart
    bool LacksKey = false;          // its table has a key, but not all of it is in the query
    std::string DefaultExpression;  // what the column gets when nothing is given
};
struct TFieldOrigins {
    TVkTablesInfo Tables;
    std::vector<TFieldOrigin> Fields;  // one for each field
};

using TFieldList = std::vector<const TFieldDesc*>;

// The fields of a list such as "id; code". Raises "Field %s not found".
TFieldList ParseFieldNames(const TFieldDescs& fields, std::string_view names, const TSQLInfo& info);

struct TUpdatingTableOptions {
    std::string UpdatingTable;  // its name or alias; empty: the first table of the query
    std::string KeyFields;      // separated by ";"; empty: those of its primary key
    std::function<std::string(const std::string& table)> OnGetTableKeyFields;  // may know keys that the server does not
};

// The table that changed records of a query are written to.
struct TUpdatingTable {
    std::string Name;       // as statements write it; empty when there is none, or no field of it
    TFieldList Fields;      // those that come from it, each column once
    TFieldList DataFields;  // those that can be written
    TFieldList KeyFields;   // those that tell its records apart; may be empty
    bool LacksKey = false;  // the table has a key, but not all of it is in the query

    TFieldList QueryKeyFields;  // those that tell the rows of the whole query apart; may be empty
};

// Asks the server about the fields of `records`, the rows of `query`. Raises "Wrong UpdatingTable value - table %s is unknown".
TUpdatingTable FindUpdatingTable(TVkRecordSet& records, std::string_view query, const TSQLInfo& info,
                                 const TUpdatingTableOptions& options);
