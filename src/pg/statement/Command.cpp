#include "pg/statement/Command.h"

#include <algorithm>
#include <array>

#include "net/Socket.h"
#include "pg/format/Encoders.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/session/KnownStatements.h"
#include "pg/statement/Bind.h"
#include "pg/statement/BlobParams.h"
#include "pg/statement/PlanText.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"
#include "runtime/TimeLimit.h"
#include "sql/PgDialect.h"

using enum TParsedSQLType;

namespace {

// Whatever else runs may have changed tables, types or the search path.
bool KeepsMeaning(std::string_view command) {
    constexpr std::array commands = {"SELECT", "INSERT", "UPDATE",   "DELETE",    "MERGE",   "COPY", "FETCH",  "BEGIN",
                                     "START",  "COMMIT", "ROLLBACK", "SAVEPOINT", "RELEASE", "SHOW", "DECLARE"};
    return std::ranges::find(commands, command) != commands.end();
}

// What an error before the first row may come from.
enum class Cause {
    Plan,   // the one that the server has kept is gone, or returns other columns now
    Types,  // a changed table
    Other,  // such as a cancelled wait: the statement must not start again
};

Cause FindCause(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        const std::string_view code = error.ErrorCode;
        if (code == "26000" || code == "0A000") return Cause::Plan;
        // A type that is gone is an internal error.
        const bool isOfTypes = code == "08P01" || code == "XX000" || code.starts_with("22") || code.starts_with("42");
        return isOfTypes ? Cause::Types : Cause::Other;
    } catch (const EConvertError&) {
        return Cause::Types;
    } catch (...) {
        return Cause::Other;
    }
}

// Such a text cannot change data, unless it calls functions.
bool IsPlainSelect(TParsedSQLType type, std::string_view sql) {
    return type == qtSelect && EqualsNoCase(sql.substr(0, 6), "select");
}

std::vector<std::uint32_t> Repeat(const std::vector<std::uint32_t>& types, int times) {
    std::vector<std::uint32_t> result;
    for (; times > 0; --times) result.insert(result.end(), types.begin(), types.end());
    return result;
}

// COMMIT, END or PREPARE TRANSACTION, when the server has answered ROLLBACK.
bool WantedToCommit(std::string_view sql) {
    TPgParser lexer(sql);
    lexer.SkipComments = true;
    std::string_view word;
    return lexer.GetNext(word) != kwRollback && !EqualsNoCase(word, "ABORT");
}

class Description final : public ResultHandler {
public:
    void OnParameters(std::vector<std::uint32_t> typeOids) override { Statement.ParamTypes = std::move(typeOids); }
    void OnFields(const TPgSQLItemDescs& fields) override { Statement.Columns = fields; }
    void OnRows(RowBatch& rows) override {
        std::span<const std::byte> row;
        rows.Next(row);
        WireReader reader(row), value;
        if (reader.ReadWord() == 1 && reader.ReadValue(value)) ProcessID = value.ReadInt32();
    }

    KnownStatement Statement;
    std::int32_t ProcessID = 0;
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
    if (tag.CommandName == "ROLLBACK") IsRolledBack = true;
    LastInsertOID = tag.LastInsertOID;
    IsSuspended = false;
}

// Text

void TPgSQLCommand::SetSQL(std::string_view text) {
    SetSQL(std::make_shared<ParsedSql>(ParseSql(text, MergeParamsByName, true, connection_.HasEscapesInTexts())),
           std::string(text));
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
    // The server would find other texts and markers in the statement.
    if (parsed_->HasEscapes != connection_.HasEscapesInTexts() && parsed_->Text.find('\\') != std::string::npos) {
        throw Exception("The setting standard_conforming_strings has changed. Set the statement again");
    }
    if (parsed_->Type == qtCursor && !connection_.GetInternalTransaction().GetInTransaction()) {
        throw Exception("Active transaction is required for operations with REFCURSOR");
    }
}

