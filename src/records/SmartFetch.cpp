/*
 * Shows the rows of a query while reading at first just their keys and prefetched fields, and the
 * rest of a record when it is asked for. Opening runs the query without rows to get its fields,
 * then reads the keys through a reader into the query's storage, which this set shares.
 * CheckRecordFetched later leads through ReadGroup to FetchGroup, which reads a block of records
 * by key, and TakeRows puts their values in place. An index stands for the same record in items_
 * and states_. Functions of the program may close or reopen the set in between, so storage_ is
 * compared again after them.
 */
#include "records/SmartFetch.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "runtime/FlagWhile.h"
#include "runtime/OnFailure.h"
#include "runtime/Text.h"

namespace {

// Records whose keys stand in one statement. It takes 65535 values, and as many as that in a list. But with several key fields
// each record has a condition of its own, and planning a thousand of them takes longer than two statements.
constexpr std::size_t MaxListed = 50'000, MaxConditions = 500;

TSubquery ReadQuery(TVkRecordSet& query, const TSQLInfo& info) {
    try {
        return TSubquery(query.GetCommand(), info);
    } catch (const Exception& error) {
        throw ESmartFetchError(error.what());
    }
}

}  // namespace

// Members are initialized in the order of their declaration: FetchRows must be read before query_
// takes the pointer over, and query_ must be there before reader_ and subquery_ use it.
TSmartFetch::TSmartFetch(std::unique_ptr<TVkRecordSet> query, const TSQLInfo& info)
    : FetchRows(query->FetchRows),
      query_(std::move(query)),
      reader_(query_->NewReader()),
      info_(info),
      subquery_(ReadQuery(*query_, info)) {
    TakeSettings(*query_);
    query_->EmptyStringAsNull = EmptyStringAsNull;  // the generator of statements asks the query
    query_->TrackChangedFields = TrackChangedFields;
}

// The storage may outlive this set where others share it, so its pointer back to the set must go.
TSmartFetch::~TSmartFetch() { SharedOf(*storage_).Partial = nullptr; }

void TSmartFetch::Run(const TGeneratedSql& sql) {
    const auto reader = reader_;  // a function of the program may open the set anew
    // The reader's OnCheckCancel sets this again, so that after the run it tells whether this very
    // statement was cut short.
    isCanceled_ = false;
    sql.SetTo(reader->GetCommand());
    reader->Execute();
}

// The result has the values of these fields, as they were when the set was opened.
void TSmartFetch::CheckFields(const TFieldList& fields) const {
    const auto isSame = [](const TFieldDesc* one, const TFieldDesc* other) {
        const auto &a = one->Stored(), &b = other->Stored();
        return a.DataType == b.DataType && a.SubDataType == b.SubDataType && a.Length == b.Length && a.Scale == b.Scale;
    };
    // A different number of columns fails here, too, not only a different type.
    if (std::ranges::equal(GetColumns(reader_->Fields()), fields, isSame)) return;
    throw ESmartFetchError("Fields of received result set do not correspond to fields of source dataset");
}

// Opening

void TSmartFetch::InternalOpen() {
    InternalClose();  // what a failed attempt has left
    const OnFailure tell([this] { query_->TellOpened(*this, false); });
    reader_ = query_->NewReader();
    reader_->OnCheckCancel = [this] { return isCanceled_ = query_->OnCheckCancel && query_->OnCheckCancel(); };
    // The program may have changed the statement since the last opening, so it is taken apart
    // again.
    subquery_.emplace(ReadQuery(*query_, info_));
    const auto restore = [this] { subquery_->GetQuery().SetTo(query_->GetCommand()); };
    {
        const OnFailure undo(restore);
        // The query runs once in a form that returns no rows, which describes its fields. Its own
        // text is put back afterwards, whether this succeeds or raises.
        subquery_->SelectNothing().SetTo(query_->GetCommand());
        query_->Execute();
    }
    restore();
    storage_ = query_->GetStorage();  // which has the fields, and will have the records
    keyFields_ = FindUpdatingTable(*query_, subquery_->GetQuery().Text, info_, {{}, KeyFields, {}}).QueryKeyFields;
    // Records are found again by comparing these values on the server. An encrypted key, or one
    // whose value does not compare exactly, could miss its record or find another.
    const auto isKnown = [this](const auto* field) { return !field->Encryption && query_->HasExactValue(*field); };
    if (keyFields_.empty() || !std::ranges::all_of(keyFields_, isKnown)) throw ESmartFetchError("Key fields not found");

    // Keys come first, then the prefetched fields that are not among them: with the key id and
    // PrefetchedFields "code; id" the list is id, code.
    firstFields_ = keyFields_;
    for (const auto* field : ParseFieldNames(Fields(), PrefetchedFields, info_)) {
        if (!Contains(firstFields_, *field)) firstFields_.push_back(field);
    }
    ReadKeys();
    // Comes last, when all keys are there and records can be read through this set.
    SharedOf(*storage_).Partial = this;
}

