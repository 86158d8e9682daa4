#include "data/convert/DBTypeInfos.h"

#include <algorithm>
#include <string>

namespace {

bool IsWithin(int value, int min, int max) { return value == -1 || ((min == -1 || min <= value) && (max == -1 || value <= max)); }

std::string NotAllowed(std::string_view what, std::string_view type) {
    std::string text(what);
    return text.append(" can't be specified for the \"").append(type).append("\" database type");
}

}  // namespace

bool DBTypeRange::Contains(int length, int scale) const {
    return IsWithin(length, LengthMin, LengthMax) && IsWithin(scale, ScaleMin, ScaleMax);
}

const TDBTypeInfo* TDBTypeInfos::FindTypeInfo(int dbType) const {
    const auto found = std::ranges::find(types_, dbType, &TDBTypeInfo::DBType);
    return found == types_.end() ? nullptr : &*found;
}

std::optional<EInvalidDBTypeMapping> TDBTypeInfos::CheckDBTypeInfo(int dbType, const DBTypeRange& range, bool noFieldName) const {
    if (dbType == 0) {
        if (noFieldName) return EInvalidDBTypeMapping("Database type is not defined");
        return std::nullopt;
    }
    const auto* type = FindTypeInfo(dbType);
    if (!type) return EInvalidDBTypeMapping("Unsupported database type: " + std::to_string(dbType));
    if (!type->LengthAllowed && (range.LengthMin != -1 || range.LengthMax != -1)) {
        return EInvalidDBTypeMapping(NotAllowed("Length", type->Name));
    }
    if (!type->ScaleAllowed && (range.ScaleMin != -1 || range.ScaleMax != -1)) {
        return EInvalidDBTypeMapping(NotAllowed("Scale", type->Name));
    }
    return std::nullopt;
}
