/*
 * Keeps the rows of one portal in a queue of answers, so that the program can work on one block
 * while the next is under way. StartReading sends a request without waiting; Await takes it in
 * and, if rows are still short, sends another and waits. OnRows fills the answer at the back,
 * ReadRows empties the one at the front, and rowCount_ follows both.
 */
#include "records/pg/ReadStream.h"

#include <utility>

#include "pg/protocol/TextQuery.h"

namespace {

// The transaction has failed before, and the portal is as it was.
bool HasNotRun(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const EPgError& error) {
        return error.ErrorCode == "25P02";
    } catch (...) {
        return false;
    }
}

}  // namespace

TPgSQLReadStream::TPgSQLReadStream(ProtocolState& protocol, std::string portal, bool isHeld,
                                   std::function<CodecSettings()> getSettings)
    : protocol_(protocol),
      use_(protocol.GetUse()),
      portal_(std::move(portal)),
      isHeld_(isHeld),
      getSettings_(std::move(getSettings)),
      transaction_(protocol.WatchTransaction()),
      undone_(transaction_ ? transaction_->Undone : 0) {}

TPgSQLReadStream::~TPgSQLReadStream() {
    request_.reset();
    if (!use_.expired()) protocol_.ClosePortalLater(portal_);
}

bool TPgSQLReadStream::IsGone() const {
    // Commit ends a portal that is not held, rollback a held one too. Without a transaction only a
    // held one can be read.
    if (!transaction_ || !transaction_->IsOpen) return !isHeld_ || (transaction_ && !transaction_->IsCommitted);
    return false;
}

bool TPgSQLReadStream::MayAsk() {
    // After a partial rollback the question may fail, which costs nothing only while the session
    // is idle.
    if (use_.expired() || protocol_.IsBusy() || protocol_.TransactionStatus() == 'E' || IsGone()) return false;
    // A portal of the part that was undone is closed as well.
    return !transaction_ || transaction_->Undone == undone_ || protocol_.TransactionStatus() == 'I';
}

// Closed with a part of the transaction that was undone. Asking it for rows would cost all of the transaction.
bool TPgSQLReadStream::WasUndone() {
    if (!transaction_ || transaction_->Undone == undone_ || protocol_.TransactionStatus() != 'T') return false;
    // A portal that is still listed has outlived the rollback. The new count is then noted, so the
    // next call need not ask again.
    if (AskForRows(protocol_, "SELECT 1 FROM pg_catalog.pg_cursors WHERE name = '" + portal_ + "'", 1).RowCount() == 0)
        return true;
    undone_ = transaction_->Undone;
    return false;
}

void TPgSQLReadStream::StartReading(int count) {
    // With a count of 50, 26 waiting rows are enough, while 25 lead to a request for 25 more.
    if (request_ || !hasMore_ || rowCount_ > count / 2 || !MayAsk()) return;
    Ask(count - rowCount_);
    request_->Start();
}

void TPgSQLReadStream::Ask(int count) {
    request_.emplace(protocol_, *this);
    request_->Execute(portal_, count);
    // Stays false unless OnSuspended reports that the server stopped at the row limit.
    hasMore_ = false;
    answers_.push_back({getSettings_()});
}

void TPgSQLReadStream::FinishReading() {
    if (!request_) return;
    failure_ = request_->TryRun();
    request_.reset();
    if (!failure_) return;
    hasMore_ |= HasNotRun(failure_);
    // A failed answer is dropped whole, with the rows that came before the error.
    rowCount_ -= answers_.back().Count;
    answers_.pop_back();
}

void TPgSQLReadStream::OnSuspended() {
    hasMore_ = true;
    if (transaction_) undone_ = transaction_->Undone;
}

void TPgSQLReadStream::Await(int count) {
    FinishReading();
    if (hasMore_) failure_ = nullptr;  // that of a transaction which may be over by now
    // With some rows at hand it asks only where that is harmless; with none it has to.
    if (rowCount_ < count && hasMore_ && (rowCount_ == 0 || MayAsk())) {
        if (use_.expired() || IsGone() || WasUndone()) {
            hasMore_ = false;
            const auto* message = use_.expired() ? "The session of these rows is over" : "The transaction of these rows is over";
            failure_ = std::make_exception_ptr(EPgError(TPgSeverity::sError, "34000", message));
        } else {
            Ask(count - rowCount_);
            FinishReading();
        }
    }
    if (rowCount_ == 0 && failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
}

void TPgSQLReadStream::OnRows(RowBatch& rows) {
    auto& answer = answers_.back();
    const auto* start = rows.Position();
    for (std::span<const std::byte> row; rows.Next(row); ++rowCount_) ++answer.Count;
    answer.Rows.Append({start, rows.Position()});
}

void TPgSQLReadStream::ReadRows(int count, const Reader& read) {
    while (count > 0 && rowCount_ > 0) {
        auto& answer = answers_.front();
        const auto waiting = answer.Rows.Data().subspan(answer.Taken);
        RowBatch rows(waiting);
        // Finds where the block ends and counts its rows as taken before `read` sees them. For 50
        // rows from answers of 30 and 40, `read` is called with 30, then 20, and 20 stay.
        for (std::span<const std::byte> row; count > 0 && rows.Next(row); --count, --rowCount_) --answer.Count;
        const auto size = static_cast<std::size_t>(rows.Position() - waiting.data());
        answer.Taken += size;
        RowBatch block(waiting.first(size));
        try {
            read(answer.Settings, block);
        } catch (const EUnexpectedResponse&) {
            // Once the session is over, protocol_ may no longer be touched.
            if (use_.expired()) throw;
            protocol_.RaiseUnexpected();
        }
        if (answer.Count == 0) answers_.pop_front();
    }
}
