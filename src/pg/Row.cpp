/*
 * Converts between the text form of a row value and its typed attributes. SplitRow and JoinRow
 * handle only brackets, commas and quotes; TPgRow adds the types, with ReadValue turning each text
 * into a number, an object, bytes or a plain text. A row inside a row is a TPgRow of its own, read
 * by recursion and written as a quoted text. Attribute paths are resolved by the row type into one
 * index for each level, and the accessors walk down along them.
 */
#include "pg/Row.h"

#include "pg/format/Decoders.h"
#include "pg/format/Encoders.h"
#include "pg/format/ValueObject.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

[[noreturn]] void RaiseInvalidRow() { throw EConvertError("Invalid ROW string"); }

// The type as which a value is read, so that its object can be made.
TDataType GetStoredType(std::uint16_t type) {
    // Small integers widen to 64 bits and single precision to double. Types with a zone are read
    // under the code of those without; ReadValue hands the original code to CellToObject as well.
    switch (type) {
        case dtInt16:
        case dtInt32:
        case dtPgOid:
            return dtInt64;
        case dtPgSingle:
            return dtFloat;
        case dtPgTimeTZ:
            return dtPgTime;
        case dtPgTimeStampTZ:
            return dtPgTimeStamp;
        default:
            return TDataType{type};
    }
}

void AppendQuoted(std::string& out, std::string_view text) {
    // An empty text needs quotes, because nothing between two commas means null. An inner row such
    // as (2,3) needs them for its comma and brackets, and becomes "(2,3)".
    if (!text.empty() && text.find_first_of(" \t\r\n\v\f\"\\(),") == std::string_view::npos) {
        out += text;
        return;
    }
    out += '"';
    for (char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        out += c;
    }
    out += '"';
}

// Takes the text up to the comma or the bracket that ends the value, and leaves that mark in front.
std::optional<std::string> ReadText(std::string_view& text) {
    std::string value;
    bool isQuoted = false;
    std::size_t i = 0;
    // Inside quotes a comma or a closing bracket belongs to the value and does not end it.
    for (; i < text.size() && (isQuoted || (text[i] != ',' && text[i] != ')')); ++i) {
        if (text[i] == '"') {
            // A doubled quote inside quotes stands for one: "a""b" reads as a"b.
            if (isQuoted && text.substr(i + 1).starts_with('"')) {
                value += text[++i];
            } else {
                isQuoted = !isQuoted;
            }
        } else {
            // A backslash makes the next character literal, within quotes and outside them.
            if (text[i] == '\\' && i + 1 < text.size()) ++i;
            value += text[i];
        }
    }
    // The text ran out before an end mark, as it does when a quote is never closed.
    if (i == text.size()) RaiseInvalidRow();
    text.remove_prefix(i);
    // Tells null from empty by the characters consumed: "" moves i to 2 and gives an empty text,
    // whereas nothing at all gives null.
    if (i == 0) return std::nullopt;
    return value;
}

}  // namespace

RowTexts SplitRow(std::string_view text, std::size_t count) {
    text = Trim(text);
    if (!text.starts_with('(')) RaiseInvalidRow();
    text.remove_prefix(1);
    RowTexts values;
    // Each pass removes the mark that ReadText left in front, also after the continue. For (1,,"a
    // b") the passes give 1, null and a b.
    for (bool isLast = false; !isLast; text.remove_prefix(1)) {
        auto value = ReadText(text);
        isLast = text.front() == ')';
        if (values.size() == count) {
            if (!value && isLast && values.empty()) continue;  // a type without attributes
            RaiseInvalidRow();
        }
        values.push_back(std::move(value));
    }
    // Nothing may follow the closing bracket; blanks at the end were trimmed before.
    if (!text.empty()) RaiseInvalidRow();
    values.resize(count);
    return values;
}

