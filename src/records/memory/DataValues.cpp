/*
 * Reads cells of records as variants or blobs and turns such values back into cells. Calls go to
 * the owner of the records, whose settings decide on trimming, line ends and empty strings, and
 * from there through its interpreter. PutFieldAsVariant and StoreBlob make their changes inside
 * ReplaceValue, which keeps the old value until the new one is complete and puts it back when
 * something throws. PutDataFromVariant converts the value; it overwrites the cell without
 * releasing it, so it belongs inside ReplaceValue or on a fresh record.
 */
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "data/SqlTimeStamp.h"
#include "data/VariantObject.h"
#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertNumber.h"
#include "records/filter/Condition.h"
#include "records/memory/Data.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

// Reading

Variant TData::GetFieldAsVariant(const TFieldDesc& field, const Item& record) const {
    const auto& owner = GetOwner();
    return owner.AsRead(field, owner.GetInterpreter().ReadValue(field, record));
}

Variant TData::GetFilterValue(const TFieldDesc& field, const Item& record) const {
    const auto& owner = GetOwner();
    return owner.AsRead(field, owner.GetInterpreter().ReadFilterValue(field, record));
}

// Brings a text into the form that the field's own values have, by writing it to a scratch record
// and reading it back; for a dtDate field the time of day is lost on the way. A text that the
// field refuses is returned unchanged.
Variant TData::GetFilterValueOf(const TFieldDesc& field, std::string_view text) const {
    const auto& owner = GetOwner();
    RecBuf record(owner.storage_);
    try {
        owner.GetInterpreter().PutDataFromVariant(field, record, text, true);
        return GetFilterValue(field, record);
    } catch (const Exception&) {
        return text;
    }
}

Variant TData::ReadValue(const TFieldDesc& field, const Item& record) const {
    return GetDataAsVariant(field.Show(GetCell(field, record)), field.DataType);
}

Variant TData::AsRead(const TFieldDesc& field, Variant value) const {
    if (TrimVarChar && !field.Fixed && IsStringType(field.DataType)) value = TrimText(value);
    return GetInterpreter().NeedConvertEOL() && IsTextType(field.DataType) ? ConvertEOL(value) : value;
}

// Writing

