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

// Whether values of the statement may be stored in columns. Functions have parameters of their own.
bool MayStore(TParsedSQLType type, std::string_view sql) {
    return !(type == qtSelect || type == qtSelectProc) || !EqualsNoCase(sql.substr(0, 6), "select");
}

// The server takes a kilobyte for each binary value. When a row has more of them than its heap keeps, it gives the memory back
// and fetches it again for each row, which may take ten times as long as the row itself.
constexpr std::size_t MaxBinaryColumns = 100;

// Asking about a longer one would cost more than reading its columns as texts.
constexpr std::size_t LongText = 16 * 1024;

// Numbers cost no more as texts. Since version 12 those of floats are exact.
bool IsShortText(std::uint32_t typeOid) { return IsNumberType(typeOid) || typeOid == oidBool; }

// Under which a statement is remembered whose parameters are declared with these types.
std::string_view KeyOf(const std::string& sql, std::span<const std::uint32_t> declaredTypes, std::string& memory) {
    if (declaredTypes.empty()) return sql;
    return memory = sql + '\0' + std::string(AsText(std::as_bytes(declaredTypes)));
}

// COMMIT, END or PREPARE TRANSACTION, when the server has answered ROLLBACK.
bool WantedToCommit(std::string_view sql) {
    TPgParser lexer(sql);
    lexer.SkipComments = true;
    std::string_view word;
    return lexer.GetNext(word) != kwRollback && !EqualsNoCase(word, "ABORT");
}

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

bool TPgSQLCommand::IsQuery() const { return IsDML() || parsed_->Type == qtSelect; }

bool TPgSQLCommand::ChangesData() const { return IsDML() && parsed_->Type != qtSelectProc; }

void TPgSQLCommand::CheckText() const {
    if (Trim(parsed_->Text).empty()) throw Exception("No SQL statement provided");
    if (parsed_->AsksForData) throw EPgError(TPgSeverity::sError, NoDataToCopy);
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

KnownStatement& TPgSQLCommand::Learn(const std::string& sql, const StatementDescription& description,
                                     std::vector<std::uint32_t> declaredTypes) const {
    KnownStatement statement;
    statement.CanHavePlan = IsQuery();
    for (const auto type : description.ParamTypes) {
        const auto wireType = connection_.GetTypes().GetWireType(type);
        statement.WireTypes.push_back(wireType);
        statement.HasMoney |= wireType == oidMoney;
        statement.CanHavePlan &= SurvivesCasts(wireType, MayStore(parsed_->Type, sql));
    }
    statement.ParamTypes = description.ParamTypes;
    statement.DeclaredTypes = std::move(declaredTypes);
    ChooseFormats(statement, description.Columns);
    std::string memory;
    const auto key = KeyOf(sql, statement.DeclaredTypes, memory);
    return connection_.GetKnownStatements().Learn(key, std::move(statement));
}

void TPgSQLCommand::ChooseFormats(KnownStatement& statement, const TPgSQLItemDescs& columns) const {
    auto& formats = statement.ResultFormats;
    const bool isWide = columns.size() > MaxBinaryColumns && connection_.VersionIsEqualOrHigher(12, 0);
    for (const auto& column : columns) {
        const bool isBinary = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).Binary;
        formats.push_back(isBinary && !(isWide && IsShortText(column.TypeOID)));
    }
    statement.FitsAnyColumns = std::ranges::adjacent_find(formats, std::not_equal_to()) == formats.end();
    if (statement.FitsAnyColumns && !formats.empty()) formats.resize(1);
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
        const auto declaredTypes = GetDeclaredTypes();
        auto description = Describe(request, nobody, parsed_->Text, declaredTypes);
        request->Run();
        Learn(parsed_->Text, description, declaredTypes);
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
            connection_.GetKnownStatements().Forget(sql);
        } else if (IsSimple()) {
            RunText(parsed_->Text, result);
        } else if (!RunKnown(parsed_->Text, result, options) && !RunUnasked(parsed_->Text, result, options)) {
            RunDescribed(parsed_->Text, result, options);
        }
        if (connection_.GetKnownStatements().HasPlans() && CallsSetConfig(parsed_->Text)) protocol.MeaningChanged();
        transaction.StatementDone();
        savepoint.Release();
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
    rowsAffected_ = rowsAffected;
    lastOid_ = connection_.LastInsertOID = result.LastInsertOID;
}

