#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Of one statement: what decides about its plan.
class StatementPlan {
public:
    using Clock = std::chrono::steady_clock;

    // With or without a plan. What fails at once is no reason for one. What fails late may have been ended by a time limit.
    void HasRun(Clock::duration time, bool hasFailed = false);
    // The text is as good as new, and has no plan. What has taken long still needs none.
    void StartAnew() {
        if (runs_ > 0) {
            runs_ = 0;
            pause_ = 100;  // nobody counts any more how long ago the last one was
        }
        plans_ = 0;
    }

private:
    friend class ServerPlans;

    int runs_ = 0;
    int pause_ = 100;                // in runs: the last one, or a tenth of the first
    std::uint8_t wereLong_ = 0;      // the last eight, a bit each
    std::uint64_t transaction_ = 0;  // of the last Choose
    std::string name_;               // of its plan
    std::uint64_t plans_ = 0;        // among which that was made
};

// The plans that the server keeps for a session: from its fifth run on, a statement is parsed and planned no more. The server
// itself sees to it that a plan follows the tables. All plans end when the session has changed what texts mean, as by a SET, and
// after ten seconds: what a function or another session has put in front of a table may show no later than that.
//
// - The server refuses a plan whose columns have changed, and that would cost an open transaction. There only what has run before
//   has a plan: its locks keep others from altering the tables.
// - After two of eight runs that took over 2 ms, or one that failed, the next 1000 runs have none. A plan saves no more than a
//   fraction of that, and may be the cause: the server may have planned for all values at once, and badly for most. So when that
//   comes again soon, the next 10,000 have none, and so on.
class ServerPlans {
public:
    // newName: for the next plan. None where the server does not keep plans for this session alone, as behind a pooler.
    // close: the server need not keep the plan of that name any more.
    ServerPlans(std::function<std::string()> newName, std::function<void(const std::string& name)> close)
        : newName_(std::move(newName)), close_(std::move(close)) {}

    // How a statement runs next: as the unnamed one, when the name is empty, or under this name, which may be parsed already.
    struct Use {
        std::string Name;
        bool IsParsed = false;
    };
    // changes: of what texts mean, so far. transaction: the number of the one that is open, or of the next one.
    Use Choose(StatementPlan& plan, std::uint64_t changes, std::uint64_t transaction, bool isOpen);
    void End();  // all of them

private:
    std::function<std::string()> newName_;
    std::function<void(const std::string& name)> close_;
    std::vector<std::string> names_;
    std::uint64_t plans_ = 1;  // so often all have ended
    std::uint64_t changes_ = 0;
    StatementPlan::Clock::time_point began_{};
};
