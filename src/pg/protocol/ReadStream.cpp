#include "pg/protocol/ReadStream.h"

TPgSQLReadStream::~TPgSQLReadStream() {
    request_.reset();
    if (!use_.expired()) session_.ClosePortalLater(portal_);
}

void TPgSQLReadStream::StartReading(int count) {
    if (request_ || !hasMore_) return;
    request_.emplace(session_, *this);
    request_->Execute(portal_, count);
    request_->Start();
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
}

void TPgSQLReadStream::ReadRows(int count, ResultHandler& reader) {
    FinishReading();
    if (rowCount_ < count) {
        StartReading(count - rowCount_);
        FinishReading();
    }
    const auto waiting = rows_.Data().subspan(taken_);
    RowBatch rows(waiting);
    for (std::span<const std::byte> row; count > 0 && rows.Next(row); --count) --rowCount_;
    const auto size = static_cast<std::size_t>(rows.Position() - waiting.data());
    RowBatch block(waiting.first(size));
    reader.OnRows(block);
    taken_ += size;
    if (rowCount_ > 0) return;
    rows_.Clear();
    taken_ = 0;
}
