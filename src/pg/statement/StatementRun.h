#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "pg/session/KnownStatements.h"
#include "pg/statement/CommandResult.h"
#include "pg/statement/StatementTypes.h"

class TPgSQLConnection;

struct RunOptions {
    int Item = 0;               // the first one to run of those in the parameter arrays
    int Items = 1;              // how many of them: all in one request, which runs as a whole or not at all
    bool AllAsText = false;     // columns come in the server's text form
    bool SharesFields = false;  // as in TPgSQLRecordSet
    std::string Portal;         // a named one stays open when it has more rows
    std::int32_t RowLimit = 0;
    std::string Cursor;  // the statement is not run but declared as a cursor of this name, which outlasts its transaction
};

// One run of a statement that may have parameters. What it is made of must outlive it.
//
// The server wants to know the types of the values, and in which formats the columns shall come. One round trip is enough when
// the text ran before on this connection, or when its values are right as texts for any type. If those of a new text may still be
// refused, a savepoint protects an open transaction. Otherwise the server is asked first: that makes two round trips, and more
// when a value needs a type of its own or a type is unknown here. Results that are read in blocks, and long lists of rows, always
// ask.
class StatementRun {
public:
    StatementRun(TPgSQLConnection& connection, const ParsedSql& sql, const TParamDescs& params, const RunOptions& options,
                 CommandResult& result);

    void Run();
    // Runs another text in the statement's place, or with these types of parameters. Nothing is remembered of it.
    void RunAs(const std::string& text, const std::vector<std::uint32_t>& declaredTypes);
    // Only asks.
    StatementDescription Describe(const std::vector<std::uint32_t>& declaredTypes);

private:
    // To run the statement in a single round trip.
    struct Attempt {
        std::shared_ptr<KnownStatement> Plain;  // what is known of the text
        std::shared_ptr<KnownStatement> Known;  // the same, or of the text with the types that are declared for these values
        bool IsNew = false;                     // next to nothing is known
        bool MayBeRefused = false;              // since a value may not suit its type
        bool IsTrial = false;                   // and so a savepoint protects the open transaction
        ServerPlans::Use Plan;
    };
    std::optional<Attempt> PlanAttempt() const;
    bool RunAtOnce();
    void AddUnasked(PgRequest& request, const Attempt& attempt) const;
    void LearnFrom(const Attempt& attempt, ServerPlans::Clock::duration time) const;
    bool UndoAttempt(char status, bool wasTrial) const;

    void Remember(const StatementDescription& description, std::vector<std::uint32_t> declaredTypes,
                  const StatementPlan& plan) const;
    void Forget(const KnownStatement& known) const;

    void RunAsked();
    StatementDescription Ask(std::optional<PgRequest>& request, const std::string& text,
                             std::span<const std::uint32_t> declaredTypes);
    void AddAsked(PgRequest& request, const KnownStatement& known) const;

    // isSure: the types hold, since the server was asked in this very request, or would refuse others.
    std::span<const std::int16_t> GetResultFormats(const KnownStatement& known, bool isSure) const;
    void Bind(PgRequest& request, std::string_view portal, std::string_view name, const KnownStatement& known,
              std::span<const std::int16_t> resultFormats, bool isSure) const;

    bool MayTakeLists() const;
    bool AskForLists() const;
    void AddBatch(PgRequest& request, const KnownStatement& known, bool isSure) const;

    TPgSQLConnection& connection_;
    const ParsedSql& sql_;
    const TParamDescs& params_;
    const RunOptions& options_;
    CommandResult& result_;
    const StatementTypes types_;
    bool asLists_ = false;  // the rows of a batch
};
