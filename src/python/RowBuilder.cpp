/*
 * Turns the cells of stored records into Python tuples, lists or dicts. The constructor picks a
 * builder function for each column once, so that a row costs only one indirect call per value that
 * is not null. A builder returns a new reference, or nullptr with the interpreter's error set; the
 * row functions then drop what they have begun and pass the nullptr on. BuildEarly can make tuples
 * ahead of time, which BuildRow hands out later. The calling thread must hold the interpreter
 * throughout.
 */
#include "python/RowBuilder.h"

#include <algorithm>

#include "pg/format/ValueObject.h"
#include "pg/values/TypeCodes.h"
#include "python/Boundary.h"
#include "python/ErrorHandler.h"
#include "python/Module.h"
#include "python/types/Binary.h"
#include "python/types/NumericType.h"

namespace {

using Column = RowBuilder::Column;

// Numbers and texts

PyObject* BuildInt(const Cell& cell, const Column&) { return PyLong_FromLongLong(cell.Integer); }
// The cell keeps the 64 bits in a signed field, so the largest unsigned value lies there as -1 and
// needs the cast back.
PyObject* BuildUnsigned(const Cell& cell, const Column&) {
    return PyLong_FromUnsignedLongLong(static_cast<std::uint64_t>(cell.Integer));
}
PyObject* BuildFloat(const Cell& cell, const Column&) { return PyFloat_FromDouble(cell.Number); }
// An amount becomes a float where that is enough; otherwise it goes through the wire form of a
// numeric, so one column can give both Python types.
PyObject* BuildMoney(const Cell& cell, const Column&) {
    if (IsFloatEnough(cell)) [[likely]]
        return PyFloat_FromDouble(MoneyToFloat(cell));
    // Check throws, but a builder has to report failure as nullptr, so this part runs inside
    // Guard.
    return Guard([&] {
        ByteBuffer wire;
        CellToObject(cell, dtPgNumeric, dtPgNumeric).As<TPgNumeric>()->WriteWire(wire);
        return Check(NewNumeric(AsText(wire.Data())));
    });
}
PyObject* BuildBool(const Cell& cell, const Column&) { return PyBool_FromLong(cell.Integer != 0); }
PyObject* BuildText(const Cell& cell, const Column&) { return PyUnicode_DecodeUTF8(cell.Bytes, cell.Length, TextErrors); }
// The length counts bytes, not characters. Without an error handler the decoding is strict: half
// of a surrogate pair raises.
PyObject* BuildWideText(const Cell& cell, const Column&) {
    int order = -1;  // little-endian, and no mark to look for
    return PyUnicode_DecodeUTF16(cell.Bytes, cell.Length, nullptr, &order);
}
PyObject* BuildBytes(const Cell& cell, const Column&) { return PyBytes_FromStringAndSize(cell.Bytes, cell.Length); }
PyObject* BuildBinary(const Cell& cell, const Column&) { return NewBinary(cell.Text()); }
PyObject* BuildSpecific(const Cell& cell, const Column& column) { return column.Make(cell.Text()); }

// Dates and times

constexpr std::int64_t second = 1'000'000;

PyObject* RefuseDate() {
    PyErr_SetString(PyExc_ValueError, "Python has no date for this value: it is infinite or outside the years 1 to 9999");
    return nullptr;
}

PyObject* NewTime(std::int64_t microseconds, PyObject* zone) {
    // PostgreSQL allows 24:00:00 as a time, while datetime.time ends before midnight.
    if (microseconds >= PgDayTicks) {
        PyErr_SetString(PyExc_ValueError, "Python has no time for this value: its hour is 24");
        return nullptr;
    }
    // 45'296'000'789 microseconds are 45296 seconds and a rest of 789, which gives
    // 12:34:56.000789.
    const auto seconds = static_cast<int>(microseconds / second);
    return DateTimeCAPI.Time_FromTime(seconds / 3600, seconds / 60 % 60, seconds % 60, static_cast<int>(microseconds % second),
                                      zone, DateTimeCAPI.TimeType);
}

PyObject* NewDateTime(const DateTimeFields& value, PyObject* zone) {
    if (value.Year < 1 || value.Year > 9999) return RefuseDate();
    return DateTimeCAPI.DateTime_FromDateAndTime(value.Year, value.Month, value.Day, value.Hour, value.Minute, value.Second,
                                                 value.Microsecond, zone, DateTimeCAPI.DateTimeType);
}

// Borrowed; nullptr with the interpreter's error set.
PyObject* GetZone(const Cell& cell, const Column& column) {
    // For types with a zone, Length holds no length but the offset from UTC in seconds, such as
    // 7200 for +02:00.
    const auto offset = static_cast<std::int32_t>(cell.Length);
    // The column keeps the last zone, since neighbouring rows mostly share it. A different offset,
    // as after a change to summer time, replaces it. When making the zone fails, Zone stays empty
    // and the next cell tries again.
    if (!column.Zone || column.Offset != offset) {
        // The 1 asks for normalizing, which negative offsets need: -18000 seconds become -1 day
        // and 68400 seconds.
        const PyRef delta(DateTimeCAPI.Delta_FromDelta(0, offset, 0, 1, DateTimeCAPI.DeltaType));
        if (!delta) return nullptr;
        column.Zone = PyRef(DateTimeCAPI.TimeZone_FromTimeZone(delta.Get(), nullptr));
        column.Offset = offset;
    }
    return column.Zone.Get();
}

PyObject* BuildPgDate(const Cell& cell, const Column&) {
    constexpr std::int32_t lastDay = 3'652'059;  // 9999-12-31
    // Day 1 is 0001-01-01. The test comes before the cast, which would cut a larger number to 32
    // bits.
    if (cell.Integer < 1 || cell.Integer > lastDay) return RefuseDate();
    const DateTimeFields date = DateOfDay(static_cast<std::int32_t>(cell.Integer));
    return DateTimeCAPI.Date_FromDate(date.Year, date.Month, date.Day, DateTimeCAPI.DateType);
}

PyObject* BuildPgTime(const Cell& cell, const Column&) { return NewTime(cell.Integer, Py_None); }

PyObject* BuildPgTimeTZ(const Cell& cell, const Column& column) {
    PyObject* zone = GetZone(cell, column);
    return zone ? NewTime(cell.Integer, zone) : nullptr;
}

PyObject* BuildPgTimeStamp(const Cell& cell, const Column& column) {
    // This has to come before the offset is added, which would turn the two markers into ordinary
    // numbers.
    if (cell.Integer == PgInfinity || cell.Integer == PgMinusInfinity) return RefuseDate();
    PyObject* zone = GetZone(cell, column);
    if (!zone) return nullptr;
    // GetZone has just set Offset for this cell. Adding it turns UTC into the wall time that
    // belongs to the zone: 7200 adds 7'200'000'000 microseconds.
    const auto [days, ticks] = SplitTicks(cell.Integer + column.Offset * second);
    return NewDateTime(DecodePgTimeStamp(days, ticks), zone);
}

PyObject* BuildTimeStamp(const Cell& cell, const Column&) {
    return cell.Integer < 0 ? RefuseDate() : NewDateTime(FieldsOf(UnpackTimeStamp(cell.Integer)), Py_None);
}

PyObject* BuildCast(const Cell& cell, const Column& column) {
    // The cast makes a cell of its target type, and the builder for that type makes the object.
    return Guard([&] { return column.BuildCast(column.Cast->Read(cell), column); });
}

// A value that is not null never becomes None: what has no Python type of its own is shown as text.
RowBuilder::ValueBuilder FindBuilder(TDataType type, std::uint16_t subType, ValueMaker make) {
    switch (FamilyOf(type)) {
        case PgFamily::Integer:
            return type == dtUInt64 ? BuildUnsigned : BuildInt;
        case PgFamily::Float:
            return type == dtCurrency ? BuildMoney : BuildFloat;
        case PgFamily::Boolean:
            return BuildBool;
        case PgFamily::WideText:
            return BuildWideText;
        case PgFamily::Bytes:
            return type == dtBlob ? BuildBinary : BuildBytes;
        case PgFamily::Moment:
            return BuildTimeStamp;
        case PgFamily::ServerMoment:
            if (type == dtPgDate) return BuildPgDate;
            if (type == dtPgTimeStamp) return BuildPgTimeStamp;
            // Times with and without a zone share a data type here, and only the subtype tells
            // them apart.
            return subType == dtPgTimeTZ ? BuildPgTimeTZ : BuildPgTime;
        default:
            return make ? BuildSpecific : BuildText;
    }
}

}  // namespace

