#include "pg/statement/Command.h"

#include <algorithm>
#include <array>

#include "net/Socket.h"
#include "pg/format/Encoders.h"
#include "pg/protocol/TextQuery.h"
#include "pg/session/Connection.h"
#include "pg/session/KnownStatements.h"
#include "pg/session/PlanText.h"
#include "pg/statement/Bind.h"
#include "pg/statement/BlobParams.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/StatementTypes.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"
#include "runtime/TimeLimit.h"
#include "sql/PgDialect.h"

using enum TParsedSQLType;

namespace {

// An error before anything has run may come from what was known of the statement and is no longer true: a column more, a type
// that is gone (which is an internal error), does not fit or has other checks, a plan that was dropped.
bool MayComeFromKnowledge(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        const std::string_view code = error.ErrorCode;
        return code == "08P01" || code == "26000" || code == "0A000" || code == "XX000" || code.starts_with("22") ||
               code.starts_with("23") || code.starts_with("42");
    } catch (const EConvertError&) {
        return true;
    } catch (...) {
        return false;
    }
}

// Under which a statement is remembered whose parameters are declared with these types.
std::string KeyOf(const std::string& sql, std::span<const std::uint32_t> declaredTypes) {
    return declaredTypes.empty() ? sql : sql + '\0' + std::string(AsText(std::as_bytes(declaredTypes)));
}

// COMMIT, END or PREPARE TRANSACTION, when the server has answered ROLLBACK.
bool WantedToCommit(std::string_view sql) {
    TPgParser lexer(sql);
    lexer.SkipComments = true;
    std::string_view word;
    return lexer.GetNext(word) != kwRollback && !EqualsNoCase(word, "ABORT");
}

// The server cannot tell the type of "$2", which the program has not written.
EPgError NameMarker(const EPgError& error, const ParsedSql& sql) {
    std::string message = error.what();
    const auto dollar = message.find('$');
    const auto number = std::strtoul(message.c_str() + std::min(dollar, message.size() - 1) + 1, nullptr, 10);
    if (dollar != message.npos && number - 1 < sql.Bound.size()) {
        const auto& name = sql.Params[static_cast<std::size_t>(sql.Bound[number - 1])];
        const auto marker = name == 'p' + std::to_string(number) ? std::string("?") : ':' + name;
        message += ". Write its type behind the marker, such as " + marker + "::int";
    }
    return EPgError(error.Severity, error.ErrorCode, message, error.DetailMsg, error.Hint, error.CallStack, error.FileName,
                    error.ProcedureName, error.Position, error.LineNumber);
}

// A statement that is refused for good leaves them in the failed transaction. No program has others of these names.
constexpr std::string_view TrialPortal = "a trial of the driver";
constexpr std::string_view BeginTrial = "SAVEPOINT \"a trial of the driver\"";
constexpr std::string_view EndTrial = "RELEASE SAVEPOINT \"a trial of the driver\"";
constexpr std::string_view UndoTrial =
    "ROLLBACK TO SAVEPOINT \"a trial of the driver\"; RELEASE SAVEPOINT \"a trial of the driver\"";

// A batch that takes several round trips may fail in the middle. An open transaction then goes on as if it had never begun.
class BatchSavepoint {
public:
    BatchSavepoint(TPgSQLTransaction& transaction, bool isWanted) : transaction_(transaction), isSet_(isWanted) {
        if (isSet_) transaction_.Savepoint(Name);
    }
    ~BatchSavepoint() {
        try {
            if (isSet_) transaction_.RollbackToSavepoint(Name);
        } catch (const std::exception&) {
            // The session is lost, and the transaction with it.
        }
    }
    void Release() {
        if (std::exchange(isSet_, false)) transaction_.ReleaseSavepoint(Name);
    }

private:
    static constexpr std::string_view Name = "savepoint_bu";

    TPgSQLTransaction& transaction_;
    bool isSet_;
};

}  // namespace

// The result of a run

void CommandResult::Restart() {
    RowsAffected = LastInsertOID = 0;
    HasRows = HasOtherTypes = IsSuspended = false;
    Description.reset();
}

