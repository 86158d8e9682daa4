/*
 * Parses the texts of sort order and filter, and keeps the shown records in step with them. A view
 * works on two lists: AllItems includes the hidden records, Items has the shown ones in the same
 * order. Arrivals stand at the end of Items, where Arrange notices them by comparing the count
 * with seen_. A change to one record mostly adjusts both lists in place, while a new filter or
 * order rebuilds Items in Show. Both ways move the positions of the sharing sets along and update
 * seen_, or shown records would be taken for arrivals.
 */
#include <fmt/printf.h>

#include <algorithm>

#include "data/RecordView.h"
#include "data/filter/BoolParser.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

using enum TSortType;

// The sort order

namespace {

[[noreturn]] void RaiseInvalidFormat() { throw Exception("Invalid IndexFieldNames format!"); }

bool IsSeparator(int code, std::string_view lexem) { return code == lkSymbol && (lexem == ";" || lexem == ","); }

const TFieldDesc& FindSortField(const TFieldDescs& fields, std::string_view name) {
    // The name is looked up as written first, quotes included, and then without them: 'City' finds
    // City. A pair of quotes with nothing between is not stripped.
    if (const auto* field = fields.FindField(name)) return *field;
    const bool isQuoted = name.size() > 2 && (name.front() == '\'' || name.front() == '"') && name.back() == name.front();
    return fields.FieldByName(isQuoted ? name.substr(1, name.size() - 2) : name);
}

// The name may go on with those of members: Address.City.
std::string ReadMembers(TBoolParser& lexer, std::string_view first) {
    std::string name(first);
    std::string_view lexem;
    while (lexer.GetNext(lexem) == lkSymbol && lexem == ".") {
        lexer.GetNext(lexem);
        name.append(".").append(lexem);
    }
    lexer.Back();
    return name;
}

// Up to the next separator. Each of the two settings may be given once.
int ReadModifiers(TBoolParser& lexer, TSortColumn& column) {
    bool hasOrder = false, hasType = false;
    for (;;) {
        std::string_view lexem;
        const int code = lexer.GetNext(lexem);
        if (code == lkEnd || IsSeparator(code, lexem)) return code;
        const bool isDescending = EqualsNoCase(lexem, "DESC");
        if (!hasOrder && (isDescending || EqualsNoCase(lexem, "ASC"))) {
            hasOrder = true;
            column.DescendingOrder = isDescending;
            continue;
        }
        // A second order word gets here as well and is refused, as it names no type: "Name DESC
        // ASC" raises.
        if (hasType) RaiseInvalidFormat();
        hasType = true;
        if (EqualsNoCase(lexem, "CIS")) {
            column.SortType = stCaseInsensitive;
        } else if (EqualsNoCase(lexem, "BIN")) {
            column.SortType = stBinary;
        } else if (!EqualsNoCase(lexem, "CS")) {
            RaiseInvalidFormat();
        }
    }
}

}  // namespace

std::vector<TSortColumn> TMemData::ParseIndexFieldNames(std::string_view text) const {
    std::vector<TSortColumn> columns;
    // Comes before CheckIndexFieldNames, so that a set that refuses orders can still drop one.
    if (Trim(text).empty()) return columns;
    CheckIndexFieldNames();
    TBoolParser lexer(text);
    lexer.KeepQuotes = true;
    std::string_view lexem;
    for (int code = lexer.GetNext(lexem); code != lkEnd; code = lexer.GetNext(lexem)) {
        if (IsSeparator(code, lexem)) continue;
        if (code == fsOpenSquare) {
            lexem = lexer.ReadBracketedName();
        } else if (code != lkString && code != lkNumber && code != lkIdent) {
            RaiseInvalidFormat();
        }
        columns.push_back({&FindSortField(Fields(), ReadMembers(lexer, lexem))});
        // Defaults are set before the modifiers are read, so that the text has the last word.
        InitSortColumn(columns.back());
        if (ReadModifiers(lexer, columns.back()) == lkEnd) break;
    }
    return columns;
}

TCompareOptions TMemData::GetSortOptions(const TSortColumn& column) const {
    switch (column.SortType) {
        case stCaseInsensitive:
            return {TCompareOption::coCaseInsensitive};
        case stBinary:
            return {TCompareOption::coOrdinalCompare};
        default:
            return {};
    }
}

