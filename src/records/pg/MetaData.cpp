/*
 * Answers questions about a PostgreSQL catalog by turning a kind and its named restrictions into
 * one SELECT over the pg_catalog tables. Constant tables hold the columns, joins, orders and
 * conditions of the kinds; GetSQL puts them together with a WHERE clause collected in
 * ConditionText, and InternalGetMetaData runs the text on the connection in a new record set.
 * Parameters of procedures go another way: the routine is looked up through the protocol, and its
 * parameters become rows of a memory table. Names and words from the restrictions enter the SQL as
 * quoted literals, not as bound parameters.
 */
#include "records/pg/MetaData.h"

#include <algorithm>
#include <array>
#include <span>

#include "pg/catalog/Routine.h"
#include "pg/protocol/Question.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "sql/PgDialect.h"

namespace {

// The queries

struct Condition {
    std::string_view Restriction;
    std::string_view Column;
};

// One kind of metadata as the parts of a SELECT, which GetSQL joins in the order First, Select,
// From, conditions, OrderBy. The entries are filled by position, so a field inserted in the middle
// shifts the values of the existing ones. Fields left off at the end are empty and add nothing to
// the SQL.
struct CatalogQuery {
    std::string_view Kind;  // in lower case
    std::string_view Select;
    // Either a whole FROM list or, with ofTable in front, joins that begin with a space because
    // they are appended directly to fromTable. Empty when the table alone is enough.
    std::string_view From;
    std::string_view OrderBy;
    std::array<Condition, 3> Conditions;    // names and numbers
    std::string_view SchemaRestriction;     // of n.nspname, where SCOPE counts; empty: it is an ordinary condition
    std::array<std::string_view, 2> First;  // columns in front of the others. Those of a table mean that From is joined to it
    std::string_view Where;                 // always holds
};

// Ends with a comma and a space, since more columns must follow. GetSQL also compares First with
// this text to learn that a query starts from a table.
constexpr std::string_view ofTable =
    "pg_catalog.current_database() AS TABLE_CATALOG,"
    " n.nspname AS TABLE_SCHEMA, c.relname AS TABLE_NAME, c.oid AS TABLE_OID, ";
// The aliases c and n are a contract: the columns above, the joins, the conditions and the orders
// below all refer to them.
constexpr std::string_view fromTable = "pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace";
// Added to each query that has ofTable in front, so its entry need not list them again.
constexpr Condition tableConditions[] = {{"TABLE_NAME", "c.relname"}, {"TABLE_OID", "c.oid"}};

// Needs a join that names the index's own pg_class row x, because c is already the table.
constexpr std::string_view ofIndex =
    "pg_catalog.current_database() AS INDEX_CATALOG,"
    " n.nspname AS INDEX_SCHEMA, x.relname AS INDEX_NAME, x.oid AS INDEX_OID, ";

// indkey and indoption count from 0, so the series for index columns starts there and
// COLUMN_POSITION adds 1; conkey is an ordinary array and counts from 1. Bit 1 of indoption means
// descending. An index column that is an expression has 0 in indkey, matches no attribute and so
// gives no row. The sequences query uses fromTable as its whole From and leaves First empty,
// because its columns carry other names.
constexpr CatalogQuery queries[] = {
    {"tables",
     "CASE WHEN c.relkind = ANY ('{r,p}') THEN 'TABLE' WHEN c.relkind = 'v' THEN 'VIEW' END::varchar(5) AS TABLE_TYPE",
     "",
     "n.nspname, c.relname",
     {},
     "TABLE_SCHEMA",
     {ofTable}},
    {"columns",
     "a.attname AS COLUMN_NAME, a.attnum AS POSITION, a.atttypid AS DATA_TYPE, a.attlen AS DATA_LENGTH,"
     " 0 AS DATA_PRECISION, 0 AS DATA_SCALE, a.atttypmod AS TYPE_MODIFIER,"
     " CASE WHEN a.attnotnull THEN 0 ELSE 1 END AS NULLABLE,"
     " pg_catalog.pg_get_expr(d.adbin, d.adrelid) AS DEFAULT_VALUE",
     " JOIN pg_catalog.pg_attribute a ON a.attrelid = c.oid"
     " LEFT JOIN pg_catalog.pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum",
     "n.nspname, c.relname, a.attnum",
     {{{"COLUMN_NAME", "a.attname"}}},
     "TABLE_SCHEMA",
     {ofTable},
     // Indexes and sequences have attributes, too.
     "c.relkind <> ALL ('{i,I,S,t}') AND a.attnum > 0 AND NOT a.attisdropped"},
    {"procedures",
     "pg_catalog.current_database() AS PROCEDURE_CATALOG, n.nspname AS PROCEDURE_SCHEMA, p.proname AS PROCEDURE_NAME,"
     " CASE WHEN p.kind = 'p' THEN 'PROCEDURE' ELSE 'FUNCTION' END::varchar(50) AS PROCEDURE_TYPE",
     "(SELECT oid, proname, pronamespace, prokind AS kind FROM pg_catalog.pg_proc) p"
     " JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace",
     "n.nspname, p.proname, p.oid",
     {{{"PROCEDURE_NAME", "p.proname"}}},
     "PROCEDURE_SCHEMA"},
    {"indexes",
     "CASE WHEN i.indisunique THEN 1 ELSE 0 END AS UNIQUE",
     " JOIN pg_catalog.pg_index i ON i.indrelid = c.oid JOIN pg_catalog.pg_class x ON x.oid = i.indexrelid",
     "n.nspname, c.relname, x.relname",
     {{{"TABLE_SCHEMA", "n.nspname"}, {"INDEX_NAME", "x.relname"}, {"INDEX_OID", "x.oid"}}},
     "",
     {ofTable, ofIndex}},
    {"indexcolumns",
     "a.attname AS COLUMN_NAME, i.position + 1 AS COLUMN_POSITION, i.indoption[i.position] & 1 AS DESCENDING",
     " JOIN (SELECT *, pg_catalog.generate_series(0, indnatts - 1) AS position FROM pg_catalog.pg_index) i"
     " ON i.indrelid = c.oid JOIN pg_catalog.pg_class x ON x.oid = i.indexrelid"
     " JOIN pg_catalog.pg_attribute a ON a.attrelid = c.oid AND a.attnum = i.indkey[i.position]",
     "i.indisprimary DESC, n.nspname, c.relname, x.relname, i.position",
     {{{"INDEX_NAME", "x.relname"}, {"INDEX_OID", "x.oid"}}},
     "TABLE_SCHEMA",
     {ofTable, ofIndex}},
    {"constraints",
     "s.conname AS CONSTRAINT_NAME, CASE WHEN s.contype = 'n' THEN 'NOT NULL' WHEN s.contype = 'c' THEN 'CHECK'"
     " WHEN s.contype = 'f' THEN 'FOREIGN KEY' WHEN s.contype = 'p' THEN 'PRIMARY KEY' WHEN s.contype = 'u' THEN 'UNIQUE'"
     " END::varchar(11) AS CONSTRAINT_TYPE",
     " JOIN pg_catalog.pg_constraint s ON s.conrelid = c.oid",
     "n.nspname, c.relname, s.conname",
     {{{"CONSTRAINT_NAME", "s.conname"}}},
     "TABLE_SCHEMA",
     {ofTable}},
    {"constraintcolumns",
     "s.conname AS CONSTRAINT_NAME, a.attname AS COLUMN_NAME",
     " JOIN (SELECT *, pg_catalog.generate_series(1, pg_catalog.array_upper(conkey, 1)) AS position"
     " FROM pg_catalog.pg_constraint) s ON s.conrelid = c.oid"
     " JOIN pg_catalog.pg_attribute a ON a.attrelid = c.oid AND a.attnum = s.conkey[s.position]",
     "n.nspname, c.relname, s.conname, s.position",
     {{{"TABLE_SCHEMA", "n.nspname"}, {"CONSTRAINT_NAME", "s.conname"}, {"COLUMN_NAME", "a.attname"}}},
     "TABLE_SCHEMA",
     {ofTable}},
    {"datatypes",
     "pg_catalog.current_database() AS DATATYPE_CATALOG, n.nspname AS DATATYPE_SCHEMA, t.typname AS DATATYPE_NAME,"
     " t.oid AS DATATYPE_OID, t.typlen AS DATATYPE_LENGTH, CASE WHEN t.typtype = 'b' THEN 'base'"
     " WHEN t.typtype = 'c' THEN 'composite' WHEN t.typtype = 'd' THEN 'domain' WHEN t.typtype = 'e' THEN 'enum'"
     " WHEN t.typtype = 'p' THEN 'pseudo' END::varchar(9) AS DATATYPE_TYPE,"
     " t.typrelid AS TABLE_OID, t.typbasetype AS DATATYPE_BASETYPE",
     "pg_catalog.pg_type t JOIN pg_catalog.pg_namespace n ON n.oid = t.typnamespace",
     "n.nspname, t.typname",
     {{{"DATATYPE_SCHEMA", "n.nspname"}, {"DATATYPE_NAME", "t.typname"}, {"DATATYPE_OID", "t.oid"}}}},
    {"sequences",
     "pg_catalog.current_database() AS TABLE_CATALOG,"
     " n.nspname AS SEQUENCE_SCHEMA, c.relname AS SEQUENCE_NAME, c.oid AS SEQUENCE_OID",
     fromTable,
     "n.nspname, c.relname",
     {{{"SEQUENCE_NAME", "c.relname"}, {"SEQUENCE_OID", "c.oid"}}},
     "SEQUENCE_SCHEMA",
     {},
     "c.relkind = 'S'"},
    {"schemas", "pg_catalog.current_database() AS SCHEMA_CATALOG, n.nspname AS SCHEMA_NAME, n.oid AS SCHEMA_OID",
     "pg_catalog.pg_namespace n", "n.nspname"},
    {"databases", "datname AS DATABASE_NAME, pg_catalog.pg_encoding_to_char(encoding) AS DATABASE_CHARSET",
     "pg_catalog.pg_database", "datname"},
    {"users", "usename AS USER_NAME", "pg_catalog.pg_user", "usename"},
};

// Restrictions whose values are words of their own

struct Word {
    std::string_view Text;
    std::string_view Condition;
};
// A restriction that AddWord turns into a ready condition instead of comparing a column with a
// name. Words are tried first, without regard to case, and Other only when none of them fits.
struct WordRestriction {
    std::string_view Kind;
    std::string_view Name;
    std::array<Word, 3> Words;  // the word without a text holds when there is no restriction
    std::string_view Other;     // the condition for any other value, which stands for "?"; may be empty
};

// The cast to "char" keeps the first byte: CONSTRAINT_TYPE=PRIMARY KEY becomes 'primary key' and
// then 'p', which is what contype holds. Entries with fewer than three words end in empty ones,
// which match a missing restriction and add no condition. Where Other is empty, an unknown value
// filters nothing.
constexpr WordRestriction wordRestrictions[] = {
    {"tables",
     "TABLE_TYPE",
     {{{"table", "c.relkind = ANY ('{r,p}')"}, {"view", "c.relkind = 'v'"}, {"", "c.relkind = ANY ('{r,v,p}')"}}},
     "c.relkind = ?"},
    {"procedures", "PROCEDURE_TYPE", {{{"procedure", "p.kind = 'p'"}, {"function", "p.kind = 'f'"}}}, ""},
    {"indexcolumns", "UNIQUE", {{{"1", "i.indisunique"}, {"0", "NOT i.indisunique"}}}, ""},
    // The first letter tells the type.
    {"constraints", "CONSTRAINT_TYPE", {}, "s.contype = pg_catalog.lower(?)::pg_catalog.\"char\""},
    {"datatypes", "DATATYPE_TYPE", {}, "t.typtype = pg_catalog.lower(?)::pg_catalog.\"char\""},
    {"datatypes", "DATATYPE_CATEGORY", {}, "t.typcategory = ?"},
    {"datatypes", "TYPINPUT", {}, "t.typinput = ?::pg_catalog.regproc"},
    {"datatypes", "TYPOUTPUT", {}, "t.typoutput = ?::pg_catalog.regproc"},
};

// A missing restriction and a blank one both give an empty text, which the callers take as "not
// restricted".
std::string_view GetValue(const NameValues& restrictions, std::string_view name) {
    const auto* value = FindValue(restrictions, name);
    return value ? Trim(*value) : std::string_view();
}

// The name as the catalog holds it.
std::string GetCatalogName(std::string_view name) { return PgSQLInfo.NormalizeName(name, false, true); }

// Collects conditions into a clause that can be appended to a FROM list as it stands. Without
// conditions it stays empty, so no bare WHERE is left behind.
class ConditionText {
public:
    // The first condition brings the WHERE, later ones an AND. A condition with an OR inside must
    // therefore come in parentheses.
    void Add(std::string_view condition) {
        if (!condition.empty()) text_.append(text_.empty() ? " WHERE " : " AND ").append(condition);
    }

