#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/ObjectType.h"
#include "data/SharedObject.h"
#include "pg/values/CodecSettings.h"
#include "runtime/Variant.h"

// The text of a row, (1,"two words"), and the texts of its values; a value without a text is null.
// SplitRow raises "Invalid ROW string"; values that are missing at the end are null, too.
using RowTexts = std::vector<std::optional<std::string>>;
RowTexts SplitRow(std::string_view text, std::size_t count);
std::string JoinRow(const RowTexts& values);

// A value of a row type: one value for each of its attributes. A text is read as the server would read it (format/TextReader.h
// has the kinds of values that come of it); other values are held as they are given. An attribute that is a row itself is a
// TPgRow.
class TPgRow final : public TDBObject {
public:
    // Every attribute is null. `settings` are those of the session that the row's texts come from.
    explicit TPgRow(Ref<TObjectType> type, const CodecSettings& settings = GetLocalSettings());
    // A copy shares nothing with its source.
    TPgRow(const TPgRow& other);
    TPgRow& operator=(const TPgRow& other) = delete;
    void Assign(const TPgRow& source);  // a row of the same type

    const TObjectType& GetRowType() const { return GetObjectType(); }

    // The path may lead into rows inside the row: address.city
    const Variant& GetAttributeValue(std::string_view path) const;
    // Its text for people; empty for null. That of bytes is the bytes.
    std::string GetAttributeAsString(std::string_view path) const;
    // Raises "Cannot convert type" for a value that is none of the attribute's type.
    void SetAttributeValue(std::string_view path, const Variant& value);

    // (1,"two words"). Dates mean the same in every session; money, arrays and ranges are written as in the row's own.
    std::string GetAsString() const override;
    std::string JoinTexts(SpellMember spell) const override;
    void SetAsString(std::string_view text) override;

private:
    static CodecSettings GetLocalSettings();
    std::string GetText(const CodecSettings& settings) const;
    Variant ToAttribute(const TAttribute& attribute, const Variant& given) const;

    CodecSettings settings_;
    std::vector<Variant> values_;
};
