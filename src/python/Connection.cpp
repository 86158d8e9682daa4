/*
 * Gives Python its connection object, with a native holder of the session behind it. New makes an
 * object without a session; Init reads the parameters and puts in a TPythonPostgreSQLConnection,
 * which leases a session from a pool or opens one. Methods get that holder from GetOpenConnection,
 * and commit, rollback and the autocommit setter reach the session through WithPgConnection.
 * Closing empties Native first, then closes the cursors and gives the session back or disconnects
 * it; Dealloc does this for an object that was never closed. Failures are thrown and become Python
 * errors in Guard.
 */
#include "python/Connection.h"

#include <structmember.h>

#include <memory>

#include "net/Socket.h"
#include "python/ConnectionString.h"
#include "python/Cursor.h"
#include "python/ErrorHandler.h"
#include "python/PreparedPassword.h"
#include "python/PythonSequence.h"
#include "python/TypeCasts.h"
#include "python/TypeDefinition.h"
#include "tunnel/Transports.h"

// The session

namespace {

std::shared_ptr<TPgSQLConnection> Connect(const PythonSettings& settings) {
    const auto connection = std::make_shared<TPgSQLConnection>(nullptr);
    connection->Handlers = AllTransports();
    connection->Settings = settings;
    // These are set after the settings are copied, because that assignment replaces TypeOptions
    // too, and before Connect, so that the session starts with them. They override what the
    // caller's settings say.
    PgTypeOptions& options = connection->Settings.TypeOptions;
    options.PgDateTimeObjects = true;
    options.IntervalAsString = true;
    options.GeometricObjects = true;
    options.PgNumericObjects = true;
    options.VectorTypes = true;
    connection->Connect();
    return connection;
}

}  // namespace

// The pool is first asked without waiting. Only when that gives nothing are the handling of
// signals and the time limit set up, for the steps that may take long.
TPythonPostgreSQLConnection::TPythonPostgreSQLConnection(const PythonSettings& settings) : PoolId(settings.PoolId) {
    const auto pool = FindSessionPool(settings);
    if (pool) lease_ = pool->TakeAtOnce();
    if (!lease_) {
        const Interruptible interruptible;
        // One limit spans both the wait for the pool and the connecting: with a timeout of 10
        // seconds, 4 spent in Take leave 6 for Connect.
        const TimeLimit limit(AfterSeconds(settings.Timeout));
        if (pool) lease_ = pool->Take();
        Pooled = lease_.Connection != nullptr;
        // A new session goes into the lease as well, so that Close can treat both kinds alike:
        // GiveBack, and Disconnect if that returns false.
        if (!Pooled) lease_.Connection = Connect(settings);
    }
    // A reference of its own, since Close empties the lease and may still have to disconnect the
    // session afterwards.
    connection_ = lease_.Connection;
    // Set for pooled sessions too, which may still have the value of their last user.
    connection_->AutoCommit = settings.Autocommit;
}

void TPythonPostgreSQLConnection::CheckOpen() {
    if (isClosed_) throw DbApiError(InterfaceError, "connection is closed");
    if (!connection_->IsInherited()) return;
    // Marks the object before throwing, so a forked process gets OperationalError with the reason
    // once, and InterfaceError from the next check on.
    isClosed_ = true;
    throw DbApiError(OperationalError, "The connection belongs to the parent process");
}

void TPythonPostgreSQLConnection::Close() {
    while (!Cursors.empty()) CloseCursor(**Cursors.begin());
    // After a fork both processes share one socket. Ending the session from here would end it for
    // the parent, so it is left alone.
    if (connection_->IsInherited()) return;
    std::unique_lock atTheEnd(connection_->Mutex, std::defer_lock);
    // At exit the mutex is only tried, because an ended thread may own it and would never unlock
    // it. Otherwise the try is not reached, atTheEnd owns nothing, and the lock below waits as
    // usual.
    if (IsInterpreterEnding() && !atTheEnd.try_lock()) return;  // the session of a thread that has ended goes with the process
    Interruptible interruptible;
    const auto lock = interruptible.TakeConnection(*connection_);
    // Only set once the lock is held: if waiting for it is interrupted, the connection does not
    // count as closed.
    isClosed_ = true;
    if (!std::exchange(lease_, {}).GiveBack()) connection_->Disconnect();
}

