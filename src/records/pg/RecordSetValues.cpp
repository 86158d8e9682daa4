#include <algorithm>
#include <cmath>
#include <utility>

#include "data/SqlTimeStamp.h"
#include "data/convert/ConvertCopy.h"
#include "pg/format/Decoders.h"
#include "pg/format/Encoders.h"
#include "pg/format/TextReader.h"
#include "pg/format/ValueObject.h"
#include "pg/session/Connection.h"
#include "pg/statement/LargeObject.h"
#include "pg/values/Geometric.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "pg/values/TypeCodes.h"
#include "records/pg/FieldOrigins.h"
#include "records/pg/MappedColumn.h"
#include "records/pg/RecordSet.h"
#include "records/pg/Row.h"
#include "records/pg/RowMembers.h"

namespace {

// Changed content waits in the record for the statement that stores it. So does an object that was cleared: the field is null,
// and the statement empties the object on the server.
TPgSQLLargeObject* FindChangedObject(const TFieldDesc& field, const Cell& cell) {
    if (field.DataType != dtPgLargeObject || cell.Kind != CellKind::Object) return nullptr;
    return dynamic_cast<TPgSQLLargeObject*>(cell.Object);
}

}  // namespace

Variant TPgSQLRecordSet::ReadValue(const TFieldDesc& field, const Item& record) const {
    const auto& cell = GetCell(field, record);
    if (const auto* object = FindChangedObject(field, cell); object && !cell.IsNull) return object->GetOID();
    return GetOwnValue(field, field.Show(cell));
}

namespace {

// Years beyond a TSQLTimeStamp become a day count. A time of day gets the date that filters give to times without one, and 24:00
// the next.
Variant ToFilterValue(const TCustomPgTimeStamp& moment) {
    if (moment.IsInfinite()) return DateTime{moment.Days > 0 || moment.Ticks > 0 ? HUGE_VAL : -HUGE_VAL};
    const bool isTime = dynamic_cast<const TPgTime*>(&moment);
    const bool isDayEnd = moment.Ticks == PgDayTicks;
    const std::int32_t days = (isTime ? DayOf1899 - DayOf2000 : moment.Days) + isDayEnd;
    const auto fields = DecodePgTimeStamp(days, isDayEnd ? 0 : moment.Ticks);
    if (fields.Year >= 1 && fields.Year <= 9999) return ToSQLTimeStamp(fields);
    return AddToDateTime({static_cast<double>(days + DayOf2000 - DayOf1899)},
                         static_cast<double>(moment.Ticks) / static_cast<double>(PgDayTicks));
}

Variant ToFilterValue(const TPgNumeric& numeric) {
    if (numeric.Sign == TPgNumeric::NaN) return std::nan("");
    if (!numeric.IsFinite()) return numeric.Sign == TPgNumeric::PositiveInfinity ? HUGE_VAL : -HUGE_VAL;
    if (const auto decimal = numeric.FindExactBCD()) return *decimal;
    return New<TPgNumeric>(numeric);
}

}  // namespace

// However a column is read, its values compare in the same way.
Variant TPgSQLRecordSet::ReadFilterValue(const TFieldDesc& field, const Item& record) const {
    const auto& stored = GetCell(field, record);
    if (stored.IsNull) return Variant::NullValue();
    const auto type = field.ExactType();
    const auto& cell = type == field.DataType ? field.Show(stored) : stored;
    const auto family = FamilyOf(type);
    if (const auto* object = FindChangedObject(field, cell)) return object->GetOID();
    if (type == dtSingle) return cell.Number;  // which is 1.1, not 1.10000002384186
    if (type == dtSQLTimeStamp || type == dtTime || family == PgFamily::ServerMoment) {
        return ToFilterValue(*CellToMoment(cell, type, field.SubDataType));
    }
    if (family != PgFamily::Numeric && family != PgFamily::Interval) return GetOwnValue(field, cell);
    const auto object = CellToObject(cell, type, field.SubDataType);
    const auto numeric = object.As<TPgNumeric>();
    return numeric ? ToFilterValue(*numeric) : Variant(object);
}

Variant TPgSQLRecordSet::GetOwnValue(const TFieldDesc& field, const Cell& cell) const {
    if (cell.IsNull) return Variant::NullValue();
    if (HasParts(FamilyOf(field.DataType)) || field.DataType == dtCursor) return cell.Text();
    if (const auto object = CellToObject(cell, field.DataType, field.SubDataType)) {
        // The texts for people leave digits out, but for those of times.
        return dynamic_cast<const TPgTime*>(object.Get()) ? object->GetAsString() : object->GetServerText();
    }
    auto value = PlainCellToVariant(cell, field);
    const auto* stamp = value.Get<TSQLTimeStamp>();
    return stamp && IsZoned(field) ? Variant(WithZone(*stamp, ShownZone(cell, field) / 60)) : value;
}

