#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "access/Command.h"
#include "pg/format/TypeRegistry.h"
#include "pg/protocol/CancelRequest.h"
#include "pg/protocol/Request.h"
#include "runtime/FunctionRef.h"
#include "runtime/OnFailure.h"
#include "runtime/TimeLimit.h"
#include "sql/ParsedSql.h"
#include "sql/PgDialect.h"

class CommandResult;
class RowReader;
class TPgSQLConnection;
struct PgArgument;
struct PgRoutine;
struct PgRoutineCall;
struct PgSession;
struct RunOptions;

// See TVkCommandSettings.
struct TPgSQLCommandSettings {
    bool SetsOutputs = true;          // what comes back goes into the output parameters, too (OutputParams.h)
    bool DescribeParamTypes = false;  // the server is told the DataType of each parameter
    PgFieldOptions ParamOptions;      // what CreateProcCall makes of an OID: a large object or an integer
};

// An SQL statement of a PostgreSQL connection, which must outlive it.
//
//     TPgSQLCommand command(connection);
//     command.SetSQL("DELETE FROM t WHERE id = :id");
//     command.Params[0].SetValue(std::int64_t{5});
//     command.Execute();
class TPgSQLCommand final : public TVkCommand, public TPgSQLCommandSettings {
public:
    explicit TPgSQLCommand(TPgSQLConnection& connection) : connection_(connection) {}
    TPgSQLConnection& GetConnection() const { return connection_; }

    void TakeSettings(const TPgSQLCommand& other) {
        static_cast<TVkCommandSettings&>(*this) = other;
        static_cast<TPgSQLCommandSettings&>(*this) = other;
    }

    // Text

    TParsingOption MergeParamsByName{*this, true};  // markers of one name share a parameter

    void SetSQL(std::string_view text) override;  // raises while the command runs, as in a handler that it calls
    // A text that ParseSql has read already, which needs no connection and no lock.
    void SetSQL(std::shared_ptr<const ParsedSql> sql, std::string userText = {});
    const std::shared_ptr<const ParsedSql>& GetParsedSQL() const { return parsed_; }

    TParsedSQLType GetSQLType() const override { return parsed_->Type; }
    const TSQLInfo& GetSQLInfo() const override { return parsed_->HasEscapes ? PgEscapingSQLInfo : PgSQLInfo; }
    void KeepParamsApart() override { MergeParamsByName = false; }
    bool IsDML() const override { return parsed_->IsDML(); }

    // Has the server check the text and describe its columns. Does nothing for texts such as CREATE or DO.
    void Prepare() override;
    void Unprepare() override;
    const TPgSQLItemDescs& GetColumns() const { return columns_; }  // after Prepare; empty for a statement without rows

    // Running. StatementRun.h tells how the text and its values get to the server.

    void Execute() override;
    // For somebody who reads the rows. Runs once for each item of the parameter arrays: data manipulation as one batch, all or
    // nothing, other statements one by one, and the rows of the last run stay.
    void Execute(RowReader& reader, int items = 1);
    void ExecuteBatch(int iterations, int offset = 0) override;
    int GetBatchIterationsLimit(int iterations) const override;  // if possible, equal parts of a longer batch
    void BreakExec() override;                                   // from any thread; does nothing unless this command runs
    std::int64_t GetLastOID() const { return lastOid_; }

    // Calls of functions and procedures (CommandProc.cpp)

    // Makes this command a call of the routine, and returns its text. "name:2" is the second routine of that name.
    std::string CreateProcCall(std::string_view name, bool describe = true) override;
    // The same with the values of the call, which also choose among routines of one name. Returns for each parameter the
    // index of its argument, -1 for an output. What the catalog said a moment ago still counts.
    std::vector<int> CreateProcCall(std::string_view name, std::span<const PgArgument> arguments);
    // Whether the last call has failed because its routine is another one by now. Nothing has run then: create the call again.
    bool ForgetOutdatedCall(const EPgError& failure);

    // The cursors that a call opens, for programs in C++ (CommandCursors.cpp)

