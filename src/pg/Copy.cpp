#include "pg/Copy.h"

#include "pg/session/Transaction.h"

namespace {

constexpr std::size_t PartSize = 65536;

}  // namespace

TPgSQLCopyIn::TPgSQLCopyIn(TPgSQLProtocol& protocol, std::string_view sql, TPgSQLTransaction* transaction)
    : request_(protocol, *this) {
    if (transaction) transaction->AddBegin(request_);
    request_.Query(sql);
    request_.takesCopy_ = true;
    request_.Send();
    request_.ReadAnswers(true);
    if (request_.inCopy_) return;
    request_.Finish();
    throw EPgError(TPgSeverity::sError, "The statement does not ask for data");
}

TPgSQLCopyIn::~TPgSQLCopyIn() {
    if (!IsOpen()) request_.done_ = true;
    if (request_.done_ || !request_.inCopy_) return;
    try {
        request_.net_.Out().Clear();
        WriteEnd('f');
    } catch (const std::exception&) {
        // What the server says to this is no news.
    }
}

void TPgSQLCopyIn::CheckOpen() const {
    if (!IsOpen()) throw InvalidOperationException("The COPY has ended");
}

void TPgSQLCopyIn::Write(std::span<const std::byte> data) {
    CheckOpen();
    while (!data.empty()) {
        const auto piece = data.first(std::min(data.size(), PartSize));
        {
            auto message = request_.net_.Message('d');
            request_.net_.Out().Append(piece);
        }
        data = data.subspan(piece.size());
        if (request_.net_.Out().Size() >= PartSize) {
            request_.Send();
            CheckAnswers();
        }
    }
}

// After an error the server passes over the rest of the data.
void TPgSQLCopyIn::CheckAnswers() {
    request_.inCopy_ = false;
    request_.ReadAnswers(false);
    if (!request_.failure_) {
        request_.inCopy_ = true;
        return;
    }
    request_.ReadAnswers(true);
    request_.Finish();
}

CommandTag TPgSQLCopyIn::Finish() {
    CheckOpen();
    WriteEnd('c');
    return tag_;
}

void TPgSQLCopyIn::WriteEnd(char code) {
    {
        auto message = request_.net_.Message(code);
        if (code == 'f') request_.net_.WriteCString("the client gave up");
    }
    request_.Send();
    request_.inCopy_ = false;
    request_.ReadAnswers(true);
    request_.Finish();
}