    // Numbers take this way as well: TABLE_OID=16384 gives c.oid = '16384', and the server reads
    // the untyped literal as an oid.
    void AddName(std::string_view column, std::string_view value) {
        if (!value.empty()) Add(std::string(column) + " = " + PgSQLInfo.QuoteStr(GetCatalogName(value)));
    }

    // LOCAL wins over a given schema; current_schemas(false) leaves out the schemas that are
    // searched implicitly, such as pg_catalog. Otherwise a comma separates several schemas, unless
    // the value is a quoted name, where it belongs to the name.
    void AddSchema(std::string_view value, bool isLocal) {
        if (isLocal) return Add("n.nspname = ANY (pg_catalog.current_schemas(false))");
        if (value.find(',') == value.npos || PgSQLInfo.IsQuoted(value)) return AddName("n.nspname", value);
        std::string list;
        for (const auto& name : PgSQLInfo.SplitNameList(value)) {
            AddToList(list, "n.nspname = " + PgSQLInfo.QuoteStr(name), " OR ");
        }
        // For two schemas a and b this is (n.nspname = 'a' OR n.nspname = 'b'). Without the
        // parentheses the AND of the next condition would bind to the last schema only.
        Add("(" + list + ")");
    }

    // For TABLE_TYPE, "View" finds its word and gives c.relkind = 'v', no value finds the empty
    // word and gives tables and views together, and "m" finds none and goes on to Other as
    // c.relkind = 'm'.
    void AddWord(const WordRestriction& restriction, std::string_view value) {
        for (const auto& word : restriction.Words) {
            if (EqualsNoCase(word.Text, value)) return Add(word.Condition);
        }
        if (value.empty() || restriction.Other.empty()) return;
        std::string condition(restriction.Other);
        // An Other that is not empty must contain a question mark: replace raises
        // std::out_of_range when find returns npos.
        Add(condition.replace(condition.find('?'), 1, PgSQLInfo.QuoteStr(value)));
    }

