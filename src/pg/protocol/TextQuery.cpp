#include "pg/protocol/TextQuery.h"

#include "pg/protocol/Question.h"
#include "pg/protocol/Request.h"

TPgSQLResultSet QueryText(ProtocolState& protocol, std::string_view query) {
    struct TextResult final : ResultHandler {
        explicit TextResult(const ProtocolState& protocol) : Protocol(protocol) {}
        void OnFields(const TPgSQLItemDescs& fields) override {
            FieldCount = static_cast<int>(fields.size());
            Values.clear();
        }
        void OnRows(RowBatch& rows) override {
            for (std::span<const std::byte> row; rows.Next(row);) {
                WireReader reader(row);
                if (reader.ReadWord() != FieldCount) RaiseUnexpectedResponse();
                for (int i = 0; i < FieldCount; ++i) {
                    WireReader value;
                    reader.ReadValue(value);
                    Values.push_back(Protocol.Decode(AsText(value.Rest())));
                }
            }
        }

        const ProtocolState& Protocol;
        int FieldCount = 0;
        std::vector<std::string> Values;
    } answer(protocol);
    PgRequest request(protocol, answer);
    request.Query(query);
    request.Run();
    return {answer.FieldCount, std::move(answer.Values)};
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