void CommandResult::OnFields(const TPgSQLItemDescs& fields) {
    HasRows = true;
    if (Description && Description->Columns.empty()) Description->Columns = fields;
}

void CommandResult::OnComplete(const CommandTag& tag) {
    // CREATE TABLE AS says SELECT too, but has no rows to show.
    const bool hasOnlyRead = HasRows && tag.CommandName == "SELECT";
    if (tag.RowsAffected && !hasOnlyRead) RowsAffected += *tag.RowsAffected;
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
    if (parsed_->AsksForData) throw EPgError(TPgSeverity::sError, NoDataToCopy);
    if (parsed_->HasSeveralStatements && !parsed_->Bound.empty())
        throw Exception("Several statements in one text take no values");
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

StatementDescription TPgSQLCommand::Describe(std::optional<PgRequest>& request, ResultHandler& handler, const std::string& sql,
                                             std::span<const std::uint32_t> declaredTypes) const {
    auto description = request->Describe(sql, declaredTypes);
    if (description.ParamTypes.size() != parsed_->Bound.size()) {
        const bool takesNone = description.ParamTypes.empty();
        throw Exception(std::string("Invalid parameters specified") +
                        (takesNone ? ": a statement of this kind takes none. Its values must stand in the text" : ""));
    }
    auto& types = connection_.GetTypes();
    auto oids = description.ParamTypes;
    for (const auto& column : description.Columns) oids.push_back(column.TypeOID);
    const auto needsLookUp = [&](auto type) { return types.NeedsLookUp(type) || types.GetRowType(type); };
    const auto isMoney = [&](auto type) { return types.GetWireType(type) == oidMoney; };
    if (std::ranges::any_of(oids, needsLookUp) || std::ranges::any_of(oids, isMoney)) {
        request->Run();
        request.reset();
        LookUpTypes(connection_, oids);
        if (std::ranges::any_of(oids, isMoney)) connection_.ReadMoneyUnit();
        request.emplace(connection_.GetProtocol(), handler);
        request->Parse("", sql, description.ParamTypes);
    }
    return description;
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
        CommandResult nobody;
        std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), nobody);
        connection_.GetInternalTransaction().AddBegin(*request);
        auto description = Describe(request, nobody, parsed_->Text, GetDeclaredTypes());
        request->Run();
        if (!DescribeParamTypes) Remember(StatementTypes(*parsed_, Params, connection_).Learn(description));
        columns_ = std::move(description.Columns);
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
    if (options.Items == 0) return Finished(result, 0);
    auto& protocol = connection_.GetProtocol();
    auto& transaction = connection_.GetInternalTransaction();
    const auto lock = protocol.Lock();
    const bool begins = transaction.BeginStatement();
    const bool hasFailed = protocol.TransactionStatus() == 'E';
    rowsAffected_ = 0;
    try {
        const TimeLimit limit(AfterSeconds(CommandTimeout));
        const BlobParams blobs(Params, connection_);
        const auto valueCount = static_cast<std::size_t>(options.Items) * parsed_->Bound.size();
        BatchSavepoint savepoint(transaction, valueCount > MaxParameters && protocol.TransactionStatus() == 'T');
        if (parsed_->HasDollarMarkers || !options.Cursor.empty() || DescribeParamTypes) {
            auto sql = parsed_->HasDollarMarkers ? WriteValuesIntoSQL(options.Item) : parsed_->Text;
            if (!options.Cursor.empty()) sql.insert(0, "DECLARE \"" + options.Cursor + "\" CURSOR WITH HOLD FOR ");
            IsSimple() ? RunText(sql, result) : RunDescribed(sql, result, options);
        } else if (IsSimple()) {
            RunText(parsed_->Text, result);
        } else if (!RunAtOnce(result, options)) {
            RunDescribed(parsed_->Text, result, options);
        }
        if (CallsSetConfig(parsed_->Text)) protocol.MeaningChanged();
        transaction.StatementDone();
        savepoint.Release();
        if (hasFailed && result.IsRolledBack && WantedToCommit(parsed_->Text)) transaction.RaiseRolledBack();
    } catch (const EPgError& error) {
        Finished(result, 0);
        transaction.StatementFailed(begins);
        if (error.ErrorCode == "42P18" || error.ErrorCode == "42P08") connection_.ProcessPgError(NameMarker(error, *parsed_));
        if (!connection_.OnError) throw;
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
    rowsAffected_ = rowsAffected;
    lastOid_ = connection_.LastInsertOID = result.LastInsertOID;
}

