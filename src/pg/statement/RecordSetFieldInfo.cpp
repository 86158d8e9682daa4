/*
 * Finds out which tables and columns the fields come from and keeps the answer with the stored
 * rows. StartExtFieldsInfo can have a thread ask in advance, and DescribeFieldOrigins takes what
 * that has found.
 */
#include "pg/catalog/FieldOrigins.h"
#include "pg/session/Connection.h"
#include "pg/statement/RecordSet.h"

std::shared_ptr<RecordOrigin> TPgSQLRecordSet::MakeOrigin(std::string_view query) const {
    return std::make_shared<PgRecordOrigin>(std::string(query), command_.GetParsedSQL()->HasEscapes,
                                            command_.GetConnection().Settings.Schema);
}

void TPgSQLRecordSet::StartExtFieldsInfo() {
    auto& connection = command_.GetConnection();
    if (!connection.Settings.MultipleConnections) return;
    if (!extFieldsInfo_) extFieldsInfo_ = std::make_unique<TPgExtFieldsInfoThread>(connection);
    extFieldsInfo_->Request(GetTables(Fields()));
}

const TFieldOrigins& TPgSQLRecordSet::DescribeFieldOrigins(std::string_view query) {
    auto& known = storage_->Origin;
    // A given query makes a new origin each time, which also forgets the fields found before.
    // Without one the origin is kept, and a second call returns at once.
    if (!known || !query.empty()) known = MakeOrigin(query.empty() ? command_.GetUserSQL() : query);
    auto& origin = static_cast<PgRecordOrigin&>(*known);
    if (origin.Fields) return *origin.Fields;
    PgColumnInfos columns;
    try {
        // A failure here is dropped on purpose: columns stays empty and the search below runs on
        // this connection.
        if (extFieldsInfo_) columns = extFieldsInfo_->Take();
    } catch (const std::exception&) {
        // The server may refuse another connection. This one can ask as well.
    }
    auto& connection = command_.GetConnection();
    auto origins = connection.TellErrors([&] { return FindFieldOrigins(connection, origin, Fields(), std::move(columns)); });
    if (OnDescribeFields) OnDescribeFields(origins);
    return origin.Fields.emplace(std::move(origins));
}
