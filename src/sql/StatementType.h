#pragma once

#include <cstdint>

enum class TParsedSQLType : std::uint8_t {
    qtUnparsed,
    qtUnknown,
    qtSelect,
    qtCursor,
    qtInsert,
    qtUpdate,
    qtDelete,
    qtInsertReturning,
    qtUpdateReturning,
    qtExecuteBlock,
    qtCreate,
    qtDrop,
    qtCallProc,
    qtSelectProc,
    qtSelectInto,
    qtDeleteReturning,
    qtInsertOnConflict,
    qtUpdateOrInsert,
    qtInsertOnConflictReturning,
    qtCopyIn,
    qtCopyOut,
    qtMerge,
};
