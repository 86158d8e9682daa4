/*
 * Decides whether a statement runs under a name that the server keeps, from how its earlier runs
 * went. HasRun moves one counter, which is negative during a pause, and Choose offers a name once
 * it has reached 4. Choose also notes the transaction, even when it offers none.
 */
#include "pg/session/ServerPlans.h"

#include <algorithm>
#include <bit>
#include <utility>

using namespace std::chrono_literals;

void StatementPlan::HasRun(Clock::duration time, bool hasFailed) {
    constexpr int enough = 1000;
    const bool isLong = time > 2ms && runs_ != 0;  // a new session has to read the server's catalogs first
    wereLong_ = wereLong_ << 1 | isLong;
    if (isLong && (hasFailed || std::popcount(wereLong_) > 1)) {
        // Trouble after 1 to 999 counted runs makes the pause ten times as long, so 1000 becomes
        // 10,000. Otherwise it is 1000 again.
        pause_ = runs_ > 0 && runs_ < enough ? std::min(10 * pause_, 1'000'000) : enough;
        runs_ = -pause_;
    } else {
        runs_ = std::min(runs_ + !hasFailed, enough);
    }
}

ServerPlans::Use ServerPlans::Choose(StatementPlan& plan, std::uint64_t changes, std::uint64_t transaction, bool isOpen) {
    constexpr int runsBefore = 4;
    constexpr std::size_t maxPlans = 100;  // they take the server's memory
    const auto now = StatementPlan::Clock::now();
    if (std::exchange(changes_, changes) != changes || now > began_ + 10s) {
        End();
        began_ = now;
    }
    const bool ranThere = std::exchange(plan.transaction_, transaction) == transaction;
    if (plan.runs_ < runsBefore || (isOpen && !ranThere)) return {};
    if (plan.plans_ == plans_) return {plan.name_, true};
    if (names_.size() == maxPlans) return {};
    const auto name = newName_();
    if (name.empty()) return {};
    names_.push_back(name);
    plan.name_ = name;
    plan.plans_ = plans_;
    return {name, false};
}

void ServerPlans::End() {
    // This makes the names in all statements stale at once, without visiting them.
    ++plans_;
    for (const auto& name : names_) close_(name);
    names_.clear();
}
