#include "pg/session/KnownStatements.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "crypto/Random.h"
#include "pg/session/PlanText.h"
#include "runtime/Number.h"

namespace {

// A program that builds its texts from values never runs one twice. It must not fill the memory.
constexpr std::size_t MaxCount = 1000;
constexpr std::size_t MaxSize = 4 << 20;

// A text that runs only once or twice is not worth a plan.
constexpr int MinRuns = 2;

// Plans take the server's memory.
constexpr std::size_t MaxPlans = 100;
// One that was used less than so many uses ago stays. Else a few texts too many, run in turn, would drop each other's for ever.
constexpr std::uint64_t RecentUses = 10 * MaxPlans;

// A plan saves a fraction of a millisecond. A statement that takes longer than this has little to gain by it, and much to lose.
constexpr std::chrono::milliseconds SlowRun(2);
// So many runs later it is tried again.
constexpr int Patience = 1000;

// What other sessions change is noticed after this time at the latest, such as a new table that hides another.
constexpr std::chrono::seconds MaxAge(5);

// No other session ever uses the same names: should one reach this server session after all, it finds nothing or its own.
std::string NewStem() {
    std::array<std::byte, 16> random;
    DefaultRandom().Random(random);
    return "PRSTMT" + BytesToHex(random) + '_';
}

// Constants are in quotes, and so have the type of what they are compared with. Else an operator that somebody has made for the
// two types would be taken before the server's own, and run with the rights of this user.

// Which functions of users' own a database has is told by one number, which is another one after each change. Reading what they
// do takes longer, so the connections of a process share what was found last: that number, doubled, and one more when they may
// change the catalog.
std::atomic<std::int64_t> LastFunctions = -1;

constexpr std::string_view FunctionsStamp =
    "SELECT ((COALESCE(pg_catalog.sum((xmin::pg_catalog.text::pg_catalog.int8 << 16) # oid::pg_catalog.int8), 0)"
    " + pg_catalog.date_part('epoch', pg_catalog.pg_postmaster_start_time())::pg_catalog.numeric * '1000000')"
    " % '4000000000000000000')::pg_catalog.int8 AS stamp FROM pg_catalog.pg_proc WHERE oid >= '16384'";

// Functions of extensions, and those written in C, leave the tables of others alone.
constexpr std::string_view HasChangingFunctions =
    "EXISTS (SELECT 1 FROM pg_catalog.pg_proc f JOIN pg_catalog.pg_language l ON l.oid = f.prolang"
    " WHERE f.oid >= '16384' AND l.lanname NOT IN ('internal', 'c')"
    " AND (l.lanname NOT IN ('sql', 'plpgsql')"
    " OR f.prosrc ~* '[[:<:]](create|drop|alter|import|execute|set_config|search_path|schema|reset)[[:>:]]'"
    " OR l.lanname = 'sql' AND f.prosrc ~* '[[:<:]]select[[:>:]][^;]*[[:<:]]into[[:>:]]')"
    " AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_depend"
    " WHERE classid = '1255' AND objid = f.oid AND deptype = 'e'))";

}  // namespace

KnownStatement* KnownStatements::Find(std::string_view key) {
    const auto found = key.size() > MaxTextSize ? statements_.end() : statements_.find(key);
    return found == statements_.end() ? nullptr : &found->second;
}

KnownStatement& KnownStatements::Learn(std::string_view key, KnownStatement statement) {
    statement.runs_ = 1;
    statement.checkedAt_ = KnownStatement::Clock::now();
    if (key.size() > MaxTextSize) return longOne_ = std::move(statement);
    if (statements_.size() >= MaxCount || size_ + key.size() > MaxSize) Clear();
    const auto [place, isNew] = statements_.try_emplace(std::string(key));
    if (isNew) size_ += key.size();
    DropPlan(place->second);
    return place->second = std::move(statement);
}

void KnownStatements::Forget(std::string_view key) {
    const auto found = statements_.find(key);
    if (found == statements_.end()) return;
    DropPlan(found->second);
    size_ -= found->first.size();
    statements_.erase(found);
}

bool KnownStatements::IsCheckDue(KnownStatement& statement) {
    const auto now = KnownStatement::Clock::now();
    if (now < statement.checkedAt_ + MaxAge) return false;
    statement.checkedAt_ = now;
    return true;
}