void TSmartFetch::AfterOpen() {
    TMemData::AfterOpen();
    query_->TellOpened(*this, true);
}

void TSmartFetch::ReadKeys() {
    const auto own = OnGetKeyOnlySQL ? OnGetKeyOnlySQL() : std::string();
    Run(own.empty() ? subquery_->Select(Fields(), firstFields_) : subquery_->With(own));
    // The program's statement may return other columns, or the same in another order, so the list
    // is made again from what has come.
    if (!own.empty()) FindFirstFields();
    CheckFields(firstFields_);
    // Members follow their field, here and there.
    std::vector<int> places;
    std::size_t next = 0;
    for (const auto& field : reader_->Fields()) {
        // For each cell of a reader's row, its index in the full record. First fields with FieldNo
        // 1 and 4 give 0, 3; if the second one is a row with two members, these take the next
        // places: 0, 3, 4, 5.
        places.push_back(field->ParentField ? places.back() + 1 : firstFields_[next++]->FieldNo - 1);
    }
    for (const auto* row : reader_->GetStorage()->Items) {
        auto* item = storage_->AppendItem();
        for (std::size_t i = 0; i < places.size(); ++i) {
            auto& cell = item->Cells()[places[i]] = row->Cells()[i];
            // A slice points to text in the reader's storage, which is not kept here, so the text
            // is copied into the storage of the records.
            if (!cell.IsNull && cell.Kind == CellKind::Slice) cell.SetSlice(storage_->Memory.Copy(cell.Text()));
        }
        // The index of a record stays the same until the set is closed, even when others are
        // removed or the shown order changes.
        indexes_[item] = items_.size();
        items_.push_back(item);
    }
    states_.assign(items_.size(), State::Key);
    reader_->Close();
}

// Those that the program's own statement has read.
void TSmartFetch::FindFirstFields() {
    firstFields_.clear();
    for (const auto* column : GetColumns(reader_->Fields())) {
        const auto* field = Fields().FindField(column->Name);
        // A member cannot be placed by itself, because ReadKeys places members behind their field.
        if (!field || field->ParentField) throw ESmartFetchError("Key fields not found");
        firstFields_.push_back(field);
    }
    const bool hasKeys = std::ranges::all_of(keyFields_, [this](const auto* field) { return Contains(firstFields_, *field); });
    if (!hasKeys) throw ESmartFetchError("Key fields not found");
}

void TSmartFetch::InitData() {
    SharedOf(*storage_).Partial = nullptr;
    TMemData::InitData();
}

void TSmartFetch::InternalClose() {
    keyFields_.clear();
    firstFields_.clear();
    items_.clear();
    indexes_.clear();
    states_.clear();
    live_.clear();
    gone_.clear();
    query_->Close();
    reader_->Close();
}

void TSmartFetch::InitSortColumn(TSortColumn& column) const {
    // The other fields are missing from records that have not been read, so there would be nothing
    // to compare.
    if (!IsFirst(*column.FieldDesc)) {
        throw ESmartFetchError("To sort by " + column.FieldDesc->Name + " it must be one of the PrefetchedFields");
    }
    query_->InitSortColumn(column);
}

// Reading the rest of a record

void TSmartFetch::ReadField(const TFieldDesc& field, const Item& record, bool isToStay) {
    // First fields are there from the opening on and never cause a read.
    if (IsFirst(field)) return;
    isToStay ? ReadRecord(record) : CheckRecordFetched(record);
    // A field that is no column has its value only after the calculation, which may still be due
    // although the record has been read.
    if (field.IsColumn()) return;
    const auto found = indexes_.find(&record);
    if (found != indexes_.end()) CalculateRead(found->second);
}