void TPgSQLCommand::Remember(KnownStatement known) const {
    const auto key = KeyOf(parsed_->Text, known.DeclaredTypes);
    connection_.GetKnownStatements().Learn(key, std::move(known));
}

void TPgSQLCommand::Forget(const KnownStatement& known) const {
    connection_.GetKnownStatements().Forget(KeyOf(parsed_->Text, known.DeclaredTypes));
}

// What is known of the statement, or `unknown` when it is new. Nothing when the server must be asked before it runs.
KnownStatement* TPgSQLCommand::FindKnown(const StatementTypes& types, const RunOptions& options, KnownStatement& unknown) const {
    if (!options.Portal.empty() || TakesLists(options)) return nullptr;
    auto& statements = connection_.GetKnownStatements();
    auto* known = statements.Find(parsed_->Text);
    if (!known) {
        if (options.Items > 1 || !types.CanGoUnknown(options.Item)) return nullptr;
        unknown = types.GetUnknown();
        return &unknown;
    }
    if (!types.CanGoUnasked(*known, options.Item, options.Items)) return nullptr;
    const auto ownTypes = options.Items == 1 ? types.GetOwnTypes(*known, options.Item) : std::vector<std::uint32_t>();
    return ownTypes.empty() ? known : statements.Find(KeyOf(parsed_->Text, ownTypes));
}

void TPgSQLCommand::RunText(const std::string& sql, CommandResult& result) {
    PgRequest request(connection_.GetProtocol(), result);
    connection_.GetInternalTransaction().AddBegin(request);
    request.Query(sql);
    connection_.GetProtocol().NextSetting = parsed_->HasSeveralStatements ? SettingKind::Any : GetSettingKind(sql);
    request.Run();
    result.Finish();
}

// In one round trip. False when nothing has run, because the server must be asked about the statement first.
bool TPgSQLCommand::RunAtOnce(CommandResult& result, const RunOptions& options) {
    const StatementTypes types(*parsed_, Params, connection_);
    KnownStatement unknown;
    auto* const known = FindKnown(types, options, unknown);
    if (!known) return false;

    auto& protocol = connection_.GetProtocol();
    auto& plans = connection_.GetKnownStatements().Plans;
    const char status = protocol.TransactionStatus();
    const bool isNew = known == &unknown, mayBeRefused = isNew && types.MayBeRefused(options.Item);
    const auto plan = known->CanHavePlan && options.Items == 1 ? plans.Choose(known->Plan) : ServerPlans::Use();

    PgRequest request(protocol, result);
    plans.Functions.Ask(request);
    connection_.GetInternalTransaction().AddBegin(request);
    try {
        if (options.Items > 1) {
            AddBatch(request, types, *known, false, false, options);
        } else if (isNew) {
            AddNew(request, types, unknown, mayBeRefused && status == 'T', options);
        } else {
            AddKnown(request, types, *known, plan, options);
        }
    } catch (const EConvertError&) {
        Forget(*known);  // by now another type may take the value
        return false;
    }
    const auto start = std::chrono::steady_clock::now();
    const auto failure = request.TryRun();
    plans.Functions.TakeAnswer();
    if (failure) {
        const bool isHopeless = isNew && !(mayBeRefused && result.Description);
        if (request.Bound() > 0 || isHopeless || !MayComeFromKnowledge(failure)) std::rethrow_exception(failure);
        if (!isNew) Forget(*known);
        if (!UndoAttempt(status, isNew)) std::rethrow_exception(failure);
        result.Restart();
        return false;
    }
    plans.HasRun(known->Plan, plan, std::chrono::steady_clock::now() - start);
    result.Finish();
    // A plan casts values, and only those of the known types survive it. Without one their texts may not be the best any more.
    if (result.Description && (isNew || result.Description->ParamTypes != known->ParamTypes)) {
        Remember(types.Learn(*result.Description, known->DeclaredTypes));
    } else if (result.HasOtherTypes) {
        Forget(*known);
    }
    return true;
}

