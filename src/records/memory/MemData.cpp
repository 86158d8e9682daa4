/*
 * Moves a current position through records and lets several sets share one storage. The records
 * come in stored order or, once there is a RecordView, as that view shows them. position_ runs
 * from -1, before the first record, to Count(), after the last; passed_ counts records dropped
 * earlier, applied_ is a current record that the view does not show, and wentBack_ marks a
 * forward-only set sent back to its start. Navigation such as GetNextRecord calls Settle first,
 * and queries such as GetRecordCount call Arrange, so that the position meets an up-to-date view.
 */
#include "records/memory/MemData.h"

#include <algorithm>

#include "records/memory/RecordView.h"
#include "runtime/Error.h"
#include "runtime/OnFailure.h"

TMemData::TMemData() = default;

TMemData::~TMemData() { LeaveRecords(); }

void TMemData::TakeSettings(TMemData& other) {
    static_cast<TDataSettings&>(*this) = std::exchange(static_cast<TDataSettings&>(other), {});
    static_cast<TMemDataSettings&>(*this) = std::exchange(static_cast<TMemDataSettings&>(other), {});
    cachedUpdates_ = std::exchange(other.cachedUpdates_, false);
    if (!other.view_) return;
    static_cast<RecordViewSettings&>(MakeView()) = *other.view_;
    // LeaveRecords still needs the view, so the view is destroyed after it.
    other.LeaveRecords();
    other.view_.reset();
}

void TMemData::InitData() {
    LeaveRecords();
    TData::InitData();
}

void TMemData::AfterOpen() {
    if (OnCalcFields) MakeView();
    Arrange();
}

// A view may still hold former records; it counts while it belongs to storage_.
const std::vector<Item*>& TMemData::Shown() const { return view_ && view_->Records == storage_ ? view_->Shown : storage_->Items; }

int TMemData::FindShown(const Item& item) const {
    return view_ && view_->Records == storage_ && !view_->IsArranging() ? view_->Find(item) : -1;
}

// Navigation

int TMemData::GetRecordCount() const {
    Arrange();
    return passed_ + Count();
}

bool TMemData::GetBof() const {
    Arrange();
    return wentBack_ || (!applied_ && (position_ < 0 || passed_ + Count() == 0));
}

bool TMemData::GetEof() const {
    Arrange();
    return !applied_ && (position_ >= Count() || Count() == 0) && !CanFetchMore();
}

const Item* TMemData::GetCurrentItem() const {
    Arrange();
    return Here();
}

const Item* TMemData::Here() const {
    if (applied_) return applied_;
    return !wentBack_ && position_ >= 0 && position_ < Count() ? Shown()[static_cast<std::size_t>(position_)] : nullptr;
}

bool TMemData::IsCurrentSomewhere(const Item& item) const {
    return Here() == &item || std::ranges::any_of(Shared().Sets, [&](const auto* set) { return set->Here() == &item; });
}

void TMemData::SetToBegin() {
    const bool goesBack = IsForwardOnly() && position_ >= 0;
    // A forward-only set stays at its place, since earlier records may be gone: Bof is true, there
    // is no current record, and GetNextRecord goes on behind this place. wentBack_ is set last
    // because GoTo clears it.
    GoTo(goesBack ? position_ : -1);
    wentBack_ = goesBack;
}

void TMemData::SetToEnd() {
    Settle();
    while (FetchMore()) Arrange();
    GoTo(Count());
}

const Item* TMemData::GetNextRecord() {
    Settle();
    wentBack_ = false;
    // A hidden record has the place at which it would stand, so the record there is the next one:
    // position_ 3 steps to 2 and then to 3 again.
    if (std::exchange(applied_, nullptr)) --position_;
    // A loop, as fetched records may be hidden by the view and leave Count() unchanged.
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
    if (IsForwardOnly()) {
        SetToBegin();
        return nullptr;
    }
    GoTo(std::max(position_ - 1, -1));
    return GetCurrentItem();
}

int TMemData::GetRecordNo() const { return GetCurrentItem() && !applied_ ? passed_ + position_ + 1 : 0; }

void TMemData::SetRecordNo(int number) {
    Settle();
    while (number > passed_ + Count() && FetchMore()) Arrange();
    // With 100 records passed, number 105 is place 4. A place out of range, or before the current
    // one in a forward-only set, leaves the position alone.
    const int place = number - passed_ - 1;
    if (place >= (IsForwardOnly() ? std::max(position_, 0) : 0) && place < Count()) GoTo(place);
}

void TMemData::GoTo(int position, const Item* hidden) {
    position_ = position;
    applied_ = hidden;
    wentBack_ = false;
    if (view_) view_->Former.reset();
}

// Needs a view. A record that the view hides becomes current all the same, at the place where it
// would stand.
void TMemData::SetToItem(const Item& item) {
    const int place = view_->Find(item);
    place < 0 ? GoTo(view_->IndexFor(item), &item) : GoTo(place);
}

void TMemData::SetNear(const Item& item) { GoTo(std::min(view_->IndexFor(item), Count() - 1)); }

TMemData::Place TMemData::GetPlace() const {
    const auto* item = Here();
    return {item, !item && position_ >= 0};
}

void TMemData::SetPlace(const Place& place) {
    if (!place.Current.Record) return GoTo(place.IsAtEnd ? Count() : -1);
    if (!place.Current.IsOver()) SetNear(*place.Current.Record);
}

// Bookmarks

