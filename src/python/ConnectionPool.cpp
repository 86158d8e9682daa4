/*
 * Keeps the pool settings of each interpreter and shows them to Python as `connection_pool`. The
 * Python objects hold no settings, just a pool number, and their attributes read and write the map
 * behind GetPooling(). FindSessionPool() copies the settings of one number into new parameters and
 * asks the manager for the pool that fits them. The manager is made at the first such call, which
 * also registers close_all for the end of the program. The map has no mutex, so whoever uses it
 * must hold the interpreter lock.
 */
#include "python/ConnectionPool.h"

#include <structmember.h>

#include <map>

#include "python/Boundary.h"
#include "python/ErrorHandler.h"
#include "python/PythonType.h"
#include "python/TypeDefinition.h"
#include "runtime/TimeLimit.h"

namespace {

// What a program has set for one pool. It counts for the connections that are opened afterwards.
using Pool = TVkConnectionParameters;

// The pools of one interpreter.
struct Pooling {
    bool IsEnabled = false;
    std::map<int, Pool> Pools{{0, {}}};  // made when somebody asks for them
    // Never destroyed: threads that have not ended with the interpreter may still use it. A forked child has its own.
    TPgConnectionPoolManager* Manager = nullptr;
};

auto& poolings = *new std::map<std::int64_t, Pooling>;  // never freed, as some programs end Python behind all static objects
Pooling& GetPooling() { return poolings[GetInterpreterId()]; }

// A server takes note of sessions that end without a word. One that does not answer holds up nobody. Connections that are closed
// later do not come back.
PyObject* CloseAll(PyObject*, PyObject*) {
    return Guard([] {
        auto& pooling = GetPooling();
        // Switched off before the interpreter lock is given up: a thread that connects while the
        // sessions are being closed then gets no pool from FindSessionPool().
        pooling.IsEnabled = false;
        // GetManager() stores a manager before it registers this function, so the pointer is set.
        // In a forked child that has made none of its own it is the parent's, whose sessions are
        // left alone.
        if (pooling.Manager->IsInherited()) return;
        const WithoutPython unlocked;
        const Farewell farewell;
        pooling.Manager->Retire();
    });
}
PyMethodDef closeAll = {"close_all", CloseAll, METH_NOARGS};

void CloseWithProgram() {
    const PyRef close = Check(PyCFunction_New(&closeAll, nullptr));
    Check(PyObject_CallMethod(Check(PyImport_ImportModule("atexit")).Get(), "register", "O", close.Get()));
    // The workers of multiprocessing leave without an end of their interpreter.
    PyObject* const util = PyDict_GetItemString(PyImport_GetModuleDict(), "multiprocessing.util");
    // Finalize() accepts None as the object to watch when an exit priority comes with it, here 0.
    // The module is looked up among those already imported, so a program without multiprocessing
    // does not load it.
    if (util) Check(PyObject_CallMethod(util, "Finalize", "OO()Oi", Py_None, close.Get(), Py_None, 0));
}

TPgConnectionPoolManager& GetManager() {
    // A reference to the stored pointer, so the assignment below replaces the manager for the
    // whole interpreter. After a fork the inherited one is left as it is, not deleted, and the
    // child registers close_all for its own.
    auto*& manager = GetPooling().Manager;
    if (manager && !manager->IsInherited()) return *manager;
    manager = new TPgConnectionPoolManager;
    CloseWithProgram();
    return *manager;
}

}  // namespace

std::shared_ptr<SessionPool> FindSessionPool(const PythonSettings& settings) {
    if (!GetPooling().IsEnabled || settings.DisablePooling) return nullptr;
    const auto parameters = std::make_shared<TPgConnectionParameters>();
    // Copies just the part that a program can set; later changes to the attributes do not reach
    // these parameters. A number not seen before gets an entry with the defaults: connecting with
    // PoolId=3 makes iteration yield 3 as well as 0.
    static_cast<Pool&>(*parameters) = GetPooling().Pools[settings.PoolId];
    parameters->PoolId = settings.PoolId;
    parameters->ConnectionString = GetConnectionStringBuilder().GetConnectionString(settings);
    parameters->Overflow = true;
    return GetManager().FindPool(parameters);
}

// The Python objects

