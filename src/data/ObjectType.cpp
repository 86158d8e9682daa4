#include "data/ObjectType.h"

#include <fmt/printf.h>

#include <algorithm>

#include "runtime/Error.h"
#include "runtime/Text.h"

std::vector<std::size_t> TObjectType::FindPath(std::string_view path) const {
    std::vector<std::size_t> steps;
    const TObjectType* type = this;
    for (std::string_view rest = path; type;) {
        const std::string name = UpperText(Trim(FetchToken(rest, ".")));
        const auto found = std::ranges::find(type->Attributes, name, [](const auto& member) { return UpperText(member.Name); });
        if (found == type->Attributes.end()) break;
        steps.push_back(static_cast<std::size_t>(found - type->Attributes.begin()));
        if (rest.empty()) return steps;
        type = found->ObjectType.Get();
    }
    throw Exception(fmt::sprintf("Attribute %s not found", std::string(path)));
}

const TAttribute& TObjectType::AttributeByName(std::string_view path) const {
    const TObjectType* type = this;
    const std::vector<std::size_t> steps = FindPath(path);
    for (std::size_t i = 0; i + 1 < steps.size(); ++i) type = type->Attributes[steps[i]].ObjectType.Get();
    return type->Attributes[steps.back()];
}
