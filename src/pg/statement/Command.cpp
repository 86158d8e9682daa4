/*
 * Carries a command from its text to its results. SetSQL parses the text, FindParams ties its
 * markers to the parameters, and CheckText refuses what cannot run. Execute and ExecuteBatch both
 * end in RunInTransaction, which takes the protocol's lock, begins a transaction where one is
 * wanted and calls Send. There blobs are replaced by what is sent for them, and the text goes out
 * by the simple or the extended protocol. The parsed text is shared and constant: a change makes a
 * new one, and none is allowed while the command runs.
 */
#include "pg/statement/Command.h"

#include <algorithm>
#include <ranges>

#include "net/Socket.h"
#include "pg/format/Encoders.h"
#include "pg/session/Connection.h"
#include "pg/statement/InsertList.h"
#include "pg/statement/LargeObject.h"
#include "pg/statement/OutputParams.h"
#include "pg/statement/RowReader.h"
#include "pg/statement/StatementRun.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

using enum TParsedSQLType;

namespace {

// Markers take the parameters that are there: by their names, and a "?" by its place. Names that are missing come behind them.
void BindToParams(ParsedSql& sql, const TParamDescs& params) {
    // Bound and the markers still count in the old names, so these are kept until found maps them
    // to places among the parameters. For parameters a, b and the text :b, the old index 0 becomes
    // 1.
    const auto names = std::exchange(sql.Params, {});
    for (const auto& param : params) sql.Params.push_back(param->Name);
    std::vector<int> found(names.size(), -1);
    for (auto& marker : sql.Markers) {
        const auto& name = names[marker.Param];
        auto& index = found[marker.Param];
        if (index < 0 && !marker.HasName && marker.Param < params.Count()) index = marker.Param;
        // Ends at the latest with the name added behind the others, which matches itself. A place
        // that is taken already is passed over, so two separate entries with one name get two
        // parameters.
        for (int param = 0; index < 0; ++param) {
            if (param == std::ssize(sql.Params)) sql.Params.push_back(name);
            if (EqualsNoCase(sql.Params[param], name) && std::ranges::find(found, param) == found.end()) index = param;
        }
        marker.Param = index;
    }
    for (int& param : sql.Bound) param = found[param];
}

}  // namespace

std::unique_ptr<TVkCommand> TPgSQLConnection::NewCommand() { return std::make_unique<TPgSQLCommand>(*this); }

// Text

void TPgSQLCommand::SetSQL(std::string_view text) {
    const auto markers = SkipParamParsing ? SqlMarkers::None : SqlMarkers::All;
    auto sql = ParseSql(text, MergeParamsByName, markers, connection_.HasEscapesInTexts());
    SetSQL(std::make_shared<ParsedSql>(std::move(sql)), std::string(text));
}

void TPgSQLCommand::SetSQL(std::shared_ptr<const ParsedSql> sql, std::string userText) {
    SetText(std::move(sql), std::move(userText));
    if (!AutoCreateParams) return;
    Params.Clear();
    for (const auto& name : parsed_->Params) Params.Add(std::make_unique<TParamDesc>(name));
}

void TPgSQLCommand::SetText(std::shared_ptr<const ParsedSql> sql, std::string userText) {
    if (IsRunning()) throw InvalidOperationException("The command is running");
    parsed_ = std::move(sql);
    userSQL_ = std::move(userText);
    Unprepare();
}

void TPgSQLCommand::FindParams() {
    if (IsRunning()) return;
    const bool inOrder = SkipParamParsing && !parsed_->IsCall;
    if (!inOrder && (AutoCreateParams || std::ranges::equal(Params, parsed_->Params, {}, &TParamDesc::Name))) return;
    auto sql = std::make_shared<ParsedSql>(*parsed_);
    BindToParams(*sql, Params);
    if (inOrder) {  // the text has the server's own markers: $1 is the first parameter that goes there
        sql->Bound.clear();
        // Outputs take no number: with an output first and two inputs behind it, Bound is 1, 2 and
        // $1 is the second parameter.
        for (int param = 0; param < Params.Count(); ++param) {
            if (Params[param].IsInput()) sql->Bound.push_back(param);
        }
        sql->Places.assign(sql->Bound.size(), MarkerPlace::Elsewhere);
    }
    parsed_ = std::move(sql);
}

