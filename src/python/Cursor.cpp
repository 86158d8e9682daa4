/*
 * Runs statements for Python's cursor objects and keeps their results. A CursorObject owns a
 * native cursor while it is open; Detach() takes it away and strikes it from the connection's
 * list. An execution passes from the Python method through Execute(), which parses the text and
 * converts the values under the interpreter lock, to Run(), which sends them without that lock but
 * with the connection's mutex. The rows are read into records_, and a RowBuilder over them becomes
 * Rows. The state goes from new to prepared, to executed, and in the end to closed.
 */
#include "python/Cursor.h"

#include <structmember.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "python/Description.h"
#include "python/EarlyRows.h"
#include "python/ErrorHandler.h"
#include "python/TypeCasts.h"
#include "python/TypeDefinition.h"
#include "runtime/OnExit.h"
#include "runtime/Text.h"

using enum TPythonCursorState;
using enum TPythonCursorRowType;

namespace {

constexpr PgFieldOptions fieldOptions{.LongStrings = true, .OidAsInteger = true, .CursorAsString = true};

[[noreturn]] void RaiseClosed() { throw DbApiError(InterfaceError, "the cursor already closed"); }

}  // namespace

// Executing

TPythonPostgreSQLCursor::TPythonPostgreSQLCursor(std::shared_ptr<TPythonPostgreSQLConnection> connection, std::string name)
    : Connection(std::move(connection)),
      Name(std::move(name)),
      command_(*Connection->PgConnection()),
      records_(std::make_shared<RecordStorage>()) {
    command_.SetsOutputs = false;  // callproc takes them from the rows
}

void TPythonPostgreSQLCursor::CheckExecutable() const {
    if (State == psClosed) RaiseClosed();
    // Relies on the order of the states, in which executed and later ones come after prepared. A
    // named cursor whose statement has failed is still prepared, so it can be executed again.
    if (!Name.empty() && State > psPrepared) RaiseMisuse("named cursor can not be executed more than once");
}

// Checks before it clears, so a refused call keeps the old result. A statement that fails
// afterwards leaves no rows and a row count of -1.
void TPythonPostgreSQLCursor::Reset() {
    CheckExecutable();
    State = psPrepared;
    Rows = nullptr;
    RowCount = -1;
    RowNumber = 0;
    Description = nullptr;
}

std::shared_ptr<const ParsedSql> TPythonPostgreSQLCursor::Parse(std::string_view text, bool hasValues) const {
    auto& connection = *Connection->PgConnection();
    const auto markers = hasValues ? SqlMarkers::All : SqlMarkers::NotInBlocks;
    const auto parsed = connection.Texts.Find(text, markers, connection.HasEscapesInTexts());
    if (!connection.IsConsole()) return parsed;
    // The copy leaves the found object unchanged, which others may hold as well.
    const auto unknown = std::make_shared<ParsedSql>(*parsed);
    unknown->Type = TParsedSQLType::qtUnknown;  // and sent as it is
    return unknown;
}

std::optional<::InputSizes> TPythonPostgreSQLCursor::GetInputSizes() {
    // Copied first, since WithPgConnection() gives up the interpreter lock and another thread may
    // call setinputsizes() meanwhile. The codec settings are read anew at each execution, and not
    // at all without sizes.
    auto sizes = InputSizes;
    const auto getSettings = [](TPgSQLConnection& connection) { return connection.GetCodecSettings(); };
    if (sizes) sizes->Settings = Connection->WithPgConnection(getSettings);
    return sizes;
}

