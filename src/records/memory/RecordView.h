#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "records/memory/MemData.h"

// What a program says about which records a set shows, and in what order. It outlasts the records.
struct RecordViewSettings {
    std::string IndexFieldNames;
    std::shared_ptr<TFilter> Filter = std::make_shared<TFilter>();
    TFilterOptions FilterOptions;
    std::function<bool(const Item&)> OnFilterRecord;
    EnumSet<TItemStatus> ShownStatuses = {TItemStatus::isUnmodified, TItemStatus::isUpdated, TItemStatus::isAppended};
};

// Which records a set shows, and in what order. Plain results do without a view: they show all records as these have come.
//
// What has arrived or changed waits until somebody looks at the set. Then the filter is asked, and the records go to their
// places. The filter may do whatever callers may: all it changes waits again. Nothing else in here calls the program.
struct RecordView : RecordViewSettings {
    explicit RecordView(TMemData& set) : set_(set) {}

    std::shared_ptr<RecordStorage> Records;
    std::vector<Item*> Shown;
    std::vector<TSortColumn> IndexFields;
    std::optional<RecBuf> Former;  // was current, and is gone: once all have their places the next one is current, or the last

    void Arrange();
    bool TakeRecords();  // those that the set has by now
    void Forget();       // the records
    void Clear();        // there are none at the moment

    void Sort(std::vector<TSortColumn> columns);
    void Refilter() { wantsAll_ = true; }

    bool Accepts(const Item& record, TItemStatus status) const;
    bool IsBefore(const Item* a, const Item* b) const;
    int IndexFor(const Item& record) const;  // its place among the shown ones
    int Find(const Item& item) const;        // -1 when it is not shown
    bool IsArranging() const { return isArranging_; }

    void Changed(Item& item) { Await(item, false); }
    void Place(Item& item, bool isShown, bool isNew = false);  // at once
    void Remove(const std::vector<Item*>& items);

private:
    struct Asked {
        Item* Record;
        bool IsNew;  // has never been shown
        bool IsShown = false;
    };

    bool IsSettled() const { return waiting_.empty() && !wantsAll_; }
    void Await(Item& item, bool isNew);
    void TakeArrivals();
    void AskFilter();
    bool AcceptsPresent(const Item& record) const;
    void PlaceAsked(bool areAll);
    bool IsInPlace(int index) const;  // among its neighbours
    void PlaceFew();
    template <class Change> void Rearrange(const Change& change);
    void Replace(std::vector<Item*> shown);
    void Erase(int index);

    TMemData& set_;
    std::vector<Asked> waiting_, asked_;
    bool wantsAll_ = false;  // instead of those that wait
    bool isArranging_ = false;
};
