#include "pg/session/FloatTexts.h"

#include "pg/protocol/Trial.h"

namespace {

// Once its text is rounded, the largest float is out of range. The server finds that out when it plans the query.
constexpr std::string_view LargestFloat = "SELECT pg_catalog.float8in(pg_catalog.float8out('1.7976931348623157e+308'))";
// The logarithm is there to fail. What is set like this ends with the transaction.
constexpr std::string_view KeepDigits =
    "SELECT pg_catalog.ln(pg_catalog.set_config('extra_float_digits', pg_catalog.current_setting('extra_float_digits'), true)"
    "::pg_catalog.float8)";

}  // namespace

void FloatTexts::AddProof(PgRequest& request, bool isInTransaction) {
    if (!isInTransaction) return request.Plan(LargestFloat);
    const bool isOpen = protocol_.TransactionStatus() == 'T';
    if (isOpen && provenIn_ && provenIn_->IsOpen && provenIn_->Undone == undone_ && protocol_.CountChanges() == changes_) return;
    changes_ = protocol_.CountChanges();
    if (isOpen) request.Prelude(BeginTrial);
    request.Prelude(KeepDigits);
    if (isOpen) request.Prelude(EndTrial);
}

void FloatTexts::WereExact() {
    wereEverExact_ = true;
    provenIn_ = protocol_.WatchTransaction();
    undone_ = provenIn_ ? provenIn_->Undone : 0;
}
