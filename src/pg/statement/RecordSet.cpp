/*
 * Runs a command and keeps its rows, either all at once or in blocks from a portal that stays
 * open. Execute wraps RunAll, which sends one batch or goes through RunOne, and RunOne chooses
 * between a declared cursor, a row limit and reading everything. While rows are left on the
 * server, stream_ holds the portal and reader_ decodes what Fetch takes from it; ClosePortal drops
 * both. An old portal has to be closed before the next run.
 */
#include "pg/statement/RecordSet.h"

#include <algorithm>
#include <utility>

#include "access/FieldEncryption.h"
#include "net/Socket.h"
#include "pg/catalog/ColumnInfo.h"
#include "pg/session/Connection.h"
#include "runtime/OnFailure.h"
#include "runtime/TimeLimit.h"

TPgSQLRecordSet::TPgSQLRecordSet(TPgSQLConnection& connection) : command_(connection) {}

TPgSQLRecordSet::~TPgSQLRecordSet() = default;

std::unique_ptr<TVkRecordSet> TPgSQLRecordSet::Clone() const {
    auto copy = std::make_unique<TPgSQLRecordSet>(command_.GetConnection());
    copy->FieldOptions = FieldOptions;
    copy->TrimFixedChar = TrimFixedChar;
    copy->FieldEncryption = FieldEncryption;
    for (std::size_t i = 0; i < MapRules.Count(); ++i) copy->MapRules.AddRule(MapRules[i]);
    copy->MapRules.Enabled = MapRules.Enabled;
    return copy;
}

std::unique_ptr<RowReader> TPgSQLRecordSet::NewReader() {
    auto options = FieldOptions;
    // Trimming needs both switches: either of them can turn it off.
    options.TrimFixedChar &= TrimFixedChar;
    auto reader = std::make_unique<RowReader>(command_.GetConnection(), options, storage_, breakFetch_);
    reader->OnCheckCancel = OnCheckCancel;
    reader->MapRules = &MapRules;
    if (SharesFields) reader->Layout = &layout_;
    if (const auto& sql = command_.GetParsedSQL(); sql->HasSeveralStatements) reader->Script = sql;
    return reader;
}

// Preparing

void TPgSQLRecordSet::InternalPrepare() {
    command_.Prepare();
    if (!command_.GetColumns().empty()) NewReader()->Describe(command_.GetColumns());
}

void TPgSQLRecordSet::InternalUnPrepare() {
    Close();
    command_.Unprepare();
    InitData();
}

// Running

void TPgSQLRecordSet::Execute(int iterations) {
    const ReusedMemory ofLastResult;
    Close();
    InitData();
    if (extFieldsInfo_) extFieldsInfo_->Drop();
    returnsRows_ = false;
    rowsAffected_ = 0;
    breakFetch_ = false;
    auto& transaction = command_.GetConnection().GetInternalTransaction();
    const bool begins = transaction.BeginStatement();
    {
        // When running or decrypting throws, this empties the data and hands the transaction what
        // BeginStatement returned. Both events still fire, so that a listener waiting for the end
        // of the run is not left hanging.
        const OnFailure undo([=, this, &transaction] {
            InitData();
            transaction.StatementFailed(begins);
            if (OnAfterFetch) OnAfterFetch();
            if (OnAfterOpen) OnAfterOpen(false);
        });
        command_.TellExecuted([=, this] { RunAll(iterations); });
        if (FieldEncryption) FieldEncryption->Decrypt(*storage_, 0);
    }
    active_ = returnsRows_;
    if (!returnsRows_) return;
    if (!SharesFields) storage_->Origin = MakeOrigin(command_.GetUserSQL());
    if (OnAfterFetch) OnAfterFetch();
    if (OnAfterOpen) OnAfterOpen(true);
}

void TPgSQLRecordSet::RunAll(int iterations) {
    // A single run goes to RunOne even if the command can batch, because only RunOne can leave
    // rows on the server for later.
    if (iterations == 1 || !command_.CanBatch()) {
        for (int item = 0; item < iterations; ++item) RunOne(item, iterations == 1);
        return;
    }
    command_.CheckBatch(iterations);
    const auto reader = NewReader();
    const RunOptions options{.Items = iterations, .AllAsText = FieldOptions.AllFieldsAsText};
    // Has to be set before the run, since SetOutputs tells by these counts which rows belong to
    // which item.
    reader->WantsCounts = command_.HasOutputs();
    command_.Run(*reader, options);
    if (command_.HasOutputs()) command_.SetOutputs(*storage_, *reader, options, true);
    returnsRows_ = reader->HasFields;
    rowsAffected_ = command_.GetRowsAffected();
}

