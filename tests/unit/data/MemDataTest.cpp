/*
 * Tests TMemData through People, a small in-memory table with three fields that delivers its rows
 * in blocks. The main test runs random edits, sorts, filters and cached-update calls on People and
 * on Model, a plain list with the same expected behaviour, and compares the two after every step.
 * The other tests pin down single topics with fixed data: sort order syntax, shared records,
 * bookmarks, change and apply handlers, and calculated fields. Expected strings mostly list record
 * ids in shown order, so they depend on the names that Fetch generates.
 */
#include "data/MemData.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>

#include "runtime/Error.h"

using enum TItemStatus;
using enum TUpdateRecAction;
using enum TUpdateRecKind;

namespace {

// Alive counts the objects that exist now, so a test can tell whether the records have released
// all they held.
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
// GoogleTest finds this by argument-dependent lookup and uses it to print rows when a comparison
// fails.
void PrintTo(const Values& values, std::ostream* out) { *out << values.Id << ' ' << values.Name << ' ' << values.Tag; }

// People with a number, a name and an object.
class People final : public TMemData {
public:
    // Open runs in the constructor body, after the members have their values, because it leads to
    // InternalOpen and Fetch, which read them.
    explicit People(int count = 0, int blockSize = 1000) : left_(count), blockSize_(blockSize) { Open(); }

    RecBuf Record(const Values& values) const {
        RecBuf record = InitRecord();
        Put(record, values);
        return record;
    }
    // The indexes follow the order in which InternalOpen adds the fields. Each call makes a new
    // Tag, so even an update with equal values replaces the object.
    void Put(RecBuf& record, const Values& values) const {
        PutFieldAsVariant(Fields()[0], record, values.Id);
        PutFieldAsVariant(Fields()[1], record, values.Name);
        PutFieldAsVariant(Fields()[2], record, New<Tag>(values.Tag));
    }
    // The cast to a reference throws std::bad_cast if the field holds some other kind of object,
    // so a mix-up can't pass as a number.
    Values Read(const Item& record) const {
        const Variant tag = GetFieldAsVariant(Fields()[2], record);
        return {GetFieldAsVariant(Fields()[0], record).ToInt64(), GetFieldAsVariant(Fields()[1], record).ToText(),
                dynamic_cast<const Tag&>(*tag.Get<Ref<TSharedObject>>()->Get()).Number};
    }
    // Walks all shown records, which also pulls in blocks not fetched yet, and then puts the
    // cursor back, so a check doesn't disturb the test's position.
    std::vector<Values> All() {
        std::vector<Values> all;
        const TBookmark here = GetBookmark();
        SetToBegin();
        while (const auto* record = GetNextRecord()) all.push_back(Read(*record));
        // The walk leaves the cursor at the end. Rewinding first means that a bookmark taken
        // before the first record doesn't have to undo that.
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
        // The first block is loaded on opening, and it needs the fields above to build its
        // records.
        Fetch();
    }
    bool CanFetch() const override { return left_ > 0; }
    // Adds at most blockSize_ records and returns false once none are left. With 10 records in
    // blocks of 3, the calls add 3, 3, 3 and 1.
    bool Fetch() override {
        if (left_ == 0) return false;
        for (int i = 0; i < blockSize_ && left_ > 0; ++i, --left_) {
            // Braced initialisers are evaluated left to right, so the name uses the id just
            // incremented. Ids 1 to 4 get n7, n4, n1 and n8, which makes name order differ from id
            // order.
            const RecBuf record = Record({++lastId_, "n" + std::to_string(lastId_ * 7 % 10), 0});
            storage_->CopyRecord(record, *storage_->AppendItem());
        }
        return true;
    }

