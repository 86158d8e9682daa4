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

// A value of a row type: one value for each of its attributes.
//
// Integers (64 bits), floats, booleans and bytes are held as such. Types with a class of their own (TPgNumeric, TPgDate,
// TPgArray, TPgRow for a row inside the row...) are held as its objects, all others as text.
class TPgRow final : public TVkSharedObject {
public:
    // Every attribute is null. `settings` are those of the session that the row's texts come from.
    explicit TPgRow(Ref<TObjectType> type, const CodecSettings& settings = {});

    const TObjectType& GetRowType() const { return *type_; }

    // The path may lead into rows inside the row: address.city
    const Variant& GetAttributeValue(std::string_view path) const;
    void SetAttributeValue(std::string_view path, Variant value);  // reads a text as the server would

    std::string GetAsString() const override;  // (1,"two words")
    void SetAsString(std::string_view text) override;

private:
    Variant ReadValue(const TAttribute& attribute, std::string_view text) const;

    Ref<TObjectType> type_;
    CodecSettings settings_;
    std::vector<Variant> values_;
};
