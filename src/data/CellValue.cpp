/*
 * Turns a stored cell into a Variant, with the type deciding which member of the cell is read:
 * text, Integer, Number or Bytes. Null is settled first, then the text and byte families, then
 * single types. The text changes at the end share ChangeText, which passes other values through.
 */
#include "data/CellValue.h"

#include "data/SqlTimeStamp.h"
#include "data/VariantObject.h"
#include "data/convert/ConvertCopy.h"
#include "data/convert/ConvertNumber.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

Variant GetDataAsVariant(const Cell& cell, TDataType type) {
    if (cell.IsNull) return Variant::NullValue();
    if (IsWideText(type) || type == dtFixedWideChar) return WideTextOf(cell.Text());
    if (IsTextType(type) || type == dtFixedChar) return cell.Text();
    if (IsBytesType(type)) return ToBytes(AsBytes(cell.Text()));
    switch (type) {
        case dtGuid:
            // A cell without text gives the GUID of zeros, not an empty text.
            return cell.Length == 0 ? "{00000000-0000-0000-0000-000000000000}" : cell.Text();
        case dtInt8:
            // The casts give the Variant the field's own width and sign: an Integer of 255 becomes
            // -1 as dtInt8 and stays 255 as dtUInt8.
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
        case dtExtended:
            // Precision beyond a double is lost here.
            return static_cast<double>(LoadStored<dtExtended>(cell.Bytes));
        case dtBCD:
            return Currency{cell.Integer};
        case dtFMTBCD:
            return LoadStored<dtFMTBCD>(cell.Bytes);
        case dtDate:
        case dtTime:
        case dtDateTime:
            return DateTime{cell.Number};
        case dtSQLTimeStamp:
            return UnpackTimeStamp(cell.Integer);
        case dtSQLTimeStampOffset:
            // This type has its zone offset in Length.
            return WithZone(UnpackTimeStamp(cell.Integer), static_cast<std::int32_t>(cell.Length));
        case dtVariant:
        case dtObject:
        case dtArray:
            // These types may also be stored as plain text. Of objects, a TVariantObject is
            // unwrapped to its value, and others are handed out by reference.
            if (cell.Kind != CellKind::Object) return cell.Text();
            if (const auto* variant = dynamic_cast<const TVariantObject*>(cell.Object)) return variant->Value;
            return Ref<TSharedObject>(cell.Object);
        default:
            throw EConvertError("Cannot convert type " + std::to_string(type));
    }
}

namespace {

std::string AddReturns(std::string_view text) {
    std::string result;
    char previous = '\0';
    for (const char c : text) {
        // Looking at the previous character leaves an existing CR LF alone: "a\nb\r\n" becomes
        // "a\r\nb\r\n".
        if (c == '\n' && previous != '\r') result += '\r';
        result += previous = c;
    }
    return result;
}

std::string RemoveReturns(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Drops a CR only directly before LF; a lone one stays.
        if (!text.substr(i).starts_with("\r\n")) result += text[i];
    }
    return result;
}

std::string TrimEnd(std::string_view text) {
    // The length 2 is needed because the set includes a zero byte. If nothing else is in the text,
    // npos + 1 wraps to 0 and the result is empty.
    return std::string(text.substr(0, text.find_last_not_of(std::string_view(" \0", 2)) + 1));
}

Variant ChangeText(const Variant& value, std::string (*change)(std::string_view)) {
    if (!value.IsText()) return value;
    const std::string text = change(value.ToText());
    // The result keeps the width of the value.
    return value.Get<std::string>() ? Variant(text) : Variant(DecodeUtf8(text));
}

}  // namespace

Variant ConvertEOL(const Variant& value) { return ChangeText(value, AddReturns); }
Variant RemoveCR(const Variant& value) { return ChangeText(value, RemoveReturns); }
Variant TrimText(const Variant& value) { return ChangeText(value, TrimEnd); }
