/*
 * Reads a portal ahead in blocks: StartReading leaves a request on the session, OnRows collects
 * what arrives in one buffer, and ReadRows hands it out from the front. Rows are grouped in parts
 * by the session's change count, and the reader is called once for each part that it touches.
 */
#include "pg/protocol/ReadStream.h"

TPgSQLReadStream::~TPgSQLReadStream() {
    // Its answer may still arrive in OnRows, which needs rows_ and parts_; as members these would
    // die before request_.
    request_.reset();
    if (!use_.expired()) session_.ClosePortalLater(portal_);
}

void TPgSQLReadStream::StartReading(int count) {
    if (request_ || !hasMore_) return;
    request_.emplace(session_, *this);
    request_->Execute(portal_, count);
    request_->Start();
    // OnSuspended sets it again when the server stops at the limit.
    hasMore_ = false;
}

void TPgSQLReadStream::FinishReading() {
    if (!request_) return;
    request_->Run();
    request_.reset();
}

void TPgSQLReadStream::OnRows(RowBatch& rows) {
    const auto* start = rows.Position();
    for (std::span<const std::byte> row; rows.Next(row);) ++rowCount_;
    rows_.Append({start, rows.Position()});
    const auto changes = session_.CountChanges();
    if (parts_.empty() || parts_.back().Changes != changes) parts_.push_back({changes, getSettings_(), 0});
    parts_.back().End = rows_.Size();
}

void TPgSQLReadStream::ReadRows(int count, const Reader& read) {
    FinishReading();
    if (rowCount_ < count) {
        StartReading(count - rowCount_);
        FinishReading();
    }
    while (count > 0 && rowCount_ > 0) {
        const auto& part = parts_.front();
        const auto waiting = rows_.Data().subspan(taken_, part.End - taken_);
        RowBatch rows(waiting);
        for (std::span<const std::byte> row; count > 0 && rows.Next(row); --count) --rowCount_;
        const auto size = static_cast<std::size_t>(rows.Position() - waiting.data());
        RowBatch block(waiting.first(size));
        read(part.Settings, block);
        taken_ += size;
        if (taken_ == part.End) parts_.pop_front();
    }
    if (rowCount_ > 0) return;
    rows_.Clear();
    taken_ = 0;
}
