#include "pg/session/FloatTexts.h"

#include "pg/protocol/Trial.h"

namespace {

// Once it is rounded, it is too much for a real. The server finds that out when it plans the query.
constexpr std::string_view TextOfFloat = "SELECT '3.4028235677973362e+38'::float::varchar::real";
// The logarithm is there to fail. What is set like this ends with the transaction.
constexpr std::string_view KeepDigits =
    "SELECT pg_catalog.ln(pg_catalog.set_config('extra_float_digits', pg_catalog.current_setting('extra_float_digits'), true)"
    "::pg_catalog.float8)";

}  // namespace

void FloatTexts::AddProof(PgRequest& request, bool isInTransaction) {
    if (!isInTransaction) return request.Plan(TextOfFloat);
    const bool isOpen = session_.TransactionStatus() == 'T';
    if (isOpen && provenIn_ && provenIn_->IsOpen && provenIn_->Undone == undone_ && session_.CountChanges() == changes_) return;
    changes_ = session_.CountChanges();
    if (isOpen) request.Prelude(BeginTrial);
    request.Prelude(KeepDigits);
    if (isOpen) request.Prelude(EndTrial);
}

void FloatTexts::WereExact() {
    provenIn_ = session_.WatchTransaction();
    undone_ = provenIn_ ? provenIn_->Undone : 0;
}
