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

Variant TPgSQLRecordSet::ReadValue(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
    auto* mapping = cell.IsNull ? nullptr : FindMapping(field);
    return mapping ? mapping->ReadVariant(cell) : AsRead(field, GetOwnValue(field, record));
}

namespace {

// Years beyond a TSQLTimeStamp become a day count. A time of day gets the date that filters give to times without one.
Variant ToFilterValue(const TCustomPgTimeStamp& moment) {
    if (moment.IsInfinite()) return DateTime{moment.Days > 0 || moment.Ticks > 0 ? HUGE_VAL : -HUGE_VAL};
    const bool isTime = dynamic_cast<const TPgTime*>(&moment);
    const std::int32_t days = isTime ? DayOf1899 - DayOf2000 : moment.Days;
    const auto fields = DecodePgTimeStamp(days, moment.Ticks);
    if (fields.Year >= 1 && fields.Year <= 9999) return ToSQLTimeStamp(fields);
    return AddToDateTime({static_cast<double>(days + DayOf2000 - DayOf1899)},
                         static_cast<double>(moment.Ticks) / static_cast<double>(PgDayTicks));
}

Variant ToFilterValue(const TPgNumeric& numeric) {
    if (numeric.Sign == TPgNumeric::NaN) return std::nan("");
    if (!numeric.IsFinite()) return numeric.Sign == TPgNumeric::PositiveInfinity ? HUGE_VAL : -HUGE_VAL;
    TBcd decimal;
    if (TryTextToBcd(numeric.GetAsString(), decimal)) return decimal;
    return ParseDouble(numeric.GetAsString());  // of more than 64 digits
}

}  // namespace

// However a column is read, its values compare in the same way.
Variant TPgSQLRecordSet::ReadFilterValue(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
    const auto family = FamilyOf(field.DataType);
    if (cell.IsNull || FindMapping(field)) return ReadValue(field, record);
    if (field.DataType == dtSQLTimeStamp || family == PgFamily::ServerMoment) {
        return ToFilterValue(*CellToMoment(cell, field.DataType, field.SubDataType));
    }
    if (family != PgFamily::Numeric && family != PgFamily::Interval) return ReadValue(field, record);
    const auto object = CellToObject(cell, field.DataType, field.SubDataType);
    const auto numeric = object.As<TPgNumeric>();
    return numeric ? ToFilterValue(*numeric) : Variant(object);
}

Variant TPgSQLRecordSet::GetOwnValue(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
    if (cell.IsNull) return Variant::NullValue();
    if (HasParts(FamilyOf(field.DataType)) || field.DataType == dtCursor) return cell.Text();
    if (const auto object = CellToObject(cell, field.DataType, field.SubDataType)) return object->GetAsString();
    return PlainCellToVariant(cell, field);
}

Ref<TVkSharedObject> TPgSQLRecordSet::GetFieldObject(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
    if (cell.IsNull || !field.ObjectType) return CellToObject(cell, field.DataType, field.SubDataType);
    auto row = New<TPgRow>(field.ObjectType, command_.GetConnection().GetCodecSettings());
    row->SetAsString(cell.Text());
    return row;
}

// Large objects

Ref<TBlob> TPgSQLRecordSet::ReadBlob(const TFieldDesc& field, const Item& record) const {
    if (field.DataType != dtPgLargeObject) return TVkRecordSet::ReadBlob(field, record);
    const auto& cell = GetCell(field, record);
    const auto oid = cell.IsNull ? 0 : static_cast<std::uint32_t>(cell.Integer);
    const auto read = largeObjects_.find(oid);
    return read != largeObjects_.end() ? read->second : New<TPgSQLLargeObject>(command_.GetConnection(), oid);
}

void TPgSQLRecordSet::StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const {
    if (field.DataType != dtPgLargeObject) return TVkRecordSet::StoreBlob(field, record, blob);
    PutFieldAsVariant(field, record, StoreLargeObject(blob, command_.GetConnection()));
}

// Values for statements

Variant TPgSQLRecordSet::GetFieldAsParam(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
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
void TPgSQLRecordSet::FieldChanged(const TFieldDesc& field, RecBuf& record) const {
    auto& memory = record.Memory;
    if (field.ParentField) {
        const auto value = GetFieldAsParam(field, record);
        std::optional<std::string> text;
        if (!value.IsNull()) text = ValueToText(value, static_cast<const TPgSQLFieldDesc&>(field).TypeOID);
        RowMembers::Write(Fields(), field, std::move(text), record.Cells(), memory);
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
    auto& memory = record.Memory;
    Cell cell;
    decode(memory.Copy(AsText(bytes.Data())), cell, {settings, memory});
    record.Cells()[field.FieldNo - 1] = cell;
}