// Values of a type with time zone are shown in one zone, whatever the date. For timetz the cell tells it.
std::int32_t TPgSQLRecordSet::ShownZone(const Cell& cell, const TFieldDesc& field) const {
    if (field.SubDataType == dtPgTimeTZ) return static_cast<std::int32_t>(cell.Length);
    return GetSettings().ShownZoneOffset;
}

Ref<TVkSharedObject> TPgSQLRecordSet::GetFieldObject(const TFieldDesc& field, const Item& record) const {
    const auto& cell = field.Show(GetCell(field, record));
    if (cell.IsNull || field.DataType != dtObject) return CellToObject(cell, field.DataType, field.SubDataType);
    CheckStyles(field);
    auto row = New<TPgRow>(field.ObjectType, GetSettings());
    row->SetAsString(cell.Text());
    return row;
}

// Large objects

// What the program does to a blob counts for the record only after SetBlob.
Ref<TBlob> TPgSQLRecordSet::ReadBlob(const TFieldDesc& field, const Item& record) const {
    if (field.DataType != dtPgLargeObject) return TVkRecordSet::ReadBlob(field, record);
    const auto& cell = GetCell(field, record);
    if (auto* object = FindChangedObject(field, cell)) return New<TPgSQLLargeObject>(*object);
    const auto oid = cell.IsNull ? 0 : static_cast<std::uint32_t>(cell.Integer);
    const auto read = largeObjects_.find(oid);
    if (read != largeObjects_.end()) return New<TPgSQLLargeObject>(*read->second);
    if (oid != 0) CheckDatabase();
    return New<TPgSQLLargeObject>(command_.GetConnection(), oid);
}

void TPgSQLRecordSet::StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const {
    if (field.DataType != dtPgLargeObject) return TVkRecordSet::StoreBlob(field, record, blob);
    auto* object = dynamic_cast<TPgSQLLargeObject*>(&blob);
    const bool isStored = object && object->GetOID() != 0, isNull = blob.IsNull();
    if (isNull && (!isStored || field.ParentField)) return PutFieldAsVariant(field, record, Variant::NullValue());
    if (isStored && !object->HasChanges()) {
        return PutFieldAsVariant(field, record, isNull ? Variant(Variant::NullValue()) : object->GetOID());
    }
    auto changed = object ? object->Clone() : Ref<TBlob>(New<TPgSQLLargeObject>(command_.GetConnection()));
    if (!object) changed->SetAsBytes(blob.GetAsBytes());
    ReplaceValue(field, record, [&](Cell& cell, const Cell&) {
        record.Records().SetObject(cell, changed);
        cell.IsNull = isNull;
    });
}

// A large object that is no longer the same gets a place of its own on the server.
void TPgSQLRecordSet::PartFrom(const Item& original, RecBuf& copy) const {
    for (const auto& field : Fields()) {
        const auto &before = original.Cells()[field->FieldNo - 1], &cell = copy.Cells()[field->FieldNo - 1];
        auto* object = FindChangedObject(*field, cell);
        if (!object || InternalCompareFieldValue(before, dtPgLargeObject, cell, dtPgLargeObject, {}) != 0) continue;
        const auto own = New<TPgSQLLargeObject>(command_.GetConnection());
        own->Assign(*object);
        StoreBlob(*field, copy, *own);
    }
}

// Values for statements

Variant TPgSQLRecordSet::GetFieldAsParam(const TFieldDesc& shown, const Item& record) const {
    const auto& field = shown.Stored();
    const auto& cell = GetCell(field, record);
    if (auto* object = FindChangedObject(field, cell)) return Ref<TSharedObject>(object);
    if (cell.IsNull) return Variant::NullValue();
    if (field.SubDataType == dtBlob && IsTextType(field.DataType)) {  // the server's text for the bytes, with AllFieldsAsText
        return ReadInnerText(GetOwnValue(field, cell).ToText(), dtBlob, GetSettings());
    }
    if (const auto moment = CellToMoment(cell, field.DataType, field.SubDataType)) {
        // The cells of the common types are shown in a zone; the server has to learn which.
        if (IsZoned(field) && !moment->HasTimeZone) {
            moment->HasTimeZone = true;
            moment->TimeZoneOffset = ShownZone(cell, field);
        }
        return Ref<TSharedObject>(moment);
    }
    const auto type = field.ExactType();
    const auto family = FamilyOf(type);
    // Objects lose nothing; what has parts travels best as the text it came in.
    const bool wantsObject = family == PgFamily::ServerMoment || (family >= PgFamily::Numeric && !HasParts(family));
    if (wantsObject) return CellToObject(cell, type, field.SubDataType);
    if (IsText(family) || HasParts(family)) CheckStyles(field);
    return GetOwnValue(field, cell);
}

