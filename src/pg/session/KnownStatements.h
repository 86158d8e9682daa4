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
    std::vector<std::uint32_t> DeclaredTypes;  // the same, as the server is told; 0 leaves the type to it
    TPgSQLItemDescs Columns;                   // empty when it returns no rows
    std::vector<std::int16_t> ResultFormats;   // one for each column, or one for all: 0 text, 1 binary
    bool FitsAnyColumns = true;                // the formats are right however many columns there are
    bool HasMoney = false;                     // among the parameters
    bool CanKeepPlan = false;                  // the text means the same whenever it is parsed
    bool CallsFunctions = true;                // which may change tables

    bool HasSameTypes(const KnownStatement& other) const;

private:
    friend class KnownStatements;
    using Clock = std::chrono::steady_clock;

    std::string plan_;  // its name on the server; empty when it has none
    std::shared_ptr<DescribedColumns> planColumns_;
    Clock::time_point plannedAt_;
    std::uint64_t ranIn_ = 0;      // the period in which it last ran
    std::uint64_t checkedIn_ = 0;  // and that in which its plan was last used
    std::uint64_t lastUse_ = 0;
};

// The statements that ran before on a connection: their next run saves the round trip that asks for their types, and mostly the
// server's parsing and planning as well.
//
// A table may change meanwhile. So whoever uses an entry names its parameter types to the server, which then casts the
// values or refuses them, and reads the rows by the description that comes with them. Types whose casts can lose a part of
// a value without an error are not named: such values travel as text, for whatever type the server finds now. Only a text of
// money means something else in every country ("1.50" are 150 euros in Germany), so there the server is asked each time.
//
// A plan that the server keeps notices changed tables too, but it refuses to return other columns than before, and it may have
// been dropped. Such an error would cost an open transaction. So there a plan is used only where none can come: it returns no
// rows, or it was used in this transaction already, whose locks keep the tables from all others, and no function was called
// since.
class KnownStatements {
public:
    explicit KnownStatements(SessionState& session);

    // Valid until the next call of any other function.
    KnownStatement* Find(std::string_view sql);
    KnownStatement& Learn(std::string_view sql, KnownStatement statement);
    KnownStatement Forget(std::string_view sql);  // returns what was known

    // Plans are kept only in a server session that belongs to this connection alone. Behind a pooler others would pay for them,
    // and the next transaction may run elsewhere. The process tells, which the server names at the login.
    bool KnowsProcess() const { return isOwnProcess_.has_value(); }
    void SetProcess(bool isOwn) { isOwnProcess_ = isOwn; }

    // What the statement is to be parsed as, or bound as when it is parsed. An empty name is the unnamed statement.
    struct Plan {
        std::string_view Name;
        bool IsParsed = false;
        std::shared_ptr<DescribedColumns> Columns;  // it refuses to return others later
    };
    Plan UsePlan(KnownStatement& statement, char transactionStatus);

    // A command ran that can change what a text means, such as CREATE or SET.
    void MeaningChanged();
    // A transaction has ended, or part of it was rolled back: what it changed may be undone.
    void TransactionEnded();
    // The session is as it was at its start.
    void SessionReset();
    // The server parses constants by its settings. One of them has another value now.
    void SettingChanged();
    // A function ran that may have changed tables. As far as it did, plans must not be relied on in this transaction.
    void FunctionCalled() { ++period_; }

private:
    struct TextHash {
        using is_transparent = void;
        std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    void Clear();
    void DropPlan(KnownStatement& statement);
    void MakePlan(KnownStatement& statement);

    SessionState* session_;
    std::unordered_map<std::string, KnownStatement, TextHash, std::equal_to<>> statements_;
    std::size_t size_ = 0;  // of all texts
    bool changedInTransaction_ = false;
    bool changedInSession_ = false;

    std::optional<bool> isOwnProcess_;
    std::string stem_;                      // of the names
    std::vector<KnownStatement*> planned_;  // those that have one
    std::uint64_t counter_ = 0;             // of uses and names
    std::uint64_t sessionStart_ = 1;        // the first period since the session was new
    std::uint64_t period_ = 1;              // in which only this session can change tables that were used, and it did not
};
