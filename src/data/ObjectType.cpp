/*
 * Resolves paths such as ITEMS[2].NAME through nested types. TakeName cuts one name at a time from
 * the front, TryFindPath looks each up in the type reached so far and notes its index, and the
 * public methods turn the result into indexes, a member, nullptr or an exception.
 */
#include "data/ObjectType.h"

#include <algorithm>

#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

// Takes the next name of a path from its front. Nothing for a subscript that is no number or has no end.
std::optional<std::string> TakeName(std::string_view& path) {
    path = Trim(path);
    std::string name;
    if (path.starts_with('[')) {
        const auto end = path.find(']');
        // The number is checked but not kept, since one ELEMENT stands for all: [2] and [7] lead
        // to the same member.
        if (end == path.npos || !TryParseDecimal<std::int32_t>(Trim(path.substr(1, end - 1)))) return std::nullopt;
        path.remove_prefix(end + 1);
        name = "ELEMENT";
    } else {
        const auto end = std::min(path.find_first_of(".["), path.size());
        name = UpperText(path.substr(0, end));  // which may end with a blank
        path.remove_prefix(end);
    }
    if (path.starts_with('.')) {
        path.remove_prefix(1);
        if (path.empty()) return std::nullopt;
    }
    return name;
}

}  // namespace

std::optional<std::vector<std::size_t>> TObjectType::TryFindPath(std::string_view path) const {
    std::vector<std::size_t> steps;
    for (const auto* type = this; type;) {
        const auto name = TakeName(path);
        // An absent name equals no member, so a malformed path ends here just like an unknown one.
        const auto found = std::ranges::find(type->Attributes, name, [](const auto& member) { return UpperText(member.Name); });
        if (found == type->Attributes.end()) break;
        steps.push_back(static_cast<std::size_t>(found - type->Attributes.begin()));
        if (path.empty()) return steps;
        type = found->ObjectType.Get();
    }
    return std::nullopt;
}

std::vector<std::size_t> TObjectType::FindPath(std::string_view path) const {
    if (auto steps = TryFindPath(path)) return std::move(*steps);
    throw Exception("Attribute " + std::string(path) + " not found");
}

const TAttribute* TObjectType::FindAttribute(std::string_view path) const {
    return TryFindPath(path) ? &AttributeByName(path) : nullptr;
}

const TAttribute& TObjectType::AttributeByName(std::string_view path) const {
    const TAttribute* member = nullptr;
    // TryFindPath goes on only through a member with an ObjectType, and the steps it returns are
    // never empty, so both dereferences hold.
    for (const auto step : FindPath(path)) member = &(member ? *member->ObjectType : *this).Attributes[step];
    return *member;
}
