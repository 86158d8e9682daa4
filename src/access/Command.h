#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "access/Params.h"
#include "sql/StatementType.h"

class TVkConnection;

// An SQL statement with its parameters. The provider reads the text, prepares and executes.
class TVkCommand {
public:
    virtual ~TVkCommand() = default;

    TParamDescs Params;
    int CommandTimeout = 0;        // seconds; 0 waits without limit
    bool AutoCreateParams = true;  // the markers of a new text make the parameters

    std::function<void(bool succeeded)> OnExecuted;  // after each run, a batch's included

    // Sets the text as the caller wrote it, and reads its markers.
    virtual void SetSQL(std::string_view text) = 0;
    const std::string& GetUserSQL() const { return userSQL_; }
    virtual TParsedSQLType GetSQLType() const = 0;

    // Data manipulation, which may run as a batch.
    virtual bool IsDML() const = 0;

    virtual void Prepare() = 0;
    virtual void Unprepare() = 0;
    bool GetPrepared() const { return prepared_; }
    virtual void Execute() = 0;
    // Runs the statement once for each item of the parameter arrays, all or nothing.
    virtual void ExecuteBatch(int iterations, int offset = 0) = 0;
    // From any thread, while another one waits in Execute.
    virtual void BreakExec() = 0;

    // The text that calls a stored procedure; its parameters are described by the server and replace Params.
    virtual std::string CreateProcCall(std::string_view name) = 0;

    std::int64_t GetRowsAffected() const { return rowsAffected_; }

protected:
    std::string userSQL_;
    bool prepared_ = false;
    std::int64_t rowsAffected_ = 0;
};
