/*
 * Edits records in memory and either writes each change through at once by OnChangeRecord or keeps
 * it in the view's list until ApplyUpdates hands it to OnApplyRecord. A kept change hangs on the
 * record: Status says what was done, Rollback what the source has, and the Rollback behind that
 * one what was there before anything was applied. CommitUpdates forgets applied changes, Revert
 * goes back to the Rollback, and RestoreUpdates makes applied changes wait again. Handlers may
 * close or revert records, so WriteThrough and ApplyUpdate check for that after the call.
 */
#include <algorithm>
#include <utility>

#include "data/RecordView.h"
#include "runtime/Error.h"

using enum TItemStatus;
using enum TUpdateRecAction;
using enum TUpdateRecKind;

// Editing

Item& TMemData::NeedCurrentItem() const {
    VK_ASSERT(GetCurrentItem(), "There is no current record", "MemData");
    return *storage_->Items[position_];
}

void TMemData::CheckRecord(const RecBuf& record) const {
    VK_ASSERT(&record.Records() == storage_.get(), "The record belongs to another result", "MemData");
}

// WriteThrough looks at CachedUpdates alone, so with LocalUpdate set as well an edit neither waits
// nor reaches OnChangeRecord: it alters only the records here.
bool TMemData::KeepsChanges() const { return view_ && view_->CachedUpdates && !LocalUpdate; }

// Runs before the edit is stored, so an exception from the handler leaves the stored record as it
// was. Callers get the view first, as view_ is used unchecked.
void TMemData::WriteThrough(TUpdateRecKind kind, RecBuf& record) {
    if (view_->CachedUpdates || !OnChangeRecord) return;
    const auto records = storage_;
    OnChangeRecord(kind, record);
    VK_ASSERT(records == storage_, "The records were closed", "MemData");
    if (kind != ukDelete && OnCalcFields) OnCalcFields(record);
}

RecBuf TMemData::GetRecord() const {
    Item& item = NeedCurrentItem();
    CompleteRecord(item);
    return RecBuf(storage_, item);
}

// The filter is asked before anything is written: it may fail.

void TMemData::InsertRecord(RecBuf& record) {
    CheckRecord(record);
    auto& view = View();
    VK_ASSERT(view.Records, "There are no fields", "MemData");
    if (OnCalcFields) OnCalcFields(record);
    const auto status = KeepsChanges() ? isAppended : isUnmodified;
    const bool isShown = view.Accepts(record, status);
    WriteThrough(ukInsert, record);

    // Without index fields a record goes before the current one. With 5 records and no current
    // one, it gets place 0 before the start and place 5 behind the end.
    std::size_t index = position_ < 0 ? 0 : storage_->AllItems.size();
    if (!view.IndexFields.empty()) {
        index = view.IndexFor(record);
    } else if (const auto* current = GetCurrentItem()) {
        index = view.IndexOf(*current);
    }
    Item& item = view.Insert(record, index, status, isShown);
    if (KeepsChanges()) view.StartChange(item, false);
    if (isShown) position_ = static_cast<int>(view.ShownIndex(index));
    view.SetShown(item, view.Accepts(item, status));  // OnChangeRecord may have changed it
}

void TMemData::AppendRecord(RecBuf& record) {
    SetToEnd();
    InsertRecord(record);
}

namespace {

bool IsInSource(const Item& item) { return !item.Rollback || item.Rollback->Status != isDeleted; }

// Such a record can be removed at once, as no rollback brings it back. One whose delete was
// applied and which was then edited has a second Rollback that is not isDeleted, so it has to
// stay.
bool IsNowhereElse(const Item& item) {
    return !IsInSource(item) && (!item.Rollback->Rollback || item.Rollback->Rollback->Status == isDeleted);
}

}  // namespace