// The first values decide in which types the parameters are declared; none for most statements.
std::vector<std::uint32_t> TPgSQLCommand::GetOwnTypes(const KnownStatement& known, const std::string& sql, int item) const {
    const bool isStored = MayStore(parsed_->Type, sql);
    std::vector<std::uint32_t> types;
    for (std::size_t i = 0; i < parsed_->Bound.size(); ++i) {
        const auto type = GetOwnType(known.WireTypes[i], Params[parsed_->Bound[i]].GetItemValue(item), isStored);
        if (type == 0) continue;
        types.resize(parsed_->Bound.size());
        types[i] = type;
    }
    return types;
}

// In which the parameters are declared when the columns may have changed. Numbers keep their types: beside a column of other
// numbers the server would take them for one of those, and refuse 2.5 or 100000.
std::vector<std::uint32_t> TPgSQLCommand::GetLastingTypes(const KnownStatement& known, const std::string& sql, int item) const {
    auto types = known.DeclaredTypes;
    if (MayStore(parsed_->Type, sql)) return types;
    for (std::size_t i = 0; i < known.WireTypes.size(); ++i) {
        // A real would lose digits beside a double.
        if (known.WireTypes[i] == oidFloat4 || !IsNumber(Params[parsed_->Bound[i]].GetItemValue(item))) continue;
        types.resize(known.WireTypes.size());
        types[i] = known.ParamTypes[i];
    }
    return types;
}

// When the columns may have changed, formats that do not fit them are refused. That costs a round trip, but would cost an open
// transaction. And what has changed data must be readable, whatever the columns are by then. Any type has a text.
bool TPgSQLCommand::ReadsTexts(const KnownStatement& known) const {
    if (known.ResultFormats.empty()) return false;
    return ChangesData() || (!known.FitsAnyColumns && connection_.GetProtocol().TransactionStatus() != 'I');
}

// In most date styles a text names its time zone, and does not always tell the time. Older servers round floats.
bool TPgSQLCommand::AreTextsExact() const {
    return connection_.GetCodecSettings().DateStyle == TDateStyle::dsISO && connection_.VersionIsEqualOrHigher(12, 0);
}

// What is known of the statement, unless its next run needs to know how things are now.
TPgSQLCommand::Found TPgSQLCommand::FindKnown(const std::string& sql, const RunOptions& options, std::string& memory) const {
    if (!options.Portal.empty() || TakesLists(options)) return {};
    auto& statements = connection_.GetKnownStatements();
    auto* known = statements.Find(sql);
    if (!known || known->HasMoney) return {};
    if (ReadsTexts(*known) && !AreTextsExact()) return {};
    const bool isStored = MayStore(parsed_->Type, sql);
    for (std::size_t i = 0; i < parsed_->Bound.size(); ++i) {
        for (int item = options.Item; item < options.Item + options.Items; ++item) {
            if (!FitsAnyType(known->WireTypes[i], Params[parsed_->Bound[i]].GetItemValue(item), isStored)) return {};
        }
    }
    const auto ownTypes = options.Items == 1 ? GetOwnTypes(*known, sql, options.Item) : std::vector<std::uint32_t>();
    const auto key = KeyOf(sql, ownTypes, memory);
    return {ownTypes.empty() ? known : statements.Find(key), key};
}

void TPgSQLCommand::RunText(const std::string& sql, CommandResult& result) {
    PgRequest request(connection_.GetProtocol(), result);
    connection_.GetInternalTransaction().AddBegin(request);
    request.Query(sql);
    request.Run();
    result.Finish();
}

