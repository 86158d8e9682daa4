/*
 * Turns the text of a sort order into columns and puts the order and the filter of a set into its
 * view. An order is parsed from left to right: a field name, its members, then its modifiers up to
 * a separator. Both kinds of setting go into the view that MakeView returns, and records are
 * rearranged only while that view shows the present storage. Functions of the program may run on
 * the way and close the set, so the storage is compared again before the view is sorted or the
 * position restored.
 */
#include "records/filter/BoolParser.h"
#include "records/memory/RecordView.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

using enum TSortType;

// The sort order

namespace {

[[noreturn]] void RaiseInvalidFormat() { throw Exception("Invalid IndexFieldNames format!"); }

bool IsSeparator(int code, std::string_view lexem) { return code == lkSymbol && (lexem == ";" || lexem == ","); }

// The name is tried as written first, so a field whose name really contains the quotes wins:
// 'City' with its quotes, then City without.
const TFieldDesc& FindSortField(const TFieldDescs& fields, std::string_view name) {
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
    // The lexem that ended the loop belongs to the caller: in "Address.City DESC" it is DESC,
    // which ReadModifiers has to see.
    lexer.Back();
    return name;
}

// Up to the next separator. Each of the two settings may be given once.
int ReadModifiers(TBoolParser& lexer, TSortColumn& column) {
    // The two settings may come in either order. A second ASC or DESC falls through to the
    // comparison types and is refused there, so "Name DESC ASC" raises.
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
        if (hasType) RaiseInvalidFormat();
        hasType = true;
        if (EqualsNoCase(lexem, "CIS")) {
            column.SortType = stCaseInsensitive;
        } else if (EqualsNoCase(lexem, "BIN")) {
            column.SortType = stBinary;
        } else if (EqualsNoCase(lexem, "CS")) {
            column.SortType = stCaseSensitive;
        } else {
            RaiseInvalidFormat();
        }
    }
}

}  // namespace

std::vector<TSortColumn> TMemData::ParseIndexFieldNames(std::string_view text) const {
    std::vector<TSortColumn> columns;
    if (Trim(text).empty()) return columns;
    const auto& owner = GetOwner();
    owner.CheckIndexFieldNames();
    TBoolParser lexer(text);
    lexer.KeepQuotes = true;
    std::string_view lexem;
    for (int code = lexer.GetNext(lexem); code != lkEnd; code = lexer.GetNext(lexem)) {
        // Separators are skipped here as well, so empty entries as in "City;;Name" do no harm.
        if (IsSeparator(code, lexem)) continue;
        if (code == fsOpenSquare) {
            lexem = lexer.ReadBracketedName();
        } else if (code != lkString && code != lkNumber && code != lkIdent) {
            RaiseInvalidFormat();
        }
        columns.push_back({&FindSortField(Fields(), ReadMembers(lexer, lexem))});
        // Comes before the modifiers are read, so that those in the text override what the owner
        // sets.
        owner.InitSortColumn(columns.back());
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
    const auto records = storage_;
    std::vector<TSortColumn> columns;
    // Parsed before anything is changed: a bad text raises and leaves the former order in place.
    if (records->Fields.Count() > 0) columns = ParseIndexFieldNames(names);
    if (view.Records == records) {
        Settle();
        // Sorting needs all records, so the rest is fetched first. The original order does not.
        while (!columns.empty() && FetchMore()) {
        }
        Arrange();
    }
    if (view.Records == records) view.Sort(std::move(columns));
    // Kept also when there are no fields yet to parse it against.
    view.IndexFieldNames = names;
}

std::string TMemData::GetIndexFieldNames() const { return view_ ? view_->IndexFieldNames : std::string(); }
std::vector<TSortColumn> TMemData::GetIndexFields() const { return view_ ? view_->IndexFields : std::vector<TSortColumn>(); }
std::string TMemData::GetFilterText() const { return view_ ? view_->Filter->GetText() : std::string(); }

// The filter

void TMemData::SetFilterText(std::string_view text, TFilterOptions options) {
    auto& view = MakeView();
    auto filter = std::make_shared<TFilter>(text);
    if (storage_->Fields.Count() > 0) filter->Parse(storage_->Fields);
    // Replaced only after parsing, so the former filter stays if Parse throws.
    view.Filter = std::move(filter);
    view.FilterOptions = options;
    FilterUpdated();
}

void TMemData::SetOnFilterRecord(std::function<bool(const Item&)> accepts) {
    MakeView().OnFilterRecord = std::move(accepts);
    FilterUpdated();
}

void TMemData::SetShownStatuses(EnumSet<TItemStatus> statuses) {
    // The exchange yields the former statuses; setting the same ones again does not refilter.
    if (std::exchange(MakeView().ShownStatuses, statuses) != statuses) FilterUpdated();
}

// A set whose record becomes hidden goes to the next one, which may still have to come.
void TMemData::FilterUpdated() {
    auto& view = MakeView();
    const auto records = storage_;
    if (view.Records != records) return;
    Settle();
    const RecordLife former = GetCurrentItem();
    // Asked again before each use of the record, which may have been deleted meanwhile.
    const auto isThere = [&] { return view.Records == records && !former.IsOver(); };
    view.Refilter();
    // An index equal to Count() means that nothing shown follows: with 5 shown records, place 5 is
    // behind the last. More are then fetched until one follows or none come.
    Arrange();
    while (isThere() && view.IndexFor(*former.Record) == Count() && FetchMore()) Arrange();
    if (isThere()) SetNear(*former.Record);
}
