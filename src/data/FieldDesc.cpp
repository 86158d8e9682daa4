/*
 * Keeps an ordered list of column descriptions that other lists may share, and finds them by name.
 * A field's number follows its place, so insertion and sharing both go through the same
 * renumbering. Making names unique is a step of its own for when the fields are in, since adding
 * one does not look at its name.
 */
#include "data/FieldDesc.h"

#include <unordered_map>
#include <unordered_set>

#include "runtime/Error.h"
#include "runtime/Text.h"

TFieldDesc& TFieldDescs::Add(std::shared_ptr<TFieldDesc> field) { return Insert(Count(), std::move(field)); }

TFieldDesc& TFieldDescs::Insert(int index, std::shared_ptr<TFieldDesc> field) {
    auto& inserted = **fields_.insert(fields_.begin() + index, std::move(field));
    // Fields before the index keep their places and thus their numbers.
    Number(index);
    return inserted;
}

void TFieldDescs::Share(const TFieldDescs& other) {
    fields_ = other.fields_;
    Number(0);
}

// Others may read fields that have their numbers.
void TFieldDescs::Number(int start) {
    for (int i = start; i < Count(); ++i) {
        if (auto& field = (*this)[i]; field.FieldNo != i + 1) field.FieldNo = i + 1;
    }
}

TFieldDesc* TFieldDescs::FindField(std::string_view name) const {
    const auto folded = LowerText(name);
    TFieldDesc* other = nullptr;
    for (const auto& field : fields_) {
        const bool hasName = LowerText(field->Name) == folded;
        if (hasName && !field->ParentField) return field.get();
        // The first match of this kind is just remembered, as a top-level field with the name may
        // still follow.
        if (!other && (hasName || LowerText(field->ActualName) == folded)) other = field.get();
    }
    return other;
}

TFieldDesc& TFieldDescs::FieldByName(std::string_view name) const {
    if (auto* field = FindField(name)) return *field;
    throw Exception("Field " + std::string(name) + " not found");
}

void TFieldDescs::MakeNamesUnique() {
    std::unordered_set<std::string> names;  // folded; nearly always all there is to do
    std::vector<TFieldDesc*> repeated;
    for (const auto& field : fields_) {
        if (field->ParentField) continue;
        // Names in use are collected before new ones are made: of a, a, a_1 the second becomes
        // a_2, as the last keeps a_1.
        if (field->Name.empty() || !names.insert(LowerText(field->Name)).second) repeated.push_back(field.get());
    }
    std::unordered_map<std::string, int> next;  // where each name's numbers go on
    for (auto* field : repeated) {
        int& number = next.try_emplace(LowerText(field->Name), field->Name.empty() ? 0 : 1).first->second;
        std::string name;
        do {
            name = field->Name + '_' + std::to_string(number++);
        } while (!names.insert(LowerText(name)).second);
        field->Name = std::move(name);
    }
}
