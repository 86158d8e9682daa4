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

bool TMemData::KeepsChanges() const { return view_ && view_->CachedUpdates && !LocalUpdate; }

void TMemData::WriteThrough(TUpdateRecKind kind, const Item& record) {
    if (view_->CachedUpdates || !OnChangeRecord) return;
    const auto records = storage_;
    OnChangeRecord(kind, record);
    VK_ASSERT(records == storage_, "The records were closed", "MemData");
}

RecBuf TMemData::GetRecord() const { return RecBuf(storage_, NeedCurrentItem()); }

void TMemData::InsertRecord(RecBuf& record) {
    CheckRecord(record);
    auto& view = View();
    VK_ASSERT(view.Records, "There are no fields", "MemData");
    if (OnCalcFields) OnCalcFields(record);
    WriteThrough(ukInsert, record);

    std::size_t index = position_ < 0 ? 0 : storage_->AllItems.size();
    if (!view.IndexFields.empty()) {
        index = view.IndexFor(record);
    } else if (const auto* current = GetCurrentItem()) {
        index = view.IndexOf(*current);
    }
    Item& item = view.Insert(record, index, KeepsChanges() ? isAppended : isUnmodified);
    if (KeepsChanges()) view.Changes.push_back(&item);
    if (!item.IsHidden) position_ = static_cast<int>(view.ShownIndex(index));
}

void TMemData::AppendRecord(RecBuf& record) {
    SetToEnd();
    InsertRecord(record);
}

void TMemData::UpdateRecord(RecBuf& record) {
    CheckRecord(record);
    auto& view = View();
    Item& item = NeedCurrentItem();
    if (OnCalcFields) OnCalcFields(record);
    WriteThrough(ukUpdate, record);
    if (!KeepsChanges()) return view.Replace(item, record, item.Status);

    const RecBuf before(storage_, item);
    const TItemStatus oldStatus = item.Status;
    const bool isNew = oldStatus == isAppended && item.UpdateResult != urApplied;
    view.Replace(item, record, isNew ? isAppended : isUpdated);
    if (oldStatus == isUnmodified) view.Changes.push_back(&item);
    if (!isNew && !item.Rollback) item.Rollback = view.CopyOf(before);
    item.UpdateResult = urNone;
}

void TMemData::DeleteRecord() {
    auto& view = View();
    Item& item = NeedCurrentItem();
    if (position_ + 1 == Count() && FetchMore()) Arrange();  // for the next one to be there
    WriteThrough(ukDelete, item);

    const bool isNew = item.Status == isAppended && item.UpdateResult != urApplied;
    if (!KeepsChanges() || isNew) {
        view.ForgetChange(item);
        view.Remove(item);
        return;
    }
    if (item.Status == isDeleted) return;
    if (item.Status == isUpdated) view.Restore(item);
    if (item.Status == isUnmodified) view.Changes.push_back(&item);
    item.Status = isDeleted;
    item.UpdateResult = urNone;
    view.SetHidden(view.IndexOf(item), !view.Accepts(item, isDeleted));
}

// The states of a record

Item* RecordView::CopyOf(const Item& record) {
    Item* copy = Records->NewItem();
    Records->CopyRecord(record, *copy);
    return copy;
}

void RecordView::DropRollback(Item& item) {
    if (item.Rollback) Records->ReleaseObjects(*item.Rollback);
    item.Rollback = nullptr;
}

// What the record was before an apply stays, in case that is rolled back.
void RecordView::Restore(Item& item) {
    if (!item.Rollback) return;
    Replace(item, *item.Rollback, item.Status);
    Item* beforeApply = std::exchange(item.Rollback->Rollback, nullptr);
    DropRollback(item);
    item.Rollback = beforeApply;
}

void RecordView::SetResult(Item& item, TUpdateRecAction result) {
    item.UpdateResult = result;
    if (result == urApplied && item.Status == isAppended) item.IsInserted = true;
    if (result != urApplied || item.Status != isUpdated) return;
    // Canceling further changes leads back to this. Only the values before the first apply are kept besides.
    Item* applied = CopyOf(item);
    Item* before = item.Rollback;
    if (before->Rollback) {
        applied->Rollback = std::exchange(before->Rollback, nullptr);
        DropRollback(item);
    } else {
        applied->Rollback = before;
    }
    item.Rollback = applied;
}

void RecordView::ForgetChange(const Item& item) {
    const auto found = std::ranges::find(Changes, &item);
    if (found == Changes.end()) return;
    if (IsApplying) {
        *found = nullptr;
    } else {
        Changes.erase(found);
    }
}

// Cached updates

void TMemData::SetCachedUpdates(bool value) {
    auto& view = View();
    if (value == view.CachedUpdates) return;
    CancelUpdates();
    view.CachedUpdates = value;
    SetShownStatuses({isUnmodified, isUpdated, isAppended});
}

