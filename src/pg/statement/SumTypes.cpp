#include "pg/statement/SumTypes.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/protocol/PlainStatement.h"
#include "pg/protocol/ProtocolState.h"
#include "pg/statement/TextDescriber.h"
#include "pg/values/TypeCodes.h"
#include "pg/values/ZoneHistory.h"
#include "runtime/Text.h"

using enum MarkerPlace;

namespace {

// Whether a date is the moment with which it begins. In :a + '1 month' it must be, for to a date one adds days as well.
bool IsMidnight(const ParsedSql& sql, const ParameterTypes& kinds, std::size_t param, bool isRefused) {
    const auto& place = sql.Places[param];
    if (kinds[param] != oidDate || !place.IsInSum) return false;
    if (!isRefused || place.IsBesideConstants) return place.IsBesideText;
    bool hasText = place.IsBesideText;
    for (std::size_t i = 0; i < kinds.size(); ++i) hasText |= kinds[i] == 0 && sql.Places[i].IsInSum;  // :a + :b
    return hasText;
}

bool IsMoment(std::uint32_t type) { return IsTimeStamp(type) || type == oidDate; }

// Of a function, which may mean it in another way than the column.
bool IsArgument(const SqlLexem& first, const SqlLexem& end) {
    const auto& name = *first.Bracket->Before;
    return first.Before->Is(syOpen, syComma) && end.Is(syClose, syComma) && name.IsWord() && !name.IsKeyword() &&
           !name.Is("OVERLAPS", "tsrange", "tstzrange");
}

// Of a time zone: Etc/UTC is UTC.
std::string_view NameOf(std::string_view zone) { return zone.substr(zone.starts_with("Etc/") ? 4 : 0); }

// The text with each of these markers in the place of the sum around it. others: which one stands there for each that did. With a
// zone, each of their own sums stays, as local time there.
std::string ReplaceSums(const ParsedSql& sql, const std::set<std::size_t>& params, std::map<std::size_t, std::size_t>& others,
                        const std::string& zone = {}) {
    const SqlLexems lexems(sql.Text, false, sql.HasEscapes);
    std::string text;
    std::size_t copied = 0;
    for (const auto& marker : sql.Markers) {
        const std::size_t param = marker.Number - 1;
        if (!params.contains(param)) continue;
        const auto [first, end] = FindSum(lexems.FindAt(marker.Start), zone.empty());
        const bool isInAnother = first->Start < copied;  // a + (:b * c) + :d
        if (isInAnother || (zone.empty() && IsArgument(*first, *end))) continue;
        text.append(sql.Text, copied, first->Start - copied);
        copied = end->Before->TextEnd();
        const auto sum = sql.Text.substr(first->Start, copied - first->Start);
        text += zone.empty() ? '$' + std::to_string(marker.Number)
                             : "((" + sum + ")::timestamp AT TIME ZONE " + PgSQLInfo.QuoteStr(zone) + ')';
        auto other = std::ranges::lower_bound(sql.Markers, first->Start, {}, &SqlMarker::Start);
        for (; other != sql.Markers.end() && other->Start < copied; ++other) others[other->Number - 1] = param;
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
        if (!lexem.Is("OVERLAPS") || lexem.Behind->Code != syOpen) continue;
        const auto &left = *lexem.Before->Bracket, &right = *lexem.Behind, &before = *left.Before;
        std::string markers;
        for (const auto& marker : statement.Markers) {
            const bool isInside = marker.Start > left.Start && marker.Start < right.End->Start;
            if (isInside && params.contains(marker.Number - 1)) AddToList(markers, '$' + std::to_string(marker.Number));
        }
        const auto& row = left.Behind->Text == "$" ? right : left;
        const auto start = row.Behind->Start;
        if (markers.empty() || text[start] == '$') continue;
        replaced.append(text, copied, before.TextEnd() - copied).append(" ");
        replaced.append(text, start, row.Next->Start - start).append(" IN (" + markers + ")");
        copied = right.End->Start + 1;
    }
    return replaced.append(text, copied);
}

// What a value is declared as that the server takes for the inferred type in the place of its sum. 0 where that is no matter.
std::uint32_t ChooseType(const SqlPlace& place, std::uint32_t kind, std::uint32_t inferred) {
    if (kind != 0) {
        const auto own = GetOwnType(inferred, kind, true);
        return own != 0 ? own : inferred;
    }
    if (IsTimeStamp(inferred) && place.IsBesideConstants && place.Kind == Alone)
        return oidDate;  // no number is added to a moment
    const auto* type = FindBuiltInType(inferred);
    if ((type && type->Kind == PgBuiltInType::Text) || inferred == oidOid) return 0;        // nothing is added to these
    if (inferred == oidTime && place.IsBesideConstants && place.Kind == Operand) return 0;  // '90 minutes' + interval '8 hours'
    if (inferred == oidFloat4) return oidFloat8;
    return inferred == oidInt2 ? std::uint32_t{oidInt4} : inferred;
}

}  // namespace