void TPythonPostgreSQLCursor::Execute(std::string_view text, PyObject* parameters, bool many) {
    Reset();
    // Null means that no values were given. An empty tuple counts as given, so the text is then
    // parsed with all markers.
    const auto statement = Parse(text, parameters != nullptr);
    ParamValues values = BindParams(statement->Params, parameters, many, GetInputSizes());
    // Repeats the check and the clearing: binding may run the program's own code, and reading the
    // settings gives up the interpreter lock, so the cursor may have been closed or executed in
    // between.
    Reset();
    // executemany() with an empty sequence sends nothing, yet counts as an execution, also for a
    // named cursor.
    if (many && values.Rows == 0) {
        RowCount = 0;
        LastRowId = 0;
        State = psExecuted;
        return;
    }
    // At least one run: where there are 0 rows of values, the statement is still to be sent once,
    // while three rows give 3.
    const int items = NarrowTo<int>(std::max<std::int64_t>(values.Rows, 1));
    Run(
        [&](TPgSQLCommand& command) {
            // This runs without the interpreter lock, so it must not touch Python objects.
            // Comparing the pointers spares SetSQL() when the command already holds this very
            // statement.
            if (command.GetParsedSQL() != statement) command.SetSQL(statement);
            for (std::size_t i = 0; i < values.Params.size(); ++i) {
                command.Params[static_cast<int>(i)].SetValueArray(std::move(values.Params[i]));
            }
        },
        items);
}

void TPythonPostgreSQLCursor::Run(FunctionRef<void(TPgSQLCommand&)> prepare, int items) {
    // Read now, while the interpreter lock is held; once `run` has begun, another thread may
    // change them.
    const bool wantsTuples = RowType == rtTuple;
    const std::size_t limit = Connection->Demand.GetLimit();
    std::shared_ptr<RowBuilder> early;
    std::shared_ptr<RecordStorage> rows;
    std::vector<TypeCast> casts;
    std::int64_t rowsAffected, lastRowId;
    // Leaves its results in the locals above. The members behind Python's attributes are set after
    // the interpreter lock is back, so no other thread sees half a result. If this throws, they
    // stay as Reset() left them.
    const auto run = [&](TPgSQLConnection& connection, WithoutPython& unlocked) {
        // The values of many rows are freed when the statement has run, whatever came of it.
        const OnExit freeValues([&] {
            if (items == 1) return;
            for (const auto& param : command_.Params) param->SetValueArray({});
        });
        prepare(command_);
        const ReusedMemory ofLastResult;
        Renew(records_);
        RowReader reader(connection, fieldOptions, records_);
        reader.Layout = &layout_;
        const bool hasCasts = Casts.Count() + connection.MapRules.Count() > 0;
        const bool hasOneResult = items == 1 && !command_.GetParsedSQL()->HasSeveralStatements;
        std::optional<EarlyRows> whileReading;
        // Rows may be built while they arrive just when they are plain tuples of one result.
        // Lists, dicts, casts, several items and texts with several statements take the other way,
        // where a RowBuilder is made after the statement has run.
        if (wantsTuples && !hasCasts && hasOneResult) whileReading.emplace(reader, records_, unlocked, early, limit);
        command_.Execute(reader, items);
        rowsAffected = command_.GetRowsAffected();
        lastRowId = command_.GetLastOID();
        // No columns, so `rows` stays empty and the count of affected rows is used: an UPDATE of 5
        // rows gives 5. A SELECT that finds nothing does have columns, and its count of 0 comes
        // from Rows.
        if (!reader.HasFields) return;
        rows = records_;
        if (!hasCasts) return;
        // One cast for each column, in the order of the columns, made from the cursor's rules and
        // the connection's while the mutex is held.
        for (const auto& field : rows->Fields) {
            casts.emplace_back(static_cast<const TPgSQLFieldDesc&>(*field), Casts, connection.MapRules);
        }
    };
    Connection->WithPgConnection(run);
    // The early builder counts only if it was made over this very storage; otherwise a new one
    // takes the records and the casts. The interpreter lock is held again here.
    if (rows) Rows = early && early->IsOf(rows) ? early : std::make_shared<RowBuilder>(rows, std::move(casts));
    RowCount = Rows ? Rows->Count() : rowsAffected;
    RowNumber = 0;
    LastRowId = lastRowId;
    State = psExecuted;
}

// The Python object

