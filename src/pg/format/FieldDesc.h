#pragma once

#include <cstdint>
#include <memory>

#include "data/FieldDesc.h"
#include "pg/values/TypeCodes.h"

class TPgSQLFieldDesc;

// What a mapping rule makes of a column. Only record sets have such rules (records/pg/MappedColumn.h).
class FieldMapping {
public:
    virtual ~FieldMapping() = default;
    virtual const TPgSQLFieldDesc& Stored() const = 0;  // the field without the rule
    virtual const Cell& Read(const Cell& cell) = 0;     // the shown value, valid until the next call
};

// A column as the server described it.
class TPgSQLFieldDesc final : public TFieldDesc {
public:
    std::uint32_t TableOID = 0;    // 0 for a computed column
    std::int16_t TableColumn = 0;  // negative for system columns
    std::uint32_t TypeOID = 0;
    std::int32_t TypeModifier = -1;
    PgDatabaseType DatabaseType = dbNone;
    bool TextFormat = false;
    std::shared_ptr<FieldMapping> Mapping;  // when a rule shows it as another type

    const TPgSQLFieldDesc& Stored() const override { return Mapping ? Mapping->Stored() : *this; }
    const Cell& Show(const Cell& cell) const override;
    TDataType ExactType() const override;  // dtPgNumeric for numeric and money, when they are shown as numbers
};