void TPgSQLCommand::AddKnown(PgRequest& request, const StatementTypes& types, KnownStatement& known, const ServerPlans::Use& plan,
                             const RunOptions& options) const {
    if (!plan.IsParsed) {
        request.Parse(plan.Name, parsed_->Text, types.GetLastingTypes(known, options.Item));
        if (!plan.Name.empty() || known.IsCheckDue()) request.DescribeStatement(plan.Name);
    }
    Bind(request, "", plan.Name, types, known, false, options);
    request.DescribePortal("", options.SharesFields && !options.AllAsText ? plan.Columns : nullptr);
    request.Execute("");
}

// Values that may be refused must not cost an open transaction. So they are tried in a part of it, which ends before the
// statement runs.
void TPgSQLCommand::AddNew(PgRequest& request, const StatementTypes& types, const KnownStatement& unknown, bool isTrial,
                           const RunOptions& options) const {
    const std::string portal(isTrial ? TrialPortal : "");
    if (isTrial) request.Prelude(BeginTrial);
    request.Parse("", parsed_->Text);
    request.DescribeStatement("");
    Bind(request, portal, "", types, unknown, false, options);
    if (isTrial) {
        request.Prelude(EndTrial);
        connection_.GetProtocol().ClosePortalLater(portal);
    }
    request.Execute(portal);
}

// Makes a transaction as it was before a statement that has not run. False when it cannot be saved.
bool TPgSQLCommand::UndoAttempt(char status, bool wasTrial) const {
    auto& protocol = connection_.GetProtocol();
    if (protocol.IsBroken() || status == 'E') return false;
    if (protocol.TransactionStatus() == status) return true;
    if (status == 'I') {
        QueryText(protocol, "ROLLBACK");  // of the BEGIN that travelled along. It goes once more
    } else if (wasTrial) {
        QueryText(protocol, UndoTrial);
    }
    return status == 'I' || wasTrial;
}

// Asks the server first what the parameters and columns are.
void TPgSQLCommand::RunDescribed(const std::string& sql, CommandResult& result, const RunOptions& options) {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result);
    std::vector<std::string> takesLists;
    if (TakesLists(options)) request->Ask(GetListQuestion(*parsed_), takesLists);
    connection_.GetInternalTransaction().AddBegin(*request);

    const StatementTypes types(*parsed_, Params, connection_);
    const auto describe = [&](std::vector<std::uint32_t> declaredTypes) {
        auto known = types.Learn(Describe(request, result, sql, declaredTypes), declaredTypes);
        if (!DescribeParamTypes && &sql == &parsed_->Text) Remember(known);
        return known;
    };
    auto known = describe(GetDeclaredTypes());
    if (options.Items > 1) {
        AddBatch(*request, types, known, true, takesLists == std::vector<std::string>{"t"}, options);
    } else {
        auto ownTypes = DescribeParamTypes ? std::vector<std::uint32_t>() : types.GetOwnTypes(known, options.Item);
        if (!ownTypes.empty()) known = describe(std::move(ownTypes));
        Bind(*request, options.Portal, "", types, known, true, options);
        request->DescribePortal(options.Portal);
        request->Execute(options.Portal, options.RowLimit);
    }
    request->Run();
    result.Finish();
}

void TPgSQLCommand::Bind(PgRequest& request, std::string_view portal, std::string_view statement, const StatementTypes& types,
                         const KnownStatement& known, bool isSure, const RunOptions& options) const {
    static constexpr std::int16_t text[] = {0};
    const auto settings = connection_.GetCodecSettings();
    const auto formats = options.AllAsText ? std::span(text) : types.GetResultFormats(known, isSure);
    ParamBinder(Params, parsed_->Bound, known.WireTypes, isSure, settings)
        .Bind(request, portal, statement, formats, options.Item);
}

void TPgSQLCommand::TellExecuted(const std::function<void()>& run) {
    if (!OnExecuted) return run();
    try {
        run();
    } catch (...) {
        OnExecuted(false);
        throw;
    }
    OnExecuted(true);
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