// False when nothing has run: the statement is not known, or not any more.
bool TPgSQLCommand::RunKnown(const std::string& sql, CommandResult& result, const RunOptions& options) {
    auto& protocol = connection_.GetProtocol();
    auto& statements = connection_.GetKnownStatements();
    std::string memory;
    const auto [known, key] = FindKnown(sql, options, memory);
    if (!known) return false;

    const char status = protocol.TransactionStatus();
    bool hasStarted = false;
    try {
        const auto plan = options.Items == 1 ? statements.UsePlan(key, *known) : KnownStatements::Plan();
        const auto question = statements.GetQuestion();
        std::vector<std::string> answer;
        PgRequest request(protocol, result);
        if (!question.empty()) request.Ask(question, answer);
        connection_.GetInternalTransaction().AddBegin(request);
        try {
            if (options.Items == 1) {
                if (!plan.IsParsed) request.Parse(plan.Name, sql, GetLastingTypes(*known, sql, options.Item));
                const bool isChecked = !plan.IsParsed && (!plan.Name.empty() || statements.IsCheckDue(*known));
                if (isChecked && !known->ParamTypes.empty()) request.DescribeStatement(plan.Name);
                AddStatement(request, plan.Name, *known, false, options, plan.Columns);
            } else {
                AddBatch(request, sql, *known, false, false, options);
            }
            const auto start = std::chrono::steady_clock::now();
            request.Run();
            if (plan.IsParsed) statements.PlanRan(*known, std::chrono::steady_clock::now() - start);
        } catch (...) {
            hasStarted = request.Bound() > 0;
            throw;
        }
        if (!question.empty()) statements.TakeAnswer(answer);
    } catch (...) {
        if (hasStarted || !MayComeFromKnowledge(std::current_exception())) throw;
        statements.Forget(key);
        const bool hasBegun = status == 'I' && protocol.TransactionStatus() == 'E';
        if (status == 'E' || protocol.IsBroken() || !(hasBegun || protocol.TransactionStatus() == status)) throw;
        // Nothing has run but the BEGIN that travelled along. It goes once more.
        if (hasBegun) QueryText(protocol, "ROLLBACK");
        result.Restart();
        return false;
    }
    result.Finish();
    // A plan casts values, and only those of the known types survive it. Without one their texts may not be the best any more.
    const bool hasOtherTypes = !result.ParamTypes.empty() && result.ParamTypes != known->ParamTypes;
    if (hasOtherTypes || result.HasOtherTypes) statements.Forget(key);
    return true;
}

// A new text without values need not be described when it just changes data, or is long and will hardly come again.
bool TPgSQLCommand::RunUnasked(const std::string& sql, CommandResult& result, const RunOptions& options) {
    const bool isWorthIt = ChangesData() || sql.size() > LongText;
    if (!isWorthIt || !AreTextsExact() || !parsed_->Bound.empty() || options.Items > 1 || !options.Portal.empty()) return false;
    RunText(sql, result);
    KnownStatement statement;
    statement.CanHavePlan = true;
    if (result.HasRows) statement.ResultFormats = {0};
    if (ChangesData()) connection_.GetKnownStatements().Learn(sql, std::move(statement));
    return true;
}

// Asks the server first what the parameters and columns are.
void TPgSQLCommand::RunDescribed(const std::string& sql, CommandResult& result, const RunOptions& options) {
    std::optional<PgRequest> request(std::in_place, connection_.GetProtocol(), result);
    std::vector<std::string> takesLists;
    if (TakesLists(options)) request->Ask(GetListQuery(), takesLists);
    connection_.GetInternalTransaction().AddBegin(*request);
    const auto describe = [&](std::vector<std::uint32_t> declaredTypes) {
        const auto description = Describe(request, result, sql, declaredTypes);
        return &Learn(sql, description, std::move(declaredTypes));
    };
    auto* known = describe(GetDeclaredTypes());
    if (options.Items > 1) {
        AddBatch(*request, sql, *known, true, takesLists == std::vector<std::string>{"t"}, options);
    } else {
        auto ownTypes = DescribeParamTypes ? std::vector<std::uint32_t>() : GetOwnTypes(*known, sql, options.Item);
        if (!ownTypes.empty()) known = describe(std::move(ownTypes));
        AddStatement(*request, "", *known, true, options);
    }
    request->Run();
    result.Finish();
}

void TPgSQLCommand::AddStatement(PgRequest& request, std::string_view name, const KnownStatement& known, bool isSure,
                                 const RunOptions& options, std::shared_ptr<DescribedColumns> columns) const {
    const auto settings = connection_.GetCodecSettings();
    ParamBinder binder(Params, parsed_->Bound, known.WireTypes, isSure, settings);
    binder.Bind(request, options.Portal, name, GetResultFormats(known, isSure, options), options.Item);
    request.DescribePortal(options.Portal, options.SharesFields && !options.AllAsText ? std::move(columns) : nullptr);
    request.Execute(options.Portal, options.RowLimit);
}

std::span<const std::int16_t> TPgSQLCommand::GetResultFormats(const KnownStatement& known, bool isSure,
                                                              const RunOptions& options) const {
    static constexpr std::int16_t text[] = {0};
    return options.AllAsText || (!isSure && ReadsTexts(known)) ? std::span(text) : std::span(known.ResultFormats);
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
