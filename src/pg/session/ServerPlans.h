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
    std::uint64_t calm_ = 0;         // that of the last Choose
    std::uint64_t transaction_ = 0;  // that of the last Choose
    int longRuns_ = 0;               // in a row
    int pause_ = 0;                  // so many runs go without a plan
    std::string name_;               // of the plan that the last Choose gave; empty without one
};

// The plans that the server keeps for a session, so that it need not parse and plan again what runs again and again.
//
// A plan keeps what names, constants and functions meant when the server made it. So plans last only as long as a calm: a second
// at the most, in which the session runs nothing but habits. A habit is a statement that has run five times before and calls no
// functions but well-known ones of the server. A commit does not end the calm, unless that began inside the transaction: the
// transaction may have had settings of its own.
//
// - A habit gets a plan when it runs for the second time in a calm, and the server has read 1000 characters of it in all. Short
//   programs have no use for a plan, and reading a short text costs next to nothing.
// - In an open transaction it must have run there before. From then on its locks keep others from altering its tables. A
//   refused plan would cost the transaction, and that is left for renamed schemas and for triggers that make tables.
// - After two runs in a row that took over 2 ms, the next 1000 runs of a statement have no plan. A plan saves no more than a
//   fraction of that. It may also be the cause: the server may have planned for all values at once, and badly for most.
class ServerPlans {
public:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::seconds MaxCalm{1};

    // newName: for the next plan. None where the server does not keep plans for this session alone, as behind a pooler.
    // close: the server need not keep the plan of that name any more.
    ServerPlans(std::function<std::string()> newName, std::function<void(const std::string& name)> close)
        : newName_(std::move(newName)), close_(std::move(close)) {}

    // How a statement runs next: as the unnamed one, when the name is empty, or under this name, which may be parsed already.
    struct Use {
        std::string Name;
        bool IsParsed = false;
    };
    // Where the session stands before that.
    struct Moment {
        std::uint64_t Disturbances;  // so many there were
        std::uint64_t Transactions;  // so many have ended
        bool IsInTransaction;
        Clock::time_point Time;
    };
    Use Choose(StatementPlan& plan, std::size_t textSize, const Moment& moment);
    // With or without a plan, and has not failed. True for a habit, which is no disturbance.
    bool HasRun(StatementPlan& plan, Clock::duration time);

    void EndCalm();

private:
    std::function<std::string()> newName_;
    std::function<void(const std::string& name)> close_;
    std::vector<std::string> names_;  // of the plans that the server has
    std::uint64_t calm_ = 0;          // its number
    Moment began_{};                  // the calm
};
