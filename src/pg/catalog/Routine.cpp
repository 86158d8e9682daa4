/*
 * Finds the functions and procedures that a name can mean, with their parameters, types and
 * labels. FindRoutines sends one catalog query, whose rows repeat a routine for each type it uses;
 * ReadRoutine takes the routine from its first row, and SetType fills in type names from every
 * row. GetRoutine picks one overload by number or raises an error. KnownRoutines keeps answers for
 * a short time, tied to a change count that its caller supplies.
 */
#include "pg/catalog/Routine.h"

#include <fmt/printf.h>

#include <algorithm>

#include "pg/protocol/Protocol.h"
#include "pg/protocol/TextQuery.h"
#include "pg/values/Array.h"
#include "pg/values/QuotedText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

constexpr std::size_t MaxKnown = 1000;     // names that a session calls
constexpr std::chrono::seconds MaxAge{1};  // of what is known of them

// One row for each type that a routine takes or returns. Joining the types like this lets the server use their index.
constexpr const char* routinesSQL =
    "SELECT p.oid, n.nspname, p.proname, p.proretset, p.prorettype, p.proargtypes, p.proargnames, %s,"
    " t.oid, (SELECT nspname FROM pg_catalog.pg_namespace WHERE oid = t.typnamespace), t.typname"
    " FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace"
    " JOIN pg_catalog.pg_type t ON t.oid = ANY (%s) WHERE %s ORDER BY %s, p.oid";

// The order is that of the select list in routinesSQL, including the six columns that GetSQL fills
// in, so the two have to change together.
enum Column {
    colOid,
    colSchema,
    colName,
    colReturnsSet,
    colResultType,
    colInputTypes,
    colNames,
    colKind,
    colDefaults,
    colElementType,
    colAllTypes,
    colModes,
    colCategory,
    colTypeOid,
    colTypeSchema,
    colTypeName,
    colCount,
};

// For sales.total this gives p.proname = 'total' and a comparison of the namespace with that of
// 'sales'. The parts go in as quoted literals, so a quote in a name cannot end the text.
std::string GetCondition(std::string_view name) {
    const auto parts = PgSQLInfo.SplitObjectName(name);
    const auto literal = [](const std::string& part) { return PgSQLInfo.QuoteStr(PgSQLInfo.NormalizeName(part, false, true)); };
    std::string condition = "p.proname = " + literal(parts.Name);
    if (parts.Schema.empty()) {
        // Without a schema only routines that the search path reaches count, as in a call without
        // one.
        condition += " AND pg_catalog.pg_function_is_visible(p.oid)";
    } else if (PgSQLInfo.NormalizeName(parts.Schema, false, true) == "pg_temp") {  // another name for that of the session
        condition += " AND p.pronamespace = pg_catalog.pg_my_temp_schema()";
    } else {
        condition +=
            " AND p.pronamespace = (SELECT oid FROM pg_catalog.pg_namespace WHERE nspname = " + literal(parts.Schema) + ")";
    }
    // Another database cannot be searched from here, so a different catalog name simply finds
    // nothing.
    if (!parts.Catalog.empty()) condition += " AND pg_catalog.current_database() = " + literal(parts.Catalog);
    return condition;
}

