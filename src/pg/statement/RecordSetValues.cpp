#include <cmath>

#include "pg/LargeObject.h"
#include "pg/Row.h"
#include "pg/format/Encoders.h"
#include "pg/format/ValueObject.h"
#include "pg/session/Connection.h"
#include "pg/statement/RecordSet.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/Vector.h"

// Found when somebody asks for the first value of a result.
MappedColumn* TPgSQLRecordSet::FindMapping(const TFieldDesc& field) const {
    const auto& rules = command_.GetConnection().MapRules;
    if (!MapRules.Enabled || MapRules.Count() + rules.Count() == 0) return nullptr;
    if (mappedRecords_.lock() != storage_) {
        mappings_.clear();
        for (const auto& one : Fields()) {
            const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(one.get());
            auto mapping = column ? std::make_unique<MappedColumn>(*column, MapRules, rules) : nullptr;
            mappings_.push_back(mapping && *mapping ? std::move(mapping) : nullptr);
        }
        mappedRecords_ = storage_;
    }
    return mappings_[static_cast<std::size_t>(field.FieldNo - 1)].get();
}

Variant TPgSQLRecordSet::GetFieldAsVariant(const TFieldDesc& field, const Item& record) const {
    auto* mapping = GetNull(field, record) ? nullptr : FindMapping(field);
    return mapping ? mapping->ReadVariant(record.Cells()[field.FieldNo - 1]) : AsRead(field, GetOwnValue(field, record));
}

// What has no other form is a day count, and a time of day with a zone has the date of those without.
Variant TPgSQLRecordSet::GetFilterValue(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull || field.DataType != dtSQLTimeStamp || FindMapping(field)) return GetFieldAsVariant(field, record);
    if (cell.Integer < 0) {
        const auto ticks = UnpackFarTicks(cell.Integer);
        if (IsInfiniteTicks(ticks)) return DateTime{ticks > 0 ? HUGE_VAL : -HUGE_VAL};
        return AddToDateTime({DayOf2000 - DayOf1899}, static_cast<double>(ticks) / static_cast<double>(PgDayTicks));
    }
    const auto stamp = UnpackTimeStamp(cell.Integer);
    if (field.SubDataType != dtPgTimeTZ) return stamp;
    return TSQLTimeStamp{1899, 12, 30, stamp.Hour, stamp.Minute, stamp.Second, stamp.Fractions};
}

Variant TPgSQLRecordSet::GetOwnValue(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull) return Variant::NullValue();
    if (HasParts(FamilyOf(field.DataType)) || field.DataType == dtCursor) return cell.Text();
    if (const auto object = CellToObject(cell, field.DataType, field.SubDataType)) return object->GetAsString();
    return PlainCellToVariant(cell, field);
}

Ref<TVkSharedObject> TPgSQLRecordSet::GetFieldObject(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull || !field.ObjectType) return CellToObject(cell, field.DataType, field.SubDataType);
    auto row = New<TPgRow>(field.ObjectType, command_.GetConnection().GetCodecSettings());
    row->SetAsString(cell.Text());
    return row;
}

// Large objects

Ref<TBlob> TPgSQLRecordSet::GetBlob(const TFieldDesc& field, const Item& record) const {
    if (field.DataType != dtPgLargeObject) return TVkRecordSet::GetBlob(field, record);
    const auto oid = GetNull(field, record) ? 0 : record.Cells()[field.FieldNo - 1].Integer;
    return New<TPgSQLLargeObject>(command_.GetConnection(), static_cast<std::uint32_t>(oid));
}

void TPgSQLRecordSet::SetBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const {
    if (field.DataType != dtPgLargeObject) return TVkRecordSet::SetBlob(field, record, blob);
    PutFieldAsVariant(field, record, ToLargeObjectOID(blob, command_.GetConnection()));
}

// Values for statements