void TMemData::UpdateRecord(RecBuf& record) {
    CheckRecord(record);
    auto& view = View();
    Item& item = NeedCurrentItem();
    CompleteRecord(item);
    if (OnCalcFields) OnCalcFields(record);
    // The status follows from what the source has: an appended record stays isAppended when
    // edited, but becomes isUpdated once its insert was applied. One whose delete was applied
    // becomes isAppended.
    const auto status = !KeepsChanges() ? item.Status : IsInSource(item) ? isUpdated : isAppended;
    const bool isShown = view.Accepts(record, status);
    WriteThrough(ukUpdate, record);

    if (KeepsChanges()) {
        // Only the first change saves the old values: after edits from 1 to 2 to 3, the Rollback
        // still has 1.
        if (item.Status == isUnmodified) view.StartChange(item, true);
        item.UpdateResult = urNone;
    }
    view.Replace(item, record, status, isShown);
    view.SetShown(item, view.Accepts(item, status));  // OnChangeRecord may have changed it
}

void TMemData::DeleteRecord() {
    auto& view = View();
    Item& item = NeedCurrentItem();
    if (KeepsChanges() && item.Status == isDeleted) return;
    if (OnChangeRecord && !view.CachedUpdates) {
        RecBuf record(storage_, item);
        WriteThrough(ukDelete, record);
    }
    if (!KeepsChanges() || IsNowhereElse(item)) {
        // With LocalUpdate the list may hold this record too, and it must not keep a pointer to a
        // removed one.
        view.TakeChanges([&](const Item& other) { return &other == &item; });
        view.Remove(item);
        return;
    }
    CompleteRecord(item);
    // The delete has to name the record as the source knows it, so an updated one takes back its
    // old values. Revert relies on this.
    const Item& source = item.Status == isUpdated ? *item.Rollback : item;
    const bool isShown = view.Accepts(source, isDeleted);
    if (item.Status == isUnmodified) view.StartChange(item, true);
    // When a delete was applied and the record then edited and deleted again, the source lacks it
    // already. Nothing has to be sent, so it counts as applied.
    item.UpdateResult = IsInSource(item) ? urNone : urApplied;
    view.Replace(item, source, isDeleted, isShown);
}

// The states of a record

Item* RecordView::CopyOf(const Item& record) {
    Item* copy = Records->NewItem();
    Records->CopyRecord(record, *copy);
    return copy;
}

void RecordView::StartChange(Item& item, bool isInSource) {
    item.Rollback = isInSource ? CopyOf(item) : Records->NewItem();
    if (!isInSource) item.Rollback->Status = isDeleted;
    Changes.push_back(&item);
}

// Releases the values of the nearest Rollback only. Callers that still need the one behind it take
// it out first, or the link to it is lost.
void RecordView::DropRollback(Item& item) {
    if (item.Rollback) Records->ReleaseObjects(*item.Rollback);
    item.Rollback = nullptr;
}

// An applied change makes the present values those of the source, while the oldest Rollback stays
// for RestoreUpdates. When 1 becomes 2 and is applied, the chain is 2, then 1. When 3 is applied
// as well, it is 3, then 1, and the copy of 2 is dropped.
void RecordView::SetResult(Item& item, TUpdateRecAction result) {
    item.UpdateResult = result;
    if (result != urApplied) return;
    Item* applied = CopyOf(item);
    if (item.Status == isDeleted) applied->Status = isDeleted;
    if (auto* committed = std::exchange(item.Rollback->Rollback, nullptr)) {
        DropRollback(item);
        applied->Rollback = committed;
    } else {
        applied->Rollback = item.Rollback;
    }
    item.Rollback = applied;
}

// During an apply, which walks through the list, an empty place stays.
std::vector<Item*> RecordView::TakeChanges(const std::function<bool(const Item&)>& isWanted) {
    std::vector<Item*> taken;
    for (auto*& item : Changes) {
        if (item && isWanted(*item)) taken.push_back(std::exchange(item, nullptr));
    }
    if (!IsApplying) std::erase(Changes, nullptr);
    return taken;
}

// Cached updates

void TMemData::SetCachedUpdates(bool value) {
    auto& view = MakeView();
    if (value == view.CachedUpdates) return;
    CancelUpdates();
    view.CachedUpdates = value;
    SetShownStatuses({isUnmodified, isUpdated, isAppended});
}

