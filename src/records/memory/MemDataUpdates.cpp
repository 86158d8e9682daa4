#include <algorithm>
#include <functional>
#include <limits>
#include <utility>

#include "records/memory/RecordView.h"
#include "runtime/Error.h"
#include "runtime/FlagWhile.h"
#include "runtime/OnFailure.h"

using enum TItemStatus;
using enum TUpdateRecAction;
using enum TUpdateRecKind;

namespace {

bool IsInSource(const Item& item) { return !item.Change || item.Change->Source().Status != isDeleted; }
bool IsNowhereElse(const Item& item) { return !IsInSource(item) && item.Change->Before->Status == isDeleted; }

// Deleted here before its source has got it.
bool IsForgotten(const Item& item) { return item.Status == isDeleted && IsNowhereElse(item); }

Item* CopyOf(RecordStorage& records, const Item& record) {
    Item* copy = records.NewItem();
    records.CopyRecord(record, *copy);
    return copy;
}

void StartChange(RecordStorage& records, Item& item, bool isInSource) {
    Item& before = isInSource ? *CopyOf(records, item) : *records.NewItem();
    if (!isInSource) before.Status = isDeleted;
    SharedOf(records).AddChange(item, before);
}

// What nobody has changed since the source had it as `source` becomes again what was given for that. A key that the source has
// made stays: others may refer to it. False when all is the same.
bool TakeGivenValues(RecordStorage& records, const Item& source, const Item& given, Item& to) {
    bool isOther = false;
    for (int i = 0; i < records.Fields.Count(); ++i) {
        auto& cell = to.Cells()[i];
        if (!IsSame(cell, source.Cells()[i]) || (cell.IsOwnKey && !cell.IsUnknown)) continue;
        isOther |= !IsSame(cell, given.Cells()[i]);
        records.CopyValue(given.Cells()[i], cell);
    }
    return isOther;
}

// The source has made `applied` of what was given.
void SetSource(RecordStorage& records, Item& item, const Item& given, const Item& applied, bool isDeletion) {
    auto& change = *item.Change;
    Item *source = CopyOf(records, applied), *kept = CopyOf(records, given);
    if (isDeletion) source->Status = isDeleted;
    if (change.Applied) TakeGivenValues(records, *change.Applied, *change.Given, *kept);
    SharedOf(records).SetApplied(change, source, kept);
}

void SetResult(RecordStorage& records, Item& item, const Item& given, TUpdateRecAction result) {
    SharedOf(records).SetResult(item, result);
    if (result == urApplied) SetSource(records, item, given, item, item.Status == isDeleted);
}

// Each may close the others.
void CallEach(const std::shared_ptr<RecordStorage>& records, const std::function<void(TMemData&)>& call) {
    const auto& sets = SharedOf(*records).Sets;
    for (auto* set : std::vector(sets)) {
        if (std::ranges::find(sets, set) != sets.end()) call(*set);
    }
}

// Puts into one record what the program has put into another since that was `given`. False when there is nothing.
bool TakeNewValues(RecordStorage& records, const Item& given, const Item& changed, Item& to) {
    bool isNew = false;
    for (int i = 0; i < records.Fields.Count(); ++i) {
        if (IsSame(given.Cells()[i], changed.Cells()[i])) continue;
        records.CopyValue(changed.Cells()[i], to.Cells()[i]);
        isNew = true;
    }
    return isNew;
}

// Calls a function that puts values into the record which nobody has typed: they do not count as changed. Unless the record was
// stored, they are as certain as before.
void FillIn(RecBuf& record, const std::function<void()>& call, const TUpdateRecAction& result = urApplied) {
    const std::vector<Cell> before(record.Cells().begin(), record.Cells().end());  // for their marks
    const auto restoreMarks = [&](bool isStored) {
        for (std::size_t i = 0; i < before.size(); ++i) {
            auto& cell = record.Cells()[i];
            cell.IsChanged = before[i].IsChanged;
            cell.IsNew &= cell.IsChanged;
            if (!isStored) cell.IsUnknown = before[i].IsUnknown;
        }
    };
    const OnFailure restoreAll([&] { restoreMarks(false); });
    call();
    restoreMarks(result == urApplied || result == urSuspended);
}

// The source may make a new record other than the one that it was copied from. What is put back is the same record again.
void MarkCopies(RecBuf& record) {
    if (record.PutsBack()) {
        for (auto& cell : record.Cells()) cell.IsMade = false;
    } else {
        for (auto& cell : record.Cells()) cell.IsUnknown = !cell.IsNull && !cell.IsNew;
    }
}

// The source has the record as it is.
void DropMarks(RecordStorage& records, Item& item) {
    for (auto& cell : records.CellsOf(item)) cell.IsChanged = cell.IsMade = cell.IsOwnKey = false;
}

// Stores a changed record. What does not wait for the source does not count as changed.
void Store(RecordStorage& records, const Item& changed, Item& item, bool isToWait) {
    for (int i = 0; i < records.Fields.Count(); ++i) {
        const auto& from = changed.Cells()[i];
        auto& to = item.Cells()[i];
        const bool isChanged = isToWait ? from.IsChanged : to.IsChanged && IsSame(from, to);
        records.CopyValue(from, to);
        to.IsChanged = isChanged;
    }
}

}  // namespace

