/*
 * Keeps rows whose texts depend on the session's date style, and hands back those that must be
 * read again. Expect notes the settings counter, OnComplete compares it as statements of a script
 * finish, and FindOutdated decides once the rows are in. Begin comes before these, since they
 * treat a script differently.
 */
#include "pg/statement/StyledRows.h"

#include <string_view>
#include <utility>

#include "pg/session/Connection.h"
#include "runtime/Text.h"
#include "sql/ParsedSql.h"

namespace {

// The words must be given in capitals.
bool Has(const ParsedSql& script, std::string_view words) { return UpperAscii(script.Text).find(words) != std::string::npos; }

bool SetsStyle(const ParsedSql& script) {
    return Has(script, "DATESTYLE") || Has(script, "TIMEZONE") || Has(script, "TIME ZONE");
}

bool HaveSameStyle(const CodecSettings& a, const CodecSettings& b) {
    return a.DateStyle == b.DateStyle && a.DateOrder == b.DateOrder && a.TimeZone == b.TimeZone &&
           a.SqlIntervals == b.SqlIntervals;
}

}  // namespace

void StyledRows::Begin(const std::shared_ptr<const ParsedSql>& sql) { script_ = sql->HasSeveralStatements ? sql : nullptr; }

std::uint64_t StyledRows::CountChanges() const { return connection_.GetSession()->Protocol.CountChanges(); }

// ROLLBACK counts even when the counter stands still, for it can undo a SET.
void StyledRows::OnComplete(const CommandTag& tag) {
    if (script_) changesBehind_ |= CountChanges() != changes_ || tag.CommandName == "ROLLBACK";
    hasRun_ = true;
}

// hasRun_ tells of earlier statements here, so a script's first result doesn't wait.
void StyledRows::Expect(TPgSQLItemDescs styledColumns, bool isResult) {
    result_ = {std::move(styledColumns), {}};
    changes_ = CountChanges();
    isUnreadable_ = changesBehind_ = false;
    haveToWait_ = isResult && script_ && hasRun_;
}

// A moved counter isn't enough, the styles must differ too; unreadable rows are returned
// regardless.
std::optional<StyledRows::Result> StyledRows::FindOutdated(const CodecSettings& style) {
    auto result = std::exchange(result_, {});
    if (result.Rows.empty()) return std::nullopt;
    const bool hasChanged =
        CountChanges() != changes_ && !HaveSameStyle(style, connection_.GetCodecSettings()) && !(script_ && SetsStyle(*script_));
    if (!hasChanged && !isUnreadable_) return std::nullopt;
    return result;
}

// Needs script_ to be set, which Expect checks before rows have to wait.
bool StyledRows::IsStyleUnknown() const { return SetsStyle(*script_) && (changesBehind_ || Has(*script_, "SET LOCAL")); }
