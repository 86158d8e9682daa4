#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/Compare.h"
#include "data/Data.h"
#include "data/filter/Evaluator.h"
#include "runtime/EnumSet.h"

struct RecordView;

// A key of a sort order.
enum class TSortType : std::uint8_t { stCaseSensitive, stCaseInsensitive, stBinary };
struct TSortColumn {
    const TFieldDesc* FieldDesc;
    bool DescendingOrder = false;
    TSortType SortType = TSortType::stCaseSensitive;
};

// A record to come back to. When it is gone, the record with its number takes its place.
struct TBookmark {
    std::shared_ptr<const RecordStorage> Records;
    const Item* Record = nullptr;
    int RecordNo = -1;
};

// A change to a record on its way to where the records come from.
enum class TUpdateRecKind : std::uint8_t { ukUpdate, ukInsert, ukDelete };
using TUpdateRecKinds = EnumSet<TUpdateRecKind>;
struct TRecordUpdate {
    TUpdateRecKind Kind;
    RecBuf& NewRecord;      // may be changed, for instance to take values that the server has generated
    const Item& OldRecord;  // before the changes
    bool IsLast;            // of its kind
};

// Records in memory, with a current position: before the first, on a record, or behind the last.
//
// They can be sorted, filtered and edited here. Edited records go to OnChangeRecord one by one, or wait for ApplyUpdates:
//
//     data.SetIndexFieldNames("City; Name DESC");
//     data.SetFilterText("Age >= 18");
//     data.SetCachedUpdates(true);
//     RecBuf record = data.GetRecord();
//     data.PutFieldAsVariant(name, record, "Ann");
//     data.UpdateRecord(record);
class TMemData : public TData {
public:
    ~TMemData() override;

    // The number of shown records that have arrived so far.
    virtual int GetRecordCount() const;

    bool GetBof() const { return position_ < 0; }
    bool GetEof() const;
    void SetToBegin() { position_ = -1; }
    void SetToEnd();

    // Move to that record and return it; nullptr when there is none.
    const Item* GetNextRecord();
    const Item* GetPriorRecord();
    const Item* GetCurrentItem() const { return position_ >= 0 && position_ < Count() ? storage_->Items[position_] : nullptr; }

    int GetRecordNo() const { return GetCurrentItem() ? position_ + 1 : 0; }  // from 1; 0 without a current record
    void SetRecordNo(int number);                                             // stays where it is when there is no such record

    TBookmark GetBookmark() const;
    void SetToBookmark(const TBookmark& bookmark);
    bool BookmarkValid(const TBookmark& bookmark) const;
    int CompareBookmarks(const TBookmark& a, const TBookmark& b) const;  // by their places: -1, 0 or 1

    // Order: "Name DESC CIS; [First Name]". CIS ignores letter case, BIN compares bytes; an empty text restores the first order.
    // Raises "Invalid IndexFieldNames format!" or "Field %s not found".
    void SetIndexFieldNames(std::string_view names);

    // Filter: records that fail the expression or the function are not shown. Condition.h shows how expressions are written.
    // Where records are shared, their owner alone sets the expression.
    void SetFilterText(std::string_view text, TFilterOptions options = {});
    void SetOnFilterRecord(std::function<bool(const Item&)> accepts);
    void FilterUpdated();  // asks again about all records

    // Fills the calculated fields of a record, when it arrives and before a change to it is stored.
    std::function<void(RecBuf&)> OnCalcFields;

    // Editing. A filter may hide the record that has just been written; then the next one is current.
    RecBuf InitRecord() const { return RecBuf(storage_); }  // a new one, to be inserted
    RecBuf GetRecord() const;                               // a copy of the current one
    void InsertRecord(RecBuf& record);                      // before the current one, unless the records are sorted
    void AppendRecord(RecBuf& record);
    void UpdateRecord(RecBuf& record);  // replaces the current one
    void DeleteRecord();                // the next one is then current, or the last