// Editing

// The one that the caller means: those who are asked when the set is arranged may go elsewhere.
Item& TMemData::NeedCurrentItem() const {
    const auto* item = Here() ? Here() : GetCurrentItem();
    VK_ASSERT(item, "There is no current record", "MemData");
    return const_cast<Item&>(*item);
}

// The current record, which is about to change. Functions of the program run in between, and may close the set or delete the
// record.
class TMemData::HeldRecord {
public:
    HeldRecord(std::shared_ptr<RecordStorage> records, Item& item)
        : Current(item), Records(std::move(records)), life_(item.Life) {}
    void Check(const std::shared_ptr<RecordStorage>& present) const {
        VK_ASSERT(present == Records, "The records were closed", "MemData");
        VK_ASSERT(Current.Life == life_, "The record was deleted", "MemData");
    }

    Item& Current;
    const std::shared_ptr<RecordStorage> Records;

private:
    const std::uint16_t life_;
};

TMemData::HeldRecord TMemData::HoldCurrentRecord() {
    const HeldRecord held(storage_, NeedCurrentItem());
    MakeView();
    Settle();
    FetchFollowers(&held.Current);
    held.Check(storage_);
    return held;
}

void TMemData::CheckRecord(const RecBuf& record) const {
    VK_ASSERT(&record.Records() == storage_.get(), "The record belongs to another result", "MemData");
}

// The next record is there when the current one gets hidden. That may happen to the sets on this record, or to all.
void TMemData::FetchFollowers(const Item* item) {
    CallEach(storage_, [item](TMemData& set) {
        const auto isLast = [&set] { return !set.IsForwardOnly() && set.position_ >= 0 && set.position_ + 1 == set.Count(); };
        if (item && set.Here() != item) return;
        if (isLast()) set.Arrange();
        while (isLast() && set.FetchMore()) set.Arrange();
    });
}

void TMemData::Calculate(RecBuf& record) const {
    if (const auto calculate = GetOwner().OnCalcFields) FillIn(record, [&] { calculate(record); });
}

// When the function has changed the record itself, its fields have been calculated by then. What it had before is still to come.
void TMemData::Calculate(Item& item) const {
    if (!GetOwner().OnCalcFields || (Shared().Partial && !Shared().Partial->IsRead(item))) return;
    const auto records = storage_;
    const auto life = item.Life;
    RecBuf given(records), record(records);  // for a moment: what comes in parts need not stay for that
    for (auto* copy : {&given, &record}) copy->Take(item);
    Calculate(record);
    if (item.Life != life) return;
    for (auto* version : item.Change ? item.Change->Versions() : RecordChange::VersionList{&item}) {
        const bool isThisOne = version && std::ranges::equal(given.Cells(), records->CellsOf(*version), IsSame);
        if (isThisOne) TakeNewValues(*records, given, record, *version);
    }
}

// A function of the program has changed the record.
void TMemData::Recalculate(Item& item) const {
    const auto records = storage_;
    const auto life = item.Life;
    Calculate(item);
    if (item.Life != life) return;
    for (auto* set : SharedOf(*records).Sets) set->view_->Changed(item);
}

// Changes of a record that has some wait with these.
bool TMemData::KeepsChanges(const Item* item) const {
    return !LocalUpdate && (GetWriter().cachedUpdates_ || (item && item->Status != isUnmodified));
}

// Tells whether somebody may have changed the record. What has been written is stored here at once, before anything else is
// asked.
bool TMemData::WriteThrough(TUpdateRecKind kind, RecBuf& record, const Item* item) {
    auto& writer = GetWriter();
    const auto write = writer.OnChangeRecord;
    if (writer.cachedUpdates_ || !write) return false;
    if (kind == ukInsert) MarkCopies(record);
    FillIn(record, [&] { CallAt(writer, item, [&] { write(kind, record); }); });
    return true;
}