namespace {

CursorObject& Of(PyObject* self) { return *reinterpret_cast<CursorObject*>(self); }

// Repr() uses the state as the index, so the names must keep the order of TPythonCursorState.
constexpr const char* stateNames[] = {"NEW", "PREPARED", "EXECUTED", "FETCHING", "FETCHED", "CLOSED"};

// Takes what belongs to an open cursor from it.
std::shared_ptr<TPythonPostgreSQLCursor> Detach(CursorObject& cursor) {
    // With Native emptied first, a second call does nothing and returns null. The state tells a
    // method that still holds the native cursor that it has been closed.
    auto native = std::exchange(cursor.Native, nullptr);
    if (native) {
        native->State = psClosed;
        native->Connection->Cursors.erase(&cursor);
    }
    return native;
}

PyObject* New(PyTypeObject* type, PyObject*, PyObject*) {
    return Guard([&] {
        // tp_alloc knows nothing of C++ members, so they are constructed here, as Dealloc()
        // destroys them even if __init__ was never called. Until Init() has run, Native is empty
        // and the cursor counts as closed.
        PyRef self = Check(type->tp_alloc(type, 0));
        std::construct_at(&Of(self.Get()).Native);
        std::construct_at(&Of(self.Get()).LastColumns);
        return self;
    });
}

int Init(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        PyObject* connection;
        PyObject* name = nullptr;
        ReadArguments(args, keywords, "O!|O", {"conn", "name"}, &ConnectionType, &connection, &name);
        const auto owner = GetOpenConnection(connection);
        owner->CheckOpen();
        // Made before the old native cursor is closed, so a repeated __init__ that fails up to
        // here leaves the cursor as it was.
        auto native = std::make_shared<TPythonPostgreSQLCursor>(owner, PyObjectToString(name));
        CloseCursor(Of(self));
        // CloseCursor() may just have kept the columns of the old result, which do not belong to
        // the new cursor.
        Of(self).LastColumns.reset();
        // Must follow CloseCursor(), which strikes this object from the old connection's list: if
        // both connections are the same, the other order would remove the new entry.
        owner->Cursors.insert(&Of(self));
        Of(self).Native = std::move(native);
        Of(self).ArraySize = 1;
        SetMember(Of(self).Connection, PyRef::Borrow(connection));
        return 0;
    });
}

// The program may have made the cursor an attribute of its connection.
int Traverse(PyObject* self, visitproc visit, void* arg) {
    Py_VISIT(Of(self).Connection);
    return 0;
}

void Dealloc(PyObject* self) {
    // The order matters: the collector must not visit an object that is being taken apart, and
    // Detach() has to remove the raw pointer from the connection's list while Native still leads
    // there.
    PyObject_GC_UnTrack(self);
    PyObject_ClearWeakRefs(self);
    Detach(Of(self));
    std::destroy_at(&Of(self).Native);
    std::destroy_at(&Of(self).LastColumns);
    Py_XDECREF(Of(self).Connection);
    Py_TYPE(self)->tp_free(self);
}

PyObject* Repr(PyObject* self) {
    const auto state = Of(self).Native ? Of(self).Native->State : psClosed;
    return PyUnicode_FromFormat("<cursor object at %p; cursor state: %s>", self, stateNames[static_cast<int>(state)]);
}

// Executing

std::shared_ptr<TPythonPostgreSQLCursor> GetCursorToExecute(PyObject* self) {
    auto cursor = GetOpenCursor(self);
    cursor->CheckExecutable();
    return cursor;
}

// The statement or name that comes first among the arguments, without the blanks around it.
std::string_view GetOperation(PyObject* args, const char* missing, const char* invalid) {
    if (PyTuple_GET_SIZE(args) == 0) RaiseMisuse(missing);
    PyObject* operation = PyTuple_GET_ITEM(args, 0);
    // Anything but a str becomes an empty text and is refused like one of blanks; `"  SELECT 1 "`
    // gives `SELECT 1`. The view points into the argument, so it must not outlive `args`.
    const std::string_view text = PyUnicode_Check(operation) ? Trim(GetText(operation)) : std::string_view();
    if (text.empty()) RaiseMisuse(invalid);
    return text;
}