    // Runs down to 0 and is not refilled on opening, so a reopened table stays empty.
    int left_;
    int blockSize_;
    std::int64_t lastId_ = 0;
};

// What People should do, in the plainest way.
class Model {
public:
    // Before holds the values an update replaced. BeforeApply keeps the Before of the first apply,
    // so that Restore can go back past it. IsInserted marks an appended record that was applied.
    // IsGone marks one that Arrange is to erase. Arrival is the place to return to when sorting
    // ends.
    struct Record {
        Values Now;
        std::optional<Values> Before, BeforeApply;
        TItemStatus Status = isUnmodified;
        bool IsApplied = false, IsInserted = false, IsGone = false;
        int Arrival = 0;
    };
    std::vector<std::shared_ptr<Record>> Records;
    std::shared_ptr<Record> Current;  // empty: before the first
    bool IsSorted = false, IsFiltered = false, IsCached = false;

    // Ids divisible by 3 are the ones filtered out; the filter given to People in RunAgainstModel
    // must use the same test.
    bool IsShown(const Record& record) const {
        return !record.IsGone && record.Status != isDeleted && !(IsFiltered && record.Now.Id % 3 == 0);
    }
    std::vector<Values> Shown() const {
        std::vector<Values> shown;
        for (const auto& record : Records) {
            if (IsShown(*record)) shown.push_back(record->Now);
        }
        return shown;
    }

    void Insert(const Values& values, bool atEnd) {
        // Without a current record, an insert goes to the front.
        auto place = atEnd ? Records.end() : Current ? std::ranges::find(Records, Current) : Records.begin();
        auto record = std::make_shared<Record>(Record{.Now = values, .Status = IsCached ? isAppended : isUnmodified});
        record->Arrival = nextArrival_++;
        Records.insert(place, record);
        // If the filter hides the new record, an append ends with no current record, while an
        // insert keeps the old one.
        if (atEnd) Current.reset();
        if (IsShown(*record)) Current = record;
        Arrange();
    }
    void Update(const Values& values) {
        // A new record that was not applied stays isAppended when edited and gets no Before, as
        // there are no earlier values to go back to.
        const bool isNew = Current->Status == isAppended && !Current->IsApplied;
        if (IsCached && !isNew) {
            // Later edits must not overwrite this: after a to b to c, Before is still a.
            if (!Current->Before) Current->Before = Current->Now;
            Current->Status = isUpdated;
        }
        // Even a change that was applied before is pending again after another edit.
        Current->IsApplied = false;
        Current->Now = values;
        Arrange();
    }
    // Outside cached mode, or for a new record not yet applied, the record vanishes. Otherwise it
    // stays in the list, hidden, so that the deletion can be applied or reverted.
    void Delete() {
        if (!IsCached || (Current->Status == isAppended && !Current->IsApplied)) {
            Current->IsGone = true;
        } else {
            // A deleted record carries its old values, so an edit made before the deletion is
            // dropped.
            if (Current->Before) Current->Now = *std::exchange(Current->Before, std::nullopt);
            Current->Status = isDeleted;
            Current->IsApplied = false;
        }
        Arrange();
    }
    void Apply(Record& record) {
        record.IsApplied = true;
        if (record.Status == isAppended) record.IsInserted = true;
        if (record.Status != isUpdated) return;
        // Set at the first apply and kept at later ones, since Before moves on to the applied
        // values in the next line.
        if (!record.BeforeApply) record.BeforeApply = record.Before;
        record.Before = record.Now;
    }
    // Takes back what Apply did, so that the changes are pending again.
    void Restore() {
        for (const auto& record : Records) {
            record->IsApplied = false;
            if (std::exchange(record->IsInserted, false)) {
                // A record that was appended, applied and then deleted has nothing left to send,
                // so it goes away altogether.
                record->IsGone = record->Status == isDeleted;
                record->Status = isAppended;
                record->Before.reset();
                record->BeforeApply.reset();
            }
            // A deleted record keeps its old values in Now, an updated one in Before, so the saved
            // values go back to different places. After a to b, apply, then b to c, Before is b
            // and BeforeApply is a; restoring makes Before a again while Now stays c.
            if (!record->BeforeApply) continue;
            (record->Status == isDeleted ? record->Now : record->Before.emplace()) = *record->BeforeApply;
            record->BeforeApply.reset();
        }
        Arrange();
    }
    // Changes that were not applied stay pending.
    void Commit() {
        for (const auto& record : Records) {
            if (record->IsApplied) Finish(*record, isDeleted);
        }
        Arrange();
    }
    // The reverse of a commit: here an appended record is the one that goes, and a deleted one
    // comes back.
    void Revert(Record& record) {
        if (record.Status == isUpdated) record.Now = *record.Before;
        Finish(record, isAppended);
    }
    void Cancel() {
        for (const auto& record : Records) {
            if (record->Status != isUnmodified) Revert(*record);
        }
        Arrange();
    }
    // Numbers the records when sorting starts and sorts by these numbers when it ends. Records
    // inserted in between get higher numbers, so they end up last, wherever the sort had placed
    // them.
    void Sort(bool value) {
        if (value && !IsSorted) {
            nextArrival_ = 0;
            for (const auto& record : Records) record->Arrival = nextArrival_++;
        }
        if (!value && IsSorted) std::ranges::sort(Records, {}, [](const auto& record) { return record->Arrival; });
        IsSorted = value;
        Arrange();
    }
    // Every change ends here. The steps depend on their order: sorting comes first so that the
    // successor is looked up in the new order, and erasing comes last because that lookup starts
    // from the current record, which may itself be gone.
    void Arrange() {
        if (IsSorted) {
            // Must match "Name DESC BIN; Id". Ids are unique, so equal names still have one
            // definite order.
            std::ranges::sort(Records, [](const auto& a, const auto& b) {
                return a->Now.Name != b->Now.Name ? a->Now.Name > b->Now.Name : a->Now.Id < b->Now.Id;
            });
        }
        if (Current && !IsShown(*Current)) {
            const auto isShown = [this](const auto& record) { return IsShown(*record); };
            // Takes the next shown record, or the last shown one if none follows, or none at all.
            const auto next = std::find_if(std::ranges::find(Records, Current), Records.end(), isShown);
            const auto last = std::find_if(Records.rbegin(), Records.rend(), isShown);
            Current = next != Records.end() ? *next : last != Records.rend() ? *last : nullptr;
        }
        std::erase_if(Records, [](const auto& record) { return record->IsGone; });
    }

private:
    static void Finish(Record& record, TItemStatus gone) {
        // Has to read the status before the next line resets it.
        record.IsGone = record.Status == gone;
        record.Status = isUnmodified;
        record.IsApplied = record.IsInserted = false;
        record.Before.reset();
        record.BeforeApply.reset();
    }

