#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "records/GeneratedSql.h"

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
    // All settings of the query hold. Those of any set of records are this set's from now on; the others can still be changed
    // there, and count from the next Open on.
    TSmartFetch(std::unique_ptr<TVkRecordSet> query, const TSQLInfo& info);
    ~TSmartFetch() override;

    std::string KeyFields;         // separated by ";"; empty: the primary keys of all tables in the query
    std::string PrefetchedFields;  // read with the keys. Only key fields and these can be sorted by
    int FetchRows = 25;            // records that are read together
    bool LiveBlock = true;         // only the records read last keep their fields; others are read again when needed

    // A statement of the program's own that reads the key fields of all records, and any others. Empty: the usual one.
    std::function<std::string()> OnGetKeyOnlySQL;
    // Around each reading of further fields, of so many records at most. What these functions read themselves needs no telling.
    std::function<void(const Item& first, int count)> OnBeforeFetchByKey;
    std::function<void()> OnAfterFetchByKey;

    // The query, with these records: what writes them back takes it. The text and values of its command count from the next Open
    // on, too. It is not to be run. BreakFetch, and BreakExec of its command, end what this set reads.
    TVkRecordSet& GetQuery() const { return *query_; }

    int InternalCompareFieldValue(const Cell& a, TDataType aType, const Cell& b, TDataType bType,
                                  TCompareOptions options) const override {
        return query_->InternalCompareFieldValue(a, aType, b, bType, options);
    }

    // Reads the record, unless that has been done. Raises "Record is not found" when the server has deleted it; the next move
    // then passes over it.
    void CheckRecordFetched(const Item& record);

private:
    void InternalOpen() override;
    void InternalClose() override;
    void AfterOpen() override;
    void InitData() override;

    void BeforeMove() override;
    void RecordRemoved(const Item& record) override;
    void InitSortColumn(TSortColumn& column) const override;
    TCompareOptions GetSortOptions(const TSortColumn& column) const override { return query_->GetSortOptions(column); }
    const TData& GetInterpreter() const override { return *query_; }

    void ReadField(const TFieldDesc& field, const Item& record, bool isToStay) override;
    void ReadRecord(const Item& record) override;
    bool IsRead(const Item& record) const override;
    bool IsGone(const Item& record) const override;

    // Where the values of a record are.
    enum class State : std::uint8_t {
        Gone,  // the server has deleted it
        Key,   // only those of the first fields are here
        Read,  // all but the calculated ones are here
        Live,  // in the memory of the group that was read last
        Kept,  // in memory of their own, or gone with the record
    };

    // Members come with their row. The field may be the stored form of one.
    bool IsFirst(const TFieldDesc& field) const {
        if (field.ParentField) return IsFirst(*field.ParentField);
        return std::ranges::find(firstFields_, field.FieldNo, &TFieldDesc::FieldNo) != firstFields_.end();
    }
    State StateOf(const Item& record) const;
    void Run(const TGeneratedSql& sql);
    void CheckFields(const TFieldList& fields) const;
    void ReadKeys();
    void FindFirstFields();
    std::vector<std::size_t> GetGroup(std::size_t index) const;
    void ReadGroup(std::size_t index);
    void FetchGroup(std::size_t index);
    void CalculateRead(std::size_t index);
    std::string GetCondition(TGeneratedSql& sql, const std::vector<std::size_t>& group) const;
    void TakeRows(const std::vector<std::size_t>& group);
    int CompareKeys(const Item& a, const Item& b) const;
    void Release(std::size_t liveCount, std::size_t sourceCount);

    const std::unique_ptr<TVkRecordSet> query_;  // holds these records, too, and knows their values
    std::shared_ptr<TVkRecordSet> reader_;       // reads their values
    const TSQLInfo& info_;
    std::optional<TSubquery> subquery_;   // as it was when the set was opened
    TFieldList keyFields_, firstFields_;  // firstFields_ are read at the beginning
    std::vector<Item*> items_;            // in the order of the query; null where one is gone
    std::unordered_map<const Item*, std::size_t> indexes_;
    std::vector<State> states_;
    std::vector<std::size_t> live_;
    std::vector<std::size_t> gone_;  // records to be removed
    bool isReading_ = false;         // a group, with the functions of the program around it
    bool isCanceled_ = false;        // by OnCheckCancel, which was asked for the last statement
};
