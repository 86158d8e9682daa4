/*
 * Turns array texts such as {1,2,3} into elements and back, without interpreting what an element
 * means. Reading splits off the bounds, settles on one separator by looking at the first elements,
 * and then cuts at that separator outside inner brackets. The members are replaced only after the
 * whole text has been read, so a text that raises leaves the array as it was. Writing relies on a
 * distinction that SetItem keeps up: a text is already in array notation and goes out unchanged,
 * while other values are spelled and quoted on the way.
 */
#include "pg/values/Array.h"

#include <fmt/printf.h>

#include <algorithm>

#include "pg/values/Geometric.h"
#include "pg/values/QuotedText.h"
#include "pg/values/Spelling.h"
#include "pg/values/TextScan.h"
#include "runtime/Error.h"

namespace {

constexpr int MaxCount = 2000;

// A negative count, cast by SetCount, arrives as a huge unsigned number and is refused here as
// well.
void CheckCount(std::size_t count) {
    if (count > MaxCount) {
        throw Exception(fmt::sprintf("Invalid vector dimensions. The value must be in range 0 - %d.", MaxCount));
    }
}

[[noreturn]] void RaiseInvalidArray() { throw Exception("Invalid array string"); }

// Boxes have commas of their own, so that their arrays have semicolons. Those of geometries have colons.
char FindSeparator(std::string_view elements) {
    // The outermost bracket is gone already; those of inner dimensions are skipped to reach the
    // first element.
    SkipAny(elements, "{ ");
    for (const std::string_view null : {"NULL;", "NULL:"}) {
        if (!elements.starts_with(null)) continue;
        while (elements.starts_with(null)) elements.remove_prefix(null.size());
        // Leading NULLs say nothing about the kind, so the first other element decides. Where
        // there is none, their own mark does: NULL;NULL} gives a semicolon.
        if (elements.starts_with("NULL}")) return null.back();
    }
    if (elements.size() > 8 && elements.starts_with("01") && elements.substr(4, 4) == "0000") {  // such as 0101000000...
        const auto digits = elements.find_first_not_of("0123456789ABCDEF");
        if (digits != elements.npos && elements[digits] == ':') return ':';
    }
    if (!elements.starts_with('(')) return ',';
    try {
        // The part before the first semicolon or bracket has to read as a box:
        // (1,1),(0,0);(3,3),(2,2)} is tried with (1,1),(0,0).
        TPgBox().SetAsString(elements.substr(0, elements.find_first_of(";}")));
        return ';';
    } catch (const Exception&) {
        return ',';  // of texts that begin like one
    }
}

// As fields show it: {6f9619ff-8b86-d011-b42d-00c04fc964ff}, which is no part with elements of its own.
bool IsGuid(std::string_view text) {
    // The size is that of 36 characters and two braces, and the first dash follows a brace and
    // eight digits.
    constexpr std::size_t size = 38, firstDash = 9;
    return text.size() == size && text.front() == '{' && text[firstDash] == '-' &&
           text.find_first_not_of("0123456789abcdefABCDEF-", 1) == size - 1 && text.back() == '}';
}

bool IsArray(const Variant& item) { return item.Get<TPgArray>() || (item.IsText() && item.ToText().starts_with('{')); }
bool IsBox(const Variant& item) { return item.Get<TPgBox>() || (item.IsText() && FindSeparator(item.ToText()) == ';'); }

// Takes the text up to the separator or the bracket that ends the element, and leaves that mark in front.
std::string_view ReadElement(std::string_view& text, char separator) {
    const std::string_view start = text;
    const char marks[] = {separator, '{', '}'};
    for (int depth = 0;; text.remove_prefix(1)) {
        TakePart(text, {marks, sizeof marks});
        if (text.empty()) RaiseInvalidArray();
        // Separators count only at depth 0: from {1,2},{3,4}} the comma within the first brackets
        // is passed over, and the element is {1,2}. The result is a view into the caller's text.
        if (depth == 0 && text.front() != '{') return TrimAny(start.substr(0, start.size() - text.size()), Blanks);
        depth += text.front() == '{' ? 1 : text.front() == '}' ? -1 : 0;
    }
}

}  // namespace

void TPgArray::SetCount(int count) {
    CheckCount(static_cast<std::size_t>(count));
    // A smaller count keeps the first elements. The bounds would no longer fit the new count, so
    // numbering starts from 1 again.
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
        // JoinTexts writes texts as they are, so this one is kept as bytes to be spelled and
        // quoted there.
        if (value.IsText()) value = ToBytes(AsBytes(value.ToText()));  // which is not as it stands in an array
    }
    // A blank element would be written as {1,,2}, which ReadText refuses.
    if (value.IsText() && value.ToText().find_first_not_of(Blanks) == std::string::npos) throw Exception("Invalid vector string");
    // The old element is examined before it is replaced, since it decides whether braces mean a
    // GUID or an inner array.
    auto& item = items_[static_cast<std::size_t>(index - 1)];
    // In the place of an inner array it is one, too.
    if (value.IsText() && IsGuid(value.ToText()) && !IsArray(item)) value = '"' + value.ToText() + '"';
    item = std::move(value);
    SetIsNull(false);
}

char TPgArray::GetSeparator() const {
    if (separator_ != ',') return separator_;
    // Boxes that were set one by one have no text that was read to tell the separator, so the
    // elements are asked.
    return std::ranges::any_of(items_, IsBox) ? ';' : ',';
}

std::string TPgArray::GetAsString() const {
    return JoinTexts([](const Variant& element) { return SpellValue(element); }, GetSeparator());
}

std::string TPgArray::JoinTexts(FunctionRef<std::string(const Variant& element)> spell, char separator) const {
    std::string text = bounds_ + "{";
    for (const Variant& item : items_) {
        // The address tells the first element from the others without a counter.
        if (&item != items_.data()) text += separator;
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
    // Only bounds may come before the bracket: [0:2]={1,2,3} is cut into [0:2]= and the elements.
    if (open == std::string_view::npos || (open != 0 && !text.starts_with('['))) RaiseInvalidArray();
    const std::string_view bounds = text.substr(0, open);
    text.remove_prefix(open + 1);

    const char separator = FindSeparator(text);
    std::vector<Variant> items;
    // ReadElement leaves the separator or the closing bracket in front, and the step of the loop
    // removes it, also after the continue.
    for (bool isLast = false; !isLast; text.remove_prefix(1)) {
        const std::string_view element = ReadElement(text, separator);
        isLast = text.front() == '}';
        if (element.empty() && isLast && items.empty()) continue;  // {}
        if (element.empty()) throw Exception("Invalid vector string");
        items.emplace_back(element);
        // Checked with each element, so that a text that is too long stops early.
        if (isLimited) CheckCount(items.size());
    }
    if (!text.empty()) RaiseInvalidArray();
    bounds_ = bounds;
    separator_ = separator;
    items_ = std::move(items);
    SetIsNull(false);
}
