/*
 * Runs a command and keeps its rows in storage_, either all at once or in blocks through a named
 * portal. Execute resets the state and runs a batch or one item after the other; RunOne decides
 * whether a portal is used. While portal_ is set, reader_ is set too, and Fetch appends further
 * blocks with that same reader. ClosePortal ends this state, after the last block, on an error or
 * when the set is closed.
 */
#include "pg/RecordSet.h"

#include "access/FieldEncryption.h"
#include "pg/Connection.h"
#include "pg/ExtFieldsInfo.h"

using enum TCursorState;

TPgSQLRecordSet::TPgSQLRecordSet(TPgSQLConnection& connection) : command_(connection) {}

TPgSQLRecordSet::~TPgSQLRecordSet() {
    try {
        ClosePortal();
    } catch (const std::exception&) {
        // The session is gone, and the portal with it.
    }
}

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
    Close();
    InitData();
    returnsRows_ = false;
    rowsAffected_ = 0;
    breakFetch_ = false;
    try {
        if (iterations > 1 && command_.CanBatch()) {
            const auto reader = NewReader();
            command_.RunBatch(*reader, iterations, 0, FieldOptions.AllFieldsAsText);
            returnsRows_ = reader->HasRows;
            rowsAffected_ = command_.GetRowsAffected();
        } else {
            for (int item = 0; item < iterations; ++item) RunOne(item, iterations == 1);
        }
        if (FieldEncryption) FieldEncryption->Decrypt(*storage_, 0);
    } catch (...) {
        // Rows that arrived before the error are dropped, so a failed run leaves no partial
        // result.
        InitData();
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
        // Rows are not announced early when FieldEncryption is set, because Execute decrypts them
        // only after the run.
        reader->OnRowsReady = OnRowsReady;
    }
    ClosePortal();
    command_.Run(*reader, options);
    // With several items the last one decides whether there are rows, while the affected rows add
    // up.
    returnsRows_ = reader->HasRows;
    rowsAffected_ += command_.GetRowsAffected();
    if (!inBlocks) return;
    reader_ = std::move(reader);
    portal_ = std::move(options.Portal);
    // The first block already held everything, so there is nothing left for Fetch.
    if (!reader_->IsSuspended) ClosePortal();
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
    reader_.reset();
    if (portal_.empty()) return;
    // The exchange empties portal_ before the call, so closing twice does nothing.
    command_.GetConnection().GetProtocol().ClosePortalLater(std::exchange(portal_, {}));
}

// Reading in blocks

bool TPgSQLRecordSet::Fetch() {
    if (portal_.empty()) return false;
    auto& protocol = command_.GetConnection().GetProtocol();
    const auto lock = protocol.Lock();
    // Old rows make room for the new block only if nothing else shares the storage.
    if (UniDirectional && storage_.use_count() == 1) {
        storage_->Items.clear();
        storage_->Memory.Clear();
        position_ = -1;
    }
    // Counted after the clearing above, so it is 0 when the old rows were dropped.
    const auto before = storage_->Items.size();
    try {
        reader_->IsSuspended = false;
        {
            PgRequest request(protocol, *reader_);
            request.Execute(portal_, FetchRows);
            request.Run();
        }
        reader_->Finish();
        // Starts at the new rows, since decrypting the earlier ones a second time would spoil
        // them.
        if (FieldEncryption) FieldEncryption->Decrypt(*storage_, before);
    } catch (...) {
        storage_->Items.resize(before);  // what was there stays readable
        ClosePortal();
        throw;
    }
    if (!reader_->IsSuspended) ClosePortal();
    // A full last block still leaves the portal suspended: with 200 rows in blocks of 100, the
    // third Fetch adds nothing and returns false.
    return storage_->Items.size() > before;
}

void TPgSQLRecordSet::SetToEnd() {
    while (Fetch()) {
    }
    TVkRecordSet::SetToEnd();
}
