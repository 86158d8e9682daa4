#include "pg/session/ServerPlans.h"

#include <algorithm>
#include <array>
#include <climits>
#include <utility>

#include "crypto/Random.h"

namespace {

using Clock = std::chrono::steady_clock;

// A text that runs only once or twice is not worth a plan.
constexpr int MinRuns = 2;

// Plans take the server's memory.
constexpr std::size_t MaxPlans = 100;

// A plan saves a fraction of a millisecond. A run that takes so much longer than those without it may be its fault, or a hiccup
// of the machine. The second one ends the plan, unless it has saved more than was lost.
constexpr std::chrono::milliseconds SlowRun(2);
// It is tried again when the runs without it have taken so many times what was lost.
constexpr int Patience = 20;

// No other session ever uses the same names: should one reach this server session after all, it finds nothing or its own.
std::string NewStem() {
    std::array<std::byte, 16> random;
    DefaultRandom().Random(random);
    return "PRSTMT" + BytesToHex(random) + '_';
}

}  // namespace

StatementPlan ServerPlans::New() const {
    StatementPlan plan;
    plan.runs_ = 1;
    plan.ranIn_ = session_->GetTransaction();
    return plan;
}

ServerPlans::Use ServerPlans::Choose(StatementPlan& plan) {
    const auto transaction = session_->GetTransaction();
    const bool isIdle = session_->TransactionStatus() == 'I';
    if (std::exchange(meaning_, session_->GetMeaning()) != session_->GetMeaning()) {
        DropAll();
        Functions.Forget();
        countedFrom_ = transaction;
    }
    if (std::exchange(plan.ranIn_, transaction) < (isIdle ? countedFrom_ : transaction)) plan.runs_ = std::min(plan.runs_, 0);

    const bool isUsable = !plan.name_.empty() && (isIdle || plan.usedIn_ == transaction);
    if (!isUsable && ++plan.runs_ <= MinRuns) return {};
    if (session_->IsRedshift || session_->TransactionStatus() == 'E') return {};
    Use use{.IsWorthwhile = true};
    if (!Functions.AllowPlans()) return use;

    use.IsParsed = isUsable && Clock::now() < plan.madeAt_ + MaxAge;
    if (!use.IsParsed && !Make(plan)) return use;
    plan.usedIn_ = transaction;
    use.Name = plan.name_;
    use.Columns = plan.columns_;
    return use;
}

bool ServerPlans::Make(StatementPlan& plan) {
    Drop(plan);
    const auto now = Clock::now();
    if (plans_.size() >= MaxPlans) {
        const auto old = std::ranges::find_if(plans_, [&](auto* other) { return other->madeAt_ + MaxAge < now; });
        if (old == plans_.end()) return false;
        Drop(**old);
    }
    if (stem_.empty()) stem_ = NewStem();
    plans_.push_back(&plan);
    plan.name_ = stem_ + std::to_string(++made_);
    plan.columns_ = std::make_shared<DescribedColumns>();
    plan.madeAt_ = now;
    plan.lost_ = {};
    plan.wasSlow_ = false;
    return true;
}

void ServerPlans::HasRun(StatementPlan& plan, const Use& use, std::chrono::steady_clock::duration time) {
    if (use.IsWorthwhile) Functions.CountTime(time);
    const auto lost = time - plan.usualTime_;
    if (!use.IsParsed) {
        plan.usualTime_ += plan.usualTime_ == time.zero() ? time : lost / 8;
        return;
    }
    plan.lost_ += lost;
    if (lost < SlowRun || !std::exchange(plan.wasSlow_, true) || plan.lost_ < time.zero()) return;
    Drop(plan);
    plan.runs_ = -static_cast<int>(std::min<Clock::rep>(Patience * plan.lost_ / plan.usualTime_, INT_MAX));
}

void ServerPlans::Drop(StatementPlan& plan) {
    if (plan.name_.empty()) return;
    session_->CloseStatementLater(plan.name_);
    plan.name_.clear();
    plan.runs_ = 0;
    std::erase(plans_, &plan);
}

void ServerPlans::DropAll() {
    while (!plans_.empty()) Drop(*plans_.back());
}

void ServerPlans::SessionReset() {
    DropAll();
    countedFrom_ = session_->GetTransaction() + 1;
}