// The simple protocol takes what the extended one refuses: several statements. For a text without parameters and typed rows it
// also saves asking what they are.
bool TPgSQLCommand::IsSimple() const {
    if (!parsed_->Bound.empty()) return false;
    const auto type = parsed_->Type;
    return parsed_->HasSeveralStatements || parsed_->HasDollarQuotes || type == qtUnknown || type == qtExecuteBlock;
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

KnownStatement& TPgSQLCommand::Describe(const std::string& sql) {
    auto& statements = connection_.GetKnownStatements();
    Description description;
    {
        PgRequest request(connection_.GetProtocol(), description);
        request.Parse("", sql, GetDeclaredTypes());
        request.DescribeStatement("");
        // Older servers do not renew their plans whenever they must.
        const bool asksForProcess = !statements.KnowsProcess() && connection_.VersionIsEqualOrHigher(9, 3);
        if (asksForProcess) {
            request.Parse("", "SELECT pg_catalog.pg_backend_pid()");
            request.Bind();
            request.Execute("");
        }
        request.Run();
        if (asksForProcess) statements.SetProcess(description.ProcessID == connection_.GetProcessID());
    }

    auto& statement = description.Statement;
    if (statement.ParamTypes.size() != parsed_->Bound.size()) throw Exception("Invalid parameters specified");
    auto oids = statement.ParamTypes;
    for (const auto& column : statement.Columns) oids.push_back(column.TypeOID);
    LookUpTypes(connection_, oids);
    const auto isMoney = [&](auto type) { return connection_.GetTypes().GetWireType(type) == oidMoney; };
    if (std::ranges::any_of(oids, isMoney)) connection_.ReadMoneyUnit();
    const bool stores = !IsPlainSelect(parsed_->Type, sql);
    for (const auto type : statement.ParamTypes) {
        const auto wireType = connection_.GetTypes().GetWireType(type);
        statement.WireTypes.push_back(wireType);
        statement.HasMoney |= wireType == oidMoney;
        const bool isNamed = DescribeParamTypes || wireType == oidMoney || SurvivesCasts(wireType, stores);
        statement.DeclaredTypes.push_back(isNamed ? type : 0);
    }
    const bool isDeclared = std::ranges::find(statement.DeclaredTypes, 0) == statement.DeclaredTypes.end();
    const bool isQuery = IsDML() || parsed_->Type == qtSelect || parsed_->Type == qtSelectProc;
    statement.CanKeepPlan = isQuery && isDeclared && !statement.HasMoney && !NamesTheMoment(sql);
    statement.CallsFunctions = CallsFunctions(sql);

    if (parsed_->Type == qtSelect || parsed_->Type == qtSelectProc) {
        for (const auto& column : statement.Columns) {
            const bool isBinary = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).Binary;
            statement.ResultFormats.push_back(isBinary);
            statement.FitsAnyColumns &= isBinary;
        }
    } else {
        // What has changed data must be readable, even when the table has new columns by then. Any type has a text.
        statement.ResultFormats = {0};
        // But in most date styles a text names its time zone, and there are several of the same name.
        const auto namesZone = [](const auto& column) { return column.TypeOID == oidTimeStampTZ; };
        if (connection_.GetCodecSettings().DateStyle != TDateStyle::dsISO && std::ranges::any_of(statement.Columns, namesZone)) {
            statement.ResultFormats.clear();
            for (const auto& column : statement.Columns) statement.ResultFormats.push_back(namesZone(column));
            statement.FitsAnyColumns = false;
        }
    }
    return statements.Learn(sql, std::move(statement));
}

