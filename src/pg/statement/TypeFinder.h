#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "pg/session/KnownStatements.h"
#include "pg/values/PgError.h"
#include "sql/ParsedSql.h"

class StatementTypes;
class TextDescriber;

// Finds the types in which the parameters of a text are declared, when the values are of certain kinds.
//
// What is sure without a question is declared first, then what the server would make something else of: StatementTypes has the
// rules. When the text refuses a type, the error tells where. The markers there go on to their next types, until the text takes
// them: from the inferred type to that of the value, from a float8 to a numeric, and at last to whatever the server takes them
// for. All others keep theirs.
class TypeFinder {
public:
    TypeFinder(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules, ParameterTypes kinds);

    // Has the text described with the types that it has by now, or with others in place of those that it refuses. refusal: of
    // these types, when they have been tried. Where nothing helps, that raises what the server has said first about the place.
    void Settle(std::optional<EPgError> refusal);
    // The same when somebody else has had it described, and the text has taken them.
    void Accept(StatementDescription description);
    ParameterTypes GetTypes() const;

    // Whether there are more types to declare, now that the text has taken some.
    bool GoesOn();
    KnownStatement GetResult() const;

private:
    bool Change(const EPgError& refusal);
    std::uint32_t GetNext(std::size_t param) const;
    bool MayBeTakenForText(std::size_t param) const;
    int GetRank(std::size_t param) const;

    TextDescriber& describer_;
    const ParsedSql& sql_;
    const StatementTypes& rules_;
    const ParameterTypes kinds_;
    ParameterTypes types_;              // to be declared
    ParameterTypes accepted_;           // those that the text has taken last
    std::vector<bool> areInnocent_;     // the parameters whose types have nothing to do with the present error
    StatementDescription description_;  // with the accepted types
    decltype(KnownStatement::First) first_;
};

// Finds them for each of these statements, which are the same text for values of other kinds. refusal: of the only one. What was
// found before is right as long as the server infers the same.
std::vector<KnownStatement> FindTypes(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules,
                                      const std::set<std::shared_ptr<KnownStatement>>& statements,
                                      std::optional<EPgError> refusal);
