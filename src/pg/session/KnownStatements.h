#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pg/protocol/Request.h"

// What the server said about a text.
struct KnownStatement {
    std::vector<std::uint32_t> ParamTypes;
    std::vector<std::uint32_t> WireTypes;      // the built-in types whose formats their values have
    std::vector<std::uint32_t> DeclaredTypes;  // what the server is told; 0 leaves the type to it
    std::vector<std::int16_t> ResultFormats;   // one for each column, or one for all: 0 text, 1 binary; empty without columns
    bool FitsAnyColumns = true;                // the formats are right however many columns there are
    bool HasMoney = false;                     // among the parameters
    bool CanHavePlan = false;                  // its parameters survive it when the columns get other types

private:
    friend class KnownStatements;
    using Clock = std::chrono::steady_clock;

    Clock::time_point checkedAt_;
    int runs_ = 0;               // without a plan; below 0 while it is not to have one
    std::uint64_t ranIn_ = 0;    // the transaction
    std::string plan_;           // its name on the server; empty when it has none
    std::uint64_t usedIn_ = 0;   // the transaction in which that was used or made
    std::uint64_t lastUse_ = 0;  // counts the uses of all plans
    Clock::time_point madeAt_;
    std::shared_ptr<DescribedColumns> planColumns_;
};

// The statements that ran before on a connection.
//
// What they take and return is a hint: their next run saves the round trip that asks for it. Tables may change, so values go out
// as texts that are right for any type, and rows are read by the description that comes with them. A hint that is wrong all the
// same makes the server refuse the statement before it runs, and it is asked. Some texts are only nearly right for another type,
// such as that of a time, with its zone, for a column of texts. So the types are checked from time to time.
//
// From the third run on the server keeps a plan, and saves parsing and planning. It notices when the tables of a plan change.
// What it does not notice is a new table, type or function that hides the one in use. Therefore
// - plans are dropped when this session may have made such a thing, and after 5 seconds, in case another one has;
// - a database whose own functions may do so, or may look for tables elsewhere, keeps none;
// - an open transaction uses only plans that it has made, or used as its first statement. Of others the server may say that their
//   columns have changed, and that would cost the transaction.
// After some runs the server may plan for all values at once, and badly for most. So a plan that takes long is dropped, too.
class KnownStatements {
public:
    explicit KnownStatements(SessionState& session) : session_(&session) {}

    static constexpr std::size_t MaxTextSize = 32 * 1024;  // longer ones are not remembered

    // Valid until the next call of Learn or Forget.
    KnownStatement* Find(std::string_view key);
    KnownStatement& Learn(std::string_view key, KnownStatement statement);
    void Forget(std::string_view key);
    // Whether this run is to bring the types of the parameters, too.
    bool IsCheckDue(KnownStatement& statement);

    // What the statement is to be parsed as, or bound as when it is parsed. An empty name is the unnamed statement.
    struct Plan {
        std::string_view Name;
        bool IsParsed = false;
        std::shared_ptr<DescribedColumns> Columns;  // it refuses to return others later
    };
    Plan UsePlan(std::string_view key, KnownStatement& statement);
    void PlanRan(KnownStatement& statement, std::chrono::steady_clock::duration time);
    bool HasPlans() const { return !planned_.empty(); }
    void SessionReset();  // the server has dropped all plans, or will before anything else

    // What must be known of the session and its database before it keeps plans; empty when no statement is worth one, or the
    // answer is known. One that is empty, because the server refuses to tell, means that there are none.
    // Behind a pooler others would pay for plans, and the next transaction may run elsewhere.
    std::string GetQuestion() const;
    void TakeAnswer(const std::vector<std::string>& answer);

private:
    struct TextHash {
        using is_transparent = void;
        std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    void Clear();
    bool MakePlan(KnownStatement& statement);
    void DropPlan(KnownStatement& statement);
    void DropPlans();

    SessionState* session_;
    std::unordered_map<std::string, KnownStatement, TextHash, std::equal_to<>> statements_;
    std::size_t size_ = 0;    // of all texts
    KnownStatement longOne_;  // the last one whose text is too long to be remembered

    std::string stem_;                      // of the names
    std::vector<KnownStatement*> planned_;  // those that have one
    std::uint64_t uses_ = 0;
    std::uint64_t meaning_ = 0;       // of the session, when the plans were made
    std::uint64_t sessionStart_ = 0;  // the first transaction since the session was new

    bool keepsPlans_ = false;  // the answer
    bool isRefused_ = false;
    bool wantsAnswer_ = false;
    KnownStatement::Clock::time_point answeredUntil_;
};