// Never waits. When the mutex is taken, the session is in use and counts as connected, so a repr()
// does not hang behind another thread's long statement.
bool TPythonPostgreSQLConnection::IsConnected() const {
    const std::unique_lock lock(connection_->Mutex, std::try_to_lock);
    return !lock || connection_->LooksOpen();
}

// The Python object

namespace {

ConnectionObject& Of(PyObject* self) { return *reinterpret_cast<ConnectionObject*>(self); }

PyObject* New(PyTypeObject* type, PyObject*, PyObject*) {
    return Guard([&] {
        PyRef self = Check(type->tp_alloc(type, 0));
        // tp_alloc gives zeroed memory, not a C++ object. Native must be constructed before
        // anything can throw, because dropping `self` runs Dealloc, which destroys it.
        std::construct_at(&Of(self.Get()).Native);
        // An empty text instead of null lets Repr work on an object whose __init__ has not run.
        Of(self.Get()).ConnectString = NewText("").Release();
        return self;
    });
}

// None is what an environment or a file of settings does not have: the parameter is not given.
ConnectionPairs ReadKeywords(PyObject* keywords) {
    ConnectionPairs pairs;
    if (!keywords) return pairs;
    const TPythonSequence items(keywords);
    // Values are taken by their str(), so port=5432 reads as "5432". An empty text is not None and
    // stays in.
    items.ForEach([&](PyObject* name, PyObject* value) {
        if (value != Py_None) pairs.emplace_back(GetText(name), GetText(Check(PyObject_Str(value)).Get()));
    });
    return pairs;
}

std::pair<std::string_view, ConnectionPairs> ReadParameters(PyObject* args, PyObject* keywords) {
    try {
        const char* text = nullptr;
        // "z" leaves a null pointer for None. So connect(None) and connect(host=None) both end in
        // "no arguments specified", while connect("") goes on with the defaults.
        ReadArguments(args, "|z", &text);
        auto pairs = ReadKeywords(keywords);
        if (!text && pairs.empty()) RaiseMisuse("no arguments specified");
        return {text ? text : "", std::move(pairs)};
    } catch (const PythonError&) {
        // This error would carry the whole text along, and the password in it.
        if (!PyErr_ExceptionMatches(PyExc_UnicodeEncodeError)) throw;
        PyErr_Clear();
        // UnicodeError is the base class of the error replaced here, so a program that catches it
        // still does, but this one carries only the message.
        RaisePython(PyExc_UnicodeError, "a connection parameter has characters that do not exist");
    }
}

int Init(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        if (PyTuple_GET_SIZE(args) > 1) RaiseWrongCount();
        // `text` is a view into the str in `args`, which the caller holds until Init returns.
        const auto [text, pairs] = ReadParameters(args, keywords);
        auto settings = GetConnectionStringBuilder().Read<PythonSettings>(text, pairs);
        settings.PreparedPassword = PreparePassword(settings.Password);
        // Opened before the object is changed: if this throws, a second __init__ leaves the old
        // session and its text in place.
        const auto connection = std::make_shared<TPythonPostgreSQLConnection>(settings);
        SecretText whole = text;
        // The separator goes in only between two parts that are both there.
        whole.Append(text.empty() || pairs.empty() ? "" : ";").Append(JoinConnectionString(pairs));
        SetMember(Of(self).ConnectString, NewText(whole));
        // __init__ may run again on the same object. The new session is in place before the old
        // one is closed, so a failing Close reports an error but leaves the object usable.
        const auto old = std::exchange(Of(self).Native, connection);
        if (old) old->Close();
        return 0;
    });
}