std::string JoinMarkers(const ParsedSql& sql, const std::string& text, const ParameterTypes& kinds) {
    if (std::ranges::count(kinds, AsElsewhere) == 0) return text;
    const PlainStatement statement(text.empty() ? sql.Text : text, sql.HasEscapes);
    std::vector<std::string> markers;
    for (std::size_t i = 0; i < std::max(statement.ParamCount, kinds.size()); ++i) {
        const bool isElsewhere = i < kinds.size() && kinds[i] == AsElsewhere;
        markers.push_back('$' + std::to_string((isElsewhere ? sql.Places[i].Clearest : i) + 1));
    }
    return statement.WithValues(markers);
}

std::set<std::size_t> FindInSums(const ParsedSql& sql, const ParameterTypes& kinds, bool isRefused,
                                 const ParameterTypes& inferred) {
    std::set<std::size_t> params;
    if (sql.HasDollarMarkers) return params;  // another text runs
    std::set<int> compared, stored;           // names of such values, the stored ones in columns without a zone
    bool hasLocal = false, hasClock = false;  // a moment without a zone beside a column with one, or the other way round
    const auto isIn = [&](std::size_t param, std::uint32_t column) { return inferred.empty() || inferred[param] == column; };
    for (std::size_t i = 0; i < sql.Places.size(); ++i) {
        const auto& place = sql.Places[i];
        const auto kind = kinds[i];
        const bool hasZone = isIn(i, oidTimeStampTZ), hasNone = isIn(i, oidTimeStamp) || isIn(i, oidDate);
        const bool isValue = IsMoment(kind) && (place.Kind == Compared || place.Kind == Expression || place.IsBound);
        hasLocal |= hasZone && (place.Kind == Column || (isValue && kind != oidTimeStampTZ));
        hasClock |= hasNone && isValue && kind == oidTimeStampTZ;
        if (place.Kind == Column && hasNone) stored.insert(sql.Bound[i]);
        if (place.Kind == Compared) compared.insert(sql.Bound[i]);
    }
    for (std::size_t i = 0; i < sql.Places.size(); ++i) {
        const auto& place = sql.Places[i];
        const int name = sql.Bound[i];
        if (kinds[i] == 0) {
            const bool isCompared = compared.contains(name);
            const bool isAsked = place.IsBesideConstants || isRefused || (place.IsLikeColumn && isCompared);
            if (place.IsInSum ? isAsked : place.IsLikeValue && isCompared && isRefused) params.insert(i);
        } else if (IsMoment(kinds[i]) && (place.IsInSum || place.IsLikeValue || (place.Kind == Operand && place.IsDifference))) {
            const bool isNaive = kinds[i] != oidTimeStampTZ;
            const bool isLocal = hasLocal && isIn(i, oidTimeStampTZ);
            const bool isMidnight = IsMidnight(sql, kinds, i, isRefused) && isIn(i, oidTimeStamp);
            if (isNaive ? isLocal || isMidnight : hasClock || stored.contains(name)) params.insert(i);
        }
    }
    return params;
}

