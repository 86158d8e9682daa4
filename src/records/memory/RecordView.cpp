#include "records/memory/RecordView.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "runtime/FlagWhile.h"
#include "runtime/OnFailure.h"

// Records that arrive or change

void RecordView::Arrange() {
    if (isArranging_) return;  // the filter asks: what has its place by now is there
    const FlagWhile isArranging(isArranging_);
    constexpr int maxRounds = 10;  // a filter that changes records each time it is asked gets an end, too
    for (int round = 0; round < maxRounds; ++round) {
        if (Records != set_.storage_ && !TakeRecords()) return;
        TakeArrivals();
        if (Records != set_.storage_) continue;
        if (IsSettled() && Former) set_.SetNear(*Former);
        if (IsSettled()) return;
        AskFilter();
    }
}

bool RecordView::TakeRecords() {
    Forget();
    const auto records = set_.storage_;
    if (records->Fields.Count() == 0 && records->Items.empty()) return false;
    auto filter = std::make_shared<TFilter>(Filter->GetText());
    filter->Parse(records->Fields);
    IndexFields = set_.ParseIndexFieldNames(IndexFieldNames);
    Filter = std::move(filter);
    Records = records;
    auto& shared = SharedOf(*records);
    if (!shared.Owner) shared.Owner = &set_;
    shared.Sets.push_back(&set_);
    Refilter();
    return true;
}

void RecordView::Forget() {
    if (!Records) return Clear();  // somebody may have wanted it to ask about all of them
    auto& shared = SharedOf(*Records);
    std::erase(shared.Sets, &set_);
    if (shared.Owner == &set_) shared.Owner = nullptr;
    Records.reset();
    Filter = std::make_shared<TFilter>(Filter->GetText());  // the former one names their fields
    IndexFields.clear();
    Clear();
}

void RecordView::Clear() {
    for (auto* list : {&waiting_, &asked_}) list->clear();
    Former.reset();
    Shown.clear();
    wantsAll_ = false;
}

// Nobody may look at this set for a long time. Then it takes less to ask about all records than to remember each change.
void RecordView::Await(Item& item, bool isNew) {
    constexpr std::size_t few = 1000;
    wantsAll_ |= waiting_.size() > SharedOf(*Records).Known + few;
    if (wantsAll_) return waiting_.clear();
    waiting_.push_back({&item, isNew});
}

// The owner calculates their fields first.
void RecordView::TakeArrivals() {
    const auto records = Records;
    auto& shared = SharedOf(*records);
    while (shared.Known < records->Items.size()) {
        Item& item = shared.TakeArrival();
        const auto tellSets = [&, rounds = shared.Rounds] {
            const bool isNew = shared.Rounds == rounds;  // else some set may have found it, not yet calculated
            for (auto* set : shared.Sets) set->view_->Await(item, isNew);
        };
        const OnFailure tellAnyway(tellSets);
        if (shared.Owner) shared.Owner->Calculate(item);
        tellSets();
    }
}

void RecordView::AskFilter() {
    const auto records = Records;
    const bool areAll = std::exchange(wantsAll_, false);
    asked_ = std::exchange(waiting_, {});
    if (areAll) {
        asked_.clear();
        auto& shared = SharedOf(*records);
        ++shared.Rounds;
        for (std::size_t i = 0; i < shared.Known; ++i) asked_.push_back({records->Items[i], true});
    }
    std::unordered_set<const Item*> changed;
    std::erase_if(asked_, [&](const Asked& one) { return !one.IsNew && !changed.insert(one.Record).second; });
    if (!changed.empty()) std::erase_if(asked_, [&](const Asked& one) { return one.IsNew && changed.contains(one.Record); });
    const OnFailure askAgain([&] {
        std::ranges::copy_if(asked_, std::back_inserter(waiting_), [](const Asked& one) { return one.Record; });
        wantsAll_ |= areAll;
        asked_.clear();
    });
    for (std::size_t i = 0; i < asked_.size(); ++i) {
        const auto* record = asked_[i].Record;
        if (!record) continue;
        const bool isShown = AcceptsPresent(*record);
        if (Records != records) return;
        asked_[i].IsShown = isShown;
    }
    PlaceAsked(areAll);
    asked_.clear();
}