    // The next run reads the rows of a cursor that a function has left open, by the name it returned.
    void SetCursor(std::string_view name);
    // A record set of a call reads the rows of the first cursor. The output parameter of the next one that is open, or nullptr:
    //
    //     while (const auto* cursor = rows.GetCommand().NextRefCursorParam()) {
    //         others.GetCommand().SetCursor(cursor->GetItemValue().ToText());
    //         others.Open(); ... }
    const TParamDesc* NextRefCursorParam(bool isFirst = false);  // isFirst: that of the first one, before the call

    // For record sets, which also run the statement as a cursor, in blocks or on another session

    void FindParams();                                           // those that the program has made after the text
    bool UsesSimpleProtocol() const;                             // and so returns all rows at once
    StatementDescription Describe() const;                       // by the server; nothing runs
    void Run(CommandResult& result, const RunOptions& options);  // without OnExecuted and output parameters
    void TellExecuted(FunctionRef<void()> run);                  // calls `run`, then OnExecuted

    // Objects for as long as the statement runs, each with what the one above it does.
    class Breakable;  // BreakExec has something to end
    class Running;    // the text and the parameters stay as they are
    class TimedRun;   // CommandTimeout counts

private:
    bool IsRunning() const { return textUses_ > 0; }

    void SetText(std::shared_ptr<const ParsedSql> sql, std::string userText);  // the parameters stay
    void CheckText() const;

    // Execute calls RunItems, that calls Run, and so on: RunInTransaction, then Send.
    void RunItems(const RunOptions& options, bool isBatch);  // for nobody who reads the rows
    void RunItems(RowReader& reader, const RunOptions& options);
    void RunInTransaction(CommandResult& result, const RunOptions& options);
    void Send(CommandResult& result, RunOptions options);

    bool CanBatch() const { return IsDML() && !parsed_->HasDollarMarkers && !parsed_->HasSeveralStatements; }
    void CheckBatch(int items);
    std::optional<TParamDescs> SendBlobs(int item, int items);
    ParameterTypes GetDeclaredTypes() const;
    std::string WriteValuesIntoSQL(const TParamDescs& params, int item) const;

    std::vector<int> ChooseCall(std::string_view name, std::span<const PgArgument> arguments);
    void SetCall(const PgRoutineCall& call, std::string_view name, bool mayChange);
    void SetCallOfParams(const PgRoutine& routine, std::string_view name);
    void SetCallText(const PgRoutineCall& call, std::string_view name, const TParamDescs& params, bool mayChange);

    TPgSQLConnection& connection_;
    std::shared_ptr<const ParsedSql> parsed_ = std::make_shared<ParsedSql>();
    TPgSQLItemDescs columns_;
    std::int64_t lastOid_ = 0;
    std::mutex breakMutex_;
    std::atomic<int> runs_ = 0;      // one may run inside the other
    std::atomic<int> textUses_ = 0;  // by runs of its own
    bool isCallKnown_ = false;       // the catalog was not asked for the last call
    int nextCursor_ = 0;             // the parameter behind the one that was found last
};

// Also for another command, which runs in the place of this one. Waits for the end of a BreakExec, which would hit the next
// command instead.
class TPgSQLCommand::Breakable {
public:
    explicit Breakable(TPgSQLCommand& command) : command_(command) { ++command_.runs_; }
    ~Breakable() {
        const std::lock_guard guard(command_.breakMutex_);
        --command_.runs_;
    }
    Breakable(const Breakable&) = delete;

protected:
    TPgSQLCommand& command_;
};

class TPgSQLCommand::Running : public Breakable {
public:
    explicit Running(TPgSQLCommand& command);
    ~Running();

protected:
    const std::shared_ptr<PgSession> session_;

private:
    std::optional<CancelWatch> watch_;  // of the outermost one
};

// When the time is over, waiting fails and costs the session. The server is told, or it would go on and store what the program
// takes for failed.
class TPgSQLCommand::TimedRun : public Running {
public:
    // session: whose answers are awaited, when it is not that of the connection.
    explicit TimedRun(TPgSQLCommand& command, std::shared_ptr<PgSession> session = nullptr);

private:
    const std::shared_ptr<PgSession> asked_;
    const Deadline deadline_;
    const OnFailure<std::function<void()>> tell_;  // has time of its own
    const TimeLimit limit_{deadline_};
};
