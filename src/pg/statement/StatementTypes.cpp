#include "pg/statement/StatementTypes.h"

#include <algorithm>
#include <cmath>

#include "pg/format/Encoders.h"
#include "pg/format/OwnTypes.h"
#include "pg/session/Connection.h"
#include "pg/statement/SumTypes.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

using enum MarkerPlace;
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

bool ReadsAsArray(std::string_view text) {  // {a,b} and [2:3]={a,b}
    const auto start = text.find_first_not_of(" \t\r\n\v\f");
    return start != text.npos && (text[start] == '{' || (text[start] == '[' && text.find('=') != text.npos));
}

bool IsCalculatedWith(MarkerPlace place) { return place == Argument || place == Moment || place == Operand || place == Alone; }

// Beside nothing but whole numbers or an interval only the text itself tells what it is. None can be any moment.
std::uint32_t GetKindInSum(const SqlPlace& place, const std::string* text) {
    if (!place.IsBesideConstants) return 0;
    const auto kind = text ? GetKindOfText(*text) : 0;
    if (place.Kind == Alone) return kind;
    const bool isDate = kind == (OfText | oidDate) && !place.IsBesideHours;  // which are added in the server's zone
    return isDate || !text ? OfText | oidTimeStamp : 0;
}

// As a number, a date, an interval or an array does.
bool BeginsLikeMeasure(std::string_view text) {
    const auto start = text.find_first_not_of(" +-.");
    return start != text.npos && (IsDigit(text[start]) || text[start] == '{');
}

std::uint32_t ChooseType(const SqlPlace& place, std::uint32_t kind, std::uint32_t inferred) {
    if (place.IsExact && kind == oidFloat8) return oidNumeric;
    const auto own = TypeOfKind(kind);
    switch (place.Kind) {
        case Column:
            return 0;
        case Compared:
            if (inferred == 0) return own == oidBool || own == oidInt8 ? own : 0;
            if (kind == LargeFloat) return GetOwnType(inferred, kind, true);
            [[fallthrough]];
        case Cast:
            return IsIntegerType(inferred) || inferred == oidDate ? GetOwnType(inferred, kind, place.Kind == Compared) : 0;
        case Anything:
            return kind == 0 ? std::uint32_t{oidText} : own;
        case Alone:
            return own;
        case Moment:
            if (kind == 0) return oidTimeStampTZ;
            [[fallthrough]];
        case Operand:
        case Argument:
            // The server may want a numeric instead of a float8, and bytes for a type of the program's own.
            if (inferred == 0) return own == oidFloat8 || own == oidBytea ? 0 : own;
            if (inferred == oidFloat4 && place.Kind == Argument && kind == oidFloat8) return 0;  // a function takes a real
            return GetOwnType(inferred, kind, false);
        case Expression:
            if (inferred == 0) return own == oidInt4 || own == oidInt8 || own == oidBool ? own : 0;
            if (inferred == oidDate && own == oidTimeStampTZ) return own;  // that of another value, which may become a moment
            return GetOwnType(inferred, kind, true);
    }
    return 0;
}

}  // namespace

StatementTypes::StatementTypes(const ParsedSql& sql, const TParamDescs& params, TPgSQLConnection& connection)
    : sql_(sql),
      params_(params),
      connection_(connection),
      protocol_(connection.GetProtocol()),
      changes_(protocol_.CountChanges()) {}

// Types

bool StatementTypes::MayMissTypes() const { return std::ranges::any_of(sql_.Places, IsCalculatedWith, &SqlPlace::Kind); }

// A column may refuse a number, say. A parameter that the text has by itself has no value.
bool StatementTypes::MayRefuseValues(int item) const {
    return std::ranges::count(sql_.Text, '$') > std::ssize(sql_.Markers) || std::ranges::any_of(sql_.Bound, [&](int param) {
               const auto& value = params_[param].GetItemValue(item);
               return !value.IsNull() && !value.IsText();
           });
}

ParameterTypes StatementTypes::GetKinds(int item) const {
    ParameterTypes kinds(sql_.Bound.size());
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        const auto& place = sql_.Places[i];
        const auto& value = GetValue(i, item);
        const auto* number = value.Get<double>();
        const bool hasNoFraction = value.Get<std::int64_t>() || (number && !std::isfinite(*number));
        const bool isStored = place.Kind == Column || (place.Kind == Cast && hasNoFraction);
        if (!isStored) kinds[i] = GetKind(value);
        const auto* text = value.Get<std::string>();
        if (kinds[i] == 0 && (text || value.IsNull())) kinds[i] = GetTextKind(i, text);
    }
    return kinds;
}

