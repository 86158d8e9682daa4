#include "pg/session/KnownStatements.h"

#include <algorithm>
#include <array>

#include "crypto/Random.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxCount = 1000;
constexpr std::size_t MaxSize = 4 << 20;

// Plans take the server's memory.
constexpr std::size_t MaxPlans = 100;
// The server does not notice when another session creates a table that hides the one a plan uses. So none gets old.
constexpr std::chrono::seconds MaxAge(5);

// No other session ever uses the same names: should one reach this server session after all, it finds nothing or its own.
std::string NewStem() {
    std::array<std::byte, 16> random;
    DefaultRandom().Random(random);
    return "PRSTMT" + BytesToHex(random) + '_';
}

}  // namespace

bool KnownStatement::HasSameTypes(const KnownStatement& other) const {
    return ParamTypes == other.ParamTypes &&
           std::ranges::equal(Columns, other.Columns, {}, &TPgSQLItemDesc::TypeOID, &TPgSQLItemDesc::TypeOID);
}

KnownStatements::KnownStatements(SessionState& session) : session_(&session) {}

KnownStatement* KnownStatements::Find(std::string_view sql) {
    const auto found = statements_.find(sql);
    if (found == statements_.end()) return nullptr;
    auto& statement = found->second;
    if (statement.plan_.empty() || KnownStatement::Clock::now() < statement.plannedAt_ + MaxAge) return &statement;
    Forget(sql);
    return nullptr;
}

KnownStatement& KnownStatements::Learn(std::string_view sql, KnownStatement statement) {
    Forget(sql);
    if (statements_.size() >= MaxCount || size_ + sql.size() > MaxSize) Clear();
    size_ += sql.size();
    return statements_.emplace(sql, std::move(statement)).first->second;
}

KnownStatement KnownStatements::Forget(std::string_view sql) {
    const auto found = statements_.find(sql);
    if (found == statements_.end()) return {};
    DropPlan(found->second);
    size_ -= found->first.size();
    auto statement = std::move(found->second);
    statements_.erase(found);
    return statement;
}

// Plans

KnownStatements::Plan KnownStatements::UsePlan(KnownStatement& statement, char transactionStatus) {
    const auto lastPeriod = std::exchange(statement.ranIn_, period_);
    // A text that runs only once or twice is not worth a name.
    if (lastPeriod < sessionStart_ || !statement.CanKeepPlan || !isOwnProcess_.value_or(false)) return {};
    const bool cannotFail = transactionStatus == 'I' || statement.checkedIn_ == period_ || statement.Columns.empty();
    if (!cannotFail && lastPeriod != period_) return {};

    const bool isParsed = !statement.plan_.empty() && cannotFail;
    if (!isParsed) {
        DropPlan(statement);
        MakePlan(statement);
    }
    statement.checkedIn_ = period_;
    statement.lastUse_ = ++counter_;
    return {statement.plan_, isParsed, statement.planColumns_};
}

void KnownStatements::MakePlan(KnownStatement& statement) {
    const auto getLastUse = [](const KnownStatement* other) { return other->lastUse_; };
    if (planned_.size() >= MaxPlans) DropPlan(**std::ranges::min_element(planned_, {}, getLastUse));
    if (stem_.empty()) stem_ = NewStem();
    planned_.push_back(&statement);
    statement.plan_ = stem_ + std::to_string(++counter_);
    statement.planColumns_ = std::make_shared<DescribedColumns>();
    statement.plannedAt_ = KnownStatement::Clock::now();
}

void KnownStatements::DropPlan(KnownStatement& statement) {
    if (statement.plan_.empty()) return;
    session_->CloseStatementLater(statement.plan_);
    statement.plan_.clear();
    std::erase(planned_, &statement);
}

// What changes the meaning

void KnownStatements::MeaningChanged() {
    Clear();
    changedInTransaction_ = changedInSession_ = true;
}

void KnownStatements::TransactionEnded() {
    ++period_;
    if (changedInTransaction_) Clear();
    changedInTransaction_ = false;
}

void KnownStatements::SessionReset() {
    if (changedInSession_) Clear();
    changedInTransaction_ = changedInSession_ = false;
    sessionStart_ = ++period_;
    SettingChanged();
}

void KnownStatements::SettingChanged() {
    while (!planned_.empty()) DropPlan(*planned_.back());
}

void KnownStatements::Clear() {
    SettingChanged();
    statements_.clear();
    size_ = 0;
}