namespace {

[[noreturn]] void RaiseCannotConvert() { throw EConvertError("Cannot convert type"); }

bool MayBeNumber(const Variant& value) {
    return value.IsNumber() || value.IsText() || value.Type() == VarType::UInt64 || value.Type() == VarType::Bcd;
}

const Variant& CheckIsNumber(const Variant& value) {
    if (!MayBeNumber(value)) RaiseCannotConvert();
    return value;
}

// Halves away from zero, by the decimal text: 1.005 is meant, not the binary fraction next to it.
double RoundToScale(int scale, double value) {
    // Zeros, infinities and NaN come back unchanged, as do values from 2 to the power of 50 on,
    // where neighbouring doubles are at least a quarter apart.
    if (scale <= 0 || !std::isnormal(value) || std::fabs(value) >= 0x1p50) return value;
    std::array<char, 64> text;
    // The decimal point is moved in the text: 1.005 with scale 2 is written as 1.005e+00, becomes
    // 1.005e2 and is read as 100.5, which rounds to 101 and gives 1.01. The product 1.005 * 100
    // would fall just below 100.5 and give 1.
    const char* end = std::to_chars(text.begin(), text.end(), value, std::chars_format::scientific).ptr;
    char* exponent = std::find(text.begin(), text.end(), 'e') + 1;
    int power = 0;
    // std::from_chars does not accept a plus sign.
    std::from_chars(exponent + (*exponent == '+'), end, power);
    end = std::to_chars(exponent, text.end(), power + scale).ptr;
    double scaled = 0;
    std::from_chars(text.begin(), end, scaled);
    // A whole number here means that the value has no more decimals than `scale`, so it is spared
    // the division.
    return scaled == std::trunc(scaled) ? value : std::round(scaled) / std::pow(10, scale);
}

double FloatOf(const Variant& value, int scale) { return RoundToScale(scale, CheckIsNumber(value).ToDouble()); }

std::string_view StoreWideText(Arena& memory, const Variant& value, int length) {
    const auto* wide = value.Get<std::u16string>();
    const std::u16string all = wide ? *wide : DecodeUtf8(value.ToText());
    const auto text = length > 0 ? CutText(std::u16string_view(all), static_cast<std::size_t>(length)) : all;
    return memory.Copy(AsText(std::as_bytes(std::span(text))));
}

// Bytes longer than the field are refused, not cut as texts are; a length of 0 means no limit.
std::string_view StoreBytes(Arena& memory, const Variant& value, int length) {
    const auto* bytes = value.Get<Bytes>();
    VK_ASSERT(bytes, "Invalid VType", "MemData");
    VK_ASSERT(length <= 0 || bytes->size() <= static_cast<std::size_t>(length), "Invalid data size", "MemData");
    return memory.Copy(AsText(*bytes));
}

TBcd BcdOf(const Variant& value) {
    TBcd bcd;
    const auto* number = value.Get<double>();  // 19.99 is meant, not the binary fraction next to it
    const auto text = number ? FloatToText(*number) : value.ToText();
    if (!TryTextToBcd(text, bcd)) RaiseInvalid(text, "is an invalid number");
    return bcd;
}

TSQLTimeStamp TimeStampOf(const Variant& value) {
    if (const auto* stamp = value.Get<TSQLTimeStamp>()) {
        RaiseIfInvalidSQLTimeStamp(*stamp);
        return *stamp;
    }
    if (const auto* stamp = value.Get<TSQLTimeStampOffset>()) {
        RaiseIfInvalidSQLTimeStampOffset(*stamp);
        return *stamp;
    }
    // Parsed straight into fields, without the detour over a count of days; what cannot be parsed
    // is left to ToDateTime.
    if (value.IsText()) {
        if (const auto parsed = TryParseDateTime(value.ToText())) return ToSQLTimeStamp(parsed->Fields);
    }
    return ToSQLTimeStamp(DecodeDateTime(value.ToDateTime()));
}

TSQLTimeStampOffset ZonedTimeStampOf(const Variant& value) {
    if (value.IsText()) return ParseSQLTimeStampOffset(value.ToText());
    const auto* stamp = value.Get<TSQLTimeStampOffset>();
    return WithZone(TimeStampOf(value), stamp ? ZoneMinutes(*stamp) : 0);
}

// Raises for a number that has more bits than the type.
std::int64_t ToInteger(TDataType type, const Variant& value) {
    CheckIsNumber(value);
    // Taken out first, as the shift below would be by 64 bits, which is undefined.
    if (type == dtUInt64) return static_cast<std::int64_t>(value.ToUInt64());
    const bool isSigned = type <= dtInt64;
    // Counts on the integer types following each other by size: dtInt16 is one after dtInt8, which
    // gives 8 << 1 = 16 bits.
    const int bits = 8 << (type - (isSigned ? dtInt8 : dtUInt8));
    // For a signed type the sign bit belongs to the rest, which must then be 0 or -1. For dtInt16
    // the shift is 15: 40000 leaves 1 and raises, -32768 leaves -1 and passes. For 16 unsigned
    // bits the shift is 16, and -1 leaves -1, which raises.
    const std::int64_t number = value.ToInt64(), rest = number >> (bits - isSigned);
    if (rest != 0 && !(isSigned && rest == -1)) RaiseOutOfRange();
    return number;
}

// Texts, bytes, and numbers too long for a cell.
std::string_view ToSlice(const TFieldDesc& field, const Variant& value, int scale, Arena& memory) {
    const auto type = field.DataType;
    const int length = IsBlobType(type) || type == dtHeapVarBytes ? 0 : field.Length;
    if (IsWideText(type) || type == dtFixedWideChar) return StoreWideText(memory, value, length);
    if (IsTextType(type) || type == dtFixedChar || type == dtGuid || (type == dtBlob && !value.Get<Bytes>())) {
        const auto text = value.ToText();
        return memory.Copy(length > 0 ? CutToCharacters(text, length) : text);
    }
    if (IsBytesType(type)) return StoreBytes(memory, value, length);
    if (type == dtFMTBCD) return memory.Copy(ImageOf<dtFMTBCD>(BcdOf(value)));
    if (type != dtExtended) RaiseCannotConvert();
    // Rounding goes by way of a double; without a scale that step is left out and the extended
    // value is stored.
    return memory.Copy(ImageOf<dtExtended>(scale > 0 ? FloatOf(value, scale) : CheckIsNumber(value).ToExtended()));
}

std::optional<double> FindNumber(const Variant& value) {
    if (const auto* object = value.Get<TVkSharedObject>()) return TryParseDouble(object->GetAsString());
    return MayBeNumber(value) ? TryParseDouble(value.ToText()) : std::nullopt;
}

}  // namespace