// Calls a function of this set, or of one that shares the records. Meanwhile the record is the current one there.
void TMemData::CallAt(TMemData& set, const Item* item, const std::function<void()>& call) {
    if (!item || set.Here() == item) return call();
    const auto records = storage_;
    const auto place = set.GetPlace();
    const auto goBack = [&] {
        if (set.storage_ == records) set.SetPlace(place);
    };
    set.SetToItem(*item);
    const OnFailure goBackAnyway(goBack);
    call();
    goBack();
}

// Those that share the records. This one knows.
void TMemData::TellOthers(Item& item) const {
    for (auto* set : Shared().Sets) {
        if (set != this) set->view_->Changed(item);
    }
}

void TMemData::Changed() {
    Arrange();
    CallEach(storage_, [this](TMemData& set) {
        if (const auto tell = &set != this ? set.OnSyncRecords : nullptr) tell();
    });
}

RecBuf TMemData::GetRecord() const {
    Item& item = NeedCurrentItem();
    RecBuf record(storage_, item);
    record.Original = &item;
    for (auto& cell : record.Cells()) {
        cell.IsMade = false;
        // A null that the source has is a value like others: it goes with the record, also into a copy.
        if (cell.Kind == CellKind::None && !cell.IsUnknown && IsInSource(item)) cell.Kind = CellKind::Inline;
    }
    return record;
}

// The filter is asked before anything is written: it may fail.

void TMemData::InsertRecord(RecBuf& record) {
    auto& view = MakeView();
    Settle();
    CheckRecord(record);  // functions of the program may have opened the set anew
    VK_ASSERT(view.Records, "There are no fields", "MemData");
    const auto records = storage_;
    const auto checkRecords = [&] { VK_ASSERT(storage_ == records, "The records were closed", "MemData"); };
    if (const auto* original = record.GetOriginal()) GetOwner().GetInterpreter().PartFrom(*original, record);
    Calculate(record);
    checkRecords();
    const bool keeps = KeepsChanges();
    const auto status = keeps ? isAppended : isUnmodified;
    const bool isShown = view.Accepts(record, status);
    checkRecords();
    const bool isWritten = !keeps && WriteThrough(ukInsert, record, nullptr);
    if (keeps) MarkCopies(record);
    checkRecords();

    auto& shared = SharedOf(*records);
    const auto* current = Here();
    const bool isLast = !view.IndexFields.empty() || (!current && position_ >= 0);
    const std::size_t index = isLast ? shared.Known : current ? shared.IndexOf(*current) : 0;
    Item& item = *CopyOf(*records, record);
    item.Status = status;
    shared.Insert(index, item);
    keeps ? StartChange(*records, item, false) : DropMarks(*records, item);
    if (record.PutsBack()) {
        auto& lives = shared.Lives[record.Original];
        if (!lives) lives = std::make_shared<std::vector<RecordLife>>(1, record.Original);
        std::erase_if(*lives, std::mem_fn(&RecordLife::IsOver));
        lives->push_back(&item);
        shared.Lives[&item] = lives;
    }
    record.Original = &item;
    for (auto& cell : record.Cells()) cell.IsNew = false;
    TellOthers(item);
    view.Place(item, isShown, true);
    if (isShown) SetToItem(item);
    if (isWritten) Recalculate(item);
    Changed();
}

void TMemData::AppendRecord(RecBuf& record) {
    SetToEnd();
    InsertRecord(record);
}

// The item keeps what its new version lacks: the source may have made that meanwhile. And where the version was read from the
// source once more, and that has what it had before an edit, the edit stays.
void TMemData::KeepValues(const Item& item, RecBuf& record) const {
    const bool isOwn = record.GetOriginal() == &item;
    const auto* source = LocalUpdate && item.Change && IsInSource(item) ? &item.Change->Source() : nullptr;
    for (int i = Fields().Count() - 1; i >= 0; --i) {
        const auto* field = &Fields()[i];
        while (field->ParentField) field = field->ParentField;  // the members of a row stand behind it, and go with it
        const auto place = static_cast<std::size_t>(field->FieldNo - 1);
        const auto& now = record.Cells()[place];
        const auto isOld = [&] {
            const auto& before = source->Cells()[place];
            if (IsSame(item.Cells()[place], before)) return false;
            return before.IsUnknown || IsSame(before, now) ||
                   VarEqual(GetFilterValue(*field, *source), GetFilterValue(*field, record));
        };
        const bool isKept = (isOwn && now.Kind == CellKind::None) || (source && isOld());
        if (isKept) storage_->CopyValue(item.Cells()[i], record.Cells()[i]);
    }
}