void KnownStatements::Clear() {
    DropPlans();
    statements_.clear();
    size_ = 0;
}

// Plans

KnownStatements::Plan KnownStatements::UsePlan(std::string_view key, KnownStatement& statement) {
    if (std::exchange(meaning_, session_->GetMeaning()) != session_->GetMeaning()) {
        DropPlans();
        answeredUntil_ = {};
    }
    wantsAnswer_ = false;
    const auto now = KnownStatement::Clock::now();
    const auto transaction = session_->GetTransaction();
    const bool isIdle = session_->TransactionStatus() == 'I';
    const auto ranIn = std::exchange(statement.ranIn_, transaction);
    if (ranIn < (isIdle ? sessionStart_ : transaction)) statement.runs_ = std::min(statement.runs_, 0);

    const bool isUsable = !statement.plan_.empty() && (isIdle || statement.usedIn_ == transaction);
    if (!isUsable && ++statement.runs_ <= MinRuns) return {};
    if (!statement.CanHavePlan || session_->IsRedshift || session_->TransactionStatus() == 'E') return {};
    wantsAnswer_ = now >= answeredUntil_;
    if (wantsAnswer_ || !keepsPlans_) return {};

    const bool isParsed = isUsable && now < statement.madeAt_ + MaxAge;
    if (!isParsed) {
        statement.CanHavePlan = !NamesTheMoment(key);
        if (!statement.CanHavePlan || !MakePlan(statement)) return {};
    }
    statement.usedIn_ = transaction;
    statement.lastUse_ = ++uses_;
    return {statement.plan_, isParsed, statement.planColumns_};
}

bool KnownStatements::MakePlan(KnownStatement& statement) {
    DropPlan(statement);
    if (planned_.size() >= MaxPlans) {
        const auto getLastUse = [](const KnownStatement* other) { return other->lastUse_; };
        auto& oldest = **std::ranges::min_element(planned_, {}, getLastUse);
        if (oldest.lastUse_ + RecentUses > ++uses_) return false;
        DropPlan(oldest);
    }
    if (stem_.empty()) stem_ = NewStem();
    planned_.push_back(&statement);
    statement.plan_ = stem_ + std::to_string(++uses_);
    statement.planColumns_ = std::make_shared<DescribedColumns>();
    statement.madeAt_ = KnownStatement::Clock::now();
    return true;
}

void KnownStatements::PlanRan(KnownStatement& statement, std::chrono::steady_clock::duration time) {
    if (time < SlowRun) return;
    DropPlan(statement);
    statement.runs_ = -Patience;
}

void KnownStatements::DropPlan(KnownStatement& statement) {
    if (statement.plan_.empty()) return;
    session_->CloseStatementLater(statement.plan_);
    statement.plan_.clear();
    statement.runs_ = 0;
    std::erase(planned_, &statement);
}

void KnownStatements::DropPlans() {
    while (!planned_.empty()) DropPlan(*planned_.back());
}

void KnownStatements::SessionReset() {
    DropPlans();
    sessionStart_ = session_->GetTransaction() + 1;
}

// Whether plans are safe here

std::string KnownStatements::GetQuestion() const {
    if (!wantsAnswer_ || isRefused_) return {};
    const auto known = LastFunctions.load();
    std::string question("stamp, CASE stamp WHEN ");
    question.append(std::to_string(known / 2)).append(known % 2 == 0 ? " THEN false ELSE " : " THEN true ELSE ");
    return question.append(HasChangingFunctions).append(" END FROM (").append(FunctionsStamp).append(") functions");
}

void KnownStatements::TakeAnswer(const std::vector<std::string>& answer) {
    wantsAnswer_ = false;
    isRefused_ = answer.size() != 2 || !session_->IsDirect();
    if (isRefused_) return;
    const bool hasChangingFunctions = answer[1] == "t";
    LastFunctions = TryParseDecimal<std::int64_t>(answer[0]).value_or(0) * 2 + hasChangingFunctions;
    keepsPlans_ = !hasChangingFunctions;
    answeredUntil_ = KnownStatement::Clock::now() + MaxAge;
}