void TMemData::SetIndexFieldNames(std::string_view names) {
    auto& view = MakeView();
    std::vector<TSortColumn> columns;
    // Without fields the names cannot be looked up. The text alone is kept then, and Arrange
    // parses it when records come.
    if (storage_->Fields.Count() > 0) columns = ParseIndexFieldNames(names);
    if (view.Records == storage_) {
        View();
        while (!columns.empty() && FetchMore()) Arrange();
        // From here on columns holds the old order, which is put back when a comparison fails.
        // Sort works on a copy, so the records are then still in their former order.
        std::swap(view.IndexFields, columns);
        try {
            view.Sort();
        } catch (...) {
            view.IndexFields = std::move(columns);
            throw;
        }
        view.Show();
    }
    // Stored last, so a text that cannot be parsed or sorted by leaves the former one in force.
    view.IndexFieldNames = names;
}

// The filter

void TMemData::SetFilterText(std::string_view text, TFilterOptions options) {
    auto& view = MakeView();
    if (!OwnsView()) return;
    // Parsed before it replaces the old filter, which stays when this fails.
    auto filter = std::make_unique<TFilter>(text);
    if (storage_->Fields.Count() > 0) filter->Parse(storage_->Fields);
    view.Filter = std::move(filter);
    view.FilterOptions = options;
    FilterUpdated();
}

void TMemData::SetOnFilterRecord(std::function<bool(const Item&)> accepts) {
    MakeView().OnFilterRecord = std::move(accepts);
    FilterUpdated();
}

void TMemData::SetShownStatuses(EnumSet<TItemStatus> statuses) {
    MakeView().ShownStatuses = statuses;
    FilterUpdated();
}

// Records that have not been looked at since they came are asked then.
void TMemData::FilterUpdated() {
    if (MakeView().Records == storage_) View().Refilter();
}

// Records that arrive

void RecordView::Arrange(const std::shared_ptr<RecordStorage>& records) {
    if (Records != records) {
        Forget();
        if (records->Fields.Count() == 0 && records->Items.empty()) return;
        Filter->Parse(records->Fields);
        IndexFields = Owner().ParseIndexFieldNames(IndexFieldNames);
        // Set last: when one of the texts does not parse, the next call tries again.
        Records = records;
    }
    if (Records->Items.size() != seen_) AddArrivals();
}

void RecordView::Forget() {
    Filter->FreeExpression();
    IndexFields.clear();
    Changes.clear();
    Records.reset();
    seen_ = nextOrder_ = 0;
    isSorted_ = false;
}

void RecordView::AddArrivals() {
    auto &shown = Records->Items, &all = Records->AllItems;
    // With seen_ at 3 and five items, the last two are new. If one of them is refused, AllItems
    // still gets both, Items ends with four and seen_ becomes 4. When a calculation or the filter
    // fails, seen_ is unchanged and the new ones are asked again next time.
    for (std::size_t i = seen_; i < shown.size(); ++i) {
        // The filter may ask for calculated fields, so these come first.
        Calculate(*shown[i]);
        shown[i]->IsHidden = !Accepts(*shown[i], shown[i]->Status);
        shown[i]->OriginalOrder = nextOrder_++;
    }
    const auto arrived = shown.begin() + static_cast<std::ptrdiff_t>(seen_);
    all.insert(all.end(), arrived, shown.end());
    shown.erase(std::remove_if(arrived, shown.end(), [](const Item* item) { return item->IsHidden; }), shown.end());
    seen_ = shown.size();
    if (IndexFields.empty()) return;
    Sort();
    Show();
}

void RecordView::Calculate(Item& item) {
    if (!Owner().OnCalcFields) return;
    RecBuf record(Records, item);
    Owner().OnCalcFields(record);
    Records->CopyRecord(record, item);
}

// Several records

int RecordView::CompareRecords(const Item& a, const Item& b) const {
    // Without columns two records compare as equal. Replace then moves nothing, and IndexFor gives
    // the end of the list.
    for (const auto& column : IndexFields) {
        const int order = Owner().CompareRecordFields(a, b, *column.FieldDesc, Owner().GetSortOptions(column));
        if (order != 0) return column.DescendingOrder ? -order : order;
    }
    return 0;
}

