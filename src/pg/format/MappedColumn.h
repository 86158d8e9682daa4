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

// Shows a column as the type that a mapping rule (a type cast) asks for, and takes values of that type for it. Made for each
// column when its result has been described; afterwards it needs the field, but neither the connection nor the rules:
//
//     MappedColumn mapped(field, cursorRules, connection.MapRules);
//     if (mapped) ...                   // else the column is read as ever
//     mapped.DataType()                 // chooses how Python values are built
//     mapped.Read(cell)                 // for every cell that is not null
//
// The whole value arrives, or EDataMappingError is raised. Only in a rule that ignores errors does a length cut a text or bytes,
// a whole number drop the fraction, a date the time of day and a time the date.
class MappedColumn {
public:
    MappedColumn(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

    // Whether there is a rule.
    explicit operator bool() const { return memory_ != nullptr; }

    // The form of the cells that Read gives, as RecordStorage.h and TypeCodes.h have it. Dates are dtPgDate, times of day
    // dtPgTime without a zone, and other moments dtSQLTimeStamp; a column that is of the wanted kind already keeps its own form.
    TDataType DataType() const { return dataType_; }
    std::uint16_t SubDataType() const { return subDataType_; }
    // As the description of the column shows them.
    int Length() const { return length_; }
    int Scale() const { return scale_; }

    // The value stays valid until the next call.
    const Cell& Read(const Cell& cell);
    Variant ReadVariant(const Cell& cell);  // of the type that the rule names
    Variant Write(const Variant& given);    // what to put into the field itself

private:
    // A value, as the column holds it, with the type that converters take it for.
    struct Source {
        TDataType Type;
        Cell Value;
    };

    Source SourceOf(const Cell& cell);
    std::string_view TextOf(const Cell& cell);
    void ReadSlice(const Cell& cell);
    void ReadMoment(const Cell& cell);
    DateTimeFields GetFields(const TCustomPgTimeStamp& moment, const Cell& cell);
    TConvertStatus Convert(const Source& source, TDataType to);
    [[noreturn]] void Fail(TConvertStatus status, const Cell& cell);
    [[noreturn]] void Fail(TConvertStatus status, std::string_view value) const;

    const TPgSQLFieldDesc* field_;
    TVkMapRule rule_;
    bool isOfWantedKind_ = false;
    TDataType dataType_;
    std::uint16_t subDataType_;
    int length_;
    int scale_;
    Cell value_;
    std::unique_ptr<Arena> memory_;  // of the value; none without a rule
};