// The list of casts is either empty or has an entry for each column, where an empty entry means no
// cast.
RowBuilder::RowBuilder(std::shared_ptr<RecordStorage> storage, std::vector<TypeCast> casts)
    : storage_(std::move(storage)), casts_(std::move(casts)) {
    const auto count = static_cast<std::size_t>(Fields().Count());
    columns_.reserve(count);
    for (std::size_t i = 0; i < count; ++i) {
        // The columns keep pointers into casts_, so that vector must not grow or shrink
        // afterwards.
        TypeCast* cast = casts_.empty() || !casts_[i] ? nullptr : &casts_[i];
        const TDataType type = cast ? cast->DataType() : Field(i).DataType;
        const ValueMaker make = FindValueMaker(type);
        const ValueBuilder build = FindBuilder(type, cast ? cast->SubDataType() : Field(i).SubDataType, make);
        // One column that can hold containers is enough to have the collector watch the tuples.
        hasContainers_ |= IsContainerType(type);
        columns_.push_back({cast ? BuildCast : build, build, make, cast});
    }
}

// The downcast is not checked at run time: the storage must have fields of this type.
inline const TPgSQLFieldDesc& RowBuilder::Field(std::size_t index) const {
    return static_cast<const TPgSQLFieldDesc&>(Fields()[static_cast<int>(index)]);
}

