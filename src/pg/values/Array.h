#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "data/SharedObject.h"
#include "runtime/FunctionRef.h"
#include "runtime/Variant.h"

// An array by its elements, from 1 on. Elements that were read are texts as they stand in the array: NULL, "a, b" with its
// quotes, and {1,2} for a part of an array with more dimensions. Any other value is written as it would be for a column of the
// elements' type, which WriteValue knows.
class TPgArray final : public TVkSharedObject {
public:
    TPgArray() = default;  // null
    explicit TPgArray(std::string_view text) { SetAsString(text); }

    int GetCount() const { return static_cast<int>(items_.size()); }
    void SetCount(int count);  // new elements are NULL

    const std::vector<Variant>& GetItems() const { return items_; }
    const Variant& GetItem(int index) const;
    void SetItem(int index, Variant value);  // a text as it stands in an array, or a GUID as it stands in a field

    std::string GetAsString() const override;
    void SetAsString(std::string_view text) override { ReadText(text, true); }
    void ReadText(std::string_view text, bool isLimited = false);  // the server's arrays have any size

    // The same text, where `spell` says what an element is. The result is quoted where it must be; texts are as they stand.
    std::string JoinTexts(FunctionRef<std::string(const Variant& element)> spell, char separator) const;
    char GetSeparator() const;  // a semicolon between boxes, and a colon between geometries that were read

private:
    void CheckIndex(int index) const;

    std::string bounds_;    // "[0:2]=" of an array that does not begin with 1
    char separator_ = ',';  // of the last text
    std::vector<Variant> items_;
};
