#include "pg/statement/SumTypes.h"

#include <string>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/statement/Refusal.h"
#include "pg/statement/TextDescriber.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

using enum MarkerPlace;

namespace {

// Of a function, which may mean it in another way than the column.
bool IsArgument(const SqlLexem& first, const SqlLexem& end) {
    const auto& name = *first.Bracket->Before;
    return first.Before->IsOneOf({syOpen, syComma}) && end.IsOneOf({syClose, syComma}) && name.IsWord() && !name.IsKeyword() &&
           !name.IsOneOf({"coalesce", "greatest", "least", "OVERLAPS"});
}

// The text with each of these markers in the place of the sum around it.
std::string ReplaceSums(const ParsedSql& sql, const std::set<std::size_t>& params) {
    const SqlLexems lexems(sql.Text, false, sql.HasEscapes);
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : sql.Markers) {
        if (marker.Start < copied || !params.contains(marker.Number - 1)) continue;
        const auto [first, end] = FindSum(lexems.FindAt(marker.Start));
        const bool isInAnother = first->Start < copied;  // a + (:b * c) + :d
        if (isInAnother || IsArgument(*first, *end)) continue;
        text.append(sql.Text, copied, first->Start - copied).append(sql.Text, marker.Start, marker.End - marker.Start);
        copied = end->Before->Start + end->Before->Text.size();
    }
    return text.append(sql.Text, copied);
}

// (a, b) OVERLAPS (:a, :b) as a IN (:a, :b), for these are moments like a.
std::string ReplacePeriods(const std::string& text, bool hasEscapes, const std::set<std::size_t>& params) {
    const SqlLexems lexems(text, false, hasEscapes);
    const PlainStatement statement(text, hasEscapes);
    std::string replaced;
    std::size_t copied = 0;
    for (const auto& lexem : lexems) {
        if (!lexem.IsOneOf({"OVERLAPS"}) || lexem.Behind->Code != syOpen) continue;
        const auto &left = *lexem.Before->Bracket, &right = *lexem.Behind, &before = *left.Before;
        std::string markers;
        for (const auto& marker : statement.Markers) {
            const bool isInside = marker.Start > left.Start && marker.Start < right.End->Start;
            if (isInside && params.contains(marker.Number - 1)) AddToList(markers, '$' + std::to_string(marker.Number));
        }
        const auto& row = left.Behind->Text == "$" ? right : left;
        const auto start = row.Behind->Start;
        if (markers.empty() || text[start] == '$') continue;
        replaced.append(text, copied, before.Start + before.Text.size() - copied).append(" ");
        replaced.append(text, start, row.Next->Start - start).append(" IN (" + markers + ")");
        copied = right.End->Start + 1;
    }
    return replaced.append(text, copied);
}

// What a value is declared as that the server takes for the inferred type in the place of its sum. 0 where that is no matter.
std::uint32_t ChooseType(const SqlPlace& place, std::uint32_t kind, std::uint32_t inferred) {
    const bool isDay = kind == 0 ? place.IsBesideConstants : kind == oidDate;
    if (isDay && place.Kind == Alone && IsTimeStamp(inferred)) return oidDate;  // no number is added to a moment
    if (kind != 0) return inferred == oidTimeStampTZ ? inferred : 0;
    const auto* type = FindBuiltInType(inferred);
    if ((type && type->Kind == PgBuiltInType::Text) || inferred == oidOid) return 0;  // nothing is added to these
    if (inferred == oidFloat4) return oidFloat8;
    return inferred == oidInt2 ? std::uint32_t{oidInt4} : inferred;
}

}  // namespace

