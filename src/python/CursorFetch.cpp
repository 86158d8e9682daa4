/*
 * Serves a cursor's fetch methods, its iteration and its scrolling from the result that the cursor
 * holds. They first obtain an open, executed cursor with rows, then work from RowNumber, the index
 * of the next row. SetPosition keeps RowNumber and State in step. A single row is passed before it
 * is built, a block only after it has been built whole. Both kinds of fetch report to the
 * connection's Demand how many rows were taken at once.
 */
#include <algorithm>

#include "python/Cursor.h"
#include "python/ErrorHandler.h"
#include "runtime/Text.h"

using enum TPythonCursorState;

namespace {

// Callers may use Rows without a check for null. The comparison relies on the order of the states:
// those up to psPrepared come before execution.
std::shared_ptr<TPythonPostgreSQLCursor> GetCursorToFetch(PyObject* self) {
    auto cursor = GetOpenCursor(self);
    if (cursor->State <= psPrepared) RaiseMisuse("cannot fetch from a cursor which is not executed yet");
    if (!cursor->Rows) RaiseMisuse("the cursor does not return rows");
    return cursor;
}

// With three rows, position 2 still leaves one to fetch, and position 3 means psFetched. An empty
// result is psFetched at position 0.
void SetPosition(TPythonPostgreSQLCursor& cursor, Py_ssize_t position) {
    cursor.RowNumber = position;
    cursor.State = position < cursor.Rows->Count() ? psFetching : psFetched;
}

// The next row, or nothing behind the last one. A row with a value that Python refuses is passed over.
PyRef FetchRow(PyObject* self) {
    const auto cursor = GetCursorToFetch(self);
    const auto rows = cursor->Rows;  // A garbage collection may run the program's code, which may use the cursor.
    const Py_ssize_t position = cursor->RowNumber;
    if (position >= rows->Count()) return nullptr;
    // Has to come before BuildRow, which may throw: otherwise the next fetch would meet the same
    // bad row again, and a loop over the cursor could not get past it.
    SetPosition(*cursor, position + 1);
    cursor->Connection->Demand.Fetched(position, 1);
    return Check(rows->BuildRow(position, cursor->RowType));
}

// At most `count` rows. When one of them fails, none has been fetched.
PyRef FetchRows(TPythonPostgreSQLCursor& cursor, Py_ssize_t count) {
    const auto rows = cursor.Rows;
    const Py_ssize_t first = cursor.RowNumber;
    // With 10 rows and 8 fetched, a count of 5 becomes 2. At the end it becomes 0, which gives an
    // empty list. The count passed in must not be negative, as clamp needs ordered bounds.
    count = std::clamp<Py_ssize_t>(rows->Count() - first, 0, count);
    PyRef list = Check(rows->BuildRows(first, count, cursor.RowType));
    // Code that ran while the rows were built may have executed the cursor anew. The position then
    // belongs to another result and is left alone.
    if (cursor.Rows == rows) SetPosition(cursor, first + count);
    cursor.Connection->Demand.Fetched(first, count);
    return list;
}

}  // namespace

PyObject* FetchOne(PyObject* self, PyObject*) {
    return Guard([&] {
        PyRef row = FetchRow(self);
        return row ? row : PyRef::Borrow(Py_None);
    });
}

PyObject* IterNext(PyObject* self) {
    // A null result without an error is how an iterator slot tells Python of the end.
    return Guard([&] { return FetchRow(self); });
}

PyObject* Next(PyObject* self, PyObject*) {
    return Guard([&] {
        PyRef row = FetchRow(self);
        // An ordinary method may not return null without an error, so the end needs an explicit
        // StopIteration here.
        if (!row) PyErr_SetObject(PyExc_StopIteration, self);
        return row;
    });
}

PyObject* FetchMany(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        int size = 0;
        ReadArguments(args, keywords, "|i", {"size"}, &size);
        const auto cursor = GetCursorToFetch(self);
        // A size of 0, given or left out, stands for the cursor's array size, which is raised to
        // at least 1 and stored back. A negative size fetches one row.
        if (size == 0) {
            int& arraySize = reinterpret_cast<CursorObject*>(self)->ArraySize;
            arraySize = std::max(arraySize, 1);
            size = arraySize;
        }
        return FetchRows(*cursor, std::max(size, 1));
    });
}

PyObject* FetchAll(PyObject* self, PyObject*) {
    return Guard([&] {
        const auto cursor = GetCursorToFetch(self);
        // The full count is only an upper bound: after 4 of 10 rows, FetchRows cuts it to 6.
        return FetchRows(*cursor, cursor->Rows->Count());
    });
}

PyObject* Scroll(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        int value;
        const char* mode = "relative";
        ReadArguments(args, keywords, "i|s", {"value", "mode"}, &value, &mode);
        const auto cursor = GetCursorToFetch(self);
        const bool isAbsolute = EqualsNoCase(mode, "absolute");
        if (!isAbsolute && !EqualsNoCase(mode, "relative")) RaiseMisuse("invalid scroll mode");

        // From row 5, a relative value of -2 leads to 3, and the next fetch returns the row with
        // index 3. With 10 rows a target of 10 is refused, so scrolling cannot go behind the last
        // row. A refused target leaves the position as it was.
        const std::int64_t target = isAbsolute ? value : cursor->RowNumber + value;
        // Before the first row is always a place to be, even when there is none.
        if (target != 0 && (target < 0 || target >= cursor->Rows->Count())) RaisePython(PyExc_IndexError, "invalid scroll value");
        SetPosition(*cursor, target);
        return PyRef::Borrow(self);
    });
}
