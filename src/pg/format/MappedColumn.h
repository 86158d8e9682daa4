#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "data/convert/ConvertInfo.h"
#include "data/convert/MapRules.h"
#include "data/RecordStorage.h"
#include "pg/format/FieldDesc.h"

// Reads a column as the type that a mapping rule (a type cast) asks for. Made for each column when its result has been read, with
// the connection's mutex held; afterwards it needs neither the connection nor the rules:
//
//     MappedColumn mapped(field, cursorRules, connection.MapRules);
//     if (mapped) ...                   // else the column is read as ever
//     mapped.DataType()                 // chooses how Python values are built
//     mapped.Read(cell)                 // for every cell that is not null
//
// The whole value arrives, or EDataMappingError is raised. Only a length in the rule cuts a text, and a cast to a whole number, a
// date or a time drops the fraction, the time of day or the date.
class MappedColumn {
public:
    MappedColumn(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

    // Whether a rule changes the column at all.
    explicit operator bool() const { return read_ != nullptr; }

    // The form of the cells that Read gives, as RecordStorage.h and TypeCodes.h have it. With the types that Python casts to:
    // dtInt64, dtFloat, dtBoolean, dtString, dtBytes, dtBlob, dtPgDate, dtPgTime (never with a zone), dtSQLTimeStamp.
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

    void FindConverter(TDataType wanted);
    void ReadAsItIs(const Cell& cell);
    void ReadCut(const Cell& cell);
    void ReadConverted(const Cell& cell);
    TConvertStatus Convert(const Cell& cell, TConverterMethod converter, void* dest, bool ignoreErrors);
    [[noreturn]] void Fail(const Cell& cell, TConvertStatus status);
    std::string ValueText(const Cell& cell);

    Reader read_ = nullptr;
    TDataType dataType_;
    std::uint16_t subDataType_;
    int length_;
    int scale_;
    Cell value_;

    // Of a rule that needs a conversion.
    std::string name_;
    std::string format_;
    TDataType sourceType_ = dtUnknown;  // as converters know it
    TConverterMethod converter_ = nullptr;
    int maxLength_ = -1;  // in characters
    bool ignoreErrors_ = false;
    bool isPacked_ = false;  // the cells come from PackTimeStamp
    std::unique_ptr<Arena> memory_;
};