namespace {

// The same goes for arrays and rows of such types.
bool IsComparedExactly(std::uint32_t typeOid, const TObjectType* row) {
    if (row) {
        return std::ranges::all_of(
            row->Attributes, [](const auto& member) { return IsComparedExactly(member.WireType, member.ObjectType.Get()); });
    }
    const auto elementOid = FindElementType(typeOid);
    return HasExactEquals(elementOid == 0 ? typeOid : elementOid);
}

}  // namespace

bool TPgSQLRecordSet::HasExactValue(const TFieldDesc& shown) const {
    const auto& field = shown.Stored();
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    if (!column) return false;
    const auto type = command_.GetConnection().GetTypes().GetWireType(column->TypeOID);
    if (!IsComparedExactly(type, field.ObjectType.Get())) return false;
    const auto family = FamilyOf(field.DataType);
    return family != PgFamily::Vector && family != PgFamily::Geometry && field.DataType != dtDateTime;
}

// The other fields that show the same column. Where a table is there twice, only the catalog knows whose column it is.
TFieldList TPgSQLRecordSet::FindCopies(const TFieldDesc& field) const {
    TFieldList copies;
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    if (!column || column->TableOID == 0) return copies;
    for (const auto& other : Fields()) {
        const auto* copy = other->IsColumn() ? static_cast<const TPgSQLFieldDesc*>(other.get()) : column;
        const bool isSame = copy->TableOID == column->TableOID && copy->TableColumn == column->TableColumn;
        if (isSame && copy != column) copies.push_back(copy);
    }
    if (copies.empty()) return copies;
    try {
        const auto& origins = DescribeFieldOrigins();
        const int table = origins[field].Table;
        std::erase_if(copies, [&](const auto* copy) { return table < 0 || origins[*copy].Table != table; });
    } catch (const Exception&) {
        copies.clear();  // records can be edited without a connection
    }
    return copies;
}

// A row and its members say the same, and so do the fields that show a column twice.
void TPgSQLRecordSet::FieldChanged(const TFieldDesc& field, RecBuf& record) const {
    auto& memory = record.Memory;
    const auto& types = command_.GetConnection().GetTypes();
    const auto* column = &field;
    if (field.ParentField) {
        const auto value = GetFieldAsParam(field, record);
        const auto type = types.GetWireType(static_cast<const TPgSQLFieldDesc&>(field).TypeOID);
        std::optional<std::string> text;
        if (!value.IsNull()) text = ValueToText(value, type, GetSettings());
        RowMembers::Write(Fields(), field, std::move(text), record.Cells().data(), memory);
        while (column->ParentField) column = column->ParentField;
    }
    const auto copies = FindCopies(*column);
    for (const auto* copy : copies) {
        auto& cell = record.Cells()[copy->FieldNo - 1];
        record.Records().CopyValue(record.Cells()[column->FieldNo - 1], cell);
        cell.IsChanged = true;
    }
    const bool hasOtherMembers = field.ObjectType || (field.ParentField && !copies.empty());
    if (hasOtherMembers) RowMembers(Fields(), types, GetSettings()).Fill(record.Cells().data(), memory);
}

namespace {

// The common kind of value that means the same for a float.
Variant ToCommonValue(const Variant& value) {
    if (const auto* numeric = value.Get<TPgNumeric>()) return numeric->GetAsFloat();
    return value.Get<bool>() ? Variant(value.ToInt64()) : value;
}

// What the server makes of a number that is stored in the column.
void RoundToColumn(Cell& cell, const TPgSQLFieldDesc& column, const DecodeContext& context) {
    constexpr int maxScale = 1000, scaleRange = 2048;  // above it are the negative ones
    const auto [length, scale] = DecodeTypeModifier(oidNumeric, column.TypeModifier);
    if (length == 0) return;
    const auto number = CellToObject(cell, dtPgNumeric, dtPgNumeric).As<TPgNumeric>();
    number->RoundTo(scale > maxScale ? scale - scaleRange : scale);
    ValueToCell(number->GetServerText(), dtPgNumeric, oidNumeric, cell, context);
}

}  // namespace

