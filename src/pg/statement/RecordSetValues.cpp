/*
 * Turns the stored cells into values for the program, for filters and for statements, and puts
 * changed values back into records. Reading shows a cell through its column's mapping, while
 * GetFieldAsParam goes to the stored column, whose type the server expects. Writing takes the
 * opposite way: PutShownValue checks a value against the shown field and then stores it, and types
 * that the base class does not cover are encoded and decoded as if the server had sent them.
 * FieldChanged then keeps a composite value and its members in step.
 */
#include <cmath>
#include <utility>

#include "data/convert/ConvertCopy.h"
#include "pg/LargeObject.h"
#include "pg/Row.h"
#include "pg/format/Decoders.h"
#include "pg/format/Encoders.h"
#include "pg/format/MappedColumn.h"
#include "pg/format/ValueObject.h"
#include "pg/session/Connection.h"
#include "pg/statement/RecordSet.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/Vector.h"

Variant TPgSQLRecordSet::ReadValue(const TFieldDesc& field, const Item& record) const {
    return AsRead(field, GetOwnValue(field, field.Show(GetCell(field, record))));
}

namespace {

// Years beyond a TSQLTimeStamp become a day count. A time of day gets the date that filters give to times without one.
Variant ToFilterValue(const TCustomPgTimeStamp& moment) {
    // An infinite moment may carry its sign in either part, so both are asked.
    if (moment.IsInfinite()) return DateTime{moment.Days > 0 || moment.Ticks > 0 ? HUGE_VAL : -HUGE_VAL};
    const bool isTime = dynamic_cast<const TPgTime*>(&moment);
    // Days count from 2000 on and a DateTime from 1899, which is why the difference is added again
    // below. A time of day thus lands on day 0 of a DateTime.
    const std::int32_t days = isTime ? DayOf1899 - DayOf2000 : moment.Days;
    const auto fields = DecodePgTimeStamp(days, moment.Ticks);
    // The year 9999 still gives a timestamp; the year 10000 and years before 1 go on as a day
    // count with a fraction.
    if (fields.Year >= 1 && fields.Year <= 9999) return ToSQLTimeStamp(fields);
    return AddToDateTime({static_cast<double>(days + DayOf2000 - DayOf1899)},
                         static_cast<double>(moment.Ticks) / static_cast<double>(PgDayTicks));
}

Variant ToFilterValue(const TPgNumeric& numeric) {
    // NaN and the infinities have no decimal digits, so they are sorted out before the text is
    // parsed.
    if (numeric.Sign == TPgNumeric::NaN) return std::nan("");
    if (!numeric.IsFinite()) return numeric.Sign == TPgNumeric::PositiveInfinity ? HUGE_VAL : -HUGE_VAL;
    TBcd decimal;
    if (TryTextToBcd(numeric.GetAsString(), decimal)) return decimal;
    return ParseDouble(numeric.GetAsString());  // of more than 64 digits
}

}  // namespace

// However a column is read, its values compare in the same way.
Variant TPgSQLRecordSet::ReadFilterValue(const TFieldDesc& field, const Item& record) const {
    const auto& cell = field.Show(GetCell(field, record));
    const auto family = FamilyOf(field.DataType);
    if (cell.IsNull) return Variant::NullValue();
    // Ordinary timestamps take the same way as the server's own types, so that a filter gets the
    // same kind of value for both.
    if (field.DataType == dtSQLTimeStamp || family == PgFamily::ServerMoment) {
        return ToFilterValue(*CellToMoment(cell, field.DataType, field.SubDataType));
    }
    if (family != PgFamily::Numeric && family != PgFamily::Interval) return AsRead(field, GetOwnValue(field, cell));
    const auto object = CellToObject(cell, field.DataType, field.SubDataType);
    const auto numeric = object.As<TPgNumeric>();
    // An interval is no TPgNumeric, so the cast gives null and the object itself is compared.
    return numeric ? ToFilterValue(*numeric) : Variant(object);
}

Variant TPgSQLRecordSet::GetOwnValue(const TFieldDesc& field, const Cell& cell) const {
    if (cell.IsNull) return Variant::NullValue();
    if (HasParts(FamilyOf(field.DataType)) || field.DataType == dtCursor) return cell.Text();
    // Types without an object of their own give null here and are converted from the plain cell.
    if (const auto object = CellToObject(cell, field.DataType, field.SubDataType)) return object->GetAsString();
    return PlainCellToVariant(cell, field);
}

Ref<TVkSharedObject> TPgSQLRecordSet::GetFieldObject(const TFieldDesc& field, const Item& record) const {
    const auto& cell = field.Show(GetCell(field, record));
    // Only a composite value that is not null is parsed into a row; its cell holds the text of the
    // whole value.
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
    // An object already in largeObjects_ is handed out again instead of a second one for the same
    // OID. A null cell counts as OID 0.
    const auto read = largeObjects_.find(oid);
    return read != largeObjects_.end() ? read->second : New<TPgSQLLargeObject>(command_.GetConnection(), oid);
}