namespace {

struct PoolObject {
    PyObject_HEAD int Id;
};

PoolObject& Of(PyObject* self) { return *reinterpret_cast<PoolObject*>(self); }
// Looks the number up at each use, so two objects for one pool show the same settings. Looking
// also adds the entry: `connection_pool[5]` alone leaves the map as it is, reading its `max_size`
// puts 5 there.
Pool& PoolOf(PyObject* self) { return GetPooling().Pools[Of(self).Id]; }

PyRef NewEntry(int id) {
    PyRef entry = Check(ConnectionPoolType.tp_alloc(&ConnectionPoolType, 0));
    Of(entry.Get()).Id = id;
    return entry;
}

PyObject* Item(PyObject*, Py_ssize_t index) {
    return Guard([&] { return NewEntry(NarrowTo<int>(index)); });
}

// The pools that have been asked for.
PyObject* Iterate(PyObject*) {
    // Works on a list made beforehand, so the program may ask for further pools inside its loop.
    // Without an iterator Python would count up through Item(), which does not stop at the last
    // pool.
    return Guard([] {
        const PyRef entries = Check(PyList_New(0));
        for (const auto& [id, pool] : GetPooling().Pools) Check(PyList_Append(entries.Get(), NewEntry(id).Get()));
        return Check(PyObject_GetIter(entries.Get()));
    });
}

const char* GetName(bool value) { return value ? "True" : "False"; }

PyObject* ReprPool(PyObject* self) {
    const auto& pool = PoolOf(self);
    return PyUnicode_FromFormat("<connection_pool object at %p; size = %d, max_connections = %d, lifetime = %d>", self,
                                pool.MinPoolSize, pool.MaxPoolSize, pool.ConnectionLifeTime);
}

PyObject* ReprPooling(PyObject* self) {
    const auto& pool = PoolOf(self);
    return PyUnicode_FromFormat(
        "<connection_pool object at %p; enabled=%s, size = %d, max_connections = %d, lifetime = %d, validate = %s>", self,
        GetName(GetPooling().IsEnabled), pool.MinPoolSize, pool.MaxPoolSize, pool.ConnectionLifeTime, GetName(pool.Validate));
}

// Attributes

void CheckType(PyObject* value, TPythonType type) {
    if (GetPythonType(value) != type) RaiseMisuse("invalid param type");
}

template <int Pool::*Member> PyObject* GetNumber(PyObject* self, void*) { return PyLong_FromLong(PoolOf(self).*Member); }

template <int Pool::*Member> int SetNumber(PyObject* self, PyObject* value, void* complaint) {
    return Guard([&] {
        CheckType(value, TPythonType::ptLong);
        const int number = ToInt(value);
        if (number < 0) throw Exception(static_cast<const char*>(complaint));
        PoolOf(self).*Member = number;
        return 0;
    });
}

PyObject* GetValidate(PyObject* self, void*) { return PyBool_FromLong(PoolOf(self).Validate); }
PyObject* GetEnabled(PyObject*, void*) { return PyBool_FromLong(GetPooling().IsEnabled); }

int SetFlag(bool& flag, PyObject* value) {
    return Guard([&] {
        CheckType(value, TPythonType::ptBool);
        flag = value == Py_True;
        return 0;
    });
}

int SetValidate(PyObject* self, PyObject* value, void*) { return SetFlag(PoolOf(self).Validate, value); }
int SetEnabled(PyObject*, PyObject* value, void*) { return SetFlag(GetPooling().IsEnabled, value); }

// The complaint travels in the closure pointer of the attribute, from where SetNumber() takes it
// back as a text.
template <int Pool::*Member> constexpr PyGetSetDef NumberAttribute(const char* name, const char* doc, const char* complaint) {
    return {name, GetNumber<Member>, SetNumber<Member>, doc, const_cast<char*>(complaint)};
}

// `enabled` must stay first: ConnectionPoolType starts one entry later to leave it out.
PyGetSetDef attributes[] = {
    {"enabled", GetEnabled, SetEnabled,
     "Whether new connections take their sessions from pools and give them back when they are\r\n"
     "closed. The default is False."},
    NumberAttribute<&Pool::MinPoolSize>(
        "min_size", "How many idle sessions stay open, however long nobody needs them. The default is 0.", "Invalid pool size"),
    NumberAttribute<&Pool::MaxPoolSize>("max_size", "How many idle sessions are kept at most. The default is 100.",
                                        "Invalid value"),
    NumberAttribute<&Pool::ConnectionLifeTime>(
        "lifetime", "Milliseconds after which a session is not used again; 0, the default, is no limit.",
        "Invalid connection lifetime"),
    {"validate", GetValidate, SetValidate,
     "Whether the server is asked before each use if the session still works. The default\r\n"
     "is False."},
    {}};

PyMemberDef members[] = {{"id", T_INT, offsetof(PoolObject, Id), READONLY,
                          "The number of the pool, as the parameter `PoolId` of `connect()` takes it."},
                         {}};

PySequenceMethods sequence = {.sq_item = Item};

constexpr HelpText doc = R"(Settings of the pools, which keep the sessions of closed connections for the next ones:
`postgresql.connection_pool.enabled = True` is all it takes. They count for connections that
are opened afterwards. `postgresql.connection_pool[id]` has those of one pool.

A pooler in front of the server works as well. In its transaction mode, what a program sets
holds for one transaction. It may refuse the `Schema` of `connect()`: then name the schemas in
the statements, or set the search path of the user on the server.)";

}  // namespace

// tp_alloc fills the object with zeros, so its Id is 0 and its attributes are those of pool 0.
PyRef NewConnectionPooling() { return Check(ConnectionPoolingType.tp_alloc(&ConnectionPoolingType, 0)); }

PyTypeObject ConnectionPoolType = {
    .ob_base = TypeHead,
    .tp_name = "connection_pool",
    .tp_basicsize = sizeof(PoolObject),
    .tp_repr = ReprPool,
    .tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
    .tp_doc = doc,
    .tp_members = members,
    .tp_getset = attributes + 1,  // all but the switch
    .tp_new = PyType_GenericNew,
};

// Copies the type above, which is initialised first because it is defined first in the same file.
PyTypeObject ConnectionPoolingType = [] {
    PyTypeObject type = ConnectionPoolType;
    type.tp_repr = ReprPooling;
    type.tp_as_sequence = &sequence;
    type.tp_iter = Iterate;
    type.tp_getset = attributes;
    return type;
}();