void TPgSQLCommand::CheckText() const {
    if (Trim(parsed_->Text).empty()) throw Exception("No SQL statement provided");
    if (parsed_->AsksForData) throw EPgError(TPgSeverity::sError, NoDataToCopy);
    // The server would count them from 0 again.
    if (std::ssize(parsed_->Bound) > MaxParameters) throw Exception("A statement takes at most 65535 parameters");
    const auto isMissing = [this](const auto& marker) { return marker.Param >= Params.Count(); };
    if (std::ranges::any_of(parsed_->Markers, isMissing)) throw Exception("Invalid parameters specified");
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

void TPgSQLCommand::Prepare() {
    if (GetPrepared()) return;
    FindParams();
    CheckText();
    if (!UsesSimpleProtocol()) connection_.TellErrors([this] { columns_ = Describe().Columns; });
    prepared_ = true;
}

StatementDescription TPgSQLCommand::Describe() const {
    const auto lock = connection_.GetProtocol().Lock();
    const TimeLimit limit(AfterSeconds(CommandTimeout));
    CommandResult nobody;
    return StatementRun(connection_, *parsed_, Params, {}, nobody).Describe(GetDeclaredTypes());
}

void TPgSQLCommand::Unprepare() {
    columns_.clear();
    prepared_ = false;
}

// Running

void TPgSQLCommand::Execute() {
    TellExecuted([this] { RunItems({}, false); });
}

void TPgSQLCommand::Execute(RowReader& reader, int items) {
    TellExecuted([&] {
        reader.WantsCounts = items != 1 && WantsOutputs(*this);
        if (items != 1 && CanBatch()) {
            CheckBatch(items);
            return RunItems(reader, {.Items = items});
        }
        // Makes the rounds count as one: with AutoCommit off, a failure in the third undoes the
        // first two, if the transaction began here. With AutoCommit on it begins nothing, and each
        // round stands for itself.
        const TPgSQLTransaction::Statement all(connection_.GetInternalTransaction());
        if (items == 1) return RunItems(reader, {});
        // Comes before Running, as FindParams does nothing while the command runs.
        FindParams();
        const Running running(*this);
        std::int64_t rowsAffected = 0;
        for (int item = 0; item < items; ++item) {
            if (connection_.GetSession()->Protocol.IsCancelled()) throw EPgError(CancelledError());
            RunItems(reader, {.Item = item});
            rowsAffected += rowsAffected_;
        }
        rowsAffected_ = rowsAffected;
    });
}

void TPgSQLCommand::ExecuteBatch(int iterations, int offset) {
    TellExecuted([=, this] {
        // The arrays are counted from their start: 5 iterations from offset 10 need 15 values.
        CheckBatch(iterations + offset);
        RunItems({.Item = offset, .Items = iterations}, true);
    });
}

int TPgSQLCommand::GetBatchIterationsLimit(int iterations) const {
    const int markers = std::clamp<int>(parsed_->Markers.size(), 1, MaxParameters);
    const int limit = MaxParameters / markers;
    if (iterations <= limit) return iterations;
    // Looks for a divisor of the iterations below the limit, so that the parts are of equal size.
    // With 10 markers the limit is 6553; 10000 iterations give 5, 25, 125, 625, then 1250, 2500
    // and 5000, so two parts of 5000. 10007 has none of these factors, and the limit itself is
    // taken.
    int part = 1, rest = iterations;
    for (const int prime : {7, 5, 3, 2}) {
        for (; rest % prime == 0 && part * prime < limit; rest /= prime) part *= prime;
        if (part * prime == limit) return limit;
    }
    return part >= 2 && part >= limit / 5 ? part : limit;  // much smaller ones cost more than an odd rest
}

void TPgSQLCommand::CheckBatch(int items) {
    FindParams();
    if (!CanBatch()) throw Exception("The SQL statement is not allowable for a bulk operation");
    for (const int param : parsed_->Bound) {
        if (param < Params.Count() && Params[param].GetArraySize() < items) throw Exception("Invalid batch parameters count");
    }
}

void TPgSQLCommand::TellExecuted(FunctionRef<void()> run) {
    if (!OnExecuted) return run();
    try {
        run();
    } catch (...) {
        OnExecuted(false);
        throw;
    }
    // Outside the try block, so that an exception from the handler is not followed by a second
    // call with false.
    OnExecuted(true);
}

void TPgSQLCommand::RunItems(const RunOptions& options, bool isBatch) {
    if (!WantsOutputs(*this)) {
        CommandResult result;
        return Run(result, options);
    }
    auto rows = std::make_shared<RecordStorage>();
    RowReader reader(connection_, {}, rows);
    reader.WantsCounts = isBatch;
    RunItems(reader, options);
}

void TPgSQLCommand::RunItems(RowReader& reader, const RunOptions& options) {
    Run(reader, options);
    SetOutputs(*this, reader, options);
}

void TPgSQLCommand::Run(CommandResult& result, const RunOptions& options) {
    connection_.TellErrors([&] { RunInTransaction(result, options); });
}

namespace {

// Others may read beside this session, and the statement must not wait for their tables.
std::optional<PgSideReaders::Watch> KeepTablesFree(TPgSQLConnection& connection, const ParsedSql& sql) {
    auto& readers = connection.GetSession()->SideReaders;
    if (!readers.Any()) return std::nullopt;
    // What may change meanings frees the tables beforehand. Another text runs at once, and the
    // readers leave only when it is seen to wait.
    if (!sql.KeepsMeanings()) readers.LeaveTables();
    // Built in place, since the Watch hands out its own address in look_ and must not move.
    return std::make_optional<PgSideReaders::Watch>(readers, connection.GetProtocol().GetProcessID());
}

}  // namespace

void TPgSQLCommand::RunInTransaction(CommandResult& result, const RunOptions& options) {
    FindParams();
    CheckText();
    // Reset before the early return, so an empty batch reports 0 rows and not those of the last
    // run.
    rowsAffected_ = lastOid_ = connection_.LastInsertOID = 0;
    if (options.Items <= 0) return;
    auto& protocol = connection_.GetProtocol();
    auto& transaction = connection_.GetInternalTransaction();
    const auto lock = protocol.Lock();
    protocol.CheckUsable();  // in the middle of something else not even a transaction may begin
    // Left before the lock is, so that the ROLLBACK after a failure still goes out under it.
    const TPgSQLTransaction::Statement statement(transaction);
    const bool hasFailed = protocol.TransactionStatus() == 'E';
    const TimedRun running(*this);  // what undoes the statement has time of its own
    const auto readers = KeepTablesFree(connection_, *parsed_);
    result.Begin(*parsed_);
    Send(result, options);
    if (parsed_->MaySetConfig) connection_.GetSession()->Protocol.MeaningChanged();  // the server does not report it
    // The transaction had failed and is now over, though the text did not ask for a rollback. The
    // server does this on COMMIT, without an error, so it is raised here.
    if (hasFailed && protocol.TransactionStatus() != 'E' && !parsed_->RollsBack) transaction.RaiseRolledBack();
    if (parsed_->Type != qtCopyOut) rowsAffected_ = result.RowsAffected;
    lastOid_ = connection_.LastInsertOID = result.LastInsertOID;
}

// What the server is sent

// The simple protocol takes what the extended one refuses: several statements. For a text without parameters and typed rows it
// also saves asking what they are.
bool TPgSQLCommand::UsesSimpleProtocol() const {
    if (!parsed_->Bound.empty()) return false;
    const auto type = parsed_->Type;
    return parsed_->HasSeveralStatements || parsed_->HasDollarQuotes || type == qtUnknown || type == qtExecuteBlock;
}

void TPgSQLCommand::Send(CommandResult& result, RunOptions options) {
    auto& protocol = connection_.GetProtocol();
    auto& transaction = connection_.GetInternalTransaction();
    const auto withoutBlobs = SendBlobs(options.Item, options.Items);
    // The replaced parameters hold only the items of this run: what was item 7 is item 0 there.
    // The caller's options stay as they were.
    if (withoutBlobs) options.Item = 0;
    const auto& params = withoutBlobs ? *withoutBlobs : Params;
    // A batch that fails costs an open transaction. One with more values than a statement takes is spared that.
    constexpr std::string_view savepoint = "savepoint_bu";
    // With 10 markers and 10000 items the limit is 5000, so the batch is long. A failed
    // transaction ('E') would refuse the savepoint, and with a BEGIN that only waits there is no
    // earlier work to spare.
    const bool isLong = GetBatchIterationsLimit(options.Items) < options.Items && protocol.TransactionStatus() == 'T';
    if (isLong) transaction.Savepoint(savepoint);
    const OnFailure undo([&] {
        if (isLong) transaction.RollbackToSavepoint(savepoint);
    });
    std::string other;  // runs in the statement's place
    if (parsed_->HasDollarMarkers || !options.Cursor.empty()) other = WriteValuesIntoSQL(params, options.Item);
    // For the cursor c the text SELECT 1 becomes DECLARE "c" CURSOR WITH HOLD FOR SELECT 1. WITH
    // HOLD lets it outlive the transaction that made it.
    if (!options.Cursor.empty()) other.insert(0, "DECLARE \"" + options.Cursor + "\" CURSOR WITH HOLD FOR ");
    const auto& text = other.empty() ? parsed_->Text : other;
    if (options.Items == 1 && UsesSimpleProtocol()) {
        PgRequest request(protocol, result);
        transaction.AddBegin(request);
        request.Query(text);
        request.KeepsMeaning = parsed_->SetsNoMeaning;
        request.Run();
        result.Finish();
    } else {
        StatementRun(connection_, *parsed_, params, options, result).Run(text, GetDeclaredTypes());
    }
    // If the text has ended its own transaction, the status is 'I' again and the BEGIN still
    // noted. Left there, it would count as an open transaction.
    transaction.StatementDone();
    if (isLong) transaction.ReleaseSavepoint(savepoint);
}

ParameterTypes TPgSQLCommand::GetDeclaredTypes() const {
    ParameterTypes types;
    if (!DescribeParamTypes) return types;
    for (const int index : parsed_->Bound) types.push_back(GetTypeOid(Params[index].DataType, Params[index].SubDataType));
    return types;
}

// Large objects go first. When there are blobs among these items, returns parameters with what is sent in their place.
std::optional<TParamDescs> TPgSQLCommand::SendBlobs(int item, int items) {
    // A statement that runs once for each row must not look at all of them each time.
    const auto getItems = [=](const auto& param) {
        return std::span(param->GetValues()) | std::views::drop(item) | std::views::take(items);
    };
    bool hasBlobs = false, needsTypes = false;  // those of the server: for the OID or the content, text or bytes
    for (const auto& param : Params) {
        for (const auto& value : getItems(param)) {
            const auto* blob = BlobOf(value);
            if (!blob) continue;
            hasBlobs = true;
            // A blob by itself does not tell text from bytes unless it is Unicode, null or its
            // parameter has a type. A large object needs the server's word in any case, for an oid
            // takes its number and other types may take its content.
            const bool isClear = blob->IsUnicode() || blob->IsNull() || param->DataType != dtUnknown;
            needsTypes |= !isClear || dynamic_cast<const TPgSQLLargeObject*>(blob);
        }
    }
    if (!hasBlobs) return std::nullopt;

    for (const int param : parsed_->Bound)
        Params[param].GetItemValue(item + items - 1);  // raises if missing, before any is stored
    const auto described = needsTypes && !UsesSimpleProtocol() ? Describe().ParamTypes : ParameterTypes();
    TParamDescs sent;
    for (const auto& param : Params) {
        std::uint32_t type = param->DataType == dtUnknown ? 0 : GetTypeOid(param->DataType, param->SubDataType);
        // sent grows by one a round, so its count is the index of the parameter at hand. With
        // Bound 2, 0 the third parameter is marker 0 and gets the first described type; one
        // without a marker keeps its declared type.
        const std::size_t marker = std::ranges::find(parsed_->Bound, sent.Count()) - parsed_->Bound.begin();
        if (marker < described.size()) type = connection_.GetTypes().GetWireType(described[marker]);
        std::vector<Variant> values;
        for (const auto& value : getItems(param)) values.push_back(GetSentValue(value, type, connection_));
        auto& copy = sent.Add(std::make_unique<TParamDesc>(param->Name));
        copy.DataType = param->DataType;
        copy.SetValueArray(std::move(values));
    }
    return sent;
}

// Those of markers in dollar blocks, where the server sees no parameters.
std::string TPgSQLCommand::WriteValuesIntoSQL(const TParamDescs& params, int item) const {
    const auto& sql = parsed_->Text;
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : parsed_->Markers) {
        // A numbered marker stays in the text as the server's own parameter, and its value goes
        // with the Bind.
        if (marker.Number > 0) continue;
        const auto& param = params[marker.Param];
        const auto& value = param.GetItemValue(item);
        const bool isBytes = FamilyOf(param.DataType) == PgFamily::Bytes;
        const auto type = isBytes ? oidBytea : param.DataType == dtBoolean ? oidBool : PgTypeOid{};
        if (SpellsMoney(value, type)) connection_.ReadMoneyForm();
        text.append(sql, copied, marker.Start - copied);
        text += ValueToLiteral(value, true, type, connection_.GetCodecSettings());
        copied = marker.End;
    }
    return text.append(sql, copied);
}

