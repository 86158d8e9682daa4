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
    TFilter Filter;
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
    Item& Insert(const Item& record, std::size_t index, TItemStatus status);
    void Replace(Item& item, const Item& record, TItemStatus status);
    void Remove(Item& item);
    void SetHidden(std::size_t index, bool isHidden);

    // The states of a changed record.
    Item* CopyOf(const Item& record);
    void Restore(Item& item);  // to its rollback
    void DropRollback(Item& item);
    void SetResult(Item& item, TUpdateRecAction result);
    void ForgetChange(const Item& item);
    void Finish(const std::vector<Item*>& changed, TItemStatus gone);

private:
    TMemData& Owner() const { return *Sets.front(); }
    void AddArrivals();
    void Calculate(Item& item);
    int CompareRecords(const Item& a, const Item& b) const;

    std::size_t seen_ = 0;         // of the shown records; those behind them have just arrived
    std::uint32_t nextOrder_ = 0;  // for OriginalOrder
    bool isSorted_ = false;
};
