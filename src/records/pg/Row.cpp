/*
 * Holds one row of a composite type as a Variant for each attribute, and converts it from and to
 * the server's text for rows. SplitRow and JoinRow know only the text and its nulls, while TPgRow
 * gives the pieces their types. An attribute may be a row itself, so reading, writing and paths go
 * down through inner TPgRow objects. Values set by the program pass through ToAttribute, which
 * converts or refuses them.
 */
#include "records/pg/Row.h"

#include "pg/format/Encoders.h"
#include "pg/format/TextReader.h"
#include "pg/statement/LargeObject.h"
#include "pg/values/QuotedText.h"
#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Error.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

namespace {

[[noreturn]] void RaiseInvalidRow() { throw EConvertError("Invalid ROW string"); }

// In whose form the values of an attribute are read. Those of a domain are like those of the type below it.
TDataType GetReadType(const TAttribute& attribute) {
    const auto* type = FindBuiltInType(attribute.WireType);
    return type ? type->DataType : TDataType{attribute.SubDataType};
}

}  // namespace

// With a count of 3, (1,,x) gives 1, null and x. More values than the count raise an error, and
// missing ones become null.
RowTexts SplitRow(std::string_view text, std::size_t count) {
    text = Trim(text);
    if (!text.starts_with('(')) RaiseInvalidRow();
    text.remove_prefix(1);
    RowTexts values;
    // The step in the loop header drops the comma or bracket that ended the part, also after the
    // continue.
    for (bool isLast = false; !isLast; text.remove_prefix(1)) {
        const auto part = TakePart(text, ",)");
        if (text.empty()) RaiseInvalidRow();
        isLast = text.front() == ')';
        if (values.size() == count) {
            // With a count of 0, () is an empty row. With a count of 1 the same text is one null.
            if (part.empty() && isLast && values.empty()) continue;  // a type without attributes
            RaiseInvalidRow();
        }
        // Nothing between the commas is null. An empty string comes as a pair of quotes, so its
        // part isn't empty.
        values.push_back(part.empty() ? std::nullopt : std::optional(Unquote(part)));
    }
    if (!text.empty()) RaiseInvalidRow();
    values.resize(count);
    return values;
}

std::string JoinRow(const RowTexts& values) {
    std::string text = "(";
    for (const auto& value : values) {
        // The address tells the first value from the others, which get a comma before them even
        // when they are null.
        if (&value != values.data()) text += ',';
        if (value) AppendQuoted(text, *value, "(),");
    }
    return text += ')';
}

// TPgRow

TPgRow::TPgRow(Ref<TObjectType> type, const CodecSettings& settings) : TDBObject(std::move(type)), settings_(settings) {
    // The member is checked, not the parameter, which has been moved from.
    if (!type_) throw Exception("Row type not set");
    settings_.ClientEncoding = nullptr;  // texts have been decoded by now
    values_.resize(type_->Attributes.size(), Variant::NullValue());
}

// The other constructor has to run first, because Assign needs the type, the settings and a place
// for each value.
TPgRow::TPgRow(const TPgRow& other) : TPgRow(other.type_, other.settings_) { Assign(other); }

// The text says all of the values, and makes new objects of them.
void TPgRow::Assign(const TPgRow& source) {
    VK_ASSERT(type_->IsSameType(*source.type_), "Invalid row type", "PgClasses");
    if (&source == this) return;
    // The text is written and read with this row's settings, so it means the same even if the
    // source has others. SetAsString clears the null mark, which is why that is copied afterwards.
    SetAsString(source.GetText(settings_));
    SetIsNull(source.GetIsNull());
}

CodecSettings TPgRow::GetLocalSettings() {
    CodecSettings settings;
    settings.ShownZoneOffset = GetUtcOffsetSeconds();
    return settings;
}

// Attributes

static const Variant& GetNull() {
    // Shared and never freed, because GetAttributeValue returns references to it.
    static std::atomic<const Variant*> null;
    return MakeOnce(null, [] { return std::make_unique<const Variant>(Variant::NullValue()); });
}

const Variant& TPgRow::GetAttributeValue(std::string_view path) const {
    const TPgRow* row = this;
    const Variant* value = &GetNull();
    for (std::size_t step : type_->FindPath(path)) {
        // Steps are left but the last value was no row, so whatever lies below it is null.
        if (!row) return GetNull();  // the row on the way is null
        value = &row->values_[step];
        row = value->Get<TPgRow>();
    }
    return *value;
}