void TPgSQLRecordSet::RunOne(int item, bool isOnly) {
    auto& connection = command_.GetConnection();
    auto reader = NewReader();
    RunOptions options{.Item = item, .AllAsText = FieldOptions.AllFieldsAsText};
    ClosePortal();
    const bool inBlocks = !FetchAll && isOnly && !command_.UsesSimpleProtocol();
    // Only a transaction keeps a portal open between two requests.
    const bool hasTransaction = !connection.AutoCommit || connection.GetInternalTransaction().GetInTransaction();
    // Without a transaction only a SELECT can be read in blocks, through a cursor. Inside one a
    // row limit is enough, unless WithHold asks for a cursor. Any other statement without a
    // transaction is read whole.
    const bool isHeld = command_.GetSQLType() == TParsedSQLType::qtSelect && (WithHold || !hasTransaction);
    if (inBlocks) options.Portal = connection.GetProtocol().NewCursorName();
    const bool isCursor = inBlocks && isHeld && RunAsCursor(*reader, options.Portal);
    if (!isCursor) {
        if (inBlocks && hasTransaction) {
            options.RowLimit = FetchRows;
        } else if (isOnly && !command_.UsesSimpleProtocol() && !FieldEncryption) {
            // Not with encrypted fields: Execute decrypts only after the run, so rows shown
            // earlier would still be encrypted.
            reader->OnRowsReady = OnRowsReady;
        }
        command_.Run(*reader, options);
    }
    if (command_.HasOutputs()) command_.SetOutputs(*storage_, *reader, options, !isOnly);
    returnsRows_ = reader->HasFields;
    // Adds up over the items that RunAll sends one by one; Execute has set the sum to 0.
    rowsAffected_ += command_.GetRowsAffected();
    if (!reader->IsSuspended) return;
    CountReturned(storage_->Items.size());
    stream_.emplace(connection.GetProtocol(), std::move(options.Portal), isCursor,
                    [&connection] { return connection.GetCodecSettings(); });
    // The rows that have come stay, but no further block can be fetched.
    if (reader->IsCanceled()) return ClosePortal();
    reader->OnCheckCancel = nullptr;  // from now on asked before each block
    reader_ = std::move(reader);
    StartReadAhead();
}

// The server does not tell how many rows a statement has changed when their values are read in blocks.
void TPgSQLRecordSet::CountReturned(std::size_t rows) {
    if (command_.IsDML()) rowsAffected_ += static_cast<std::int64_t>(rows);
}

// False for a query that cannot be a cursor, such as one that locks rows. It has not run then.
bool TPgSQLRecordSet::RunAsCursor(RowReader& reader, const std::string& name) {
    auto& connection = command_.GetConnection();
    const auto lock = connection.GetProtocol().Lock();
    try {
        CommandResult declared;
        command_.Run(declared, {.Cursor = name});
    } catch (const EPgError& error) {
        // Without DECLARE in front the text may work, or have its errors at the right position.
        const bool isRefused = error.ErrorCode == "0A000" || error.ErrorCode.starts_with("42") ||
                               connection.GetProtocol().TakesOnlyTexts;  // errors of protocol 2.0 have no codes
        // Inside a transaction the refused DECLARE has already made the server reject whatever
        // follows, so trying the plain text would only hide the first error.
        if (!isRefused || connection.GetInternalTransaction().GetInTransaction()) throw;
        return false;
    }
    try {
        const TimeLimit limit(AfterSeconds(command_.CommandTimeout));
        const TPgSQLCommand::Running running(command_);
        PgRequest request(connection.GetProtocol(), reader);
        request.DescribePortal(name);
        // The first block is read here, through the same reader that a plain run would fill, so
        // RunOne goes on in the same way for both.
        request.Execute(name, FetchRows);
        request.Run();
        reader.Finish();
    } catch (...) {
        connection.GetProtocol().ClosePortalLater(name);
        HandleFetchError();
    }
    // All rows fitted into the first block, so nobody will need the portal again.
    if (!reader.IsSuspended) connection.GetProtocol().ClosePortalLater(name);
    return true;
}

