#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "pg/protocol/Request.h"
#include "pg/values/CodecSettings.h"

class TPgSQLConnection;
struct ParsedSql;

// Dates in texts are written in the DateStyle and TimeZone of the session. When these change while rows are on their way, the
// server tells so behind the rows. So a result with such texts is kept here until the last row has come, and then read again
// where that is necessary. A result without them costs nothing.
class StyledRows final {
public:
    struct Result {
        TPgSQLItemDescs Columns;
        std::vector<std::span<const std::byte>> Rows;
    };

    explicit StyledRows(TPgSQLConnection& connection) : connection_(connection) {}

    // What happens to the statement, as CommandResult hears it.
    void Begin(const std::shared_ptr<const ParsedSql>& sql);
    void Restart() { hasRun_ = false; }
    void OnComplete(const CommandTag& tag);

    // A result is described; isResult: rows follow. They are kept when it has columns here.
    void Expect(TPgSQLItemDescs styledColumns, bool isResult);
    bool AreKept() const { return !result_.Columns.empty(); }
    void Keep(std::span<const std::byte> row) { result_.Rows.push_back(row); }
    void KeepNone() { result_ = {}; }
    void SetUnreadable() { isUnreadable_ = true; }  // in the style of now: the others can wait for the right one
    bool IsUnreadable() const { return isUnreadable_; }

    // All rows have come, and were read in this style. Returns those that must be read again, and keeps none.
    std::optional<Result> FindOutdated(const CodecSettings& style);

    // Scripts are another matter: an earlier statement may have set the style, and the server tells what a script has set when
    // all of it has run. So these rows wait, and are read in the style of then, unless another statement may have set that one.
    bool HaveToWait() const { return haveToWait_; }
    bool IsStyleUnknown() const;

private:
    std::uint64_t CountChanges() const;  // of the settings of the session

    TPgSQLConnection& connection_;
    std::shared_ptr<const ParsedSql> script_;  // the text that runs, when it has several statements
    Result result_;
    std::uint64_t changes_ = 0;  // when the result was described
    bool isUnreadable_ = false;
    bool hasRun_ = false;  // a statement of the script
    bool haveToWait_ = false;
    bool changesBehind_ = false;  // a later statement may have changed settings, too
};
