/*
 * Moves a position through records that may still be arriving, and lets several sets show the same
 * ones. Without a view, records show as they came; with one, arrivals pass through its order and
 * filter first. Moves that look for a record begin with Settle, then fetch and arrange by turns
 * until it is there. The sets of a view are listed with the owner in front, whose source feeds the
 * others, too.
 */
#include "data/MemData.h"

#include <algorithm>
#include <exception>

#include "data/RecordView.h"

TMemData::~TMemData() { LeaveView(); }

void TMemData::InitData() {
    LeaveView();
    TData::InitData();
    position_ = -1;
}

// Navigation

int TMemData::GetRecordCount() const {
    Arrange();
    return Count();
}

bool TMemData::GetEof() const {
    Arrange();
    // On the last record this is still false, but an empty set is at its end even with the
    // position before the first.
    return (position_ >= Count() || Count() == 0) && !CanFetchMore();
}

void TMemData::SetToEnd() {
    Settle();
    while (FetchMore()) Arrange();
    position_ = Count();
}

const Item* TMemData::GetNextRecord() {
    Settle();
    // The filter may hide a whole batch of arrivals, so this goes on until a record is shown or no
    // more come.
    while (position_ + 1 >= Count()) {
        if (!FetchMore()) {
            position_ = Count();
            return nullptr;
        }
        Arrange();
    }
    ++position_;
    return GetCurrentItem();
}

const Item* TMemData::GetPriorRecord() {
    Settle();
    // From behind the last, at Count(), this gives the last record.
    position_ = std::max(position_ - 1, -1);
    return GetCurrentItem();
}

void TMemData::SetRecordNo(int number) {
    Settle();
    while (number > Count() && FetchMore()) Arrange();
    if (number >= 1 && number <= Count()) position_ = number - 1;
}

// Bookmarks

TBookmark TMemData::GetBookmark() const {
    const auto* item = GetCurrentItem();
    if (!item) return {};
    return {storage_, item, GetRecordNo()};
}

void TMemData::SetToBookmark(const TBookmark& bookmark) {
    Settle();
    // A hidden record has no place among the shown ones, so the old number decides.
    if (bookmark.Records == storage_ && bookmark.Record && !bookmark.Record->IsHidden) {
        SetToItem(*bookmark.Record);
    } else {
        SetRecordNo(bookmark.RecordNo);
    }
}

bool TMemData::BookmarkValid(const TBookmark& bookmark) const {
    Arrange();
    if (bookmark.Records == storage_ && bookmark.Record && !bookmark.Record->IsGone) return !bookmark.Record->IsHidden;
    return bookmark.RecordNo >= 1 && bookmark.RecordNo <= Count();
}

int TMemData::CompareBookmarks(const TBookmark& a, const TBookmark& b) const {
    const auto order = [](auto x, auto y) { return (x > y) - (x < y); };
    if (a.RecordNo < 0 || b.RecordNo < 0) return order(a.RecordNo < 0, b.RecordNo < 0);  // without a record: last
    const auto isHere = [this](const TBookmark& mark) { return mark.Records == storage_ && !mark.Record->IsHidden; };
    if (!isHere(a) || !isHere(b)) return order(a.RecordNo, b.RecordNo);
    return order(PositionOf(a), PositionOf(b));
}

int TMemData::PositionOf(const TBookmark& bookmark) const {
    const auto& items = storage_->Items;
    // The old number is tried first, which saves the search while the records before it are the
    // same.
    if (bookmark.RecordNo <= Count() && items[bookmark.RecordNo - 1] == bookmark.Record) return bookmark.RecordNo - 1;
    return static_cast<int>(std::ranges::find(items, bookmark.Record) - items.begin());
}

void TMemData::SetToItem(const Item& item) {
    const auto& items = storage_->Items;
    const auto found = std::ranges::find(items, &item);
    if (found != items.end()) position_ = static_cast<int>(found - items.begin());
}

// The view

RecordView& TMemData::MakeView() {
    if (!view_) {
        view_ = std::make_shared<RecordView>(*this);
        Arrange();
    }
    return *view_;
}

// The view, ready for a change: that may hide the current record, so the next one has arrived.
RecordView& TMemData::View() {
    auto& view = MakeView();
    Settle();
    while (position_ >= 0 && position_ + 1 == Count() && FetchMore()) Arrange();
    return view;
}

// Shared records come from where their owner has them.
bool TMemData::FetchMore() { return view_ ? view_->Sets.front()->Fetch() : Fetch(); }
bool TMemData::CanFetchMore() const { return view_ ? view_->Sets.front()->CanFetch() : CanFetch(); }

bool TMemData::OwnsView() const { return view_ && view_->Sets.front() == this; }

void TMemData::Arrange() const {
    if (view_) view_->Arrange(storage_);
}

void TMemData::Settle() {
    BeforeMove();
    if (!view_) return;
    if (!view_->IndexFieldNames.empty()) {
        // The first record in sorted order may be the last to arrive.
        while (FetchMore()) {
        }
    }
    Arrange();
}

// Sharing records

void TMemData::ShareData(TMemData& source) {
    if (&source == this) return;
    Close();
    LeaveView();
    // Gives the source a view if it has none, so that there is one to join.
    source.View();
    view_ = source.view_;
    // Joins at the back, since the front place marks the owner.
    view_->Sets.push_back(this);
    storage_ = source.storage_;
    position_ = -1;
    active_ = true;
}

bool TMemData::ReleaseSharedData() {
    if (!view_ || OwnsView()) return false;
    InitData();
    return true;
}

// The owner takes the records away from the others, and keeps its settings.
void TMemData::LeaveView() {
    if (!view_) return;
    if (!OwnsView()) {
        std::erase(view_->Sets, this);
        view_.reset();
        return;
    }
    while (view_->Sets.size() > 1) {
        TMemData& other = *view_->Sets.back();
        other.active_ = false;
        // By way of InitData and LeaveView the other set takes itself off the list, which is what
        // ends this loop.
        other.ReleaseSharedData();
    }
    // The texts of filter and order remain, to be parsed again for the next records.
    view_->Forget();
}
