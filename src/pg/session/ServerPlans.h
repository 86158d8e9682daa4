#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// What decides about the plan of one statement.
class StatementPlan {
    friend class ServerPlans;

    std::uint64_t runs_ = 0;
    int longRuns_ = 0;           // in a row
    int pause_ = 0;              // so many runs go without a plan
    std::uint64_t lastRun_ = 0;  // the session's request
    std::uint64_t calm_ = 0;     // in which that was
    std::string name_;           // on the server, as long as the calm lasts; empty without a plan
};

// The plans that the server keeps for a session, so that it need not parse and plan again what runs again and again.
//
// The server notices when the tables of a plan change, but not when a name comes to mean another one. So plans last as long as
// the calm: a second at the most, in which the session runs nothing but habits, and commits. A habit is a statement that it has
// run some times before. Any other request ends the calm, and all plans with it.
//
// - A habit gets a plan when it runs for the second time in a calm, and the server has read 500 characters of it. To read a short
//   text takes less than to make a plan, and most programs are short.
// - In an open transaction only a statement that runs again at once has one. Nothing can have changed then; else the server might
//   refuse the plan, and that would cost the transaction.
// - Two long runs in a row end the plan of a statement for its next 1000 runs. A plan saves no more than a fraction of a
//   millisecond, and the length may be its fault: the server may have planned for all values at once, and badly for most.
class ServerPlans {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::seconds MaxCalm{1};

    // Both are about the server: whether it keeps plans for this session alone, which may cost a question, and that a plan is no
    // longer needed.
    ServerPlans(std::function<bool()> canKeep, std::function<void(const std::string& name)> close)
        : canKeep_(std::move(canKeep)), close_(std::move(close)) {}

    // How a statement runs next: by a name under which it is to be parsed, or is. An empty one is the unnamed statement.
    // `request` is the number of the session's last one.
    struct Use {
        std::string Name;
        bool IsParsed = false;
    };
    Use Choose(StatementPlan& plan, std::size_t textSize, std::uint64_t request, bool isInTransaction, Clock::time_point now);

    // Tells of each run that did not fail, whether it had a plan or not, and of each commit: `request` was that.
    void HasRun(StatementPlan& plan, std::uint64_t request, Clock::duration time);
    void HasCommitted(std::uint64_t request) { LeaveCalm(request); }

    void EndCalm();

private:
    void LeaveCalm(std::uint64_t request) {  // the request has not ended it
        if (lastCalm_ + 1 == request) lastCalm_ = request;
    }

    std::function<bool()> canKeep_;
    std::function<void(const std::string& name)> close_;
    std::vector<std::string> names_;  // of the plans that the server has
    std::uint64_t calm_ = 0;          // a number for each
    std::uint64_t lastCalm_ = 0;      // the last request that left the calm as it was
    Clock::time_point end_;
};
