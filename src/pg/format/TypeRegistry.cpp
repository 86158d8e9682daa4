/*
 * Works out how a column of a given type OID is stored, fetched and described. LookUp asks the
 * catalog about OIDs that the built-in tables do not have and keeps the answers in userTypes_ and
 * rowTypes_; Identify and GetFieldType then answer from these maps without a query. So LookUp has
 * to run before a column of such a type is described, and NeedsLookUp and NeedsWireType tell when.
 * Row types make LookUp and DescribeRowType call each other, down through their members.
 */
#include "pg/format/TypeRegistry.h"

#include <algorithm>
#include <array>

#include "pg/format/Decoders.h"
#include "pg/values/PgError.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Sync.h"
#include "runtime/Text.h"

namespace {

// The server's sources fix OIDs by hand below this number; from here on a number alone does not
// tell which type it is.
constexpr std::uint32_t FirstUserOid = 10000;

// The row types of pg_type, pg_attribute, pg_proc and pg_class, the only ones with a low OID.
bool IsCatalogRow(std::uint32_t oid) { return oid == 71 || oid == 75 || oid == 81 || oid == 83; }

// One row for each type, and one for that of its elements. A domain is followed down to what it is made of. What the server
// writes for a function by itself depends on settings, and on others of its name.
std::string CatalogSql(const std::string& oids) {
    // Each step either goes from a domain to the type below it, keeping the first column, or from
    // an array to its elements, with a new first column. For an array of a domain over int4 the
    // result has the array and the pair of domain and 23; the domain's pair with itself is dropped
    // by the last condition. LookUp and ReadUserType read the seven columns by position, so their
    // order matters.
    return "WITH RECURSIVE base AS (SELECT oid, oid AS type FROM pg_catalog.pg_type WHERE oid = ANY ('{" + oids +
           "}') UNION SELECT CASE WHEN t.typtype = 'd' THEN b.oid ELSE t.typelem END,"
           " CASE WHEN t.typtype = 'd' THEN t.typbasetype ELSE t.typelem END FROM base b JOIN pg_catalog.pg_type t"
           " ON t.oid = b.type AND (t.typtype = 'd' OR t.typinput = 'pg_catalog.array_in'::pg_catalog.regproc))"
           " SELECT b.oid, b.type, t.typtype, t.typname, (SELECT proname FROM pg_catalog.pg_proc WHERE oid = t.typsend),"
           " (SELECT proname FROM pg_catalog.pg_proc WHERE oid = t.typinput), t.typelem"
           " FROM base b JOIN pg_catalog.pg_type t ON t.oid = b.type AND t.typtype <> 'd'";
}

// Types of extensions have OIDs of their own in each database; the name tells them. Each is text where its option is off.
struct ExtensionType {
    // Compared with the bare typname; the schema plays no part.
    std::string_view Name;
    TDataType DataType;
    PgDatabaseType DatabaseType;
    // Points to the switch instead of holding its value, so that Identify can test it against the
    // options in force.
    bool PgTypeOptions::*Option;
};
constexpr ExtensionType ExtensionTypes[] = {
    {"vector", dtVector, dbVector, &PgTypeOptions::VectorTypes},
    {"halfvec", dtHalfVector, dbHalfVec, &PgTypeOptions::VectorTypes},
    {"sparsevec", dtSparseVector, dbSparseVec, &PgTypeOptions::VectorTypes},
    {"geometry", dtPgGeometry, dbNone, &PgTypeOptions::EnablePgGIS},
    {"geography", dtPgGeometry, dbNone, &PgTypeOptions::EnablePgGIS},
};

}  // namespace

// Learning from the catalog

bool TPgSQLTypes::NeedsLookUp(std::uint32_t oid) const {
    // Without one of these switches a user type is treated as text, so there is nothing to learn
    // beyond its wire type, which NeedsWireType covers.
    const bool hasSwitches =
        Options.CompositeTypes || Options.DomainTypes || Options.EnablePgGIS || Options.VectorTypes || Options.ArrayTypes;
    if (!hasSwitches || FindBuiltInType(oid) || FindElementType(oid)) return false;
    // A type that is known may still lack the description of its columns, for instance when it
    // came in as the element of an array.
    if (userTypes_.contains(oid)) return Options.CompositeTypes && IsRow(oid) && !rowTypes_.contains(oid);
    return oid >= FirstUserOid || Options.ArrayTypes || (Options.CompositeTypes && IsCatalogRow(oid));
}

