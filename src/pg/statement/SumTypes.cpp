#include "pg/statement/SumTypes.h"

#include <algorithm>
#include <span>
#include <string>

#include "pg/format/Encoders.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/StatementTypes.h"
#include "pg/statement/TextDescriber.h"
#include "pg/values/TypeCodes.h"

namespace {

// A difference of moments is none.
bool IsSum(const SqlPlace& place, std::uint32_t kind) { return place.IsInSum && (kind == 0 || !place.IsDifference); }

// Of a function that may mean it in another way than the column.
bool IsArgument(const SqlLexems& lexems, int first) {
    const int bracket = lexems[first].Bracket;
    const auto& name = lexems[bracket - 1];
    return lexems[bracket].Code == syOpen && name.IsWord() && !name.IsKeyword() &&
           !name.IsOneOf({"coalesce", "greatest", "least"});
}

// The text with each of these markers in the place of the sum around it. Others in that sum are gone, and get any type.
std::string ReplaceSums(const ParsedSql& sql, const ParameterTypes& kinds, std::span<const std::size_t> params, bool replacesAll,
                        ParameterTypes& types) {
    const SqlLexems lexems(sql.Text, false, sql.HasEscapes);
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : sql.Markers) {
        const auto param = static_cast<std::size_t>(marker.Number) - 1;
        const bool isGone = marker.Start < copied;
        if (isGone) types[param] = oidText;
        if (isGone || !std::ranges::binary_search(params, param)) continue;
        types[param] = 0;
        if (!replacesAll && !IsSum(sql.Places[param], kinds[param])) continue;
        const auto [first, last] = FindSum(lexems, lexems.FindAt(marker.Start));
        const bool isInAnother = lexems[first].Start < copied;  // a + (:b * c) + :d
        if (isInAnother || IsArgument(lexems, first)) continue;
        text.append(sql.Text, copied, lexems[first].Start - copied).append(sql.Text, marker.Start, marker.End - marker.Start);
        copied = lexems[last].Start + lexems[last].Text.size();
    }
    return text.append(sql.Text, copied);
}

bool IsMoment(std::uint32_t type) { return type == oidTimeStamp || type == oidTimeStampTZ; }

// What a value is declared as that the server takes for the inferred type in the place of its sum. 0 where that is no matter.
std::uint32_t ChooseType(const SqlPlace& place, std::uint32_t kind, std::uint32_t inferred) {
    const bool isDay = kind == 0 ? place.IsBesideConstants : kind == oidDate;
    if (isDay && place.Kind == MarkerPlace::Alone && IsMoment(inferred)) return oidDate;  // no number is added to a moment
    if (kind != 0) return inferred == oidTimeStampTZ ? inferred : 0;
    const bool isText = inferred == oidText || inferred == oidVarChar || inferred == oidBpChar;  // which no sum is
    return isText ? 0 : inferred == oidInt2 ? std::uint32_t{oidInt4} : inferred;
}

// Whether the server has a sum of this type and what else is in it.
bool HasSum(const SqlPlace& place, std::uint32_t type) {
    const bool takesNumber = place.Kind == MarkerPlace::Alone;
    return place.IsBesideConstants && type != 0 && (type == oidDate || takesNumber == IsNumberType(type));
}

}  // namespace

std::vector<std::size_t> FindInSums(const ParsedSql& sql, const ParameterTypes& kinds, const ParameterTypes& inferred,
                                    bool isRefused) {
    std::vector<std::size_t> params;
    if (sql.HasDollarMarkers) return params;  // another text runs
    bool hasLocal = false, hasDay = false;    // beside columns
    for (std::size_t i = 0; i < sql.Places.size(); ++i) {
        const auto& place = sql.Places[i];
        const bool isNaive = kinds[i] == oidTimeStamp || kinds[i] == oidDate;
        const bool isValue = isNaive && (place.Kind == MarkerPlace::Compared || place.Kind == MarkerPlace::Expression);
        hasDay |= isValue && kinds[i] == oidDate;
        hasLocal |= (isValue || place.Kind == MarkerPlace::Column) && (inferred.empty() || inferred[i] == oidTimeStampTZ);
        const bool isText = kinds[i] == 0 && place.IsInSum && (place.IsBesideConstants || isRefused);
        if (isText || (isNaive && (place.IsInSum || place.Kind == MarkerPlace::Operand))) params.push_back(i);
    }
    std::erase_if(params, [&](auto param) {
        const bool takesDays = kinds[param] == oidDate && sql.Places[param].Kind == MarkerPlace::Alone;
        return kinds[param] != 0 && !(hasLocal && (hasDay || !takesDays));
    });
    return params;
}

std::optional<StatementDescription> DeclareInSums(TextDescriber& describer, const ParsedSql& sql, const StatementTypes& rules,
                                                  KnownStatement& known, bool isRefused) {
    auto asked = FindInSums(sql, known.Kinds, {}, isRefused);
    if (asked.empty()) return std::nullopt;
    ParameterTypes types;
    std::vector<StatementDescription> descriptions;
    bool isClear = true;
    for (int attempt = 0; descriptions.empty(); ++attempt) {
        if (attempt == 3 || (attempt > 0 && !IsAboutTypes(describer.GetRefusal().ErrorCode))) return std::nullopt;
        // Another value may be refused with its type, and beside an interval the server takes a moment for one.
        isClear = attempt == 0;
        if (!isClear) asked = FindInSums(sql, known.Kinds, {}, isRefused = true);
        types = isClear ? known.DeclaredTypes : ParameterTypes(known.Kinds.size());
        const auto text = ReplaceSums(sql, known.Kinds, asked, attempt == 2, types);
        descriptions = describer.TryDescribing({&types, 1}, &text);
    }
    // A statement such as CREATE VIEW takes no values.
    if (descriptions[0].ParamTypes.size() != types.size()) return std::nullopt;

    auto& found = descriptions[0].ParamTypes;
    const auto inferred = found;
    bool takesDays = false;
    for (const auto param : FindInSums(sql, known.Kinds, inferred, isRefused)) {
        const auto type = types[param] != oidText ? ChooseType(sql.Places[param], known.Kinds[param], inferred[param]) : 0;
        if (type != 0) known.DeclaredTypes[param] = type;
        takesDays |= type == oidDate && inferred[param] == oidTimeStampTZ;
    }
    for (std::size_t i = 0; i < found.size(); ++i) {
        // at >= :day AND at < :day + 1: then both ends are dates.
        const bool isEnd = takesDays && known.Kinds[i] == oidDate && inferred[i] == oidTimeStampTZ;
        if (isEnd && rules.GetPlace(i) == MarkerPlace::Compared) known.DeclaredTypes[i] = oidDate;
        if (known.DeclaredTypes[i] != 0) found[i] = known.DeclaredTypes[i];
        isClear &= types[i] != oidText || known.DeclaredTypes[i] != 0;  // else nothing is known of it
    }
    for (const auto param : asked) {
        const auto& place = sql.Places[param];
        const bool isAlike = known.Kinds[param] == 0 || inferred[param] == oidDate || IsMoment(inferred[param]);
        isClear &= IsSum(place, known.Kinds[param]) ? isAlike && HasSum(place, known.DeclaredTypes[param])
                                                    : found[param] == inferred[param];
    }
    return isClear ? std::optional(descriptions[0]) : std::nullopt;
}
