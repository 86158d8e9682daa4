/*
 * Orders two field values: the sign of the result gives the order, and 0 means equal.
 * CompareRecordFields starts from two records, settles nulls, brings both cells into the form in
 * which they are read and hands them to InternalCompareFieldValue. That method sorts the two types
 * into families and picks the comparison for the pair. A text on one side makes it a comparison of
 * texts, numeric families can be mixed, and other pairs must share a family or end in an
 * exception.
 */
#include <cmath>

#include "data/SqlTimeStamp.h"
#include "data/Vector.h"
#include "data/convert/ConvertCopy.h"
#include "records/memory/Data.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

using enum TCompareOption;

namespace {

// Values that are compared in the same way.
enum class Family { Other, Text, Boolean, Integer, Number, Moment, TimeStamp, Bytes, Variant, Vector };

bool IsNumeric(Family family) { return family >= Family::Integer && family <= Family::Moment; }

// The ranges follow the order of TDataType, and later tests count on the earlier ones having taken
// the lower types. A type added to that enumeration falls into the family of its neighbours unless
// it gets a test here.
Family FamilyOf(TDataType type) {
    if (type == dtUnknown) return Family::Other;
    if (type <= dtFixedWideChar || IsMemoType(type) || type == dtGuid) return Family::Text;
    if (type <= dtUInt64) return Family::Integer;
    if (type <= dtFMTBCD) return Family::Number;
    if (type <= dtDateTime) return Family::Moment;
    if (type <= dtSQLTimeStampOffset) return Family::TimeStamp;
    if (type == dtBoolean) return Family::Boolean;
    if (type <= dtBlob) return Family::Bytes;
    if (type == dtVariant) return Family::Variant;
    return type >= dtVectorFloat16 && type <= dtSparseVectorUInt8 ? Family::Vector : Family::Other;
}

std::string TextOf(const Cell& cell, TDataType type) {
    switch (type) {
        case dtTime:
            return SpellDateTime(DecodeDateTimeExactly({cell.Number}), false, true);
        case dtSQLTimeStamp:
        case dtSQLTimeStampOffset:
            return SpellDateTime(FieldsOf(UnpackTimeStamp(cell.Integer)), true, true);
        default:
            return GetDataAsVariant(cell, type).ToText();
    }
}

// UTF-8 texts are by far the most frequent ones, and are looked at where they are.
std::string_view LoadText(const Cell& cell, TDataType type, std::string& memory) {
    // The view points into the cell or into `memory`, so both must outlive it.
    if (FamilyOf(type) == Family::Text && !IsWideText(type) && type != dtFixedWideChar) return cell.Text();
    memory = TextOf(cell, type);
    return memory;
}

// One side of type dtGuid, dtBCD or dtFMTBCD is enough to ignore case for both. `options` is a
// copy, so the caller's set stays as it was.
int CompareTexts(const Cell& a, TDataType aType, const Cell& b, TDataType bType, TCompareOptions options) {
    for (const auto type : {aType, bType}) {
        if (type == dtGuid || type == dtBCD || type == dtFMTBCD) options.Insert(coCaseInsensitive);
    }
    std::string aMemory, bMemory;
    return CompareStrings(LoadText(a, aType, aMemory), LoadText(b, bType, bMemory), options);
}

double FloatOf(const Cell& cell, TDataType type) {
    return FamilyOf(type) == Family::Integer ? static_cast<double>(cell.Integer) : GetDataAsVariant(cell, type).ToDouble();
}

// Two integers or two dtBCD values are compared by their 64-bit contents, because a double has 53
// bits: 9007199254740993 would become equal to 9007199254740992. Mixed pairs do go through
// doubles.
int CompareNumbers(const Cell& a, TDataType aType, const Cell& b, TDataType bType) {
    const Family family = FamilyOf(aType), other = FamilyOf(bType);
    if (family == other && (family == Family::Integer || (aType == dtBCD && bType == dtBCD))) return Order(a.Integer, b.Integer);
    if (aType == dtFMTBCD && bType == dtFMTBCD) {
        return CompareVariants(GetDataAsVariant(a, aType), GetDataAsVariant(b, bType), {});
    }
    const double left = FloatOf(a, aType), right = FloatOf(b, bType);
    if (family == Family::Moment || other == Family::Moment) return CompareDateTimes({left}, {right});
    // What is not a number comes last.
    if (std::isnan(left) || std::isnan(right)) return Order(std::isnan(left), std::isnan(right));
    return Order(left, right);
}

// The minutes of the zone lie in cell.Length, which is unsigned: -300 is stored as 4294966996 and
// comes back by the cast. A dtSQLTimeStamp has no zone and is taken as UTC.
TSQLTimeStamp UtcOf(const Cell& cell, TDataType type) {
    const TSQLTimeStamp stamp = UnpackTimeStamp(cell.Integer);
    if (type == dtSQLTimeStamp) return stamp;
    return ToUtc(WithZone(stamp, static_cast<std::int32_t>(cell.Length)));
}

// Fixed-length bytes may have been filled up with zeros.
int CompareBytes(const Cell& a, TDataType aType, const Cell& b, TCompareOptions options) {
    std::string_view aBytes = a.Text(), bBytes = b.Text();
    if (aType == dtBytes) {
        // Takes zeros off the end until the size of the other value is reached: 41 00 00 becomes
        // equal to 41, while 41 00 01 stays longer.
        const auto cut = [](std::string_view& longer, std::size_t size) {
            while (longer.size() > size && longer.back() == '\0') longer.remove_suffix(1);
        };
        cut(aBytes, bBytes.size());
        cut(bBytes, aBytes.size());
    }
    return CompareBinary(aBytes, bBytes, options);
}

int CompareVectors(const Cell& a, const Cell& b, TDataType type) {
    const auto load = [type](const Cell& cell) {
        auto vector = New<TVkVector>(type);
        vector->ReadText(cell.Text());
        return vector;
    };
    return Order(Compare(*load(a), *load(b)), 0);
}

}  // namespace

