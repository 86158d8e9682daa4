#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "access/GeneratedSql.h"

class ESmartFetchError : public Exception {
public:
    using Exception::Exception;
};

// The rows of a large query, of which only a part will be looked at. Opening it reads the key fields of all rows. The other
// fields of a record come when one of them is asked for, together with those of some neighbours.
//
//     auto query = std::make_unique<TPgSQLRecordSet>(connection);
//     query->GetCommand().SetSQL("SELECT * FROM books ORDER BY title");
//     TSmartFetch books(std::move(query), PgSQLInfo);
//     books.Open();
class TSmartFetch final : public TMemData, private PartialRecords {
public:
    TSmartFetch(std::unique_ptr<TVkRecordSet> query, const TSQLInfo& info);
    ~TSmartFetch() override { storage_->Partial = nullptr; }

    std::string KeyFields;         // separated by ";"; empty: the primary keys of all tables in the query
    std::string PrefetchedFields;  // read with the keys. Only key fields and these can be sorted and filtered by
    int FetchRows = 25;            // records that are read together
    bool LiveBlock = true;         // only the records read last keep their fields; others are read again when needed

    int InternalCompareFieldValue(const Cell& a, TDataType aType, const Cell& b, TDataType bType,
                                  TCompareOptions options) const override;

    // To be called before the cells of a record are read directly. Raises "Record is not found" when the server has deleted the
    // record; the next move then passes over it.
    void CheckRecordFetched(const Item& record) const;

private:
    void InternalOpen() override;
    void InternalClose() override;
    void InitData() override;

    void BeforeMove() override;
    void RecordRemoved(const Item& record) override;
    void ReadField(const TFieldDesc& field, const Item& record, bool isToStay) override;
    void ReadRecord(const Item& record) override;
    // The values are those of records_.
    Variant ReadValue(const TFieldDesc& field, const Item& record) const override;
    Variant ReadFilterValue(const TFieldDesc& field, const Item& record) const override;
    void StoreValue(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const override;
    Ref<TBlob> ReadBlob(const TFieldDesc& field, const Item& record) const override;
    void StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const override;
    void InitSortColumn(TSortColumn& column) const override;
    TCompareOptions GetSortOptions(const TSortColumn& column) const override { return records_->GetSortOptions(column); }

    bool IsFirst(const TFieldDesc& field) const;
    void Run(const TGeneratedSql& sql) const;
    void ReadKeys();
    std::vector<std::size_t> GetGroup(std::size_t index) const;
    void ReadGroup(const std::vector<std::size_t>& group) const;
    void TakeRow(const Item& row, const std::vector<std::size_t>& group) const;
    void Release() const;

    const std::unique_ptr<TVkRecordSet> records_;  // runs the statements
    const TSQLInfo& info_;
    const TSubquery query_;
    TFieldList all_, keyFields_, firstFields_;  // firstFields_ are read at the beginning
    std::vector<Item*> items_;                  // in the order of the query; null where one is gone
    std::unordered_map<const Item*, std::size_t> indexes_;

    mutable std::vector<std::size_t> live_;  // records that have all their fields now
    mutable std::vector<bool> isFetched_;
    mutable std::vector<std::size_t> gone_;  // records to be removed
};
