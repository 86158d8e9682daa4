/*
 * Tells kinds of SQL statement apart in one byte, with kinds of their own for RETURNING, INTO and
 * ON CONFLICT.
 */
#pragma once

#include <cstdint>

enum class TParsedSQLType : std::uint8_t {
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
    qtInsertOnConflictReturning,
    qtCopyIn,
    qtCopyOut,
    qtMerge,
};
