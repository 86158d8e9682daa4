/*
 * Turns the Python objects that a program passes to an execution into columns of values, one
 * vector for each marker of the statement. BindParams hands the rows to a ParamBinding, which
 * finds the marker by position or by name, has PythonToVariant read the object, and passes the
 * result through ConvertTo when input sizes are declared. ReadInputSizes makes these declarations
 * beforehand, and CheckInputSizes compares their number with the markers before the first row is
 * read. Trouble is reported by exceptions, so the caller gets either complete columns or nothing.
 */
#include "python/CursorBind.h"

#include <datetime.h>
#include <fmt/printf.h>

#include <algorithm>
#include <cmath>

#include "pg/format/Encoders.h"
#include "pg/format/TextReader.h"
#include "pg/values/TimeLiteral.h"
#include "pg/values/TimeStamp.h"
#include "python/Boundary.h"
#include "python/Module.h"
#include "python/PythonSequence.h"
#include "python/types/Binary.h"
#include "python/types/ValueTypes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

using enum TPythonType;

namespace {

// Dates and times

TSQLTimeStamp ReadDateTime(PyObject* value) {
    // These macros read the object's memory without checking its type, so the caller must already
    // know that it is a datetime.
    return ToSQLTimeStamp({PyDateTime_GET_YEAR(value), PyDateTime_GET_MONTH(value), PyDateTime_GET_DAY(value),
                           PyDateTime_DATE_GET_HOUR(value), PyDateTime_DATE_GET_MINUTE(value), PyDateTime_DATE_GET_SECOND(value),
                           PyDateTime_DATE_GET_MICROSECOND(value)});
}

// The zeros for the date mark a time of day: WithZone looks for year 0 and KindOf for month 0. A
// Python datetime has neither, since both begin at 1.
TSQLTimeStamp ReadTime(PyObject* value) {
    return ToSQLTimeStamp({0, 0, 0, PyDateTime_TIME_GET_HOUR(value), PyDateTime_TIME_GET_MINUTE(value),
                           PyDateTime_TIME_GET_SECOND(value), PyDateTime_TIME_GET_MICROSECOND(value)});
}

// No zone and a zone at offset 0 are different values. The offset is 0 for both, and HasTimeZone
// keeps them apart.
template <class T> Variant NewMoment(std::int32_t days, std::int64_t ticks, std::optional<std::int32_t> zoneSeconds) {
    auto moment = New<T>();
    moment->SetTo(days, ticks);
    moment->HasTimeZone = zoneSeconds.has_value();
    moment->TimeZoneOffset = zoneSeconds.value_or(0);
    return moment;
}

// Works for a time and a datetime, whose objects begin with the same fields. It says that a tzinfo
// is set, but its utcoffset() may still return None.
bool HasZone(PyObject* value) { return reinterpret_cast<_PyDateTime_BaseTZInfo*>(value)->hastzinfo != 0; }

// A program's own class may return anything from the methods of its base.
void CheckResult(const PyRef& result, PyTypeObject* type, const char* complaint) {
    if (!PyObject_TypeCheck(result.Get(), type)) RaisePython(PyExc_TypeError, complaint);
}

// The wall clock and the offset both stay: the type of the parameter decides which of them counts.
Variant WithZone(PyObject* value, const TSQLTimeStamp& stamp) {
    if (!HasZone(value)) return stamp;
    static constinit LibraryObject method(nullptr, "utcoffset");
    const PyRef delta = Check(PyObject_CallMethodNoArgs(value, method.Get()));
    if (delta.Get() == Py_None) return stamp;
    // The macros below read the fields of a timedelta unchecked, so anything else has to be
    // refused first.
    CheckResult(delta, DateTimeCAPI.DeltaType, "utcoffset() must return None or a timedelta");
    // A negative timedelta has negative days and seconds that count upwards: -5 hours is -1 day
    // and 68,400 seconds, which gives -18,000 here.
    const std::int64_t seconds = PyDateTime_DELTA_GET_DAYS(delta.Get()) * 86'400ll + PyDateTime_DELTA_GET_SECONDS(delta.Get());
    const int fraction = PyDateTime_DELTA_GET_MICROSECONDS(delta.Get());
    // The offset must lie strictly within a day on both sides. Microseconds count upwards too, so
    // -86,400 seconds with a fraction is still above minus one day, and without one it is out of
    // range.
    if (seconds < -86'400 || seconds >= 86'400 || (seconds == -86'400 && fraction == 0)) {
        RaisePython(PyExc_ValueError, "utcoffset() must return less than a day");
    }
    const auto zone = static_cast<std::int32_t>(seconds);
    // Between minus one hour and zero the hour would be 0 and the sign would be lost: -1,800
    // seconds would come out as 0 hours and 30 minutes, the same as +1,800.
    if (fraction != 0 || zone % 60 != 0 || (zone < 0 && zone > -3600)) {
        // Hours and minutes alone cannot name it. The fraction moves the clock: the server knows whole seconds.
        const DateTimeFields fields = FieldsOf(stamp);
        // Taking the fraction off the clock keeps the instant: 12:00:00 at an offset of 1 hour and
        // 0.5 seconds becomes 11:59:59.5 at 1 hour. This can cross midnight, so a time stamp adds
        // the day shift to its date, while a time of day drops it and wraps around.
        const auto [days, ticks] = SplitTicks(EncodePgTime(fields) - fraction);
        if (stamp.Year == 0) return NewMoment<TPgTime>(0, ticks, zone);
        return NewMoment<TPgTimeStamp>(EncodePgDate(fields) + days, ticks, zone);
    }
    // The sign stays with the hours and the minutes are positive: -19,800 seconds gives -5 and 30.
    return TSQLTimeStampOffset{stamp, static_cast<std::int16_t>(zone / 3600),
                               static_cast<std::int16_t>(std::abs(zone / 60 % 60))};
}

// An object of a subclass can stand for a missing moment, as in pandas. Such an object does not equal itself.
bool IsMoment(PyObject* value) {
    // PyObject_RichCompare asks the object even when both sides are the same one, whereas
    // PyObject_RichCompareBool would take identity for equality. An exact datetime skips this call
    // of Python code.
    return Py_TYPE(value) == DateTimeCAPI.DateTimeType ||
           Check(PyObject_IsTrue(Check(PyObject_RichCompare(value, value, Py_EQ)).Get()));
}

Variant DateTimeToVariant(PyObject* value) {
    if (!IsMoment(value)) {
        throw Exception(fmt::sprintf(
            "cannot create value from the datetime.datetime object: `%s` stands for a missing time. Pass None instead",
            Py_TYPE(value)->tp_name));
    }
    const TSQLTimeStamp stamp = ReadDateTime(value);
    if (!HasZone(value) && PyDateTime_DATE_GET_FOLD(value)) {
        // The clock has been set back and shows this local time again: only Python knows that the second one is meant.
        const PyRef local = Check(PyObject_CallMethod(value, "astimezone", nullptr));
        CheckResult(local, DateTimeCAPI.DateTimeType, "astimezone() must return a datetime");
        // The zone found is used if the clock reads the same afterwards. With the fold set on a
        // time that the clock has skipped, astimezone() returns another reading, and the value
        // then goes on without a zone.
        if (ReadDateTime(local.Get()) == stamp) return WithZone(local.Get(), stamp);
    }
    return WithZone(value, stamp);
}

// Declared parameters

// What the value is, as setinputsizes() would say it. ptSpecific also stands for the server's own types.
TPythonType KindOf(const Variant& value) {
    if (value.IsText()) return ptUnicode;
    if (value.Get<std::int64_t>()) return ptLong;
    if (value.Get<double>()) return ptFloat;
    if (value.Get<bool>()) return ptBool;
    if (value.Get<Bytes>()) return ptBytes;
    if (value.Get<DateTime>()) return ptDate;
    // Month 0 marks a time of day, as ReadTime makes it.
    if (const auto* stamp = value.Get<TSQLTimeStamp>()) return stamp->Month != 0 ? ptDateTime : ptTime;
    if (const auto* stamp = value.Get<TSQLTimeStampOffset>()) return stamp->Month != 0 ? ptDateTime : ptTime;
    if (value.Get<TPgDate>()) return ptDate;
    return value.Get<TPgTimeStamp>() ? ptDateTime : value.Get<TPgTime>() ? ptTime : ptSpecific;
}

template <class T> Variant ReadMoment(std::string_view text, TDataType type, const CodecSettings& settings) {
    const auto parsed = ReadTimeLiteral(text, type, settings);
    // The zone stays optional here, so that a literal without one does not turn into a moment at
    // offset 0.
    return NewMoment<T>(parsed.Days, parsed.Ticks, parsed.ZoneSeconds);
}

// What the text means as a constant in a statement of the session.
Variant ReadDeclared(const InputSize& size, std::string_view text, const CodecSettings& settings) {
    if (size.Type == ptTime) return ReadMoment<TPgTime>(text, dtPgTime, settings);
    if (size.Type == ptDateTime) return ReadMoment<TPgTimeStamp>(text, dtPgTimeStamp, settings);
    const Variant value = ReadText(text, size.Type == ptDate ? dtPgDate : size.DataType, settings);
    // For a server type, reading the text checks it, and the object made from it is then replaced
    // by its server text. A numeric stays an object.
    const auto* object = size.Type == ptSpecific ? value.Get<TVkSharedObject>() : nullptr;
    return object && size.DataType != dtPgNumeric ? object->GetServerText() : value;
}

// 2.0 becomes 2, while 2.5 raises. NaN raises as well, because it differs even from itself.
std::int64_t ToWholeNumber(const Variant& value) {
    const double* number = value.Get<double>();
    if (number && std::trunc(*number) != *number) throw EConvertError("a fraction");
    return value.ToInt64();
}

// Numbers become each other, a date becomes its midnight, and any other value what its text can be read as. But from a time stamp
// or a time of day nothing is left out, nor is a date made up for it.
Variant ConvertByText(const InputSize& size, TPythonType kind, const Variant& value, const CodecSettings& settings) {
    // Numbers are converted directly, ahead of the way through text, so that a float declared as a
    // whole number meets the check for a fraction.
    const bool isNumber = kind == ptLong || kind == ptFloat || kind == ptBool;
    if (isNumber && size.Type == ptLong) return ToWholeNumber(value);
    if (isNumber && size.Type == ptFloat) return value.ToDouble();
    if (isNumber && size.Type == ptBool) return value.ToBool();
    const std::string text = ValueToText(value, oidText);
    if (size.Type == ptUnicode) return text;
    const bool isMoment = size.Type == ptDate || size.Type == ptTime || size.Type == ptDateTime;
    // A text may be read as any declared type, and any value may be read as a type that is no
    // moment. Among the rest only a date declared as a time stamp passes, so a number declared as
    // a date is refused, just like a time stamp declared as one.
    const bool isRead = kind == ptUnicode || !isMoment || (kind == ptDate && size.Type == ptDateTime);
    if (!isRead) throw EConvertError("another kind of value");
    return ReadDeclared(size, text, settings);
}

// Rows

std::string ListNames(std::span<const std::string> names, const std::string& mark = ":") {
    // Keeps messages short for statements with many markers: of 12 names the first ten are shown,
    // followed by " ...".
    constexpr std::size_t maxShown = 10;
    std::string list;
    for (const auto& name : names.first(std::min(names.size(), maxShown))) AddToList(list, mark + name);
    return names.size() > maxShown ? list + " ..." : list;
}

constexpr const char* WrongCount = "incorrect number of parameter values";

// Names the markers: one of them may be meant as something else.
[[noreturn]] void RaiseWrongCount(std::span<const std::string> names) {
    if (names.empty()) throw Exception(std::string(WrongCount) + ": the statement has no marker, such as :name or ?");
    throw Exception(std::string(WrongCount) + ": the markers are " + ListNames(names) +
                    ". A colon that is no marker needs a blank behind it, a question mark is written \\?");
}

// What to pass instead of a value whose type is not taken. Types of other modules are known by their names.
struct Substitute {
    std::string_view Module, Type;
    const char* Advice;
};
constexpr const char* oneMarkerEach =
    "Write one marker for each value, as in IN (?, ?) or ARRAY[?, ?]: ', '.join('?' * len(values)) makes them. For JSON pass "
    "json.dumps(value)";
constexpr Substitute substitutes[] = {
    {"decimal", "Decimal", "Pass postgresql.numeric(str(value))"},
    {"fractions", "Fraction", "Pass float(value)"},
    {"uuid", "UUID", "Pass str(value)"},
    {"datetime", "timedelta",
     "Write ::interval behind the marker, and pass f'{value.days} days +{value.seconds}.{value.microseconds:06} seconds'"},
    {"builtins", "list", oneMarkerEach},
    {"builtins", "tuple", oneMarkerEach},
    {"builtins", "dict", "Pass json.dumps(value)"},
    {"builtins", "bytearray", "Pass bytes(value)"},
    {"builtins", "memoryview", "Pass bytes(value)"},
    {"numpy", "integer", "Pass int(value)"},
    {"numpy", "floating", "Pass float(value)"},
    {"numpy", "bool_", "Pass bool(value)"},
    {"numpy", "bool", "Pass bool(value)"},
    {"numpy", "timedelta64", "Pass a text such as '90 seconds'"},
    {"numpy", "datetime64", "Pass value.astype('M8[us]').item()"},
    {"numpy", "ndarray", "Pass the text of an array, such as '{1,2,3}'"},
    {"pandas._libs.missing", "NAType", "Pass None"},
};

[[noreturn]] void RaiseUnsupported(PyObject* value) {
    const auto message = fmt::sprintf("unsupported value type `%s`", Py_TYPE(value)->tp_name);
    PyObject* const classes = Py_TYPE(value)->tp_mro;  // itself and its bases
    // The walk goes from the class to its bases, so the nearest entry wins. A numpy.int32 is found
    // through its base numpy.integer, and a named tuple through tuple.
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(classes); ++i) {
        const auto is = [type = PyTuple_GET_ITEM(classes, i)](const char* attribute, std::string_view text) {
            const PyRef name = Check(PyObject_GetAttrString(type, attribute));
            // A class may set __module__ to something other than a text, hence the check before
            // the text is taken.
            return PyUnicode_Check(name.Get()) && GetText(name.Get()) == text;
        };
        for (const auto& [module, type, advice] : substitutes) {
            if (is("__name__", type) && is("__module__", module)) throw Exception(message + ". " + advice);
        }
    }
    throw Exception(message);
}

// Collects rows into columns. After each completed row every column holds exactly Rows values; a
// row that raises leaves them uneven, and the binding must then be dropped. The names and sizes
// are referred to and not copied, so they have to outlive it.
class ParamBinding {
public:
    ParamBinding(std::span<const std::string> names, const std::optional<InputSizes>& sizes) : names_(names), sizes_(sizes) {
        values_.Params.resize(names_.size());
        // Done here and not for each value, so that a wrong number of declarations raises even
        // when there are no rows.
        if (sizes_) CheckInputSizes(*sizes_, names_.size());
    }

