#include "pg/protocol/TextQuery.h"

#include "pg/protocol/Question.h"
#include "pg/protocol/Request.h"
#include "runtime/Number.h"

class TextResult final : public ResultHandler {
public:
    explicit TextResult(const ProtocolState& protocol) : protocol_(protocol) {}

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

    TPgSQLResultSet Result;

private:
    const ProtocolState& protocol_;
};

TPgSQLResultSet QueryText(ProtocolState& protocol, std::string_view query, bool keepsMeaning) {
    TextResult answer(protocol);
    PgRequest request(protocol, answer);
    request.KeepsMeaning = keepsMeaning;
    request.Query(query);
    request.Run();
    return std::move(answer.Result);
}

TPgSQLResultSet AskForRows(ProtocolState& protocol, std::string_view question, int columns) {
    auto result = QueryText(protocol, QualifyQuestion(question));
    if (result.FieldCount() != columns) protocol.RaiseUnexpected();
    return result;
}

std::string AskForValue(ProtocolState& protocol, std::string_view question) {
    const auto result = AskForRows(protocol, question, 1);
    if (result.RowCount() != 1) protocol.RaiseUnexpected();
    return result.GetValue(0, 0);
}
