#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/DataTypes.h"
#include "runtime/Variant.h"

enum class TParamDirection : std::uint8_t { pdUnknown, pdInput, pdOutput, pdInputOutput, pdResult };

// A parameter of a command with its value, or with one value for each row of a batch.
// Structured values (numeric, points, blobs...) are held as shared objects inside the Variant.
class TParamDesc {
public:
    explicit TParamDesc(std::string name = {}) : Name(std::move(name)) {}

    std::string Name;
    TDataType DataType = dtUnknown;
    std::uint16_t SubDataType = 0;
    TParamDirection Direction = TParamDirection::pdUnknown;
    int Size = 0;

    bool IsInput() const { return !IsOutput() || Direction == TParamDirection::pdInputOutput; }
    bool IsOutput() const { return Direction >= TParamDirection::pdOutput; }

    int GetArraySize() const { return static_cast<int>(values_.size()); }

    // An index beyond the array raises ERangeError "Array index out of range".
    const Variant& GetItemValue(int item = 0) const {
        if (item < 0 || item >= GetArraySize()) RaiseNoSuchItem();
        return values_[static_cast<std::size_t>(item)];
    }
    const std::vector<Variant>& GetValues() const { return values_; }  // all of them

    void SetValue(Variant value);                     // one value; an array is taken as one for each row
    void SetValueArray(std::vector<Variant> values);  // one value for each row
    void SetArraySize(int size);                      // another number of rows begins without values
    void SetItemValue(int item, Variant value);       // raises as GetItemValue does

private:
    [[noreturn]] static void RaiseNoSuchItem();

    std::vector<Variant> values_ = std::vector<Variant>(1);
};

class TParamDescs {
public:
    TParamDesc& Add(std::unique_ptr<TParamDesc> param);
    void Clear() { params_.clear(); }
    int Count() const { return static_cast<int>(params_.size()); }
    TParamDesc& operator[](int index) const { return *params_[index]; }
    auto begin() const { return params_.begin(); }
    auto end() const { return params_.end(); }

    int IndexOfName(std::string_view name) const;        // ignoring ASCII case; -1 when there is none
    TParamDesc* FindParam(std::string_view name) const;  // or nullptr

private:
    std::vector<std::unique_ptr<TParamDesc>> params_;
};