ParameterTypes StatementTypes::Choose(const ParameterTypes& kinds, const ParameterTypes& inferred) const {
    ParameterTypes types(kinds.size());
    const bool takesValues = sql_.IsQuery() || sql_.Type == qtSelectInto || sql_.HoldsQuery;
    if (inferred.empty() && !takesValues) return types;
    for (std::size_t i = 0; i < types.size(); ++i) {
        const auto& place = sql_.Places[i];
        const auto type = inferred.empty() ? 0 : connection_.GetTypes().GetWireType(inferred[i]);  // a domain is as its base type
        types[i] = ChooseType(place, kinds[i], type);
        if (kinds[i] == OfText && !inferred.empty()) types[i] = FindElsewhere(i, inferred);
        // In :v = '' OR a = :v::int a text may not be read as a number, and in price < :v OR :v = 0 as a whole one.
        const bool mayBeEarly = kinds[i] == 0 && place.IsRepeated;
        if (mayBeEarly && place.Kind == Cast) types[i] = oidText;
        if (mayBeEarly && place.IsBesideNumber) types[i] = oidNumeric;
        if (kinds[i] != AsElsewhere) continue;
        auto& other = types[place.Clearest];
        if (other == oidText) other = 0;  // of a cast, which tells the type now
        types[i] = oidText;               // it is gone from the text
    }
    return types;
}

ParameterTypes StatementTypes::Complete(ParameterTypes declared, const ParameterTypes& kinds,
                                        const ParameterTypes& inferred) const {
    const auto wanted = Choose(kinds, inferred);
    for (std::size_t i = 0; i < declared.size(); ++i) {
        const bool isItem = wanted[i] != 0 && wanted[i] == FindItemType(inferred[i]);  // of a range
        if (declared[i] == 0 || isItem) declared[i] = wanted[i];
    }
    return declared;
}

// Of a text or None. Where the server would refuse it as it does a constant, the column beside another marker of its name tells
// what is meant.
std::uint32_t StatementTypes::GetTextKind(std::size_t param, const std::string* text) const {
    const auto& place = sql_.Places[param];
    if (const auto kind = GetKindInSum(place, text)) return kind;
    if (place.IsJoined) return text && MayBeItem(param) && !ReadsAsArray(*text) ? OfText : 0;  // None adds nothing to an array
    if (!place.IsRepeated || (text && TryParseDecimal<std::int32_t>(*text))) return 0;         // which is taken anywhere
    if (place.IsOpen) {
        const bool isMeant = text ? BeginsLikeMeasure(*text) : place.Kind != Alone || place.IsLikeValue;
        const bool isMoment = text && text->find(':') != text->npos;  // a date elsewhere would cut it
        return isMeant && place.Clearest != param && !(place.IsLikeValue && isMoment) ? AsElsewhere : 0;
    }
    const bool isPart = place.Kind == Operand || place.Kind == Expression;
    return isPart && text && TryParseDouble(*text) ? OfText : 0;
}

// Of a text that is another thing than the server infers: 9.5 in price < :v AND count * :v > 20, where it takes an integer, and
// one item in tags || :v, where it takes an array. 0 where the inferred type is right.
std::uint32_t StatementTypes::FindElsewhere(std::size_t param, const ParameterTypes& inferred) const {
    const auto isArray = [&](auto type) { return FindElementType(connection_.GetTypes().GetWireType(type)) != 0; };
    const bool isItem = isArray(inferred[param]);
    const auto item = FindElementType(inferred[param]);  // 0 for the program's own types
    if (item != 0 || !(isItem || IsIntegerType(inferred[param]))) return item;
    for (std::size_t i = 0; i < inferred.size(); ++i) {
        const auto type = inferred[i];
        const bool hasFractions = IsNumberType(type) && type != oidInt2 && type != oidInt4;
        const bool isMeant = isItem ? !FindBuiltInType(type) && !isArray(type) : hasFractions;
        if (sql_.Bound[i] == sql_.Bound[param] && isMeant) return type;
    }
    return 0;
}

// SET tags = tags || :tag WHERE NOT :tag = ANY(tags) is about one tag, though the server takes the first :tag for an array.
bool StatementTypes::MayBeItem(std::size_t param) const {
    for (std::size_t i = 0; i < sql_.Places.size(); ++i) {
        if (!sql_.Places[i].IsJoined && sql_.Bound[i] == sql_.Bound[param]) return sql_.Places[param].Kind == Operand;
    }
    return false;
}

// Described first