// Does not depend on the switches, since the form in which the server sends a domain or an enum
// matters even when the column is read as text.
bool TPgSQLTypes::NeedsWireType(std::uint32_t oid) const { return oid >= FirstUserOid && !userTypes_.contains(oid); }

void TPgSQLTypes::LookUp(std::span<const std::uint32_t> oids, const CatalogQuery& query) {
    // Evaluated anew at each use. Before the query it picks the OIDs to ask for; in the last loop
    // it is true only for those that the query did not bring.
    const auto isNew = [this](auto oid) { return NeedsWireType(oid) || (NeedsLookUp(oid) && !userTypes_.contains(oid)); };
    std::string list;
    for (const auto oid : oids) {
        if (isNew(oid)) AddToList(list, std::to_string(oid), ",");
    }
    if (!list.empty()) {
        const auto rows = query(CatalogSql(list), 7);
        for (const auto& row : rows) {
            // The rows also bring elements that nobody asked for, and they are kept as well. An
            // OID of 0 stands for no type and is left out.
            if (const std::uint32_t oid = ToOid(row.at(0))) userTypes_[oid] = ReadUserType(row);
        }
        // An array of domains has the form of one of the type below them.
        for (const auto& row : rows) {
            const auto type = userTypes_.find(ToOid(row.at(0)));
            // This needs a second pass, because the row of the element may come after that of its
            // array. An array of a domain over int4 gets 1007, the OID of int4[].
            if (type == userTypes_.end() || type->second.Known.DataType != dtPgArray) continue;
            const auto* element = FindBuiltInType(GetWireType(ToOid(row.at(6))));
            if (element && element->ArrayOid != 0) type->second.Known.Oid = element->ArrayOid;
        }
    }
    for (const auto oid : oids) {
        // An entry with nothing but the OID keeps the type from being asked for again.
        if (isNew(oid)) userTypes_[oid] = UserType{{oid}};  // the catalog does not know it
        if (!IsRow(oid)) continue;
        auto type = New<TObjectType>();
        // A domain over a row is described by the row type below it but stored under its own OID.
        // The entry is made after the description, so an error on the way leaves no half-filled
        // one. An OID that is passed again is described again.
        DescribeRowType(*type, GetWireType(oid), query);
        rowTypes_[oid] = std::move(type);
    }
}

void TPgSQLTypes::DescribeRowType(TObjectType& type, std::uint32_t oid, const CatalogQuery& query) {
    constexpr int maxDepth = 50;  // no server has a row that contains itself
    // The counter is a member because the recursion also runs through LookUp; Counted takes the
    // level back when the function is left, by an error too.
    if (depth_ == maxDepth) RaiseUnexpectedResponse();
    const Counted level(depth_);
    const auto columns = query(
        "SELECT a.attname, a.atttypid, a.atttypmod, m.typtype FROM pg_catalog.pg_type t"
        " JOIN pg_catalog.pg_attribute a ON a.attrelid = t.typrelid AND a.attnum > 0 AND NOT a.attisdropped"
        " JOIN pg_catalog.pg_type m ON m.oid = a.atttypid WHERE t.oid = '" +
            std::to_string(oid) + "' ORDER BY a.attnum",
        4);
    std::vector<std::uint32_t> oids;
    for (const auto& column : columns) oids.push_back(ToOid(column.at(1)));
    // The member types have to be known first, as GetFieldType, GetWireType and GetRowType below
    // read the maps that this fills.
    LookUp(oids, query);

    type.OID = oid;
    // A type for which the catalog has no columns is not marked as an object.
    if (!columns.empty()) type.DataType = dtObject;
    for (std::size_t i = 0; i < columns.size(); ++i) {
        // Here -1 means that the column declares no length or precision.
        const auto modifier = TryParseDecimal<std::int32_t>(columns[i].at(2)).value_or(-1);
        // The default field options are used, so the choices made for a single result do not reach
        // the shared description.
        const PgFieldType field = GetFieldType(oids[i], modifier, {});
        // The number counts the columns that are left, not attnum: with the second of three
        // dropped, the third one gets 2.
        auto& attribute = type.Attributes.emplace_back(TAttribute{.Name = columns[i].at(0),
                                                                  .DataType = field.DataType,
                                                                  .SubDataType = field.SubDataType,
                                                                  .Length = field.Length,
                                                                  .Scale = field.Scale,
                                                                  .Fixed = field.Fixed,
                                                                  .TypeOID = oids[i],
                                                                  .WireType = GetWireType(oids[i]),
                                                                  .TypeModifier = modifier,
                                                                  .ObjectType = GetRowType(oids[i]),
                                                                  .AttributeNo = static_cast<int>(i) + 1});
        // A member that is a row but has no entry in rowTypes_ is described right here, for this
        // attribute alone. The reference stays good, since the recursion fills the list of another
        // object.
        if (attribute.ObjectType || columns[i].at(3) != "c") continue;
        attribute.ObjectType = New<TObjectType>();
        DescribeRowType(*attribute.ObjectType, oids[i], query);
    }
}

