#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "data/MemData.h"

// The part of TMemData that plain results do without: which of the records are shown, in what order, and the changes that wait.
struct RecordView {
    explicit RecordView(TMemData& owner) : Sets{&owner} {}

    std::vector<TMemData*> Sets;  // that show these records, each at a position of its own; the first one owns them

    // Settings. They outlast the records.
    std::string IndexFieldNames;
    std::unique_ptr<TFilter> Filter = std::make_unique<TFilter>();
    TFilterOptions FilterOptions;
    std::function<bool(const Item&)> OnFilterRecord;
    EnumSet<TItemStatus> ShownStatuses = {TItemStatus::isUnmodified, TItemStatus::isUpdated, TItemStatus::isAppended};
    bool CachedUpdates = false;

    std::shared_ptr<RecordStorage> Records;  // also keeps the source from using their memory again
    std::vector<TSortColumn> IndexFields;
    std::vector<Item*> Changes;  // records whose status is not isUnmodified; null where one was reverted during an apply
    bool IsApplying = false;

    // Takes over new records, or new ones behind those it knows.
    void Arrange(const std::shared_ptr<RecordStorage>& records);
    void Forget();

    void Sort();      // by the index fields, or back to the order before; then call Show
    void Refilter();  // asks the filter about all records
    void Show();      // rebuilds the list of shown records after changes to several
    bool Accepts(const Item& record, TItemStatus status) const;

    // For one record. `index` is a place among all records.
    std::size_t IndexOf(const Item& item) const;
    std::size_t ShownIndex(std::size_t index) const;  // among the shown ones
    std::size_t IndexFor(const Item& record) const;   // in the order of the index fields
    Item& Insert(const Item& record, std::size_t index, TItemStatus status, bool isShown);
    void Replace(Item& item, const Item& record, TItemStatus status, bool isShown);
    void Remove(Item& item);
    void SetShown(Item& item, bool isShown);

    // The rollback of a changed record says what its source has, and the rollback of that one, if there is any, what the source
    // has after a rollback. Where the source has no such record, the rollback has the status isDeleted.
    Item* CopyOf(const Item& record);
    void StartChange(Item& item, bool isInSource);
    void SetResult(Item& item, TUpdateRecAction result);
    void DropRollback(Item& item);
    // Takes records from the list of changes.
    std::vector<Item*> TakeChanges(const std::function<bool(const Item&)>& isWanted);
    void Finish(const std::vector<Item*>& changed, TItemStatus gone);
    void Rearrange(const std::vector<Item*>& changed);

private:
    TMemData& Owner() const { return *Sets.front(); }
    void SetHidden(std::size_t index, bool isHidden);
    void AddArrivals();
    void Calculate(Item& item);
    int CompareRecords(const Item& a, const Item& b) const;

    std::size_t seen_ = 0;         // of the shown records; those behind them have just arrived
    std::uint32_t nextOrder_ = 0;  // for OriginalOrder
    bool isSorted_ = false;
};