std::string GetSQL(TPgSQLProtocol& protocol, std::string_view name) {
    const auto condition = GetCondition(name);
    // Redshift has the catalog of an old server.
    if (!protocol.VersionIsEqualOrHigher(8, 4)) {
        // Constants stand in for columns that this catalog lacks, in the same places, so
        // ReadRoutine can use the same numbers for every server.
        return fmt::sprintf(routinesSQL, "'', 0, 0, null, null, ''", "p.proargtypes::pg_catalog.oid[] || p.prorettype", condition,
                            "n.nspname");
    }
    const std::string kind = protocol.VersionIsEqualOrHigher(11, 0) ? "p.prokind" : "''";
    // array_position exists from server 9.5. With it, overloads are listed in the order of the
    // search path, which decides what a number in GetRoutine means; older servers sort by schema
    // name.
    const bool canOrder = protocol.VersionIsEqualOrHigher(9, 5);
    // The join has to cover input types, all types, the result and the variadic element, or
    // SetType would find no name for some. proallargtypes may be null, and array_cat then returns
    // its other argument.
    return fmt::sprintf(routinesSQL, kind + ", p.pronargdefaults, p.provariadic, p.proallargtypes, p.proargmodes, t.typcategory",
                        "pg_catalog.array_cat(p.proargtypes::pg_catalog.oid[],"
                        " pg_catalog.array_cat(p.proallargtypes, ARRAY[p.prorettype, p.provariadic]))",
                        condition,
                        canOrder ? "pg_catalog.array_position(pg_catalog.current_schemas(true), n.nspname)" : "n.nspname");
}

std::vector<std::string> ReadArray(const std::string& text) {
    std::vector<std::string> items;
    // A null array arrives here as an empty text and gives no items.
    if (text.empty()) return items;
    const TPgArray array(text);
    for (int i = 1; i <= array.GetCount(); ++i) items.push_back(Unquote(array.GetItem(i).ToText()));
    return items;
}

PgRoutine ReadRoutine(const TPgSQLResultSet& rows, int row) {
    const auto value = [&](int column) -> const std::string& { return rows.GetValue(column, row); };
    PgRoutine routine;
    routine.OID = ToOid(value(colOid));
    routine.Schema = value(colSchema);
    routine.Name = value(colName);
    routine.IsProcedure = value(colKind) == "p";
    // Both flags stay false on servers before 11, where the kind is empty, and for other kinds
    // such as aggregates.
    routine.IsFunction = value(colKind) == "f";
    routine.ReturnsSet = value(colReturnsSet) == "t";
    routine.Defaults = TryParseDecimal<std::int32_t>(value(colDefaults)).value_or(0);
    routine.Result.Mode = 'o';
    routine.Result.TypeOID = ToOid(value(colResultType));
    routine.Element.TypeOID = ToOid(value(colElementType));

    for (const auto& type : ReadArray(value(colAllTypes))) routine.Params.emplace_back().TypeOID = ToOid(type);
    // The server fills proallargtypes only when some parameter is not a plain input. Otherwise the
    // input types count, which are separated by blanks: 23 25 gives two parameters.
    if (routine.Params.empty()) {
        for (const auto type : SplitText(value(colInputTypes), " ")) routine.Params.emplace_back().TypeOID = ToOid(type);
    }
    const auto names = ReadArray(value(colNames)), modes = ReadArray(value(colModes));
    // Names and modes can be missing or shorter than the list of types. A parameter without an
    // entry keeps the defaults of its fields.
    for (std::size_t i = 0; i < routine.Params.size(); ++i) {
        if (i < names.size()) routine.Params[i].Name = names[i];
        if (i < modes.size() && !modes[i].empty()) routine.Params[i].Mode = modes[i][0];
    }
    return routine;
}

void SetType(PgRoutineParam& param, const TPgSQLResultSet& rows, int row) {
    // A row describes one type, which several parameters may share, so each row is offered to all
    // of them and the others ignore it.
    if (param.TypeOID != ToOid(rows.GetValue(colTypeOid, row))) return;
    // Always in quotes: a schema may be named "time", which begins a type of the server's own.
    param.TypeName = PgSQLInfo.Quote(rows.GetValue(colTypeSchema, row)) + "." + PgSQLInfo.Quote(rows.GetValue(colTypeName, row));
    const auto& category = rows.GetValue(colCategory, row);
    param.Category = category.empty() ? '\0' : category[0];
}

