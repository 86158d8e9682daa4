#pragma once

#include <span>

#include "data/convert/ConverterManager.h"

// The converters between the common storage types. ConvertCopy.h tells where they find texts and bytes; the other types are
//
//   integers, dtSingle, dtFloat, dtCurrency   the plain value; dtExtended has no padding
//   dtBoolean                                 16 bits, -1 for true; anything but 0 is read as true
//   dtBCD, dtFMTBCD                           Currency, TBcd
//   dtDate, dtTime                            int32: the day number; the milliseconds of the day
//   dtDateTime                                double: day number x 86400000 + milliseconds
//   dtSQLTimeStamp, dtSQLTimeStampOffset      their records
//   dtVariant                                 a Variant
//
// Source and Dest may be the same place. A converter that reports a failure has stored nothing, or, with errors ignored, a cut,
// clamped or default value.
std::span<const TOnDemandConverter> GetDataConverters();