TItemStatus TMemData::GetUpdateStatus() const { return GetCurrentItem() ? GetCurrentItem()->Status : isUnmodified; }

TUpdateRecAction TMemData::GetUpdateResult() const { return GetCurrentItem() ? GetCurrentItem()->UpdateResult : urNone; }

const Item* TMemData::GetOldRecord() const {
    const auto* item = GetCurrentItem();
    return item && item->Rollback && item->Status == isUpdated ? item->Rollback : item;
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
        if (!item || item->UpdateResult == urApplied) {
            ++i;
            continue;
        }
        const auto answer = [&](TUpdateRecAction result) {
            if (i >= changes.size() || changes[i] != item) return;  // reverted or closed
            const std::size_t first = result == urSuspended ? i : std::min(firstSuspended, i);
            for (std::size_t k = first; k <= i; ++k) {
                if (changes[k]) view->SetResult(*changes[k], result);
            }
        };
        TUpdateRecAction result = urFail;
        try {
            result = ApplyUpdate(i, kinds);
        } catch (...) {
            answer(urFail);
            SetToItem(*item);
            throw;
        }
        answer(result);
        if (result == urSuspended) {
            firstSuspended = std::min(firstSuspended, i++);
            continue;
        }
        i = result == urRetry ? std::min(firstSuspended, i) : i + 1;
        firstSuspended = none;
    }
}

TUpdateRecAction TMemData::ApplyUpdate(std::size_t index, TUpdateRecKinds kinds) {
    const auto& changes = view_->Changes;
    Item& item = *changes[index];
    const TUpdateRecKind kind = KindOf(item);
    if (!kinds.Contains(kind) || !OnApplyRecord) return urFail;
    const auto records = storage_;
    RecBuf newRecord(records, item);
    const Item& oldRecord = kind == ukUpdate ? *item.Rollback : item;
    const auto result = OnApplyRecord({kind, newRecord, oldRecord, IsLastOfKind(changes, index)});
    const bool isStillThere = storage_ == records && index < changes.size() && changes[index] == &item;
    if (isStillThere && kind != ukDelete && result != urSkip) view_->Replace(item, newRecord, item.Status);
    return result;
}

void TMemData::CommitUpdates() {
    if (HasUpdates()) ApplyUpdates();
    if (!view_ || !view_->Records) return;
    const auto isApplied = [](const Item* item) { return item->UpdateResult == urApplied; };
    const auto waiting = std::ranges::stable_partition(view_->Changes, isApplied);
    const std::vector<Item*> applied(view_->Changes.begin(), waiting.begin());
    view_->Changes.erase(view_->Changes.begin(), waiting.begin());
    view_->Finish(applied, isDeleted);
}

void TMemData::CancelUpdates() {
    if (!view_ || !view_->Records) return;
    const auto changes = std::exchange(view_->Changes, {});
    for (auto* item : changes) {
        if (item && item->Status == isUpdated) storage_->CopyRecord(*item->Rollback, *item);
    }
    view_->Finish(changes, isAppended);
}

void TMemData::RevertRecord() {
    if (GetUpdateStatus() == isUnmodified) return;
    Item& item = NeedCurrentItem();
    view_->ForgetChange(item);
    if (item.Status == isUpdated) storage_->CopyRecord(*item.Rollback, item);
    view_->Finish({&item}, isAppended);
}

void TMemData::RestoreUpdates() {
    if (!view_) return;
    for (auto* item : std::vector(view_->Changes)) {
        if (!item) continue;
        item->UpdateResult = urNone;
        if (item->IsInserted) {
            item->IsInserted = false;
            // Its source has never seen it, whatever happened to it afterwards.
            view_->DropRollback(*item);
            if (item->Status == isDeleted) {
                view_->ForgetChange(*item);
                view_->Remove(*item);
            } else {
                item->Status = isAppended;
                view_->SetHidden(view_->IndexOf(*item), !view_->Accepts(*item, isAppended));
            }
            continue;
        }
        if (!item->Rollback) continue;
        if (item->Status == isDeleted) {
            view_->Restore(*item);
        } else if (auto* beforeApply = std::exchange(item->Rollback->Rollback, nullptr)) {
            view_->DropRollback(*item);
            item->Rollback = beforeApply;
        }
    }
}

// The records have no changes any more. Those with the given status are gone.
void RecordView::Finish(const std::vector<Item*>& changed, TItemStatus gone) {
    for (auto* item : changed) {
        if (!item) continue;
        item->IsGone = item->IsHidden = item->Status == gone;
        if (item->IsGone) Records->ReleaseObjects(*item);
        DropRollback(*item);
        item->Status = isUnmodified;
        item->UpdateResult = urNone;
        item->IsInserted = false;
    }
    try {
        for (auto* item : changed) {
            if (item && !item->IsGone) item->IsHidden = !Accepts(*item, isUnmodified);
        }
        Sort();
    } catch (...) {
        Show();
        throw;
    }
    Show();
}
