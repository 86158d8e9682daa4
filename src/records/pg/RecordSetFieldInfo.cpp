/*
 * Remembers where and how records were read, and finds the table columns behind their fields. The
 * origin lies in the shared storage, and the settings and checks consult it so that old records
 * aren't taken for those of the present session. StartExtFieldsInfo may ask for column data ahead
 * of time. DescribeFieldOrigins takes that answer or asks over its own connection, and keeps the
 * result for later calls.
 */
#include "pg/session/Connection.h"
#include "records/FieldEncryption.h"
#include "records/pg/FieldOrigins.h"
#include "records/pg/RecordSet.h"

// Null until an origin has been stored, so callers have to check for that.
const PgRecordOrigin* TPgSQLRecordSet::GetOrigin() const {
    return static_cast<const PgRecordOrigin*>(SharedOf(*storage_).Origin.get());
}

CodecSettings TPgSQLRecordSet::GetSettings() const {
    auto settings = command_.GetConnection().GetCodecSettings();
    // Cells already read keep the zone they were shown in, even when the connection has another by
    // now.
    if (const auto* origin = GetOrigin()) settings.ShownZoneOffset = origin->Settings.ShownZoneOffset;
    return settings;
}

void TPgSQLRecordSet::CheckDatabase() const {
    const auto* origin = GetOrigin();
    if (origin && origin->Database != command_.GetConnection().GetPlace()) {
        throw Exception("The records were read from another database");
    }
}

// What the server wrote as 3/2/2024 or -1 2:00 may mean something else to it by now. Arrays, ranges and rows have it inside, too.
void TPgSQLRecordSet::CheckStyles(const TFieldDesc& field) const {
    const auto* origin = GetOrigin();
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    if (!origin || !column || FieldOptions.KeepsStyles) return;
    const auto* type = FindBuiltInType(column->TypeOID);
    // Plain text has no dates or intervals to misread. A type that isn't built in is checked,
    // because it may have them inside.
    if (type && type->Kind == PgBuiltInType::Text) return;
    const auto &then = origin->Settings, &now = command_.GetConnection().GetSession()->Codec;
    // ISO dates put the year first and read the same in any order, but 3/2/2024 is March 2 or
    // February 3.
    const bool hasOtherOrder = then.DateStyle != TDateStyle::dsISO && then.InputOrder != now.InputOrder;
    if (hasOtherOrder || then.SqlIntervals != now.SqlIntervals)
        throw Exception("The records were read with another DateStyle or IntervalStyle");
}

// A field is encrypted under an alias, too. Only the catalog knows the name of its column.
void TPgSQLRecordSet::FindEncryptedFields() {
    // Read once for all of the tables, before the loop, instead of once for each field.
    const auto columns = ReadColumnInfos(command_.GetConnection(), GetTables(Fields()));
    for (const auto& field : Fields()) {
        const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(field.get());
        if (!column || field->ParentField) continue;
        const auto* info = FindColumn(columns, *column);
        const auto& names = *FieldEncryption;
        const bool isListed =
            names.IsListed(field->Name) || names.IsListed(field->ActualName) || (info && names.IsListed(info->Name));
        if (!isListed) continue;
        const auto* type = PgDBTypeInfos.FindTypeInfo(column->DatabaseType);
        CheckCanEncrypt(field->Stored().DataType, type ? type->Name : std::string_view());
        field->Encryption = FieldEncryption;
    }
}

void TPgSQLRecordSet::StartExtFieldsInfo() {
    auto& connection = command_.GetConnection();
    // Asking ahead takes a second connection. Without one, DescribeFieldOrigins asks when it is
    // called.
    if (!connection.GetConnected() || !connection.Settings.MultipleConnections) return;
    CheckDatabase();
    extFieldsInfo_.Request(GetTables(Fields()));
}

const TFieldOrigins& TPgSQLRecordSet::DescribeFieldOrigins(std::string_view query) const {
    CheckDatabase();
    // Holds the storage for the whole call, because the event below may close the records while
    // the references still point into it.
    const auto records = storage_;
    auto& known = SharedOf(*records).Origin;
    // A query that is passed in replaces the origin, and the fields found for the former one go
    // with it.
    if (!known || !query.empty()) {
        if (query.empty()) query = command_.GetUserSQL();
        known = std::make_shared<PgRecordOrigin>(command_, query, GetSettings().ShownZoneOffset);
    }
    auto& origin = static_cast<PgRecordOrigin&>(*known);
    if (origin.Fields) return *origin.Fields;
    PgColumnInfos columns;
    try {
        columns = extFieldsInfo_.Take();
    } catch (const std::exception&) {
        // The server may refuse another connection. This one can ask as well.
    }
    auto& connection = command_.GetConnection();
    auto origins = connection.TellErrors([&] { return FindFieldOrigins(connection, origin, Fields(), std::move(columns)); });
    // The event comes before the result is kept. If it raises, nothing is stored and the next call
    // asks again.
    if (OnDescribeFields) OnDescribeFields(origins);
    if (storage_ != records) throw Exception("The records were closed");
    return origin.Fields.emplace(std::move(origins));
}
