#include "pg/statement/StatementTypes.h"

#include <algorithm>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

using enum TParsedSQLType;

namespace {

// The server takes a kilobyte for each binary value. When a row has more of them than its heap keeps, it gives the memory back
// and fetches it again for each row, which may take ten times as long as the row itself.
constexpr std::size_t MaxBinaryColumns = 100;

// Floats may be rounded in texts, and dates have many styles.
bool HasStyle(std::uint32_t typeOid) {
    const auto* type = FindBuiltInType(typeOid);
    const auto family = type ? FamilyOf(type->DataType) : PgFamily::Other;
    return family == PgFamily::Float || family == PgFamily::Shape || family == PgFamily::ServerMoment;
}

// Other numbers cost no more as texts.
bool IsShortText(std::uint32_t typeOid) { return (IsNumberType(typeOid) && !HasStyle(typeOid)) || typeOid == oidBool; }

// A call takes its values as a column would. Functions in other queries have parameters of their own.
bool MayStore(const ParsedSql& sql) { return sql.IsCall || !(sql.Type == qtSelect || sql.Type == qtSelectProc) || !sql.IsSelect; }

std::uint32_t GetOwnType(MarkerPlace place, std::uint32_t inferredType, const Variant& value) {
    const auto* number = value.Get<std::int64_t>();
    const auto isNarrow = [&] {
        constexpr std::uint32_t types[] = {oidInt2, oidInt4, oidInt8, oidDate};
        return std::ranges::find(types, inferredType) != std::end(types) ||
               (inferredType == oidUnknown && IsNumberType(GetConstantType(value)));
    };
    switch (place) {
        case MarkerPlace::Column:
            // For a type that nobody knows yet, -1 leaves as a text, and would be another oid. As an int8 it is refused there.
            return inferredType == 0 && number && *number < 0 ? std::uint32_t{oidInt8} : 0;
        case MarkerPlace::Cast:
            // The program has named the type. Still it wants 2.5 to be rounded, not refused.
            return !number && isNarrow() ? GetOwnType(inferredType, value) : 0;
        default:
            return GetOwnType(inferredType, value);
    }
}

}  // namespace

StatementTypes::StatementTypes(const ParsedSql& sql, const TParamDescs& params, TPgSQLConnection& connection)
    : sql_(sql), params_(params), connection_(connection), isStored_(MayStore(sql)) {}

// Described first

KnownStatement StatementTypes::Interpret(const StatementDescription& description,
                                         std::vector<std::uint32_t> declaredTypes) const {
    KnownStatement known;
    known.CanHavePlan = true;
    for (const auto type : description.ParamTypes) {
        const auto wireType = connection_.GetTypes().GetWireType(type);
        known.WireTypes.push_back(wireType);
        known.HasMoney |= wireType == oidMoney;
        known.CanHavePlan &= type == 0 || SurvivesCasts(wireType, isStored_);
    }
    known.ParamTypes = description.ParamTypes;
    known.DeclaredTypes = std::move(declaredTypes);

    auto& formats = known.ResultFormats;
    const auto& columns = description.Columns;
    const bool isWide = columns.size() > MaxBinaryColumns;
    for (const auto& column : columns) {
        const bool isBinary = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).Binary;
        known.HasStyles |= isBinary && HasStyle(column.TypeOID);
        formats.push_back(isBinary && !(isWide && IsShortText(column.TypeOID)) ? BinaryFormat : TextFormat);
    }
    known.Columns = columns;
    known.FitsAnyColumns = std::ranges::adjacent_find(formats, std::not_equal_to()) == formats.end();
    if (known.FitsAnyColumns && !formats.empty()) formats.resize(1);
    return known;
}

// At once

bool StatementTypes::MustProveFloats(const KnownStatement& known) const {
    // A procedure may commit, or lock tables before it looks at them.
    return known.HasStyles && sql_.Type != qtCallProc && !connection_.Settings.TypeOptions.WireCompatibleMode &&
           connection_.GetProtocol().TransactionStatus() != 'E';
}

// When the columns may have changed, formats that do not fit them are refused. That costs a round trip, but would cost an open
// transaction. And what has changed data must be readable, whatever the columns are by then. Any type has a text. But it should
// be clear what that means.
bool StatementTypes::ReadsTexts(const KnownStatement& known) const {
    if (known.ResultFormats.empty()) return false;
    if (known.FitsAnyColumns) return sql_.ChangesData() && !known.HasStyles;
    return sql_.ChangesData() || connection_.GetProtocol().TransactionStatus() != 'I';
}

// In most date styles a text names its time zone, and does not always tell the time.
bool StatementTypes::AreTextsExact(bool haveStyles) const {
    const auto& session = *connection_.GetSession();
    return !haveStyles || (session.Codec.DateStyle == TDateStyle::dsISO && !session.Floats.AreRounded);
}

bool StatementTypes::MayReturnStyles() const {
    return !sql_.IsShow && sql_.Type != qtInsert && sql_.Type != qtInsertOnConflict && sql_.Type != qtUpdate &&
           sql_.Type != qtDelete;
}

