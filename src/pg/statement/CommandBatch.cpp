/*
 * Turns the items of parameter arrays into protocol messages on one request. CheckBatch refuses
 * statements that cannot be batched and arrays shorter than the batch, and TakesLists decides
 * whether several rows may share one INSERT. AddBatch then walks the items in order, groups
 * neighbours of equal types, and parses, binds and executes each group through the unnamed
 * statement and portal.
 */
#include <algorithm>

#include "pg/session/Connection.h"
#include "pg/session/KnownStatements.h"
#include "pg/statement/Bind.h"
#include "pg/statement/Command.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/StatementTypes.h"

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
    return options.Items >= MaxListRows && parsed_->CanRepeatValues() && connection_.VersionIsEqualOrHigher(9, 5);
}

void TPgSQLCommand::AddBatch(PgRequest& request, const StatementTypes& types, const KnownStatement& known, bool isSure,
                             bool asLists, const RunOptions& options) const {
    const auto settings = connection_.GetCodecSettings();
    const auto formats = types.GetResultFormats(known, isSure);
    const int end = options.Item + options.Items;
    for (int item = options.Item; item < end;) {
        // Neighbours whose parameters have the same types share a statement.
        const auto ownTypes = types.GetOwnTypes(known, item);
        int next = item + 1;
        while (next < end && types.GetOwnTypes(known, next) == ownTypes) ++next;

        auto declared = isSure ? known.ParamTypes : known.DeclaredTypes, wireTypes = known.WireTypes;
        for (std::size_t i = 0; i < ownTypes.size(); ++i) {
            // The declared list may be shorter than the wire types. Places added by the resize
            // hold 0, which leaves the type to the server.
            if (ownTypes[i] != 0) declared.resize(wireTypes.size()), declared[i] = wireTypes[i] = ownTypes[i];
        }
        ParamBinder binder(Params, parsed_->Bound, wireTypes, isSure, settings);
        for (int parsedRows = 0; item < next; item += parsedRows) {
            const int rows = std::min(asLists ? GetListRows(*parsed_) : 1, next - item);
            // The unnamed statement stays until the next Parse, so only a new row count needs one.
            // With lists of 100 rows, 250 items bind 100, 100 and 50 but parse twice. Types repeat
            // per row, as each row has its own markers.
            if (rows != parsedRows)
                request.Parse("", rows == 1 ? parsed_->Text : RepeatValues(*parsed_, rows), Repeat(declared, rows));
            if (!isSure && item == options.Item && ownTypes.empty()) request.DescribeStatement("");
            binder.Bind(request, "", "", formats, item, rows);
            // One description of the result is enough, since all items run the same statement.
            if (item == options.Item) request.DescribePortal("");
            request.Execute("");
            parsedRows = rows;
        }
    }
}
