#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/SortType.h"
#include "records/filter/Evaluator.h"
#include "records/memory/Compare.h"
#include "records/memory/Data.h"
#include "runtime/EnumSet.h"

struct RecordView;

// A key of a sort order.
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
    std::uint16_t Life = 0;  // of the record

    bool IsIn(const std::shared_ptr<RecordStorage>& records) const {
        return Records == records && Record && Record->Life == Life;
    }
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

// What a program sets for records that it shows and edits, next to their order and filter: see TDataSettings.
struct TMemDataSettings {
    // Fills the calculated fields of a record, when it arrives and when it changes.
    std::function<void(RecBuf&)> OnCalcFields;

    // Writes a change through before it is made here. An exception refuses it. The function may change the record, for instance
    // to take values that the server has generated.
    std::function<void(TUpdateRecKind, RecBuf&)> OnChangeRecord;

    // While it is set, cached updates take what the source has by now: it does not wait for ApplyUpdates. Edits still do, unless
    // the value that comes is neither the edited one nor the one from before.
    bool LocalUpdate = false;

    std::function<TUpdateRecAction(const TRecordUpdate&)> OnApplyRecord;  // see ApplyUpdates
    std::function<void()> OnApplyDone;                                    // all waiting changes have been handed over
    std::function<void()> OnAfterApplyUpdates;                            // and the set is back on its record
    std::function<void()> OnBeforeCancelUpdates;
    std::function<void()> OnRevertRecord;  // after each change that was cancelled

    std::function<void()> OnCloseWithSource;  // see ShareData
    std::function<void()> OnSyncRecords;      // another set has changed the records that this one shares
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
//
// The functions that a program sets may do with the set whatever the program may do elsewhere, and even close it.
class TMemData : public TData, public TMemDataSettings {
public:
    ~TMemData() override;

    // The number of shown records that have arrived so far.
    virtual int GetRecordCount() const;

    bool GetBof() const;
    bool GetEof() const;
    void SetToBegin();
    void SetToEnd();

    // Move to that record and return it; nullptr when there is none.
    const Item* GetNextRecord();
    const Item* GetPriorRecord();
    const Item* GetCurrentItem() const;

    int GetRecordNo() const;       // from 1; 0 without a current record
    void SetRecordNo(int number);  // stays where it is when there is no such record

    TBookmark GetBookmark() const;
    void SetToBookmark(const TBookmark& bookmark);
    bool BookmarkValid(const TBookmark& bookmark) const;
    int CompareBookmarks(const TBookmark& a, const TBookmark& b) const;  // by their places: -1, 0 or 1

    // Order: "Name DESC CIS; [First Name]". CIS ignores letter case, BIN compares bytes; an empty text restores the first order.
    // Raises "Invalid IndexFieldNames format!" or "Field %s not found".
    void SetIndexFieldNames(std::string_view names);

    std::string GetIndexFieldNames() const;
    std::vector<TSortColumn> GetIndexFields() const;  // none while the set is closed

    // Filter: records that fail the expression or the function are not shown. Condition.h shows how expressions are written.
    void SetFilterText(std::string_view text, TFilterOptions options = {});
    std::string GetFilterText() const;
    void SetOnFilterRecord(std::function<bool(const Item&)> accepts);
    void FilterUpdated();  // asks again about all records

    // Editing. A filter may hide the record that has just been written; then the next one is current.
    RecBuf InitRecord() const { return RecBuf(storage_); }  // a new one, to be inserted
    RecBuf GetRecord() const;                               // a copy of the current one
    void InsertRecord(RecBuf& record);                      // before the current one, unless the records are sorted
    void AppendRecord(RecBuf& record);
    void UpdateRecord(RecBuf& record);  // replaces all values of the current one: a form takes the record again after each save
    void DeleteRecord();                // the next one is then current, or the last

    // Cached updates: changes are made here alone, and can be undone until they are committed.
    void SetCachedUpdates(bool value);  // off: cancels waiting changes, and makes applied ones final
    bool GetCachedUpdates() const { return cachedUpdates_; }
    void SetShownStatuses(EnumSet<TItemStatus> statuses);  // all but isDeleted, unless set otherwise

    TItemStatus GetUpdateStatus() const;       // of the current record
    TUpdateRecAction GetUpdateResult() const;  // what the last ApplyUpdates made of it
    const Item* GetOldRecord() const;          // before its changes
    bool HasUpdates() const;                   // some change has not been applied
    bool HasUpdatedOrDeletedRecords() const;

    // Hands the waiting changes to OnApplyRecord, in the order of the records' first changes. Each time the changed record is the
    // current one, also a deleted one. OnApplyRecord returns urApplied, or urSuspended to answer for several records at the next
    // one, or urRetry to be asked again. An exception ends the call, and leaves the set on that record.
    void ApplyUpdates(TUpdateRecKinds kinds = {TUpdateRecKind::ukUpdate, TUpdateRecKind::ukInsert, TUpdateRecKind::ukDelete});
    void CommitUpdates();   // makes applied changes final; applies waiting ones first
    void RestoreUpdates();  // after a rollback: what was applied waits again
    void CancelUpdates();   // those that wait
    void RevertRecord();    // the same for the current record