    void Reserve(Py_ssize_t rows) {
        for (auto& values : values_.Params) values.reserve(static_cast<std::size_t>(rows));
    }

    void AddRow(PyObject* items) {
        // Counted before the values are added: a column that is already this long has had its
        // value for the current row.
        ++values_.Rows;
        const TPythonSequence sequence(items);
        // None is accepted as an empty row when the statement has no markers. It still counts as a
        // row.
        const bool isNothing = sequence.Kind() == ptNone && names_.empty();
        if (isNothing) return;
        const std::size_t count = names_.size();
        // A sequence that cannot tell its length passes this test and is counted while it is read.
        if (sequence.Count().value_or(std::ssize(names_)) != std::ssize(names_)) {
            if (sequence.Kind() == ptDict) RaiseWrongNames(sequence);
            RaiseWrongCount(names_);
        }
        std::size_t position = 0;
        sequence.ForEach([&](PyObject* key, PyObject* item) {
            const std::size_t param = key ? FindParam(PyObjectToString(key)) : position++;
            // Stops a sequence of unknown length that goes on behind the last marker, before its
            // position is used as an index.
            if (!key && param == count) RaiseWrongCount(names_);
            // The second condition catches a dict with two keys for one marker, such as "a" and
            // "A", which FindParam takes for the same name.
            if (param == NotFound || std::ssize(values_.Params[param]) == values_.Rows) RaiseWrongNames(sequence);
            Variant value = PythonToVariant(item);
            if (sizes_) value = ConvertTo(*sizes_, param, std::move(value));
            auto& values = values_.Params[param];
            // The capacity grows from 1 to 4, 16 and 64. At 0 the reservation does nothing, and
            // push_back makes the first place.
            if (values.size() == values.capacity()) values.reserve(values.size() * 4);  // of many rows whose number nobody knew
            values.push_back(std::move(value));
        });
        // Catches a sequence of unknown length that ended early. A dict needs no such check: with
        // as many keys as markers, each of them known and none repeated, no marker can be left
        // without a value.
        if (sequence.Kind() != ptDict && position != count) RaiseWrongCount(names_);
    }

