#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "pg/values/PgError.h"

class CommandResult;
class TPgSQLConnection;
class ProtocolState;
struct ParsedSql;

// Has the server describe a text in the request that runs it afterwards, so that the locks of its transaction keep the tables as
// they are. Whatever the constructor takes must outlive this object.
class TextDescriber {
public:
    TextDescriber(TPgSQLConnection& connection, const ParsedSql& sql, const std::string& text, std::optional<PgRequest>& request,
                  CommandResult& result);

    const ParsedSql& Sql;  // the statement, in whose place another text may run
    const ProtocolState& GetProtocol() const;

    TypedText GetText(const KnownStatement& known) const;  // with the declared types

    // An error ends the transaction.
    StatementDescription Describe(const TypedText& text);
    // The same, but nothing when the server refuses the text because of types: then an open transaction is as it was.
    std::optional<StatementDescription> TryDescribing(const TypedText& text);
    std::vector<StatementDescription> TryDescribing(std::span<const TypedText> texts);  // in one round trip
    const EPgError& GetRefusal() const { return *refusal_; }                            // why there was nothing

    // What the server takes for a time zone of ours: its name, or the rule when it is too old for the name. Asks only once.
    const std::string& GetServerZone(const std::string& zone);

    // Looks up the types that nobody knows yet, which takes a request of its own.
    void LearnTypes(const StatementDescription& description);

    // The text of this one becomes the unnamed statement. types: with which the server reads it once more as it has done.
    void GoOnWith(const KnownStatement& known, const ParameterTypes& types);

private:
    void Begin();

    TPgSQLConnection& connection_;
    const std::string& text_;  // that of the statement, perhaps with something in front
    std::optional<PgRequest>& request_;
    CommandResult& result_;
    TypedText parsed_;  // its unnamed statement
    std::optional<EPgError> refusal_;
};
