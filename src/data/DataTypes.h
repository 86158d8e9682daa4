#pragma once

#include <cstdint>

// The storage type of a field or parameter: the one vocabulary of records, converters, mapping rules and the Python layer.
// Providers add codes from 100 on; 43 to 54 are vectors (Vector.h).
enum TDataType : std::uint16_t {
    dtUnknown = 0,
    dtString = 1,
    dtHeapString = 2,
    dtWideString = 3,
    dtHeapWideString = 4,
    dtFixedChar = 5,
    dtFixedWideChar = 6,
    dtInt8 = 7,
    dtInt16 = 8,
    dtInt32 = 9,
    dtInt64 = 10,
    dtUInt8 = 11,
    dtUInt16 = 12,
    dtUInt32 = 13,
    dtUInt64 = 14,
    dtSingle = 15,
    dtFloat = 16,
    dtExtended = 17,
    dtCurrency = 18,
    dtBCD = 19,
    dtFMTBCD = 20,
    dtDate = 21,
    dtTime = 22,
    dtDateTime = 23,
    dtSQLTimeStamp = 24,
    dtSQLTimeStampOffset = 25,
    dtBoolean = 26,
    dtBytes = 27,
    dtVarBytes = 28,
    dtBytesRef = 29,
    dtHeapVarBytes = 30,
    dtBlob = 31,
    dtMemo = 32,
    dtWideMemo = 33,
    dtVariant = 34,
    dtObject = 35,
    dtArray = 37,
    dtGuid = 39,
    dtCursor = 40,
    dtPythonTime = 251,           // the times of day
    dtPythonTimeStampTime = 252,  // of the Python layer
};

// The reported size of a field: what `internal_size` of a column says. Nothing is addressed by it.
int GetFieldDataSize(TDataType type, int length);
