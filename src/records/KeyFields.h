#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "data/RecordStorage.h"
#include "records/sql/TablesInfo.h"

class TVkRecordSet;

// How the condition of a statement finds a value again. Types are SQL text.
struct TFieldComparison {
    bool IsPossible = true;
    std::string Equals = "=";  // the operator, with its schema where others could put theirs in its place
    std::string ValueType;     // of the value, where the server would not see it; else empty
    std::string ListType;      // of an array of such values; empty where there is none
    // What the column and the value become first, and the operator for that, where the type's own finds others or is missing.
    std::string ComparedAs, ComparedWith;

    std::string GetCondition(std::string_view column, std::string_view marker) const;
    // The same by the type's own operator, which can use an index.
    std::string GetKeyCondition(std::string_view column, std::string_view marker) const;
    // One of the values. A list is found much faster than many conditions.
    std::string GetKeyCondition(std::string_view column, const std::vector<std::string>& markers) const;
};

// What is so of all values of a column.
struct TColumnRules {
    bool IsKey = false;             // one of those that together tell the records of their table apart
    bool IsNotNull = false;         // for new values
    bool IsUnique = false;          // a copy of a record needs another value there
    bool IsComputed = false;        // by the server alone: it takes no value
    std::string DefaultExpression;  // what it gets when nothing is given
    bool HasOwnDefaults = false;    // which is another value for each record
};

// What a table makes of the statements that write to it.
struct TTableRules {
    // Triggers, or what stands behind a view, may store other values than such a statement brings.
    bool ChangesInserts = false, ChangesUpdates = false;
    bool HasRules = false;  // others run instead, and may return nothing
};

// Where a field of a query comes from.
struct TFieldOrigin : TColumnRules {
    int Table = -1;         // index among the tables of the query; -1 for an expression
    bool LacksKey = false;  // its table has a key, but not all of it is in the query
    TFieldComparison Comparison;
};

// A table of the query, with the names that it had when the origins were asked for.
struct TTableOrigin : TVkTableInfo, TTableRules {
    bool RepeatsKeys = false;     // tables that inherit from it have records with the same keys
    bool MayLackRecords = false;  // a row of the query may have no record of it...
    bool MayHideValues = false;   // ...or show null for a value
};

struct TFieldOrigins {
    std::string Query;  // which the records are the rows of
    std::vector<TTableOrigin> Tables;
    std::vector<TFieldOrigin> Fields;  // one for each field

    TFieldOrigin& operator[](const TFieldDesc& field) { return Fields[static_cast<std::size_t>(field.FieldNo - 1)]; }
    const TFieldOrigin& operator[](const TFieldDesc& field) const { return Fields[static_cast<std::size_t>(field.FieldNo - 1)]; }
};

using TFieldList = std::vector<const TFieldDesc*>;
bool Contains(const TFieldList& fields, const TFieldDesc& field);

// Those that the query has.
TFieldList GetColumns(const TFieldDescs& fields);

// The fields of a list such as "id; code". Raises "Field %s not found".
TFieldList ParseFieldNames(const TFieldDescs& fields, std::string_view names, const TSQLInfo& info);

struct TUpdatingTableOptions {
    std::string UpdatingTable;  // its name or alias; empty: the first table of the query
    std::string KeyFields;      // separated by ";"; empty: those of its primary key
    // The columns of a key that the server does not know, separated by ";".
    std::function<std::string(const std::string& table)> OnGetTableKeyFields;
};

// The table that changed records of a query are written to.
struct TUpdatingTable : TTableRules {
    std::string Name;    // as SQL text; empty when there is none, or no field of it
    std::string Schema;  // the same; empty when only the name is known
    bool IsOnly = false;
    TFieldList Fields;            // those that come from it, each column once
    TFieldList Columns;           // for each field of the query the one in Fields that has the same column, or nullptr
    TFieldList DataFields;        // those that can be written
    TFieldList KeyFields;         // those that tell its records apart; may be empty
    bool LacksKey = false;        // the table has a key, but not all of it is in the query
    bool MayLackRecords = false;  // see TTableOrigin

    TFieldList FoundBy;         // those whose values find a record again: its key, or all
    bool FindsOneOnly = false;  // the server sees to it that no two records have the same values there

    TFieldList QueryKeyFields;  // those that tell the rows of the whole query apart; may be empty

    bool Has(const TFieldDesc& field) const { return FindColumn(field); }
    const TFieldDesc* FindColumn(const TFieldDesc& field) const { return Columns[static_cast<std::size_t>(field.FieldNo - 1)]; }
};

// The table for the records of a set. `query` is the statement whose rows they are, when it was another one that has run. Raises
// "Wrong UpdatingTable value - table %s is unknown".
TUpdatingTable FindUpdatingTable(TVkRecordSet& records, std::string_view query, const TSQLInfo& info,
                                 const TUpdatingTableOptions& options);