// What follows the first argument: the values as one object, or several of them.
PyRef GetParameters(PyObject* args) {
    // `execute(sql, (1, 2))` passes the tuple itself and `execute(sql, 1, 2)` a slice with the
    // same values. `execute(sql)` gives null, which Execute() tells apart from an empty tuple.
    // GetOperation() has to come first, as it refuses empty arguments.
    switch (PyTuple_GET_SIZE(args)) {
        case 1:
            return nullptr;
        case 2:
            return PyRef::Borrow(PyTuple_GET_ITEM(args, 1));
        default:
            return Check(PyTuple_GetSlice(args, 1, PyTuple_GET_SIZE(args)));
    }
}

PyObject* Execute(PyObject* self, PyObject* args) {
    return Guard([&] {
        const auto cursor = GetCursorToExecute(self);
        // Set before the text is checked: if that is refused, the attribute would otherwise go on
        // describing the rows of the previous statement. Reset() clears it again for the new one.
        cursor->Description = PyRef::Borrow(Py_None);
        const std::string_view text = GetOperation(args, "no query specified", "invalid query specified");
        cursor->Execute(text, GetParameters(args).Get(), false);
        return PyRef::Borrow(self);
    });
}

PyObject* ExecuteMany(PyObject* self, PyObject* args) {
    return Guard([&] {
        const auto cursor = GetCursorToExecute(self);
        PyObject *operation, *rows;
        ReadArguments(args, "OO", &operation, &rows);
        cursor->Description = PyRef::Borrow(Py_None);
        constexpr const char* empty = "cannot execute a cursor with an empty query";
        cursor->Execute(GetOperation(args, empty, empty), rows, true);
        return PyRef::Borrow(self);
    });
}

PyObject* CallProc(PyObject* self, PyObject* args) {
    return Guard([&] {
        const auto cursor = GetCursorToExecute(self);
        cursor->Description = PyRef::Borrow(Py_None);
        const std::string_view name = GetOperation(args, "no procedure specified", "invalid procedure specified");
        return cursor->CallProc(name, GetParameters(args).Get());
    });
}

PyObject* SetInputSizes(PyObject* self, PyObject* args) {
    return Guard([&] {
        const auto cursor = GetOpenCursor(self);
        const Py_ssize_t count = PyTuple_GET_SIZE(args);
        // `setinputsizes((int, 10))` means the same as `setinputsizes(int, 10)`; a list as the
        // first argument is not unpacked.
        PyObject* sizes = count > 0 && PyTuple_Check(PyTuple_GET_ITEM(args, 0)) ? PyTuple_GET_ITEM(args, 0) : args;
        cursor->InputSizes = count > 0 ? std::optional(ReadInputSizes(sizes)) : std::nullopt;
    });
}

PyObject* SetOutputSize(PyObject* self, PyObject* args) {
    return Guard([&] {
        GetOpenCursor(self);
        int size, column;
        ReadArguments(args, "i|i", &size, &column);
    });
}

PyObject* Close(PyObject* self, PyObject*) {
    return Guard([&] {
        // A second close() raises, because the first has emptied Native. Where Native is still
        // there but the connection counts as closed, the call changes nothing.
        if (!Of(self).Native) RaiseClosed();
        if (!Of(self).Native->Connection->IsClosed()) CloseCursor(Of(self));  // else any number of times, too
    });
}

PyObject* AddTypeCast(PyObject* self, PyObject* args) {
    return Guard([&] {
        const auto cursor = GetOpenCursor(self);
        AddTypeCasts(*cursor->Connection, cursor->Casts, args);
    });
}

PyObject* ClearTypeCast(PyObject* self, PyObject*) {
    return Guard([&] {
        const auto cursor = GetOpenCursor(self);
        // Nothing is sent. Taking the connection keeps the rules from changing while Run() reads
        // them in another thread without the interpreter lock.
        cursor->Connection->WithPgConnection([&](TPgSQLConnection&) { cursor->Casts.Clear(); });
    });
}