    // Moves the columns out, so it has to be the last call.
    ParamValues Take() { return std::move(values_); }

private:
    static constexpr std::size_t NotFound = static_cast<std::size_t>(-1);

    // Finds a marker without regard to case. The first call sorts the indexes and leaves the names
    // in place: for the markers b and A the order is 1, 0, and "a" returns 1, its index among the
    // markers.
    std::size_t FindParam(std::string_view name) {
        const auto getName = [this](std::size_t param) -> std::string_view { return names_[param]; };
        if (byName_.empty()) {
            for (std::size_t i = 0; i < names_.size(); ++i) byName_.push_back(i);
            std::ranges::sort(byName_, LessNoCase(), getName);
        }
        const auto found = std::ranges::lower_bound(byName_, name, LessNoCase(), getName);
        return found != byName_.end() && EqualsNoCase(getName(*found), name) ? *found : NotFound;
    }

    // Says which names of a dict and of the markers have no partner.
    [[noreturn]] void RaiseWrongNames(const TPythonSequence& values) {
        std::vector<std::string> missing, repeated, unknown;
        std::vector<int> counts(names_.size());
        values.ForEach([&](PyObject* key, PyObject*) {
            const std::string name = PyObjectToString(key);
            const std::size_t param = FindParam(name);
            if (param == NotFound) {
                const bool isText = PyUnicode_Check(key) || PyBytes_Check(key);
                // A key that is no text is shown with its type, such as `int 1`, to tell it from
                // the text "1".
                unknown.push_back(
                    isText ? name : fmt::sprintf("%s %s", Py_TYPE(key)->tp_name, GetText(Check(PyObject_Repr(key)).Get())));
            } else if (++counts[param] == 2) {  // "a" and "A"
                repeated.push_back(names_[param]);
            }
        });
        bool hasQuestionMarks = false;
        for (std::size_t i = 0; i < names_.size(); ++i) {
            if (counts[i] > 0) continue;
            missing.push_back(names_[i]);
            // A missing marker called p and a number, such as p1, brings the hint about question
            // marks.
            hasQuestionMarks |= names_[i][0] == 'p' && TryParseDecimal<int>(std::string_view(names_[i]).substr(1));
        }
        std::string details;
        if (!missing.empty()) AddToList(details, "no value for " + ListNames(missing), "; ");
        if (!repeated.empty()) AddToList(details, "more than one value for " + ListNames(repeated), "; ");
        if (!unknown.empty()) AddToList(details, "no marker for " + ListNames(unknown, ""), "; ");
        if (hasQuestionMarks) details += ". Values for question marks belong in a tuple or a list";
        // With the right number of values an unknown name is the better headline. For the markers
        // a and b and a dict with a and c the message is "parameter `c` not found: no value for
        // :b; no marker for c".
        const bool isCountRight = values.Count() == std::ssize(names_);
        const std::string what =
            isCountRight && !unknown.empty() ? fmt::sprintf("parameter `%s` not found", unknown[0]) : WrongCount;
        throw Exception(what + ": " + details);
    }

