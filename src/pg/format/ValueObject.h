#pragma once

#include "data/FieldDesc.h"
#include "data/RecordStorage.h"
#include "data/SharedObject.h"
#include "pg/format/Decoders.h"
#include "pg/values/Numeric.h"
#include "pg/values/TimeStamp.h"
#include "runtime/Variant.h"

// Objects of the classes in pg/values, for code that wants more than a cell.

// A null value of the class that stands for the type; nullptr when none does, as for integers and texts.
Ref<TVkSharedObject> NewValueObject(TDataType type);

// The value that SetAsString gives such an object.
Ref<TVkSharedObject> TextToObject(std::string_view text, TDataType type);

// Whether a field or column shows values that have a time zone.
inline bool IsZoned(const TFieldDesc& field) { return field.SubDataType == dtPgTimeStampTZ || field.SubDataType == dtPgTimeTZ; }

// The type whose class the object is of, but for numbers, time stamps and what only a database knows; 0 for these.
std::uint32_t FindObjectType(const TSharedObject& object);

// The value of a cell as such an object; nullptr for null, and where no class stands for the type. With dtPgNumeric, that of a
// cell of any numeric or money column.
Ref<TVkSharedObject> CellToObject(const Cell& cell, TDataType type, std::uint16_t subType);

// The date or time of a cell of any type that has one, infinite and far ones included; nullptr for other types. Of the common
// types only dtSQLTimeStampOffset tells a zone, and dtSQLTimeStamp that of a timetz.
Ref<TCustomPgTimeStamp> CellToMoment(const Cell& cell, TDataType type, std::uint16_t subType);

// The reverse. Only dtDate, dtDateTime and the server's types hold an infinite one.
void MomentToCell(const TCustomPgTimeStamp& moment, TDataType type, Cell& cell);

// Whether the cells of a field are those of a numeric column. Its type may not have room for all their digits.
bool ShowsNumeric(const TFieldDesc& field);

// The same for a cell of a money column. A float shows the amount, unless people would read another one in its shortest text.
inline bool IsMoney(const Cell& cell, TDataType type) { return type == dtCurrency && cell.Length != 0; }
inline double MoneyToFloat(const Cell& cell) { return static_cast<double>(static_cast<long double>(cell.Integer) / cell.Length); }
bool IsFloatEnough(const Cell& money);
std::string MoneyToText(std::int64_t cents, std::int32_t unit, char point = '.');  // 2.50

// The value of a cell for which no class stands. Raises EConvertError for a time stamp that is infinite or too far away.
Variant PlainCellToVariant(const Cell& cell, const TFieldDesc& field);

// Puts a value into the cell of a column: whatever can be sent to one of that type, and it means the same there. For a type of
// the user's own pass the OID that TPgSQLTypes::GetWireType gives. Raises EConvertError for a value that the type cannot hold.
void ValueToCell(const Variant& value, TDataType type, std::uint32_t typeOid, Cell& cell, const DecodeContext& context);

// The value of a cell as the object of its class or, without a class, as PlainCellToVariant gives it.
Variant CellToVariant(const Cell& cell, const TFieldDesc& field);
