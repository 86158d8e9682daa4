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

class TextDescriber;
class TPgSQLConnection;

struct RunOptions {
    int Item = 0;            // the first one to run of those in the parameter arrays
    int Items = 1;           // how many of them: all in one request, which runs as a whole or not at all
    bool AllAsText = false;  // columns come in the server's text form
    std::string Portal;      // a named one stays open when it has more rows
    std::int32_t RowLimit = 0;
    std::string Cursor;  // the statement is not run but declared as a cursor of this name, which outlasts its transaction
};

// One run of a statement that may have parameters. Whatever the constructor takes must outlive this object.
//
// The server infers the types of the parameters from the text. It tells them in a description, together with the columns. A value
// that is something else than the type it would get is declared with its own type (OwnTypes.h). Where the text refuses that, as a
// text column refuses a number, the value goes as the server wants it.
//
// One round trip is enough when the last run of the text has brought a description, or when the values are right as texts for any
// type. A new text goes with the types of its values at once; when it comes again, the answer also tells what the server would
// infer, and so which of them are needed. If the server may refuse these types, or a value, a savepoint protects an open
// transaction. In all other cases the statement is described first. That makes two round trips, or more when a type is refused or
// is unknown here. Results that are read in blocks are always described first.
class StatementRun {
public:
    StatementRun(TPgSQLConnection& connection, const ParsedSql& sql, const TParamDescs& params, const RunOptions& options,
                 CommandResult& result);

    void Run();
    // Runs another text in the statement's place, or with these types of parameters. Nothing is remembered of it.
    void RunAs(const std::string& text, const ParameterTypes& declaredTypes);
    StatementDescription Describe(const ParameterTypes& declaredTypes);

private:
    using Types = ParameterTypes;

    // A run in a single round trip.
    struct Attempt {
        std::shared_ptr<KnownStatement> Plain;  // what is known of the text
        std::shared_ptr<KnownStatement> Known;  // the same, or what is known of the text with the types declared for these values
        bool IsNew = false;                     // it has no description yet
        bool AsksPlain = false;                 // the text goes by itself, too, for what the server would infer
        bool MayRefuseText = false;             // because of types
        bool MayBeRefused = false;              // that, or a value may not suit its type
        bool IsTrial = false;                   // so a savepoint protects the open transaction
        ServerPlans::Use Plan;

        bool Declares() const { return Known != Plain; }
    };
    std::optional<Attempt> PlanAttempt() const;
    bool InOneTrip();
    bool AddFloatProof(PgRequest& request, const Attempt& attempt) const;
    void AddAttempt(PgRequest& request, const Attempt& attempt) const;
    void LearnFrom(const Attempt& attempt) const;
    bool IsGuess(const Attempt& attempt, const PgRequest& request, std::string_view code);
    void LearnFromRefusal(const Attempt& attempt, const PgRequest& request, std::string_view code);
    void NoteRefused(KnownStatement& plain) const;

    KnownStatement Remember(const StatementDescription& description, const Types& declaredTypes, const StatementPlan& plan) const;
    KnownStatement RememberRefused() const;
    void Forget(const KnownStatement& known) const;

    void Remember(KnownStatement& plain, TakenTypes taken) const;
    Types GetOwnTypes(const KnownStatement& plain, int item) const {
        return mayDeclare_ ? types_.GetOwnTypes(plain, item) : Types();
    }
    bool KnowsTypes(const KnownStatement& plain, const Types& ownTypes) const {
        const auto accepted = ownTypes.empty() ? ownTypes : plain.FindTaken(ownTypes);
        return accepted && !(accepted->empty() && plain.IsRefused);
    }
    bool KnowsTypesOfBatch(const KnownStatement& plain) const;
    int FindOtherTypes(const KnownStatement& plain, int item) const;
    int End() const { return options_.Item + options_.Items; }

    void RunDescribed(const std::string& text, const Types& declaredTypes);
    KnownStatement DescribePlain(TextDescriber& describer, const Types& declaredTypes) const;
    KnownStatement DescribeDeclared(TextDescriber& describer, KnownStatement& plain, const Types& ownTypes) const;
    TPgSQLItemDescs AskForColumns() const;
    void AddDescribed(PgRequest& request, const KnownStatement& known) const;

    bool AreTypesSure() const { return isDescribed_ && !mayHaveMoved_; }
    std::span<const std::int16_t> GetResultFormats(const KnownStatement& known) const;
    void Bind(PgRequest& request, std::string_view portal, std::string_view name, const KnownStatement& known,
              std::span<const std::int16_t> resultFormats) const;

    bool MayTakeLists() const;
    bool AskForLists() const;
    void AddBatch(PgRequest& request, const KnownStatement& known) const;

    TPgSQLConnection& connection_;
    const ParsedSql& sql_;
    const TParamDescs& params_;
    const RunOptions& options_;
    CommandResult& result_;
    const StatementTypes types_;
    const std::uint64_t changes_;    // of the session, before this run
    const std::string* text_;        // the statement's, or the one that runs in its place
    Types refused_;                  // by the text, all together
    bool areValuesRefused_ = false;  // beside such types: without them they may do
    bool mayDeclare_ = true;         // what the values are
    bool isTextWrong_ = false;       // whatever types are declared
    bool hasLearned_ = false;        // from a refusal, what the next attempt needs
    bool asLists_ = false;           // the rows of a batch
    bool isDescribed_ = false;       // by the server, in this very run
    bool mayHaveMoved_ = false;      // to another server, since then
};
