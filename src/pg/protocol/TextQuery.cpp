#include "pg/protocol/TextQuery.h"

#include "pg/protocol/Request.h"
#include "runtime/Number.h"

class TextResult final : public ResultHandler {
public:
    explicit TextResult(const SessionState& session) : session_(session) {}

    void OnFields(const TPgSQLItemDescs& fields) override {
        Result.values_.clear();
        Result.fieldCount_ = static_cast<int>(fields.size());
    }

    void OnRows(RowBatch& rows) override {
        for (std::span<const std::byte> row; rows.Next(row);) {
            WireReader reader(row);
            if (reader.ReadInt16() != Result.fieldCount_) RaiseUnexpectedResponse();
            for (int i = 0; i < Result.fieldCount_; ++i) {
                WireReader value;
                reader.ReadValue(value);
                Result.values_.push_back(session_.Decode(AsText(value.Rest())));
            }
        }
    }

    TPgSQLResultSet Result;

private:
    const SessionState& session_;
};

TPgSQLResultSet QueryText(SessionState& session, std::string_view query) {
    TextResult result(session);
    PgRequest request(session, result);
    request.Query(query);
    request.Run();
    return std::move(result.Result);
}
