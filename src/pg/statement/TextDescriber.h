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

// The types with which the server reads a text once more as it has done. What it had to find by itself stays unknown: f(unknown)
// may be clear where f(timestamptz) is not.
ParameterTypes GetLasting(ParameterTypes inferred, const ParameterTypes& declaredTypes);

// Has the server describe a text in the request that runs it afterwards, so that the locks of its transaction keep the tables as
// they are. Whatever the constructor takes must outlive this object.
class TextDescriber {
public:
    TextDescriber(TPgSQLConnection& connection, const ParsedSql& sql, const std::string& text, CommandResult& result);

    const ParsedSql& Sql;  // the statement, in whose place another text may run

    void Use(const KnownStatement& known);  // whose text may be another one

    // The request goes on with the text as the unnamed statement. Types that nobody knows yet are looked up first, which takes a
    // request of its own.
    PgRequest& GetRequest() { return *request_; }
    const ProtocolState& GetProtocol() const;

    // With these types of parameters. An error ends the transaction.
    StatementDescription Describe(const ParameterTypes& declaredTypes);

    // The same, but nothing when the server refuses the text because of types: then an open transaction is as it was. other: a
    // text to describe in place of this one.
    std::optional<StatementDescription> TryDescribing(const ParameterTypes& declaredTypes, const std::string* other = nullptr);
    // For several sets of types in one round trip, the last of which counts for the request.
    std::vector<StatementDescription> TryDescribing(std::span<const ParameterTypes> declaredTypes,
                                                    const std::string* other = nullptr);
    const EPgError& GetRefusal() const { return *refusal_; }  // why there was nothing

    // What the server takes for a time zone of ours: its name, or the rule when it is too old for the name. Asks only once.
    const std::string& GetServerZone(const std::string& zone);

    // The request runs the text with these types. isParsed: as it has done last.
    void GoOnWith(const StatementDescription& description, const ParameterTypes& declaredTypes, bool isParsed = false);

private:
    void Begin();

    TPgSQLConnection& connection_;
    const std::string& whole_;  // the text of the statement, perhaps with something in front
    std::string text_;          // the same, or what runs for some values
    CommandResult& result_;
    std::optional<PgRequest> request_;
    std::optional<EPgError> refusal_;
};
