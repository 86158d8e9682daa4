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

// An error before anything has run may come from what was known of the statement and is no longer true: a column more, a type
// that is gone (which is an internal error) or does not fit, a plan that was dropped.
bool MayComeFromKnowledge(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        const std::string_view code = error.ErrorCode;
        return code == "08P01" || code == "26000" || code == "0A000" || code == "XX000" || code.starts_with("22") ||
               code.starts_with("42");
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

class Description final : public ResultHandler {
public:
    void OnParameters(std::vector<std::uint32_t> typeOids) override { Statement.ParamTypes = std::move(typeOids); }
    void OnFields(const TPgSQLItemDescs& fields) override { Statement.Columns = fields; }
    void OnRows(RowBatch& rows) override {
        std::span<const std::byte> row;
        rows.Next(row);
        WireReader reader(row), value;
        for (int i = reader.ReadWord(); i > 0 && reader.ReadValue(value); --i) Facts.push_back(value.ReadInt32());
    }

    KnownStatement Statement;
    std::vector<std::int32_t> Facts;  // the answers to other questions
};

}  // namespace

// The result of a run

void CommandResult::Restart() {
    RowsAffected = LastInsertOID = 0;
    HasRows = IsSuspended = HasStarted = false;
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

bool TPgSQLCommand::IsQuery() const { return IsDML() || parsed_->Type == qtSelect || parsed_->Type == qtSelectProc; }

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

KnownStatement& TPgSQLCommand::Describe(const std::string& sql, std::vector<std::uint32_t> declaredTypes, bool forList) {
    auto& statements = connection_.GetKnownStatements();
    auto& protocol = connection_.GetProtocol();
    Description description;
    {
        PgRequest request(protocol, description);
        // In the same transaction as the run, whose locks keep the tables as they are.
        connection_.GetInternalTransaction().AddBegin(request);
        const auto ask = [&](std::string_view question) {
            request.Parse("", question);
            request.Bind();
            request.Execute("");
        };
        // Older servers do not tell whether anything was written.
        const bool asksForFacts = statements.NeedsFacts() && connection_.VersionIsEqualOrHigher(10, 0);
        if (asksForFacts) ask(KnownStatements::FactsQuery);
        if (forList) ask(GetListQuery());
        request.Parse("", sql, declaredTypes);
        request.DescribeStatement("");
        request.Run();
        const auto& facts = description.Facts;
        if (facts.size() != (asksForFacts ? 2u : 0u) + forList) RaiseUnexpectedResponse();
        if (asksForFacts) statements.SetFacts(facts[0] == connection_.GetProcessID(), KnownStatements::Functions(facts[1]));
        description.Statement.TakesLists = forList && facts.back() != 0;
    }

    auto& statement = description.Statement;
    if (statement.ParamTypes.size() != parsed_->Bound.size()) {
        const bool takesNone = statement.ParamTypes.empty();
        throw Exception(std::string("Invalid parameters specified") +
                        (takesNone ? ": a statement of this kind takes none. Its values must stand in the text" : ""));
    }
    statement.UnnamedStatement = protocol.GetUnnamedStatement();
    auto oids = statement.ParamTypes;
    for (const auto& column : statement.Columns) oids.push_back(column.TypeOID);
    LookUpTypes(connection_, oids);
    const auto isMoney = [&](auto type) { return connection_.GetTypes().GetWireType(type) == oidMoney; };
    if (std::ranges::any_of(oids, isMoney)) connection_.ReadMoneyUnit();
    statement.MayWrite = IsDML();
    statement.MaySetPath = CallsSetConfig(sql);
    statement.CanKeepPlan = IsQuery() && sql.size() <= KnownStatements::MaxTextSize && !NamesTheMoment(sql);
    for (const auto type : statement.ParamTypes) {
        const auto wireType = connection_.GetTypes().GetWireType(type);
        statement.WireTypes.push_back(wireType);
        statement.HasMoney |= wireType == oidMoney;
        statement.CanKeepPlan &= SurvivesCasts(wireType, MayStore(parsed_->Type, sql));
    }
    statement.DeclaredTypes = std::move(declaredTypes);
    ChooseFormats(statement);
    std::string memory;
    const auto key = KeyOf(sql, statement.DeclaredTypes, memory);
    return statements.Learn(key, std::move(statement));
}

void TPgSQLCommand::ChooseFormats(KnownStatement& statement) const {
    if (parsed_->Type == qtSelect || parsed_->Type == qtSelectProc) {
        const bool isWide = statement.Columns.size() > MaxBinaryColumns && connection_.VersionIsEqualOrHigher(12, 0);
        for (const auto& column : statement.Columns) {
            const bool isBinary = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).Binary;
            statement.ResultFormats.push_back(isBinary && !(isWide && IsShortText(column.TypeOID)));
        }
        const auto& formats = statement.ResultFormats;
        statement.FitsAnyColumns = std::ranges::adjacent_find(formats, std::not_equal_to()) == formats.end();
        if (statement.FitsAnyColumns && !formats.empty()) statement.ResultFormats.resize(1);
        return;
    }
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
        columns_ = Describe(parsed_->Text, GetDeclaredTypes()).Columns;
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
            connection_.GetKnownStatements().Forget(sql);
            RunPrepared(sql, result, options);
            connection_.GetKnownStatements().Forget(sql);
        } else {
            RunPrepared(parsed_->Text, result, options);
        }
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
    if (result.EndsTransaction) connection_.GetKnownStatements().TransactionEnded();
    if (result.ChangesMeaning) connection_.GetKnownStatements().MeaningChanged();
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

