#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "access/Params.h"
#include "sql/SqlInfo.h"
#include "sql/StatementType.h"

class TVkCommand;

// Decides how texts are read. When it changes, the present text is read again.
class TParsingOption {
public:
    TParsingOption(TVkCommand& command, bool value) : command_(command), value_(value) {}
    TParsingOption(const TParsingOption&) = delete;

    operator bool() const { return value_; }
    TParsingOption& operator=(bool value);
    void Restore(bool value) { value_ = value; }  // for the next text; the present one stays as it was read

private:
    TVkCommand& command_;
    bool value_;
};

// Whether the markers of a new text make the parameters. When it is switched on, those of the present text do. Otherwise they
// take the parameters that are there, by their names.
class TAutoCreateParams : public TParsingOption {
public:
    using TParsingOption::TParsingOption;

    TAutoCreateParams& operator=(bool value) {
        value ? void(TParsingOption::operator=(true)) : Restore(false);
        return *this;
    }
};

// What a program sets for a command, whatever its text is. A command that runs other texts in its place takes all of it over.
struct TVkCommandSettings {
    int CommandTimeout = 0;                          // seconds; 0 waits without limit
    std::function<void(bool succeeded)> OnExecuted;  // after each run, a batch's included
};

// An SQL statement with its parameters. The provider reads the text, prepares and executes.
class TVkCommand : public TVkCommandSettings {
public:
    virtual ~TVkCommand() = default;

    TParamDescs Params;
    TAutoCreateParams AutoCreateParams{*this, true};
    // The text goes to the server as it is. It has no markers, but the server's own $1, $2...: they take the parameters that the
    // program has added, in their order.
    TParsingOption SkipParamParsing{*this, false};

    // Sets the text as the caller wrote it, and reads its markers.
    virtual void SetSQL(std::string_view text) = 0;
    const std::string& GetUserSQL() const { return userSQL_; }
    virtual TParsedSQLType GetSQLType() const = 0;
    virtual const TSQLInfo& GetSQLInfo() const = 0;  // how its text is read
    virtual void KeepParamsApart() {}                // from now on, markers of one name have values of their own

    // Data manipulation, which may run as a batch.
    virtual bool IsDML() const = 0;

    virtual void Prepare() = 0;
    virtual void Unprepare() = 0;
    bool GetPrepared() const { return prepared_; }
    virtual void Execute() = 0;
    // Runs the statement once for each item of the parameter arrays, all or nothing.
    virtual void ExecuteBatch(int iterations, int offset = 0) = 0;
    // How many of these runs one statement can have the values of.
    virtual int GetBatchIterationsLimit(int iterations) const { return iterations; }
    // From any thread, while another one waits in Execute.
    virtual void BreakExec() = 0;

    // The text that calls a stored procedure; its parameters are described by the server and replace Params.
    // Without `describe` the call takes the parameters that the program has made.
    virtual std::string CreateProcCall(std::string_view name, bool describe = true) = 0;

    std::int64_t GetRowsAffected() const { return rowsAffected_; }

protected:
    std::string userSQL_;
    bool prepared_ = false;
    std::int64_t rowsAffected_ = 0;
};

inline TParsingOption& TParsingOption::operator=(bool value) {
    const bool isNew = std::exchange(value_, value) != value;
    if (isNew && !command_.GetUserSQL().empty()) command_.SetSQL(std::string(command_.GetUserSQL()));
    return *this;
}
