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
// One that was used less than so many uses ago stays. Else a few texts too many, run in turn, would drop each other's for ever.
constexpr std::uint64_t RecentUses = 10 * MaxPlans;

// What other sessions change is noticed after this time at the latest, such as a new table that hides another.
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

KnownStatement* KnownStatements::Find(std::string_view key) {
    if (key.size() > MaxTextSize) return nullptr;
    const auto found = statements_.find(key);
    if (found == statements_.end()) return nullptr;
    if (KnownStatement::Clock::now() < found->second.learnedAt_ + MaxAge) return &found->second;
    Forget(key);
    return nullptr;
}

KnownStatement& KnownStatements::Learn(std::string_view key, KnownStatement statement) {
    if (key.size() > MaxTextSize) return longOne_ = std::move(statement);
    Forget(key);
    if (statements_.size() >= MaxCount || size_ + key.size() > MaxSize) Clear();
    size_ += key.size();
    statement.learnedAt_ = KnownStatement::Clock::now();
    return statements_.emplace(key, std::move(statement)).first->second;
}

KnownStatement KnownStatements::Forget(std::string_view key) {
    const auto found = statements_.find(key);
    if (found == statements_.end()) return {};
    DropPlan(found->second);
    size_ -= found->first.size();
    auto statement = std::move(found->second);
    statements_.erase(found);
    return statement;
}

// Plans

// Only functions that may change data may also change the catalog, and those written in C do not. Some things no question behind
// a statement can tell: triggers that wait for the end of the transaction, and functions that change the search path.
const std::string_view KnownStatements::FactsQuery =
    "SELECT pg_catalog.pg_backend_pid(), CASE WHEN NOT EXISTS (SELECT 1 FROM pg_catalog.pg_proc "
    "WHERE oid >= 16384 AND provolatile = 'v' AND prolang NOT IN (12, 13)) THEN 0 "
    "WHEN pg_catalog.current_setting('track_counts')::pg_catalog.bool "
    "AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_trigger WHERE tgdeferrable AND NOT tgisinternal) "
    "AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_proc WHERE oid >= 16384 AND prosrc ILIKE '%search_path%') THEN 1 ELSE 2 END";

bool KnownStatements::NeedsFacts() const { return KnownStatement::Clock::now() >= factsUntil_; }

void KnownStatements::SetFacts(bool isOwnProcess, Functions functions) {
    isOwnProcess_ = isOwnProcess;
    functions_ = functions;
    factsUntil_ = KnownStatement::Clock::now() + MaxAge;
}

KnownStatements::Plan KnownStatements::UsePlan(KnownStatement& statement, char transactionStatus) {
    const auto lastPeriod = std::exchange(statement.ranIn_, period_);
    // A text that runs only once or twice is not worth a name.
    if (lastPeriod < sessionStart_ || !statement.CanKeepPlan || !isOwnProcess_ || functions_ == Functions::Unwatched) return {};
    const bool cannotFail = transactionStatus == 'I' || statement.checkedIn_ == period_;
    if (!cannotFail && lastPeriod != period_) return {};

    const bool isParsed = !statement.plan_.empty() && cannotFail;
    if (!isParsed && !MakePlan(statement)) return {};
    statement.checkedIn_ = period_;
    statement.lastUse_ = ++counter_;
    return {statement.plan_, isParsed, statement.planColumns_};
}

bool KnownStatements::MakePlan(KnownStatement& statement) {
    DropPlan(statement);
    if (planned_.size() >= MaxPlans) {
        const auto getLastUse = [](const KnownStatement* other) { return other->lastUse_; };
        auto& oldest = **std::ranges::min_element(planned_, {}, getLastUse);
        if (oldest.lastUse_ + RecentUses > ++counter_) return false;
        DropPlan(oldest);
    }
    if (stem_.empty()) stem_ = NewStem();
    planned_.push_back(&statement);
    statement.plan_ = stem_ + std::to_string(++counter_);
    statement.planColumns_ = std::make_shared<DescribedColumns>();
    return true;
}

void KnownStatements::DropPlan(KnownStatement& statement) {
    if (statement.plan_.empty()) return;
    session_->CloseStatementLater(statement.plan_);
    statement.plan_.clear();
    std::erase(planned_, &statement);
}

void KnownStatements::DropPlans() {
    while (!planned_.empty()) DropPlan(*planned_.back());
}

// What changes the meaning

std::string_view KnownStatements::GetChangesQuery(const KnownStatement& statement) const {
    if (!isOwnProcess_ || functions_ != Functions::Watched) return {};
    // A transaction without a number has written nothing at all. That is the cheapest question.
    if (!statement.MayWrite && changes_.empty()) return "SELECT pg_catalog.txid_current_if_assigned()";
    // How often this session has made or dropped something, which pg_depend (2608) always notes, or has changed a table or
    // column. The server starts anew from time to time, but never within a transaction.
    return "SELECT pg_catalog.pg_stat_get_xact_tuples_inserted(2608) + pg_catalog.pg_stat_get_xact_tuples_deleted(2608) + "
           "pg_catalog.pg_stat_get_xact_tuples_updated(1259) + pg_catalog.pg_stat_get_xact_tuples_updated(1249)";
}

void KnownStatements::TellChanges(KnownStatement& statement, std::string_view answer) {
    if (answer == (changes_.empty() ? "0" : changes_)) {
        if (statement.MayWrite) changes_ = answer;
        return;
    }
    statement.MayWrite = true;
    changes_ = answer;
    FunctionsRan();
}

void KnownStatements::FunctionsRan() {
    if (functions_ == Functions::None) return;
    DropPlans();
    ++period_;
}

void KnownStatements::MeaningChanged() {
    Clear();
    changedInTransaction_ = changedInSession_ = true;
    factsUntil_ = {};
}

void KnownStatements::TransactionEnded() {
    ++period_;
    changes_.clear();
    if (changedInTransaction_) Clear();
    changedInTransaction_ = false;
}

void KnownStatements::SessionReset() {
    if (changedInSession_) Clear();
    changedInTransaction_ = changedInSession_ = false;
    sessionStart_ = ++period_;
    SettingChanged();
}

void KnownStatements::Clear() {
    DropPlans();
    statements_.clear();
    size_ = 0;
}