std::string TPgRow::GetAttributeAsString(std::string_view path) const {
    const auto& value = GetAttributeValue(path);
    if (value.IsNull()) return {};
    if (const auto* bytes = value.Get<Bytes>()) return std::string(AsText(*bytes));
    const auto* object = value.Get<TVkSharedObject>();
    return object ? object->GetAsString() : value.ToText();
}

void TPgRow::SetAttributeValue(std::string_view path, const Variant& value) {
    const auto steps = type_->FindPath(path);
    // All rows on the way are kept, since their null marks depend on the new value, too.
    std::vector<TPgRow*> rows{this};
    for (std::size_t i = 0; i + 1 < steps.size(); ++i) {
        const auto* row = rows.back();
        auto& inner = rows.back()->values_[steps[i]];
        if (!inner.Get<TPgRow>()) {
            // Setting null below a row that isn't there changes nothing, so no inner row is made
            // for it.
            if (value.IsNull()) return;  // as it is
            inner = New<TPgRow>(row->type_->Attributes[steps[i]].ObjectType, settings_);
        }
        rows.push_back(inner.Get<TPgRow>());
    }
    auto& row = *rows.back();
    // The conversion comes before the assignment, so a value that is refused leaves the old one in
    // place.
    row.values_[steps.back()] = row.ToAttribute(row.type_->Attributes[steps.back()], value);
    // A value makes each row on the way not null. Setting null leaves the marks as they were: a
    // row doesn't become null by losing its last value.
    for (auto* changed : rows) changed->SetIsNull(changed->GetIsNull() && value.IsNull());
}

Variant TPgRow::ToAttribute(const TAttribute& attribute, const Variant& given) const {
    const auto* large = given.Get<TPgSQLLargeObject>();
    // An oid attribute stores just the number of a large object, not the object.
    const auto value =
        large && attribute.WireType == oidOid ? Variant(std::int64_t{large->GetOID()}) : GetContent(given, attribute.WireType);
    if (value.IsText()) {
        if (!attribute.ObjectType) {
            return ReadText(value.ToText(), GetReadType(attribute), settings_);
        }
        auto row = New<TPgRow>(attribute.ObjectType, settings_);
        row->SetAsString(value.ToText());
        return row;
    }
    const auto* row = value.Get<TPgRow>();
    const bool isRightRow = attribute.ObjectType && row && attribute.ObjectType->IsSameType(*row->type_);
    // A null that comes as a row object still has to be of the right row type. Only a null without
    // a type fits everywhere.
    const bool isPlainNull = value.IsNull() && !row;
    if (attribute.ObjectType ? !isRightRow && !isPlainNull : row != nullptr) throw EConvertError("Cannot convert type");
    // The text is thrown away; the call is there for the error.
    if (!value.IsNull()) ValueToText(value, attribute.WireType);  // raises for a value of another type
    return value.IsNull() ? GetNull() : value;
}

// Texts

std::string TPgRow::GetAsString() const { return GetText(settings_); }

std::string TPgRow::GetText(const CodecSettings& settings) const {
    return JoinTexts([&](const Variant& value, std::uint32_t type) { return ValueToText(value, type, settings); });
}

std::string TPgRow::JoinTexts(SpellMember spell) const {
    RowTexts texts(values_.size());
    for (std::size_t i = 0; i < values_.size(); ++i) {
        if (!values_[i].IsNull()) texts[i] = spell(values_[i], type_->Attributes[i].WireType);
    }
    return JoinRow(texts);
}

void TPgRow::SetAsString(std::string_view text) {
    // Values are gathered apart from the row, so an error in the text leaves the row as it was.
    std::vector<Variant> values(type_->Attributes.size(), GetNull());
    const auto texts = SplitRow(text, values.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        const auto& attribute = type_->Attributes[i];
        if (!texts[i]) continue;
        values[i] = attribute.ObjectType ? ToAttribute(attribute, *texts[i])
                                         : ReadInnerText(*texts[i], GetReadType(attribute), settings_);
    }
    values_ = std::move(values);
    // A row of nothing but nulls, such as (,) for two attributes, is still not a null row.
    SetIsNull(false);
}