// Attributes

// Most programs never look at the description, so it is made when somebody asks.
PyObject* GetDescription(PyObject* self, void*) {
    return Guard([&] {
        const auto cursor = Of(self).Native;
        // A closed cursor still describes its last rows, by the columns that CloseCursor() has
        // kept.
        if (!cursor) {
            const auto columns = Of(self).LastColumns;  // __init__ may open the cursor again meanwhile
            return columns ? NewDescription(*columns) : PyRef::Borrow(Py_None);
        }
        // Null means not made yet, while None is an answer and is returned as it is.
        if (cursor->Description) return cursor->Description;
        const auto rows = cursor->Rows;
        if (!rows) return PyRef::Borrow(Py_None);
        const PyRef description = NewDescription(rows->GetColumns());
        if (cursor->Rows == rows) cursor->Description = description;  // else the collector has run code that executed something
        return description;
    });
}

PyObject* GetConnection(PyObject* self, void*) {
    return PyRef::Borrow(Of(self).Connection ? Of(self).Connection : Py_None).Release();
}

// None before the first execution, and once the cursor is closed.
template <auto Number> PyObject* GetNumber(PyObject* self, void*) {
    const auto& cursor = Of(self).Native;
    if (!cursor || cursor->State == psNew) return PyRef::Borrow(Py_None).Release();
    return PyLong_FromLongLong((*cursor).*Number);
}

PyObject* GetRowCount(PyObject* self, void*) {
    const auto& cursor = Of(self).Native;
    // DB API 2.0 uses -1 where no number of rows is known; a closed cursor answers so instead of
    // raising.
    return PyLong_FromLongLong(cursor ? cursor->RowCount : -1);
}

struct RowTypeName {
    std::string_view Name;
    PyTypeObject* Type;
};
// By TPythonCursorRowType.
constexpr RowTypeName rowTypes[] = {{"tuple", &PyTuple_Type}, {"list", &PyList_Type}, {"dict", &PyDict_Type}};

PyObject* GetRowType(PyObject* self, void*) {
    const auto& cursor = Of(self).Native;
    const auto& type = rowTypes[static_cast<int>(cursor ? cursor->RowType : rtTuple)];
    return PyRef::Borrow(reinterpret_cast<PyObject*>(type.Type)).Release();
}

int SetRowType(PyObject* self, PyObject* value, void*) {
    return Guard([&] {
        const auto cursor = GetOpenCursor(self);
        // `dict`, `"dict"` and `" Dict "` are all taken, as a class goes by its name. `value` is
        // null when the program deletes the attribute.
        const bool isType = value && PyType_Check(value);
        const std::string name = isType ? reinterpret_cast<PyTypeObject*>(value)->tp_name : PyObjectToString(value);
        const auto found = std::ranges::find_if(rowTypes, [&](const auto& type) { return EqualsNoCase(type.Name, Trim(name)); });
        if (found == std::end(rowTypes)) RaiseMisuse("invalid row type");
        // The position in rowTypes is the enumerator, so both must keep the same order.
        cursor->RowType = static_cast<TPythonCursorRowType>(found - rowTypes);
        return 0;
    });
}

PyGetSetDef attributes[] = {{"description", GetDescription, nullptr,
                             "A read-only attribute that describes the columns in the rowset of the last\r\n"
                             "statement, a sequence of `description` objects. `None` when it returns no rows."},
                            {"connection", GetConnection, nullptr,
                             "A read-only attribute that specifies the `connection` object\r\n"
                             "to which the cursor belongs."},
                            {"rownumber", GetNumber<&TPythonPostgreSQLCursor::RowNumber>, nullptr,
                             "A read-only attribute that specifies the index of the next row to fetch, from 0."},
                            {"rowcount", GetRowCount, nullptr,
                             "A read-only attribute that specifies the number of rows that the last\r\n"
                             "statement returned or affected."},
                            {"lastrowid", GetNumber<&TPythonPostgreSQLCursor::LastRowId>, nullptr,
                             "This read-only attribute is provided for compatibility with DB API 2.0.\r\n"
                             "It holds the OID of the last inserted row, when it has one. To learn the key of a\r\n"
                             "new row, write `INSERT ... RETURNING id` and fetch it."},
                            {"rowtype", GetRowType, SetRowType,
                             "A read/write attribute that specifies the type of rows fetched with\r\n"
                             "the `fetch*()` methods: `tuple`, `list`, or `dict`."},
                            {}};

