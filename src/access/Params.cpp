/*
 * Stores the values of a parameter, one for each row of a batch, and finds parameters by name; the
 * setters keep at least one entry in values_, so that item 0 exists even without a value.
 */
#include "access/Params.h"

#include <algorithm>

#include "runtime/Error.h"
#include "runtime/Text.h"

void TParamDesc::RaiseNoSuchItem() { throw ERangeError("Array index out of range"); }

void TParamDesc::SetValue(Variant value) {
    // An array of three values makes three rows, while a null or empty one leaves a single empty
    // value.
    if (const auto* rows = value.Get<Variant::Array>()) return SetValueArray(*rows ? **rows : std::vector<Variant>());
    values_.resize(1);
    values_[0] = std::move(value);
}

void TParamDesc::SetValueArray(std::vector<Variant> values) {
    values_ = std::move(values);
    if (values_.empty()) values_.resize(1);
}

void TParamDesc::SetArraySize(int size) {
    // An unchanged size keeps the values already set.
    if (size != GetArraySize()) SetValueArray(std::vector<Variant>(static_cast<std::size_t>(size)));
}

void TParamDesc::SetItemValue(int item, Variant value) {
    // Called only for its range check.
    GetItemValue(item);
    values_[static_cast<std::size_t>(item)] = std::move(value);
}

TParamDesc& TParamDescs::Add(std::unique_ptr<TParamDesc> param) {
    params_.push_back(std::move(param));
    return *params_.back();
}

int TParamDescs::IndexOfName(std::string_view name) const {
    const auto found = std::ranges::find_if(params_, [name](const auto& param) { return EqualsNoCase(param->Name, name); });
    return found == params_.end() ? -1 : static_cast<int>(found - params_.begin());
}

TParamDesc* TParamDescs::FindParam(std::string_view name) const {
    const int index = IndexOfName(name);
    return index < 0 ? nullptr : params_[static_cast<std::size_t>(index)].get();
}
