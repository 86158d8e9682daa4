#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "data/RecordStorage.h"
#include "data/convert/ConvertInfo.h"
#include "data/convert/MapRules.h"
#include "pg/format/FieldDesc.h"
#include "pg/values/TimeStamp.h"
#include "runtime/Variant.h"

// The rule for a column; nullptr when there is none. A rule for the name wins over one for the type, and `own` rules win over
// the connection's. A rule to dtVariant leaves the value as it is, and counts as none.
const TVkMapRule* FindMapRule(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

// Shows a column as the type that a mapping rule asks for, and takes values of that type for it. Made when a result has been
// described; afterwards it needs neither the connection nor the rules.
//
// Without IgnoreErrors the whole value arrives, or EDataMappingError is raised. With it, something always arrives: the nearest
// value, a cut one, or zero. Type casts are stricter.
class MappedColumn {
public:
    // A type cast of a Python program. The whole value arrives, or EDataMappingError is raised. Only in a rule that ignores
    // errors does a length cut a text or bytes, a whole number drop the fraction, a date the time of day and a time the date.
    //
    //     MappedColumn mapped(field, cursorRules, connection.MapRules);
    //     if (mapped) ...                   // else the column is read as ever
    //     mapped.DataType()                 // chooses how Python values are built
    //     mapped.Read(cell)                 // for every cell that is not null
    MappedColumn(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

    // Makes the field of a record set show its column by the rule. Values with a time zone are shown in the zone of that offset.
    // A rule to the column's own type changes nothing, nor does one to a type that no field has.
    static void Apply(const TVkMapRule& rule, TPgSQLFieldDesc& field, std::int32_t shownZoneOffset);

    // Whether there is a rule.
    explicit operator bool() const { return memory_ != nullptr; }

    // The form of the cells that Read gives, as RecordStorage.h and TypeCodes.h have it. In casts, dates are dtPgDate, times of
    // day dtPgTime without a zone, and other moments dtSQLTimeStamp; a column that is of the wanted kind already keeps its form.
    TDataType DataType() const { return shown_.DataType; }
    std::uint16_t SubDataType() const { return shown_.SubDataType; }
    // As the description of the column shows them.
    int Length() const { return length_; }
    int Scale() const { return scale_; }

    // The value stays valid until the next call.
    const Cell& Read(const Cell& cell);

    // The way back: a value that a field like Shown holds becomes one that can be put into a field like Stored.
    const TPgSQLFieldDesc& Shown() const { return shown_; }
    const TPgSQLFieldDesc& Stored() const { return *column_; }
    Variant Write(const Cell& shown);
    [[noreturn]] void Refuse(const Variant& given) const;  // what a field like Shown cannot hold

private:
    // A value with the type that converters take it for.
    struct Source {
        TDataType Type;
        Cell Value;
    };

    MappedColumn(std::shared_ptr<const TPgSQLFieldDesc> column, const TVkMapRule* rule, bool isCast);

    Source SourceOf(const Cell& cell, const TPgSQLFieldDesc& side);
    std::string_view TextOf(const Cell& cell, const TPgSQLFieldDesc& side);
    Ref<TCustomPgTimeStamp> MomentOf(const Cell& cell, const TPgSQLFieldDesc& side, bool timeOnly);
    Ref<TCustomPgTimeStamp> NearMomentOf(const Cell& cell, bool timeOnly);
    TConvertStatus Convert(const Source& source, TDataType to, bool isBack = false);
    bool Accepts(TConvertStatus status, TDataType to) const;
    Ref<TVkSharedObject> ObjectOf(std::string_view text, TDataType type) const;
    void ReadSlice(const Cell& cell);
    void ReadMoment(const Cell& cell);
    void ReadObject(const Cell& cell);
    Variant WriteText(const Cell& shown);
    Variant WriteMoment(const Cell& shown);

    bool IgnoresAll() const { return rule_.IgnoreErrors && !isCast_; }
    [[noreturn]] void Fail(TConvertStatus status, const Cell& cell, const TPgSQLFieldDesc& side);
    [[noreturn]] void Fail(TConvertStatus status, std::string_view value) const;

    std::shared_ptr<const TPgSQLFieldDesc> column_;
    TVkMapRule rule_;
    bool isCast_ = true;
    bool isOfWantedKind_ = false;
    TPgSQLFieldDesc shown_;
    std::int32_t shownZoneOffset_ = 0;
    int length_ = 0;
    int scale_ = 0;
    Cell value_{};
    std::unique_ptr<Arena> memory_;  // of the value; none without a rule
};