PyMemberDef members[] = {{"arraysize", T_INT, offsetof(CursorObject, ArraySize), 0,
                          "A read/write attribute that specifies the number of rows to fetch at a time\r\n"
                          "with `fetchmany()`."},
                         {}};

PyMethodDef methods[] = {
    {"callproc", CallProc, METH_VARARGS,
     "callproc($self, procname, /, *parameters)\n--\n\n"
     "Calls a function or procedure, whose name may have its schema in front.\r\n"
     "\r\n"
     "Returns a tuple of the parameters as they are after the call. The result of a function stands\r\n"
     "in front of them, unless it is nothing, or rows, which are fetched as those of `execute()`."},
    {"setinputsizes", SetInputSizes, METH_VARARGS,
     "setinputsizes($self, /, *sizes)\n--\n\n"
     "Predefines the types of parameters for the further call to the `execute*()`\r\n"
     "methods. Each item is a Python type, `None`, or an `int` for a text. They count for every\r\n"
     "statement until the next call; without arguments it forgets them.\r\n"
     "\r\n"
     "A value becomes the type that is named for it, or is refused. A text is read as the\r\n"
     "server reads a constant."},
    {"execute", Execute, METH_VARARGS,
     "execute($self, operation, /, *parameters)\n--\n\n"
     "Runs a statement and returns the cursor.\r\n"
     "\r\n"
     "Where the statement has `:name` or `?`, the values follow: as a tuple, a list, or a dict with\r\n"
     "the names of the markers and no others. PostgreSQL's own operator `?` is written `\\?`. Several\r\n"
     "statements in one text take no values.\r\n"
     "\r\n"
     "Beside a column, compared with it or put into it, a value takes the column's type. Anywhere\r\n"
     "else it is what its constant in SQL is. It is never a name: `ORDER BY :v` sorts by nothing.\r\n"
     "\r\n"
     "`Decimal`, `UUID`, `timedelta`, lists, dicts, `bytearray`, and integers of NumPy or beyond 64\r\n"
     "bits are refused, and the error says what to pass instead. For a list, write one marker for\r\n"
     "each value: `\"... WHERE id IN (\" + \", \".join(\"?\" * len(ids)) + \")\"`."},
    {"executemany", ExecuteMany, METH_VARARGS,
     "executemany($self, operation, seq_of_parameters, /)\n--\n\n"
     "Runs a statement once for each item of a sequence of parameters, and returns the cursor.\r\n"
     "\r\n"
     "All of them take effect, or none. This is the fast way to load many rows."},
    {"close", Close, METH_NOARGS,
     "close($self, /)\n--\n\n"
     "Closes the cursor."},
    {"fetchone", FetchOne, METH_NOARGS,
     "fetchone($self, /)\n--\n\n"
     "Fetches the next row. Returns `None` when there are no more rows."},
    FunctionOf("fetchmany", FetchMany,
               "fetchmany($self, /, size=0)\n--\n\n"
               "Fetches the next rows, by default as many as `arraysize` says. Returns a list,\r\n"
               "which is empty when there are no more rows."),
    {"fetchall", FetchAll, METH_NOARGS,
     "fetchall($self, /)\n--\n\n"
     "Fetches all remaining rows. Returns a list."},
    {"next", Next, METH_NOARGS,
     "next($self, /)\n--\n\n"
     "Fetches the next row. Raises `StopIteration` when there are no more rows."},
    FunctionOf("scroll", Scroll,
               "scroll($self, /, value, mode='relative')\n--\n\n"
               "Moves the cursor in the rowset to another row: by `value` rows, or with\r\n"
               "the mode \"absolute\" to the row with the index `value`. Returns the cursor."),
    {"setoutputsize", SetOutputSize, METH_VARARGS,
     "setoutputsize($self, size, column=0, /)\n--\n\n"
     "This method is provided for compatibility with DB API 2.0.\r\n"
     "It does nothing."},
    {"addtypecast", AddTypeCast, METH_VARARGS,
     "addtypecast($self, column, type=None, /)\n--\n\n"
     "Defines a data type cast rule to use when fetching data from the cursor.\r\n"
     "\r\n"
     "Takes the same arguments as the method of the connection."},
    {"cleartypecast", ClearTypeCast, METH_NOARGS,
     "cleartypecast($self, /)\n--\n\n"
     "Removes all data type cast rules defined for the cursor.\r\n"
     "\r\n"
     "Rules of the connection stay."},
    {},
};