    const std::string& Text() const { return text_; }

private:
    std::string text_;
};

// Builds the statement for one entry. The conditions are collected first, but their text is
// appended only after the column list and joins are complete. hasProcedures tells whether pg_proc
// has the column prokind.
std::string GetSQL(const CatalogQuery& query, const NameValues& restrictions, bool hasProcedures) {
    ConditionText where;
    if (!query.SchemaRestriction.empty()) {
        where.AddSchema(GetValue(restrictions, query.SchemaRestriction), EqualsNoCase(GetValue(restrictions, "SCOPE"), "LOCAL"));
    }
    const auto addNames = [&](std::span<const Condition> conditions) {
        for (const auto& [name, column] : conditions) where.AddName(column, GetValue(restrictions, name));
    };
    // Compares the characters, not the address, so an entry counts as one of a table only if its
    // first block is exactly this text.
    const bool isOfTable = query.First.front() == ofTable;
    if (isOfTable) addNames(tableConditions);
    addNames(query.Conditions);
    for (const auto& restriction : wordRestrictions) {
        if (restriction.Kind == query.Kind) where.AddWord(restriction, GetValue(restrictions, restriction.Name));
    }
    where.Add(query.Where);

    // The replacement of prokind below comes before the conditions are appended, so it cannot hit
    // a restriction value that contains the same word. The subquery still calls the column kind,
    // so conditions on p.kind work for old servers too.
    std::string sql = "SELECT ";
    for (const auto columns : query.First) sql += columns;
    sql.append(query.Select).append(" FROM ").append(isOfTable ? fromTable : "").append(query.From);
    // Servers before 11 have functions only.
    if (const auto kind = sql.find("prokind"); kind != sql.npos && !hasProcedures) sql.replace(kind, 7, "'f'::pg_catalog.text");
    sql.append(where.Text()).append(" ORDER BY ").append(query.OrderBy);
    const auto overload = TryParseDecimal<std::uint32_t>(GetValue(restrictions, "PROCEDURE_OVERLOAD"));
    if (query.Kind == "procedures" && overload) sql += " OFFSET " + std::to_string(*overload) + " LIMIT 1";
    return sql;
}

}  // namespace

