/*
 * Defines the Python module `postgresql` and fills it on import with functions, types, exceptions
 * and constants. The import first copies the C interface of `datetime`, which the date and time
 * functions use without a check. Those functions take one of two ways: given parts are passed to
 * the `datetime` classes, which judge them, while ticks are split into local time by ParseTicks
 * and handed to the C constructors. The other steps of the import run in an order in which later
 * ones build on the exceptions and types added before.
 */
#include "python/Module.h"

#include <cmath>
#include <ctime>

#include "pg/values/TypeCodes.h"
#include "python/Boundary.h"
#include "python/Connection.h"
#include "python/ConnectionPool.h"
#include "python/Cursor.h"
#include "python/Description.h"
#include "python/ErrorHandler.h"
#include "python/ModuleDocs.h"
#include "python/TypeDefinition.h"
#include "python/types/Binary.h"
#include "python/types/DbTypes.h"
#include "python/types/GeometricTypes.h"
#include "python/types/ValueTypes.h"

PyDateTime_CAPI DateTimeCAPI;

namespace {

// Dates and times

template <class... T> PyRef Construct(PyTypeObject* type, const char* format, T... args) {
    // Calls the class as a program would, so a month of 13 raises the usual ValueError. The
    // arguments must match the format in number and C type, as the compiler does not check them.
    return Check(PyObject_CallFunction(reinterpret_cast<PyObject*>(type), format, args...));
}

struct Seconds {
    PyRef Whole;  // an int of any size: the datetime module judges it
    int Microseconds;
};

Seconds SplitSeconds(double seconds) {
    const double whole = std::floor(seconds);
    // 12.75 gives 12 and 750000; -0.5 gives -1 and 500000, as floor rounds down. The members are
    // initialized in order, so for infinity or NaN PyLong_FromDouble raises its error before the
    // cast to int, which is undefined for such values.
    return {Check(PyLong_FromDouble(whole)), static_cast<int>(std::nearbyint((seconds - whole) * 1e6))};
}

PyObject* Date(PyObject*, PyObject* args) {
    return Guard([&] {
        int year, month, day;
        ReadArguments(args, "iii", &year, &month, &day);
        return Construct(DateTimeCAPI.DateType, "iii", year, month, day);
    });
}

PyObject* Time(PyObject*, PyObject* args) {
    return Guard([&] {
        int hour, minute;
        double second;
        PyObject* zone = Py_None;
        // The zone is optional and goes to the class as `tzinfo`. None makes a time without a
        // zone.
        ReadArguments(args, "iid|O", &hour, &minute, &second, &zone);
        const auto [whole, microseconds] = SplitSeconds(second);
        return Construct(DateTimeCAPI.TimeType, "iiOiO", hour, minute, whole.Get(), microseconds, zone);
    });
}

PyObject* Timestamp(PyObject*, PyObject* args) {
    return Guard([&] {
        int year, month, day, hour = 0, minute = 0;
        double second = 0;
        PyObject* zone = Py_None;
        // What stands behind the bar may be left out: three numbers alone give midnight of that
        // day, without a zone.
        ReadArguments(args, "iii|iidO", &year, &month, &day, &hour, &minute, &second, &zone);
        const auto [whole, microseconds] = SplitSeconds(second);
        return Construct(DateTimeCAPI.DateTimeType, "iiiiiOiO", year, month, day, hour, minute, whole.Get(), microseconds, zone);
    });
}

// Keeps the conventions of std::tm, with years counted from 1900 and months from 0, so users must
// convert them.
struct LocalTime : std::tm {
    int Microseconds;
};

LocalTime ParseTicks(PyObject* args) {
    double ticks;
    ReadArguments(args, "d", &ticks);
    constexpr const char* complaint = "Invalid argument to date encode";
    constexpr double limit = 1e12;
    // Written as a negation so that NaN, for which any such comparison is false, is refused too.
    // The limit keeps the cast to time_t in range. It lies some 31,700 years from 1970, so for
    // large values the check of the year below is the one that decides.
    if (!(std::fabs(ticks) < limit)) RaiseMisuse(complaint);
    auto seconds = static_cast<std::time_t>(std::floor(ticks));
    // Measured from the floor, so the fraction is never negative: -0.25 becomes second -1 and
    // 750000 microseconds.
    auto microseconds = static_cast<int>(std::nearbyint((ticks - std::floor(ticks)) * 1e6));
    // A fraction may round up to a full second: 5.9999999 gives 5 and 1000000, which becomes 6 and
    // 0. The carry comes before the conversion to local time, so it reaches the minute, the day
    // and the year as well.
    if (microseconds == 1'000'000) {
        microseconds = 0;
        ++seconds;
    }
    LocalTime time{ToLocalTime(seconds), microseconds};
    const int year = time.tm_year + 1900;
    // Python's dates cover the years 1 to 9999. The check needs the local year, since the time
    // zone can move a moment across either end.
    if (year < 1 || year > 9999) RaiseMisuse(complaint);
    return time;
}

// Make is a template argument, so each instance is a plain function that fits the method table.
template <auto Make> PyObject* FromTicks(PyObject*, PyObject* args) {
    return Guard([&] { return Make(ParseTicks(args)); });
}

PyObject* DateOf(const LocalTime& time) {
    // 17 May 2024 is held as 124, 4 and 17, and leaves here as 2024, 5 and 17.
    return DateTimeCAPI.Date_FromDate(time.tm_year + 1900, time.tm_mon + 1, time.tm_mday, DateTimeCAPI.DateType);
}

PyObject* TimeOf(const LocalTime& time) {
    // None as the zone makes a plain local time, without a `tzinfo`.
    return DateTimeCAPI.Time_FromTime(time.tm_hour, time.tm_min, time.tm_sec, time.Microseconds, Py_None, DateTimeCAPI.TimeType);
}

PyObject* TimestampOf(const LocalTime& time) {
    return DateTimeCAPI.DateTime_FromDateAndTime(time.tm_year + 1900, time.tm_mon + 1, time.tm_mday, time.tm_hour, time.tm_min,
                                                 time.tm_sec, time.Microseconds, Py_None, DateTimeCAPI.DateTimeType);
}

PyObject* Binary(PyObject*, PyObject* args) { return Create<BinaryType>(nullptr, args, nullptr); }

PyMethodDef functions[] = {FunctionOf("connect", Create<ConnectionType>, ModuleDocs::Connect),
                           {"Date", Date, METH_VARARGS, ModuleDocs::Date},
                           {"Time", Time, METH_VARARGS, ModuleDocs::Time},
                           {"Timestamp", Timestamp, METH_VARARGS, ModuleDocs::Timestamp},
                           {"DateFromTicks", FromTicks<DateOf>, METH_VARARGS, ModuleDocs::DateFromTicks},
                           {"TimeFromTicks", FromTicks<TimeOf>, METH_VARARGS, ModuleDocs::TimeFromTicks},
                           {"TimestampFromTicks", FromTicks<TimestampOf>, METH_VARARGS, ModuleDocs::TimestampFromTicks},
                           {"Binary", Binary, METH_VARARGS, ModuleDocs::Binary},
                           {}};

// Each interpreter has a module of its own. Only the types are the same in all, like Python's own.
PyModuleDef definition = {PyModuleDef_HEAD_INIT, "postgresql", ModuleDocs::Module, 0, functions};

// Filling the module

// Programs get objects of them, but have no name for the types.
constexpr PyTypeObject* types[] = {&ConnectionType,  &ConnectionPoolType, &ConnectionPoolingType, &CursorType,
                                   &DescriptionType, &DbTypeType,         &SpecificType,          &NaNType,
                                   &InfinityType,    &NegInfinityType};

void AddTypes(PyObject* module) {
    // The types are shared by the interpreters, so a later import meets them again. PyType_Ready
    // returns at once for a type that is ready.
    for (PyTypeObject* type : types) Check(PyType_Ready(type));
    AddType(module, BinaryType);
    AddType(module, GeometricType);
    AddValueTypes(module);
}

// These codes equal STRING and NUMBER as well, also for a type cast, but are not in their `values`. dbNone is the code of json,
// enumerations and all other types that arrive as text.
constexpr int textCodes[] = {dbText, dbJsonb, dbBit, dbVarBit, dbCidr, dbInterval, dbNone}, numericCodes[] = {dbNumeric};

void AddDbTypes(PyObject* module) {
    const auto add = [module](const char* name, std::initializer_list<int> codes, std::span<const int> alsoEqual = {}) {
        // An attribute and its type object get the same name. `alsoEqual` stays empty for types
        // that compare equal to their listed codes only.
        AddAttribute(module, name, NewDbType(name, {codes.begin(), codes.size()}, alsoEqual));
    };
    add("STRING", {dbCharacter, dbCharacterVarying}, textCodes);
    // dbText is listed here and among textCodes, so a text column equals both BINARY and STRING.
    add("BINARY", {dbBytea, dbText});
    add("NUMBER", {dbSerial, dbBigSerial, dbSmallInt, dbInteger, dbBigInt, dbReal, dbDoublePrecision, dbMoney}, numericCodes);
    add("DATETIME", {dbDate, dbTime, dbTimeStamp, dbTimeTZ, dbTimeStampTZ});
    add("ROWID", {dbUuid});
}

void AddConstants(PyObject* module) {
    AddAttribute(module, "apilevel", NewText("2.0"));
    // In DB API 2.0, level 2 means that threads may share the module and its connections, but not
    // cursors.
    AddAttribute(module, "threadsafety", Check(PyLong_FromLong(2)));
    // Tells programs to write parameters as `:name`.
    AddAttribute(module, "paramstyle", NewText("named"));
    AddAttribute(module, "version", NewText("1.3.0"));
}

}  // namespace

