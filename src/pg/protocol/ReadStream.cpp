#include "pg/protocol/ReadStream.h"

#include <algorithm>
#include <utility>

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

TPgSQLReadStream::TPgSQLReadStream(SessionState& session, std::string portal, bool isHeld)
    : session_(session),
      portal_(std::move(portal)),
      isHeld_(isHeld),
      transaction_(session.CountTransactions()),
      rollbacks_(session.CountRollbacks()),
      isSafe_(isHeld && session.TransactionStatus() == 'I') {}

TPgSQLReadStream::~TPgSQLReadStream() {
    request_.reset();
    session_.ClosePortalLater(portal_);
}

bool TPgSQLReadStream::MayAsk() {
    if (session_.IsBusy() || session_.TransactionStatus() == 'E') return false;
    const bool harmsNobody = isSafe_ || (isHeld_ && session_.TransactionStatus() == 'I');
    return harmsNobody || (session_.CountTransactions() == transaction_ && session_.CountRollbacks() == rollbacks_);
}

void TPgSQLReadStream::StartReading(int count) {
    if (request_ || !hasMore_ || rowCount_ > count / 2 || !MayAsk()) return;
    Ask(count - rowCount_);
    request_->Start();
}

void TPgSQLReadStream::Ask(int count) {
    const auto waiting = rows_.Data().subspan(std::exchange(taken_, 0));
    std::ranges::copy(waiting, rows_.Data().begin());
    rows_.Truncate(waiting.size());
    askedAt_ = waiting.size();
    askedCount_ = 0;
    request_.emplace(session_, *this);
    request_->Execute(portal_, count);
    hasMore_ = false;
}

void TPgSQLReadStream::FinishReading() {
    if (!request_) return;
    failure_ = request_->TryRun();
    request_.reset();
    if (!failure_) return;
    hasMore_ |= HasNotRun(failure_);
    rows_.Truncate(askedAt_);
    rowCount_ -= askedCount_;
}

void TPgSQLReadStream::OnSuspended() {
    hasMore_ = true;
    isSafe_ |= isHeld_ && session_.CountTransactions() != transaction_;
    rollbacks_ = session_.CountRollbacks();
}

void TPgSQLReadStream::Await(int count) {
    FinishReading();
    if (hasMore_) failure_ = nullptr;  // that of a transaction which may be over by now
    if (rowCount_ < count && hasMore_ && (rowCount_ == 0 || MayAsk())) {
        if (!isHeld_ && session_.CountTransactions() != transaction_) {
            hasMore_ = false;
            failure_ = std::make_exception_ptr(EPgError(TPgSeverity::sError, "34000", "The transaction of these rows is over"));
        } else {
            Ask(count - rowCount_);
            FinishReading();
        }
    }
    if (rowCount_ == 0 && failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
}

void TPgSQLReadStream::OnRows(RowBatch& rows) {
    const auto* start = rows.Position();
    const int before = rowCount_;
    for (std::span<const std::byte> row; rows.Next(row);) ++rowCount_;
    askedCount_ += rowCount_ - before;
    rows_.Append({start, rows.Position()});
}

void TPgSQLReadStream::ReadRows(int count, ResultHandler& reader) {
    const auto waiting = rows_.Data().subspan(taken_);
    RowBatch rows(waiting);
    for (std::span<const std::byte> row; count > 0 && rows.Next(row); --count) --rowCount_;
    const auto size = static_cast<std::size_t>(rows.Position() - waiting.data());
    taken_ += size;
    RowBatch block(waiting.first(size));
    try {
        reader.OnRows(block);
    } catch (const EUnexpectedResponse&) {
        session_.RaiseUnexpected();
    }
}
