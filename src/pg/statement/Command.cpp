#include "pg/statement/Command.h"

#include <algorithm>
#include <array>

#include "pg/session/Connection.h"
#include "pg/format/Encoders.h"
#include "pg/session/KnownStatements.h"
#include "pg/statement/ParamBinder.h"
#include "pg/protocol/TextQuery.h"
#include "runtime/Text.h"

using enum TParsedSQLType;
using enum TCursorState;

namespace {

// Whatever else runs may have changed tables, types or the search path.
bool KeepsMeaning(std::string_view command) {
    constexpr std::array commands = {"SELECT", "INSERT", "UPDATE", "DELETE",   "MERGE",     "COPY",    "FETCH",
                                     "BEGIN",  "START",  "COMMIT", "ROLLBACK", "SAVEPOINT", "RELEASE", "SHOW"};
    return std::ranges::find(commands, command) != commands.end();
}

// An error that a changed table can cause. Others, such as a cancelled wait, must not start the statement again.
bool MayComeFromTypes(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        return error.ErrorCode == "08P01" || error.ErrorCode.starts_with("22") || error.ErrorCode.starts_with("42");
    } catch (const EConvertError&) {
        return true;
    } catch (...) {
        return false;
    }
}

class Description final : public ResultHandler {
public:
    void OnParameters(std::vector<std::uint32_t> typeOids) override { Statement.ParamTypes = std::move(typeOids); }
    void OnFields(TPgSQLItemDescs fields) override { Statement.Columns = std::move(fields); }

    KnownStatement Statement;
};

}  // namespace

// The result of a run

void CommandResult::Restart() {
    RowsAffected = LastInsertOID = 0;
    HasRows = IsSuspended = HasStarted = IsOutdated = false;
}

void CommandResult::OnComplete(const CommandTag& tag) {
    // CREATE TABLE AS says SELECT too, but has no rows to show.
    const bool hasOnlyRead = HasRows && tag.CommandName == "SELECT";
    if (tag.RowsAffected && !hasOnlyRead) RowsAffected += *tag.RowsAffected;
    if (!KeepsMeaning(tag.CommandName) || (tag.CommandName == "SELECT" && !HasRows)) ChangesMeaning = true;
    if (tag.CommandName == "COMMIT" || tag.CommandName == "ROLLBACK") EndsTransaction = true;
    LastInsertOID = tag.LastInsertOID;
    IsSuspended = false;
}

// Text

void TPgSQLCommand::SetSQL(std::string_view text) { SetSQL(ParseSql(text, MergeParamsByName), std::string(text)); }

void TPgSQLCommand::SetSQL(ParsedSql sql, std::string userText) {
    parsed_ = std::move(sql);
    sql_ = parsed_.Text;
    userSQL_ = std::move(userText);
    sqlType_ = parsed_.Type;
    cursorState_ = csInactive;
    columns_.clear();
    if (!AutoCreateParams) return;
    Params.Clear();
    for (const auto& name : parsed_.Params) Params.Add(std::make_unique<TParamDesc>(name));
}

void TPgSQLCommand::CheckText() const {
    if (Trim(sql_).empty()) throw Exception("No SQL statement provided");
    if (sqlType_ == qtCursor && !connection_.GetInternalTransaction().GetInTransaction()) {
        throw Exception("Active transaction is required for operations with REFCURSOR");
    }
}

// The simple protocol takes what the extended one refuses: several statements. For a text without parameters and typed rows it
// also saves asking what they are.
bool TPgSQLCommand::IsSimple() const {
    if (!parsed_.Bound.empty()) return false;
    return parsed_.HasSeveralStatements || parsed_.HasDollarQuotes || sqlType_ == qtUnknown || sqlType_ == qtExecuteBlock ||
           sqlType_ == qtCreate || sqlType_ == qtDrop;
}

// For markers in dollar blocks, where the server sees no parameters.
std::string TPgSQLCommand::WriteValuesIntoSQL(int item) const {
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : parsed_.Markers) {
        if (!marker.InDollarBlock) continue;
        if (marker.Param >= Params.Count()) throw Exception("Invalid parameters specified");
        text.append(sql_, copied, marker.Start - copied);
        text += ValueToLiteral(Params[marker.Param].GetItemValue(item), true);
        copied = marker.End;
    }
    return text.append(sql_, copied);
}

// Describing

const KnownStatement& TPgSQLCommand::Describe(const std::string& sql) {
    Description description;
    {
        PgRequest request(connection_.GetProtocol(), description);
        request.Parse("", sql);
        request.DescribeStatement("");
        request.Run();
    }

    auto& statement = description.Statement;
    if (statement.ParamTypes.size() != parsed_.Bound.size()) throw Exception("Invalid parameters specified");
    auto oids = statement.ParamTypes;
    for (const auto& column : statement.Columns) oids.push_back(column.TypeOID);
    LookUpTypes(connection_, oids);
    for (const auto type : statement.ParamTypes) {
        const auto wireType = connection_.GetTypes().GetWireType(type);
        statement.WireTypes.push_back(wireType);
        statement.DeclaredTypes.push_back(SurvivesCasts(wireType) ? type : 0);
    }

    if (sqlType_ == qtSelect || sqlType_ == qtSelectProc) {
        for (const auto& column : statement.Columns) {
            const bool isBinary = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).Binary;
            statement.ResultFormats.push_back(isBinary);
            statement.FitsAnyColumns &= isBinary;
        }
    } else {
        // What has changed data must be readable, even when the table has new columns by then. Any type has a text.
        statement.ResultFormats = {0};
    }
    return connection_.GetKnownStatements().Learn(sql, std::move(statement));
}

