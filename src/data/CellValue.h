#pragma once

#include "data/RecordStorage.h"
#include "runtime/Variant.h"

// The value of a cell whose type is in DataTypes.h; Null for null. Raises "Cannot convert type" for other types.
Variant GetDataAsVariant(const Cell& cell, TDataType type);

// A text with CR LF where it has LF, or the reverse; any other value as it is.
Variant ConvertEOL(const Variant& value);
Variant RemoveCR(const Variant& value);
Variant TrimText(const Variant& value);  // without the blanks at its end
