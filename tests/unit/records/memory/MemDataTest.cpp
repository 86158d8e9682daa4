/*
 * Exercises a record set in memory: moving, sorting, filtering, bookmarks, shared records, and
 * changes that are either written at once or cached until they are applied and then committed,
 * rolled back or cancelled. People brings its records in blocks, so some may still arrive while a
 * test changes others. The longest test takes random steps with a People and with Model, a plain
 * list that follows the same rules, and compares the two after each step. Others check single
 * cases, some with handlers that close, reopen or change the set in the middle of a call.
 */
#include "records/memory/MemData.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <functional>
#include <map>
#include <random>

#include "runtime/Error.h"

using enum TItemStatus;
using enum TUpdateRecAction;
using enum TUpdateRecKind;

namespace {

// Alive counts the objects that exist. Once all sets are gone it has to be 0, or some record was
// not released.
struct Tag final : TSharedObject {
    explicit Tag(int number) : Number(number) { ++Alive; }
    ~Tag() override { --Alive; }
    const int Number;
    static inline int Alive = 0;
};

struct Values {
    std::int64_t Id = 0;
    std::string Name;
    int Tag = 0;
    bool operator==(const Values&) const = default;
};
// GoogleTest finds this by argument-dependent lookup and prints the values with it when a
// comparison fails.
void PrintTo(const Values& values, std::ostream* out) { *out << values.Id << ' ' << values.Name << ' ' << values.Tag; }

// People with a number, a name and an object.
class People final : public TMemData {
public:
    // Both counts are set before Open() runs, because opening already fetches the first block. A
    // later Open() does not set them again, so a reopened set brings only what is still left, and
    // nothing once all blocks have come.
    explicit People(int count = 0, int blockSize = 1000) : left_(count), blockSize_(blockSize) { Open(); }

    RecBuf Record(const Values& values) const {
        RecBuf record = InitRecord();
        Put(record, values);
        return record;
    }
    void Put(RecBuf& record, const Values& values) const {
        PutFieldAsVariant(Fields()[0], record, values.Id);
        PutFieldAsVariant(Fields()[1], record, values.Name);
        PutFieldAsVariant(Fields()[2], record, New<Tag>(values.Tag));
    }
    // Needs a record that went through Put(): the third field is dereferenced without a check, and
    // the cast throws for another kind of object.
    Values Read(const Item& record) const {
        const Variant tag = GetFieldAsVariant(Fields()[2], record);
        return {GetFieldAsVariant(Fields()[0], record).ToInt64(), GetFieldAsVariant(Fields()[1], record).ToText(),
                dynamic_cast<const Tag&>(*tag.Get<Ref<TSharedObject>>()->Get()).Number};
    }
    // Walking fetches all blocks that are still to come and ends behind the last record, so the
    // place is kept in a bookmark.
    std::vector<Values> All() {
        std::vector<Values> all;
        const TBookmark here = GetBookmark();
        SetToBegin();
        while (const auto* record = GetNextRecord()) all.push_back(Read(*record));
        SetToBegin();
        SetToBookmark(here);
        return all;
    }
    std::string Ids() {
        std::string ids;
        for (const auto& values : All()) ids += std::to_string(values.Id) + ' ';
        return ids;
    }

private:
    void InternalOpen() override {
        const std::pair<const char*, TDataType> fields[] = {{"Id", dtInt64}, {"Name", dtString}, {"Tag", dtVariant}};
        for (const auto& [name, type] : fields) {
            auto& field = storage_->Fields.Add(std::make_unique<TFieldDesc>());
            field.Name = name;
            field.DataType = type;
        }
        Fetch();
    }
    bool CanFetch() const override { return left_ > 0; }
    bool Fetch() override {
        if (left_ == 0) return false;
        for (int i = 0; i < blockSize_ && left_ > 0; ++i, --left_) {
            // A braced list is evaluated from left to right, so the name uses the id that was just
            // raised. Ids 1 to 4 get n7, n4, n1 and n8. Ten ids in a row have ten different names,
            // in another order than the ids.
            const RecBuf record = Record({++lastId_, "n" + std::to_string(lastId_ * 7 % 10), 0});
            storage_->CopyRecord(record, *storage_->AppendItem());
        }
        return true;
    }

    int left_;
    int blockSize_;
    std::int64_t lastId_ = 0;
};

// What People should do: the rows as the program sees them, as their source has them, and as it has them after a rollback.
struct Model {
    // A change is waiting first, then applied, then committed. Rows are held by shared pointers,
    // so Current and a batch still point at the same row when the list is sorted or has dropped
    // it.
    struct Row {
        Values Now;
        TItemStatus Status = isUnmodified;
        bool IsWaiting = false;  // to be applied
        bool IsApplied = false;  // but not committed
        bool IsGone = false;
        // The place in the unsorted list. Sort() numbers the rows when an order is set and goes
        // back to these numbers when it is dropped; rows inserted in between have higher ones and
        // come last.
        int Arrival = 0;
    };
    using RowPointer = std::shared_ptr<Row>;

    std::vector<RowPointer> Rows;
    // Write() changes Source alone, Commit() copies Source to Committed, and Rollback() copies it
    // back.
    std::map<std::int64_t, Values> Source, Committed;
    RowPointer Current;  // empty: before the first
    bool IsSorted = false, IsFiltered = false, IsCached = false, ShowsDeleted = false;
    int NextArrival = 1000;