constexpr HelpText doc = R"(Runs statements and fetches their rows, which are all in memory after `execute()`, also when the
cursor has a name. The `cursor()` method of a connection makes one.

    for name, moons in cursor.execute("SELECT * FROM planets WHERE moons > :least", (0,)):
        print(name, moons)

VALUES

Values arrive as Python's own types. PostgreSQL's `numeric`, `bytea`, geometric and vector
types have types of this module; `addtypecast()` turns them into others. JSON, arrays,
intervals, and whatever else Python has no type for, arrive as the server's text, and a UUID as
a text in braces. `money` is a `float`, or a `numeric` where that has too few digits.

A `timestamptz` has the offset from UTC that this machine had when the program began, so in
winter a summer time is shown an hour off, though the instant is right. `astimezone()` gives
the local time of that date. A `datetime` without a zone counts as this machine's time where it
is stored in a `timestamptz` column or compared with one. Where the statement also has one
elsewhere, as in `at < :day + interval '1 day'`, the time zone of the session counts for all that
it compares: run `SET TIME ZONE` once when it is another one, or pass datetimes with a zone. These
keep their clock time in a column of type `timestamp`.

An infinite date, and one that is not within the years 1 to 9999, raises `ValueError` when it
is fetched. That is no `postgresql.Error`.)";

}  // namespace

// Returns a copy of the pointer, which keeps the native cursor alive for as long as the caller
// holds it, even if other code closes the cursor meanwhile.
std::shared_ptr<TPythonPostgreSQLCursor> GetOpenCursor(PyObject* cursor) {
    if (!Of(cursor).Native) RaiseClosed();
    const auto& connection = Of(cursor).Native->Connection;
    if (connection->IsClosed()) connection->CheckOpen();  // not in a child process, which may fetch what its parent has read
    return Of(cursor).Native;
}

void CloseCursor(CursorObject& cursor) {
    // The columns are taken while `native` still holds the rows. Dealloc() calls Detach() alone,
    // as nobody can ask for a description after it.
    const auto native = Detach(cursor);
    if (native && native->Rows) cursor.LastColumns = native->Rows->GetColumns();
}

// Py_TPFLAGS_HAVE_GC goes with Traverse() and the untracking in Dealloc(). A cursor is its own
// iterator, so two loops over it share one position.
PyTypeObject CursorType = {
    .ob_base = TypeHead,
    .tp_name = "cursor",
    .tp_basicsize = sizeof(CursorObject),
    .tp_dealloc = Dealloc,
    .tp_repr = Repr,
    .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE | Py_TPFLAGS_HAVE_GC,
    .tp_doc = doc,
    .tp_traverse = Traverse,
    .tp_weaklistoffset = offsetof(CursorObject, WeakReferences),
    .tp_iter = PyObject_SelfIter,
    .tp_iternext = IterNext,
    .tp_methods = methods,
    .tp_members = members,
    .tp_getset = attributes,
    .tp_init = Init,
    .tp_new = New,
};
