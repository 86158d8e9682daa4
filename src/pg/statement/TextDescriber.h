#pragma once

#include <optional>
#include <string>

#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "pg/values/PgError.h"

class CommandResult;
class StatementTypes;
class TPgSQLConnection;
struct ParsedSql;
struct RunOptions;

// Has the server describe a text in the request that runs it afterwards, so that the locks of its transaction keep the tables as
// they are. Whatever the constructor takes must outlive this object.
class TextDescriber {
public:
    TextDescriber(TPgSQLConnection& connection, const ParsedSql& sql, const std::string& text, const StatementTypes& types,
                  const RunOptions& options, CommandResult& result);

    // The request goes on with the text as the unnamed statement. Types that nobody knows yet are looked up first, which takes a
    // request of its own.
    PgRequest& GetRequest() { return *request_; }
    bool MayHaveMoved() const { return mayHaveMoved_; }  // to another server, since the last description

    // With these types of parameters. An error ends the transaction.
    StatementDescription Describe(const ParameterTypes& declaredTypes) { return Describe(declaredTypes, nullptr, false); }

    // Nothing when the server refuses the text because of types. Then an open transaction is as it was.
    std::optional<StatementDescription> TryDescribing(const ParameterTypes& declaredTypes, const KnownStatement* last = nullptr);
    const EPgError& GetRefusal() const { return *refusal_; }  // why there was nothing
    // Nothing when the last run no longer tells which types suit the text.
    std::optional<StatementDescription> DescribeAgain(const KnownStatement& last);

private:
    void Begin();
    StatementDescription Describe(const ParameterTypes& declaredTypes, const KnownStatement* last, bool isTrial);
    bool LookUpTypesOf(const StatementDescription& description);

    TPgSQLConnection& connection_;
    const ParsedSql& sql_;
    const std::string& text_;
    const StatementTypes& types_;
    const RunOptions& options_;
    CommandResult& result_;
    std::optional<PgRequest> request_;
    bool mayHaveMoved_ = false;
    std::optional<EPgError> refusal_;
};