// While it runs

void TPgSQLCommand::BreakExec() {
    const std::lock_guard guard(breakMutex_);
    // CancelQuery is called on the connection, not on this command. Without a run of its own the
    // command could stop another's statement.
    if (runs_ > 0) connection_.CancelQuery();
}

TPgSQLCommand::Running::Running(TPgSQLCommand& command) : Breakable(command), session_(command.connection_.GetSession()) {
    ++command_.textUses_;
    auto& protocol = session_->Protocol;
    // Runs can nest, as in Execute for many items. The outermost sets the watch and the inner ones
    // leave it, so only the one that set it takes it away.
    if (!protocol.Watch) protocol.Watch = &watch_.emplace(protocol.GetCancelTarget());
}

TPgSQLCommand::Running::~Running() {
    if (watch_) session_->Protocol.Watch = nullptr;
    --command_.textUses_;
}

TPgSQLCommand::TimedRun::TimedRun(TPgSQLCommand& command, std::shared_ptr<PgSession> session)
    : Running(command),
      asked_(session ? std::move(session) : session_),
      deadline_(AfterSeconds(command.CommandTimeout)),
      tell_([this] {
          // A run that ended in time, or a session that broke for another reason, needs nothing
          // here. When the time is up and the session is broken, the server may still be at work
          // on the statement, so it is sent a cancel.
          if (!asked_->Protocol.IsBroken() || deadline_.Left() != 0) return;
          const Farewell farewell;
          command_.connection_.CancelQuery();
      }) {}