void StatementTypes::Interpret(const StatementDescription& description, KnownStatement& known) const {
    // Else the server would have refused the values.
    if (description.ParamTypes.size() != sql_.Bound.size()) protocol_.RaiseUnexpected();
    if (known.IsNew()) known.First = {known.DeclaredTypes, description.ParamTypes};
    known.Changes = changes_;
    known.ParamTypes = description.ParamTypes;
    // With a plan the server would miss new partitions in an open transaction, and refuse the rows that belong there.
    known.CanHavePlan = sql_.KeepsMeanings() && !sql_.AddsRows && !sql_.NamesTheMoment;
    known.NeedsServer = false;
    const auto isOfServer = [](auto type) { return type != 0 && !FindBuiltInType(type); };
    known.WireTypes.clear();
    for (const auto type : description.ParamTypes) {
        const auto wireType = connection_.GetTypes().GetWireType(type);
        known.WireTypes.push_back(wireType);
        known.CanHavePlan &= type == 0 || SurvivesCasts(wireType, sql_.MayStore);
        known.NeedsServer |= isOfServer(type);
    }

    auto& formats = known.ResultFormats;
    formats.clear();
    known.HasStyles = false;
    known.Columns = description.Columns;
    const bool isWide = known.Columns.size() > MaxBinaryColumns;
    for (const auto& column : known.Columns) {
        const bool isBinary = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).Binary;
        known.HasStyles |= isBinary && HasStyle(column.TypeOID);
        known.NeedsServer |= isOfServer(column.TypeOID);
        formats.push_back(isBinary && !(isWide && IsShortText(column.TypeOID)) ? BinaryFormat : TextFormat);
    }
    const bool areSame = std::ranges::adjacent_find(formats, std::not_equal_to()) == formats.end();
    if (areSame && !formats.empty()) formats.resize(1);  // right however many columns there are
}

// At once

KnownStatement StatementTypes::GetUnknown(ParameterTypes kinds) const {
    KnownStatement unknown;
    unknown.Kinds = std::move(kinds);
    unknown.First.Declared = unknown.DeclaredTypes = unknown.ParamTypes = unknown.WireTypes = Choose(unknown.Kinds, {});
    unknown.Text = JoinMarkers(sql_, {}, unknown.Kinds);
    constexpr TParsedSQLType silent[] = {qtInsert, qtInsertOnConflict, qtUpdate, qtDelete};
    unknown.HasStyles = !sql_.IsShow && std::ranges::find(silent, sql_.Type) == std::end(silent);
    return unknown;
}

// Whether the types of a new text depend on what the server infers.
bool StatementTypes::MustBeAsked(const ParameterTypes& kinds) const {
    if (!sql_.IsQuery() || protocol_.TakesOnlyTexts || !FindInSums(sql_, kinds).empty()) return true;
    return std::ranges::count(kinds, OfText) > 0;
}

std::optional<ParameterTypes> StatementTypes::FindTypesAtOnce(const KnownStatement& known, int item, int end) const {
    if (known.IsNew() && MustBeAsked(known.Kinds)) return std::nullopt;
    const auto isUnclear = [&types = connection_.GetTypes()](auto type) { return types.NeedsWireType(type); };
    if (std::ranges::any_of(known.ParamTypes, isUnclear)) return std::nullopt;
    auto types = known.DeclaredTypes;
    // The names of the text may mean other tables by now. What was declared for the last ones may not suit these.
    if (!IsSure(known) && types != known.First.Declared) return std::nullopt;
    for (std::size_t i = 0; i < types.size(); ++i) {
        for (int next = item; next < end; ++next) {
            if (!FitsAtOnce(known, i, GetValue(i, next), types[i])) return std::nullopt;
        }
    }
    return types;
}

// Whether the value is right for any column. Some are when they are declared.
bool StatementTypes::FitsAtOnce(const KnownStatement& known, std::size_t param, const Variant& value, std::uint32_t& type) const {
    const auto* text = value.Get<std::string>();
    const bool hasBackslash = text && text->find('\\') != text->npos;
    if (type == 0 && IsSure(known)) {
        if (hasBackslash) type = known.ParamTypes[param];  // a bytea makes one byte of "\\x41"
    } else if (type == 0) {
        const bool isStored = sql_.Places[param].Kind == Column, isCompared = sql_.Places[param].Kind == Compared;
        const auto kind = GetKind(value);
        const bool isNumber = IsIntegerType(kind) || (isStored && IsNumberType(TypeOfKind(kind)));
        if (kind == 0 ? hasBackslash : !isNumber) return false;
        // Beside an oid "-1" is a large number, and beside a time "2024" is one. Some columns round or refuse longer ones.
        const auto* number = value.Get<std::int64_t>();
        const bool isMoment = number && *number < 10'000'000 && ReadsAsMoment(*number);
        if (isStored && (isMoment || (number && *number < 0))) type = oidInt8;
        if (isCompared && isMoment) type = oidInt4;
    }
    const auto wireType = known.WireTypes[param] == 0 ? type : known.WireTypes[param];
    // The server converts a text for a bytea, too, which shall have the bytes as they are.
    const bool isConverted = wireType == 0 && text && !IsAscii(*text) &&
                             protocol_.GetParameterStatus("server_encoding") != protocol_.GetParameterStatus("client_encoding");
    return !isConverted && wireType != oidMoney && FitsAnyType(wireType, value, sql_.MayStore);
}
