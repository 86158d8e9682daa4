#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "access/Command.h"
#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "sql/ParsedSql.h"

class TPgSQLConnection;
class StatementTypes;
struct PgArgument;
struct PgRoutineCall;

// What running a statement brings. Rows are dropped; a subclass reads them.
class CommandResult : public ResultHandler {
public:
    virtual ~CommandResult() = default;

    std::int64_t RowsAffected = 0;  // by all statements together; rows that were only read do not count
    std::int64_t LastInsertOID = 0;
    bool HasRows = false;                             // the server described columns
    std::optional<StatementDescription> Description;  // when it was asked for
    bool HasOtherTypes = false;                       // columns came in formats that nobody here reads any more
    bool IsSuspended = false;                         // the portal has more rows
    bool IsRolledBack = false;

    virtual void Restart();   // nothing has run yet, and the statement is sent again
    virtual void Finish() {}  // all has been read, and the session is ready for questions

    void OnParameters(std::vector<std::uint32_t> typeOids) override { Description = {std::move(typeOids), {}}; }
    void OnFields(const TPgSQLItemDescs& fields) override;
    void OnComplete(const CommandTag& tag) override;
    void OnSuspended() override { IsSuspended = true; }
};

// An SQL statement of a PostgreSQL connection, which must outlive it.
//
// A text that ran before on the connection costs one round trip, a new one two: the first asks the server what its
// parameters and columns are. Later the server mostly has a plan for it (KnownStatements).
class TPgSQLCommand final : public TVkCommand {
public:
    explicit TPgSQLCommand(TPgSQLConnection& connection) : connection_(connection) {}

    bool MergeParamsByName = true;  // markers of one name share a parameter; taken when the text is set

    // Tells the server the types of the parameters, by their DataType, instead of leaving them to the text.
    bool DescribeParamTypes = false;

    void SetSQL(std::string_view text) override;
    // A text that ParseSql has read already, which needs no connection and no lock.
    void SetSQL(std::shared_ptr<const ParsedSql> sql, std::string userText = {});
    const std::shared_ptr<const ParsedSql>& GetParsedSQL() const { return parsed_; }

    TParsedSQLType GetSQLType() const override { return parsed_->Type; }
    bool IsDML() const override { return ::IsDML(GetSQLType()); }

    // Has the server check the text and say what it takes and returns.
    void Prepare() override;
    void Unprepare() override;
    const TPgSQLItemDescs& GetColumns() const { return columns_; }  // after Prepare; empty for a statement without rows

    void Execute() override;  // TPgSQLRecordSet keeps the rows
    void ExecuteBatch(int iterations, int offset = 0) override;
    void BreakExec() override;

    // "name:2" is the second routine of that name.
    std::string CreateProcCall(std::string_view name) override;
    // The same with the values of the call, which also choose among routines of one name. Returns for each parameter the
    // index of its argument, -1 for one that has none.
    // The catalog is not asked again about a routine that was called a moment ago.
    std::vector<int> CreateProcCall(std::string_view name, std::span<const PgArgument> arguments);
    // Whether the last call has failed because its routine was no longer the one that was known. Nothing has run then, and the
    // call is to be created once more.
    bool IsCallOutdated(const EPgError& failure);

    // The next run reads the rows of a cursor that a function has left open, by the name it returned.
    void SetCursor(std::string_view name);

    std::int64_t GetLastOID() const { return lastOid_; }
    TPgSQLConnection& GetConnection() const { return connection_; }

private:
    friend class TPgSQLRecordSet;

    struct RunOptions {
        int Item = 0;               // the first of the parameter arrays
        int Items = 1;              // how many of them: all in one request, which runs as a whole or not at all
        bool AllAsText = false;     // columns come in the server's text form
        bool SharesFields = false;  // as in TPgSQLRecordSet
        std::string Portal;         // a named one stays open when it has more rows
        std::int32_t RowLimit = 0;
        std::string Cursor;  // the statement is not run but declared as a cursor of this name, which outlasts its transaction
    };
    void Run(CommandResult& result, const RunOptions& options);
    void RunText(const std::string& sql, CommandResult& result);
    bool RunAtOnce(CommandResult& result, const RunOptions& options);
    void RunDescribed(const std::string& sql, CommandResult& result, const RunOptions& options);
    void AddKnown(PgRequest& request, const StatementTypes& types, KnownStatement& known, const ServerPlans::Use& plan,
                  const RunOptions& options) const;
    void AddNew(PgRequest& request, const StatementTypes& types, const KnownStatement& unknown, bool isTrial,
                const RunOptions& options) const;
    bool UndoAttempt(char status, bool wasTrial) const;
    void Bind(PgRequest& request, std::string_view portal, std::string_view statement, const StatementTypes& types,
              const KnownStatement& known, bool isSure, const RunOptions& options) const;

    KnownStatement* FindKnown(const StatementTypes& types, const RunOptions& options, KnownStatement& unknown) const;
    void Remember(KnownStatement known) const;
    void Forget(const KnownStatement& known) const;
    // In the transaction of the request, which is another one afterwards when there are types to be looked up.
    StatementDescription Describe(std::optional<PgRequest>& request, ResultHandler& handler, const std::string& sql,
                                  std::span<const std::uint32_t> declaredTypes) const;
    std::vector<std::uint32_t> GetDeclaredTypes() const;
    void TellExecuted(const std::function<void()>& run);
    void Finished(const CommandResult& result, std::int64_t rowsAffected);

    bool CanBatch() const { return IsDML() && !parsed_->HasDollarMarkers && !parsed_->HasSeveralStatements; }
    void CheckBatch(int items) const;
    bool TakesLists(const RunOptions& options) const;
    void AddBatch(PgRequest& request, const StatementTypes& types, const KnownStatement& known, bool isSure, bool asLists,
                  const RunOptions& options) const;

    std::vector<int> SetCall(const PgRoutineCall& call, std::string_view name);
    bool HasOutputs() const;
    void ExecuteForOutputs();

    void CheckText() const;
    bool IsSimple() const;
    std::string WriteValuesIntoSQL(int item) const;

    TPgSQLConnection& connection_;
    std::shared_ptr<const ParsedSql> parsed_ = std::make_shared<ParsedSql>();
    bool isCallKnown_ = false;  // the catalog was not asked for the last call
    TPgSQLItemDescs columns_;
    std::int64_t lastOid_ = 0;
};
