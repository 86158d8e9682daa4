#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pg/statement/Command.h"
#include "pg/statement/RowReader.h"
#include "pg/values/TypeCodes.h"
#include "python/Connection.h"
#include "python/CursorBind.h"
#include "python/PyRef.h"
#include "python/RowBuilder.h"
#include "runtime/FunctionRef.h"

enum class TPythonCursorState : std::uint8_t { psNew, psPrepared, psExecuted, psFetching, psFetched, psClosed };

// What a cursor does and knows. Its members belong to the interpreter lock, unless a comment says otherwise. A thread that works
// with this object holds a shared_ptr to it, so that another thread may close the cursor meanwhile.
class TPythonPostgreSQLCursor {
public:
    TPythonPostgreSQLCursor(std::shared_ptr<TPythonPostgreSQLConnection> connection, std::string name);

    const std::shared_ptr<TPythonPostgreSQLConnection> Connection;
    const std::string Name;
    TPythonCursorState State = TPythonCursorState::psNew;
    TPythonCursorRowType RowType = TPythonCursorRowType::rtTuple;
    std::optional<::InputSizes> InputSizes;
    TVkMapRules Casts{PgDBTypeInfos};  // count from the next execution on; belong to the connection's mutex

    // The last execution
    std::shared_ptr<RowBuilder> Rows;  // nothing when the statement returns none
    std::int64_t RowCount = -1;
    std::int64_t RowNumber = 0;  // of the row that the next fetch returns
    std::int64_t LastRowId = 0;
    PyRef Description;  // of Rows, once somebody has asked for it

    // Runs the statement with the values that a program has passed, nullptr for none. `many`: once for each item.
    void Execute(std::string_view text, PyObject* parameters, bool many);
    // Calls a stored procedure, and returns its parameters afterwards, None when it has none. In CursorCall.cpp.
    PyRef CallProc(std::string_view name, PyObject* parameters);

    // Raises when the cursor has been closed, or has a name and has been executed.
    void CheckExecutable() const;

private:
    // Forgets the last execution. Called before the values are read and once more behind that, since the program's code that has
    // run meanwhile may have used this cursor.
    void Reset();
    std::shared_ptr<const ParsedSql> Parse(std::string_view text, bool hasValues) const;
    // For the next values. It is a copy: the program's code that runs while they are read may declare others.
    std::optional<::InputSizes> GetInputSizes();
    // Runs the command after `prepare` has filled it, without the interpreter lock.
    void Run(FunctionRef<void(TPgSQLCommand&)> prepare, int items);

    // These belong to the connection's mutex.
    TPgSQLCommand command_;
    std::shared_ptr<RecordStorage> records_;  // of the last result: the next run frees them without the interpreter lock
    RowLayout layout_;                        // of the same
};

struct CursorObject {
    PyObject_HEAD PyObject* Connection;
    PyObject* WeakReferences;
    int ArraySize;
    std::shared_ptr<TPythonPostgreSQLCursor> Native;       // empty when closed
    std::optional<std::vector<ResultColumn>> LastColumns;  // of the last result, once the cursor is closed
};
extern PyTypeObject CursorType;

// Any number of times. No Python code runs and no object is made, so the cursor may be one that is being freed.
void CloseCursor(CursorObject& cursor);

// Raises "the cursor already closed", or "connection is closed" for one of a lost connection.
std::shared_ptr<TPythonPostgreSQLCursor> GetOpenCursor(PyObject* cursor);

// The fetch methods, in CursorFetch.cpp
PyObject* FetchOne(PyObject* self, PyObject*);
PyObject* FetchMany(PyObject* self, PyObject* args, PyObject* keywords);
PyObject* FetchAll(PyObject* self, PyObject*);
PyObject* Next(PyObject* self, PyObject*);
PyObject* IterNext(PyObject* self);
PyObject* Scroll(PyObject* self, PyObject* args, PyObject* keywords);