TItemStatus TMemData::GetUpdateStatus() const { return GetCurrentItem() ? GetCurrentItem()->Status : isUnmodified; }

TUpdateRecAction TMemData::GetUpdateResult() const { return GetCurrentItem() ? GetCurrentItem()->UpdateResult : urNone; }

const Item* TMemData::GetOldRecord() const {
    const auto* item = GetCurrentItem();
    return item && item->Status == isUpdated ? item->Rollback : item;
}

bool TMemData::HasUpdates() const {
    return view_ && std::ranges::any_of(view_->Changes, [](const Item* item) { return item && item->UpdateResult != urApplied; });
}

bool TMemData::HasUpdatedOrDeletedRecords() const {
    return view_ && std::ranges::any_of(view_->Changes, [](const Item* item) {
               return item && item->Status != isAppended && item->UpdateResult != urApplied;
           });
}

namespace {

TUpdateRecKind KindOf(const Item& item) {
    return item.Status == isAppended ? ukInsert : item.Status == isDeleted ? ukDelete : ukUpdate;
}

bool IsLastOfKind(const std::vector<Item*>& changes, std::size_t index) {
    return std::none_of(changes.begin() + static_cast<std::ptrdiff_t>(index) + 1, changes.end(), [&](const Item* item) {
        return item && item->Status == changes[index]->Status && item->UpdateResult != urApplied;
    });
}

}  // namespace

void TMemData::ApplyUpdates(TUpdateRecKinds kinds) {
    View();
    const auto view = view_;  // the program may close these records meanwhile
    if (!view->CachedUpdates) return;
    VK_ASSERT(!view->IsApplying, "Updates are being applied", "MemData");
    struct Applying {
        explicit Applying(RecordView& view) : View(view) { View.IsApplying = true; }
        ~Applying() {
            View.IsApplying = false;
            std::erase(View.Changes, nullptr);
        }
        RecordView& View;
    } applying(*view);

    const auto& changes = view->Changes;
    constexpr auto none = static_cast<std::size_t>(-1);
    std::size_t firstSuspended = none;  // its answer comes with that of a later one
    for (std::size_t i = 0; i < changes.size();) {
        Item* item = changes[i];
        const bool isWaiting = item && item->UpdateResult != urApplied;
        if (!isWaiting || !kinds.Contains(KindOf(*item))) {
            if (isWaiting) item->UpdateResult = urFail;
            ++i;
            continue;
        }
        const auto result = ApplyUpdate(std::min(firstSuspended, i), i);
        if (result == urSuspended) {
            firstSuspended = std::min(firstSuspended, i++);
            continue;
        }
        // If changes 2 and 3 are suspended and 4 gets an answer, they share it: urRetry goes back
        // to 2, any other answer goes on at 5.
        i = result == urRetry ? std::min(firstSuspended, i) : i + 1;
        firstSuspended = none;
    }
}

// The answer is also that for the suspended ones from `first` on.
TUpdateRecAction TMemData::ApplyUpdate(std::size_t first, std::size_t index) {
    // The handler may close the records. These two pointers keep the view and the memory of the
    // item alive until the end.
    const auto view = view_;
    const auto records = storage_;
    const auto& changes = view->Changes;
    Item& item = *changes[index];
    // Records is compared first: after a close the list need not have this place any more.
    const auto isThere = [&] { return view->Records == records && changes[index] == &item; };  // neither closed nor reverted
    TUpdateRecAction result = urFail;
    const auto setResults = [&] {
        if (view->Records != records) return;
        if (isThere()) view->SetResult(item, result);
        for (std::size_t i = first; i < index && result != urSuspended; ++i) {
            if (changes[i] && changes[i]->UpdateResult == urSuspended) view->SetResult(*changes[i], result);
        }
    };

    const auto kind = KindOf(item);
    RecBuf newRecord(records, item);
    try {
        const Item& oldRecord = kind == ukUpdate ? *item.Rollback : item;
        if (OnApplyRecord) result = OnApplyRecord({kind, newRecord, oldRecord, IsLastOfKind(changes, index)});
    } catch (...) {
        setResults();
        SetToItem(item);
        throw;
    }
    const bool isReplaced = kind != ukDelete && result != urSkip;
    // The handler may have put values into newRecord. They have to be stored before setResults,
    // since SetResult copies the item as what the source now has.
    if (isReplaced && isThere()) view->Replace(item, newRecord, item.Status, !item.IsHidden);
    setResults();
    // Only now, as the filter may fail.
    if (isReplaced && isThere()) view->SetShown(item, view->Accepts(item, item.Status));
    return result;
}

