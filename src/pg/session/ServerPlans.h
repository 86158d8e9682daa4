#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Of one statement: what decides about its plan.
class StatementPlan {
    friend class ServerPlans;

    std::uint64_t runs_ = 0;
    std::uint64_t lastRun_ = 0;   // the session's request
    std::uint64_t lastCalm_ = 0;  // in which the statement ran
    int longRuns_ = 0;            // in a row
    int pause_ = 0;               // so many runs go without a plan
    std::string name_;            // of the plan, which lasts as long as that calm; empty without one
};

// The plans that the server keeps for a session, so that it need not parse and plan again what runs again and again.
//
// The server notices when the tables of a plan change, but not when a name comes to mean another table. So plans last as long as
// the calm: a second at the most, in which the session runs nothing but habits, and commits. A habit is a statement that the
// session has run five times before. Any other request ends the calm, and with it all plans.
//
// - A habit gets a plan when it runs for the second time in a calm, and the server has read 1000 characters of it in all. Short
//   programs have no use for a plan, and reading a short text costs next to nothing.
// - In an open transaction only a statement that runs again at once has a plan, for nothing can have changed in between. With
//   any other the server might refuse the plan, and that would cost the transaction.
// - After two runs in a row that took over 2 ms, the next 1000 runs of a statement have no plan. A plan saves no more than a
//   fraction of that. It may also be the cause: the server may have planned for all values at once, and badly for most.
class ServerPlans {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::seconds MaxCalm{1};

    // canKeep: whether the server keeps plans for this session alone. Behind a pooler it does not. Called before the first plan.
    // close: the server need not keep the plan of that name any more.
    ServerPlans(std::function<bool()> canKeep, std::function<void(const std::string& name)> close)
        : canKeep_(std::move(canKeep)), close_(std::move(close)) {}

    // How a statement runs next: as the unnamed one, when the name is empty, or under this name, which may be parsed already.
    struct Use {
        std::string Name;
        bool IsParsed = false;
    };
    // Requests are counted by the session. `request` is the last one here, and the run or the commit itself in the two below.
    Use Choose(StatementPlan& plan, std::size_t textSize, std::uint64_t request, bool isInTransaction, Clock::time_point now);
    void HasRun(StatementPlan& plan, std::uint64_t request, Clock::duration time);  // with or without a plan, and did not fail
    void HasCommitted(std::uint64_t request) { StayCalm(request); }

    void EndCalm();

private:
    bool EnterCalm(StatementPlan& plan) const;
    void StayCalm(std::uint64_t request) {
        if (lastRequest_ + 1 == request) lastRequest_ = request;
    }

    std::function<bool()> canKeep_;
    std::function<void(const std::string& name)> close_;
    std::vector<std::string> names_;  // of the plans that the server has
    std::uint64_t calm_ = 0;          // its number
    Clock::time_point end_;           // of the calm, at the latest
    std::uint64_t lastRequest_ = 0;   // that belongs to the calm
};