    // Writes a change through before it is made here. An exception refuses it. The function may change the record, for instance
    // to take values that the server has generated, but must not touch those of this set.
    std::function<void(TUpdateRecKind, RecBuf&)> OnChangeRecord;

    // Cached updates: changes are made here alone, and can be undone until they are committed.
    void SetCachedUpdates(bool value);                     // off: cancels waiting changes
    bool LocalUpdate = false;                              // while it is set, changes do not wait for ApplyUpdates
    void SetShownStatuses(EnumSet<TItemStatus> statuses);  // all but isDeleted, unless set otherwise

    TItemStatus GetUpdateStatus() const;       // of the current record
    TUpdateRecAction GetUpdateResult() const;  // what the last ApplyUpdates made of it
    const Item* GetOldRecord() const;          // before its changes
    bool HasUpdates() const;                   // some change has not been applied
    bool HasUpdatedOrDeletedRecords() const;

    // Hands the waiting changes to OnApplyRecord, in the order of the records' first changes. OnApplyRecord returns urApplied,
    // or urSuspended to answer for several records at the next one, or urRetry to be asked again. An exception ends the call.
    void ApplyUpdates(TUpdateRecKinds kinds = {TUpdateRecKind::ukUpdate, TUpdateRecKind::ukInsert, TUpdateRecKind::ukDelete});
    std::function<TUpdateRecAction(const TRecordUpdate&)> OnApplyRecord;
    void CommitUpdates();   // makes applied changes final; applies waiting ones first
    void RestoreUpdates();  // after a rollback: what was applied waits again
    void CancelUpdates();
    void RevertRecord();  // cancels the changes of the current record

    // Shows the open records of another set, with the same order, filter and changes but a position of its own. Closing the
    // other set closes this one, too.
    void ShareData(TMemData& source);

protected:
    // Asks the source for more records; false when none came.
    virtual bool Fetch() { return false; }
    virtual bool CanFetch() const { return false; }
    // Called when the position is about to change, and before the records are arranged or edited.
    virtual void BeforeMove() {}
    // To be called before a record is copied or changed.
    void CompleteRecord(const Item& record) const {
        if (storage_->Partial) storage_->Partial->ReadRecord(record);
    }
    void InitData() override;
    void AfterOpen() override { Arrange(); }
    bool ReleaseSharedData() override;

    // Hooks for sort orders: may refuse any order, sets what its text does not say, and tells how a column is compared.
    virtual void CheckIndexFieldNames() const {}
    virtual void InitSortColumn(TSortColumn&) const {}
    virtual TCompareOptions GetSortOptions(const TSortColumn& column) const;

    // Fetch and CanFetch of the set that owns the records, which may be another one: see ShareData.
    bool FetchMore();
    bool CanFetchMore() const;

    int Count() const { return static_cast<int>(storage_->Items.size()); }

    int position_ = -1;

private:
    friend struct RecordView;

    RecordView& View();
    bool OwnsView() const;
    void LeaveView();

    // Puts records that have arrived into the order and through the filter. Nothing happens unless somebody has made a view.
    void Arrange() const;
    void Settle();  // the same, with all records when they are sorted
    RecordView& MakeView();
    void Revert(const std::function<bool(const Item&)>& isWanted);
    std::vector<TSortColumn> ParseIndexFieldNames(std::string_view text) const;

    Item& NeedCurrentItem() const;
    void CheckRecord(const RecBuf& record) const;
    void WriteThrough(TUpdateRecKind kind, RecBuf& record);
    bool KeepsChanges() const;
    int PositionOf(const TBookmark& bookmark) const;
    void SetToItem(const Item& item);
    TUpdateRecAction ApplyUpdate(std::size_t first, std::size_t index);

    std::shared_ptr<RecordView> view_;  // made when somebody sorts, filters, edits or shares the records
};