// For a fraction that a field of whole numbers has refused: when the constraint refuses the rounded number, too, its message says
// more to whoever has typed it.
void TData::CheckRounded(const TFieldDesc& field, RecBuf& record, const Variant& value) const {
    const auto number = field.Constraint ? FindNumber(value) : std::nullopt;
    if (!number) return;
    try {
        // The rounded number is in the cell just for the check, and ReplaceValue puts the old
        // value back afterwards. If the constraint allows up to 10, 10.6 becomes 11 and the
        // constraint's message replaces that of the conversion; for 9.6 this method returns and
        // the caller throws its own error again.
        GetInterpreter().PutDataFromVariant(field, record, std::round(*number), true);
    } catch (const Exception&) {
        return;
    }
    field.Constraint->CheckValue(*this, record);
}

// The one way to change a cell. `put` fills it, which may take the old value along; what fails leaves that value in place. Texts
// may lie in the record's own memory until then.
void TData::ReplaceValue(const TFieldDesc& field, RecBuf& record, FunctionRef<void(Cell& cell, const Cell& old)> put) const {
    auto& records = record.Records();
    auto& cell = record.Cells()[field.FieldNo - 1];
    if (field.ParentField || field.ObjectType) record.LoosenTexts();  // the cells of a row and its members are written together
    // From here on `old` stands for the former contents, and nothing is released until the outcome
    // is known: then `old` on success, or the new cell on failure.
    Cell old = cell;
    cell.SetNull();
    try {
        put(cell, old);
        if (cell.Kind == CellKind::None) cell.Kind = CellKind::Inline;  // null, but given and not missing
        // The flags are set after `put`, because PutDataFromVariant replaces the cell as a whole
        // and its flags with it.
        cell.IsChanged = cell.IsNew = true;
        cell.IsDecrypted = field.Encryption != nullptr;
        cell.IsMade = old.IsMade;
        cell.IsOwnKey = old.IsOwnKey;
        cell.IsUnknown = false;
        // Still inside the try block, so an exception from here also restores the old value.
        GetInterpreter().FieldChanged(field, record);
        for (const auto* row = field.ParentField; row; row = row->ParentField) record.Cells()[row->FieldNo - 1].IsChanged = true;
    } catch (...) {
        records.Release(cell);
        cell = old;
        record.KeepTexts();
        throw;
    }
    records.Release(old);
    record.KeepTexts();
}