void TPgSQLRecordSet::InternalOpen() {
    // A command with a cursor among its output parameters runs twice: first the call, which gives
    // the cursor's name, and then the reading of that cursor.
    const auto isCursor = [](const auto& param) { return param->IsOutput() && param->DataType == dtCursor; };
    const auto cursor = std::ranges::find_if(command_.Params, isCursor);
    if (cursor == command_.Params.end()) {
        Execute();
    } else {
        returnsRows_ = false;
        command_.Execute();
        // A null name leaves returnsRows_ false, which ends in the exception below.
        if (const auto name = (*cursor)->GetItemValue(); !name.IsNull()) ExecuteCursor(name.ToText());
    }
    if (!returnsRows_) throw Exception("SQL statement doesn't return rows");
}

// Reads the rows of a cursor that the command, a call, has opened. Afterwards the command is that call again.
void TPgSQLRecordSet::ExecuteCursor(std::string_view name) {
    const auto call = command_.GetParsedSQL();
    const auto text = command_.GetUserSQL();
    // With SetsOutputs on, the rows of the cursor would overwrite the output parameters that the
    // call has just set.
    const bool createsParams = command_.AutoCreateParams, setsOutputs = std::exchange(command_.SetsOutputs, false);
    command_.AutoCreateParams = false;
    const auto restore = [&] {
        // The text goes back while AutoCreateParams is still off; only then do the two settings
        // return. This runs after success and failure alike.
        command_.SetSQL(call, text);
        command_.AutoCreateParams.Restore(createsParams);
        command_.SetsOutputs = setsOutputs;
    };
    try {
        command_.SetCursor(name);
        Execute();
    } catch (...) {
        restore();
        throw;
    }
    restore();
}

void TPgSQLRecordSet::InternalClose() {
    ClosePortal();
    // A prepared command knows its columns without running, so its fields are described again for
    // use while closed.
    if (GetPrepared() && !command_.GetColumns().empty()) NewReader()->Describe(command_.GetColumns());
}

void TPgSQLRecordSet::ClosePortal() {
    stream_.reset();
    reader_.reset();
}

// Reading in blocks

void TPgSQLRecordSet::StartReadAhead() {
    // With ReadAheadCount 0, a block size of 25 asks for 25 rows in advance and one of 200 asks
    // for 50. A negative count turns reading ahead off.
    const int count = ReadAheadCount == 0 ? std::min(FetchRows, 50) : ReadAheadCount;
    if (count > 0) stream_->StartReading(count);
}

void TPgSQLRecordSet::HandleFetchError() {
    try {
        // Rethrows the exception being handled to sort it by type, so this may only be called from
        // within a catch block. What is not an EPgError passes through unchanged.
        throw;
    } catch (const EPgError& error) {
        command_.GetConnection().ProcessPgError(error);
    }
}

bool TPgSQLRecordSet::Fetch() {
    if (!stream_) return false;
    if (IsCanceled()) {
        ClosePortal();
        return false;
    }
    auto& protocol = command_.GetConnection().GetProtocol();
    const auto lock = protocol.Lock();
    const TimeLimit limit(AfterSeconds(command_.CommandTimeout));
    const TPgSQLCommand::Running running(command_);
    try {
        stream_->Await(FetchRows);
    } catch (...) {
        // A stream that still has data is kept, so that a later Fetch can try again, for instance
        // after a timeout.
        if (!stream_->HasData()) ClosePortal();
        if (OnAfterFetch) OnAfterFetch();
        HandleFetchError();
    }
    // Old rows are dropped only when nobody else holds the storage; otherwise the new ones are
    // added behind them. The position goes back to before the first row, as its row is gone.
    if (UniDirectional && storage_.use_count() == 1) {
        storage_->Items.clear();
        storage_->Memory.Clear();
        position_ = -1;
    }
    // Taken after the clearing above, so that it is 0 there and the count, the decryption and the
    // result below concern the new rows only.
    const auto before = storage_->Items.size();
    try {
        stream_->ReadRows(FetchRows, [this](const CodecSettings& settings, RowBatch& rows) {
            // The settings come with the block and have to be in place before its rows are
            // decoded.
            reader_->SetSettings(settings);
            reader_->OnRows(rows);
        });
        if (stream_->HasData()) {
            StartReadAhead();
        } else {
            ClosePortal();
        }
        CountReturned(storage_->Items.size() - before);
        if (FieldEncryption) FieldEncryption->Decrypt(*storage_, before);
    } catch (...) {
        storage_->Items.resize(before);  // what was there stays readable
        ClosePortal();
        if (OnAfterFetch) OnAfterFetch();
        HandleFetchError();
    }
    if (OnAfterFetch) OnAfterFetch();
    return storage_->Items.size() > before;
}