void TMemData::UpdateRecord(RecBuf& record) {
    CheckRecord(record);
    const auto held = HoldCurrentRecord();
    auto& item = held.Current;
    const auto& records = held.Records;
    auto& view = *view_;
    CompleteRecord(item);
    KeepValues(item, record);
    Calculate(record);
    held.Check(storage_);
    const auto newStatus = [&] { return !KeepsChanges(&item) ? item.Status : IsInSource(item) ? isUpdated : isAppended; };
    const bool isShown = view.Accepts(record, newStatus());
    held.Check(storage_);
    const bool isWritten = !KeepsChanges(&item) && WriteThrough(ukUpdate, record, &item);
    held.Check(storage_);

    const bool isLast = position_ + 1 == Count();
    const bool keeps = KeepsChanges(&item);
    if (keeps) {
        const auto status = newStatus();
        if (!item.Change) StartChange(*records, item, true);
        SharedOf(*records).SetResult(item, urNone);
        item.Status = status;
    } else if (item.Change) {
        TakeNewValues(*records, item, record, item.Change->Source());  // which has them by now
    }
    Store(*records, record, item, keeps);
    TellOthers(item);
    view.Place(item, isShown);
    if (isWritten) Recalculate(item);
    if (IsForwardOnly() && isLast && GetCurrentItem() != &item) GetNextRecord();
    Changed();
}

void TMemData::DeleteRecord() {
    const auto held = HoldCurrentRecord();
    auto& item = held.Current;
    const auto& records = held.Records;
    auto& view = *view_;
    if (KeepsChanges(&item) && item.Status == isDeleted) return;
    const bool isWritten = !GetWriter().cachedUpdates_ && GetWriter().OnChangeRecord;
    if (!KeepsChanges(&item) && isWritten) {
        RecBuf record(records, item);
        held.Check(storage_);
        WriteThrough(ukDelete, record, &item);
        held.Check(storage_);
    }
    const bool isLast = position_ + 1 == Count();
    auto& shared = Shared();
    const bool mayGetThere = shared.IsApplying && (&item == shared.Handed || item.UpdateResult == urSuspended);
    if (!KeepsChanges(&item) || (IsNowhereElse(item) && !mayGetThere)) {
        RemoveRecord(item);
    } else {
        CompleteRecord(item);
        held.Check(storage_);
        const RecBuf source(records, item.Status == isUpdated ? item.Change->Source() : item);
        const bool isShown = view.Accepts(source, isDeleted);
        held.Check(storage_);
        if (!item.Change) StartChange(*records, item, true);
        shared.SetResult(item, IsInSource(item) ? urNone : urApplied);
        item.Status = isDeleted;
        records->CopyRecord(source, item);
        TellOthers(item);
        view.Place(item, isShown);
    }
    if (IsForwardOnly() && isLast) GetNextRecord();
    Changed();
}

void TMemData::RemoveRecord(Item& item) {
    MakeView();
    item.Status = isDeleted;
    Finish({&item});
}

// Cached updates

void TMemData::SetCachedUpdates(bool value) {
    if (value == cachedUpdates_) return;
    const auto& sets = Shared().Sets;
    const bool isNeeded = std::ranges::any_of(sets, [this](const auto* set) { return set != this && set->cachedUpdates_; });
    if (!value && !isNeeded) {
        CancelUpdates();
        CommitUpdates();
    }
    cachedUpdates_ = value;
    SetShownStatuses({isUnmodified, isUpdated, isAppended});
}

TItemStatus TMemData::GetUpdateStatus() const {
    const auto* item = GetCurrentItem();
    return item ? item->Status : isUnmodified;
}

TUpdateRecAction TMemData::GetUpdateResult() const {
    const auto* item = GetCurrentItem();
    return item ? item->UpdateResult : urNone;
}

const Item* TMemData::GetOldRecord() const {
    const auto* item = GetCurrentItem();
    return item && item->Status == isUpdated ? &item->Change->Source() : item;
}

bool TMemData::HasUpdates() const { return !Shared().Waiting.empty(); }

bool TMemData::HasUpdatedOrDeletedRecords() const {
    return std::ranges::any_of(Shared().Waiting, [](const auto& change) { return change.second.Record->Status != isAppended; });
}

