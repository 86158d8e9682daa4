#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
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
    TPgSQLItemDescs Columns;                   // empty when it returns no rows
    std::vector<std::int16_t> ResultFormats;   // one for each column, or one for all: 0 text, 1 binary
    bool FitsAnyColumns = true;                // the formats are right however many columns there are
    bool HasMoney = false;                     // among the parameters
    bool CanKeepPlan = false;                  // the text means the same whenever it is parsed
    bool MayWrite = false;                     // a SELECT is seen to do so by its first run, such as one that locks rows
    bool MaySetPath = false;                   // to look for tables elsewhere
    bool TakesLists = false;                   // an INSERT of several rows at once does what one of each row does
    std::uint64_t UnnamedStatement = 0;        // the session's at the time of the description

    bool HasPlan() const { return !plan_.empty(); }
    bool HasSameTypes(const KnownStatement& other) const;

private:
    friend class KnownStatements;
    using Clock = std::chrono::steady_clock;

    Clock::time_point learnedAt_;
    std::string plan_;  // its name on the server; empty when it has none
    std::shared_ptr<DescribedColumns> planColumns_;
    std::uint64_t ranIn_ = 0;      // the period in which it last ran
    std::uint64_t checkedIn_ = 0;  // and that in which its plan was last used
    std::uint64_t lastUse_ = 0;
};

// The statements that ran before on a connection: their next run saves the round trip that asks for their types, and mostly the
// server's parsing and planning as well.
//
// A table may change meanwhile. So what was learnt is only a hint, and soon forgotten: the server finds the types of the
// parameters anew and takes the values as texts that are right for any of them, and the rows are read by the description that
// comes with them. Where no such text exists, the server is asked again.
//
// A plan that the server keeps has types of its own, but casts the values when a column has another type by now. So it is kept
// only for types whose casts lose nothing. It notices changed tables and returns an error when its columns are others. Such an
// error would cost an open transaction. So there a plan is used only after it was used or made in the same transaction, whose
// locks keep the tables from all others.
//
// What a plan does not notice is a new table, type or function that hides the one it uses. Commands that create such things are
// seen, but functions, triggers and views may do it too. In a database that has functions of its users' own, each statement
// takes along a question: has this session changed the catalog?
class KnownStatements {
public:
    explicit KnownStatements(SessionState& session);

    static constexpr std::size_t MaxTextSize = 256 * 1024;  // longer ones are not remembered

    // Valid until the next call of any other function.
    KnownStatement* Find(std::string_view key);
    KnownStatement& Learn(std::string_view key, KnownStatement statement);
    KnownStatement Forget(std::string_view key);  // returns what was known

    // What must be known of the session and its database before a plan is kept: the values of FactsQuery, which returns one row.
    // Plans are kept only in a server session that belongs to this connection alone. Behind a pooler others would pay for them,
    // and the next transaction may run elsewhere. The process tells, which the server names at the login.
    static const std::string_view FactsQuery;
    enum class Functions : std::uint8_t { None, Watched, Unwatched };  // of users; the last: the server does not count changes
    bool NeedsFacts() const;
    void SetFacts(bool isOwnProcess, Functions functions);
    bool IsOwnProcess() const { return isOwnProcess_; }

    // What the statement is to be parsed as, or bound as when it is parsed. An empty name is the unnamed statement.
    struct Plan {
        std::string_view Name;
        bool IsParsed = false;
        std::shared_ptr<DescribedColumns> Columns;  // it refuses to return others later
    };
    Plan UsePlan(KnownStatement& statement, char transactionStatus);
    void Ran(KnownStatement& statement) { statement.ranIn_ = period_; }  // without one

    // To ask behind each statement, in its transaction; empty when there is no need.
    std::string_view GetChangesQuery(const KnownStatement& statement) const;
    void TellChanges(KnownStatement& statement, std::string_view answer);
    // Something ran without that question.
    void FunctionsRan();

    // The server finds the tables of a plan anew, but refuses to return columns of other types.
    void PathChanged() { ++period_; }

    // A command ran that can change what a text means, such as CREATE or SET.
    void MeaningChanged();
    // A transaction has ended, or part of it was rolled back: what it changed may be undone.
    void TransactionEnded();
    // The session is as it was at its start.
    void SessionReset();
    // The server parses constants by its settings. One of them has another value now.
    void SettingChanged() { DropPlans(); }

private:
    struct TextHash {
        using is_transparent = void;
        std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    void Clear();
    void DropPlans();
    void DropPlan(KnownStatement& statement);
    bool MakePlan(KnownStatement& statement);

    SessionState* session_;
    std::unordered_map<std::string, KnownStatement, TextHash, std::equal_to<>> statements_;
    std::size_t size_ = 0;    // of all texts
    KnownStatement longOne_;  // the last one whose text is too long to be remembered
    bool changedInTransaction_ = false;
    bool changedInSession_ = false;

    bool isOwnProcess_ = false;
    Functions functions_ = Functions::None;
    KnownStatement::Clock::time_point factsUntil_;
    std::string changes_;  // the last answer in this transaction

    std::string stem_;                      // of the names
    std::vector<KnownStatement*> planned_;  // those that have one
    std::uint64_t counter_ = 0;             // of uses and names
    std::uint64_t sessionStart_ = 1;        // the first period since the session was new
    std::uint64_t period_ = 1;              // in which only this session can change tables that were used, and it did not
};
