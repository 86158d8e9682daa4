#include "pg/statement/StatementTypes.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/statement/Refusal.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

using enum TParsedSQLType;

namespace {

// The markers that are joined to another one are gone from the text, and take any type.
bool JoinNames(const ParsedSql& sql, KnownStatement& known) {
    if (!known.Text.empty()) return false;
    known.Text = sql.JoinNames();
    for (std::size_t i = 0; i < known.Types.size(); ++i) {
        if (sql.FindFirst(i) != i && known.Types[i] == 0) known.Types[i] = oidText;
    }
    return known.Text != sql.Text;
}

// What the values of some types become, each at most once. Those beside columns go first, for name = 5 is the usual cause.
struct Change {
    std::array<std::uint32_t, 5> Types;
    std::uint32_t Instead;
    bool IsForColumns = false;
};
constexpr Change Changes[] = {{{oidFloat8}, oidNumeric},  // round(n * :v, 2)
                              {{oidInt4, oidInt8, oidBool}, 0, true},
                              {{oidInt4, oidInt8, oidBool}, 0},
                              {{oidNumeric, oidBytea}, 0},
                              {{oidDate, oidTime, oidTimeTZ, oidTimeStamp, oidTimeStampTZ}, oidText}};
constexpr int FloatsAreLeft = 1 << 3, FloatsAreDeclared = 1 << std::size(Changes), OneIsChanged = FloatsAreDeclared * 2;

// For all values, or only for one.
bool ChangeTypes(const ParsedSql& sql, KnownStatement& known, std::optional<std::size_t> only = {}) {
    const auto before = known.Types;
    for (int bit = 1; const auto& change : Changes) {
        for (std::size_t i = 0; i < before.size() && !(known.Changes & bit); ++i) {
            const bool isMeant = only.value_or(i) == i && before[i] != 0 && std::ranges::count(change.Types, before[i]) > 0;
            if (isMeant && !(change.IsForColumns && sql.Places[i] == MarkerPlace::Elsewhere)) known.Types[i] = change.Instead;
        }
        if (known.Types != before) {
            if (!only) known.Changes |= bit;
            return true;
        }
        bit *= 2;
    }
    return false;
}

// Most often only the value behind the place of the error is refused, or the last one. The others stay what they are.
bool ChangeOne(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known) {
    if (known.Changes >= 3 * OneIsChanged) return false;
    known.Changes += OneIsChanged;
    const auto place = CutToCharacters(sql.Text, std::max(refusal.Position, 1) - 1).size();
    std::size_t cause = 0;
    for (const auto& marker : sql.Markers) {
        if (marker.Number > 0) cause = marker.Number - 1;
        if (marker.Number > 0 && marker.Start >= place) break;
    }
    return ChangeTypes(sql, known, cause);
}

// Where any number would do, as in :v + :w.
bool DeclareFloats(const ParsedSql& sql, std::uint32_t type, KnownStatement& known) {
    bool areThere = false;
    for (std::size_t i = 0; i < known.Types.size() && !(known.Changes & FloatsAreDeclared); ++i) {
        if (known.Types[i] != 0 || known.Kinds[i] != oidFloat8 || sql.Places[i] != MarkerPlace::Elsewhere) continue;
        known.Types[i] = type;
        areThere = true;
    }
    known.Changes |= FloatsAreDeclared;
    return areThere;
}

}  // namespace

void Begin(const ParsedSql& sql, const ParameterTypes& kinds, KnownStatement& known) {
    constexpr TParsedSQLType silent[] = {qtInsert, qtInsertOnConflict, qtUpdate, qtDelete};
    known = {.Kinds = kinds, .Types = kinds, .Untyped = known.Untyped};
    known.HasStyles = !sql.IsShow && std::ranges::find(silent, sql.Type) == std::end(silent);
    const auto isLocal = [&](std::size_t i) { return kinds[i] == oidDate || kinds[i] == oidTimeStamp; };
    bool areCalculated = false;
    for (std::size_t i = 0; i < kinds.size(); ++i) areCalculated |= isLocal(i) && sql.Places[i] == MarkerPlace::Elsewhere;
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        // A whole number is one beside any column, too. As an int8 the server checks it for an oid.
        const bool isAny = IsIntegerType(kinds[i]) || kinds[i] == oidBool || kinds[i] == oidBytea;
        // In at >= :a AND at < :a + interval '1 day' both have the zone of the server.
        const bool isCompared = sql.Places[i] == MarkerPlace::Compared && areCalculated && isLocal(i);
        const bool isSure = isAny || isCompared || (sql.Places[i] == MarkerPlace::Elsewhere && kinds[i] != oidFloat8);
        if (!isSure || !sql.TakesValues()) known.Types[i] = 0;
        if (known.Types[i] == oidInt4 && sql.Places[i] == MarkerPlace::Stored) known.Types[i] = oidInt8;
    }
    for (const auto param : *known.Untyped) {
        if (known.Types.at(param) == 0) known.Types[param] = kinds[param] != 0 ? kinds[param] : std::uint32_t{oidText};
    }
}

bool IsOpen(const KnownStatement& known) {
    return !std::ranges::equal(known.Types, known.Kinds, [](auto type, auto kind) { return type != 0 || kind == 0; });
}

bool DeclareMore(const ParsedSql& sql, KnownStatement& known) {
    const auto before = known.Types;
    for (std::size_t i = 0; i < before.size(); ++i) {
        const auto kind = known.Kinds[i], inferred = known.WireTypes[i];
        if (before[i] != 0 || kind == 0) continue;
        // What was refused once stays left to the server, but any number can be compared with a number.
        const bool isCompared = sql.Places[i] == MarkerPlace::Compared && IsNumberType(inferred);
        const bool isLeft = known.Changes & FloatsAreLeft && MayStandFor(kind, inferred) && !isCompared;
        if (!isLeft) known.Types[i] = GetOwnType(kind, inferred, sql.Places[i]);
    }
    return known.Types != before;
}

bool FindOtherTypes(const ParsedSql& sql, const EPgError& refusal, KnownStatement& known) {
    if (const std::size_t untyped = FindUntyped(refusal)) {
        known.Untyped->insert(untyped - 1);
        const auto kind = known.Kinds.at(untyped - 1), type = kind != 0 ? kind : std::uint32_t{oidText};
        if (!known.Refused.empty()) known.Refused[untyped - 1] = type;
        return std::exchange(known.Types[untyped - 1], type) == 0;
    }
    if (known.Refused.empty()) known.Refused = known.Types;
    const auto code = refusal.ErrorCode;
    if (IsAboutGroups(code) && JoinNames(sql, known)) return true;
    // Several functions would do, or a float would be a text in a list of VALUES, say.
    const std::uint32_t type = code == "42725" ? oidFloat8 : oidNumeric;
    const bool isAboutTypes = IsAboutTypes(code), isUnclear = code == "42725" || code == "42804";
    if (isAboutTypes &&
        ((isUnclear && DeclareFloats(sql, type, known)) || ChangeOne(sql, refusal, known) || ChangeTypes(sql, known)))
        return true;
    known.Types = known.Refused;
    known.Text.clear();
    return isAboutTypes && DeclareFloats(sql, type, known);
}