    std::span<const std::string> names_;
    std::vector<std::size_t> byName_;  // their order; empty until a dict asks
    const std::optional<InputSizes>& sizes_;
    ParamValues values_;
};

}  // namespace

Variant PythonToVariant(PyObject* value) {
    switch (GetPythonType(value)) {
        case ptNone:
            return Variant::NullValue();
        case ptBool:
            return value == Py_True;
        case ptLong: {
            int isTooLarge = 0;
            // An int beyond 64 bits sets the flag and raises no Python error, so the flag needs
            // its own test. It is 1 or -1, depending on the side.
            const long long number = CheckNumber(PyLong_AsLongLongAndOverflow(value, &isTooLarge));
            if (isTooLarge) {
                throw Exception("cannot create value from the int object beyond 64 bits. Pass postgresql.numeric(str(value))");
            }
            return std::int64_t{number};
        }
        case ptFloat:
            return PyFloat_AS_DOUBLE(value);
        case ptUnicode:
            return GetText(value);
        case ptBytes:
            return ToBytes(AsBytes(GetBytes(value)));
        case ptBinary:
            return ToBytes(AsBytes(GetBinaryData(value)));
        case ptDate: {
            // Counts the days from DayOf1899. The day with number 0 takes the form of a TPgDate
            // instead, and KindOf calls both a date.
            const DateTime day{double(
                DayNumber(PyDateTime_GET_YEAR(value), PyDateTime_GET_MONTH(value), PyDateTime_GET_DAY(value)) - DayOf1899)};
            if (day.Days != 0) return day;
            const auto date = New<TPgDate>();  // 0 could be a time of day
            date->SetAsDateTime(day);
            return date;
        }
        case ptTime:
            return WithZone(value, ReadTime(value));
        case ptDateTime:
            return DateTimeToVariant(value);
        case ptSpecific:
            return SpecificToVariant(value);
        case ptNaN:
            return std::numeric_limits<double>::quiet_NaN();
        case ptInfinity:
            return std::numeric_limits<double>::infinity();
        case ptNegInfinity:
            return -std::numeric_limits<double>::infinity();
        default:
            RaiseUnsupported(value);
    }
}