void Dealloc(PyObject* self) {
    PyObject_ClearWeakRefs(self);
    // Taking Native out first means that nothing can reach the session through this object while
    // Close runs.
    if (const auto connection = std::exchange(Of(self).Native, nullptr)) {
        PyObject *type, *value, *traceback;  // of an error that travels meanwhile
        // An object may die while an exception is on its way up. Close could overwrite that error,
        // so it is put aside here and restored below, which also drops an error of Close itself.
        PyErr_Fetch(&type, &value, &traceback);
        Guard([&] {
            connection->Close();
            return 0;
        });
        // The restore would swallow a Ctrl-C that came during Close. This simulates the signal
        // again, so that Python raises it later in the main thread.
        if (PyErr_Occurred() && PyErr_ExceptionMatches(PyExc_KeyboardInterrupt)) PyErr_SetInterrupt();  // for the program
        PyErr_Restore(type, value, traceback);
    }
    // Ends what construct_at began in New; tp_free only releases the memory. ConnectString may be
    // null if New failed halfway, hence the XDECREF.
    std::destroy_at(&Of(self).Native);
    Py_XDECREF(Of(self).ConnectString);
    Py_TYPE(self)->tp_free(self);
}

PyObject* Repr(PyObject* self) {
    return Guard([&] {
        // ConnectString holds the password, and a repr easily ends up in logs.
        const std::string text = GetConnectionStringBuilder().HideSecrets(GetText(Of(self).ConnectString));
        const bool isConnected = Of(self).Native && Of(self).Native->IsConnected();
        return Check(PyUnicode_FromFormat("<connection object at %p; connectstring=\"%s\", connected=%s>", self,
                                          text.empty() ? "<unintialized>" : text.c_str(), isConnected ? "True" : "False"));
    });
}

PyObject* Close(PyObject* self, PyObject*) {
    // Native is emptied before the session is closed, so a second close() raises InterfaceError
    // from GetOpenConnection. If the holder is already marked closed, Native stays, and further
    // calls do nothing.
    return Guard([&] {
        // A lost one may be closed any number of times, as programs do before each attempt to connect again.
        if (!GetOpenConnection(self)->IsClosed()) std::exchange(Of(self).Native, nullptr)->Close();
    });
}

PyObject* NewCursor(PyObject* self, PyObject* args, PyObject* keywords) {
    return Guard([&] {
        PyObject* name = Py_None;
        ReadArguments(args, keywords, "|O", {"name"}, &name);
        return Check(PyObject_CallFunctionObjArgs(reinterpret_cast<PyObject*>(&CursorType), self, name, nullptr));
    });
}

// commit() and rollback()
template <auto End> PyObject* EndTransaction(PyObject* self, PyObject*) {
    // `End` is the member function to call. Without an open transaction nothing is sent and the
    // result is None, as in autocommit mode.
    return Guard([&] {
        GetOpenConnection(self)->WithPgConnection([](TPgSQLConnection& connection) {
            auto& transaction = connection.GetInternalTransaction();
            if (transaction.GetInTransaction()) (transaction.*End)();
        });
    });
}

PyObject* AddTypeCast(PyObject* self, PyObject* args) {
    return Guard([&] {
        const auto connection = GetOpenConnection(self);
        AddTypeCasts(*connection, connection->PgConnection()->MapRules, args);
    });
}

PyObject* ClearTypeCast(PyObject* self, PyObject*) {
    return Guard([&] {
        const auto connection = GetOpenConnection(self);
        connection->WithPgConnection([](TPgSQLConnection& session) { session.MapRules.Clear(); });
    });
}

// Attributes. They read None once the connection is closed.

template <auto Get> PyObject* ReadOpen(PyObject* self, void*) {
    // There is no Guard around this, so a `Get` has to report failure by returning null and must
    // not throw.
    if (const auto& connection = Of(self).Native) return Get(*connection);
    return PyRef::Borrow(Py_None).Release();
}