std::string JoinRow(const RowTexts& values) {
    std::string text = "(";
    for (const auto& value : values) {
        // Comparing addresses finds the first value, which gets no comma.
        if (&value != values.data()) text += ',';
        if (value) AppendQuoted(text, *value);
    }
    return text += ')';
}

TPgRow::TPgRow(Ref<TObjectType> type, const CodecSettings& settings) : type_(std::move(type)), settings_(settings) {
    if (!type_) throw Exception("Row type not set");
    settings_.ClientEncoding = nullptr;  // texts have been decoded by now
    values_.resize(type_->Attributes.size(), Variant::NullValue());
}

// Attributes

static const Variant null = Variant::NullValue();

const Variant& TPgRow::GetAttributeValue(std::string_view path) const {
    const TPgRow* row = this;
    const Variant* value = &null;
    for (std::size_t step : type_->FindPath(path)) {
        if (!row) return null;  // the row on the way is null
        value = &row->values_[step];
        const auto* object = value->Get<Ref<TSharedObject>>();
        row = object ? dynamic_cast<const TPgRow*>(object->Get()) : nullptr;
    }
    return *value;
}

void TPgRow::SetAttributeValue(std::string_view path, Variant value) {
    TPgRow* row = this;
    const std::vector<std::size_t> steps = type_->FindPath(path);
    for (std::size_t i = 0; i + 1 < steps.size(); ++i) {
        Variant& inner = row->values_[steps[i]];
        // A null row on the way is created with all attributes null, so setting address.city works
        // while address is still null.
        if (inner.IsNull()) inner = New<TPgRow>(row->type_->Attributes[steps[i]].ObjectType, settings_);
        row->SetIsNull(false);
        row = dynamic_cast<TPgRow*>(inner.Get<Ref<TSharedObject>>()->Get());
    }
    const TAttribute& attribute = row->type_->Attributes[steps.back()];
    // Only texts are converted to the type of the attribute; other values are stored as they are
    // given.
    row->values_[steps.back()] = value.IsText() ? ReadValue(attribute, value.ToText()) : std::move(value);
    row->SetIsNull(false);
}

// Texts

std::string TPgRow::GetAsString() const {
    RowTexts texts(values_.size());
    for (std::size_t i = 0; i < values_.size(); ++i) {
        if (!values_[i].IsNull()) texts[i] = ValueToText(values_[i], type_->Attributes[i].TypeOID);
    }
    return JoinRow(texts);
}

void TPgRow::SetAsString(std::string_view text) {
    // The values are built apart and moved in at the end, so a text that cannot be read leaves the
    // row unchanged.
    std::vector<Variant> values(type_->Attributes.size(), Variant::NullValue());
    const auto texts = SplitRow(text, values.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (texts[i]) values[i] = ReadValue(type_->Attributes[i], *texts[i]);
    }
    values_ = std::move(values);
    SetIsNull(false);
}

Variant TPgRow::ReadValue(const TAttribute& attribute, std::string_view text) const {
    if (attribute.ObjectType) {
        auto row = New<TPgRow>(attribute.ObjectType, settings_);
        row->SetAsString(text);
        return row;
    }
    const TDataType type = GetStoredType(attribute.SubDataType);
    const Decoder decoder = FindDecoder(type, attribute.TypeOID, false);
    if (!decoder) return text;

    Arena memory;
    Cell cell;
    decoder(text, cell, {settings_, memory});
    // Types with a class of their own end here. The switch below takes the plain ones: an
    // attribute of type dtInt32 with the text 42 is read as dtInt64 and gives the integer 42.
    if (const auto object = CellToObject(cell, type, attribute.SubDataType)) return object;
    switch (std::uint16_t{type}) {
        case dtInt64:
            return cell.Integer;
        case dtBoolean:
            return cell.Integer != 0;
        case dtFloat:
        case dtCurrency:
            return cell.Number;
        case dtBlob:
            return ToBytes(AsBytes(cell.Text()));
        default:
            return text;
    }
}