// What is known of the statement, unless its next run needs to know how things are now.
KnownStatement* TPgSQLCommand::FindKnown(const std::string& sql, const RunOptions& options) const {
    if (DescribeParamTypes || !options.Portal.empty() || options.Items >= ListRows) return nullptr;
    auto* known = connection_.GetKnownStatements().Find(sql);
    // Column formats that no longer fit are refused. That costs a round trip, but in a transaction it would cost the transaction.
    const bool isIdle = connection_.GetProtocol().TransactionStatus() == 'I';
    if (!known || known->HasMoney || (!known->FitsAnyColumns && !isIdle)) return nullptr;
    const bool isStored = MayStore(parsed_->Type, sql);
    for (std::size_t i = 0; i < parsed_->Bound.size(); ++i) {
        for (int item = options.Item; item < options.Item + options.Items; ++item) {
            if (!FitsAnyType(known->WireTypes[i], Params[parsed_->Bound[i]].GetItemValue(item), isStored)) return nullptr;
        }
    }
    return known;
}

// Asks the server what the parameters and columns are, unless that is known from an earlier run.
void TPgSQLCommand::RunPrepared(const std::string& sql, CommandResult& result, const RunOptions& options) {
    auto& protocol = connection_.GetProtocol();
    auto& statements = connection_.GetKnownStatements();
    const char status = protocol.TransactionStatus();
    if (status == 'I') statements.TransactionEnded();
    if (IsSimple()) return Send(sql, nullptr, false, result, options);

    std::string memory;
    const auto describe = [&]() -> KnownStatement& {
        auto& statement = Describe(sql, GetDeclaredTypes(), options.Items >= ListRows && HasListQuery());
        if (DescribeParamTypes || options.Items > 1) return statement;
        auto types = GetOwnTypes(statement, sql, options.Item);
        return types.empty() ? statement : Describe(sql, std::move(types));
    };
    auto* known = FindKnown(sql, options);
    if (!known) return Send(sql, &describe(), true, result, options);
    if (const auto types = options.Items == 1 ? GetOwnTypes(*known, sql, options.Item) : std::vector<std::uint32_t>();
        !types.empty()) {
        known = statements.Find(KeyOf(sql, types, memory));
        if (!known) return Send(sql, &Describe(sql, types), true, result, options);
    }

    const auto key = KeyOf(sql, known->DeclaredTypes, memory);
    const bool hasPlan = known->HasPlan();
    std::exception_ptr failure;
    try {
        Send(sql, known, false, result, options);
        // The plan casts values of other types than those that are known to survive it.
        if (!result.ParamTypes.empty() && result.ParamTypes != known->ParamTypes) statements.Forget(key);
        return;
    } catch (...) {
        failure = std::current_exception();
    }
    const auto old = statements.Forget(key);
    const bool hasBegun = status == 'I' && protocol.TransactionStatus() == 'E';
    const bool canRunAgain =
        !result.HasStarted && status != 'E' && !protocol.IsBroken() && (hasBegun || protocol.TransactionStatus() == status);
    if (!canRunAgain || !MayComeFromKnowledge(failure)) std::rethrow_exception(failure);
    // Nothing has run but the BEGIN that travelled along. It goes once more.
    if (hasBegun) QueryText(protocol, "ROLLBACK");
    auto& fresh = describe();
    if (!hasPlan && fresh.HasSameTypes(old)) std::rethrow_exception(failure);
    result.Restart();
    Send(sql, &fresh, true, result, options);
}