using Native = TPythonPostgreSQLConnection;
PyObject* GetAutocommit(const Native& connection) { return PyBool_FromLong(connection.PgConnection()->AutoCommit); }
// The address of the native session, which is unique only among those alive: a later session may
// get the number of one that is gone.
PyObject* GetId(const Native& connection) { return PyLong_FromVoidPtr(connection.PgConnection().get()); }
PyObject* GetPooled(const Native& connection) { return PyBool_FromLong(connection.Pooled); }
PyObject* GetPoolId(const Native& connection) { return PyLong_FromLong(connection.PoolId); }

int SetAutocommit(PyObject* self, PyObject* value, void*) {
    return Guard([&] {
        const auto connection = GetOpenConnection(self);
        // `value` is null for `del connection.autocommit`. Only real bools pass; 1 and 0 are
        // refused.
        if (!value || !PyBool_Check(value)) RaiseMisuse("invalid param type");
        // The Python object is turned into a bool in the capture, so the code that works on the
        // session touches no PyObject.
        connection->WithPgConnection([autocommit = value == Py_True](TPgSQLConnection& connection) {
            auto& transaction = connection.GetInternalTransaction();
            // Only the step from False to True commits. If the commit throws, AutoCommit stays
            // False, in line with a transaction that was not ended properly.
            if (autocommit && !connection.AutoCommit && transaction.GetInTransaction()) transaction.Commit();
            connection.AutoCommit = autocommit;
        });
        return 0;
    });
}

// Lets programs write `except connection.Error` without the module at hand. The object itself is
// not looked at, so this works on a closed connection too.
PyObject* GetException(PyObject*, void* name) {
    return PyRef::Borrow(TPythonErrorType::Find(static_cast<const char*>(name))).Release();
}

// The name doubles as the closure that GetException receives. Only the pointer is kept, so it must
// be a literal or live as long.
constexpr PyGetSetDef ExceptionAttribute(const char* name) {
    return {name, GetException, nullptr, "The exception class of the module.", const_cast<char*>(name)};
}

// The empty entry ends the table; new ones go before it. A null setter makes an attribute
// read-only.
PyGetSetDef attributes[] = {
    {"autocommit", ReadOpen<GetAutocommit>, SetAutocommit,
     "True (the default): each statement is a transaction of its own. False: the first\r\n"
     "statement begins a transaction, which lasts until `commit()` or `rollback()`. Setting\r\n"
     "it to True commits the open transaction."},
    {"id", ReadOpen<GetId>, nullptr, "A number that no other open session of the process has. A session from a pool keeps it."},
    {"pooled", ReadOpen<GetPooled>, nullptr, "Whether the session has come from a pool, where it was open already."},
    {"pool_id", ReadOpen<GetPoolId>, nullptr, "The number of the pool that the connection belongs to."},
    ExceptionAttribute("Warning"),
    ExceptionAttribute("Error"),
    ExceptionAttribute("InterfaceError"),
    ExceptionAttribute("DatabaseError"),
    ExceptionAttribute("DataError"),
    ExceptionAttribute("OperationalError"),
    ExceptionAttribute("IntegrityError"),
    ExceptionAttribute("InternalError"),
    ExceptionAttribute("ProgrammingError"),
    ExceptionAttribute("NotSupportedError"),
    {}};

// Unlike repr(), this hides nothing, and it stays readable after close().
PyMemberDef members[] = {{"connectstring", T_OBJECT, offsetof(ConnectionObject, ConnectString), READONLY,
                          "The parameters of the connection as `connect()` takes them in one text, the password\r\n"
                          "included."},
                         {}};