// The five kinds added here have entries in the table of queries, where they are spelled in lower
// case. Sorting is needed because they are appended behind the inherited ones.
std::vector<std::string> TPgSQLMetaData::GetMetaDataKindsList() const {
    auto kinds = TVkMetaData::GetMetaDataKindsList();
    kinds.insert(kinds.end(), {"Databases", "DataTypes", "Users", "Sequences", "Schemas"});
    std::ranges::sort(kinds);
    return kinds;
}

// The inherited list is extended for procedures but replaced for data types and sequences. These
// names only inform the caller; GetSQL reads its restrictions from the constant tables, so a new
// one has to be added in both places.
std::vector<std::string> TPgSQLMetaData::GetRestrictionsList(std::string_view kind) const {
    auto restrictions = TVkMetaData::GetRestrictionsList(kind);
    const auto is = [name = Trim(kind)](std::string_view other) { return EqualsNoCase(name, other); };
    if (is("Procedures")) restrictions.emplace_back("PROCEDURE_OVERLOAD");
    if (is("DataTypes")) return {"DATATYPE_SCHEMA", "DATATYPE_NAME", "DATATYPE_OID", "DATATYPE_TYPE"};
    if (is("Sequences")) return {"SEQUENCE_SCHEMA", "SEQUENCE_NAME", "SEQUENCE_OID"};
    return restrictions;
}

