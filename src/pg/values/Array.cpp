#include "pg/values/Array.h"

#include <fmt/printf.h>

#include <algorithm>

#include "pg/values/QuotedText.h"
#include "pg/values/Spelling.h"
#include "pg/values/TextScan.h"
#include "runtime/Error.h"

namespace {

constexpr int MaxCount = 2000;

void CheckCount(std::size_t count) {
    if (count > MaxCount) {
        throw Exception(fmt::sprintf("Invalid vector dimensions. The value must be in range 0 - %d.", MaxCount));
    }
}

[[noreturn]] void RaiseInvalidArray() { throw Exception("Invalid array string"); }

// As fields show it: {6f9619ff-8b86-d011-b42d-00c04fc964ff}, which is no part with elements of its own.
bool IsGuid(std::string_view text) {
    constexpr std::size_t size = 38, firstDash = 9;
    return text.size() == size && text.front() == '{' && text[firstDash] == '-' &&
           text.find_first_not_of("0123456789abcdefABCDEF-", 1) == size - 1 && text.back() == '}';
}

bool IsArray(const Variant& item) { return item.Get<TPgArray>() || (item.IsText() && item.ToText().starts_with('{')); }

// Takes the text up to the comma or the bracket that ends the element, and leaves that mark in front.
std::string_view ReadElement(std::string_view& text) {
    const std::string_view start = text;
    for (int depth = 0;; text.remove_prefix(1)) {
        TakePart(text, ",{}");
        if (text.empty()) RaiseInvalidArray();
        if (depth == 0 && text.front() != '{') return TrimAny(start.substr(0, start.size() - text.size()), Blanks);
        depth += text.front() == '{' ? 1 : text.front() == '}' ? -1 : 0;
    }
}

}  // namespace

void TPgArray::SetCount(int count) {
    CheckCount(static_cast<std::size_t>(count));
    items_.resize(static_cast<std::size_t>(count));
    bounds_.clear();
}

void TPgArray::CheckIndex(int index) const {
    if (index >= 1 && index <= GetCount()) return;
    throw Exception(fmt::sprintf("Index out of range. The value must be in range %d - %d.", 1, GetCount()));
}

const Variant& TPgArray::GetItem(int index) const {
    CheckIndex(index);
    return items_[static_cast<std::size_t>(index - 1)];
}

void TPgArray::SetItem(int index, Variant value) {
    CheckIndex(index);
    if (!value.IsText()) {
        value = GetContent(value, 0);
        if (value.IsText()) value = ToBytes(AsBytes(value.ToText()));  // which is not as it stands in an array
    }
    if (value.IsText() && value.ToText().find_first_not_of(Blanks) == std::string::npos) throw Exception("Invalid vector string");
    auto& item = items_[static_cast<std::size_t>(index - 1)];
    // In the place of an inner array it is one, too.
    if (value.IsText() && IsGuid(value.ToText()) && !IsArray(item)) value = '"' + value.ToText() + '"';
    item = std::move(value);
    SetIsNull(false);
}

std::string TPgArray::GetAsString() const {
    return JoinTexts([](const Variant& element) { return SpellValue(element); });
}

std::string TPgArray::JoinTexts(FunctionRef<std::string(const Variant& element)> spell) const {
    std::string text = bounds_ + "{";
    for (const Variant& item : items_) {
        if (&item != items_.data()) text += ',';
        if (item.IsNull()) {
            text += "NULL";
        } else if (item.IsText() || item.Get<TPgArray>()) {
            text += spell(item);
        } else {
            AppendQuoted(text, spell(item), "{},");
        }
    }
    return text += '}';
}

void TPgArray::ReadText(std::string_view text, bool isLimited) {
    text = TrimAny(text, Blanks);
    const std::size_t open = text.find('{');
    if (open == std::string_view::npos || (open != 0 && !text.starts_with('['))) RaiseInvalidArray();
    const std::string_view bounds = text.substr(0, open);
    text.remove_prefix(open + 1);

    std::vector<Variant> items;
    for (bool isLast = false; !isLast; text.remove_prefix(1)) {
        const std::string_view element = ReadElement(text);
        isLast = text.front() == '}';
        if (element.empty() && isLast && items.empty()) continue;  // {}
        if (element.empty()) throw Exception("Invalid vector string");
        items.emplace_back(element);
        if (isLimited) CheckCount(items.size());
    }
    if (!text.empty()) RaiseInvalidArray();
    bounds_ = bounds;
    items_ = std::move(items);
    SetIsNull(false);
}