void RecordView::Sort() {
    if (IndexFields.empty() && !isSorted_) return;
    auto sorted = Records->AllItems;  // a comparison may fail
    if (IndexFields.empty()) {
        std::ranges::stable_sort(sorted, {}, &Item::OriginalOrder);
    } else {
        if (!isSorted_) {
            // Records inserted in the middle have late numbers, so the first sort numbers the list
            // as it stands: 0, 3, 1, 2 becomes 0, 1, 2, 3. Otherwise dropping the order later
            // would send the inserted one to the end.
            nextOrder_ = 0;
            for (auto* item : sorted) item->OriginalOrder = nextOrder_++;
        }
        std::ranges::stable_sort(sorted, [this](const Item* a, const Item* b) { return CompareRecords(*a, *b) < 0; });
    }
    isSorted_ = !IndexFields.empty();
    Records->AllItems = std::move(sorted);
}

bool RecordView::Accepts(const Item& record, TItemStatus status) const {
    if (CachedUpdates && !ShownStatuses.Contains(status)) return false;
    if (OnFilterRecord && !OnFilterRecord(record)) return false;
    return !Filter->GetRoot() || Evaluator(Owner(), record, FilterOptions).IsTrue(*Filter->GetRoot());
}

void RecordView::Refilter() {
    if (!Records) return;
    const auto& all = Records->AllItems;
    std::vector<bool> accepted;  // the filter may fail
    // A set whose record becomes hidden goes to the next one, which may still have to come.
    const auto lacksNext = [&](const TMemData* set) {
        const auto* current = set->GetCurrentItem();
        if (!current) return false;
        // An accepted record at the set's own place or behind it will do. With yes, no, no and a
        // set on the second, there is none, so another batch is fetched.
        const auto here = accepted.begin() + static_cast<std::ptrdiff_t>(IndexOf(*current));
        return std::find(here, accepted.end(), true) == accepted.end();
    };
    do {
        Arrange(Records);
        for (std::size_t i = accepted.size(); i < all.size(); ++i) {
            Calculate(*all[i]);
            accepted.push_back(Accepts(*all[i], all[i]->Status));
        }
    } while (std::ranges::any_of(Sets, lacksNext) && Owner().Fetch());
    // The flags wait until the filter has answered for the whole list, so a failure there leaves
    // them as they were.
    for (std::size_t i = 0; i < accepted.size(); ++i) Records->AllItems[i]->IsHidden = !accepted[i];
    Show();
}

void RecordView::Show() {
    auto& shown = Records->Items;
    struct Place {
        TMemData* Set;
        const Item* Current;
    };
    std::vector<Place> places;
    for (auto* set : Sets) places.push_back({set, set->GetCurrentItem()});

    // Each set stays on its record, or goes to the one behind it.
    const int oldCount = static_cast<int>(shown.size());
    std::vector<Item*> newShown;
    newShown.reserve(Records->AllItems.size());
    for (auto* item : Records->AllItems) {
        for (const auto& [set, current] : places) {
            // For a hidden record this is the index that the next shown one will get. With A, B, C
            // and B hidden, a set on B gets 1, which is then C.
            if (item == current) set->position_ = static_cast<int>(newShown.size());
        }
        if (!item->IsHidden) newShown.push_back(item);
    }
    const int count = static_cast<int>(newShown.size());
    for (const auto& [set, current] : places) {
        if (current) {
            // With nothing shown behind its record, the set falls back to the last one; with
            // nothing shown at all, to -1.
            set->position_ = std::min(set->position_, count - 1);
        } else if (set->position_ >= oldCount) {
            set->position_ = count;
        }
    }
    shown = std::move(newShown);
    seen_ = shown.size();
    // Done last, since the loop above needs a gone record in its place to find where a set on it
    // goes.
    std::erase_if(Records->AllItems, [](const Item* item) { return item->IsGone; });
}

// One record

std::size_t RecordView::IndexOf(const Item& item) const {
    const auto &shown = Records->Items, &all = Records->AllItems;
    // With no record hidden, an index means the same in both lists, so the position of a set on
    // the record saves the search.
    if (shown.size() == all.size()) {
        for (const auto* set : Sets) {
            if (set->GetCurrentItem() == &item) return static_cast<std::size_t>(set->position_);
        }
    }
    return static_cast<std::size_t>(std::ranges::find(all, &item) - all.begin());
}

