#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "data/ConvertInfo.h"
#include "data/MapRules.h"
#include "data/RecordStorage.h"
#include "pg/RowReader.h"

// Reads a column as the type that a mapping rule (a type cast) asks for. Made for each column when its result has been read, with
// the connection's mutex held; afterwards it needs neither the connection nor the rules:
//
//     MappedColumn mapped(field, cursorRules, connection.MapRules);
//     const TDataType type = mapped.DataType();   // chooses how Python values are built; the column's own without a rule
//     ...
//     if (mapped) value = &mapped.Read(cell);     // for every cell that is not null
//
// The whole value arrives, or EDataMappingError is raised. Only a length in the rule cuts a text, and a cast to a whole number, a
// date or a time drops the fraction, the time of day or the date.
class MappedColumn {
public:
    MappedColumn(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

    // Whether cells have to be read through this object.
    explicit operator bool() const { return read_ != nullptr; }

    // The form of the cells that Read gives, as RecordStorage.h and TypeCodes.h have it. With the types that Python casts to:
    // dtInt64, dtFloat, dtBoolean, dtString, dtBytes, dtBlob, dtPgDate, dtPgTime (never with a zone), dtSQLTimeStamp; a column
    // that has the wanted kind of value already keeps its own type.
    TDataType DataType() const { return dataType_; }
    std::uint16_t SubDataType() const { return subDataType_; }
    // As the description of the column shows them.
    int Length() const { return length_; }
    int Scale() const { return scale_; }

    // The value stays valid until the next call.
    const Cell& Read(const Cell& cell) {
        (this->*read_)(cell);
        return value_;
    }

private:
    using Reader = void (MappedColumn::*)(const Cell& cell);

    Reader read_ = nullptr;
    TDataType dataType_;
    std::uint16_t subDataType_;
    int length_;
    int scale_;
    Cell value_;
};