    bool IsShown(const Row& row) const {
        return !row.IsGone && (row.Status != isDeleted || ShowsDeleted) && !(IsFiltered && row.Now.Tag % 3 == 0);
    }
    std::vector<Values> Shown() const {
        std::vector<Values> shown;
        for (const auto& row : Rows) {
            if (IsShown(*row)) shown.push_back(row->Now);
        }
        return shown;
    }
    // The one that takes the place of the current one: the next, or the last.
    RowPointer Next() const {
        // Ahead of the current row, next is overwritten until it is the last shown row there.
        // Behind it the first shown row wins. With 1 2 3 shown, 2 leads to 3, and 3 leads back to
        // 2.
        RowPointer next;
        bool isBehind = false;
        for (const auto& row : Rows) {
            if (row == Current) {
                isBehind = true;
            } else if (IsShown(*row)) {
                next = row;
                if (isBehind) break;
            }
        }
        return next;
    }
    RowPointer Find(std::int64_t id) const {
        // The id must be present, as the result is dereferenced at once. Ids stay unique because
        // each insertion takes a new one and updates keep theirs.
        return *std::ranges::find(Rows, id, [](const auto& row) { return row->Now.Id; });
    }

    void Insert(const Values& values, bool atEnd) {
        const auto place = atEnd ? Rows.end() : Current ? std::ranges::find(Rows, Current) : Rows.begin();
        const auto row = *Rows.insert(place, std::make_shared<Row>(Row{.Now = values, .Arrival = NextArrival++}));
        // After an append that the filter hides there is no current row, whereas a hidden
        // insertion leaves the former one current.
        if (atEnd) Current.reset();
        if (IsShown(*row)) Current = row;
        Change(*row, isAppended);
    }
    void Update(const Values& values) {
        // The neighbour is looked up before the values change, because the row may then be hidden
        // or sorted to another place.
        const auto row = Current, next = Next();
        row->Now = values;
        // A row that the source does not have yet stays an insertion, however often it is edited.
        Change(*row, Source.contains(values.Id) ? isUpdated : isAppended);
        if (!IsShown(*row)) Current = next;
    }
    void Delete() {
        if (Current->Status == isDeleted) return;
        const auto id = Current->Now.Id;
        const auto row = Current, next = Next();
        // A deleted row shows the values of the source and not its last edit. It vanishes at once
        // when neither the source nor the committed state knows it, since there is nothing to
        // apply or to bring back.
        if (Source.contains(id)) row->Now = Source[id];
        row->IsGone = !Source.contains(id) && !Committed.contains(id);
        Change(*row, isDeleted);
        if (!IsShown(*row)) Current = next;
    }
    void Change(Row& row, TItemStatus status) {
        row.Status = status;
        // A deletion needs no applying when the source does not have the record anyway.
        row.IsWaiting = status != isDeleted || Source.contains(row.Now.Id);
        if (!IsCached) {
            Write(row);
            Commit();
        }
        Arrange();
    }
    void Write(Row& row) {
        row.IsWaiting = false;
        row.IsApplied = true;
        row.Status == isDeleted ? void(Source.erase(row.Now.Id)) : void(Source[row.Now.Id] = row.Now);
    }
    void Commit() {
        Committed = Source;
        for (const auto& row : Rows) {
            row->IsApplied = false;
            // Rows still waiting keep their status. The others become unmodified, and those whose
            // deletion was applied go for good.
            if (!row->IsWaiting) row->IsGone = std::exchange(row->Status, isUnmodified) == isDeleted;
        }
        Arrange();
    }
    void Rollback() {
        Source = Committed;
        for (const auto& row : Rows) {
            const auto source = Source.find(row->Now.Id);
            const bool isInSource = source != Source.end();
            // The exchange stands on the left of the || so that it clears IsApplied in either
            // case. What was applied has just been undone in the source and has to be applied
            // again.
            row->IsWaiting = std::exchange(row->IsApplied, false) || row->Status != isUnmodified;
            row->IsGone = row->Status == isDeleted && !isInSource;
            if (row->Status == isDeleted && isInSource) row->Now = source->second;
            // An insertion that was applied and then edited counts as an update. After the
            // rollback the source does not have it any more, and it is an insertion again.
            if (row->IsWaiting && row->Status != isDeleted) row->Status = isInSource ? isUpdated : isAppended;
        }
        Arrange();
    }
    void Cancel(Row& row) {  // what was applied stays so
        const bool isInSource = Source.contains(row.Now.Id);
        if (isInSource) row.Now = Source[row.Now.Id];
        // An applied deletion is not taken back, so its row stays as a deleted one. An insertion
        // that was not applied disappears.
        row.IsGone = !isInSource && !row.IsApplied;
        row.Status = isInSource ? isUnmodified : isDeleted;
        row.IsWaiting = false;
    }
    void Sort(bool value) {
        // Numbers are given only on the change from unsorted to sorted. A second call with true
        // must not replace them by the sorted places.
        if (value && !IsSorted) {
            NextArrival = 0;
            for (const auto& row : Rows) row->Arrival = NextArrival++;
        }
        if (!value && IsSorted) std::ranges::sort(Rows, {}, [](const auto& row) { return row->Arrival; });
        IsSorted = value;
        Arrange();
    }
    void Arrange() {
        if (IsSorted) {
            std::ranges::sort(Rows, [](const auto& a, const auto& b) {
                // Matches the order "Name DESC BIN; Id". Names made by anyValues have one of five
                // letters and often tie, so the unique id decides.
                return a->Now.Name != b->Now.Name ? a->Now.Name > b->Now.Name : a->Now.Id < b->Now.Id;
            });
        }
        if (Current && !IsShown(*Current)) {
            const auto isShown = [this](const auto& row) { return IsShown(*row); };
            // The search starts at the place of the hidden row, so gone rows may be erased only
            // afterwards. The next shown row becomes current, or the last one when none follows.
            const auto next = std::find_if(std::ranges::find(Rows, Current), Rows.end(), isShown);
            const auto last = std::find_if(Rows.rbegin(), Rows.rend(), isShown);
            Current = next != Rows.end() ? *next : last != Rows.rend() ? *last : nullptr;
        }
        std::erase_if(Rows, [](const auto& row) { return row->IsGone; });
    }
};

void RunAgainstModel(unsigned seed) {
    constexpr int firstRows = 10;
    std::mt19937 random(seed);
    const auto oneIn = [&](unsigned count) { return random() % count == 0; };
    const auto anyValues = [&](std::int64_t id) {
        return Values{id, std::string(1, static_cast<char>('a' + random() % 5)), static_cast<int>(random() % 100)};
    };
    Model model;
    // The model is not cached yet, so these rows count as committed. They are read from a set of
    // their own, because walking the tested one would fetch all its blocks.
    for (People all(firstRows); const auto* record = all.GetNextRecord();) model.Insert(all.Read(*record), true);
    model.Current.reset();
    std::int64_t lastId = firstRows;

    People data(firstRows, 3);
    bool isBroken = false;
    // The handler looks at the model, so model.IsFiltered has to change before FilterUpdated() is
    // called.
    data.SetOnFilterRecord([&](const Item& record) {
        if (isBroken) throw Exception("broken");
        return !model.IsFiltered || data.Read(record).Tag % 3 != 0;
    });
    // What fails has changed nothing.
    const auto succeeds = [&](const std::function<void()>& change) {
        // One change in eight meets a filter that throws, if it asks the filter at all. After a
        // failure both sides start again from the beginning, and the caller leaves the rows of the
        // model alone.
        isBroken = oneIn(8);
        try {
            change();
        } catch (const Exception&) {
            isBroken = false;
            data.SetToBegin();
            model.Current.reset();
            return false;
        }
        isBroken = false;
        return true;
    };
    data.SetCachedUpdates(model.IsCached = true);
    std::vector<Model::RowPointer> batch;  // those suspended, with the one that brings their answer
    data.OnApplyRecord = [&](const TRecordUpdate& update) {
        const auto row = model.Find(data.Read(update.NewRecord).Id);
        const auto source = model.Source.find(row->Now.Id);
        EXPECT_TRUE(row->IsWaiting);
        EXPECT_EQ(row->Now, data.Read(update.NewRecord));
        EXPECT_EQ(source == model.Source.end(), update.Kind == ukInsert);
        // For an insertion the old record equals the new one. Otherwise it has what the source
        // holds now, including edits applied earlier.
        EXPECT_EQ(update.Kind == ukInsert ? row->Now : source->second, data.Read(update.OldRecord));
        batch.push_back(row);
        // A suspended row waits in the batch for its answer. The next answer of another kind
        // counts for the whole batch, so either all its rows are written or none.
        if (oneIn(4)) return urSuspended;
        const bool isApplied = !oneIn(4);
        for (const auto& one : std::exchange(batch, {})) {
            if (isApplied) model.Write(*one);
        }
        return isApplied ? urApplied : urFail;
    };
    const auto commit = [&] {
        // CommitUpdates() first has the handler apply what is waiting, which writes to the model,
        // so the model may commit only after it. Rows whose answer did not come leave the batch.
        data.CommitUpdates();
        batch.clear();
        model.Commit();
    };

    for (int step = 0; step < 100; ++step) {
        // Of 20 actions four insert, four update, two delete, seven do one other thing each, and
        // three go to a record. An update or deletion without a current row ends up in that last
        // branch, too.
        const unsigned action = random() % 20;
        if (action < 4) {
            const auto values = anyValues(++lastId);
            RecBuf record = data.Record(values);
            const bool atEnd = oneIn(2);
            if (succeeds([&] { atEnd ? data.AppendRecord(record) : data.InsertRecord(record); })) model.Insert(values, atEnd);
        } else if (action < 8 && model.Current) {
            const auto values = anyValues(model.Current->Now.Id);
            RecBuf record = data.GetRecord();
            data.Put(record, values);
            if (succeeds([&] { data.UpdateRecord(record); })) model.Update(values);
        } else if (action < 10 && model.Current) {
            if (succeeds([&] { data.DeleteRecord(); })) model.Delete();
        } else if (action == 10) {
            const bool isSorted = oneIn(2);
            data.SetIndexFieldNames(isSorted ? "Name DESC BIN; Id" : "");
            model.Sort(isSorted);
        } else if (action == 11) {
            model.IsFiltered = oneIn(2);
            data.FilterUpdated();
            model.Arrange();
        } else if (action == 12) {
            model.ShowsDeleted = oneIn(2);
            // The repeated isUnmodified adds nothing to the set, which leaves deleted records out.
            data.SetShownStatuses({isUnmodified, isUpdated, isAppended, model.ShowsDeleted ? isDeleted : isUnmodified});
            model.Arrange();
        } else if (action == 13) {
            succeeds([&] { data.ApplyUpdates(); });
            batch.clear();
        } else if (action == 14) {
            commit();
        } else if (action == 15) {
            data.RestoreUpdates();
            model.Rollback();
        } else if (action == 16) {
            if (oneIn(2)) commit();
            const bool isOne = oneIn(2);
            isOne ? data.RevertRecord() : data.CancelUpdates();
            for (const auto& row : model.Rows) {
                if (!isOne || row == model.Current) model.Cancel(*row);
            }
            model.Arrange();
            // Caching is switched only right after all changes were cancelled. Switching hides
            // deleted records again, and without caching what was applied counts as committed.
            if (!isOne && oneIn(4)) {
                data.SetCachedUpdates(model.IsCached = !model.IsCached);
                model.ShowsDeleted = false;
                if (!model.IsCached) model.Commit();
            }
        } else if (const auto shown = model.Shown(); !shown.empty()) {
            const auto number = random() % shown.size();
            data.SetRecordNo(static_cast<int>(number) + 1);
            model.Current = model.Find(shown[number].Id);
        }

        SCOPED_TRACE(testing::Message() << "step " << step << " action " << action);
        // Comparing everything fetches all blocks, so it is done in about one step of eight and
        // records can still arrive in between.
        if (oneIn(8)) {
            ASSERT_EQ(data.All(), model.Shown());
        }
        ASSERT_EQ(data.GetCurrentItem() != nullptr, model.Current != nullptr);
        if (model.Current) {
            const auto& row = *model.Current;
            ASSERT_EQ(data.Read(*data.GetCurrentItem()), row.Now);
            // An updated row has the values of the source as its old record. For other rows the
            // old record is the row as it is.
            ASSERT_EQ(data.Read(*data.GetOldRecord()), row.Status == isUpdated ? model.Source[row.Now.Id] : row.Now);
            ASSERT_EQ(data.GetUpdateStatus(), row.Status);
        } else {
            // The model does not tell before the first from behind the last, so the set is brought
            // to the beginning.
            data.SetToBegin();
        }
        ASSERT_EQ(data.HasUpdates(), std::ranges::any_of(model.Rows, [](const auto& row) { return row->IsWaiting; }));
    }
}

TEST(MemDataTest, AgreesWithAPlainModel) {
    // Stops after the first seed that fails. The trace names the seed and the step, which is
    // enough to repeat the run.
    for (unsigned seed = 1; seed <= 300 && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        RunAgainstModel(seed);
        EXPECT_EQ(Tag::Alive, 0);
    }
}

TEST(MemDataTest, SortsAndFiltersWhatArrivesInBlocks) {
    People data(10, 3);
    // The first block has ids 1 to 3, and none of them fits, so the walk has to go on to later
    // blocks. By name the five that fit are n0, n2, n3, n5 and n9.
    data.SetFilterText("Id > 4 AND Id <> 8");
    EXPECT_EQ(data.Ids(), "5 6 7 9 10 ");
    data.SetIndexFieldNames("Name");
    EXPECT_EQ(data.Ids(), "10 6 9 5 7 ");
    data.Reopen();
    EXPECT_EQ(data.GetRecordCount(), 0);
}

TEST(MemDataTest, ReadsSortOrders) {
    People data(4);
    // The four names are n7, n4, n1 and n8. Empty parts between separators are skipped, and a
    // field may stand in quotes or brackets. It takes one direction and one way of comparing, in
    // either order; two of a kind are refused.
    const std::pair<const char*, const char*> cases[] = {
        {"", "1 2 3 4 "},
        {"name desc cis", "4 1 2 3 "},
        {";Name;;Id,", "3 2 1 4 "},
        {"'Id' DESC", "4 3 2 1 "},
        {"[Id] BIN DESC", "4 3 2 1 "},
        {"Id ASC DESC", "Invalid IndexFieldNames format!"},
        {"Id CS BIN", "Invalid IndexFieldNames format!"},
        {"Id FOO", "Invalid IndexFieldNames format!"},
        {"Id, LIKE", "Invalid IndexFieldNames format!"},
        {"''", "Field '' not found"},
        {"'50%s'", "Field 50%s not found"},
    };
    for (const auto& [names, expected] : cases) {
        std::string result;
        try {
            data.SetIndexFieldNames(names);
            result = data.Ids();
        } catch (const Exception& error) {
            result = error.what();
        }
        EXPECT_EQ(result, expected) << names;
    }
}

TEST(MemDataTest, SharesRecords) {
    People data(5), other(1);
    // The single record of other gives way to those of data. From here on both sets see the same
    // changes, but each keeps its own place: other stays on id 4 when id 2 goes, and data stays on
    // id 3 when 9 is inserted.
    other.ShareData(data);
    data.SetRecordNo(2);
    other.SetRecordNo(4);
    data.DeleteRecord();
    EXPECT_EQ(other.Read(*other.GetCurrentItem()).Id, 4);
    RecBuf record = other.Record({9, "x", 1});
    other.InsertRecord(record);
    EXPECT_EQ(data.Read(*data.GetCurrentItem()).Id, 3);
    data.SetIndexFieldNames("Id DESC");
    data.SetFilterText("Id > 1");
    EXPECT_EQ(data.Ids(), "9 5 4 3 ");
    EXPECT_EQ(data.GetRecordNo(), 4);
    EXPECT_EQ(other.Ids(), "1 3 9 4 5 ");  // its order and filter are its own
    EXPECT_EQ(other.GetRecordNo(), 3);

    // Closing the owner closes the set that shares its records, while third, which only shares,
    // can be destroyed without closing other.
    data.Close();
    EXPECT_FALSE(other.GetActive());
    EXPECT_EQ(other.GetRecordCount(), 0);
    other.ShareData(data);  // which has none
    EXPECT_FALSE(other.GetActive());
    other.Open();
    {
        People third;
        third.ShareData(other);
    }
    EXPECT_TRUE(other.GetActive());

    People blocks(7, 3);
    other.ShareData(blocks);
    EXPECT_EQ(blocks.GetRecordCount(), 3);
    // Walking the sharing set brings in the blocks that the owner has not fetched yet.
    EXPECT_EQ(other.Ids(), "1 2 3 4 5 6 7 ");
    other.SetRecordNo(6);
    blocks.SetRecordNo(5);
    for (int i = 0; i < 3000; ++i) {  // more than the other set remembers
        RecBuf changed = blocks.Record({i % 2 == 0 ? 5 : 0, "x", 1});
        blocks.UpdateRecord(changed);
    }
    blocks.DeleteRecord();
    EXPECT_EQ(other.Ids(), "1 2 3 4 6 7 ");
    EXPECT_EQ(other.GetRecordNo(), 5);
    People partly(7, 3);
    other.ShareData(partly);
    // Both stand on the last record of the first block, so the next one has to be fetched before
    // other can move to it.
    for (People* set : {&partly, &other}) set->SetRecordNo(3);
    partly.DeleteRecord();
    EXPECT_EQ(other.Read(*other.GetCurrentItem()).Id, 4);  // which had not arrived
    People sorted(7, 3);
    other.ShareData(sorted);
    // An order needs all records, so the remaining blocks are fetched at once.
    other.SetIndexFieldNames("Id DESC");
    EXPECT_EQ(other.GetRecordCount(), 7);
}

TEST(MemDataTest, ComesBackToBookmarks) {
    People data(5);
    data.SetRecordNo(4);
    const TBookmark fourth = data.GetBookmark();
    data.SetRecordNo(2);
    const TBookmark second = data.GetBookmark();
    EXPECT_EQ(data.CompareBookmarks(second, fourth), -1);
    // An empty bookmark lies behind the fourth record and equals another empty one.
    EXPECT_EQ(data.CompareBookmarks({}, fourth), 1);
    EXPECT_EQ(data.CompareBookmarks({}, {}), 0);

    data.SetIndexFieldNames("Id DESC");
    EXPECT_EQ(data.CompareBookmarks(second, fourth), 1);
    data.SetToBookmark(fourth);
    EXPECT_EQ(data.Read(*data.GetCurrentItem()).Id, 4);
    data.SetFilterText("Id <> 4");
    // The bookmark is not valid while the filter hides its record, and works again when the filter
    // is gone.
    EXPECT_FALSE(data.BookmarkValid(fourth));
    data.SetFilterText("");
    data.SetToBookmark(fourth);
    data.DeleteRecord();
    data.SetToBookmark(fourth);  // gone: the record that has its number
    // This is the number from the time when the bookmark was made. In the descending order id 4
    // had been second.
    EXPECT_EQ(data.GetRecordNo(), 4);
    data.Close();
    EXPECT_FALSE(data.BookmarkValid(fourth));
    data.SetToBookmark(fourth);
    EXPECT_EQ(data.GetCurrentItem(), nullptr);
}

TEST(MemDataTest, WritesThrough) {
    People data(3);
    std::string log;
    // Changes are not cached here, so the handler is called during each of them. It logs before it
    // throws: refused changes are in the log, but not among the records.
    data.OnChangeRecord = [&](TUpdateRecKind kind, const Item& record) {
        log += std::to_string(static_cast<int>(kind)) + ':' + std::to_string(data.Read(record).Id) + ' ';
        if (data.Read(record).Id > 100) throw Exception("refused");
    };
    RecBuf good = data.Record({7, "", 0}), bad = data.Record({101, "", 0});
    data.AppendRecord(good);
    EXPECT_THROW(data.InsertRecord(bad), Exception);
    EXPECT_THROW(data.UpdateRecord(bad), Exception);
    good = data.GetRecord();
    EXPECT_EQ(data.Read(good).Id, 7);
    data.DeleteRecord();
    EXPECT_EQ(log, "1:7 1:101 0:101 2:7 ");
    EXPECT_EQ(data.Ids(), "1 2 3 ");
    // A buffer belongs to the records it was made for and cannot be inserted among others.
    RecBuf foreign = People().Record({});
    EXPECT_THROW(data.InsertRecord(foreign), EAssertionFailed);
}

// Answers are given in turn; urAbort stands for an exception.
std::string Apply(std::vector<TUpdateRecAction> answers, std::string_view names = "") {
    People data(4);
    data.SetIndexFieldNames(names);
    data.SetCachedUpdates(true);
    for (int number = 1; number <= 4; ++number) {
        data.SetRecordNo(number);
        RecBuf record = data.GetRecord();
        // Writing a record back unchanged is enough to make it wait for applying.
        data.UpdateRecord(record);
    }
    std::string log;
    std::size_t next = 0;
    data.OnApplyRecord = [&](const TRecordUpdate& update) {
        log += std::to_string(data.Read(update.OldRecord).Id) + (update.IsLast ? ". " : " ");
        const auto answer = next < answers.size() ? answers[next++] : urApplied;
        if (answer == urAbort) throw Exception("failed");
        data.PutFieldAsVariant(data.Fields()[1], update.NewRecord, "applied");
        return answer;
    };
    try {
        data.ApplyUpdates();
    } catch (const Exception&) {
        log += "failed at " + std::to_string(data.GetRecordNo()) + ' ';
    }
    for (int number = 1; number <= 4; ++number) {
        data.SetRecordNo(number);
        log += std::to_string(static_cast<int>(data.GetUpdateResult()));
    }
    return log;
}

TEST(MemDataTest, AppliesInRuns) {
    // The digits are the results of records 1 to 4. An answer also counts for the suspended
    // records right before it: urSkip gives 2 to all three. After urRetry the run is offered
    // again, hence 2 3 twice. An exception ends the call and leaves its run with 0, like urFail,
    // while record 4, which was not offered, has 5.
    EXPECT_EQ(Apply({}), "1 2 3 4. 4444");
    EXPECT_EQ(Apply({urSuspended, urSuspended, urSuspended, urApplied}), "1 2 3 4. 4444");
    EXPECT_EQ(Apply({urSuspended, urSuspended, urSkip}), "1 2 3 4. 2224");
    EXPECT_EQ(Apply({urApplied, urSuspended, urRetry}), "1 2 3 2 3 4. 4444");
    EXPECT_EQ(Apply({urFail, urSuspended, urAbort}), "1 2 3 failed at 3 0005");
}

TEST(MemDataTest, KeepsWhatWasNotApplied) {
    People data(2);
    data.SetCachedUpdates(true);
    data.SetRecordNo(1);
    RecBuf record = data.GetRecord();
    data.Put(record, {5, "new", 0});
    data.UpdateRecord(record);
    data.SetShownStatuses({isUpdated});
    EXPECT_EQ(data.Ids(), "5 ");
    data.CommitUpdates();  // nobody applies them
    EXPECT_TRUE(data.HasUpdatedOrDeletedRecords());
    // Without a handler the edit is still pending after the commit, so record 1 is not among the
    // unmodified ones until the edit is cancelled.
    data.SetShownStatuses({isUnmodified});
    EXPECT_EQ(data.Ids(), "2 ");
    data.CancelUpdates();
    EXPECT_EQ(data.Ids(), "1 2 ");

    data.SetToBegin();
    // The set is closed in the middle of its own call. ApplyUpdates() has to return normally all
    // the same, with nothing left waiting.
    data.OnApplyRecord = [&](const TRecordUpdate&) {
        data.Close();
        return urApplied;
    };
    data.SetRecordNo(2);
    data.DeleteRecord();
    data.ApplyUpdates();
    EXPECT_FALSE(data.HasUpdates());
}

// The current record goes when the changes are cancelled, and one that its filter had hidden comes again. It is the next one.
TEST(MemDataTest, GoesToWhatComesAgain) {
    People data(1), other;
    data.SetCachedUpdates(true);
    data.OnApplyRecord = [](const TRecordUpdate&) { return urApplied; };
    other.ShareData(data);
    for (auto* set : {&data, &other}) set->SetFilterText("Name <> 'hidden'");
    // The first turn has nothing to apply. The second applies the first edit and then makes
    // another that stays pending and hides the record. Cancelling therefore brings back "applied",
    // which the source has by then.
    for (const char* name : {"applied", "hidden"}) {
        data.ApplyUpdates();
        data.SetRecordNo(1);
        RecBuf record = data.GetRecord();
        data.Put(record, {1, name, 0});
        data.UpdateRecord(record);
    }
    RecBuf added = data.Record({2, "added", 0});
    data.AppendRecord(added);
    other.SetRecordNo(1);
    data.CancelUpdates();
    for (auto* set : {&data, &other}) {
        ASSERT_TRUE(set->GetCurrentItem());
        EXPECT_EQ(set->Read(*set->GetCurrentItem()).Name, "applied");
    }
}

// While many others go, and the rest comes to other places.
TEST(MemDataTest, StaysOnItsRecord) {
    People data(20);
    data.SetCachedUpdates(true);
    // Added records go to the end, so numbers 1 to 20 still mean the first twenty.
    for (int id = 1; id <= 20; ++id) {
        data.SetRecordNo(id);
        RecBuf record = data.GetRecord();
        data.Put(record, {data.Read(record).Id, "m", 0});
        data.UpdateRecord(record);
        RecBuf added = data.Record({100 + id, "a", 0});
        data.AppendRecord(added);
    }
    data.SetIndexFieldNames("Name; Id");
    // The 20 records named "a" come first, so number 30 is id 10. Cancelling removes them and
    // gives id 10 its name n0 again, which moves it to the front.
    data.SetRecordNo(30);
    const auto id = data.Read(*data.GetCurrentItem()).Id;
    data.CancelUpdates();
    EXPECT_EQ(data.Read(*data.GetCurrentItem()).Id, id);
}

TEST(MemDataTest, RevertsAndCommitsDuringAnApply) {
    People data(3);
    data.SetCachedUpdates(true);
    for (int number = 1; number <= 3; ++number) {
        data.SetRecordNo(number);
        RecBuf record = data.GetRecord();
        data.Put(record, {number + 10, "new", 0});
        data.UpdateRecord(record);
    }
    std::string log;
    data.OnApplyRecord = [&](const TRecordUpdate& update) {
        const auto id = data.Read(update.NewRecord).Id;
        log += std::to_string(id) + ' ';
        data.SetRecordNo(2);
        // Record 12 is reverted while it is being applied itself, so it ends as 2 again. The
        // commits inside the handler must not offer a record a second time, as the log shows.
        if (id != 11) data.RevertRecord();
        data.CommitUpdates();
        return urApplied;
    };
    data.ApplyUpdates();
    EXPECT_EQ(log, "11 12 13 ");
    EXPECT_EQ(data.Ids(), "11 2 13 ");
    EXPECT_FALSE(data.HasUpdates());
}

// Values that come with LocalUpdate beside an edit are those of the source. Only the edit is still to be applied. What the source
// had before does not replace it.
TEST(MemDataTest, TakesWhatTheSourceHas) {
    for (const std::string name : {"edited", "as it was", "new"}) {
        SCOPED_TRACE(name);
        People data(1);
        data.SetCachedUpdates(true);
        data.GetNextRecord();
        const auto source = data.Read(*data.GetCurrentItem());
        const auto put = [&](const Values& values) {
            RecBuf record = data.GetRecord();
            data.Put(record, values);
            data.UpdateRecord(record);
        };
        put({source.Id, "edited", source.Tag});
        // On for this one write only, so that it counts as news from the source and not as another
        // edit.
        data.LocalUpdate = true;
        put({source.Id, name == "as it was" ? source.Name : name, 77});
        data.LocalUpdate = false;
        // A name that is neither the edit nor the former value is taken over. Otherwise the edit
        // stays, and just the tag becomes 77.
        EXPECT_EQ(data.Read(*data.GetCurrentItem()), (Values{source.Id, name == "new" ? "new" : "edited", 77}));
        // The name "edited" coming back is the pending edit itself, so the source is still taken
        // to have its former name.
        const Values now{source.Id, name == "new" ? "new" : source.Name, 77};
        EXPECT_EQ(data.Read(*data.GetOldRecord()), now);
        data.CancelUpdates();
        EXPECT_EQ(data.Read(*data.GetCurrentItem()), now);
    }
}

// What has just been written is what has to be found again.
TEST(MemDataTest, DeletesWhatIsBeingApplied) {
    People data(2);
    data.SetCachedUpdates(true);
    data.GetNextRecord();
    RecBuf record = data.GetRecord();
    data.Put(record, {1, "new", 0});
    data.UpdateRecord(record);
    std::string log;
    data.OnApplyRecord = [&](const TRecordUpdate& update) {
        log += data.Read(update.OldRecord).Name + (update.Kind == ukDelete ? " deleted;" : " changed;");
        if (update.Kind == ukUpdate) data.DeleteRecord();
        return urApplied;
    };
    // The first commit applies the edit, while the handler deletes the record. The second applies
    // that deletion, whose old record must have the name just written.
    data.CommitUpdates();
    data.CommitUpdates();
    EXPECT_EQ(log, "n7 changed;new deleted;");
    EXPECT_EQ(data.Ids(), "2 ");
}

// Eight times as many take about eight times as long, whatever has been changed before.
TEST(MemDataTest, EachChangeCostsTheSame) {
    const std::pair<const char*, void (*)(People&, int)> steps[] = {
        {"applied", [](People& data, int) { data.ApplyUpdates(); }},
        {"reverted", [](People& data, int number) { data.SetRecordNo(number), data.RevertRecord(); }},
        {"deleted", [](People& data, int) { data.SetToEnd(), data.GetPriorRecord(), data.DeleteRecord(); }},
    };
    for (const auto& [name, step] : steps) {
        const auto measure = [&](int count) {
            People data(count, count);
            data.OnApplyRecord = [](const TRecordUpdate&) { return urApplied; };
            data.SetCachedUpdates(true);
            const auto start = std::clock();
            for (int number = 1; number <= count; ++number) {
                data.SetRecordNo(number);
                RecBuf record = data.GetRecord();
                data.UpdateRecord(record);
                // The string_view makes this compare texts and not addresses. ApplyUpdates() thus
                // runs after each update, with the earlier ones applied but not committed.
                if (name == std::string_view("applied")) step(data, number);
            }
            for (int number = 1; number <= count; ++number) step(data, number);
            return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
        };
        const double few = measure(4000), many = measure(32000);
        // Linear growth gives a factor of 8 and quadratic growth 64; the limit of 24 lies between
        // them. The added 0.05 seconds matter when the small run takes next to no time.
        EXPECT_LT(many, 24 * few + 0.05) << name;
    }
}

// When the current record is gone for good, the next one is current, also when it has not arrived yet.
TEST(MemDataTest, GoesOnBehindTheLastRecordOfABlock) {
    People data(10, 3);
    data.SetCachedUpdates(true);
    data.SetShownStatuses({isUnmodified, isDeleted});
    // Deleted records are shown, so record 2 stays current until the commit removes it. The filter
    // hides id 3, the last of the first block, and the successor comes from the second.
    data.SetRecordNo(2);
    data.DeleteRecord();
    data.SetFilterText("Id <> 3");
    data.OnApplyRecord = [](const TRecordUpdate&) { return urApplied; };
    data.ApplyUpdates();
    data.CommitUpdates();
    EXPECT_EQ(data.Read(*data.GetCurrentItem()).Id, 4);
}

// Somebody shares the records of a set that is still busy with former ones. They belong to that set all the same.
TEST(MemDataTest, SharesRecordsThatHaveJustCome) {
    People data(3), other;
    bool isNew = true;
    data.SetOnFilterRecord([&](const Item&) {
        // The exchange lets only the first call act, since reopening can lead to the filter being
        // asked again.
        if (std::exchange(isNew, false)) {
            data.Reopen();
            other.ShareData(data);
        }
        return true;
    });
    EXPECT_EQ(&other.GetOwner(), &data);
}

TEST(MemDataTest, ShowsARecordOnceThatIsBeingCalculated) {
    People data(6, 3), other;
    data.OnCalcFields = [&](RecBuf& record) {
        const auto id = data.Read(record).Id;
        // Id 5 is in the middle of the second block, so other filters anew while that block is
        // partly calculated, and must still list each record once.
        if (id == 5) other.FilterUpdated();
        data.PutFieldAsVariant(data.Fields()[1], record, std::to_string(10 - id));
    };
    other.SetIndexFieldNames("Name");
    other.ShareData(data);
    data.SetToEnd();
    EXPECT_EQ(other.Ids(), "6 5 4 3 2 1 ");
}

// The condition belongs to records that are gone by then, and so does the new one.
TEST(MemDataTest, ReopensWhileItIsAsked) {
    People data(3);
    data.SetFilterText("Id > 1");
    bool isNew = false;
    data.SetOnFilterRecord([&](const Item&) {
        if (std::exchange(isNew, false)) data.Reopen();
        return true;
    });
    RecBuf record = data.Record({4, "", 0});
    // The buffer above was made for the present records. The filter reopens the set during the
    // insertion, so the buffer does not fit any more and is refused.
    isNew = true;
    EXPECT_THROW(data.InsertRecord(record), EAssertionFailed);
    record = data.Record({5, "", 0});
    data.InsertRecord(record);
    EXPECT_EQ(data.Ids(), "5 ");
}

// The filter opens the records anew, and changes them, while it is asked about the former ones.
TEST(MemDataTest, ForgetsChangesOfClosedRecords) {
    People people(4, 2);
    bool isFirst = true;
    people.SetOnFilterRecord([&](const Item&) {
        if (!std::exchange(isFirst, false)) return true;
        // The first Reopen() brings the second block, and one of its records is changed. The
        // second has no block left, so that change belongs to closed records as well.
        people.Reopen();
        people.GetNextRecord();
        auto record = people.GetRecord();
        people.UpdateRecord(record);
        people.Reopen();
        return true;
    });
    people.GetNextRecord();
    EXPECT_EQ(people.GetRecordCount(), std::ssize(people.GetStorage()->Items));

    // A record that is about to be inserted belongs to the former ones, too.
    People others(2), editor;
    others.SetOnFilterRecord([&](const Item&) {
        if (std::exchange(isFirst, false)) others.Reopen();
        return true;
    });
    editor.ShareData(others);
    editor.SetRecordNo(1);
    auto record = editor.GetRecord();
    editor.UpdateRecord(record);
    // The flag was used up above, so the second handler did nothing so far. Now it reopens the set
    // during the insertion.
    isFirst = true;
    EXPECT_THROW(others.InsertRecord(record), EAssertionFailed);
}

TEST(MemDataTest, CalculatesFields) {
    People data(4);
    data.OnCalcFields = [&](RecBuf& record) {
        const auto id = data.GetFieldAsVariant(data.Fields()[0], record).ToInt64();
        data.PutFieldAsVariant(data.Fields()[1], record, std::to_string(10 - id));
    };
    // Names become 10 - id, so id 4 has "6" and comes first. The new id 0 has to be calculated
    // before it is placed, as only its new name puts it in front.
    data.SetIndexFieldNames("Name");
    EXPECT_EQ(data.Ids(), "4 3 2 1 ");
    RecBuf record = data.Record({0, "", 0});
    data.InsertRecord(record);
    EXPECT_EQ(data.Ids(), "0 4 3 2 1 ");  // "10"
}

// Brings its records in two blocks.
class TwoBlocks final : public TMemData {
public:
    TwoBlocks() { Open(); }

private:
    void InternalOpen() override {
        // Set on each opening, so unlike People this set brings its six records again after
        // Close() and Open().
        blocks_ = 2;
        Fetch();
    }
    bool CanFetch() const override { return blocks_ > 0; }
    bool Fetch() override {
        if (blocks_ == 0) return false;
        --blocks_;
        for (int i = 0; i < 3; ++i) storage_->AppendItem();
        return true;
    }

    int blocks_ = 0;
};

TEST(MemDataTest, Navigates) {
    TwoBlocks data;
    EXPECT_TRUE(data.GetBof());
    EXPECT_EQ(data.GetPriorRecord(), nullptr);
    int count = 0;
    while (data.GetNextRecord()) EXPECT_EQ(data.GetRecordNo(), ++count);
    EXPECT_EQ(count, 6);
    EXPECT_TRUE(data.GetEof());
    EXPECT_EQ(data.GetNextRecord(), nullptr);

    EXPECT_NE(data.GetPriorRecord(), nullptr);
    EXPECT_EQ(data.GetRecordNo(), 6);
    data.SetRecordNo(2);
    // There is no record 7, and the place stays as it was.
    data.SetRecordNo(7);
    EXPECT_EQ(data.GetRecordNo(), 2);

    data.Close();
    data.Open();
    EXPECT_EQ(data.GetRecordCount(), 3);
    // Number 5 lies in the second block, which has to be fetched first.
    data.SetRecordNo(5);
    EXPECT_EQ(data.GetRecordNo(), 5);
}

}  // namespace