std::size_t RecordView::ShownIndex(std::size_t index) const {
    const auto &shown = Records->Items, &all = Records->AllItems;
    // When no other record is hidden, the index serves for both lists: of five records with four
    // shown, the hidden one at 2 belongs at 2.
    const bool isOnlyHidden = all.size() - shown.size() == std::size_t{all[index]->IsHidden};
    if (isOnlyHidden) return index;
    const auto next = std::find_if(all.begin() + static_cast<std::ptrdiff_t>(index), all.end(),
                                   [](const Item* item) { return !item->IsHidden; });
    if (next == all.end()) return shown.size();
    if (*next == shown.back()) return shown.size() - 1;  // as after appending
    return static_cast<std::size_t>(std::ranges::find(shown, *next) - shown.begin());
}

std::size_t RecordView::IndexFor(const Item& record) const {
    const auto& all = Records->AllItems;
    const auto isBefore = [this](const Item* a, const Item* b) { return CompareRecords(*a, *b) < 0; };
    // The place behind equal records. AllItems must still be sorted by the current columns.
    return static_cast<std::size_t>(std::upper_bound(all.begin(), all.end(), &record, isBefore) - all.begin());
}

void RecordView::SetHidden(std::size_t index, bool isHidden) {
    Item& item = *Records->AllItems[index];
    if (item.IsHidden == isHidden) return;
    auto& shown = Records->Items;
    // Found before the flag changes, as ShownIndex reads it.
    const int place = static_cast<int>(ShownIndex(index));
    if (isHidden) {
        shown.erase(shown.begin() + place);
    } else {
        shown.insert(shown.begin() + place, &item);
    }
    item.IsHidden = isHidden;
    seen_ = shown.size();

    // The sets stay on their records. Those that were on a hidden one get the next, or the last.
    for (auto* set : Sets) {
        if (!isHidden) {
            set->position_ += set->position_ >= place;
        } else if (set->position_ > place || set->position_ == static_cast<int>(shown.size())) {
            // A set on the hidden record keeps its number, which is now that of the next. If the
            // third of three goes, its position 2 equals the new count and becomes 1.
            --set->position_;
        }
    }
}

Item& RecordView::Insert(const Item& record, std::size_t index, TItemStatus status, bool isShown) {
    Item* item = CopyOf(record);
    item->Status = status;
    // Starts hidden, so that SetHidden can put it into Items and shift the positions behind it.
    item->IsHidden = true;
    item->OriginalOrder = nextOrder_++;
    auto& all = Records->AllItems;
    all.insert(all.begin() + static_cast<std::ptrdiff_t>(index), item);
    SetHidden(index, !isShown);
    return *item;
}

void RecordView::SetShown(Item& item, bool isShown) {
    if (item.IsHidden == isShown) SetHidden(IndexOf(item), !isShown);
}

void RecordView::Replace(Item& item, const Item& record, TItemStatus status, bool isShown) {
    // Compared before the copy overwrites the old keys. The target, too, must be found while the
    // list is in order.
    const bool isMoved = CompareRecords(record, item) != 0;
    const std::size_t target = isMoved ? IndexFor(record) : 0;
    Records->CopyRecord(record, item);
    item.Status = status;
    if (!isMoved) return SetShown(item, isShown);
    const auto from = Records->AllItems.begin() + static_cast<std::ptrdiff_t>(IndexOf(item));
    const auto to = Records->AllItems.begin() + static_cast<std::ptrdiff_t>(target);
    if (from < to) {
        // The target still counts the record at its old place, so it lands one before. When the
        // first of the keys 1, 2, 3, 4 becomes 3, the target is 3 and the record ends up at index
        // 2.
        std::rotate(from, from + 1, to);
    } else {
        std::rotate(to, from, from + 1);
    }
    item.IsHidden = !isShown;
    Show();
}

void RecordView::Remove(Item& item) {
    const std::size_t index = IndexOf(item);
    // Takes the record out of Items and moves the sets off it, which needs its entry in AllItems.
    SetHidden(index, true);
    Records->AllItems.erase(Records->AllItems.begin() + static_cast<std::ptrdiff_t>(index));
    Records->ReleaseObjects(item);
    // Bookmarks may still point to the item, and BookmarkValid reads this flag.
    item.IsGone = true;
}