namespace {

TUpdateRecKind KindOf(const Item& item) {
    return item.Status == isAppended ? ukInsert : item.Status == isDeleted ? ukDelete : ukUpdate;
}

bool IsLastOfKind(const SharedRecords::Changes& waiting, std::uint32_t number, TItemStatus status) {
    return std::none_of(waiting.upper_bound(number), waiting.end(),
                        [status](const auto& change) { return change.second.Record->Status == status; });
}

}  // namespace

void TMemData::ApplyUpdates(TUpdateRecKinds kinds) {
    MakeView();
    Settle();
    const auto records = storage_;
    auto& shared = Shared();
    if (!cachedUpdates_ && !shared.HasChanges()) return;
    VK_ASSERT(!shared.IsApplying, "Updates are being applied", "MemData");
    const auto place = GetPlace();
    {
        const FlagWhile isApplying(shared.IsApplying);
        constexpr auto none = std::numeric_limits<std::uint32_t>::max();
        std::uint32_t firstSuspended = none;  // its answer comes with that of a later one
        for (std::uint32_t next = 0;;) {
            Arrange();
            if (storage_ != records) break;
            const auto found = shared.Waiting.lower_bound(next);
            if (found == shared.Waiting.end()) break;
            const auto number = found->first;
            auto* item = found->second.Record;
            next = number + 1;
            if (!kinds.Contains(KindOf(*item))) {
                item->UpdateResult = urFail;
                continue;
            }
            const auto first = std::min(firstSuspended, number);
            const auto result = ApplyUpdate(first, *item);
            if (result == urRetry) next = first;
            firstSuspended = result == urSuspended ? first : none;
        }
        if (storage_ != records) return;
        if (OnApplyDone) OnApplyDone();
    }
    Changed();
    if (storage_ != records) return;
    SetPlace(place);
    if (OnAfterApplyUpdates) OnAfterApplyUpdates();
}

// The answer is also that for the suspended ones from `first` on.
TUpdateRecAction TMemData::ApplyUpdate(std::uint32_t first, Item& item) {
    const auto records = storage_;
    auto& shared = Shared();
    const auto number = item.Change->Number;
    const auto isThere = [&] { return shared.IsChange(number, item); };  // neither closed nor reverted
    TUpdateRecAction result = urFail;
    const auto setOtherResults = [&] {
        auto next = shared.Waiting.lower_bound(first);
        while (result != urSuspended && next != shared.Waiting.end() && next->first < number) {
            auto& other = *(next++)->second.Record;
            if (other.UpdateResult == urSuspended) SetResult(*records, other, other, result);
        }
    };

    SetToItem(item);
    const auto kind = KindOf(item);
    const RecBuf given(records, item), oldRecord(records, kind == ukUpdate ? item.Change->Source() : item);
    RecBuf newRecord(records, item);
    item.UpdateResult = urSuspended;  // until there is an answer; changes meanwhile set another one
    shared.Handed = &item;
    try {
        auto& writer = OnApplyRecord ? *this : GetOwner();
        if (const auto apply = writer.OnApplyRecord) {
            const bool isLast = IsLastOfKind(shared.Waiting, number, item.Status);
            const auto run = [&] { CallAt(writer, &item, [&] { result = apply({kind, newRecord, oldRecord, isLast}); }); };
            FillIn(newRecord, run, result);
        }
        const bool wantsValues = kind == ukInsert || (kind == ukUpdate && result != urSkip);
        if (isThere() && wantsValues && TakeNewValues(*records, given, newRecord, item) && shared.Owner) {
            shared.Owner->Recalculate(item);
        }
        shared.Handed = nullptr;
    } catch (...) {
        shared.Handed = nullptr;
        if (isThere() && item.UpdateResult == urSuspended) item.UpdateResult = urFail;
        result = urFail;
        setOtherResults();
        if (storage_ == records && isThere()) {
            IsForgotten(item) ? RemoveRecord(item) : SetToItem(item);
        }
        throw;
    }
    setOtherResults();
    if (!isThere()) return result;
    if (item.UpdateResult == urSuspended) {
        SetResult(*records, item, given, result);
    } else if (result == urApplied) {
        // Changed in the meantime: what was applied is what the source has, and the record waits again.
        SetSource(*records, item, given, newRecord, kind == ukDelete);
        shared.SetResult(item, urNone);
        if (item.Status != isDeleted) {
            item.Status = IsInSource(item) ? isUpdated : isAppended;
        } else if (IsInSource(item)) {
            records->CopyRecord(item.Change->Source(), item);  // which is what has to be found and deleted
        }
    } else if (storage_ == records && IsForgotten(item)) {
        RemoveRecord(item);
    }
    return result;
}

