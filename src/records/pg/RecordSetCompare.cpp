/*
 * Decides which of two cells comes first and supplies the defaults for local sorting.
 * InternalCompareFieldValue chooses by the pair of types: packed time stamps and unsigned integers
 * come first, then a text beside one of the server's types, then GUIDs, and last two cells of one
 * server type. A text is turned into a cell of the other side's type, and the method calls itself
 * with equal types. Pairs that fit none of these go to TVkRecordSet. The helpers above it make
 * keys for Order or read the wire form.
 */
#include <tuple>

#include "data/convert/ConvertCopy.h"
#include "pg/format/TextReader.h"
#include "pg/format/ValueObject.h"
#include "pg/session/Connection.h"
#include "pg/statement/LargeObject.h"
#include "pg/values/Interval.h"
#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "records/pg/RecordSet.h"

namespace {

// Those of a money column are numbers of cents.
int CompareNumerics(const Cell& a, const Cell& b) {
    // Only the kind of the first cell is looked at, so both must be stored in the same way.
    if (a.Kind == CellKind::Slice) return CompareNumericWire(a.Text(), b.Text());
    // Each cell means Integer divided by Length. Multiplying crosswise avoids the division: 150
    // with 100 and 15 with 10 both give 1500, so they are equal. The product of a 64-bit number
    // needs the 128 bits. A Length has to be above zero.
    return Order(a.Integer * __int128{b.Length}, b.Integer * __int128{a.Length});
}

int CompareIntervals(const Cell& a, const Cell& b) {
    TPgInterval left, right;
    left.ReadWire(a.Text());
    right.ReadWire(b.Text());
    const auto order = Compare(left, right);
    return (order > 0) - (order < 0);
}

std::int64_t OidOf(const Cell& cell) {
    return cell.Kind == CellKind::Object ? dynamic_cast<const TPgSQLLargeObject&>(*cell.Object).GetOID() : cell.Integer;
}

// Times with a zone count in UTC, and are the same only when they have the same zone.
std::tuple<std::int64_t, std::uint32_t, int> TimeOf(const Cell& cell) {
    // Length is the offset from UTC in seconds, and the cast brings back its sign. 12:00 with 7200
    // and 11:00 with 3600 both become 10:00, and then the offset decides.
    return {cell.Integer - static_cast<std::int32_t>(cell.Length) * std::int64_t{1'000'000}, cell.Length, cell.OwnZone};
}

// Where a time stamp comes in the order, also beyond the years that its packed fields hold.
std::tuple<int, std::int64_t, int> PlaceOf(const Cell& cell) {
    // A negative Integer marks a far time stamp, and its packed bits have no order of their own.
    // The leading -1, 0 or 1 puts such stamps before or after all of the packed ones.
    if (cell.Integer >= 0) return {0, cell.Integer, cell.OwnZone};
    const auto ticks = UnpackFarTicks(cell.Integer);
    return {ticks < 0 ? -1 : 1, ticks, 0};
}

bool IsOwnType(TDataType type) { return type >= dtPgVoid || type == dtObject || FamilyOf(type) == PgFamily::Vector; }

// What a text means beside a value of one of the server's types.
Cell ReadCell(const std::string& text, const Cell& value, TDataType type, const DecodeContext& context) {
    Cell cell;
    if (HasParts(FamilyOf(type))) {
        const auto object = TextToObject(text, type);
        // Going through an object gives two spellings of the same value one form. The copy is
        // needed because the object ends with this block.
        cell.SetSlice(context.Memory.Copy(object ? object->GetServerText() : text));
        return cell;
    }
    // A time stamp cell with a Length other than 0 has a zone, so the text beside it is read with
    // one as well.
    const bool isZoned = type == dtPgTimeStamp && value.Length != 0;
    const auto ownType = isZoned ? dtPgTimeStampTZ : type == dtPgLargeObject ? dtPgOid : type;
    ValueToCell(ReadText(text, ownType, context.Settings), type, GetTypeOid(type, ownType), cell, context);
    return cell;
}

// Without the braces that the connection may want.
Cell BareGuid(const Cell& cell, TDataType type) {
    auto bare = cell;
    const auto text = cell.Text();
    // The size is checked because a lone brace would otherwise count as both the first and the
    // last. Wide text stays as it is, since this looks at single bytes.
    const bool hasBraces = !IsWideText(type) && text.size() > 1 && text.front() == '{' && text.back() == '}';
    if (hasBraces) bare.SetSlice(text.substr(1, text.size() - 2));
    return bare;
}

}  // namespace

int TPgSQLRecordSet::InternalCompareFieldValue(const Cell& a, TDataType aType, const Cell& b, TDataType bType,
                                               TCompareOptions options) const {
    if (aType == dtSQLTimeStamp && bType == dtSQLTimeStamp) return Order(PlaceOf(a), PlaceOf(b));
    // The bits lie in a signed Integer. Without the casts, numbers from 2^63 on would come before
    // 0.
    if (aType == dtUInt64 && bType == dtUInt64) {
        return Order(static_cast<std::uint64_t>(a.Integer), static_cast<std::uint64_t>(b.Integer));
    }
    if (aType != bType) {
        // Swapping the sides leaves one case to handle below, and the minus turns the answer round
        // again.
        if (IsOwnType(aType) && IsTextType(bType)) return -InternalCompareFieldValue(b, bType, a, aType, options);
        if (IsTextType(aType) && IsOwnType(bType)) {
            // The cell made from the text may point into this memory, so it has to live until the
            // comparison is done.
            Arena memory;
            const auto text = GetDataAsVariant(a, aType).ToText();
            const auto cell = ReadCell(text, b, bType, {GetSettings(), memory});
            return InternalCompareFieldValue(cell, bType, b, bType, options);
        }
        if (aType == dtGuid || bType == dtGuid) {
            return TVkRecordSet::InternalCompareFieldValue(BareGuid(a, aType), aType, BareGuid(b, bType), bType, options);
        }
    }
    if (aType != bType || !IsOwnType(aType)) return TVkRecordSet::InternalCompareFieldValue(a, aType, b, bType, options);
    switch (FamilyOf(aType)) {
        case PgFamily::Numeric:
            return CompareNumerics(a, b);
        case PgFamily::Interval:
            return CompareIntervals(a, b);
        case PgFamily::ServerMoment:
            if (aType == dtPgTime) return Order(TimeOf(a), TimeOf(b));
            // The other server moments compare by their Integer alone, as whole numbers do.
            [[fallthrough]];
        case PgFamily::Integer:
            // One large object cell may hold an object and the other just a number, so both are
            // brought down to the OID.
            return aType == dtPgLargeObject ? Order(OidOf(a), OidOf(b)) : Order(a.Integer, b.Integer);
        default:
            // Other types have no order that people would miss.
            return CompareBinary(a.Text(), b.Text(), options);
    }
}

// Local sorting

void TPgSQLRecordSet::CheckIndexFieldNames() const {
    if (UniDirectional) throw Exception("IndexFieldNames must be empty when UniDirectional is True");
}

void TPgSQLRecordSet::InitSortColumn(TSortColumn& column) const {
    column.SortType = command_.GetConnection().Settings.DefaultSortType;
}

TCompareOptions TPgSQLRecordSet::GetSortOptions(const TSortColumn& column) const {
    auto options = TVkRecordSet::GetSortOptions(column);
    options.Insert(TCompareOption::coInvertNullOrder);  // as the server has it
    return options;
}

bool TPgSQLRecordSet::NeedConvertEOL() const { return command_.GetConnection().Settings.LineBreakConversion; }