TBookmark TMemData::GetBookmark() const {
    const auto* item = GetCurrentItem();
    if (!item || applied_) return {};
    return {storage_, item, GetRecordNo(), item->Life};
}

int TMemData::PositionOf(const TBookmark& bookmark) const {
    if (!bookmark.IsIn(storage_)) return -1;
    const auto& shown = Shown();
    // The number is a first guess that can save the search; if another record stands there, the
    // search follows. A number of 0 or less becomes huge as an unsigned value and fails the size
    // test.
    const auto place = static_cast<std::size_t>(bookmark.RecordNo - 1);
    if (place < shown.size() && shown[place] == bookmark.Record) return bookmark.RecordNo - 1;
    const auto found = std::ranges::find(shown, bookmark.Record);
    return found == shown.end() ? -1 : static_cast<int>(found - shown.begin());
}

void TMemData::SetToBookmark(const TBookmark& bookmark) {
    Settle();
    const int position = PositionOf(bookmark);
    SetRecordNo(position < 0 ? bookmark.RecordNo : passed_ + position + 1);
}

bool TMemData::BookmarkValid(const TBookmark& bookmark) const {
    Arrange();
    if (bookmark.IsIn(storage_)) return PositionOf(bookmark) >= 0;
    return bookmark.RecordNo >= 1 && bookmark.RecordNo <= passed_ + Count();
}

int TMemData::CompareBookmarks(const TBookmark& a, const TBookmark& b) const {
    Arrange();
    if (a.RecordNo < 0 || b.RecordNo < 0) return Order(a.RecordNo < 0, b.RecordNo < 0);  // without a record: last
    const int aPosition = PositionOf(a), bPosition = PositionOf(b);
    // Positions and numbers are not mixed, because they can differ by passed_ or after sorting.
    return aPosition < 0 || bPosition < 0 ? Order(a.RecordNo, b.RecordNo) : Order(aPosition, bPosition);
}

// The view

RecordView& TMemData::MakeView() {
    if (!view_) {
        // With position_ at -1 there is no current record while the new view is arranged.
        const int position = std::exchange(position_, -1);
        view_ = std::make_unique<RecordView>(*this);
        Arrange();
        position_ = position;  // nothing is hidden yet
    }
    return *view_;
}

void TMemData::Arrange() const {
    if (view_) view_->Arrange();
}

void TMemData::Settle() {
    GetOwner().BeforeMove();
    if (!view_) return;
    // Sorting needs the whole set: a record fetched later could belong before the current one.
    if (!view_->IndexFieldNames.empty()) {
        while (FetchMore()) {
        }
    }
    Arrange();
}

// Records that only the set itself and its view hold have no copies.
bool TMemData::HasCopies() const { return storage_.use_count() > (view_ && view_->Records == storage_ ? 2 : 1); }

// Lets fetched records go, unless they are shared or have changes. passed_ grows first, while
// Count() still gives the number, and the view is cleared before the items it refers to.
void TMemData::DropRecords() {
    if (HasCopies() || Shared().HasChanges()) return;
    passed_ += Count();
    GoTo(-1);
    if (view_) view_->Clear();
    storage_->Clear();
    Shared().Known = 0;
    Shared().Lives.clear();
}

// Sharing records

TMemData& TMemData::GetOwner() const {
    auto* owner = Shared().Owner;
    return owner ? *owner : const_cast<TMemData&>(*this);
}

void TMemData::ShareData(TMemData& source) {
    if (&source == this || storage_ == source.storage_) return;
    auto& view = source.MakeView();
    Close();
    VK_ASSERT(!active_, "The records were opened", "MemData");
    LeaveRecords();  // from here on no function of the program is called until this set has its records
    if (source.Fields().Count() == 0 && source.storage_->Items.empty()) return;
    // The source is the first to take its records, also while it is still busy with former ones.
    if (view.Records != source.storage_) view.TakeRecords();
    MakeView();
    storage_ = source.storage_;
    active_ = true;
    // If arranging throws, the set is closed again and lets go of the source's records.
    const OnFailure close([this] {
        active_ = false;
        InitData();
    });
    Arrange();
}

// From the last one to the first. Each may close by itself, or even be destroyed.
void TMemData::CloseOthers(bool tellsThem) {
    // Holds the records, and with them the list of sets, while one set after another leaves them.
    const auto records = storage_;
    if (SharedOf(*records).Owner != this) return;
    for (;;) {
        const auto& sets = SharedOf(*records).Sets;
        const auto last = std::find_if(sets.rbegin(), sets.rend(), [this](const auto* set) { return set != this; });
        if (last == sets.rend()) return;
        TMemData* other = *last;
        // Called through a copy, because the handler may destroy the set that holds it. For the
        // same reason the pointer is just compared with the list afterwards, and used again if it
        // is still there.
        if (const auto onClose = other->OnCloseWithSource; onClose && tellsThem) onClose();
        if (std::ranges::find(sets, other) == sets.end()) continue;
        other->active_ = false;
        other->InitData();
    }
}

bool TMemData::ReleaseSharedData() {
    if (&GetOwner() == this) return false;
    InitData();
    return true;
}

// The other sets are closed while this one can still be the owner. `records` outlives Forget, so
// that the changes can be ended when no owner is left.
void TMemData::LeaveRecords() {
    GoTo(-1);
    passed_ = 0;
    if (!view_) return;
    CloseOthers(false);
    const auto records = view_->Records;
    view_->Forget();
    if (records && !SharedOf(*records).Owner) SharedOf(*records).EndChanges();
}