// First the value has to be what the field shows, and then what the column can hold. A fraction is rounded for the column alone.
void TPgSQLRecordSet::PutShownValue(MappedColumn& mapping, RecBuf& record, const Variant& value, bool noRounding) const {
    auto& cell = record.Cells()[mapping.Shown().FieldNo - 1];
    const Cell before = cell;
    try {
        const auto type = mapping.Shown().DataType;
        const auto family = FamilyOf(type);
        const bool hasFraction = family == PgFamily::Float || family == PgFamily::Decimal;
        if (hasFraction && mapping.Stored().ExactType() == dtPgNumeric) {
            return PutDataFromVariant(mapping.Stored(), record, value, noRounding);
        }
        const bool isMoment = FamilyOf(type) == PgFamily::Moment;
        if (type <= dtGuid && !isMoment) {
            TVkRecordSet::PutDataFromVariant(mapping.Shown(), record, value, true);
        } else {
            PutDataFromVariant(mapping.Shown(), record, value, true);
        }
        const Cell shown = std::exchange(cell, before);
        PutDataFromVariant(mapping.Stored(), record, mapping.Write(shown), noRounding);
    } catch (const EDataMappingError&) {
        throw;
    } catch (const Exception&) {
        mapping.Refuse(value);
    }
}

// Whatever can be sent to a column can be put into its field, and means the same there.
void TPgSQLRecordSet::PutDataFromVariant(const TFieldDesc& field, RecBuf& record, const Variant& given, bool noRounding) const {
    const auto* column = dynamic_cast<const TPgSQLFieldDesc*>(&field);
    if (column && column->Mapping) return PutShownValue(static_cast<MappedColumn&>(*column->Mapping), record, given, noRounding);
    const auto typeOid = column ? column->TypeOID : field.DataType > dtGuid ? GetTypeOid(field.DataType, field.SubDataType) : 0;
    const auto type = command_.GetConnection().GetTypes().GetWireType(typeOid);
    const bool isCommon = !column && typeOid == 0;  // a field of the program's own
    if (isCommon || !FindDecoder(field.DataType, type, false)) {
        return TVkRecordSet::PutDataFromVariant(field, record, given, noRounding);  // no column has such values
    }

    auto value = given;
    auto& memory = record.Memory;
    auto& connection = command_.GetConnection();
    if (!FindBuiltInType(type) && SpellsMoney(value, type)) connection.ReadMoneyForm();
    if (value.IsText() && IsZoned(field)) connection.ReadAbbreviationsFor(value.ToText());
    auto settings = GetSettings();
    settings.ClientEncoding = nullptr;  // texts stay what they are
    const auto family = FamilyOf(field.DataType);
    auto& cell = record.Cells()[field.FieldNo - 1];
    if (const auto* stamp = value.Get<TSQLTimeStamp>()) RaiseIfInvalidSQLTimeStamp(*stamp);
    if (const auto* stamp = value.Get<TSQLTimeStampOffset>()) RaiseIfInvalidSQLTimeStamp(*stamp);
    const bool isSpelled = IsText(family) || family == PgFamily::Array || family == PgFamily::Vector || family == PgFamily::Row;
    if (value.IsText() && !isSpelled)
        value = ReadText(value.ToText(), column ? TDataType{field.SubDataType} : field.DataType, settings);
    if (IsText(family)) {
        // A text is what the field shows, also the server's text for bytes. One that is too long is for the server to refuse.
        const auto text = value.IsText() ? value.ToText() : ValueToText(value, type, settings);
        if (family == PgFamily::Text) return cell.SetSlice(memory.Copy(text));
        const auto wide = DecodeUtf8(text);
        return cell.SetSlice(memory.Copy(AsText(std::as_bytes(std::span(wide)))));
    }
    if (family == PgFamily::Float && (type == oidFloat4 || type == oidFloat8)) {
        return TVkRecordSet::PutDataFromVariant(field, record, ToCommonValue(value), noRounding);
    }
    if (field.ObjectType) {
        TPgRow row(field.ObjectType, settings);
        row.SetAsString(ValueToText(value, type, settings));
        return cell.SetSlice(memory.Copy(row.GetAsString()));
    }
    Cell changed;
    ValueToCell(value, field.DataType, type, changed, {settings, memory});
    if (column && type == oidNumeric && !noRounding) RoundToColumn(changed, *column, {settings, memory});
    record.Records().SetObject(cell, nullptr);
    cell = changed;
}
