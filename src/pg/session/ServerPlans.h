#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pg/protocol/Request.h"
#include "pg/session/DatabaseFunctions.h"

// Of one statement: how often it runs, and the plan that the server keeps for it.
class StatementPlan {
    friend class ServerPlans;
    using Clock = std::chrono::steady_clock;

    int runs_ = 0;                 // without a plan; below 0 while it is not to have one
    std::uint64_t ranIn_ = 0;      // the transaction
    Clock::duration usualTime_{};  // of a run without a plan
    std::string name_;             // on the server; empty when there is no plan
    std::uint64_t usedIn_ = 0;     // the transaction in which it was used or made
    Clock::time_point madeAt_;
    Clock::duration lost_{};  // by the plan; below zero it has saved time
    bool wasSlow_ = false;
    std::shared_ptr<DescribedColumns> columns_;
};

// The plans of a session: the server saves parsing and planning when a statement runs again and again.
//
// It notices when the tables of a plan change, but not when a new one hides them. Therefore
// - plans are dropped when this session may have made such a thing, and after 5 seconds, in case another one has;
// - no function of the database may change what names mean (DatabaseFunctions);
// - an open transaction uses only plans that it has made, or used as its first statement. Of others the server may say that their
//   columns have changed, and that would cost the transaction.
// After some runs the server may plan for all values at once, and badly for most. A plan that costs more time than it saves is
// dropped, too.
class ServerPlans {
public:
    explicit ServerPlans(SessionState& session) : Functions(session), session_(&session) {}

    DatabaseFunctions Functions;

    // How a statement runs next: by a name under which it is to be parsed, or is. An empty one is the unnamed statement.
    struct Use {
        std::string_view Name;
        bool IsParsed = false;
        std::shared_ptr<DescribedColumns> Columns;  // it refuses to return others later
        bool IsWorthwhile = false;                  // a plan would help, whether it is allowed or not
    };
    StatementPlan New() const;  // of a statement that has just run for the first time
    Use Choose(StatementPlan& plan);
    void HasRun(StatementPlan& plan, const Use& use, std::chrono::steady_clock::duration time);
    void Drop(StatementPlan& plan);
    void DropAll();
    void SessionReset();  // the server has dropped all plans, or will before anything else

private:
    bool Make(StatementPlan& plan);

    SessionState* session_;
    std::string stem_;                   // of the names
    std::vector<StatementPlan*> plans_;  // those that the server has
    std::uint64_t made_ = 0;
    std::uint64_t meaning_ = 0;      // of the session, when they were made
    std::uint64_t countedFrom_ = 0;  // the transaction before which runs do not count any more
};
