#pragma once

#include "data/convert/ConverterManager.h"
#include "data/convert/DBTypeInfos.h"

// The column types that mapping rules may name, with the names that descriptions show.
extern const TDBTypeInfos PgDBTypeInfos;

// All converters: between the common storage types, and from those of the server. A value of a server's type is found in the
// Cell that Source points at; its code is the type's own, so that a time with time zone is dtPgTimeTZ. The times of day of the
// Python layer are a TSQLTimeStamp whose date does not matter.
const TConverterManager& GetPgConverters();
