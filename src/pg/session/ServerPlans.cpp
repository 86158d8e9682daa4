#include "pg/session/ServerPlans.h"

#include <utility>

namespace {

constexpr std::uint64_t HabitRuns = 4;          // and the first one, which only brings the description
constexpr std::uint64_t WorthwhileSize = 1000;  // of the text, as often as it has run
constexpr std::size_t MaxPlans = 100;           // they take the server's memory

constexpr std::chrono::milliseconds LongRun(2);
constexpr int MaxLongRuns = 2;
constexpr int Pause = 1000;

}  // namespace

ServerPlans::Use ServerPlans::Choose(StatementPlan& plan, std::size_t textSize, const Moment& moment) {
    const bool isOver = moment.Disturbances != began_.Disturbances || moment.Time >= began_.Time + MaxCalm ||
                        (began_.IsInTransaction && moment.Transactions != began_.Transactions);
    if (isOver || names_.size() >= MaxPlans) {
        EndCalm();
        began_ = moment;
    }
    const bool ranInCalm = std::exchange(plan.calm_, calm_) == calm_;
    const bool ranInTransaction = std::exchange(plan.transaction_, moment.Transactions) == moment.Transactions;
    const bool isSafe = ranInCalm && (ranInTransaction || !moment.IsInTransaction);
    const bool isWorthwhile = plan.pause_ == 0 && plan.runs_ * textSize >= WorthwhileSize;
    if (!isSafe || !isWorthwhile) {
        plan.name_.clear();
        return {};
    }
    if (!plan.name_.empty()) return {plan.name_, true};
    plan.name_ = newName_();
    if (!plan.name_.empty()) names_.push_back(plan.name_);
    return {plan.name_, false};
}

bool ServerPlans::HasRun(StatementPlan& plan, Clock::duration time) {
    const bool isHabit = plan.runs_++ >= HabitRuns;
    plan.longRuns_ = time < LongRun ? 0 : plan.longRuns_ + 1;
    if (plan.pause_ > 0) --plan.pause_;
    if (plan.pause_ == 0 && plan.runs_ >= HabitRuns && plan.longRuns_ >= MaxLongRuns) plan.pause_ = Pause;
    return isHabit;
}

void ServerPlans::EndCalm() {
    ++calm_;
    for (const auto& name : names_) close_(name);
    names_.clear();
}
