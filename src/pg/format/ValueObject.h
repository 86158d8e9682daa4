#pragma once

#include "data/FieldDesc.h"
#include "data/RecordStorage.h"
#include "data/SharedObject.h"
#include "runtime/Variant.h"

// Objects of the classes in pg/values, for those who want more than a cell.

// A null value of the class that stands for the type; nullptr when none does, as for integers and texts.
Ref<TVkSharedObject> NewValueObject(TDataType type);

// The value of a cell as such an object; nullptr for null, and where no class stands for the type.
Ref<TVkSharedObject> CellToObject(const Cell& cell, TDataType type, std::uint16_t subType);

// The same, and any other value as what it is.
Variant CellToVariant(const Cell& cell, const TFieldDesc& field);