bool RecordView::Accepts(const Item& record, TItemStatus status) const {
    if (!ShownStatuses.Contains(status)) return false;
    const auto records = Records;  // whoever is asked may close them
    if (OnFilterRecord) {
        const auto accepts = OnFilterRecord;  // which may replace itself
        if (!accepts(record) || Records != records) return false;
    }
    const auto filter = Filter;
    return !filter->GetRoot() || Evaluator(set_, record, FilterOptions).IsTrue(*filter->GetRoot());
}

// A record that its source has lost is not shown, whatever the filter asks of it.
bool RecordView::AcceptsPresent(const Item& record) const {
    const auto records = Records;
    try {
        return Accepts(record, record.Status);
    } catch (const std::exception&) {
        const auto* partial = SharedOf(*records).Partial;
        if (Records == records && partial && partial->IsGone(record)) return false;
        throw;
    }
}

// Places

bool RecordView::IsBefore(const Item* a, const Item* b) const {
    const auto& owner = set_.GetOwner();
    for (const auto& column : IndexFields) {
        const int order = owner.CompareRecordFields(*a, *b, *column.FieldDesc, owner.GetSortOptions(column));
        if (order != 0) return (order < 0) != column.DescendingOrder;
    }
    return a->Place < b->Place;
}

int RecordView::IndexFor(const Item& record) const {
    const auto isBefore = std::bind_front(&RecordView::IsBefore, this);
    return static_cast<int>(std::lower_bound(Shown.begin(), Shown.end(), &record, isBefore) - Shown.begin());
}

// All those that were asked about. Of what the set has shown only the others stay, unless these were all.
void RecordView::PlaceAsked(bool areAll) {
    constexpr std::size_t few = 10;
    if (!areAll && IsSettled() && asked_.size() <= few) return PlaceFew();
    std::vector<Item*> accepted;
    std::unordered_set<const Item*> moved;
    for (const auto& [record, isNew, isShown] : asked_) {
        if (record && isShown) accepted.push_back(record);
        if (record && !isNew) moved.insert(record);
    }
    const auto isBefore = std::bind_front(&RecordView::IsBefore, this);
    if (!std::ranges::is_sorted(accepted, isBefore)) std::ranges::sort(accepted, isBefore);

    const bool areLast = accepted.empty() || Shown.empty() || IsBefore(Shown.back(), accepted.front());
    if (moved.empty() && areLast && !areAll && IsSettled()) {
        const bool isAtEnd = set_.position_ >= 0 && set_.position_ == std::ssize(Shown);
        Shown.insert(Shown.end(), accepted.begin(), accepted.end());
        if (isAtEnd) set_.position_ = static_cast<int>(Shown.size());
        return;
    }
    std::vector<Item*> others, shown;
    if (!areAll) std::ranges::copy_if(Shown, std::back_inserter(others), [&](const Item* item) { return !moved.contains(item); });
    if (!IsSettled()) std::ranges::sort(others, isBefore);  // some of them have changed while the filter was asked
    std::ranges::set_union(others, accepted, std::back_inserter(shown), isBefore);
    Replace(std::move(shown));
}

bool RecordView::IsInPlace(int index) const {
    return index >= 0 && (index == 0 || IsBefore(Shown[index - 1], Shown[index])) &&
           (index + 1 == std::ssize(Shown) || IsBefore(Shown[index], Shown[index + 1]));
}

// All others are in their places, so that nothing else has to be compared. Should a comparison fail, these come again.
void RecordView::PlaceFew() {
    const auto stays = [this](const Asked& one) { return one.Record && one.IsShown && IsInPlace(Find(*one.Record)); };
    if (std::ranges::all_of(asked_, stays)) return;
    Rearrange([this] {
        for (auto& [record, isNew, isShown] : asked_) {
            const int index = record && !std::exchange(isNew, false) ? Find(*record) : -1;
            if (index >= 0) Shown.erase(Shown.begin() + index);
        }
        for (const auto& [record, isNew, isShown] : asked_) {
            if (record && isShown) Shown.insert(Shown.begin() + IndexFor(*record), record);
        }
    });
}