    // The starting value has no effect, as Sort numbers all records from 0 before Arrival is ever
    // used.
    int nextArrival_ = 1000;
};

// The seed fixes the whole run, so a failure can be repeated.
void RunAgainstModel(unsigned seed) {
    std::mt19937 random(seed);
    People data;
    Model model;
    std::int64_t lastId = 0;
    // Five possible names make duplicates common, which exercises the second sort key.
    const auto name = [&] { return std::string(1, static_cast<char>('a' + random() % 5)); };
    const auto applyRandomly = [&](const TRecordUpdate& update) {
        const Values now = data.Read(update.NewRecord);
        // Ids serve as keys because the updates below change just the name and the tag.
        const auto record = std::ranges::find(model.Records, now.Id, [](const auto& item) { return item->Now.Id; });
        EXPECT_EQ((*record)->Now, now);
        EXPECT_EQ((*record)->Before.value_or(now), data.Read(update.OldRecord));
        // A failed record is left alone in the model, so it must still count as pending.
        if (random() % 4 == 0) return urFail;
        model.Apply(**record);
        return urApplied;
    };
    data.OnApplyRecord = applyRandomly;

    for (int step = 0; step < 1500; ++step) {
        // When an action's extra condition doesn't hold, for example an update without a current
        // record, control falls to the last branch, which moves to a random shown record.
        const unsigned action = random() % 20;
        if (action < 5) {
            const Values values{++lastId, name(), static_cast<int>(random() % 100)};
            RecBuf record = data.Record(values);
            const bool atEnd = random() % 2 == 0;
            atEnd ? data.AppendRecord(record) : data.InsertRecord(record);
            model.Insert(values, atEnd);
        } else if (action < 9 && model.Current) {
            Values values = model.Current->Now;
            if (random() % 2) values.Name = name();
            values.Tag = static_cast<int>(random() % 100);
            RecBuf record = data.GetRecord();
            data.Put(record, values);
            data.UpdateRecord(record);
            model.Update(values);
        } else if (action < 11 && model.Current) {
            data.DeleteRecord();
            model.Delete();
        } else if (action == 11) {
            const bool isSorted = random() % 2;
            data.SetIndexFieldNames(isSorted ? "Name DESC BIN; Id" : "");
            model.Sort(isSorted);
        } else if (action == 12) {
            // The filter reads this flag through the model, so it must be set before the filter is
            // handed over.
            model.IsFiltered = random() % 2;
            data.SetOnFilterRecord([&](const Item& record) { return !model.IsFiltered || data.Read(record).Id % 3 != 0; });
            model.Arrange();
        } else if (action == 13 && random() % 3 == 0) {
            // Leaving cached mode is expected to drop pending changes, hence the cancel before the
            // flag flips.
            if (model.IsCached) model.Cancel();
            model.IsCached = !model.IsCached;
            data.SetCachedUpdates(model.IsCached);
        } else if (action == 14) {
            // The model follows along inside applyRandomly, so it needs no call of its own here.
            data.ApplyUpdates();
            if (random() % 3 == 0) {
                data.RestoreUpdates();
                model.Restore();
            }
        } else if (action == 15) {
            data.CommitUpdates();
            model.Commit();
        } else if (action == 16 && random() % 3 == 0) {
            data.CancelUpdates();
            model.Cancel();
        } else if (action == 17 && model.Current) {
            data.RevertRecord();
            if (model.Current->Status != isUnmodified) model.Revert(*model.Current);
            model.Arrange();
        } else if (const auto shown = model.Shown(); !shown.empty()) {
            const int number = static_cast<int>(random() % shown.size());
            // Record numbers start at 1, indexes into shown at 0.
            data.SetRecordNo(number + 1);
            model.Current = *std::ranges::find(model.Records, shown[number].Id, [](const auto& item) { return item->Now.Id; });
        }

        ASSERT_EQ(data.All(), model.Shown()) << "step " << step << " action " << action;
        ASSERT_EQ(data.GetCurrentItem() != nullptr, model.Current != nullptr) << "step " << step << " action " << action;
        if (model.Current) {
            ASSERT_EQ(data.Read(*data.GetCurrentItem()), model.Current->Now) << "step " << step << " action " << action;
            // A record without a saved old version reports its present values as the old ones.
            ASSERT_EQ(data.Read(*data.GetOldRecord()), model.Current->Before.value_or(model.Current->Now));
            ASSERT_EQ(data.GetUpdateStatus(), model.Current->Status);
        }
        // Applied changes no longer count as updates, even before they are committed.
        ASSERT_EQ(data.HasUpdates(), std::ranges::any_of(model.Records, [](const auto& record) {
                      return record->Status != isUnmodified && !record->IsApplied;
                  }));
    }
}

TEST(MemDataTest, AgreesWithAPlainModel) {
    for (unsigned seed = 1; seed <= 8 && !testing::Test::HasFatalFailure(); ++seed) {
        SCOPED_TRACE(seed);
        RunAgainstModel(seed);
        // The table and the model's run are over by now, so a Tag still alive means that a
        // reference was not released.
        EXPECT_EQ(Tag::Alive, 0);
    }
}

TEST(MemDataTest, SortsAndFiltersWhatArrivesInBlocks) {
    People data(10, 3);
    // The first block holds ids 1 to 3, all filtered out, so reading must go on to later blocks to
    // find a record.
    data.SetFilterText("Id > 4 AND Id <> 8");
    EXPECT_EQ(data.Ids(), "5 6 7 9 10 ");
    data.SetIndexFieldNames("Name");
    // The names of 10, 6, 9, 5 and 7 are n0, n2, n3, n5 and n9.
    EXPECT_EQ(data.Ids(), "10 6 9 5 7 ");
    data.Reopen();
    EXPECT_EQ(data.GetRecordCount(), 0);
}

TEST(MemDataTest, ReadsSortOrders) {
    People data(4);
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
    // The table is reused, and each case replaces the sort order. Either the resulting ids or the
    // error text is compared. The name with %s must come out unchanged in its message.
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
    other.ShareData(data);
    data.SetRecordNo(2);
    other.SetRecordNo(4);
    // Id 2 was current in data, so data moves to 3, while other has its own cursor and stays on 4.
    data.DeleteRecord();
    EXPECT_EQ(other.Read(*other.GetCurrentItem()).Id, 4);
    RecBuf record = other.Record({9, "x", 1});
    // The insert goes before other's current record, giving 1 3 9 4 5.
    other.InsertRecord(record);
    EXPECT_EQ(data.Read(*data.GetCurrentItem()).Id, 3);
    // The order is shared too, but each cursor stays on its record: other on 9, now number 1, and
    // data on 3, now number 4.
    data.SetIndexFieldNames("Id DESC");
    EXPECT_EQ(other.Ids(), "9 5 4 3 1 ");
    EXPECT_EQ(other.GetRecordNo(), 1);
    EXPECT_EQ(data.GetRecordNo(), 4);

    data.Close();
    EXPECT_FALSE(other.GetActive());
    EXPECT_EQ(other.GetRecordCount(), 0);
    other.Open();
    {
        People third;
        third.ShareData(other);
    }
    EXPECT_TRUE(other.GetActive());

    People blocks(7, 3);
    other.ShareData(blocks);
    EXPECT_EQ(blocks.GetRecordCount(), 3);
    // other has used up its own single record, so the remaining blocks must come from the table it
    // shares with.
    EXPECT_EQ(other.Ids(), "1 2 3 4 5 6 7 ");
    People sorted(7, 3);
    other.ShareData(sorted);
    // Sorting needs all records, so the count is 7 at once, without a walk through them.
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
    EXPECT_EQ(data.CompareBookmarks({}, fourth), 1);
    EXPECT_EQ(data.CompareBookmarks({}, {}), 0);

    data.SetIndexFieldNames("Id DESC");
    // Bookmarks compare by present position, so reversing the order reverses the result.
    EXPECT_EQ(data.CompareBookmarks(second, fourth), 1);
    data.SetToBookmark(fourth);
    EXPECT_EQ(data.Read(*data.GetCurrentItem()).Id, 4);
    data.SetFilterText("Id <> 4");
    // A record hidden by the filter makes its bookmark invalid, but the bookmark works again once
    // the filter is cleared.
    EXPECT_FALSE(data.BookmarkValid(fourth));
    data.SetFilterText("");
    data.SetToBookmark(fourth);
    data.DeleteRecord();
    data.SetToBookmark(fourth);  // gone: the record that has its number
    // The deletion itself left the cursor at number 2 of 5 3 2 1, so reaching 4 shows that the
    // bookmark's own number was used.
    EXPECT_EQ(data.GetRecordNo(), 4);
    data.Close();
    EXPECT_FALSE(data.BookmarkValid(fourth));
    data.SetToBookmark(fourth);
    EXPECT_EQ(data.GetCurrentItem(), nullptr);
}

TEST(MemDataTest, WritesThrough) {
    People data(3);
    std::string log;
    data.OnChangeRecord = [&](TUpdateRecKind kind, const Item& record) {
        // Logged before the throw, so refused changes appear in the log as well.
        log += std::to_string(static_cast<int>(kind)) + ':' + std::to_string(data.Read(record).Id) + ' ';
        if (data.Read(record).Id > 100) throw Exception("refused");
    };
    RecBuf good = data.Record({7, "", 0}), bad = data.Record({101, "", 0});
    data.AppendRecord(good);
    EXPECT_THROW(data.InsertRecord(bad), Exception);
    EXPECT_THROW(data.UpdateRecord(bad), Exception);
    // The refused insert and update left the appended record 7 current and unchanged, so 7 is what
    // gets deleted.
    data.DeleteRecord();
    EXPECT_EQ(log, "1:7 1:101 0:101 2:7 ");
    EXPECT_EQ(data.Ids(), "1 2 3 ");
    // The buffer comes from another table and is refused, although the fields are the same.
    RecBuf foreign = People().Record({});
    EXPECT_THROW(data.InsertRecord(foreign), EAssertionFailed);
}

// Answers are given in turn; urAbort stands for an exception.
std::string Apply(std::vector<TUpdateRecAction> answers, std::string_view names = "") {
    People data(4);
    data.SetIndexFieldNames(names);
    data.SetCachedUpdates(true);
    // Writing each record back unchanged is enough to make it a pending update.
    for (int number = 1; number <= 4; ++number) {
        data.SetRecordNo(number);
        RecBuf record = data.GetRecord();
        data.UpdateRecord(record);
    }
    std::string log;
    std::size_t next = 0;
    data.OnApplyRecord = [&](const TRecordUpdate& update) {
        log += std::to_string(data.Read(update.OldRecord).Id) + (update.IsLast ? ". " : " ");
        // Once the listed answers are used up, the remaining records are applied.
        const auto answer = next < answers.size() ? answers[next++] : urApplied;
        if (answer == urAbort) throw Exception("failed");
        data.PutFieldAsVariant(data.Fields()[1], update.NewRecord, "applied");
        return answer;
    };
    try {
        data.ApplyUpdates();
    } catch (const Exception&) {
        // Shows that the cursor is left on the record whose handler threw.
        log += "failed at " + std::to_string(data.GetRecordNo()) + ' ';
    }
    for (int number = 1; number <= 4; ++number) {
        data.SetRecordNo(number);
        log += std::to_string(static_cast<int>(data.GetUpdateResult()));
    }
    return log;
}

TEST(MemDataTest, AppliesInRuns) {
    EXPECT_EQ(Apply({}), "1 2 3 4. 4444");
    EXPECT_EQ(Apply({urSuspended, urSuspended, urSuspended, urApplied}), "1 2 3 4. 4444");
    // Suspended records wait for the answer that ends their run and share it: 1 to 3 all become
    // skipped.
    EXPECT_EQ(Apply({urSuspended, urSuspended, urSkip}), "1 2 3 4. 2224");
    // A retry goes back to the start of the run, so 2 is asked again along with 3.
    EXPECT_EQ(Apply({urApplied, urSuspended, urRetry}), "1 2 3 2 3 4. 4444");
    // The exception fails 3 and the suspended 2 with it. Record 4 was never reached and keeps its
    // initial result.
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
    data.SetShownStatuses({isUnmodified});
    EXPECT_EQ(data.Ids(), "2 ");
    // Cancelling turns id 5 back into an unmodified id 1, so it passes the status filter again.
    data.CancelUpdates();
    EXPECT_EQ(data.Ids(), "1 2 ");

    data.SetToBegin();
    data.OnApplyRecord = [&](const TRecordUpdate&) {
        // Closing from inside the handler removes the records while they are being applied;
        // ApplyUpdates has to cope with that.
        data.Close();
        return urApplied;
    };
    data.SetRecordNo(2);
    data.DeleteRecord();
    data.ApplyUpdates();
    EXPECT_FALSE(data.HasUpdates());
}

TEST(MemDataTest, CalculatesFields) {
    People data(4);
    // The name is computed as 10 minus the id, so ids 1 to 4 get "9" to "6" and sorting by name
    // reverses them.
    data.OnCalcFields = [&](RecBuf& record) {
        const auto id = data.GetFieldAsVariant(data.Fields()[0], record).ToInt64();
        data.PutFieldAsVariant(data.Fields()[1], record, std::to_string(10 - id));
    };
    data.SetIndexFieldNames("Name");
    EXPECT_EQ(data.Ids(), "4 3 2 1 ");
    RecBuf record = data.Record({0, "", 0});
    data.InsertRecord(record);
    EXPECT_EQ(data.Ids(), "0 4 3 2 1 ");  // "10"
}

}  // namespace
