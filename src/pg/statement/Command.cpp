#include "pg/statement/Command.h"

#include <algorithm>
#include <array>

#include "pg/format/Encoders.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/session/KnownStatements.h"
#include "pg/statement/Bind.h"
#include "runtime/Text.h"

using enum TParsedSQLType;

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

std::vector<std::uint32_t> Repeat(const std::vector<std::uint32_t>& types, int times) {
    std::vector<std::uint32_t> result;
    for (; times > 0; --times) result.insert(result.end(), types.begin(), types.end());
    return result;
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

void TPgSQLCommand::SetSQL(std::string_view text) {
    SetSQL(std::make_shared<ParsedSql>(ParseSql(text, MergeParamsByName)), std::string(text));
}

void TPgSQLCommand::SetSQL(std::shared_ptr<const ParsedSql> sql, std::string userText) {
    parsed_ = std::move(sql);
    userSQL_ = std::move(userText);
    Unprepare();
    if (!AutoCreateParams) return;
    Params.Clear();
    for (const auto& name : parsed_->Params) Params.Add(std::make_unique<TParamDesc>(name));
}

void TPgSQLCommand::CheckText() const {
    if (Trim(parsed_->Text).empty()) throw Exception("No SQL statement provided");
    if (parsed_->Type == qtCursor && !connection_.GetInternalTransaction().GetInTransaction()) {
        throw Exception("Active transaction is required for operations with REFCURSOR");
    }
}

// The simple protocol takes what the extended one refuses: several statements. For a text without parameters and typed rows it
// also saves asking what they are.
bool TPgSQLCommand::IsSimple() const {
    if (!parsed_->Bound.empty()) return false;
    const auto type = parsed_->Type;
    return parsed_->HasSeveralStatements || parsed_->HasDollarQuotes || type == qtUnknown || type == qtExecuteBlock ||
           type == qtCreate || type == qtDrop;
}

// For markers in dollar blocks, where the server sees no parameters.
std::string TPgSQLCommand::WriteValuesIntoSQL(int item) const {
    const auto& sql = parsed_->Text;
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : parsed_->Markers) {
        if (!marker.InDollarBlock) continue;
        if (marker.Param >= Params.Count()) throw Exception("Invalid parameters specified");
        text.append(sql, copied, marker.Start - copied);
        text += ValueToLiteral(Params[marker.Param].GetItemValue(item), true);
        copied = marker.End;
    }
    return text.append(sql, copied);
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
    if (statement.ParamTypes.size() != parsed_->Bound.size()) throw Exception("Invalid parameters specified");
    auto oids = statement.ParamTypes;
    for (const auto& column : statement.Columns) oids.push_back(column.TypeOID);
    LookUpTypes(connection_, oids);
    for (const auto type : statement.ParamTypes) {
        const auto wireType = connection_.GetTypes().GetWireType(type);
        statement.WireTypes.push_back(wireType);
        statement.DeclaredTypes.push_back(SurvivesCasts(wireType) ? type : 0);
    }

    if (parsed_->Type == qtSelect || parsed_->Type == qtSelectProc) {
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
        columns_ = Describe(parsed_->Text).Columns;
    }
    prepared_ = true;
}

void TPgSQLCommand::Unprepare() {
    columns_.clear();
    prepared_ = false;
}

// Running

void TPgSQLCommand::Run(CommandResult& result, const RunOptions& options) {
    CheckText();
    auto& protocol = connection_.GetProtocol();
    auto& transaction = connection_.GetInternalTransaction();
    const auto lock = protocol.Lock();
    protocol.SetTimeout(CommandTimeout);
    const bool begins = transaction.BeginStatement();
    rowsAffected_ = 0;
    try {
        if (parsed_->HasDollarMarkers) {
            const auto sql = WriteValuesIntoSQL(options.Item);
            RunPrepared(sql, result, options);
            connection_.GetKnownStatements().Forget(sql);
        } else {
            RunPrepared(parsed_->Text, result, options);
        }
    } catch (const EPgError& error) {
        Finished(result, 0);
        transaction.StatementFailed(begins);
        connection_.ProcessPgError(error);
    } catch (...) {
        Finished(result, 0);
        transaction.StatementFailed(begins);
        throw;
    }
    prepared_ = true;
    Finished(result, parsed_->Type == qtCopyOut ? 0 : result.RowsAffected);
}

void TPgSQLCommand::Finished(const CommandResult& result, std::int64_t rowsAffected) {
    if (result.EndsTransaction) connection_.GetKnownStatements().TransactionEnded();
    if (result.ChangesMeaning) {
        connection_.GetKnownStatements().MeaningChanged();
        connection_.GetTypes().ForgetRowTypes();
    }
    rowsAffected_ = rowsAffected;
    lastOid_ = connection_.LastInsertOID = result.LastInsertOID;
}

// Asks the server what the parameters and columns are, unless that is known from an earlier run.
void TPgSQLCommand::RunPrepared(const std::string& sql, CommandResult& result, const RunOptions& options) {
    if (IsSimple()) return Send(sql, nullptr, result, options);
    auto& protocol = connection_.GetProtocol();
    auto& statements = connection_.GetKnownStatements();
    const char status = protocol.TransactionStatus();
    if (status == 'I') statements.TransactionEnded();

    // Column formats that no longer fit are refused. That costs a round trip, but in a transaction it would cost the transaction.
    const auto* known = statements.Find(sql);
    if (known && !known->FitsAnyColumns && connection_.GetInternalTransaction().GetInTransaction()) known = nullptr;
    if (!known) return Send(sql, &Describe(sql), result, options);

    std::exception_ptr failure;
    try {
        return Send(sql, known, result, options);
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
            return Send(sql, &fresh, result, options);
        }
    }
    std::rethrow_exception(failure);
}

void TPgSQLCommand::Send(const std::string& sql, const KnownStatement* known, CommandResult& result, const RunOptions& options) {
    {
        PgRequest request(connection_.GetProtocol(), result);
        try {
            connection_.GetInternalTransaction().AddBegin(request);
            if (known) {
                AddStatement(request, sql, *known, options);
            } else {
                request.Query(sql);
            }
            request.Run();
        } catch (...) {
            result.HasStarted = request.Bound() > 0;
            throw;
        }
    }
    result.HasStarted = true;
    result.Finish();
}

void TPgSQLCommand::AddStatement(PgRequest& request, const std::string& sql, const KnownStatement& known,
                                 const RunOptions& options) const {
    ParamBinder binder(Params, *parsed_, known, connection_.GetCodecSettings(), options.AllAsText);
    int parsedRows = 0;
    for (int done = 0; done < options.Items; done += parsedRows) {
        const int rows = std::min(options.Items == 1 ? 1 : GetListRows(), options.Items - done);
        if (rows == 1 && parsedRows != 1) {
            request.Parse("", sql, known.DeclaredTypes);
        } else if (rows != parsedRows) {
            request.Parse("", RepeatValues(rows), Repeat(known.DeclaredTypes, rows));
        }
        binder.Bind(request, options.Portal, options.Item + done, rows);
        if (done == 0) request.DescribePortal(options.Portal);
        request.Execute(options.Portal, options.RowLimit);
        parsedRows = rows;
    }
}

void TPgSQLCommand::Execute() {
    if (HasOutputs()) return ExecuteForOutputs();
    CommandResult result;
    Run(result, {});
}

void TPgSQLCommand::ExecuteBatch(int iterations, int offset) {
    CheckBatch(iterations + offset);
    CommandResult result;
    Run(result, {.Item = offset, .Items = iterations});
}

void TPgSQLCommand::BreakExec() { connection_.CancelQuery(); }