// Equal names become v and v_1; one without a name is called by its number.
void SetLabels(PgRoutine& routine) {
    std::vector<std::string> taken;
    const auto isTaken = [&](const std::string& label) {
        // Case is ignored, so ID and id count as equal and the second one gets a number.
        return std::ranges::any_of(taken, [&](const auto& other) { return EqualsNoCase(other, label); });
    };
    // The result takes its label first; a parameter that is also named result becomes result_1.
    if (routine.HasResult()) taken.push_back(routine.Result.Label = "result");
    for (std::size_t i = 0; i < routine.Params.size(); ++i) {
        auto name = routine.Params[i].Name;
        std::ranges::replace(name, ' ', '_');
        // Numbers start at 1, so a nameless second parameter is labelled 2.
        if (name.empty()) name = std::to_string(i + 1);
        auto label = name;
        // The suffix is added to the name and not to the last attempt: three parameters v become
        // v, v_1 and v_2.
        for (int number = 1; isTaken(label); ++number) label = name + '_' + std::to_string(number);
        taken.push_back(routine.Params[i].Label = label);
    }
}

}  // namespace

bool PgRoutine::HasResult() const {
    // With output parameters the values come back through those, so there is no separate result.
    return !IsProcedure && !ReturnsSet && Result.TypeOID != oidVoid && std::ranges::none_of(Params, &PgRoutineParam::IsOutput);
}

std::vector<PgRoutine> FindRoutines(TPgSQLProtocol& protocol, std::string_view name) {
    const auto rows = AskForRows(protocol, GetSQL(protocol, name), colCount);
    std::vector<PgRoutine> routines;
    for (int row = 0; row < rows.RowCount(); ++row) {
        // Comparing with the row before is enough, since the query sorts by p.oid within a schema
        // and keeps the rows of a routine together.
        if (row == 0 || rows.GetValue(colOid, row) != rows.GetValue(colOid, row - 1)) routines.push_back(ReadRoutine(rows, row));
        auto& routine = routines.back();
        for (auto& param : routine.Params) SetType(param, rows, row);
        SetType(routine.Result, rows, row);
        SetType(routine.Element, rows, row);
    }
    for (auto& routine : routines) {
        SetLabels(routine);
        // Set only now, because the number of overloads is known after the last row.
        routine.HasNamesake = routines.size() > 1;
    }
    return routines;
}

const PgRoutine& GetRoutine(TPgSQLProtocol& protocol, std::string_view name, const std::vector<PgRoutine>& routines, int number) {
    // Overloads are numbered from 1: number 2 of three is routines[1]. Number 0, one past the end
    // and an empty list all lead to the error below.
    if (number >= 1 && number <= std::ssize(routines)) return routines[number - 1];
    const auto parts = PgSQLInfo.SplitObjectName(name);
    throw Exception(
        fmt::sprintf("Stored procedure \"%s\".\"%s\" not found",
                     parts.Schema.empty() ? protocol.GetCurrentSchema() : PgSQLInfo.NormalizeName(parts.Schema, false, true),
                     PgSQLInfo.NormalizeName(parts.Name, false, true)));
}

const std::vector<PgRoutine>* KnownRoutines::Find(std::string_view name, std::uint64_t changes) const {
    const auto found = entries_.find(name);
    if (found == entries_.end()) return nullptr;
    const auto& entry = found->second;
    // An entry counts only while the change count is the same and its time has not run out. A
    // stale one stays in place but is reported as unknown. The pointer refers into entries_, so it
    // must not be used after a Remember that replaces or clears the entry.
    return entry.Changes == changes && std::chrono::steady_clock::now() < entry.Until ? &entry.Routines : nullptr;
}

void KnownRoutines::Remember(std::string_view name, std::uint64_t changes, std::vector<PgRoutine> routines) {
    // At the limit all entries go at once, which bounds the memory without tracking their use;
    // each name is then looked up again when needed.
    if (entries_.size() >= MaxKnown) entries_.clear();
    // An existing entry is replaced as a whole, so its routines, change count and expiry always
    // belong together.
    entries_.insert_or_assign(std::string(name), Entry{std::move(routines), changes, std::chrono::steady_clock::now() + MaxAge});
}
