#include <cmath>

#include "pg/session/Connection.h"
#include "pg/format/Encoders.h"
#include "pg/statement/RecordSet.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/format/ValueFactory.h"
#include "pg/values/Vector.h"

namespace {

template <class T> Ref<TVkSharedObject> FromWire(const Cell& cell) {
    auto value = New<T>();
    value->ReadWire(cell.Text());
    return value;
}

Ref<TVkSharedObject> NewInterval(const Cell& cell) {
    const auto microseconds = LoadBE<std::int64_t>(cell.Bytes);
    const auto days = LoadBE<std::int32_t>(cell.Bytes + 8), months = LoadBE<std::int32_t>(cell.Bytes + 12);
    return New<TPgInterval>(months, days, static_cast<double>(microseconds) / 1e6);
}

Ref<TVkSharedObject> NewDate(const Cell& cell) {
    auto value = New<TPgDate>();
    value->SetIsNull(false);
    if (cell.Integer == PgInfinity || cell.Integer == PgMinusInfinity) {
        value->Days = cell.Integer == PgInfinity ? PgDateInfinity : PgDateMinusInfinity;
    } else {
        value->Days = static_cast<std::int32_t>(cell.Integer) - DayOf2000;
    }
    return value;
}

Ref<TVkSharedObject> NewTime(const Cell& cell, bool hasTimeZone) {
    auto value = New<TPgTime>();
    value->SetIsNull(false);
    value->Ticks = cell.Integer;
    value->HasTimeZone = hasTimeZone;
    value->TimeZoneOffset = static_cast<std::int32_t>(cell.Length);
    return value;
}

Ref<TVkSharedObject> NewTimeStamp(const Cell& cell, bool hasTimeZone) {
    auto value = New<TPgTimeStamp>();
    value->SetIsNull(false);
    value->HasTimeZone = hasTimeZone;
    value->TimeZoneOffset = static_cast<std::int32_t>(cell.Length);
    value->Ticks = cell.Integer;
    if (value->IsInfinite()) return value;
    const auto local = cell.Integer + value->TimeZoneOffset * std::int64_t{1'000'000};
    value->Ticks = (local % PgDayTicks + PgDayTicks) % PgDayTicks;
    value->Days = static_cast<std::int32_t>((local - value->Ticks) / PgDayTicks);
    return value;
}

Ref<TVkSharedObject> FromText(TDataType type, const Cell& cell) {
    auto value = NewValueObject(type);
    if (auto* vector = dynamic_cast<TPgBaseVector*>(value.Get())) {
        vector->ReadText(cell.Text());
    } else if (value) {
        value->SetAsString(cell.Text());
    }
    return value;
}

}  // namespace

Ref<TVkSharedObject> TPgSQLRecordSet::GetFieldObject(const TFieldDesc& field, const Item& record) {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull) return nullptr;
    switch (std::uint16_t{field.DataType}) {
        case dtPgNumeric:
            return FromWire<TPgNumeric>(cell);
        case dtPgPoint:
            return FromWire<TPgPoint>(cell);
        case dtPgLSeg:
            return FromWire<TPgLSeg>(cell);
        case dtPgBox:
            return FromWire<TPgBox>(cell);
        case dtPgPath:
            return FromWire<TPgPath>(cell);
        case dtPgPolygon:
            return FromWire<TPgPolygon>(cell);
        case dtPgCircle:
            return FromWire<TPgCircle>(cell);
        case dtPgLine:
            return FromWire<TPgLine>(cell);
        case dtPgInterval:
            return NewInterval(cell);
        case dtPgDate:
            return NewDate(cell);
        case dtPgTime:
            return NewTime(cell, field.SubDataType == dtPgTimeTZ);
        case dtPgTimeStamp:
            return NewTimeStamp(cell, field.SubDataType == dtPgTimeStampTZ);
        default:
            return FromText(field.DataType, cell);
    }
}

Variant TPgSQLRecordSet::GetFieldAsVariant(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull) return Variant::NullValue();
    switch (std::uint16_t{field.DataType}) {
        case dtPgLargeObject:
            return static_cast<std::uint32_t>(cell.Integer);
        case dtCursor:
        case dtObject:
        case dtVector:
        case dtHalfVector:
        case dtSparseVector:
        case dtPgArray:
        case dtPgGeometry:
            return cell.Text();
        default:
            if (const auto object = GetFieldObject(field, record)) return object->GetAsString();
            return TVkRecordSet::GetFieldAsVariant(field, record);
    }
}

// Values for statements

namespace {

// Server types whose cells are best handed on as objects: they lose nothing.
bool HasObjects(TDataType type) { return type >= dtPgNumeric && type < dtPgArray && type != dtPgLargeObject; }

// The cells of the common date and time types are shown in a zone; the server has to learn which.
Ref<TCustomPgTimeStamp> NewMoment(const TPgSQLFieldDesc& field, const Cell& cell, std::int32_t shownZone) {
    Ref<TCustomPgTimeStamp> moment;
    if (field.DataType == dtDate) {
        moment = New<TPgDate>();
        moment->Days = std::isinf(cell.Number) ? (cell.Number > 0 ? PgDateInfinity : PgDateMinusInfinity)
                                               : static_cast<std::int32_t>(cell.Number) + DayOf1899 - DayOf2000;
    } else if (field.DataType == dtTime) {
        moment = New<TPgTime>();
        moment->Ticks = std::llround(cell.Number * static_cast<double>(PgDayTicks));
    } else if (cell.Integer == SQLTimeStampInfinity || cell.Integer == SQLTimeStampMinusInfinity) {
        moment = New<TPgTimeStamp>();
        moment->Ticks = cell.Integer == SQLTimeStampInfinity ? PgInfinity : PgMinusInfinity;
    } else if (cell.Integer < 0) {
        throw EConvertError("The time stamp in " + field.Name + " is beyond the years 1 to 9999");
    } else {
        const auto fields = FieldsOf(UnpackTimeStamp(cell.Integer));
        if (field.TypeOID == oidTimeTZ) {
            moment = New<TPgTime>();
        } else {
            moment = New<TPgTimeStamp>();
            moment->Days = EncodePgDate(fields);
        }
        moment->Ticks = EncodePgTime(fields);
    }
    moment->HasTimeZone = field.TypeOID == oidTimeStampTZ || field.TypeOID == oidTimeTZ;
    moment->TimeZoneOffset = moment->HasTimeZone ? shownZone : 0;
    moment->SetIsNull(false);
    return moment;
}

}  // namespace

Variant TPgSQLRecordSet::GetFieldAsParam(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull) return Variant::NullValue();
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    const bool isMoment = field.DataType == dtDate || field.DataType == dtTime || field.DataType == dtSQLTimeStamp;
    if (column && isMoment) {
        const auto zone = command_.GetConnection().GetCodecSettings().ShownZoneOffset;
        return Ref<TSharedObject>(NewMoment(*column, cell, zone));
    }
    if (HasObjects(field.DataType)) return Ref<TSharedObject>(GetFieldObject(field, record));
    return GetFieldAsVariant(field, record);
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
            const bool isVector = field.DataType > dtCursor && field.DataType < dtPgVoid;
            return !isVector && field.DataType != dtPgGeometry && field.DataType != dtDateTime;
        }
    }
}

// Whatever can be sent to a column can be put into its field.
void TPgSQLRecordSet::PutDataFromVariant(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const {
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    if (!column || field.DataType < dtGuid) return TVkRecordSet::PutDataFromVariant(field, record, value, noRounding);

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
