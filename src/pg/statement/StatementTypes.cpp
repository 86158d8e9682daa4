#include "pg/statement/StatementTypes.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/statement/Refusal.h"
#include "pg/values/TypeCodes.h"

using enum MarkerPlace;
using enum TParsedSQLType;

namespace {

bool HasNoZone(std::uint32_t kind) { return kind == oidDate || kind == oidTime || kind == oidTimeStamp; }
bool IsMoment(std::uint32_t kind) { return HasNoZone(kind) || kind == oidTimeTZ || kind == oidTimeStampTZ; }

// In at >= :a AND at < :a + interval '1 day' both are constants, or they would have the zones of two clocks.
bool AreMomentsConstants(const ParsedSql& sql, const ParameterTypes& kinds) {
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        if (IsMoment(kinds[i]) && sql.Places[i] == Elsewhere) return true;
    }
    return false;
}

// The server is to tell the types of the columns, and not only to take the constants.
bool OpenColumns(const ParsedSql& sql, KnownStatement& known) {
    if (!known.WireTypes.empty()) return false;  // it has
    bool areClosed = false;
    for (std::size_t i = 0; i < known.Types.size(); ++i) {
        if (sql.Places[i] == Compared || sql.Places[i] == Stored) areClosed |= std::exchange(known.Types[i], 0) != 0;
    }
    return areClosed;
}

// What INSERT INTO ... SELECT :v puts into a column is a constant to the server when GROUP BY 1 or ORDER BY 1 mean it.
bool CloseStored(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known) {
    if (!sql.AddsRows || refusal.ErrorCode != "42804" || !known.WireTypes.empty()) return false;
    bool areOpen = false;
    for (std::size_t i = 0; i < known.Types.size(); ++i) {
        const auto kind = known.Kinds[i];
        if (sql.Places[i] == Stored && kind != oidUnknown)
            areOpen |= std::exchange(known.Types[i], GetConstantType(kind)) != kind;
    }
    if (areOpen) known.WireTypes.resize(known.Types.size());  // so they stay closed
    return areOpen;
}

// When the server refuses a text, its floats are numerics, as in round(n * :v, 2). All of them: in round(n * :v / :w, 2) a :v
// that is left to it would be an integer. What it still refuses is what a text would be there: left(name, 2.0).
bool ChangeFloats(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known) {
    const auto isFloat = [&](std::size_t i) {
        return known.Kinds[i] == oidFloat8 && sql.Places[i] == Elsewhere && known.Types[i] != oidUnknown;
    };
    bool areMore = false;
    for (std::size_t i = 0; i < known.Types.size(); ++i) {
        if (isFloat(i)) areMore |= std::exchange(known.Types[i], oidNumeric) != oidNumeric;
    }
    if (areMore) return true;
    const auto* marker = FindCause(sql, refusal, [&](const SqlMarker& it) { return it.Number > 0 && isFloat(it.Number - 1); });
    if (marker) known.Types[marker->Number - 1] = oidUnknown;
    // With no numeric left, the text is the one that was refused at first.
    const bool isAsAtFirst = !sql.ChangesRows && known.WireTypes.empty() && std::ranges::count(known.Types, oidNumeric) == 0;
    return marker && !isAsAtFirst;
}

}  // namespace

void Begin(const ParsedSql& sql, const ParameterTypes& kinds, bool keepsOurTime, KnownStatement& known) {
    constexpr TParsedSQLType silent[] = {qtInsert, qtInsertOnConflict, qtUpdate, qtDelete};
    known = {.Kinds = kinds, .Types = kinds, .Plan = known.Plan};
    known.HasStyles = std::ranges::find(silent, sql.Type) == std::end(silent);
    if (!sql.TakesValues()) return void(known.Types.assign(kinds.size(), 0));
    const bool areMomentsConstants = AreMomentsConstants(sql, kinds);
    bool areSure = true;
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        const auto kind = kinds[i];
        const auto place = sql.Places[i];
        if (place == Untyped && kind == 0) known.Types[i] = oidText;
        if (place == Elsewhere && kind == oidFloat8) known.Types[i] = sql.ChangesRows ? GetConstantType(kind) : 0;
        if (place == Elsewhere && kind == oidUnknown) known.Types[i] = 0;
        if (place == Elsewhere || place == Untyped || kind == 0) continue;
        const bool isConstant = (HasNoZone(kind) && keepsOurTime) || (IsMoment(kind) && place == Compared && areMomentsConstants);
        areSure &= isConstant || kind == oidBool || IsIntegerType(kind) || (kind == oidNumeric && place == Compared);
    }
    if (!areSure) OpenColumns(sql, known);
}

std::uint32_t GetConstantType(std::uint32_t kind) { return kind == oidFloat8 ? std::uint32_t{oidNumeric} : kind; }

bool IsLeft(std::uint32_t type, std::uint32_t kind) { return type == oidUnknown || (type == 0 && kind != 0); }

bool IsOpen(const KnownStatement& known) { return !std::ranges::equal(known.Types, known.Kinds, std::not_fn(IsLeft)); }

bool DeclareMore(const ParsedSql& sql, KnownStatement& known) {
    const bool areMomentsConstants = AreMomentsConstants(sql, known.Kinds);
    bool areMore = false;
    for (std::size_t i = 0; i < known.Types.size(); ++i) {
        const auto kind = known.Kinds[i];
        const auto place = sql.Places[i];
        if (known.Types[i] != 0 || kind == 0) continue;
        const bool isConstant = IsMoment(kind) && place == Compared && areMomentsConstants;
        known.Types[i] = isConstant ? kind : GetOwnType(kind, known.ParamTypes[i], known.WireTypes[i], place);
        areMore |= known.Types[i] != 0;
    }
    return areMore;
}

bool FindOtherTypes(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known) {
    if (const std::size_t untyped = FindUntyped(refusal)) {
        const auto kind = known.Kinds.at(untyped - 1);
        return std::exchange(known.Types[untyped - 1], kind != 0 ? kind : std::uint32_t{oidText}) == 0;
    }
    return IsAboutTypes(refusal.ErrorCode) &&
           (OpenColumns(sql, known) || CloseStored(sql, refusal, known) || ChangeFloats(sql, refusal, known));
}