PyMODINIT_FUNC PyInit_postgresql() {
    return Guard(ImportError, [] {
        PyDateTime_IMPORT;
        // The macro reports nothing itself: on failure the pointer stays null and Python's error
        // is set, which PythonError passes on.
        if (!PyDateTimeAPI) throw PythonError{};
        DateTimeCAPI = *PyDateTimeAPI;  // which ends with the interpreter, while the types in it are those of all

        PyRef module = Check(PyModule_Create2(&definition, PYTHON_API_VERSION));
        // From here on Find knows the classes of this interpreter, so the steps below can raise
        // them.
        TPythonErrorType::AddExceptions(module.Get());
        // Has to precede the lines below, which add objects of these types: an object should not
        // be handed out before PyType_Ready has completed its type.
        AddTypes(module.Get());
        AddDbTypes(module.Get());
        // The object is a global one, not allocated by Python. Borrow takes a reference of its own
        // for the module, so that giving it up later does not use up the object's own count.
        AddAttribute(module.Get(), "NaN", PyRef::Borrow(&NaNObject.ob_base));
        AddAttribute(module.Get(), "Infinity", PyRef::Borrow(&InfinityObject.ob_base));
        AddConstants(module.Get());
        AddAttribute(module.Get(), "connection_pool", NewConnectionPooling());
        return module;
    });
}
