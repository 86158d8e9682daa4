#pragma once

#include "data/RecordStorage.h"
#include "data/convert/ConvertInfo.h"
#include "data/convert/MapRules.h"
#include "pg/format/FieldDesc.h"
#include "runtime/Variant.h"

// The rule for a column; nullptr when there is none. A rule for the name wins over one for the type, and the own rules win over
// the connection's.
const TVkMapRule* FindMapRule(const TPgSQLFieldDesc& field, const TVkMapRules& own, const TVkMapRules& connection);

// Raises EDataMappingError with the message of the status, which names the value. A long text is cut.
[[noreturn]] void RaiseMappingError(const std::string& fieldName, TConvertStatus status, std::string_view value);

// Shows a field as the type that a mapping rule asks for, and takes values of that type for it. Whatever does not convert raises
// EDataMappingError, unless the rule ignores errors.
class FieldMapping {
public:
    FieldMapping(const TFieldDesc& field, const TVkMapRule& rule);  // the field must outlive it

    Variant Read(const Cell& cell) const;       // of a value that is not null
    Variant Write(const Variant& value) const;  // what to put into the field itself

private:
    Variant Convert(const Variant& value, TDataType from, TDataType to, int scale) const;
    void SetRoom(TValueConvertInfo& info, TDataType to, int scale) const;
    bool IsLossWanted(TConvertStatus status, TDataType to) const;
    Variant CutToLength(Variant value) const;
    [[noreturn]] void Fail(TConvertStatus status, const Variant& value) const;

    const TFieldDesc& field_;
    const TVkMapRule rule_;
    TDataType source_;  // what converters take the field for
    TDataType wanted_;  // and what they make of it
};
