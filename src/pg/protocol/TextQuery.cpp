#include "pg/protocol/TextQuery.h"

#include "pg/protocol/Request.h"
#include "runtime/Number.h"

// Collects the results of queries that answer in turn.
class TextResults final : public ResultHandler {
public:
    TextResults(const SessionState& session, std::size_t count) : Results(count), session_(session) {}

    void OnFields(const TPgSQLItemDescs& fields) override { Results.at(current_).fieldCount_ = static_cast<int>(fields.size()); }

    void OnRows(RowBatch& rows) override {
        auto& result = Results.at(current_);
        for (std::span<const std::byte> row; rows.Next(row);) {
            WireReader reader(row);
            if (reader.ReadInt16() != result.fieldCount_) RaiseUnexpectedResponse();
            for (int i = 0; i < result.fieldCount_; ++i) {
                WireReader value;
                reader.ReadValue(value);
                result.values_.push_back(session_.Decode(AsText(value.Rest())));
            }
        }
    }

    void OnComplete(const CommandTag&) override { ++current_; }

    std::vector<TPgSQLResultSet> Results;

private:
    const SessionState& session_;
    std::size_t current_ = 0;
};

std::vector<TPgSQLResultSet> QueryTexts(SessionState& session, std::span<const std::string_view> queries) {
    TextResults results(session, queries.size());
    PgRequest request(session, results);
    for (const auto query : queries) request.Query(query);
    request.Run();
    return std::move(results.Results);
}

TPgSQLResultSet QueryText(SessionState& session, std::string_view query) {
    return std::move(QueryTexts(session, {&query, 1}).front());
}

CommandTag ParseCommandTag(std::string_view tag) {
    CommandTag result;
    result.CommandName = FetchToken(tag, " ");
    const auto is = [&](std::string_view name) { return result.CommandName == name; };
    if (is("INSERT")) result.LastInsertOID = TryParseDecimal<std::int64_t>(FetchToken(tag, " ")).value_or(0);
    if (is("INSERT") || is("UPDATE") || is("DELETE") || is("MERGE") || is("SELECT") || is("COPY")) {
        result.RowsAffected = TryParseDecimal<std::int64_t>(tag).value_or(0);
    }
    return result;
}