Ref<TObjectType> TPgSQLTypes::GetRowType(std::uint32_t oid) const {
    const auto found = rowTypes_.find(oid);
    return found == rowTypes_.end() ? nullptr : found->second;
}

bool TPgSQLTypes::HasMoney(std::uint32_t oid) const {
    // Rows are searched member by member, to any depth that rowTypes_ covers; anything else is
    // judged by its wire type.
    if (const auto row = GetRowType(oid)) {
        return std::ranges::any_of(row->Attributes, [this](const auto& member) { return HasMoney(member.TypeOID); });
    }
    return GetWireType(oid) == oidMoney;
}

TPgSQLTypes::UserType TPgSQLTypes::ReadUserType(const std::vector<std::string>& row) {
    constexpr std::array TextSenders = {"enum_send", "textsend", "citextsend", "varcharsend"};
    const std::uint32_t base = ToOid(row.at(1));
    const std::string &kind = row.at(2), &name = row.at(3), &sender = row.at(4), &reader = row.at(5);
    // The send function shows that the bytes are plain text, whatever the type is called. That
    // covers enums and citext as well as domains over text.
    const bool isText = std::ranges::find(TextSenders, sender) != TextSenders.end();

    // A domain over int4 gets the OID 23, one over varchar that of text. The two OIDs of a row
    // differ for domains only.
    UserType type{.Known = {isText ? std::uint32_t{oidText} : base}, .IsDomain = ToOid(row.at(0)) != base};
    // Has to come first: a domain over a built-in type takes that type's code, and its kind and
    // name are then of no interest.
    if (const PgBuiltInType* builtIn = FindBuiltInType(base)) {
        type.Known.DataType = builtIn->DataType;
    } else if (kind == "c") {
        type.Known.DataType = dtObject;
        type.Option = &PgTypeOptions::CompositeTypes;
    } else if (reader == "array_in") {
        type.Known.DataType = dtPgArray;
        type.Option = &PgTypeOptions::ArrayTypes;
    } else if (kind == "b" && !isText) {
        const auto* found = std::ranges::find(ExtensionTypes, name, &ExtensionType::Name);
        // An unknown base type keeps its OID and has no data type, so it ends up as text.
        if (found == std::end(ExtensionTypes)) return type;
        type.Known.DataType = found->DataType;
        type.Known.DatabaseType = found->DatabaseType;
        type.Option = found->Option;
    }
    return type;
}

PgBuiltInType TPgSQLTypes::Identify(std::uint32_t oid) const {
    if (const PgBuiltInType* type = FindBuiltInType(oid)) return *type;
    // The array types of built-in elements are told from the tables alone, so they need no
    // catalog.
    if (FindElementType(oid)) return {oid, 0, Options.ArrayTypes ? dtPgArray : dtUnknown};
    const auto found = userTypes_.find(oid);
    if (found == userTypes_.end()) return {oid};
    const UserType& type = found->second;
    // The switches are applied here and not when the entry is made, so the entries hold for any
    // options. The OID below is kept in both cases: a domain over int4 with DomainTypes off is
    // still sent as 23, but without a data type of its own.
    const bool isText = (type.IsDomain && !Options.DomainTypes) || (type.Option && !(Options.*type.Option));
    return isText ? PgBuiltInType{type.Known.Oid} : type.Known;
}

// Describing a column

namespace {

// What a type itself says about the length of its values.
struct OwnLength {
    std::uint16_t SubDataType;
    int Length;
};
// Looked up by subtype in GetFieldType, after the string rules have run, so these lengths replace
// whatever was worked out before.
constexpr OwnLength OwnLengths[] = {{dtFloat, 15}, {dtPgSingle, 15}, {dtGuid, 38}, {dtCursor, 63},
                                    {dtPgVoid, 0}, {dtPgName, 63},   {dtPgChar, 1}};

}  // namespace