bool StatementTypes::CanRunNewAtOnce() const {
    return sql_.IsQuery() && !connection_.GetProtocol().TakesOnlyTexts && AreTextsExact(MayReturnStyles());
}

KnownStatement StatementTypes::GetUnknown(std::vector<std::uint32_t> declaredTypes) const {
    KnownStatement unknown;
    unknown.WireTypes = declaredTypes;
    unknown.WireTypes.resize(sql_.Bound.size());
    unknown.ParamTypes = unknown.WireTypes;
    unknown.DeclaredTypes = std::move(declaredTypes);
    if (MayReturnStyles()) unknown.ResultFormats = {TextFormat};
    unknown.HasStyles = MayReturnStyles();
    return unknown;
}

KnownStatement StatementTypes::GetRefused() const {
    KnownStatement refused;
    refused.IsRefused = true;
    refused.ParamTypes = refused.WireTypes = std::vector<std::uint32_t>(sql_.Bound.size(), oidUnknown);
    return refused;
}

bool StatementTypes::CanRunAtOnce(const KnownStatement& known, int item, int items) const {
    if (known.HasMoney || (ReadsTexts(known) && !AreTextsExact(known.HasStyles))) return false;
    const auto& protocol = connection_.GetProtocol();
    const auto needsLookUp = [this](auto type) {
        return connection_.GetTypes().NeedsLookUp(type) || connection_.GetTypes().NeedsWireType(type);
    };
    if (std::ranges::any_of(known.ParamTypes, needsLookUp)) return false;
    // The server converts a text for a bytea, too, which shall have the bytes as they are.
    const auto isConverted = [&](const Variant& value) {
        const auto* text = value.Get<std::string>();
        return text && !IsAscii(*text) &&
               protocol.GetParameterStatus("server_encoding") != protocol.GetParameterStatus("client_encoding");
    };
    for (std::size_t i = 0; i < sql_.Bound.size(); ++i) {
        for (int next = item; next < item + items; ++next) {
            const auto& value = GetValue(i, next);
            if (!FitsAnyType(known.WireTypes[i], value, isStored_)) return false;
            if (known.WireTypes[i] == 0 && isConverted(value)) return false;
            // Where the column has a zone by now, the value would lose its own.
            const bool isDeclared = !known.DeclaredTypes.empty() && known.DeclaredTypes[i] == oidTimeStamp;
            if (isDeclared && GetConstantType(value) == oidTimeStampTZ) return false;
        }
    }
    return true;
}

bool StatementTypes::SpellsMoney(std::span<const std::uint32_t> paramTypes, int item, int items) const {
    for (std::size_t i = 0; i < sql_.Bound.size(); ++i) {
        const auto type = connection_.GetTypes().GetWireType(paramTypes[i]);
        if (FindBuiltInType(type)) continue;
        for (int next = item; next < item + items; ++next) {
            if (::SpellsMoney(GetValue(i, next), type)) return true;
        }
    }
    return false;
}

// A smallint takes only small numbers as texts, and a boolean only 0 and 1. A parameter that the text has by itself has no value.
bool StatementTypes::MayBeRefused(int item) const {
    if (std::ranges::count(sql_.Text, '$') > std::ssize(sql_.Markers)) return true;
    for (std::size_t i = 0; i < sql_.Bound.size(); ++i) {
        const auto* number = GetValue(i, item).Get<std::int64_t>();
        if (number && *number != 0 && *number != 1) return true;
    }
    return false;
}

std::span<const std::int16_t> StatementTypes::GetResultFormats(const KnownStatement& known, bool isSure) const {
    return !isSure && ReadsTexts(known) ? std::span(&TextFormat, 1) : std::span(known.ResultFormats);
}

// Declared types

std::vector<std::uint32_t> StatementTypes::GetOwnTypes(const KnownStatement& known, int item) const {
    std::vector<std::uint32_t> types;
    if (sql_.IsCall) return types;
    for (std::size_t i = 0; i < sql_.Bound.size(); ++i) {
        const auto type = GetOwnType(GetPlace(i), known.WireTypes[i], GetValue(i, item));
        if (type == 0) continue;
        types.resize(sql_.Bound.size());
        types[i] = type;
    }
    return types;
}

bool StatementTypes::NeedNoTypes(const KnownStatement& known) const {
    for (std::size_t i = 0; i < sql_.Bound.size(); ++i) {
        if (GetPlace(i) != MarkerPlace::Column || known.WireTypes[i] == 0) return false;
    }
    return true;
}

bool StatementTypes::DependOnColumns(int item, int end) const {
    for (std::size_t i = 0; i < sql_.Bound.size(); ++i) {
        for (int next = item; next < end; ++next) {
            const auto type = GetConstantType(GetValue(i, next));
            if (type != 0 && !(IsNumberType(type) && GetPlace(i) != MarkerPlace::Expression)) return true;
        }
    }
    return false;
}

bool StatementTypes::HasSameOthers(const KnownStatement& plain, const KnownStatement& declared) const {
    for (std::size_t i = 0; i < sql_.Bound.size(); ++i) {
        if (declared.DeclaredTypes[i] == 0 && declared.WireTypes[i] != plain.WireTypes[i]) return false;
    }
    return true;
}