// Reads one row or many into columns. The references to names and sizes are used until the last
// row is read, while the program's code may run, so the caller must keep both unchanged.
ParamValues BindParams(std::span<const std::string> names, PyObject* parameters, bool many,
                       const std::optional<InputSizes>& sizes) {
    if (!parameters) {
        if (!names.empty()) RaiseWrongCount(names);
        // Without parameters the result has 0 rows, while an empty tuple gives one row without
        // values. Declared sizes are not looked at here.
        return {};
    }
    ParamBinding binding(names, sizes);
    if (!many) {
        binding.AddRow(parameters);
        return binding.Take();
    }
    const TPythonSequence rows(parameters);
    // Exact lists and tuples have a length that can be had without running the program's code. It
    // is no more than a reservation, and the columns grow if more rows come.
    if (PyList_CheckExact(parameters) || PyTuple_CheckExact(parameters)) binding.Reserve(*rows.Count());
    Py_ssize_t count = 0;
    rows.ForEach([&](PyObject*, PyObject* items) {
        binding.AddRow(items);
        // Lets a long batch be interrupted between rows; the values read so far are then thrown
        // away.
        if (WasInterrupted(++count)) throw PythonError{};
    });
    return binding.Take();
}

InputSizes ReadInputSizes(PyObject* tuple) {
    InputSizes sizes;
    TPythonSequence(tuple).ForEach([&](PyObject*, PyObject* size) {
        switch (GetPythonType(size)) {
            case ptNone:
                // Leaves the parameter undeclared but keeps its place, since declarations are
                // matched to markers by position.
                return sizes.Params.push_back({ptUnknown});
            case ptLong:
                // An int declares a text. The number itself is not kept, so it sets no limit on
                // the length.
                return sizes.Params.push_back({ptUnicode, dtString});
            case ptType: {
                auto* type = reinterpret_cast<PyTypeObject*>(size);
                const TPythonType kind = ClassifyPythonTypeObject(type);
                return sizes.Params.push_back({kind, kind == ptSpecific ? FindValueDataType(type) : PythonTypeToDataType(kind)});
            }
            default:
                // Only noted here, so that the later entries keep their positions; CheckInputSizes
                // raises for it.
                return sizes.Params.push_back({ptUnknown, dtUnknown, false});
        }
    });
    return sizes;
}