// A cast changes the data type and length that a column reports, but the type name of the database
// and the size remain those of the field.
std::vector<ResultColumn> RowBuilder::GetColumns() const {
    std::vector<ResultColumn> columns;
    columns.reserve(columns_.size());
    for (std::size_t i = 0; i < columns_.size(); ++i) {
        const auto& field = Field(i);
        const TypeCast* cast = columns_[i].Cast;
        columns.emplace_back(field.Name, field.DatabaseType, cast ? cast->DataType() : field.DataType,
                             cast ? cast->Length() : field.Length, field.Size);
    }
    return columns;
}

inline PyObject* RowBuilder::BuildValue(const Cell* cells, std::size_t index) const {
    const Cell& cell = cells[index];
    // Nulls end here, so neither builders nor casts ever get one.
    if (cell.IsNull) {
        Py_INCREF(Py_None);
        return Py_None;
    }
    return columns_[index].Build(cell, columns_[index]);
}

// Fills a new tuple or list. The collector has no business with it until it is complete.
PyObject* RowBuilder::FillRow(PyObject* row, const Cell* cells) const {
    if (!row) return nullptr;
    // Building a value can start a collection, which must not come across a row with empty places.
    PyObject_GC_UnTrack(row);
    PyObject** const items = PySequence_Fast_ITEMS(row);
    for (std::size_t i = 0; i < columns_.size(); ++i) {
        items[i] = BuildValue(cells, i);
        if (!items[i]) {
            // This is fine for a row that is half full: the places not yet filled are nullptr, and
            // tuples and lists skip those when they go.
            Py_DECREF(row);
            return nullptr;
        }
    }
    return row;
}