void TPgSQLCommand::Prepare() {
    if (GetPrepared()) return;
    CheckText();
    if (!IsSimple()) {
        const auto lock = connection_.GetProtocol().Lock();
        columns_ = Describe(sql_).Columns;
    }
    cursorState_ = csPrepared;
}

void TPgSQLCommand::Unprepare() {
    columns_.clear();
    cursorState_ = csInactive;
}

// Running

void TPgSQLCommand::Run(CommandResult& result, const RunOptions& options) {
    Guarded(result, [&] {
        const auto withValues = parsed_.HasDollarMarkers ? WriteValuesIntoSQL(options.Item) : std::string();
        const auto& sql = parsed_.HasDollarMarkers ? withValues : sql_;
        if (IsSimple()) {
            RunRequest(result, [&](PgRequest& request) { request.Query(sql); });
            return;
        }
        RunKnown(sql, result, [&](PgRequest& request, const KnownStatement& known) {
            ParamBinder binder(Params, parsed_, known, connection_.GetCodecSettings(), options.AllAsText);
            request.Parse("", sql, known.DeclaredTypes);
            binder.Bind(request, options.Portal, options.Item);
            request.DescribePortal(options.Portal);
            request.Execute(options.Portal, options.RowLimit);
        });
        if (parsed_.HasDollarMarkers) connection_.GetKnownStatements().Forget(sql);
    });
}

// What every run begins and ends with.
void TPgSQLCommand::Guarded(CommandResult& result, FunctionRef<void()> run) {
    CheckText();
    auto& protocol = connection_.GetProtocol();
    const auto lock = protocol.Lock();
    protocol.SetTimeout(CommandTimeout);
    if (!connection_.AutoCommit) connection_.GetInternalTransaction().StartWithNextRequest();
    const auto finish = [&](TCursorState state, std::int64_t rowsAffected) {
        if (result.EndsTransaction) connection_.GetKnownStatements().TransactionEnded();
        if (result.ChangesMeaning) connection_.GetKnownStatements().MeaningChanged();
        cursorState_ = state;
        rowsAffected_ = rowsAffected;
        lastOid_ = connection_.LastInsertOID = result.LastInsertOID;
    };
    rowsAffected_ = 0;
    const auto stateBefore = cursorState_ > csPrepared ? csPrepared : cursorState_;
    try {
        run();
    } catch (const EPgError& error) {
        finish(stateBefore, 0);
        connection_.ProcessPgError(error);
    } catch (...) {
        finish(stateBefore, 0);
        throw;
    }
    finish(csExecuted, sqlType_ == qtCopyOut ? 0 : result.RowsAffected);
}

void TPgSQLCommand::RunRequest(CommandResult& result, FunctionRef<void(PgRequest&)> add) {
    {
        PgRequest request(connection_.GetProtocol(), result);
        try {
            connection_.GetInternalTransaction().AddBegin(request);
            add(request);
            request.Run();
        } catch (...) {
            result.HasStarted = request.Bound() > 0;
            throw;
        }
    }
    result.HasStarted = true;
    result.Finish();
}

void TPgSQLCommand::RunKnown(const std::string& sql, CommandResult& result, Send send) {
    auto& protocol = connection_.GetProtocol();
    auto& statements = connection_.GetKnownStatements();
    const char status = protocol.TransactionStatus();
    if (status == 'I') statements.TransactionEnded();

    // Column formats that no longer fit are refused. That costs a round trip, but in a transaction it would cost the transaction.
    const auto* known = statements.Find(sql);
    if (known && !known->FitsAnyColumns && connection_.GetInternalTransaction().GetInTransaction()) known = nullptr;
    const auto run = [&](const KnownStatement& statement) {
        RunRequest(result, [&](PgRequest& request) { send(request, statement); });
    };
    if (!known) return run(Describe(sql));

    std::exception_ptr failure;
    try {
        return run(*known);
    } catch (...) {
        failure = std::current_exception();
    }
    if (result.HasStarted && !result.IsOutdated) std::rethrow_exception(failure);
    const auto old = statements.Forget(sql);
    const bool canRunAgain =
        !result.HasStarted && status != 'E' && !protocol.IsBroken() && protocol.TransactionStatus() == status;
    if (canRunAgain && MayComeFromTypes(failure)) {
        if (const auto& fresh = Describe(sql); !fresh.HasSameTypes(old)) {
            result.Restart();
            return run(fresh);
        }
    }
    std::rethrow_exception(failure);
}

void TPgSQLCommand::Execute() {
    if (HasOutputs()) return ExecuteForOutputs();
    CommandResult result;
    Run(result, {});
}

void TPgSQLCommand::BreakExec() { connection_.CancelQuery(); }