void TData::PutFieldAsVariant(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const {
    if (&GetOwner() != this) return GetOwner().PutFieldAsVariant(field, record, value, noRounding);
    const bool isNull =
        value.IsNull() || (EmptyStringAsNull && IsStringType(field.DataType) && value.IsText() && value.ToText().empty());
    // Has to be found out before ReplaceValue empties the cell. When the program writes back just
    // what it was shown, the stored value is copied, and with it the parts that reading hides.
    const bool isSame = !isNull && IsShown(field, record, value);
    ReplaceValue(field, record, [&](Cell& cell, const Cell& old) {
        const bool hasReturns = GetInterpreter().NeedConvertEOL() && IsTextType(field.DataType);
        try {
            if (isSame) {
                record.Records().CopyValue(old, cell);
            } else if (!isNull) {
                GetInterpreter().PutDataFromVariant(field, record, hasReturns ? RemoveCR(value) : value, noRounding);
            }
        } catch (const EConvertError&) {
            CheckRounded(field, record, value);
            throw;
        }
        // Checked with the new value in the cell, nulls included; a refusal brings back the old
        // one through ReplaceValue.
        if (field.Constraint) field.Constraint->CheckValue(*this, record);
    });
}

// ReplaceValue sets the flag in either case; TrackChangedFields decides whether it is reported.
bool TData::GetChanged(const TFieldDesc& field, const Item& record) const {
    return GetOwner().TrackChangedFields && record.Cells()[field.FieldNo - 1].IsChanged;
}

void TData::SetChanged(const TFieldDesc& field, RecBuf& record, bool value) const {
    if (GetOwner().TrackChangedFields) record.Cells()[field.FieldNo - 1].IsChanged = value;
}

// True if the field can store more than it shows and `value` is what it shows now. With
// TrimVarChar a stored "ab  " of varying length reads as "ab", and writing "ab" keeps the blanks.
// Other fields give false, and their value is simply stored again.
bool TData::IsShown(const TFieldDesc& field, const Item& record, const Variant& value) const {
    const bool isText = IsTextType(field.DataType) && (TrimVarChar || GetInterpreter().NeedConvertEOL());
    const bool hasOwnClass = field.DataType > dtGuid;  // and is shown as a text, which may be rounded
    const bool isRounded = field.DataType == dtSQLTimeStamp || field.ExactType() != field.DataType;
    const bool showsLess = isText || hasOwnClass || isRounded || &field.Stored() != &field;
    if (!showsLess || GetNull(field, record)) return false;
    try {
        return VarEqual(GetFieldAsVariant(field, record), value);
    } catch (const Exception&) {
        return false;  // it cannot be shown
    }
}

void TData::PutDataFromVariant(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const {
    if (field.DataType == dtVariant) {
        return record.Records().SetObject(record.Cells()[field.FieldNo - 1], New<TVariantObject>(value));
    }
    const int scale = noRounding ? 0 : field.Scale;
    // Filled apart and assigned at the end, so a conversion that throws leaves the record's cell
    // alone.
    Cell cell;
    switch (field.DataType) {
        case dtBoolean:
            cell.SetInteger(value.Get<bool>() ? value.ToBool() : CheckIsNumber(value).ToBool());
            break;
        case dtSingle: {
            const double number = FloatOf(value, scale);
            const float single = static_cast<float>(number);
            // A finite number such as 1e39 becomes infinite as a float and is refused; an infinity
            // that was given is stored.
            if (std::isinf(single) && !std::isinf(number)) RaiseOutOfRange();
            cell.SetNumber(single);
            break;
        }
        case dtFloat:
        case dtCurrency:
            cell.SetNumber(FloatOf(value, scale));
            break;
        case dtBCD: {
            const auto* money = value.Get<Currency>();
            cell.SetInteger(money ? money->Units : ToCurrency(value.ToExtended()).Units);
            break;
        }
        case dtDate:
            cell.SetNumber(std::trunc(value.ToDateTime().Days));
            break;
        case dtTime: {
            const double days = value.ToDateTime().Days;
            // In a negative count of days the fraction still counts forwards: -1.25 is 6:00,
            // stored as 0.25.
            cell.SetNumber(std::fabs(days - std::trunc(days)));
            break;
        }
        case dtDateTime:
            cell.SetNumber(value.ToDateTime().Days);
            break;
        case dtSQLTimeStamp:
            cell.SetInteger(PackTimeStamp(TimeStampOf(value)));
            break;
        case dtSQLTimeStampOffset: {
            const auto stamp = ZonedTimeStampOf(value);
            // The cast keeps the bits of a negative zone; UtcOf in DataCompare.cpp casts them
            // back.
            cell.SetInteger(PackTimeStamp(stamp), static_cast<std::uint32_t>(ZoneMinutes(stamp)));
            break;
        }
        default:
            if (IsIntegerType(field.DataType)) {
                cell.SetInteger(ToInteger(field.DataType, value));
            } else {
                cell.SetSlice(ToSlice(field, value, scale, record.Memory));
            }
    }
    record.Cells()[field.FieldNo - 1] = cell;
}

// Large values

namespace {

void CheckIsBlob(const TFieldDesc& field) {
    if (!IsBlobType(field.DataType)) throw Exception("Field is not BLOB");
}

}  // namespace

Ref<TBlob> TData::GetBlob(const TFieldDesc& field, const Item& record) const {
    return GetOwner().GetInterpreter().ReadBlob(field, record);
}

void TData::SetBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const {
    GetOwner().GetInterpreter().StoreBlob(field, record, blob);
}

Ref<TBlob> TData::ReadBlob(const TFieldDesc& field, const Item& record) const {
    CheckIsBlob(field);
    auto blob = New<TBlob>(field.DataType == dtWideMemo);
    if (!GetNull(field, record)) blob->SetAsBytes(AsBytes(field.Show(GetCell(field, record)).Text()));
    blob->EnableRollback();
    return blob;
}

void TData::StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const {
    CheckIsBlob(field);
    // The field shows another form than it stores, so the value takes the way through
    // PutFieldAsVariant and its conversion, as a text unless the field is a dtBlob.
    if (&field.Stored() != &field) {
        const bool isText = field.DataType != dtBlob;
        return PutFieldAsVariant(field, record,
                                 blob.IsNull() ? Variant::NullValue()
                                 : isText      ? Variant(blob.GetAsString())
                                               : blob.GetAsBytes());
    }
    ReplaceValue(field, record, [&](Cell& cell, const Cell&) {
        if (blob.IsNull()) return;
        // Comes before GetAsBytes, so that the bytes are taken in the encoding chosen here.
        blob.SetIsUnicode(field.DataType == dtWideMemo);
        cell.SetSlice(record.Memory.Copy(AsText(blob.GetAsBytes())));
    });
}
