#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "data/convert/MapRules.h"
#include "pg/statement/RowReader.h"
#include "records/pg/RowMembers.h"

// Reads rows for a record set: with fields that the program may know and change, with mapping rules, and with the members of
// rows.
class RecordReader final : public RowReader {
public:
    // Once `canceled` is set, by any thread, reading ends with an error.
    RecordReader(TPgSQLConnection& connection, const PgFieldOptions& options, std::shared_ptr<RecordStorage>& storage,
                 const std::atomic<bool>& canceled)
        : RowReader(connection, options, storage), canceled_(canceled) {}

    // Called when the columns of a result have become fields, before they get unique names. May replace them by equal ones, and
    // add fields behind them.
    std::function<void(TFieldDescs&)> OnDescribed;

    // Of an equal result. What its columns have become again has the same members again.
    const TFieldDescs* FormerFields = nullptr;

    // In which values with a time zone are shown. It is the same for all rows of a result.
    std::int32_t ShownZoneOffset = 0;

    // The mapping rules of the record set; the connection has its own.
    const TVkMapRules* MapRules = nullptr;

    // Asked now and then while rows arrive. After the first yes, rows that still come are dropped.
    std::function<bool()> OnCheckCancel;
    bool IsCanceled() const { return dropsRows_; }

    void ReadOn(const CodecSettings& settings) override;
    void OnRows(RowBatch& rows) override;
    void OnCopyData(std::span<const std::byte> piece) override;

private:
    void FieldsMade(TFieldDescs& fields) override;
    bool FieldsDescribed() override;
    void CompleteRecord(Cell* cells) override { members_->Read(cells, storage_->Memory); }

    const TVkMapRule* FindRule(const TPgSQLFieldDesc& field) const;
    bool DescribeMembers();
    void CheckCanceled() const;

    const std::atomic<bool>& canceled_;
    std::unique_ptr<RowMembers> members_;  // when there are columns of row types
    bool dropsRows_ = false;
};
