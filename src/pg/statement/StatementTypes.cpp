#include "pg/statement/StatementTypes.h"

#include <algorithm>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/statement/Refusal.h"
#include "pg/values/TypeCodes.h"

using enum MarkerPlace;
using enum TParsedSQLType;

namespace {

bool HasNoZone(std::uint32_t kind) { return kind == oidDate || kind == oidTime || kind == oidTimeStamp; }

// Where rows are grouped by an expression with a :name, it must have the same marker everywhere. The others are gone from the
// text, and take any type.
bool JoinNames(const ParsedSql& sql, KnownStatement& known) {
    if (!known.Text.empty()) return false;
    known.Text = sql.JoinNames();
    for (std::size_t i = 0; i < known.Types.size(); ++i) {
        if (sql.FindFirst(i) != i && known.Types[i] == 0) known.Types[i] = oidText;
    }
    return known.Text != sql.Text;
}

// A float that the server refuses is a numeric, as in round(n * :v, 2), or else what a text would be there: left(name, 2.0).
bool ChangeFloat(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known) {
    constexpr std::uint32_t types[] = {0, oidFloat8, oidNumeric, oidUnknown};
    const auto mayChange = [&](const SqlMarker& marker) {
        const std::size_t i = marker.Number - 1;
        if (marker.Number == 0 || known.Kinds[i] != oidFloat8 || sql.Places[i] == Untyped) return false;
        // Where no type fits, a float does not, either. And once the server has told the types, it has taken this one.
        if (known.Types[i] == 0) return refusal.ErrorCode != NoSuchFunction && known.WireTypes.empty();
        return known.Types[i] != oidUnknown;
    };
    const auto* cause = refusal.Position > 0 ? FindCause(sql, refusal, mayChange) : nullptr;
    bool isChanged = false;
    for (const auto& marker : sql.Markers) {
        // An error without a place may be about any of them.
        if (refusal.Position > 0 ? &marker != cause : !mayChange(marker)) continue;
        auto& type = known.Types[marker.Number - 1];
        type = *(std::ranges::find(types, type) + 1);
        isChanged = true;
    }
    return isChanged;
}

}  // namespace

void Begin(const ParsedSql& sql, const ParameterTypes& kinds, TypeQuestion question, KnownStatement& known) {
    constexpr TParsedSQLType silent[] = {qtInsert, qtInsertOnConflict, qtUpdate, qtDelete};
    known = {.Kinds = kinds, .Types = kinds};
    known.HasStyles = !sql.IsShow && std::ranges::find(silent, sql.Type) == std::end(silent);
    if (!sql.TakesValues()) return void(known.Types.assign(kinds.size(), 0));

    bool isCalculatedWith = false;
    for (std::size_t i = 0; i < kinds.size(); ++i) isCalculatedWith |= HasNoZone(kinds[i]) && sql.Places[i] == Elsewhere;
    std::vector<std::size_t> open;  // the values whose types a column may change, or what the server expects
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        const auto kind = kinds[i];
        const auto place = sql.Places[i];
        if (place == Untyped) {
            if (kind == 0) known.Types[i] = oidText;
            continue;
        }
        // In at >= :a AND at < :a + interval '1 day' both have the zone of the server.
        const bool isConstant = HasNoZone(kind) && place == Compared && isCalculatedWith;
        if (kind == 0 || isConstant || (place == Elsewhere && kind != oidFloat8 && kind != oidUnknown)) continue;
        open.push_back(i);
        const bool isSafe = kind == oidBool || IsIntegerType(kind) || (HasNoZone(kind) && question.KeepsOurTime) ||
                            (kind == oidNumeric && place == Compared);
        question.IsAsked |= !isSafe;
    }
    if (question.IsAsked) {
        for (const auto i : open) known.Types[i] = 0;
    }
}

bool IsOpen(const KnownStatement& known) {
    return !std::ranges::equal(known.Types, known.Kinds, [](auto type, auto kind) { return type != 0 || kind == 0; });
}

bool DeclareMore(const ParsedSql& sql, KnownStatement& known) {
    bool areMore = false;
    for (std::size_t i = 0; i < known.Types.size(); ++i) {
        if (known.Types[i] != 0 || known.Kinds[i] == 0) continue;
        known.Types[i] = GetOwnType(known.Kinds[i], known.WireTypes[i], sql.Places[i]);
        areMore |= known.Types[i] != 0;
    }
    return areMore;
}

bool FindOtherTypes(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known) {
    if (const std::size_t untyped = FindUntyped(refusal)) {
        const auto kind = known.Kinds.at(untyped - 1);
        return std::exchange(known.Types[untyped - 1], kind != 0 ? kind : std::uint32_t{oidText}) == 0;
    }
    return IsAboutGroups(refusal.ErrorCode) ? JoinNames(sql, known)
                                            : IsAboutTypes(refusal.ErrorCode) && ChangeFloat(sql, refusal, known);
}
