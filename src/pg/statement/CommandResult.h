#pragma once

#include <cstdint>
#include <vector>

#include "pg/protocol/Request.h"

struct ParsedSql;

// What running a statement brings. Rows are dropped; a subclass reads them.
class CommandResult : public ResultHandler {
public:
    virtual ~CommandResult() = default;

    bool WantsTexts = false;        // columns come in the server's text form
    std::int64_t RowsAffected = 0;  // by all statements together; rows that were only read do not count
    bool WantsCounts = false;
    std::vector<std::int64_t> Counts;  // when they are wanted: of each statement, how many rows it has returned or changed
    std::int64_t LastInsertOID = 0;
    bool HasFields = false;                          // the server described columns
    std::vector<StatementDescription> Descriptions;  // one for each DescribeStatement
    bool IsSuspended = false;                        // the portal has more rows

    virtual void Begin(const ParsedSql&) { Restart(); }  // this text runs next
    void Restart();                                      // nothing has run yet, and the statement is sent again
    virtual void Finish() {}                             // all has been read, and the session is ready for questions

    void OnParameters(ParameterTypes types) override;
    void OnFields(const TPgSQLItemDescs& fields) override;
    void OnComplete(const CommandTag& tag) override;
    void OnSuspended() override { IsSuspended = true; }
};