// Where none of the values can be part of a cycle, the collector need not look at the tuple later on either. It would find that
// out by itself, but only in a collection that has to visit every row.
PyObject* RowBuilder::BuildTuple(const Cell* cells) const {
    PyObject* row = FillRow(PyTuple_New(static_cast<Py_ssize_t>(columns_.size())), cells);
    if (row && hasContainers_) PyObject_GC_Track(row);
    return row;
}

PyObject* RowBuilder::BuildList(const Cell* cells) const {
    PyObject* row = FillRow(PyList_New(static_cast<Py_ssize_t>(columns_.size())), cells);
    // Unlike a tuple, a list can be given a container later by the program, so it is tracked
    // whatever its columns are.
    if (row) PyObject_GC_Track(row);
    return row;
}

PyObject* RowBuilder::BuildDict(const Cell* cells) const {
    // The keys are made with the first dict and shared by the later ones. After a failure the loop
    // goes on at the name that is still lacking.
    while (names_.size() < columns_.size()) {
        const std::string& name = Field(names_.size()).Name;
        PyObject* key = PyUnicode_DecodeUTF8(name.data(), static_cast<Py_ssize_t>(name.size()), TextErrors);
        if (!key) return nullptr;
        PyUnicode_InternInPlace(&key);
        names_.emplace_back(key);
    }
    PyRef row(PyDict_New());
    for (std::size_t i = 0; row && i < columns_.size(); ++i) {
        const PyRef value(BuildValue(cells, i));
        // The dict takes references of its own, so value gives up its one. Of two columns with the
        // same name, the later wins: 1 AS a, 2 AS a gives {"a": 2}.
        if (!value || PyDict_SetItem(row.Get(), names_[i].Get(), value.Get()) < 0) return nullptr;
    }
    return row.Release();
}

bool RowBuilder::BuildEarly(std::size_t first, std::size_t last) {
    // The place in early_ is the record number, so a batch has to begin exactly where the last one
    // ended.
    if (first != early_.size()) return false;
    // Doubling avoids a new allocation for each small batch: with 1000 rows there and 100 to come,
    // there is room for 2000.
    early_.reserve(std::max(last, early_.size() * 2));
    for (std::size_t i = first; i < last; ++i) {
        PyRef row(BuildTuple(storage_->Items[i]->Cells()));
        if (!row) {
            // The error is not lost: BuildRow builds this record again when it is asked for, and
            // raises then. The rows before it stay usable.
            PyErr_Clear();
            return false;
        }
        early_.push_back(std::move(row));
    }
    return true;
}

// The record must exist in the storage, as its number is not checked here.
PyObject* RowBuilder::BuildRow(Py_ssize_t record, TPythonCursorRowType type) const {
    const auto index = static_cast<std::size_t>(record);
    const Cell* cells = storage_->Items[index]->Cells();
    switch (type) {
        case TPythonCursorRowType::rtList:
            return BuildList(cells);
        case TPythonCursorRowType::rtDict:
            return BuildDict(cells);
        default:
            // An early tuple is handed out once, with its reference. When the same record is
            // fetched again, its place is empty and the row is built anew.
            if (index < early_.size() && early_[index]) return early_[index].Release();
            return BuildTuple(cells);
    }
}

PyObject* RowBuilder::BuildRows(Py_ssize_t first, Py_ssize_t count, TPythonCursorRowType type) const {
    PyObject* rows = PyList_New(count);
    if (!rows) return nullptr;
    PyObject_GC_UnTrack(rows);  // until it is complete, nobody else may find it
    for (Py_ssize_t i = 0; i < count; ++i) {
        // An interruption ends the call like a failed row, and the rows built so far go with the
        // list.
        PyObject* row = WasInterrupted(i) ? nullptr : BuildRow(first + i, type);
        if (!row) {
            Py_DECREF(rows);
            return nullptr;
        }
        // The list takes over the reference to the row, so it is not released here.
        PyList_SET_ITEM(rows, i, row);
    }
    PyObject_GC_Track(rows);
    return rows;
}