// ConvertTo indexes the declarations by parameter without a check of its own and relies on this
// one.
void CheckInputSizes(const InputSizes& sizes, std::size_t count) {
    if (sizes.Params.size() != count) throw Exception("incorrect number of inputsizes, expected " + std::to_string(count));
    if (!std::ranges::all_of(sizes.Params, &InputSize::IsValid)) {
        throw Exception("invalid inputsize, must be an `int` or Type Object");
    }
}

Variant ConvertTo(const InputSizes& sizes, std::size_t param, Variant value) {
    const InputSize& size = sizes.Params[param];
    // Null fits any declaration, and a parameter without one keeps the value as it was read.
    if (value.IsNull() || size.Type == ptUnknown) return value;
    const TPythonType wanted = size.Type == ptBinary ? ptBytes : size.Type, kind = KindOf(value);
    // ptSpecific stands for many types, so two values of that kind may still differ and have to go
    // through the conversion.
    if (kind == wanted && kind != ptSpecific) return value;
    // Takes the bytes of the text as they are, without reading it as the server's notation for
    // binary data.
    if (wanted == ptBytes && kind == ptUnicode) return ToBytes(AsBytes(value.ToText()));
    // Bytes can become a text and nothing else. Other values need a declared type whose storage is
    // known, and of them only a text, handled above, can become bytes.
    const bool isConvertible = kind == ptBytes ? wanted == ptUnicode : size.DataType != dtUnknown && wanted != ptBytes;
    if (!isConvertible) throw Exception("invalid param type");
    try {
        return ConvertByText(size, kind, value, sizes.Settings);
    } catch (const Exception&) {
        // Whatever the conversion complained about, such as a fraction or an unreadable date, the
        // program gets this one message.
        throw Exception("invalid parameter value");
    }
}
