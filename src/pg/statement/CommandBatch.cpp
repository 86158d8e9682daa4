#include <algorithm>

#include "pg/session/Connection.h"
#include "pg/session/KnownStatements.h"
#include "pg/statement/Bind.h"
#include "pg/statement/Command.h"
#include "runtime/Number.h"
#include "sql/PgDialect.h"

namespace {

std::vector<std::uint32_t> Repeat(const std::vector<std::uint32_t>& types, int times) {
    std::vector<std::uint32_t> result;
    for (; times > 0; --times) result.insert(result.end(), types.begin(), types.end());
    return result;
}

}  // namespace

// A batch is one request: the server runs all of it or nothing. Statements are never put together from values.

void TPgSQLCommand::CheckBatch(int items) const {
    if (!CanBatch()) throw Exception("The SQL statement is not allowable for a bulk operation");
    for (const int param : parsed_->Bound) {
        if (param < Params.Count() && Params[param].GetArraySize() < items) throw Exception("Invalid batch parameters count");
    }
}

bool TPgSQLCommand::TakesLists(const RunOptions& options) const {
    return options.Items >= ListRows && parsed_->CanRepeatValues() && connection_.VersionIsEqualOrHigher(9, 5);
}

// A trigger or rule of the user's own sees the table between two rows, and may refuse the second one for what the first has done.
// So may a row policy and the functions of a default or a check, when they read the table as it was before the statement.
// Volatile functions see all that has happened.
std::string TPgSQLCommand::GetListQuery() const {
    return "(relkind = 'r' AND NOT relhasrules AND NOT pg_catalog.row_security_active(c.oid) "
           "AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_trigger WHERE tgrelid = c.oid AND NOT tgisinternal) "
           "AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_depend part JOIN pg_catalog.pg_depend used USING (classid, objid) "
           "JOIN pg_catalog.pg_proc f ON f.oid = used.refobjid WHERE part.refclassid = '1259' AND part.refobjid = c.oid "
           "AND part.classid <> '1259' AND used.refclassid = '1255' AND f.provolatile <> 'v' AND f.prolang NOT IN ('12', '13')))"
           " FROM pg_catalog.pg_class c WHERE oid = " +
           PgSQLInfo.QuoteStr(parsed_->InsertTable) + "::pg_catalog.regclass::pg_catalog.oid";
}

int TPgSQLCommand::GetListRows() const {
    const auto markers = static_cast<int>(parsed_->Bound.size());
    return markers == 0 ? ListRows : std::clamp(MaxParameters / markers, 1, ListRows);
}

// VALUES ($1, $2),($3, $4): the markers go on counting from row to row.
std::string TPgSQLCommand::RepeatValues(int rows) const {
    const auto& sql = parsed_->Text;
    auto text = sql.substr(0, parsed_->ValuesStart);
    for (int row = 0; row < rows; ++row) {
        if (row > 0) text += ',';
        const auto firstNumber = static_cast<std::size_t>(row) * parsed_->Bound.size();
        auto copied = parsed_->ValuesStart;
        for (const auto& marker : parsed_->Markers) {
            const auto digits = std::string_view(sql).substr(marker.Start + 1, marker.End - marker.Start - 1);
            const auto number = firstNumber + TryParseDecimal<std::size_t>(digits).value();
            text.append(sql, copied, marker.Start - copied).append("$").append(std::to_string(number));
            copied = marker.End;
        }
        text.append(sql, copied, parsed_->ValuesEnd - copied);
    }
    return text.append(sql, parsed_->ValuesEnd);
}

void TPgSQLCommand::AddBatch(PgRequest& request, const std::string& sql, const KnownStatement& known, bool isSure, bool asLists,
                             const RunOptions& options) const {
    const auto settings = connection_.GetCodecSettings();
    const auto formats = GetResultFormats(known, isSure, options);
    const int end = options.Item + options.Items;
    for (int item = options.Item; item < end;) {
        // Neighbours whose parameters have the same types share a statement.
        const auto ownTypes = GetOwnTypes(known, sql, item);
        int next = item + 1;
        while (next < end && GetOwnTypes(known, sql, next) == ownTypes) ++next;

        auto declared = isSure ? known.ParamTypes : known.DeclaredTypes, types = known.WireTypes;
        for (std::size_t i = 0; i < ownTypes.size(); ++i) {
            if (ownTypes[i] != 0) declared.resize(types.size()), declared[i] = types[i] = ownTypes[i];
        }
        ParamBinder binder(Params, parsed_->Bound, types, isSure, settings);
        for (int parsedRows = 0; item < next; item += parsedRows) {
            const int rows = std::min(asLists ? GetListRows() : 1, next - item);
            if (rows != parsedRows) request.Parse("", rows == 1 ? sql : RepeatValues(rows), Repeat(declared, rows));
            if (!isSure && item == options.Item && ownTypes.empty()) request.DescribeStatement("");
            binder.Bind(request, "", "", formats, item, rows);
            if (item == options.Item) request.DescribePortal("");
            request.Execute("");
            parsedRows = rows;
        }
    }
}
