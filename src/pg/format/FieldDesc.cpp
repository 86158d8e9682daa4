/*
 * Shows cells through the column's mapping, and judges exactness by the stored column, because a
 * mapping may have changed the visible type.
 */
#include "pg/format/FieldDesc.h"

#include "data/RecordStorage.h"
#include "pg/format/ValueObject.h"

const Cell& TPgSQLFieldDesc::Show(const Cell& cell) const { return cell.IsNull || !Mapping ? cell : Mapping->Read(cell); }

TDataType TPgSQLFieldDesc::ExactType() const {
    const auto& column = Stored();
    const bool isExact = ShowsNumeric(column) || column.DataType == dtCurrency;
    return isExact && IsNumber(FamilyOf(DataType)) ? dtPgNumeric : DataType;
}
