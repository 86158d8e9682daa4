#pragma once

#include <cstdint>
#include <memory>

#include "data/RecordStorage.h"
#include "data/convert/ConvertInfo.h"
#include "data/convert/MapRules.h"
#include "pg/format/FieldDesc.h"
#include "pg/values/TimeStamp.h"

// A type cast of a Python program: a column that is read as another type. Made when a result has been described; afterwards it
// needs neither the connection nor the rules.
//
// The whole value arrives, or EDataMappingError is raised. But a length cuts a text or bytes, a whole number drops the fraction,
// a date the time of day and a time the date.
//
//     TypeCast cast(field, cursorRules, connection.MapRules);
//     if (cast) ...                   // else the column is read as ever
//     cast.DataType()                 // chooses how Python values are built
//     cast.Read(cell)                 // for every cell that is not null
class TypeCast {
public:
    // The field has to live as long as this object.
    TypeCast(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

    // Whether there is a rule.
    explicit operator bool() const { return memory_ != nullptr; }

    // The form of the cells that Read gives, as RecordStorage.h and StorageTypes.h have it. Dates are dtPgDate, times of day
    // dtPgTime without a zone, and other moments dtSQLTimeStamp; a column that is of the wanted kind already keeps its form.
    TDataType DataType() const { return type_; }
    std::uint16_t SubDataType() const { return subType_; }
    int Length() const { return length_; }  // as the description of the column shows it

    // The value stays valid until the next call.
    const Cell& Read(const Cell& cell);

private:
    void Convert(const Cell& cell, TDataType to);
    void ReadSlice(const Cell& cell);
    void ReadMoment(const Cell& cell);
    Ref<TCustomPgTimeStamp> MomentOf(const Cell& cell) const;
    [[noreturn]] void Fail(TConvertStatus status, const Cell& cell) const;

    const TPgSQLFieldDesc* column_;
    TDataType type_;
    std::uint16_t subType_;
    int length_;
    int cutLength_ = -1;         // of texts and bytes
    bool isOfThatKind_ = false;  // the column, so that nothing has to be converted
    Cell value_{};
    std::unique_ptr<Arena> memory_;  // of the value; none without a rule
};
