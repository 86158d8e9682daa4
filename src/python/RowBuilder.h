#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "data/RecordStorage.h"
#include "pg/format/TypeCast.h"
#include "python/Description.h"
#include "python/PyRef.h"
#include "python/types/ValueTypes.h"

enum class TPythonCursorRowType : std::uint8_t { rtTuple, rtList, rtDict };

// Turns the records of a result into Python rows: at the fetch, or while a large result still arrives (EarlyRows.h). For each
// column one function, chosen here once by the storage type of its field, makes the values. What has no Python type becomes a
// str.
//
// No Python code runs meanwhile, apart from a garbage collection that the interpreter may choose to start.
class RowBuilder {
public:
    // `casts` has one item for each column, or is empty.
    RowBuilder(std::shared_ptr<RecordStorage> storage, std::vector<TypeCast> casts);

    const TFieldDescs& Fields() const { return storage_->Fields; }
    std::vector<ResultColumn> GetColumns() const;
    Py_ssize_t Count() const { return static_cast<Py_ssize_t>(storage_->Items.size()); }

    // One row, or a list of `count` rows. A new reference, or nullptr with the interpreter's error set.
    PyObject* BuildRow(Py_ssize_t record, TPythonCursorRowType type) const;
    PyObject* BuildRows(Py_ssize_t first, Py_ssize_t count, TPythonCursorRowType type) const;

    // Builds the next tuples ahead of the fetch that wants them. False when a row must wait for the fetch to raise its error.
    bool BuildEarly(std::size_t first, std::size_t last);
    bool IsOf(const std::shared_ptr<RecordStorage>& storage) const { return storage_ == storage; }

    struct Column;
    using ValueBuilder = PyObject* (*)(const Cell& cell, const Column& column);
    struct Column {
        ValueBuilder Build;
        ValueBuilder BuildCast;  // from the value that a type cast has given
        ValueMaker Make;         // of the module's own value types
        TypeCast* Cast;
        mutable PyRef Zone;               // the last value's time zone: mostly it is the next one's, too
        mutable std::int32_t Offset = 0;  // in seconds east
    };

private:
    PyObject* FillRow(PyObject* row, const Cell* cells) const;
    PyObject* BuildTuple(const Cell* cells) const;
    PyObject* BuildList(const Cell* cells) const;
    PyObject* BuildDict(const Cell* cells) const;
    PyObject* BuildValue(const Cell* cells, std::size_t index) const;

    const TPgSQLFieldDesc& Field(std::size_t index) const;

    std::shared_ptr<RecordStorage> storage_;
    std::vector<TypeCast> casts_;
    std::vector<Column> columns_;
    bool hasContainers_ = false;        // values that can refer to their own row
    mutable std::vector<PyRef> names_;  // made for the first dict
    mutable std::vector<PyRef> early_;  // the first tuples, each of them until it is fetched
};