std::set<std::size_t> FindInSums(const ParsedSql& sql, const ParameterTypes& kinds, bool isRefused,
                                 const ParameterTypes& inferred) {
    std::set<std::size_t> params;
    if (sql.HasDollarMarkers) return params;  // another text runs
    std::set<int> compared;                   // names
    for (std::size_t i = 0; i < sql.Places.size(); ++i) {
        if (sql.Places[i].Kind == Compared) compared.insert(sql.Bound[i]);
    }
    bool hasLocal = false, hasDay = false;  // beside columns
    for (std::size_t i = 0; i < sql.Places.size(); ++i) {
        const auto& place = sql.Places[i];
        const bool isNaive = (kinds[i] == oidTimeStamp || kinds[i] == oidDate) && !place.IsZoned;
        const bool isValue = isNaive && (place.Kind == Compared || place.Kind == Expression || place.IsInPeriod);
        hasDay |= isValue && kinds[i] == oidDate;
        hasLocal |= (isValue || place.Kind == Column) && (inferred.empty() || inferred[i] == oidTimeStampTZ);
        const bool isAsked = place.IsBesideConstants || isRefused || (place.IsLikeColumn && compared.contains(sql.Bound[i]));
        const bool isText = kinds[i] == 0 && place.IsInSum && isAsked;
        if (isText || (isNaive && (place.IsInSum || place.Kind == Operand || place.IsInPeriod))) params.insert(i);
    }
    std::erase_if(params, [&](auto param) {
        const bool takesDays = kinds[param] == oidDate && sql.Places[param].Kind == Alone;
        return kinds[param] != 0 && !(takesDays ? hasDay : hasLocal);
    });
    return params;
}

void DeclareDays(const ParsedSql& sql, const ParameterTypes& kinds, ParameterTypes& types) {
    for (std::size_t i = 0; i < sql.Places.size(); ++i) {
        if (kinds[i] == oidDate && (sql.Places[i].Kind == Compared || sql.Places[i].IsInPeriod)) types[i] = oidDate;
    }
}

std::optional<StatementDescription> DeclareInSums(TextDescriber& describer, KnownStatement& known, bool isRefused) {
    const auto& sql = describer.Sql;
    const auto& kinds = known.Kinds;
    auto& types = known.DeclaredTypes;
    auto asked = FindInSums(sql, kinds, isRefused);
    if (asked.empty()) return std::nullopt;
    ParameterTypes declared;  // in the question
    const auto ask = [&](const ParameterTypes& others, const std::set<std::size_t>& sums) {
        const auto text = ReplacePeriods(ReplaceSums(sql, sums), sql.HasEscapes, asked);
        declared.assign(types.size(), oidText);  // what is gone takes any type
        for (const auto& marker : PlainStatement(text, sql.HasEscapes).Markers) {
            const auto param = marker.Number - 1;
            if (param < types.size()) declared[param] = asked.contains(param) ? 0 : others[param];
        }
        return describer.TryDescribing(declared, &text);
    };
    auto sums = asked;
    std::erase_if(sums, [&](auto param) {  // a difference of moments is none
        return !sql.Places[param].IsInSum || (kinds[param] != 0 && sql.Places[param].IsDifference);
    });
    auto description = ask(types, sums);
    bool isClear = description.has_value();
    if (!isClear && IsAboutTypes(describer.GetRefusal().ErrorCode)) {
        // Another value may be refused with its type, and beside an interval the server takes a moment for one.
        isRefused = true;
        asked = FindInSums(sql, kinds, isRefused);
        description = ask(ParameterTypes(types.size()), asked);
    }
    // A statement such as CREATE VIEW takes no values.
    if (!description || description->ParamTypes.size() != types.size()) return std::nullopt;

    auto& inferred = description->ParamTypes;
    bool hasDays = false;
    for (const auto param : FindInSums(sql, kinds, isRefused, inferred)) {
        const auto type = ChooseType(sql.Places[param], kinds[param], inferred[param]);
        if (type != 0) types[param] = type;
        hasDays |= type == oidDate && inferred[param] == oidTimeStampTZ;
    }
    if (hasDays) DeclareDays(sql, kinds, types);
    for (const auto param : asked) {
        const auto type = types[param];
        const auto& place = sql.Places[param];
        const bool isSure = type == oidDate || IsNumberType(type) || (IsTimeStamp(type) && place.Kind == Operand);
        isClear &= sums.contains(param) ? place.IsBesideConstants && isSure : type == inferred[param];
    }
    for (std::size_t i = 0; i < types.size(); ++i) {
        isClear &= types[i] != 0 || declared[i] != oidText;  // which was gone
        if (types[i] != 0) inferred[i] = types[i];
    }
    return isClear ? description : std::nullopt;
}