int TData::InternalCompareFieldValue(const Cell& a, TDataType aType, const Cell& b, TDataType bType,
                                     TCompareOptions options) const {
    const Family family = FamilyOf(aType), other = FamilyOf(bType);
    // Comes before the families are matched: the number 10 and the text "9" are compared as "10"
    // and "9".
    if (family == Family::Text || other == Family::Text) return CompareTexts(a, aType, b, bType, options);

    if (IsNumeric(family) && IsNumeric(other)) return CompareNumbers(a, aType, b, bType);
    if (family == other) {
        switch (family) {
            case Family::Boolean:
                return Order(a.Integer != 0, b.Integer != 0);
            case Family::TimeStamp:
                // Without zones the packed integers are compared as they are, which needs a
                // packing that keeps the order of time.
                if (aType == dtSQLTimeStamp && bType == dtSQLTimeStamp) return Order(a.Integer, b.Integer);
                return Order(UtcOf(a, aType), UtcOf(b, bType));
            case Family::Bytes:
                return CompareBytes(a, aType, b, options);
            case Family::Variant:
                return CompareVariants(GetDataAsVariant(a, aType), GetDataAsVariant(b, bType), options);
            case Family::Vector:
                if (aType == bType) return CompareVectors(a, b, aType);
                break;
            default:
                break;
        }
    }
    // Reached by Family::Other, by two different vector types and by pairs such as dtBoolean with
    // an integer type.
    throw Exception("Internal error in TData.InternalCompareFieldValuer.\r\nInvalid ValueType: " + std::to_string(aType));
}

// As it is read: see TrimVarChar.
Cell TData::AsCompared(const TFieldDesc& field, const Cell& cell) const {
    // Has the same condition as the trimming in TData::AsRead. The two must stay alike, or values
    // that read the same would sort apart.
    if (!TrimVarChar || field.Fixed || !IsStringType(field.DataType)) return cell;
    std::string_view text = cell.Text();
    const std::size_t unit = IsWideText(field.DataType) ? 2 : 1;
    // A wide character is judged by both of its bytes, low byte first: 20 00 is a blank, while 20
    // 01 is a letter and stays.
    const auto isBlank = [](std::string_view end) {
        return (end[0] == ' ' || end[0] == '\0') && (end.size() == 1 || end[1] == '\0');
    };
    while (text.size() >= unit && isBlank(text.substr(text.size() - unit))) text.remove_suffix(unit);
    Cell trimmed;
    trimmed.SetSlice(text);
    return trimmed;
}

int TData::CompareRecordFields(const Item& a, const Item& b, const TFieldDesc& field, TCompareOptions options) const {
    if (auto* partial = SharedOf(*storage_).Partial) {
        for (const auto* record : {&a, &b}) partial->ReadField(field, *record, true);
    }
    const auto index = field.FieldNo - 1;
    const bool aIsNull = a.Cells()[index].IsNull, bIsNull = b.Cells()[index].IsNull;
    // A null comes before a value, two nulls are equal, and coInvertNullOrder puts nulls last.
    if (aIsNull || bIsNull) return Order(bIsNull, aIsNull) * (options.Contains(coInvertNullOrder) ? -1 : 1);
    const auto& owner = GetOwner();
    if (const auto type = field.ExactType(); type != field.DataType) {
        return owner.InternalCompareFieldValue(a.Cells()[index], type, b.Cells()[index], type, options);
    }
    Cell left = owner.AsCompared(field, field.Show(a.Cells()[index]));
    std::string text;  // its memory is used again for the other value
    // The copy is made before the second call of Show, and `text` has to live until the comparison
    // is done.
    if (left.Kind == CellKind::Slice && &field.Stored() != &field) left.SetSlice(text = left.Text());
    const Cell right = owner.AsCompared(field, field.Show(b.Cells()[index]));
    // A tolerance would leave sorted records without a clear order.
    if (FamilyOf(field.DataType) == Family::Moment) return Order(TimeOf({left.Number}), TimeOf({right.Number}));
    return owner.InternalCompareFieldValue(left, field.DataType, right, field.DataType, options);
}