TSmartFetch::State TSmartFetch::StateOf(const Item& record) const {
    const auto found = indexes_.find(&record);
    return found == indexes_.end() ? State::Kept : states_[found->second];  // a copy has what it was given
}

// Relies on the order of the states: those in which a record has its values must come after Key.
bool TSmartFetch::IsRead(const Item& record) const { return StateOf(record) > State::Key; }
bool TSmartFetch::IsGone(const Item& record) const { return StateOf(record) == State::Gone; }

void TSmartFetch::CheckRecordFetched(const Item& record) {
    if (IsRead(record)) return;
    // Keeps the old storage alive, so that a new one cannot have the same address and the
    // comparison below is certain.
    const auto records = storage_;
    // A record that is gone is not asked for again; it raises at once.
    if (!IsGone(record)) ReadGroup(indexes_.at(&record));
    if (storage_ != records || !IsRead(record)) throw ESmartFetchError("Record is not found");
}

void TSmartFetch::ReadRecord(const Item& record) {
    CheckRecordFetched(record);
    const auto found = indexes_.find(&record);
    if (found == indexes_.end()) return;
    const auto index = found->second;
    // Must come before the state becomes Kept, since only a record in state Read is calculated.
    CalculateRead(index);
    if (std::exchange(states_[index], State::Kept) == State::Kept) return;
    auto* cells = items_[index]->Cells();
    for (const auto& field : Fields()) {
        auto& cell = cells[field->FieldNo - 1];
        // The text still lies in the storage of the reader's result, which Release drops. From now
        // on the record has its own.
        if (!IsFirst(*field) && !cell.IsShared) storage_->KeepText(cell);
    }
}

// The record, those behind it, and where the end is near some in front of it: as the program sees them, or in the order of the
// query when it does not, or while a filter goes through all.
std::vector<std::size_t> TSmartFetch::GetGroup(std::size_t index) const {
    std::vector<std::size_t> group;
    // At least one, so that the record asked for is in the group whatever FetchRows says.
    const auto size = static_cast<std::size_t>(std::max(FetchRows, 1));
    const int shown = FindShown(*items_[index]);
    const auto& order = shown < 0 ? items_ : Shown();
    const auto place = shown < 0 ? index : static_cast<std::size_t>(shown);
    // Both loops stop at the first record that is not in state Key, so the group is one unbroken
    // stretch around the place.
    const auto addMissing = [&](const Item* record) {
        const auto found = indexes_.find(record);
        const bool isMissing = group.size() < size && found != indexes_.end() && states_[found->second] == State::Key;
        if (isMissing) group.push_back(found->second);
        return isMissing;
    };
    for (auto i = place; i < order.size() && addMissing(order[i]);) ++i;
    const auto inFront = static_cast<std::ptrdiff_t>(group.size());
    // With FetchRows 25 and place 90 of 100 unread records, the first loop takes 90 to 99, and
    // this one 89 down to 75. The reverse and the rotation then put them in the order 75 to 99.
    for (auto i = place; i > 0 && addMissing(order[i - 1]);) --i;
    std::reverse(group.begin() + inFront, group.end());
    std::rotate(group.begin(), group.begin() + inFront, group.end());
    return group;
}

// The functions of the program may read other records, or close the set. All that has been read in the meantime stays.
void TSmartFetch::ReadGroup(std::size_t index) {
    // A function of the program has asked for a record while a group is being read. That is
    // fetched without telling the program again and without releasing anything.
    if (isReading_) return FetchGroup(index);
    const auto records = storage_;
    // What these counts cover was read earlier and may be released at the end. Whatever is read
    // from here on, by nested calls too, lies behind it.
    const auto liveCount = live_.size(), sourceCount = records->Sources.size();
    {
        const FlagWhile isReading(isReading_);
        const auto tell = [this] {
            if (query_->OnAfterFetch) query_->OnAfterFetch();
            if (OnAfterFetchByKey) OnAfterFetchByKey();
        };
        {
            // Tells the program when reading fails; the call after this block does so when it
            // succeeds.
            const OnFailure tellAnyway(tell);
            if (OnBeforeFetchByKey) {
                const auto group = GetGroup(index);
                OnBeforeFetchByKey(*items_[group.front()], static_cast<int>(group.size()));
            }
            // OnBeforeFetchByKey may have opened the set anew, or already have caused this record
            // to be read.
            if (storage_ == records && states_[index] == State::Key) FetchGroup(index);
        }
        tell();
    }
    if (LiveBlock && storage_ == records) Release(liveCount, sourceCount);
}