std::optional<StatementDescription> DeclareInSums(TextDescriber& describer, KnownStatement& known, bool isRefused) {
    const auto& sql = describer.Sql;
    const auto& kinds = known.Kinds;
    auto& types = known.DeclaredTypes;
    auto asked = FindInSums(sql, kinds, isRefused);
    if (asked.empty()) return std::nullopt;
    ParameterTypes declared;  // in the question
    std::map<std::size_t, std::size_t> others;
    const auto ask = [&](const ParameterTypes& sure, const std::set<std::size_t>& sums) {
        others.clear();
        const auto periods = ReplacePeriods(ReplaceSums(sql, sums, others), sql.HasEscapes, asked);
        const auto text = JoinMarkers(sql, periods, kinds);
        declared.assign(types.size(), oidText);  // what is gone takes any type
        for (const auto& marker : PlainStatement(text, sql.HasEscapes).Markers) {
            const auto param = marker.Number - 1;
            if (param >= types.size()) continue;
            declared[param] = asked.contains(param) ? 0 : sure[param];
        }
        return describer.TryDescribing({text, declared});
    };
    auto sums = asked;
    std::erase_if(sums, [&](auto param) {  // a difference of moments is none
        const auto& place = sql.Places[param];
        return kinds[param] != 0 && place.IsDifference && !place.IsLikeValue;
    });
    auto description = ask(types, sums);
    bool isClear = description.has_value();
    if (!isClear) {
        // Another value may be refused with its type, and beside an interval the server takes a moment for one.
        isRefused = true;
        asked = FindInSums(sql, kinds, isRefused);
        description = ask(ParameterTypes(types.size()), asked);
    }
    // A statement such as CREATE VIEW takes no values.
    if (!description || description->ParamTypes.size() != types.size()) return std::nullopt;

    auto& inferred = description->ParamTypes;
    for (const auto& [param, other] : others) {
        if (kinds[param] != 0 || !sql.Places[param].IsInSum) inferred[param] = inferred[other];
    }
    const auto zone = GetLocalZone();
    const bool isSameZone = NameOf(zone) == NameOf(describer.GetProtocol().GetParameterStatus("TimeZone"));
    std::set<std::size_t> local;
    for (const auto param : FindInSums(sql, kinds, isRefused, inferred)) {
        const auto& place = sql.Places[param];
        const auto kind = kinds[param];
        const bool isNaive = kind == oidDate || kind == oidTimeStamp;
        const bool hasDays = isNaive && place.IsInSum && (kind == oidDate || !place.IsBesideHours) && others.contains(param);
        const bool isReckoned = hasDays && (kind == oidDate || !isSameZone);  // else as the server does it
        auto type = isReckoned ? kind : ChooseType(place, kind, inferred[param]);
        if (isReckoned && IsMidnight(sql, kinds, param, isRefused)) type = oidTimeStamp;
        if (hasDays && inferred[param] == oidTimeStampTZ) local.insert(param);
        if (type != 0) types[param] = type;
    }
    known.Zone = local.empty() ? "" : zone;
    const bool isOther = !local.empty() && !isSameZone;
    known.Text = JoinMarkers(sql, isOther ? ReplaceSums(sql, local, others, describer.GetServerZone(zone)) : "", kinds);
    for (const auto param : asked) {
        const auto type = types[param];
        const auto& place = sql.Places[param];
        const bool isSure = type == oidDate || IsNumberType(type) || (IsTimeStamp(type) && place.Kind == Operand);
        const bool isSame = type == inferred[param] || (type == 0 && place.Kind == Expression);
        isClear &= place.IsInSum && sums.contains(param) ? place.IsBesideConstants && isSure : isSame;
    }
    for (std::size_t i = 0; i < types.size(); ++i) {
        isClear &= types[i] != 0 || declared[i] != oidText;  // which was gone
        if (types[i] != 0) inferred[i] = types[i];
    }
    return isClear ? description : std::nullopt;
}
