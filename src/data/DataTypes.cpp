#include "data/DataTypes.h"

DataTypeInfo GetDataTypeInfo(TDataType type) {
    switch (type) {
        case dtUnknown:
            return {CellKind::None, false, false};
        case dtString:
        case dtHeapString:
        case dtWideString:
        case dtHeapWideString:
        case dtFixedChar:
        case dtFixedWideChar:
        case dtBytes:
        case dtVarBytes:
        case dtHeapVarBytes:
        case dtGuid:
            return {CellKind::Slice, true, false};
        case dtFMTBCD:
        case dtExtended:
        case dtBytesRef:
        case dtCursor:
            return {CellKind::Slice, false, false};
        case dtBlob:
        case dtMemo:
        case dtWideMemo:
            return {CellKind::Slice, false, true};
        case dtVariant:
        case dtObject:
        case dtArray:
            return {CellKind::Object, false, false};
        default:
            return {CellKind::Inline, false, false};
    }
}

int GetFieldDataSize(TDataType type, int length) {
    switch (static_cast<std::uint16_t>(type)) {
        case dtString:
            return length + 3;
        case dtWideString:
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
        case 252:  // times of day of the Python layer
            return 16;
        case 251:
            return 12;
        case dtSQLTimeStampOffset:
            return 20;
        case dtFMTBCD:
            return 34;
        case dtGuid:
            return 41;
        default:
            return 8;
    }
}
