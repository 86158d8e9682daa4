#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <unordered_map>

#include "data/SharedObject.h"
#include "data/convert/MapRules.h"
#include "pg/format/TypeRegistry.h"
#include "pg/statement/Command.h"
#include "records/RecordSet.h"
#include "records/pg/ColumnInfo.h"

class MappedColumn;
class RecordReader;
struct PgRecordOrigin;
class TPgSQLLargeObject;
class TPgSideReading;

// See TVkRecordSetSettings.
struct TPgSQLRecordSetSettings {
    // How columns are stored; taken when the result is described.
    PgFieldOptions FieldOptions{.LongStrings = true, .InRecordStrings = true};

    // With FetchAll off: how many rows the server sends while the program works on the rows before. 0 stands for FetchRows, at
    // most 50; below 0 for none.
    int ReadAheadCount = 0;

    // With FetchAll off: the rows can be read on after the end of the transaction. The server stores them all for that, as it
    // does when rows are read in blocks without a transaction.
    bool WithHold = false;

    // Reads the content of large objects together with their rows. Otherwise it is read when somebody asks, in a transaction.
    bool FetchLargeObjects = false;

    // Fields are shown, and written, as these rules or those of the connection say when the result is described.
    TVkMapRules MapRules{PgDBTypeInfos};
};

// The rows of a PostgreSQL statement. The connection must outlive it.
//
//     TPgSQLRecordSet rows(connection);
//     rows.GetCommand().SetSQL("SELECT * FROM t WHERE id = :id");
//     rows.GetCommand().Params[0].SetValue(std::int64_t{5});
//     rows.Execute();
//     if (rows.ReturnsRows()) Show(rows.GetStorage());
class TPgSQLRecordSet final : public TVkRecordSet, public TPgSQLRecordSetSettings {
public:
    explicit TPgSQLRecordSet(TPgSQLConnection& connection);
    ~TPgSQLRecordSet() override;

    TPgSQLCommand& GetCommand() override { return command_; }
    std::unique_ptr<TVkRecordSet> NewReader() override;

    // Runs the statement once for each item of the parameter arrays. When the server returns rows they have all been read
    // afterwards, unless FetchAll is off. Data manipulation runs as one batch, all or nothing; other statements run one
    // after the other, and the last one's rows stay.
    void Execute(int iterations = 1) override;
    std::int64_t GetRowsAffected() const { return rowsAffected_; }  // by all iterations

    // The object itself: a TPgNumeric, a TPgRow... nullptr for null, and for types without such a class.
    Ref<TVkSharedObject> GetFieldObject(const TFieldDesc& field, const Item& record) const;

    // Begins to ask the catalog what DescribeFieldOrigins will want to know of the present fields, on another connection.
    void StartExtFieldsInfo();
    const TFieldOrigins& DescribeFieldOrigins(std::string_view query = {}) const override;
    Variant GetFieldAsParam(const TFieldDesc& field, const Item& record) const override;
    bool HasExactValue(const TFieldDesc& field) const override;
    void PartFrom(const Item& original, RecBuf& copy) const override;
    // The server's order of its own types.
    int InternalCompareFieldValue(const Cell& a, TDataType aType, const Cell& b, TDataType bType,
                                  TCompareOptions options) const override;

    bool ReturnsRows() const override { return returnsRows_; }
    void BreakFetch() override { breakFetch_ = true; }

private:
    friend class RecordReader;

    void InitData() override;
    void AfterOpen() override;
    void InternalPrepare() override;
    void InternalUnPrepare() override;
    void InternalOpen() override;
    bool Fetch() override;
    bool CanFetch() const override { return blocks_ != nullptr; }
    bool IsForwardOnly() const override { return UniDirectional; }
    void CheckIndexFieldNames() const override;
    void InitSortColumn(TSortColumn& column) const override;
    TCompareOptions GetSortOptions(const TSortColumn& column) const override;
    bool NeedConvertEOL() const override;
    // Values with a class of their own (format/ValueObject.h) as their text.
    Variant ReadValue(const TFieldDesc& field, const Item& record) const override;
    Variant ReadFilterValue(const TFieldDesc& field, const Item& record) const override;
    // A large object is read from the server when somebody asks for its content, and written by SetBlob.
    Ref<TBlob> ReadBlob(const TFieldDesc& field, const Item& record) const override;
    void StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const override;
    void FieldChanged(const TFieldDesc& field, RecBuf& record) const override;
    void PutDataFromVariant(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const override;

    TFieldList FindCopies(const TFieldDesc& field) const;
    Variant GetOwnValue(const TFieldDesc& field, const Cell& cell) const;
    std::int32_t ShownZone(const Cell& cell, const TFieldDesc& field) const;
    void PutShownValue(MappedColumn& mapping, RecBuf& record, const Variant& value, bool noRounding) const;
    void FieldsDescribed(TFieldDescs& fields);
    struct Blocks;
    void Run(int iterations);
    void ExecuteCursor(std::string_view name);
    bool NeverReturnsRows() const;  // known before it runs
    bool ReadsInBlocks() const;
    void RunInBlocks(std::unique_ptr<RecordReader> reader);
    bool RunAsCursor(RowReader& reader, const std::string& name);
    void ReadFirstBlock(TPgSQLCommand& command, RowReader& reader, const std::string& name);
    std::shared_ptr<TPgSideReading> RunBeside(RowReader& reader, const std::string& name);
    void StartReadAhead();
    void CountReturned(std::size_t rows);
    const PgRecordOrigin* GetOrigin() const;          // nullptr when there is no result
    CodecSettings GetSettings() const;                // those of the connection, and what the values were read with
    void CheckDatabase() const;                       // raises when the connection is in another one than the records are from
    void CheckStyles(const TFieldDesc& field) const;  // the same for a DateStyle that a text of the server may depend on
    void FindEncryptedFields();
    void ReadLargeObjects(std::size_t first);

    TPgSQLCommand command_;
    TPgSQLRecordSet* asker_ = nullptr;  // the set that this one reads for
    std::shared_ptr<Blocks> blocks_;    // of a result that may have more rows
    TFieldDescs keptFields_;            // of the prepared statement, or as the program wants them
    std::unordered_map<std::uint32_t, Ref<TPgSQLLargeObject>> largeObjects_;  // by their OID, when FetchLargeObjects is set
    std::int64_t rowsAffected_ = 0;
    bool returnsRows_ = false;
    bool tellsReading_ = true;  // false when somebody else shows the records
    std::atomic<bool> breakFetch_ = false;
    mutable TPgExtFieldsInfoThread extFieldsInfo_{command_.GetConnection()};
};
