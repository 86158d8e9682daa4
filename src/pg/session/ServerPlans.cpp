#include "pg/session/ServerPlans.h"

#include <atomic>
#include <utility>

namespace {

constexpr std::uint64_t HabitRuns = 4;
constexpr std::uint64_t WorthwhileSize = 1000;  // of the text, as often as it has run
constexpr std::size_t MaxPlans = 100;           // they take the server's memory

constexpr std::chrono::milliseconds LongRun(2);
constexpr int MaxLongRuns = 2;
constexpr int Pause = 1000;

// Connections may share a session, so no two plans of this process have the same name.
std::string NewName() {
    static std::atomic<std::uint64_t> count = 0;
    return "PRSTMTST" + std::to_string(++count);
}

}  // namespace

ServerPlans::Use ServerPlans::Choose(StatementPlan& plan, std::size_t textSize, std::uint64_t request, bool isInTransaction,
                                     Clock::time_point now) {
    if (request != lastRequest_ || now >= end_ || names_.size() >= MaxPlans) {
        EndCalm();
        lastRequest_ = request;
        end_ = now + MaxCalm;
    }
    const bool ranInCalm = EnterCalm(plan);
    const bool runsAtOnce = plan.lastRun_ == request;
    const bool isSafe = runsAtOnce || (ranInCalm && !isInTransaction);
    const bool isWorthwhile = plan.pause_ == 0 && plan.runs_ * textSize >= WorthwhileSize;
    if (plan.runs_ < HabitRuns || !isSafe || !isWorthwhile) {
        plan.name_.clear();
        return {};
    }
    if (!plan.name_.empty()) return {plan.name_, true};
    if (!canKeep_()) return {};
    plan.name_ = names_.emplace_back(NewName());
    return {plan.name_, false};
}

void ServerPlans::HasRun(StatementPlan& plan, std::uint64_t request, Clock::duration time) {
    if (plan.runs_++ >= HabitRuns) StayCalm(request);
    plan.lastRun_ = request;
    EnterCalm(plan);
    plan.longRuns_ = time < LongRun ? 0 : plan.longRuns_ + 1;
    if (plan.pause_ > 0) --plan.pause_;
    if (plan.pause_ == 0 && plan.runs_ >= HabitRuns && plan.longRuns_ >= MaxLongRuns) plan.pause_ = Pause;
}

// False when the statement has not run in this calm yet. A plan of an earlier one is gone.
bool ServerPlans::EnterCalm(StatementPlan& plan) const {
    if (std::exchange(plan.lastCalm_, calm_) == calm_) return true;
    plan.name_.clear();
    return false;
}

void ServerPlans::EndCalm() {
    ++calm_;
    for (const auto& name : names_) close_(name);
    names_.clear();
}