// The storage type of a column without a mapping rule, before strings get their final form.
TDataType TPgSQLTypes::GetStorageType(TDataType type, const PgFieldOptions& options) const {
    // Comes before everything else, so no other option can bring back a special type.
    if (options.AllFieldsAsText) return dtString;
    switch (std::uint16_t{type}) {
        case dtFixedChar:
            return dtString;
        case dtCursor:
            return options.CursorAsString ? dtString : type;
        case dtPgInterval:
            return Options.IntervalAsString ? dtString : type;
        case dtPgJsonb:
            return dtMemo;
        case dtPgSingle:
            return dtFloat;
        case dtPgOid:
            return options.OidAsInteger ? dtInt32 : dtPgLargeObject;
        case dtPgDate:
            return Options.PgDateTimeObjects ? type : dtDate;
        case dtPgTime:
            return Options.PgDateTimeObjects ? type : dtTime;
        case dtPgTimeStamp:
            return dtSQLTimeStamp;
        case dtPgTimeStampTZ:
            return Options.PgDateTimeObjects ? dtPgTimeStamp : dtSQLTimeStamp;
        case dtPgTimeTZ:
            return Options.PgDateTimeObjects ? dtPgTime : dtSQLTimeStamp;
        default:
            // Shapes are objects only on request, and types without a family of their own are
            // strings; SetStringType may still turn both into memos.
            if (FamilyOf(type) == PgFamily::Shape && !Options.GeometricObjects) return dtString;
            return FamilyOf(type) == PgFamily::Other ? dtString : type;
    }
}

// Strings that may be long become memos.
void TPgSQLTypes::SetStringType(PgFieldType& field, const PgFieldOptions& options) const {
    constexpr int maxLength = 65535, maxShortLength = 255, unboundedLength = 8191;
    const std::uint16_t subType = field.SubDataType;
    if (field.DataType == dtString) {
        // Without UTF-16 the length counts bytes, and a character takes up to four in UTF-8. So
        // varchar(100) gets 400, which is above 255 and makes it a memo unless LongStrings is set.
        if (!Options.HasUtf16Texts())
            field.Length = static_cast<int>(std::min<std::int64_t>(field.Length * std::int64_t{4}, INT32_MAX));
        if (subType == dtPgNumeric && field.Length > 0) field.Length += 2;  // sign and point
        // These have a length of 0 at this point too, but GetFieldType fills in the real one
        // later, so they must not pass for unbounded.
        const bool hasOwnLength = subType == dtCursor || subType == dtPgVoid || subType == dtPgName || subType == dtPgChar;
        const bool isUnbounded = field.Length == 0 && !hasOwnLength;
        // The 8191 is above the short limit, so such a column stays a string only with
        // LongStrings; otherwise the next test makes it a memo.
        if (isUnbounded && options.UnboundedStrings) field.Length = unboundedLength;
        if (field.Length > (options.LongStrings ? maxLength : maxShortLength) || (isUnbounded && field.Length == 0))
            field.DataType = dtMemo;
        // By now the column is a memo, and 0 says that it has no useful limit.
        if (field.Length > maxLength) field.Length = 0;
    }
    if (!Options.HasUtf16Texts()) return;
    if (field.DataType == dtString) field.DataType = dtWideString;
    if (field.DataType == dtMemo) {
        field.DataType = dtWideMemo;
        if (subType == dtString) field.SubDataType = dtWideString;
    }
}

void TPgSQLTypes::SetNumericType(PgFieldType& field, const PgFieldOptions& options) const {
    // Both are 0 when the column declares no precision, and this marks the unconstrained form
    // below.
    const int digits = field.Length + field.Scale;
    if (Options.PgNumericObjects) {
        field.DataType = dtPgNumeric;
        if (digits == 0) field.SubDataType = dtPgNumericUnconstrained;
        return;
    }
    const bool bcd = options.EnableBCD || Options.EnableBCD, fmtBcd = options.EnableFMTBCD || Options.EnableFMTBCD;
    // With a BCDPrecision of 0 nothing fits. If both kinds are enabled, such a column becomes
    // dtFMTBCD; with BCD alone it is dtBCD whatever its size, and with neither it is a double.
    const bool fitsBcd = Options.BCDPrecision > 0 && digits <= Options.BCDPrecision && field.Scale <= Options.BCDScale;
    field.DataType = bcd && (fitsBcd || !fmtBcd) ? dtBCD : fmtBcd ? dtFMTBCD : dtFloat;

    constexpr int maxScale = 1000;  // above it was a negative one
    if (field.DataType == dtBCD) {
        field.Length = std::min(field.Length, 18);
        // dtBCD holds at most 18 digits with 4 of them behind the point, so a larger declaration
        // is cut down to that.
        field.Scale = std::min(field.Scale, 4);
    } else if (field.Scale > maxScale) {
        field.Scale = 0;
    }
    if (field.DataType != dtFMTBCD) return;
    field.Length = std::min(field.Length, 32);
    // A scale may exceed the precision: numeric(2,5) becomes length 5 and scale 5, so that all
    // places have room.
    if (field.Scale > field.Length) field.Length = field.Scale = std::min(field.Scale, 32);
}