void TMemData::CommitUpdates() {
    if (!Shared().HasChanges()) return;
    if (HasUpdates() && !Shared().IsApplying) ApplyUpdates();
    FetchFollowers();
    auto& shared = Shared();
    if (!shared.HasChanges()) return;
    std::vector<Item*> applied;
    for (const auto& [number, change] : shared.Applied) {
        if (change.Record != shared.Handed) applied.push_back(change.Record);
    }
    for (auto* changes : {&shared.Waiting, &shared.Applied}) {
        for (auto& [number, change] : *changes) {
            if (change.Applied) std::swap(change.Before, change.Applied);  // no way back behind what is final
            shared.SetApplied(change, nullptr, nullptr);
        }
    }
    Finish(applied);
}

void TMemData::CancelUpdates() {
    if (!Shared().HasChanges()) return;
    if (OnBeforeCancelUpdates) OnBeforeCancelUpdates();
    Settle();
    FetchFollowers();
    auto& shared = Shared();
    shared.Waiting.merge(shared.Applied);
    std::vector<Item*> items;
    for (const auto& [number, change] : shared.Waiting) items.push_back(change.Record);
    Revert(items);
}

void TMemData::RevertRecord() {
    if (GetUpdateStatus() == isUnmodified) return;
    auto& item = NeedCurrentItem();
    const auto number = item.Change->Number;
    Settle();
    FetchFollowers();
    if (Shared().IsChange(number, item)) Revert({&item});
}

// Back to what the source has, which is more than before when some changes have been applied. Those can still be undone there.
void TMemData::Revert(const std::vector<Item*>& items) {
    auto& shared = Shared();
    std::vector<Item*> unapplied;
    for (auto* item : items) {
        const auto& source = item->Change->Source();
        item->Status = source.Status;
        if (item->Status != isDeleted) storage_->CopyRecord(source, *item);
        for (auto* set : shared.Sets) set->view_->Changed(*item);
        item->Change->Applied ? shared.SetResult(*item, urApplied) : unapplied.push_back(item);
    }
    Finish(unapplied);
    for (std::size_t i = 0; i < items.size() && OnRevertRecord; ++i) OnRevertRecord();
}

void TMemData::RestoreUpdates() {
    if (!Shared().HasChanges()) return;
    FetchFollowers();
    const auto present = storage_;
    auto& records = *present;
    auto& shared = Shared();
    shared.Waiting.merge(shared.Applied);
    std::vector<Item*> gone;
    std::vector<std::pair<Item*, std::uint16_t>> remade;  // with their lives
    for (auto& [number, change] : shared.Waiting) {
        auto* item = change.Record;
        item->UpdateResult = urNone;
        // The source makes anew what it has made of that.
        const bool isOther =
            change.Applied && item->Status != isDeleted && TakeGivenValues(records, *change.Applied, *change.Given, *item);
        shared.SetApplied(change, nullptr, nullptr);
        if (item->Status != isDeleted) {
            item->Status = IsInSource(*item) ? isUpdated : isAppended;
            if (isOther) remade.emplace_back(item, item->Life);
        } else if (IsInSource(*item)) {
            records.CopyRecord(*change.Before, *item);
        } else {
            gone.push_back(item);
        }
        for (auto* set : shared.Sets) set->view_->Changed(*item);
    }
    Finish(gone);
    for (const auto& [item, life] : remade) {
        if (storage_ == present && item->Life == life) GetOwner().Recalculate(*item);
    }
}

// The records have no changes any more. Deleted ones are gone.
void TMemData::Finish(const std::vector<Item*>& changes) {
    auto& records = *storage_;
    auto& shared = Shared();
    std::vector<Item*> goneItems;
    for (auto* item : changes) {
        shared.EndChange(*item);
        if (item->Status == isDeleted) {
            goneItems.push_back(item);
            continue;
        }
        DropMarks(records, *item);
        item->Status = isUnmodified;
        item->UpdateResult = urNone;
        for (auto* set : shared.Sets) set->view_->Changed(*item);
    }
    if (goneItems.empty()) return Changed();
    for (auto* set : shared.Sets) set->view_->Remove(goneItems);
    for (const auto* item : goneItems) GetOwner().RecordRemoved(*item);
    shared.Remove(goneItems);
    Changed();
}