    // Shows the open records of another set, in an order and through a filter of its own. All else belongs to the records: their
    // values, the changes that wait, the records that are still to come. A set without OnChangeRecord and cached updates of its
    // own writes its changes as the owner of the records does. When the other set has neither fields nor records, this one is
    // closed.
    //
    // Closing the owner closes this set, too. When there is a function for that, it is called first.
    void ShareData(TMemData& source);

    // The set that the records belong to: this one, unless it shares those of another.
    TMemData& GetOwner() const override;

protected:
    TMemData();

    // Takes the place of a set, which has no settings of its own afterwards.
    void TakeSettings(TMemData& other);

    // Asks the source for more records; false when none came.
    virtual bool Fetch() { return false; }
    virtual bool CanFetch() const { return false; }
    // The records come one after the other, and there is no way back.
    virtual bool IsForwardOnly() const { return false; }
    // For a source that is about to bring the next records, and keeps only those. Copies and waiting changes keep their records.
    void DropRecords();
    // Called when a position is about to change, and before the records are arranged or edited.
    virtual void BeforeMove() {}
    bool IsCurrentSomewhere(const Item& item) const;  // in a set that shows these records
    // Takes a record away that the source no longer has.
    void RemoveRecord(Item& item);
    // Called when a record is gone. Its memory may become that of another one.
    virtual void RecordRemoved(const Item&) {}
    // Fills the calculated fields of a record that has just been read.
    void Calculate(Item& item) const;
    // To be called before a record is copied or changed.
    void CompleteRecord(const Item& record) const {
        if (auto* partial = SharedOf(*storage_).Partial) partial->ReadRecord(record);
    }
    // The records in the order of this set, and the place of one among them: -1 when it is hidden, or while the filter is asked.
    const std::vector<Item*>& Shown() const;
    int FindShown(const Item& item) const;
    // Somebody else holds the records: a copy of one, a bookmark, another set.
    bool HasCopies() const;
    void InitData() override;
    void AfterOpen() override;
    void BeforeClose() override { CloseOthers(true); }
    bool ReleaseSharedData() override;

    // Hooks for sort orders: may refuse any order, sets what its text does not say, and tells how a column is compared.
    virtual void CheckIndexFieldNames() const {}
    virtual void InitSortColumn(TSortColumn&) const {}
    virtual TCompareOptions GetSortOptions(const TSortColumn& column) const;

    // Of the set that owns the records.
    bool FetchMore() { return GetOwner().Fetch(); }
    bool CanFetchMore() const { return GetOwner().CanFetch(); }

private:
    friend struct RecordView;

    SharedRecords& Shared() const { return SharedOf(*storage_); }

    // Nothing happens in these unless somebody has made a view.
    void Arrange() const;  // puts what has arrived or changed in its place
    void Settle();         // the same, with all records when they are sorted
    RecordView& MakeView();
    void LeaveRecords();
    void CloseOthers(bool tellsThem);
    int Count() const { return static_cast<int>(Shown().size()); }
    const Item* Here() const;                               // the current record, without arranging anything
    void GoTo(int position, const Item* hidden = nullptr);  // or to a record that is not shown, in front of that position
    void SetToItem(const Item& item);                       // also when it is not shown
    void SetNear(const Item& item);                         // or to the next one then, or the last
    struct Place {
        RecordLife Current;
        bool IsAtEnd;
    };
    Place GetPlace() const;
    void SetPlace(const Place& place);  // or near it, when the record is gone
    int PositionOf(const TBookmark& bookmark) const;
    std::vector<TSortColumn> ParseIndexFieldNames(std::string_view text) const;

    Item& NeedCurrentItem() const;
    class HeldRecord;
    HeldRecord HoldCurrentRecord();
    void CheckRecord(const RecBuf& record) const;
    void FetchFollowers(const Item* item = nullptr);
    void KeepValues(const Item& item, RecBuf& record) const;
    void Calculate(RecBuf& record) const;
    void Recalculate(Item& item) const;
    // The set whose settings say how changes get to the source.
    TMemData& GetWriter() const { return cachedUpdates_ || OnChangeRecord ? const_cast<TMemData&>(*this) : GetOwner(); }
    bool KeepsChanges(const Item* item = nullptr) const;
    bool WriteThrough(TUpdateRecKind kind, RecBuf& record, const Item* item);
    void CallAt(TMemData& set, const Item* item, const std::function<void()>& call);
    void TellOthers(Item& item) const;
    void Changed();  // at the end of all that changes records
    void Finish(const std::vector<Item*>& changes);
    void Revert(const std::vector<Item*>& items);
    TUpdateRecAction ApplyUpdate(std::uint32_t first, Item& item);

    int position_ = -1;              // among the shown records
    int passed_ = 0;                 // shown records that were dropped
    bool wentBack_ = false;          // from a record that has no way back
    const Item* applied_ = nullptr;  // the current record when it is not shown; position_ is that of the next one
    bool cachedUpdates_ = false;
    std::unique_ptr<RecordView> view_;  // made when somebody sorts, filters, edits or shares the records
};