Variant TPgSQLRecordSet::GetFieldAsParam(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull) return Variant::NullValue();
    if (const auto moment = CellToMoment(cell, field.DataType, field.SubDataType)) {
        // The cells of the common types are shown in a zone; the server has to learn which.
        const bool isZoned = field.SubDataType == dtPgTimeStampTZ || field.SubDataType == dtPgTimeTZ;
        if (isZoned && !moment->HasTimeZone) {
            moment->HasTimeZone = true;
            moment->TimeZoneOffset = command_.GetConnection().GetCodecSettings().ShownZoneOffset;
        }
        return Ref<TSharedObject>(moment);
    }
    if (const auto money = ExactMoney(cell, field.DataType)) return Ref<TSharedObject>(money);
    const auto family = FamilyOf(field.DataType);
    // Objects lose nothing; what has parts travels best as the text it came in.
    const bool wantsObject = family == PgFamily::ServerMoment || (family >= PgFamily::Numeric && !HasParts(family));
    if (wantsObject) return CellToObject(cell, field.DataType, field.SubDataType);
    return GetOwnValue(field, record);
}

bool TPgSQLRecordSet::HasExactValue(const TFieldDesc& field) const {
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    if (!column) return false;
    switch (command_.GetConnection().GetTypes().GetWireType(column->TypeOID)) {
        // Shapes are compared by their area, if at all, and documents not at all.
        case oidPoint:
        case oidLSeg:
        case oidPath:
        case oidBox:
        case oidPolygon:
        case oidLine:
        case oidCircle:
        case oidJson:
        case oidXml:
        case oidRefCursor:
        case oidTimeTZ:  // the zone it was stored with counts, but is not shown
            return false;
        case oidNumeric: {
            constexpr int exactDigits = 15;
            return field.DataType != dtFloat || (field.Length > 0 && field.Length <= exactDigits);
        }
        default: {
            const auto family = FamilyOf(field.DataType);
            return family != PgFamily::Vector && family != PgFamily::Geometry && field.DataType != dtDateTime;
        }
    }
}

// A row and its members say the same.
void TPgSQLRecordSet::SetChanged(const TFieldDesc& field, RecBuf& record) const {
    auto& memory = record.Records().Memory;
    if (field.ParentField) {
        const auto getText = [&](const TPgSQLFieldDesc& member) {
            return ValueToText(GetFieldAsParam(member, record), member.TypeOID);
        };
        RowMembers::Write(Fields(), field, record.Cells(), memory, getText);
    }
    if (field.ObjectType) {
        auto& connection = command_.GetConnection();
        RowMembers(Fields(), connection.GetTypes(), connection.GetCodecSettings()).Read(record.Cells(), memory);
    }
}

// Whatever can be sent to a column can be put into its field.
void TPgSQLRecordSet::PutDataFromVariant(const TFieldDesc& field, RecBuf& record, const Variant& given, bool noRounding) const {
    auto* mapping = FindMapping(field);
    const auto value = mapping ? mapping->Write(given) : given;
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    const bool isCommon = field.DataType < dtGuid && field.DataType != dtObject && field.DataType != dtTime;
    if (!column || isCommon) return TVkRecordSet::PutDataFromVariant(field, record, value, noRounding);

    auto& connection = command_.GetConnection();
    const auto settings = connection.GetCodecSettings();
    const auto type = connection.GetTypes().GetWireType(column->TypeOID);
    const bool isBinary = CanWriteBinary(type, value) && FindDecoder(field.DataType, type, true);
    const auto decode = FindDecoder(field.DataType, type, isBinary);
    if (!decode) throw EConvertError("Cannot convert type");

    ByteBuffer bytes;
    WriteValue(bytes, value, type, isBinary, settings);
    auto& memory = record.Records().Memory;
    Cell cell;
    decode(memory.Copy(AsText(bytes.Data())), cell, {settings, memory});
    record.Cells()[field.FieldNo - 1] = cell;
}
