#include "pg/protocol/TextQuery.h"

#include <optional>

#include "pg/protocol/Question.h"
#include "pg/protocol/Request.h"
#include "runtime/Number.h"

class TextResult final : public ResultHandler {
public:
    explicit TextResult(const ProtocolState& protocol) : protocol_(protocol) {}

    std::optional<int> Columns, Rows;  // that there must be

    void OnFields(const TPgSQLItemDescs& fields) override {
        Result.values_.clear();
        Result.fieldCount_ = static_cast<int>(fields.size());
    }

    void OnRows(RowBatch& rows) override {
        for (std::span<const std::byte> row; rows.Next(row);) {
            WireReader reader(row);
            if (reader.ReadWord() != Result.fieldCount_) RaiseUnexpectedResponse();
            for (int i = 0; i < Result.fieldCount_; ++i) {
                WireReader value;
                reader.ReadValue(value);
                Result.values_.push_back(protocol_.Decode(AsText(value.Rest())));
            }
        }
    }

    void OnComplete(const CommandTag&) override {
        if (Result.FieldCount() != Columns.value_or(Result.FieldCount())) RaiseUnexpectedResponse();
        if (Result.RowCount() != Rows.value_or(Result.RowCount())) RaiseUnexpectedResponse();
    }

    TPgSQLResultSet Run(ProtocolState& protocol, std::string_view query, bool keepsMeaning = false) {
        PgRequest request(protocol, *this);
        request.KeepsMeaning = keepsMeaning;
        request.Query(query);
        request.Run();
        return std::move(Result);
    }

    TPgSQLResultSet Result;

private:
    const ProtocolState& protocol_;
};

TPgSQLResultSet QueryText(ProtocolState& protocol, std::string_view query, bool keepsMeaning) {
    return TextResult(protocol).Run(protocol, query, keepsMeaning);
}

TPgSQLResultSet AskForRows(ProtocolState& protocol, std::string_view question, int columns) {
    TextResult result(protocol);
    result.Columns = columns;
    return result.Run(protocol, QualifyQuestion(question));
}

std::string AskForValue(ProtocolState& protocol, std::string_view question) {
    TextResult result(protocol);
    result.Columns = result.Rows = 1;
    return result.Run(protocol, QualifyQuestion(question)).GetValue(0, 0);
}