// Python takes the part of a text before "--" as the signature for help() and inspect, so it must
// start with the method's name and keep that form.
PyMethodDef methods[] = {
    {"close", Close, METH_NOARGS,
     "close($self, /)\n--\n\n"
     "Closes the connection.\r\n"
     "\r\n"
     "The connection becomes unusable: any later operation raises `InterfaceError`, also one\r\n"
     "of its cursors. What was not committed is rolled back."},
    FunctionOf("cursor", NewCursor,
               "cursor($self, /, name=None)\n--\n\n"
               "Makes a cursor, which runs statements. One with a name runs only one."),
    {"commit", EndTransaction<&TPgSQLTransaction::Commit>, METH_NOARGS,
     "commit($self, /)\n--\n\n"
     "Commits the open transaction, if there is one."},
    {"rollback", EndTransaction<&TPgSQLTransaction::Rollback>, METH_NOARGS,
     "rollback($self, /)\n--\n\n"
     "Undoes the open transaction, if there is one."},
    {"addtypecast", AddTypeCast, METH_VARARGS,
     "addtypecast($self, column, type=None, /)\n--\n\n"
     "Tells as which type columns are fetched, by all cursors of the connection.\r\n"
     "\r\n"
     "SYNTAX\r\n"
     "\r\n"
     "addtypecast(column, type)\r\n"
     "addtypecast({column: type, ...})\r\n"
     "\r\n"
     "`addtypecast(postgresql.NUMBER, float)` makes every number a `float`. A new connection has no\r\n"
     "such rules.\r\n"
     "\r\n"
     "ARGUMENTS\r\n"
     "\r\n"
     "column\r\n"
     "    The name of a column, a `type_code` of a cursor's `description` or an item of it, a type\r\n"
     "    object of the module such as `NUMBER` for each column whose `type_code` equals it, or a\r\n"
     "    list of these.\r\n"
     "type\r\n"
     "    `str`, `int`, `float`, `bool`, `bytes`, `binary`, `date`, `time` or `datetime`, or the\r\n"
     "    greatest length of a text."},
    {"cleartypecast", ClearTypeCast, METH_NOARGS,
     "cleartypecast($self, /)\n--\n\n"
     "Removes all data type cast rules defined for the connection.\r\n"
     "\r\n"
     "Rules of single cursors stay."},
    {},
};

constexpr HelpText doc = R"(A session with a server, opened by `postgresql.connect()`.

TRANSACTIONS

Each statement is committed at once, until `autocommit` is `False`. Then the next statement
begins a transaction, and `commit()` or `rollback()` ends it. When the first statement of a
transaction fails, none is open. When a later one does, only `rollback()` helps.

THREADS

Threads may share a connection; they take turns. A forked process opens its own.

THE LOG OF THE SERVER

It shows the program's statements with `$1` for values, sometimes under names that begin with
`PRSTMT` or `ST`, and those of a long `executemany()` as lists of rows. The driver adds `BEGIN`,
`COMMIT` and `ROLLBACK`, short questions to the catalog, savepoints named `savepoint_bu` and `a
trial of the driver`, and a `DISCARD ALL` when a session goes back to its pool. An error about
types may stand there before the driver names those of the values and the statement works.)";

}  // namespace

// Returns a shared_ptr of its own, so the holder outlives the call even if another thread closes
// the connection meanwhile. It looks only at Native; whether the session was inherited or lost is
// for CheckOpen and its callers.
std::shared_ptr<TPythonPostgreSQLConnection> GetOpenConnection(PyObject* connection) {
    if (!Of(connection).Native) throw DbApiError(InterfaceError, "connection is closed");
    return Of(connection).Native;
}

// Subclasses are allowed. One whose __init__ does not call this type's has no session, and
// GetOpenConnection then raises "connection is closed".
PyTypeObject ConnectionType = {
    .ob_base = TypeHead,
    .tp_name = "connection",
    .tp_basicsize = sizeof(ConnectionObject),
    .tp_dealloc = Dealloc,
    .tp_repr = Repr,
    .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
    .tp_doc = doc,
    .tp_weaklistoffset = offsetof(ConnectionObject, WeakReferences),
    .tp_methods = methods,
    .tp_members = members,
    .tp_getset = attributes,
    .tp_init = Init,
    .tp_new = New,
};
