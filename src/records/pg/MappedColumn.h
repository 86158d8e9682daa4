#pragma once

#include <cstdint>

#include "data/RecordStorage.h"
#include "data/convert/ConvertInfo.h"
#include "data/convert/MapRules.h"
#include "pg/format/FieldDesc.h"
#include "pg/values/TimeStamp.h"
#include "runtime/Variant.h"

// Shows a column of a record set as the type that a mapping rule asks for, and takes values of that type for it. Made when a
// result has been described; afterwards it needs neither the connection nor the rule.
//
// The whole value arrives, or EDataMappingError is raised. With IgnoreErrors something always arrives: the nearest value, a cut
// one, or zero.
class MappedColumn final : public FieldMapping {
public:
    // Makes the field show its column by the rule. Values with a time zone are shown in the zone of that offset. A rule to the
    // column's own type changes nothing, nor does one to a type that no field has.
    static void Apply(const TVkMapRule& rule, TPgSQLFieldDesc& field, std::int32_t shownZoneOffset);

    MappedColumn(const TPgSQLFieldDesc& column, const TVkMapRule& rule, std::int32_t shownZoneOffset);  // for Apply

    const TPgSQLFieldDesc& Stored() const override { return column_; }
    const Cell& Read(const Cell& cell) override;

    // The way back: a value that a field like Shown holds becomes one that can be put into a field like Stored.
    const TPgSQLFieldDesc& Shown() const { return shown_; }
    Variant Write(const Cell& shown);
    [[noreturn]] void Refuse(const Variant& given) const;  // what a field like Shown cannot hold

private:
    // A value with the type that converters take it for.
    struct Source {
        TDataType Type;
        Cell Value;
    };

    Source SourceOf(const Cell& cell, const TPgSQLFieldDesc& side);
    std::string_view TextOf(const Cell& cell, const TPgSQLFieldDesc& side);
    Ref<TCustomPgTimeStamp> MomentOf(const Cell& cell, const TPgSQLFieldDesc& side, bool timeOnly);
    Ref<TCustomPgTimeStamp> NearMomentOf(const Cell& cell, bool timeOnly);
    void Convert(const Source& source, const Cell& cell, const TPgSQLFieldDesc& side, TDataType to, bool isBack = false);
    void Convert(const Cell& cell, const TPgSQLFieldDesc& side, TDataType to, bool isBack = false) {
        Convert(SourceOf(cell, side), cell, side, to, isBack);
    }
    Ref<TVkSharedObject> ObjectOf(std::string_view text, TDataType type) const;
    void ReadSlice(const Cell& cell);
    void ReadMoment(const Cell& cell);
    void ReadObject(const Cell& cell);
    Variant WriteText(const Cell& shown);
    Variant WriteMoment(const Cell& shown);
    [[noreturn]] void Fail(TConvertStatus status, const Cell& cell, const TPgSQLFieldDesc& side);

    const TPgSQLFieldDesc column_;
    const TVkMapRule rule_;
    const std::int32_t shownZoneOffset_;
    TPgSQLFieldDesc shown_;
    Cell value_{};
    Arena memory_;  // of the value
};