// The kind must come in lower case, as the search compares exactly. The result belongs to this
// object: the next catalog query replaces records_ and destroys the set returned before.
TMemData& TPgSQLMetaData::InternalGetMetaData(std::string_view kind, const NameValues& restrictions) {
    if (kind == "procedureparameters") return GetProcedureParameters(restrictions);
    const auto query = std::ranges::find(queries, kind, &CatalogQuery::Kind);
    if (query == std::end(queries)) RaiseUnsupportedKind();
    // A new set: filters, orders and mapping rules are the program's matter.
    records_ = std::make_unique<TPgSQLRecordSet>(connection_);
    records_->MapRules.Enabled = false;
    records_->FieldOptions.OidAsInteger = true;
    records_->FieldOptions.InRecordStrings = false;
    records_->GetCommand().SetSQL(QualifyQuestion(GetSQL(*query, restrictions, connection_.VersionIsEqualOrHigher(11, 0))));
    records_->Execute();
    return *records_;
}

// Needs a name, since it describes one routine and not a list. The rows go into a table from
// NewTable and leave records_ untouched.
TMemData& TPgSQLMetaData::GetProcedureParameters(const NameValues& restrictions) {
    std::string name(GetValue(restrictions, "PROCEDURE_NAME"));
    if (name.empty()) throw Exception("PROCEDURE_NAME restriction must be set");
    if (const auto schema = GetValue(restrictions, "PROCEDURE_SCHEMA"); !schema.empty()) name = std::string(schema) + "." + name;
    const auto overload = GetValue(restrictions, "PROCEDURE_OVERLOAD");
    // Overloads count from 1 here. A missing value, 0 or a negative number all select the first; 2
    // selects the second.
    const int number = overload.empty() ? 1 : std::max(ParseInt32(overload), 1);
    const auto routine = connection_.TellErrors([&] {
        auto& protocol = connection_.GetProtocol();
        return GetRoutine(protocol, name, FindRoutines(protocol, name), number);
    });

    auto& table = NewTable();
    for (const auto* field : {"PROCEDURE_CATALOG", "PROCEDURE_SCHEMA", "PROCEDURE_NAME", "PARAMETER_NAME"}) {
        table.AddField(field, dtString, 100);
    }
    table.AddField("POSITION", dtInt32);
    table.AddField("DIRECTION", dtString, 10);
    table.AddField("DATA_TYPE", dtUInt32);
    for (const auto* field : {"DATA_LENGTH", "DATA_PRECISION", "DATA_SCALE"}) table.AddField(field, dtInt32);

    // Empty when no parameter name is given, and then every parameter passes the filter below.
    const auto wanted = GetCatalogName(GetValue(restrictions, "PARAMETER_NAME"));
    // Adds a row unless the name filter excludes it. A parameter without a name is shown as null
    // and never matches a given name. The values cover the first seven fields; length, precision
    // and scale get none.
    const auto add = [&](const PgRoutineParam& param, std::int32_t position) {
        if (!wanted.empty() && param.Name != wanted) return;
        // Mode 'b' is asked for first, because such a parameter goes both ways and one of the
        // simpler answers would hide the other.
        const char* direction = param.Mode == 'b' ? "IN/OUT" : param.IsInput() ? "IN" : "OUT";
        table.AddRow({connection_.Settings.Database, routine.Schema, routine.Name, param.Name.empty() ? Variant() : param.Name,
                      position, direction, std::int64_t{param.TypeOID}});
    };
    // With output parameters these already describe the result, so a separate row for it would
    // show the same data twice. Otherwise the result takes position 0, unless the routine returns
    // void.
    const bool hasOutputs = std::ranges::any_of(routine.Params, &PgRoutineParam::IsOutput);
    if (!hasOutputs && routine.Result.TypeOID != oidVoid) add(routine.Result, 0);
    // Counts parameters that the filter leaves out as well: with three parameters and a filter for
    // the last, its row still says 3.
    std::int32_t position = 0;
    for (const auto& param : routine.Params) add(param, ++position);
    return table;
}