void TSmartFetch::FetchGroup(std::size_t index) {
    const auto records = storage_;
    const auto columns = GetColumns(Fields());
    auto group = GetGroup(index);
    // TakeRows searches the group by halving, which needs this order. Parts cut from it are in
    // order as well.
    std::ranges::sort(group, [this](auto a, auto b) { return CompareKeys(*items_[a], *items_[b]) < 0; });
    const auto maxSize = keyFields_.size() > 1 ? MaxConditions : MaxListed;
    for (std::size_t start = 0; start < group.size(); start += maxSize) {
        const auto end = std::min(start + maxSize, group.size());
        // With two key fields and a group of 1200 the statements take 500, 500 and 200 records.
        std::vector part(group.begin() + static_cast<std::ptrdiff_t>(start), group.begin() + static_cast<std::ptrdiff_t>(end));
        auto sql = subquery_->Select(Fields(), columns);
        sql.Text += "\nWHERE " + GetCondition(sql, part);
        Run(sql);
        if (storage_ != records) throw ESmartFetchError("Record is not found");
        if (isCanceled_) throw ESmartFetchError("Query opening was canceled during data fetching");
        std::erase_if(part, [this](auto i) { return !items_[i]; });  // deleted meanwhile
        CheckFields(columns);
        TakeRows(part);
        reader_->Close();
    }
    // No row has come for those still in state Key, so the server does not have them any more.
    // They are only noted here; BeforeMove removes them.
    for (const auto i : group) {
        if (states_[i] != State::Key) continue;
        states_[i] = State::Gone;
        gone_.push_back(i);
    }
    // Comes after all parts have been taken, so that a calculation that looks at other records of
    // the group finds their values.
    for (const auto i : group) CalculateRead(i);
}

// The function of the program may ask for what is calculated for other records.
void TSmartFetch::CalculateRead(std::size_t index) {
    if (states_[index] != State::Read) return;
    const auto records = storage_;
    // When the calculation fails, the record goes back to Read and the next request calculates it
    // again.
    const OnFailure again([&] {
        if (storage_ == records && states_[index] == State::Live) states_[index] = State::Read;
    });
    // Set before the call: if the program's function asks for the same record, it is not
    // calculated once more inside its own calculation.
    states_[index] = State::Live;
    Calculate(*items_[index]);
    if (storage_ != records) throw ESmartFetchError("Record is not found");
}

// Lists for several key fields would find each value of one with each of the others.
std::string TSmartFetch::GetCondition(TGeneratedSql& sql, const std::vector<std::size_t>& group) const {
    // Two records with the keys (1, 2) and (3, 4) give "(a = 1 AND b = 2) OR (a = 3 AND b = 4)",
    // with markers in place of the numbers.
    if (keyFields_.size() > 1) {
        std::string conditions;
        for (const auto index : group) {
            std::string ofRecord;
            for (const auto* field : keyFields_) {
                auto condition = TSubquery::GetColumnName(*field);
                // In SQL a comparison with null is never true, so a null key needs a condition
                // without a value.
                if (auto value = query_->GetFieldAsParam(*field, *items_[index]); value.IsNull()) {
                    condition += " IS NULL";
                } else {
                    const auto marker = sql.AddMarker("Old_" + GetMarkerName(*field), std::move(value));
                    condition = query_->DescribeFieldOrigins()[*field].Comparison.GetKeyCondition(condition, marker);
                }
                AddToList(ofRecord, condition, " AND ");
            }
            AddToList(conditions, "(" + ofRecord + ")", " OR ");
        }
        return conditions;
    }
    std::string prefix = "K";
    const auto isTaken = [&](const auto& param) { return StartsWithNoCase(param.Name, prefix); };
    while (std::ranges::any_of(subquery_->GetQuery().Params, isTaken)) prefix += "K";
    // The prefix has grown until no parameter of the query begins with it: one named "kind" makes
    // it "KK".
    const auto& field = *keyFields_.front();
    const auto column = TSubquery::GetColumnName(field);
    std::vector<std::string> markers;
    bool hasNull = false;
    for (const auto index : group) {
        auto value = query_->GetFieldAsParam(field, *items_[index]);
        hasNull |= value.IsNull();
        if (value.IsNull()) continue;
        markers.push_back(sql.AddFreeMarker(prefix + std::to_string(sql.Params.size()), std::move(value)));
    }
    std::string condition;
    if (!markers.empty()) condition = query_->DescribeFieldOrigins()[field].Comparison.GetKeyCondition(column, markers);
    // A list does not find null either, so one condition beside it stands for all records whose
    // key is null.
    if (hasNull) AddToList(condition, column + " IS NULL", " OR ");
    return condition;
}