void TPgSQLRecordSet::StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const {
    if (field.DataType != dtPgLargeObject) return TVkRecordSet::StoreBlob(field, record, blob);
    // The record keeps what StoreLargeObject returns, not the content of the blob.
    PutFieldAsVariant(field, record, StoreLargeObject(blob, command_.GetConnection()));
}

// Values for statements

namespace {

// With AllFieldsAsText the field holds the server's text for the bytes.
Variant ReadByteaText(const std::string& text, const TPgSQLConnection& connection) {
    Arena memory;
    Cell bytes;
    const auto settings = connection.GetCodecSettings();
    FindDecoder(dtBlob, oidBytea, false)(text, bytes, {settings, memory});
    return TData::GetDataAsVariant(bytes, dtBlob);
}

}  // namespace

Variant TPgSQLRecordSet::GetFieldAsParam(const TFieldDesc& shown, const Item& record) const {
    const auto& field = shown.Stored();
    const auto& cell = GetCell(field, record);
    if (cell.IsNull) return Variant::NullValue();
    if (field.SubDataType == dtBlob && IsTextType(field.DataType)) {
        return ReadByteaText(GetOwnValue(field, cell).ToText(), command_.GetConnection());
    }
    if (const auto moment = CellToMoment(cell, field.DataType, field.SubDataType)) {
        // The cells of the common types are shown in a zone; the server has to learn which.
        const bool isZoned = field.SubDataType == dtPgTimeStampTZ || field.SubDataType == dtPgTimeTZ;
        // A moment that brings its own zone keeps it. For the others the offset they are shown
        // with is added, or the server would read them in the zone of its session.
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
    return GetOwnValue(field, cell);
}

// Tells whether the value a field holds would equal the stored one if the server compared them. In
// doubt it is false.
bool TPgSQLRecordSet::HasExactValue(const TFieldDesc& shown) const {
    const auto& field = shown.Stored();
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
            // A double keeps 15 decimal digits. A numeric of length 10 read as a float is
            // therefore exact, while one of length 20, or of no stated length, may have been
            // rounded.
            return field.DataType != dtFloat || (field.Length > 0 && field.Length <= exactDigits);
        }
        default: {
            const auto family = FamilyOf(field.DataType);
            // A dtDateTime is a day count in floating point, which can miss the stored moment by a
            // fraction.
            return family != PgFamily::Vector && family != PgFamily::Geometry && field.DataType != dtDateTime;
        }
    }
}

// A row and its members say the same.
void TPgSQLRecordSet::FieldChanged(const TFieldDesc& field, RecBuf& record) const {
    auto& memory = record.Memory;
    // A changed member is written into the text of its row, and a null one goes in without a text.
    // A member that is itself a row passes through both branches, so its own members are read anew
    // as well.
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

// First the value has to be what the field shows, and then what the column can hold.
void TPgSQLRecordSet::PutShownValue(MappedColumn& mapping, RecBuf& record, const Variant& value) const {
    auto& cell = record.Cells()[mapping.Shown().FieldNo - 1];
    // The shown value is converted in the record's own cell, because that is where
    // PutDataFromVariant writes. The old cell is kept to be put back.
    const Cell before = cell;
    try {
        PutDataFromVariant(mapping.Shown(), record, value, true);
    } catch (const EConvertError&) {
        mapping.Refuse(value);
    }
    // The old value returns before mapping.Write runs, so the record is unchanged if that throws.
    const Cell shown = std::exchange(cell, before);
    PutDataFromVariant(mapping.Stored(), record, mapping.Write(shown), true);
}

// Whatever can be sent to a column can be put into its field.
void TPgSQLRecordSet::PutDataFromVariant(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const {
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    if (column && column->Mapping) return PutShownValue(*column->Mapping, record, value);
    // This relies on the order of the type codes: those below dtGuid belong to the base class,
    // apart from the two named here.
    const bool isCommon = field.DataType < dtGuid && field.DataType != dtObject && field.DataType != dtTime;
    if (!column || isCommon) return TVkRecordSet::PutDataFromVariant(field, record, value, noRounding);

    auto& connection = command_.GetConnection();
    const auto settings = connection.GetCodecSettings();
    const auto type = connection.GetTypes().GetWireType(column->TypeOID);
    // Binary needs both sides: an encoder for this value and a decoder for this field. If either
    // is lacking, the value goes through its text.
    const bool isBinary = CanWriteBinary(type, value) && FindDecoder(field.DataType, type, true);
    const auto decode = FindDecoder(field.DataType, type, isBinary);
    if (!decode) throw EConvertError("Cannot convert type");

    ByteBuffer bytes;
    WriteValue(bytes, value, type, isBinary, settings);
    auto& memory = record.Memory;
    Cell cell;
    // The bytes are copied into the record's memory first, since the decoded cell may point into
    // them and the buffer ends with this method. The record's cell is set last, so a failed
    // conversion leaves it as it was.
    decode(memory.Copy(AsText(bytes.Data())), cell, {settings, memory});
    record.Cells()[field.FieldNo - 1] = cell;
}
