/*
 * Maps a storage type to its reported size, which depends on the length only for dtString,
 * dtWideString, dtBytes and dtVarBytes.
 */
#include "data/DataTypes.h"

int GetFieldDataSize(TDataType type, int length) {
    switch (type) {
        case dtString:
            return length + 3;
        case dtWideString:
            // A length of 10 gives 24 here and 13 for dtString.
            return 2 * length + 4;
        case dtBytes:
        case dtVarBytes:
            return length + 2;
        case dtInt8:
        case dtInt16:
        case dtUInt8:
        case dtUInt16:
        case dtBoolean:
            return 2;
        case dtInt32:
        case dtUInt32:
        case dtSingle:
            return 4;
        case dtHeapString:
        case dtHeapWideString:
        case dtHeapVarBytes:
        case dtExtended:
            return 10;
        case dtSQLTimeStamp:
        case dtPythonTimeStampTime:
            return 16;
        case dtPythonTime:
            return 12;
        case dtSQLTimeStampOffset:
            return 20;
        case dtFMTBCD:
            return 34;
        case dtGuid:
            return 41;
        // Takes in dates and 64-bit integers, but also dtFixedChar of whatever length and unknown
        // codes.
        default:
            return 8;
    }
}
