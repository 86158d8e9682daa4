#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "records/RecordSet.h"
#include "sql/SqlInfo.h"

struct TVkLoaderColumn {
    std::string Name;        // as in SQL; of a column that the table gave, as the catalog holds it
    int ActualFieldNo = -1;  // position in the table, from 0; -1 when the table did not give it
    TDataType DataType = dtUnknown;
    std::uint16_t SubDataType = 0;
    int Size = 0;      // of strings and bytes
    int DataSize = 0;  // what they take in a record
    int Precision = 0;
    int Scale = 0;
};

class TVkLoaderColumns : public std::vector<TVkLoaderColumn> {
public:
    using vector::vector;

    int IndexOf(std::string_view name) const;           // ignoring letter case; -1 when there is none
    TVkLoaderColumn& GetColumn(std::string_view name);  // raises "Invalid column name"
};

// Brings many rows into one table, cell by cell.
//
//     loader.TableName = "orders";
//     loader.CreateColumnsFromTable();
//     loader.Prepare();
//     for (int row = 1; row <= count; ++row) {
//         for (int column = 0; column < columns; ++column) loader.PutColumnData(column, row, ...);
//     }
//     loader.Finish();
//
// Cells that were not put are NULL.
class TVkLoader {
public:
    virtual ~TVkLoader() = default;
    TVkLoader(const TVkLoader&) = delete;
    TVkLoader& operator=(const TVkLoader&) = delete;

    std::string TableName;
    TVkLoaderColumns Columns;
    bool SkipReadOnlyFields = true;   // they do not become columns
    bool QuoteNames = false;          // column names keep their letter case
    bool ClearValuesAfterRow = true;  // else a cell that is not put has the value of the row before

    void CreateColumnsFromTable();  // replaces Columns by all columns of the table
    void ResolveColumnIndexes();    // finds the program's own columns in the table; those it does not have stay as they are

    void Prepare();
    // Rows count from 1, columns from 0. A cell of the next row first writes the present one.
    void PutColumnData(int column, std::int64_t row, Variant value);
    void FlushRow();    // writes the present row, when there is one
    void DiscardRow();  // or forgets it
    void Finish();      // writes what is left. Only then the load has succeeded
    void Reset();       // gives up

    std::int64_t GetLoadedRows() const { return loadedRows_; }

protected:
    TVkLoader(std::unique_ptr<TVkRecordSet> rows, const TSQLInfo& info) : rows_(std::move(rows)), info_(info) {}

    virtual void InternalPrepare() = 0;
    virtual void WriteRow(std::span<const Variant> values) = 0;
    virtual void InternalFinish() = 0;
    virtual void InternalReset() = 0;

    void GiveUp();  // Reset in the middle of a call

    TVkCommand& GetCommand() { return rows_->GetCommand(); }
    std::string GetTableSQL() const;  // the name for statements
    std::string GetColumnsSQL(std::string_view separator) const;

private:
    void DescribeTable();
    void CheckIdle() const;  // raises in handlers that are called while the server is asked
    template <class Action> void Ask(Action&& action);

    std::unique_ptr<TVkRecordSet> rows_;
    const TSQLInfo& info_;
    std::vector<Variant> values_;  // of the present row
    std::vector<Variant> kept_;    // the values that it began with
    std::int64_t loadedRows_ = 0;
    bool started_ = false;
    bool inRow_ = false;
    bool isAsking_ = false;
};

// Loads with one INSERT for each row, on any server. The INSERTs belong to the connection's transaction.
class TVkSimpleLoader final : public TVkLoader {
public:
    // The record set is the loader's own; its command runs the statements.
    TVkSimpleLoader(std::unique_ptr<TVkRecordSet> rows, const TSQLInfo& info) : TVkLoader(std::move(rows), info) {}

private:
    void InternalPrepare() override;
    void WriteRow(std::span<const Variant> values) override;
    void InternalFinish() override { GetCommand().Unprepare(); }
    void InternalReset() override { GetCommand().Unprepare(); }
};