void TMemData::CommitUpdates() {
    if (!view_) return;
    if (HasUpdates() && !view_->IsApplying) ApplyUpdates();
    if (!view_ || view_->Changes.empty()) return;
    auto& view = View();
    const auto applied = view.TakeChanges([](const Item& item) { return item.UpdateResult == urApplied; });
    for (auto* item : view.Changes) {
        if (item) view.DropRollback(*item->Rollback);  // no way back behind what has been applied
    }
    // Applied deletes are gone for good and other applied records become unmodified. Changes that
    // were not applied stay in the list.
    view.Finish(applied, isDeleted);
}

void TMemData::CancelUpdates() {
    Revert([](const Item&) { return true; });
}

void TMemData::RevertRecord() {
    if (GetUpdateStatus() == isUnmodified) return;
    Revert([current = GetCurrentItem()](const Item& item) { return &item == current; });
}

void TMemData::Revert(const std::function<bool(const Item&)>& isWanted) {
    if (!view_ || view_->Changes.empty()) return;
    auto& view = View();
    const auto changes = view.TakeChanges(isWanted);
    // Deleted records need no copy, as DeleteRecord has left them with the source's values.
    // Appended ones are dropped by Finish.
    for (auto* item : changes) {
        if (item->Status == isUpdated) storage_->CopyRecord(*item->Rollback, *item);
    }
    view.Finish(changes, isAppended);
}

void TMemData::RestoreUpdates() {
    if (!view_ || view_->Changes.empty()) return;
    auto& view = View();
    for (auto* item : view.Changes) {
        if (!item) continue;
        item->UpdateResult = urNone;
        // The oldest state becomes the Rollback again, so the status is found anew: a record
        // inserted, applied and then edited is isUpdated, but with the insert undone it is
        // isAppended.
        if (auto* committed = std::exchange(item->Rollback->Rollback, nullptr)) {
            view.DropRollback(*item);
            item->Rollback = committed;
        }
        if (item->Status != isDeleted) {
            item->Status = IsInSource(*item) ? isUpdated : isAppended;
        } else if (IsInSource(*item)) {
            // An update applied before the delete is undone too: a record changed from 1 to 2,
            // applied and then deleted holds 2 and gets 1 back.
            storage_->CopyRecord(*item->Rollback, *item);
        }
    }
    // Inserted, applied and then deleted: with the insert undone, nothing is left to delete.
    const auto isGone = [](const Item& item) { return item.Status == isDeleted && !IsInSource(item); };
    for (auto* item : view.TakeChanges(isGone)) view.Remove(*item);
    view.Rearrange(view.Changes);
}

// The records have no changes any more. Those with the given status are gone.
void RecordView::Finish(const std::vector<Item*>& changed, TItemStatus gone) {
    for (auto* item : changed) {
        item->IsGone = item->IsHidden = item->Status == gone;
        if (item->IsGone) Records->ReleaseObjects(*item);
        DropRollback(*item);
        item->Status = isUnmodified;
        item->UpdateResult = urNone;
    }
    Rearrange(changed);
}

void RecordView::Rearrange(const std::vector<Item*>& changed) {
    try {
        for (auto* item : changed) {
            if (item && !item->IsGone) item->IsHidden = !Accepts(*item, item->Status);
        }
        Sort();
    } catch (...) {
        // The filter may fail halfway, with some records marked anew. The list is still rebuilt to
        // agree with the marks.
        Show();
        throw;
    }
    Show();
}