std::vector<std::uint32_t> TPgSQLCommand::GetDeclaredTypes() const {
    std::vector<std::uint32_t> types;
    if (!DescribeParamTypes) return types;
    for (const int index : parsed_->Bound) {
        if (index >= Params.Count()) throw Exception("Invalid parameters specified");
        types.push_back(GetTypeOid(Params[index].DataType, Params[index].SubDataType));
    }
    return types;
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
    const bool begins = transaction.BeginStatement();
    const bool hasFailed = protocol.TransactionStatus() == 'E';
    rowsAffected_ = 0;
    try {
        const TimeLimit limit(AfterSeconds(CommandTimeout));
        const BlobParams blobs(Params, connection_);
        if (parsed_->HasDollarMarkers || !options.Cursor.empty() || DescribeParamTypes) {
            auto sql = parsed_->HasDollarMarkers ? WriteValuesIntoSQL(options.Item) : parsed_->Text;
            if (!options.Cursor.empty()) sql.insert(0, "DECLARE \"" + options.Cursor + "\" CURSOR WITH HOLD FOR ");
            connection_.GetKnownStatements().Forget(sql);
            RunPrepared(sql, result, options);
            connection_.GetKnownStatements().Forget(sql);
        } else {
            RunPrepared(parsed_->Text, result, options);
        }
        if (hasFailed && result.IsRolledBack && WantedToCommit(parsed_->Text)) transaction.RaiseRolledBack();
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
    if (result.ChangesMeaning) connection_.GetKnownStatements().MeaningChanged();
    rowsAffected_ = rowsAffected;
    lastOid_ = connection_.LastInsertOID = result.LastInsertOID;
}

// Asks the server what the parameters and columns are, unless that is known from an earlier run.
void TPgSQLCommand::RunPrepared(const std::string& sql, CommandResult& result, const RunOptions& options) {
    auto& protocol = connection_.GetProtocol();
    auto& statements = connection_.GetKnownStatements();
    const char status = protocol.TransactionStatus();
    if (status == 'I') statements.TransactionEnded();
    if (IsSimple()) return Send(sql, nullptr, result, options);

    // Column formats that no longer fit are refused. That costs a round trip, but in a transaction it would cost the transaction.
    auto* known = statements.Find(sql);
    if (known && (known->HasMoney || (!known->FitsAnyColumns && status != 'I'))) known = nullptr;
    if (!known) return Send(sql, &Describe(sql), result, options);

    std::exception_ptr failure;
    try {
        return Send(sql, known, result, options);
    } catch (...) {
        failure = std::current_exception();
    }
    if (result.HasStarted && !result.IsOutdated) std::rethrow_exception(failure);
    const auto old = statements.Forget(sql);
    const bool canReadAgain = IsPlainSelect(parsed_->Type, sql) && !old.CallsFunctions && options.Portal.empty();
    if (result.IsOutdated && canReadAgain && protocol.TransactionStatus() != 'E') {
        result.Restart();
        return Send(sql, &Describe(sql), result, options);
    }
    const auto cause = FindCause(failure);
    const bool hasBegun = status == 'I' && protocol.TransactionStatus() == 'E';
    const bool canRunAgain =
        !result.HasStarted && status != 'E' && !protocol.IsBroken() && (hasBegun || protocol.TransactionStatus() == status);
    if (canRunAgain && cause != Cause::Other) {
        // Nothing has run but the BEGIN that travelled along. It goes once more.
        if (hasBegun) QueryText(protocol, "ROLLBACK");
        if (auto& fresh = Describe(sql); hasBegun || cause == Cause::Plan || !fresh.HasSameTypes(old)) {
            result.Restart();
            return Send(sql, &fresh, result, options);
        }
    }
    std::rethrow_exception(failure);
}

void TPgSQLCommand::Send(const std::string& sql, KnownStatement* known, CommandResult& result, const RunOptions& options) {
    {
        PgRequest request(connection_.GetProtocol(), result);
        try {
            connection_.GetInternalTransaction().AddBegin(request);
            if (known) {
                AddStatement(request, sql, *known, options);
            } else {
                request.Query(sql);
            }
            if (!known || known->CallsFunctions) connection_.GetKnownStatements().FunctionCalled();
            request.Run();
        } catch (...) {
            result.HasStarted = request.Bound() > 0;
            throw;
        }
    }
    result.HasStarted = true;
    result.Finish();
}

void TPgSQLCommand::AddStatement(PgRequest& request, const std::string& sql, KnownStatement& known,
                                 const RunOptions& options) const {
    ParamBinder binder(Params, *parsed_, known, connection_.GetCodecSettings(), options.AllAsText);
    if (options.Items == 1) {
        const auto plan = connection_.GetKnownStatements().UsePlan(known, connection_.GetProtocol().TransactionStatus());
        if (!plan.IsParsed) request.Parse(plan.Name, sql, known.DeclaredTypes);
        binder.Bind(request, options.Portal, plan.Name, options.Item);
        request.DescribePortal(options.Portal, options.SharesFields && !options.AllAsText ? plan.Columns : nullptr);
        return request.Execute(options.Portal, options.RowLimit);
    }
    int parsedRows = 0;
    for (int done = 0; done < options.Items; done += parsedRows) {
        const int rows = std::min(GetListRows(), options.Items - done);
        if (rows == 1 && parsedRows != 1) {
            request.Parse("", sql, known.DeclaredTypes);
        } else if (rows != parsedRows) {
            request.Parse("", RepeatValues(rows), Repeat(known.DeclaredTypes, rows));
        }
        binder.Bind(request, "", "", options.Item + done, rows);
        if (done == 0) request.DescribePortal("");
        request.Execute("");
        parsedRows = rows;
    }
}

void TPgSQLCommand::TellExecuted(const std::function<void()>& run) {
    try {
        run();
    } catch (...) {
        if (OnExecuted) OnExecuted(false);
        throw;
    }
    if (OnExecuted) OnExecuted(true);
}

void TPgSQLCommand::Execute() {
    TellExecuted([this] {
        if (HasOutputs()) return ExecuteForOutputs();
        CommandResult result;
        Run(result, {});
    });
}

void TPgSQLCommand::ExecuteBatch(int iterations, int offset) {
    TellExecuted([=, this] {
        CheckBatch(iterations + offset);
        CommandResult result;
        Run(result, {.Item = offset, .Items = iterations});
    });
}

void TPgSQLCommand::BreakExec() { connection_.CancelQuery(); }
