#pragma once

#include <optional>
#include <span>
#include <string>

#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"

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
    StatementDescription Describe(const ParameterTypes& declaredTypes) { return Describe(declaredTypes, false); }
    // Nothing when the server refuses the text because of types. Then an open transaction is as it was.
    std::optional<StatementDescription> TryDescribing(const ParameterTypes& declaredTypes);
    bool IsTypeMissing() const { return isTypeMissing_; }  // that of a marker, as the last refusal said
    // The text refuses these types together. One of them does not take the others along: returns those that it takes.
    ParameterTypes FindTaken(const ParameterTypes& refused);

private:
    void Begin();
    StatementDescription Describe(const ParameterTypes& declaredTypes, bool isTrial);
    bool LookUpTypesOf(const StatementDescription& description);
    void AddTaken(const ParameterTypes& wanted, std::span<const std::size_t> places, ParameterTypes& accepted);

    TPgSQLConnection& connection_;
    const ParsedSql& sql_;
    const std::string& text_;
    const StatementTypes& types_;
    const RunOptions& options_;
    CommandResult& result_;
    std::optional<PgRequest> request_;
    int tries_ = 0;
    bool mayHaveMoved_ = false;
    bool isTypeMissing_ = false;
};