// As they are stored: a mapping rule may show several keys as the same value.
int TSmartFetch::CompareKeys(const Item& a, const Item& b) const {
    for (const auto* field : keyFields_) {
        // The sort in FetchGroup and the search in TakeRows both use this order. If they differed,
        // rows would miss their records.
        const int order = query_->CompareRecordFields(a, b, field->Stored(), {TCompareOption::coOrdinalCompare});
        if (order != 0) return order;
    }
    return 0;
}

// The group is in the order of its keys.
void TSmartFetch::TakeRows(const std::vector<std::size_t>& group) {
    const auto values = reader_->GetStorage();
    // The cells below are copied without their texts, which stay in this storage. It must live as
    // long as they are in use.
    storage_->Sources.push_back(values);
    for (const auto* row : values->Items) {
        const auto isBefore = [&](std::size_t index) { return CompareKeys(*items_[index], *row) < 0; };
        // In a group with the keys 3, 5 and 9, a row with key 5 stops at 5 and is taken. One with
        // key 7 stops at 9, is not equal, and is passed over.
        const auto found = std::ranges::partition_point(group, isBefore);
        if (found == group.end() || CompareKeys(*items_[*found], *row) != 0) continue;
        // The first row with this key has already changed the state, so a second one shows that
        // the key does not tell the records apart.
        if (states_[*found] != State::Key) throw ESmartFetchError("Several records have the same key fields");
        auto* cells = items_[*found]->Cells();
        for (const auto& field : Fields()) {
            const bool isRead = field->Kind == TFieldDescKind::fdkData && !IsFirst(*field);
            // The statement selects all columns, and fields that the program adds stand behind
            // them, so a value has the same place in both records.
            if (isRead) cells[field->FieldNo - 1] = row->Cells()[field->FieldNo - 1];
        }
        states_[*found] = State::Read;
        // Kept in the order of reading, because Release takes the oldest from the front.
        live_.push_back(*found);
    }
}

// The values of those that were read first.
void TSmartFetch::Release(std::size_t liveCount, std::size_t sourceCount) {
    const std::vector former(live_.begin(), live_.begin() + static_cast<std::ptrdiff_t>(liveCount));
    live_.erase(live_.begin(), live_.begin() + static_cast<std::ptrdiff_t>(liveCount));
    for (const auto index : former) {
        // Kept records have their own texts and lose nothing when the sources go. Removed ones are
        // in this state as well, and their entry in items_ is null.
        if (states_[index] == State::Kept) continue;
        // Back to Key, so that the next request reads the record from the server again.
        states_[index] = State::Key;
        for (const auto& field : Fields()) {
            if (!IsFirst(*field)) storage_->Release(items_[index]->Cells()[field->FieldNo - 1]);
        }
    }
    auto& sources = storage_->Sources;
    // Comes after the cells have been released, since until then they refer to texts in these
    // sources.
    sources.erase(sources.begin(), sources.begin() + static_cast<std::ptrdiff_t>(sourceCount));
}

// Removes records that the server has deleted. A current one stays until another is current: moves and changes start from it.
void TSmartFetch::BeforeMove() {
    // The list is emptied first, because the loop puts those that must wait for a later move back
    // into it.
    for (const auto index : std::exchange(gone_, {})) {
        if (!items_[index]) continue;
        IsCurrentSomewhere(*items_[index]) ? gone_.push_back(index) : RemoveRecord(*items_[index]);
    }
}

void TSmartFetch::RecordRemoved(const Item& record) {
    const auto found = indexes_.find(&record);
    if (found == indexes_.end()) return;
    // The place stays empty instead of being erased, so that the indexes of all other records
    // remain right. Kept makes Release and FetchGroup pass it over.
    items_[found->second] = nullptr;
    states_[found->second] = State::Kept;
    indexes_.erase(found);
}
