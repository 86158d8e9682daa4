#pragma once

#include <functional>
#include <memory>

#include "pg/statement/RowReader.h"
#include "records/pg/RowMembers.h"

class TPgSQLRecordSet;

// Reads rows for a record set: with fields that the program may know and change, with mapping rules, and with the members of
// rows.
class RecordReader final : public RowReader {
public:
    RecordReader(TPgSQLRecordSet& set, std::shared_ptr<RecordStorage>& storage);

    // In which values with a time zone are shown. It is the same for all rows of a result.
    const std::int32_t ShownZoneOffset;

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

    void CheckCanceled() const;

    TPgSQLRecordSet& set_;
    std::unique_ptr<RowMembers> members_;  // when there are columns of row types
    bool dropsRows_ = false;
};
