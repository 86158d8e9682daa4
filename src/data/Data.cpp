#include "data/Data.h"

#include <cstring>

#include "runtime/Bytes.h"
#include "runtime/Error.h"

void TData::Prepare() {
    if (prepared_) return;
    InternalPrepare();
    prepared_ = true;
}

void TData::UnPrepare() {
    if (!prepared_) return;
    prepared_ = false;
    InternalUnPrepare();
}

void TData::Open() {
    if (active_) return;
    try {
        InternalOpen();
    } catch (...) {
        InitData();
        throw;
    }
    active_ = true;
}

void TData::Close() {
    if (!active_) return;
    active_ = false;
    InitData();
    InternalClose();
}

namespace {

Variant BytesOf(std::string_view text) {
    const auto bytes = AsBytes(text);
    return Bytes(bytes.begin(), bytes.end());
}

Variant WideTextOf(std::string_view units) {
    std::u16string text(units.size() / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), units.data(), text.size() * sizeof(char16_t));
    return text;
}

}  // namespace

Variant TData::GetFieldAsVariant(const TFieldDesc& field, const Item& record) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    if (cell.IsNull) return Variant::NullValue();
    switch (field.DataType) {
        case dtString:
        case dtHeapString:
        case dtFixedChar:
        case dtMemo:
        case dtGuid:
            return cell.Text();
        case dtWideString:
        case dtHeapWideString:
        case dtFixedWideChar:
        case dtWideMemo:
            return WideTextOf(cell.Text());
        case dtBytes:
        case dtVarBytes:
        case dtHeapVarBytes:
        case dtBlob:
            return BytesOf(cell.Text());
        case dtInt8:
            return static_cast<std::int8_t>(cell.Integer);
        case dtInt16:
            return static_cast<std::int16_t>(cell.Integer);
        case dtInt32:
            return static_cast<std::int32_t>(cell.Integer);
        case dtInt64:
            return cell.Integer;
        case dtUInt8:
            return static_cast<std::uint8_t>(cell.Integer);
        case dtUInt16:
            return static_cast<std::uint16_t>(cell.Integer);
        case dtUInt32:
            return static_cast<std::uint32_t>(cell.Integer);
        case dtUInt64:
            return static_cast<std::uint64_t>(cell.Integer);
        case dtBoolean:
            return cell.Integer != 0;
        case dtSingle:
            return static_cast<float>(cell.Number);
        case dtFloat:
        case dtCurrency:
            return cell.Number;
        case dtBCD:
            return Currency{cell.Integer};
        case dtFMTBCD: {
            TBcd value;
            std::memcpy(&value, cell.Bytes, std::min<std::size_t>(cell.Length, sizeof value));
            return value;
        }
        case dtDate:
        case dtTime:
        case dtDateTime:
            return DateTime{cell.Number};
        case dtSQLTimeStamp:
        case dtSQLTimeStampOffset:
            return UnpackTimeStamp(cell.Integer);
        case dtVariant:
        case dtObject:
        case dtArray:
            if (cell.Kind == CellKind::Object) return Ref<TSharedObject>(cell.Object);
            return cell.Text();
        default:
            throw EConvertError("Cannot convert type " + std::to_string(field.DataType));
    }
}