void RecordView::Replace(std::vector<Item*> shown) {
    Rearrange([&] { Shown = std::move(shown); });
}

// The set stays on its record. When that is no longer there it goes to the next one, or the last.
template <class Change> void RecordView::Rearrange(const Change& change) {
    auto& position = set_.position_;
    const bool isAtEnd = position >= std::ssize(Shown);
    const Item* current = set_.applied_ ? set_.applied_ : position >= 0 && !isAtEnd ? Shown[position] : nullptr;
    const OnFailure stayInside([&] { position = std::min(position, static_cast<int>(Shown.size())); });
    change();
    const int count = static_cast<int>(Shown.size());
    if (current) {
        const int place = Find(*current);  // the order may be that of former values
        position = place < 0 ? IndexFor(*current) : place;
        if (!set_.applied_) position = std::min(position, count - 1);
    } else if (isAtEnd) {
        position = count;
    }
}

void RecordView::Sort(std::vector<TSortColumn> columns) {
    std::swap(IndexFields, columns);
    auto sorted = Shown;  // a comparison may fail
    {
        const OnFailure restore([&] { IndexFields = std::move(columns); });
        std::ranges::sort(sorted, std::bind_front(&RecordView::IsBefore, this));
    }
    Replace(std::move(sorted));
}

int RecordView::Find(const Item& item) const {
    const auto isAt = [&](int place) { return place >= 0 && place < std::ssize(Shown) && Shown[place] == &item; };
    if (isAt(set_.position_)) return set_.position_;
    if (const int place = IndexFor(item); isAt(place)) return place;
    if (IndexFields.empty()) return -1;
    const auto found = std::ranges::find(Shown, &item);  // it may have changed
    return found == Shown.end() ? -1 : static_cast<int>(found - Shown.begin());
}

void RecordView::Place(Item& item, bool isShown, bool isNew) {
    if (Records != set_.storage_) return;  // opened anew while the filter asks: the view will take all of them
    const bool areInPlace = !isArranging_ && IsSettled();
    Changed(item);  // comes again where others are at wrong places, or a comparison fails
    auto& position = set_.position_;
    const int old = isNew ? -1 : Find(item);
    const bool isCurrent = set_.applied_ ? set_.applied_ == &item : old >= 0 && old == position;
    const bool isInPlace = isShown && IsInPlace(old);
    if (old >= 0 && !isInPlace) Erase(old);
    if (isShown && !isInPlace) {
        const int place = IndexFor(item);
        Shown.insert(Shown.begin() + place, &item);
        position = isCurrent ? place : position + (position >= place);
    }
    if (isShown && isCurrent) set_.applied_ = nullptr;
    if (set_.applied_) position = IndexFor(*set_.applied_);
    if (areInPlace) waiting_.clear();
}

// A set that was on the record goes to the next one, or the last.
void RecordView::Erase(int index) {
    Shown.erase(Shown.begin() + index);
    auto& position = set_.position_;
    const bool wasLast = position == std::ssize(Shown) && !set_.applied_;
    if (position > index || wasLast) --position;
}

void RecordView::Remove(const std::vector<Item*>& items) {
    const std::unordered_set<const Item*> gone(items.begin(), items.end());
    std::erase_if(waiting_, [&](const Asked& one) { return gone.contains(one.Record); });
    for (auto& one : asked_) {
        if (gone.contains(one.Record)) one.Record = nullptr;
    }
    const auto* current = set_.Here();
    if (!Former && !IsSettled() && gone.contains(current)) Former.emplace(Records).Take(*current);
    constexpr std::size_t few = 10;
    if (items.size() <= few) {
        for (const auto* item : items) {
            if (const int index = Find(*item); index >= 0) Erase(index);
        }
    } else {
        Rearrange([&] { std::erase_if(Shown, [&](const Item* item) { return gone.contains(item); }); });
    }
    if (!gone.contains(set_.applied_)) return;
    set_.applied_ = nullptr;
    set_.position_ = std::min(set_.position_, static_cast<int>(Shown.size()) - 1);
}
