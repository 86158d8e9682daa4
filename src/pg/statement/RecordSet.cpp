#include "pg/statement/RecordSet.h"

#include "access/FieldEncryption.h"
#include "net/Socket.h"
#include "pg/catalog/ColumnInfo.h"
#include "pg/session/Connection.h"
#include "runtime/TimeLimit.h"

TPgSQLRecordSet::TPgSQLRecordSet(TPgSQLConnection& connection) : command_(connection) {}

TPgSQLRecordSet::~TPgSQLRecordSet() = default;

std::unique_ptr<RowReader> TPgSQLRecordSet::NewReader() {
    return std::make_unique<RowReader>(command_.GetConnection(), FieldOptions, storage_, breakFetch_);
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
    returnsRows_ = false;
    rowsAffected_ = 0;
    breakFetch_ = false;
    auto& transaction = command_.GetConnection().GetInternalTransaction();
    const bool begins = transaction.BeginStatement();
    try {
        if (iterations > 1 && command_.CanBatch()) {
            command_.CheckBatch(iterations);
            const auto reader = NewReader();
            command_.Run(*reader, {.Items = iterations, .AllAsText = FieldOptions.AllFieldsAsText});
            returnsRows_ = reader->HasRows;
            rowsAffected_ = command_.GetRowsAffected();
        } else {
            for (int item = 0; item < iterations; ++item) RunOne(item, iterations == 1);
        }
        if (FieldEncryption) FieldEncryption->Decrypt(*storage_, 0);
    } catch (...) {
        InitData();
        transaction.StatementFailed(begins);
        throw;
    }
    active_ = returnsRows_;
}

void TPgSQLRecordSet::RunOne(int item, bool isOnly) {
    auto& connection = command_.GetConnection();
    auto reader = NewReader();
    TPgSQLCommand::RunOptions options{.Item = item, .AllAsText = FieldOptions.AllFieldsAsText};
    // Only a transaction keeps a portal open between two requests.
    const bool inBlocks = !FetchAll && isOnly && !command_.IsSimple() &&
                          (!connection.AutoCommit || connection.GetInternalTransaction().GetInTransaction());
    if (inBlocks) {
        options.Portal = connection.GetProtocol().NewCursorName();
        options.RowLimit = FetchRows;
    } else if (isOnly && !command_.IsSimple() && !FieldEncryption) {
        reader->OnRowsReady = OnRowsReady;
    }
    ClosePortal();
    command_.Run(*reader, options);
    returnsRows_ = reader->HasRows;
    rowsAffected_ += command_.GetRowsAffected();
    if (!reader->IsSuspended) return;
    stream_.emplace(connection.GetProtocol(), std::move(options.Portal));
    reader_ = std::move(reader);
    StartReadAhead();
}

void TPgSQLRecordSet::InternalOpen() {
    Execute();
    if (!returnsRows_) throw Exception("SQL statement doesn't return rows");
}

void TPgSQLRecordSet::InternalClose() {
    ClosePortal();
    if (GetPrepared() && !command_.GetColumns().empty()) NewReader()->Describe(command_.GetColumns());
}

void TPgSQLRecordSet::ClosePortal() {
    stream_.reset();
    reader_.reset();
}

// Reading in blocks

void TPgSQLRecordSet::StartReadAhead() {
    const int count = ReadAheadCount == 0 ? std::min(FetchRows, 50) : ReadAheadCount;
    if (count > 0) stream_->StartReading(count);
}

void TPgSQLRecordSet::HandleFetchError() {
    try {
        throw;
    } catch (const EPgError& error) {
        command_.GetConnection().ProcessPgError(error);
    }
}

bool TPgSQLRecordSet::Fetch() {
    if (!stream_) return false;
    auto& protocol = command_.GetConnection().GetProtocol();
    const auto lock = protocol.Lock();
    if (UniDirectional && storage_.use_count() == 1) {
        storage_->Items.clear();
        storage_->Memory.Clear();
        position_ = -1;
    }
    const auto before = storage_->Items.size();
    try {
        const TimeLimit limit(AfterSeconds(command_.CommandTimeout));
        stream_->ReadRows(FetchRows, *reader_);
        if (stream_->HasData()) {
            StartReadAhead();
        } else {
            ClosePortal();
        }
        if (FieldEncryption) FieldEncryption->Decrypt(*storage_, before);
    } catch (...) {
        storage_->Items.resize(before);  // what was there stays readable
        ClosePortal();
        HandleFetchError();
    }
    return storage_->Items.size() > before;
}

void TPgSQLRecordSet::SetToEnd() {
    while (FetchMore()) {
    }
    TVkRecordSet::SetToEnd();
}