void TPgSQLCommand::Send(const std::string& sql, KnownStatement* known, bool isSure, CommandResult& result,
                         const RunOptions& options) {
    auto& statements = connection_.GetKnownStatements();
    // The rows of a portal or cursor are made later.
    const bool runsAtOnce = options.RowLimit == 0 && options.Cursor.empty();
    const auto question = known && runsAtOnce && IsQuery() ? statements.GetChangesQuery(*known) : std::string_view();
    {
        PgRequest request(connection_.GetProtocol(), result);
        const auto tellChanges = [&] {
            request.Answer().empty() ? statements.FunctionsRan() : statements.TellChanges(*known, request.Answer());
            if (known && known->MaySetPath) statements.PathChanged();
        };
        try {
            connection_.GetInternalTransaction().AddBegin(request);
            if (!known) {
                request.Query(sql);
            } else if (options.Items == 1) {
                AddStatement(request, sql, *known, isSure, options);
            } else {
                AddBatch(request, sql, *known, isSure, options);
            }
            if (!question.empty()) request.AskLast(question);
            request.Run();
        } catch (...) {
            result.HasStarted = request.Bound() > 0;
            if (result.HasStarted) tellChanges();
            throw;
        }
        tellChanges();
    }
    result.HasStarted = true;
    result.Finish();
}

void TPgSQLCommand::AddStatement(PgRequest& request, const std::string& sql, KnownStatement& known, bool isSure,
                                 const RunOptions& options) const {
    auto& protocol = connection_.GetProtocol();
    auto& statements = connection_.GetKnownStatements();
    const auto settings = connection_.GetCodecSettings();
    KnownStatements::Plan plan;
    if (!isSure) {
        plan = statements.UsePlan(known, protocol.TransactionStatus());
        if (!plan.IsParsed) request.Parse(plan.Name, sql, GetLastingTypes(known, sql, options.Item));
        if (!plan.IsParsed && !plan.Name.empty() && !known.ParamTypes.empty()) request.DescribeStatement(plan.Name);
    } else {
        statements.Ran(known);
        // Behind a pooler the next transaction may run in another session.
        const bool isSameSession = statements.IsOwnProcess() || protocol.TransactionStatus() != 'I';
        if (!isSameSession || known.UnnamedStatement != protocol.GetUnnamedStatement()) request.Parse("", sql, known.ParamTypes);
    }
    ParamBinder binder(Params, parsed_->Bound, known.WireTypes, isSure, settings);
    binder.Bind(request, options.Portal, plan.Name, GetResultFormats(known, options), options.Item);
    request.DescribePortal(options.Portal, options.SharesFields && !options.AllAsText ? plan.Columns : nullptr);
    request.Execute(options.Portal, options.RowLimit);
}

std::span<const std::int16_t> TPgSQLCommand::GetResultFormats(const KnownStatement& known, const RunOptions& options) {
    static constexpr std::int16_t text[] = {0};
    return options.AllAsText ? std::span(text) : std::span(known.ResultFormats);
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