// The steps build on each other: the storage type comes first, then the numeric and string rules
// that may change it, then the fixed lengths, then the move to the heap. Size and Binary are
// worked out last because they depend on the final type and length. SubDataType mostly keeps the
// type as it was declared, while DataType says how it is stored.
PgFieldType TPgSQLTypes::GetFieldType(std::uint32_t oid, std::int32_t typeModifier, const PgFieldOptions& options) const {
    const PgTypeModifier modifier = DecodeTypeModifier(oid, typeModifier);
    const PgBuiltInType type = Identify(oid);
    PgFieldType field{.DataType = GetStorageType(type.DataType, options),
                      .SubDataType = type.DataType,
                      .Length = modifier.Length,
                      .Scale = modifier.Scale,
                      .Fixed = oid == oidBpChar,
                      .DatabaseType = type.DatabaseType,
                      .WireType = type.Oid};
    if (field.DataType == dtPgNumeric) SetNumericType(field, options);
    SetStringType(field, options);
    // The server's text, whatever the type. The padding of char(n) is no part of it.
    if (options.AllFieldsAsText && type.Oid != oidBpChar) field.WireType = oidText;
    const auto* own = std::ranges::find(OwnLengths, field.SubDataType, &OwnLength::SubDataType);
    if (own != std::end(OwnLengths)) field.Length = own->Length;
    if (field.SubDataType == dtPgName && Options.WireCompatibleMode) field.Length = 127;

    const bool isBounded = field.SubDataType == dtString ||
                           (options.UnboundedStrings && (field.SubDataType == dtUnknown || field.SubDataType == dtFixedChar));
    // Strings from 32 on live outside the record unless InRecordStrings is set, which keeps
    // records small. A length of 31 stays inside, and memos are not touched.
    if (!options.InRecordStrings && field.Length >= 32 && isBounded) {
        if (field.DataType == dtString) field.DataType = dtHeapString;
        if (field.DataType == dtWideString) field.DataType = dtHeapWideString;
    }
    field.Size = GetFieldDataSize(field.DataType, field.Length);
    // Asks for the binary form only where a decoder exists for this pair of storage and wire type;
    // everything else comes as text.
    field.Binary = !options.AllFieldsAsText && FindDecoder(field.DataType, field.WireType, true) != nullptr;
    return field;
}

PgTypeModifier DecodeTypeModifier(std::uint32_t oid, std::int32_t typeModifier) {
    constexpr int header = 4;  // the server counts the length word too
    constexpr int longest = 83886080;
    const bool hasHeader = oid == oidBpChar || oid == oidVarChar || oid == oidNumeric;
    // So varchar(10) arrives as 14 and gives 10, while bit(8) arrives as 8 and has no header to
    // take off. The clamp bounds both ends, so neither this subtraction nor later sums overflow.
    const int declared = std::clamp(typeModifier, -1, longest) - (hasHeader ? header : 0);
    switch (oid) {
        case oidBpChar:
        case oidVarChar:
        case oidBit:
        case oidVarBit:
            // A missing modifier is -1, or -5 once the header is off, and becomes 0, which
            // SetStringType takes as unbounded.
            return {std::max(declared, 0), 0};
        case oidTime:
        case oidTimeTZ:
        case oidTimeStamp:
        case oidTimeStampTZ:
            // Without a modifier the server keeps microseconds, hence 6 places; timestamp(3) gives
            // 3.
            return {0, declared > 0 ? declared : 6};
        case oidNumeric:
            if (declared < 0) return {};
            // The precision is in the upper half and the scale in the lower one: numeric(10,2)
            // arrives as 655366, is 655362 without the header, and splits into 10 and 2.
            return {declared >> 16 & 0xFFFF, declared & 0xFFFF};
        default:
            return {};
    }
}
