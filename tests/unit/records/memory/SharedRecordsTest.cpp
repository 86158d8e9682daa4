/*
 * Plays random edits on up to three record sets over shared data and checks them against a plain
 * map. Rows supplies the records, in blocks, and the calculated field; Play holds two maps,
 * server_ for what has been written out and program_ for what the sets should show. The event
 * handlers may start another random action in the middle of the current one, so changes nest, and
 * the pending ones in changes_ are entered into program_ as soon as the storage shows them. At the
 * end the updates are committed and both maps must be equal.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <optional>
#include <random>

#include "records/memory/MemData.h"
#include "runtime/Error.h"

using enum TItemStatus;
using enum TUpdateRecAction;
using enum TUpdateRecKind;

// Several sets show the same records, and what the program is asked and told in between changes them again.

namespace {

struct Row {
    std::int64_t Id = 0;
    std::string Name;
    std::int64_t Value = 0;
    // Compares Id first, so sorted rows come in the same order as a Table walked by key. Compare
    // relies on that.
    auto operator<=>(const Row&) const = default;
};
void PrintTo(const Row& row, std::ostream* out) { *out << row.Id << row.Name << row.Value; }

using Table = std::map<std::int64_t, Row>;

class Rows final : public TMemData {
public:
    explicit Rows(const Table& source, std::size_t blockSize = 1000) : source_(source), blockSize_(blockSize) {}

    Row Read(const Item& record) const {
        const auto value = [&](int field) { return GetFieldAsVariant(Fields()[field], record); };
        return {value(0).ToInt64(), value(1).ToText(), value(2).ToInt64()};
    }
    void Put(RecBuf& record, const Row& row) const {
        PutFieldAsVariant(Fields()[0], record, row.Id);
        PutFieldAsVariant(Fields()[1], record, row.Name);
        PutFieldAsVariant(Fields()[2], record, row.Value);
    }
    // The last field has the name and the value.
    void Calculate(RecBuf& record) const {
        const Row row = Read(record);
        PutFieldAsVariant(Fields()[3], record, row.Name + std::to_string(row.Value));
    }
    bool IsCalculated(const Item& record) const {
        const Row row = Read(record);
        return GetFieldAsVariant(Fields()[3], record).ToText() == row.Name + std::to_string(row.Value);
    }

private:
    // The order of the fields here fixes the indexes 0 to 3 used in Read, Put, Calculate and
    // Fetch. The rows are copied from source_ now, so later writes to that map do not alter blocks
    // still waiting in left_.
    void InternalOpen() override {
        for (const auto& [name, type] : {std::pair("Id", dtInt64), {"Name", dtString}, {"Value", dtInt64}, {"Both", dtString}}) {
            auto& field = storage_->Fields.Add(std::make_unique<TFieldDesc>());
            field.Name = name;
            field.DataType = type;
        }
        for (const auto& [id, row] : source_) left_.push_back(row);
        Fetch();
    }
    void InternalClose() override { left_.clear(); }
    bool CanFetch() const override { return !left_.empty(); }
    // Moves up to blockSize_ rows from left_ to the storage. With 12 rows and a block of 3, four
    // calls return true and a fifth finds nothing and returns false. The cell of the last field is
    // left for Calculate.
    bool Fetch() override {
        const auto count = std::min(blockSize_, left_.size());
        for (std::size_t i = 0; i < count; ++i) {
            auto* cells = storage_->AppendItem()->Cells();
            cells[0].SetInteger(left_[i].Id);
            // The text is copied into the storage's own memory because the row it comes from is
            // erased below.
            cells[1].SetSlice(storage_->Memory.Copy(left_[i].Name));
            cells[2].SetInteger(left_[i].Value);
        }
        left_.erase(left_.begin(), left_.begin() + static_cast<std::ptrdiff_t>(count));
        return count > 0;
    }

    const Table& source_;
    const std::size_t blockSize_;
    std::vector<Row> left_;
};

class Play {
public:
    explicit Play(unsigned seed) : random_(seed) {
        for (std::int64_t id = 1; id <= 12; ++id) server_[id] = {id, AnyName(), Any(20)};
        program_ = server_;
        isCached_ = !OneIn(4);
        blockSize_ = OneIn(2) ? 1000 : 3;
        // All sets refer to server_, but only the first is opened here. The others get their data
        // through ShareData when Act brings them in.
        for (auto& set : sets_) set = std::make_unique<Rows>(server_, blockSize_);
        owner().OnCalcFields = [this](RecBuf& record) {
            owner().Calculate(record);
            Disturb();
        };
        // With cached updates the handler stays empty, and writing is left to OnApplyRecord. The
        // row is read before Disturb, so a nested action cannot alter what gets written.
        owner().OnChangeRecord = isCached_ ? decltype(owner().OnChangeRecord)() : [this](TUpdateRecKind kind, RecBuf& record) {
            const Row row = owner().Read(record);
            Disturb();
            Write(kind, row);
        };
        for (std::size_t i = 0; i < sets_.size(); ++i) {
            sets_[i]->OnApplyRecord = [this, i](const TRecordUpdate& update) {
                const Row row = sets_[i]->Read(update.NewRecord);
                Disturb();
                // One update in eight is refused at random, even inside Quietly, and server_ is
                // then left as it was.
                if (OneIn(8)) return urFail;
                Write(update.Kind, row);
                return urApplied;
            };
        }
        Quietly([this] {
            owner().Open();
            owner().SetCachedUpdates(isCached_);
            SetFilter(0);
        });
    }

    void Run() {
        for (int step = 0; step < 60 && !testing::Test::HasFailure(); ++step) {
            budget_ = 4;
            Try();
            if (OneIn(5)) Quietly([this] { Compare(); });
        }
        Quietly([this] {
            // Refusals are random, so one commit may leave updates behind; up to 50 rounds are
            // made to get them all through.
            for (int i = 0; i < 50 && owner().HasUpdates(); ++i) owner().CommitUpdates();
            Compare();
        });
        EXPECT_EQ(server_, program_);
    }

private:
    Rows& owner() { return *sets_[0]; }
    bool OneIn(unsigned count) { return random_() % count == 0; }
    int Any(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    // One letter from a to e, repeated one to three times, such as "ccc". With just 15 possible
    // names, duplicates are common and sorting has to fall back on Id.
    std::string AnyName() { return std::string(1 + random_() % 3, static_cast<char>('a' + Any(5))); }

    // Without anybody who interferes.
    void Quietly(const std::function<void()>& action) {
        // A depth of 100 is over the limit in Disturb, which then returns at once without drawing
        // a random number.
        const int depth = std::exchange(depth_, 100);
        action();
        depth_ = depth;
    }
    void Disturb() {
        // Nesting stops at three levels, and a step allows four interruptions in all, so handlers
        // that set off further handlers cannot go on forever.
        if (depth_ >= 3 || budget_ == 0 || !OneIn(6)) return;
        --budget_;
        ++depth_;
        Try();
        --depth_;
    }
    void Try() {
        try {
            Act(Any(shown_));
        } catch (const Exception&) {
            // Somebody has interfered.
        }
    }
    void SetFilter(int index) {
        sets_[index]->SetOnFilterRecord([this, index](const Item& record) {
            Disturb();
            return !filters_[index] || sets_[index]->Read(record).Value % 3 != 0;
        });
    }
    // Whoever changes a record that is being written spoils that.
    void Write(TUpdateRecKind kind, const Row& row) {
        // True for an insert whose id exists already, and for an update or delete whose id is
        // missing.
        if (server_.contains(row.Id) == (kind == ukInsert)) {
            // Run sets the budget to 4 before a step, so a lower value means that something did
            // interfere. Without interference a clash is a failure of the test.
            EXPECT_LT(budget_, 4) << "the server has another record " << row.Id;
            throw Exception("no such record any more");
        }
        kind == ukDelete ? void(server_.erase(row.Id)) : void(server_[row.Id] = row);
    }

    // A change that is under way is made before some of the questions, and after others. Whoever comes in looks.
    struct Change {
        std::int64_t Id;
        // Empty for a deletion.
        std::optional<Row> New;
        bool IsMade = false;
    };
    void Note(Change& change, bool isOver) {
        const auto isRecord = [&](const Item* item) {
            return item->Cells()[0].Integer == change.Id && item->Status != isDeleted;
        };
        const auto& items = owner().GetStorage()->Items;
        const auto found = std::ranges::find_if(items, isRecord);
        const bool isThere = change.New ? found != items.end() && owner().Read(**found) == *change.New : found == items.end();
        // A change enters the model once. If an update of row 5 is noted and a nested action then
        // deletes row 5, noting the update again would bring the row back.
        if (change.IsMade || !(isThere || isOver)) return;
        change.IsMade = true;
        change.New ? void(program_[change.Id] = *change.New) : void(program_.erase(change.Id));
    }
    void Make(std::int64_t id, const std::optional<Row>& row, const std::function<void()>& action) {
        changes_.push_back({id, row});
        // An index is kept, not a reference, because a nested Make may push to changes_ and move
        // its elements.
        const auto index = changes_.size() - 1;
        bool isOver = false;
        try {
            action();
            isOver = true;
        } catch (const Exception&) {
            // The change may have been made before.
        }
        Note(changes_[index], isOver);
        changes_.resize(index);
    }

    void Act(int index) {
        // A nested action may start after the outer change has reached the storage, so the model
        // catches up before anything else is decided.
        for (auto& change : changes_) Note(change, false);
        Rows& set = *sets_[index];
        const auto* current = set.GetCurrentItem();
        const int action = Any(20);
        if (action < 3) {
            // Ids and values count up from 101, clear of the starting ids 1 to 12 and values 0 to
            // 19. As no value is used twice, Note can tell a new row from the one it replaces.
            const Row row{++lastId_, AnyName(), ++lastValue_};
            RecBuf record = set.InitRecord();
            set.Put(record, row);
            const bool atEnd = OneIn(2);
            Make(row.Id, row, [&] { atEnd ? set.AppendRecord(record) : set.InsertRecord(record); });
        } else if (action < 8 && current) {
            RecBuf record = set.GetRecord();
            const Row row{set.Read(record).Id, AnyName(), ++lastValue_};
            set.Put(record, row);
            if (program_.contains(row.Id)) Make(row.Id, row, [&] { set.UpdateRecord(record); });
        } else if (action < 10 && current) {
            const auto id = set.Read(*current).Id;
            if (program_.contains(id)) Make(id, std::nullopt, [&] { set.DeleteRecord(); });
        } else if (action == 10) {
            orders_[index] = OneIn(2);
            set.SetIndexFieldNames(orders_[index] ? "Name DESC; Id" : "");
        } else if (action == 11) {
            filters_[index] = OneIn(2);
            set.FilterUpdated();
        } else if (action == 12) {
            set.ApplyUpdates();
        } else if (action == 13) {
            set.CommitUpdates();
        } else if (action == 14 && depth_ == 0 && isCached_) {
            Quietly([&] { set.CancelUpdates(); });
            // Cancelling takes the model back to what the server has accepted. At depth 0 no
            // change is pending in changes_, so none is lost by this.
            program_ = server_;
        } else if (action == 15 && depth_ == 0 && shown_ < std::ssize(sets_)) {
            sets_[shown_]->ShareData(set);
            // The set has to share the data before it gets its filter and counts as shown; from
            // then on Act and Compare can pick it.
            SetFilter(shown_++);
        } else if (action == 16) {
            set.SetRecordNo(1 + Any(12));
        } else {
            OneIn(2) ? set.GetNextRecord() : set.GetPriorRecord();
        }
    }

    void Compare() {
        for (int i = 0; i < shown_; ++i) {
            Rows& set = *sets_[i];
            std::vector<Row> expected, got;
            for (const auto& [id, row] : program_) {
                if (!filters_[i] || row.Value % 3 != 0) expected.push_back(row);
            }
            set.SetToBegin();
            while (const auto* record = set.GetNextRecord()) {
                got.push_back(set.Read(*record));
                EXPECT_TRUE(set.IsCalculated(*record));
            }
            const auto isBefore = [](const Row& a, const Row& b) { return a.Name != b.Name ? a.Name > b.Name : a.Id < b.Id; };
            // The order is checked before got is sorted by Id for the comparison. Names descend
            // and equal names go by ascending Id: "bb" 7, "aa" 2, "aa" 5.
            EXPECT_TRUE(!orders_[i] || std::ranges::is_sorted(got, isBefore));
            std::ranges::sort(got);
            EXPECT_EQ(got, expected) << "set " << i;
        }
    }

    std::mt19937 random_;
    Table server_, program_;  // what the program has made of the records
    std::size_t blockSize_ = 0;
    std::array<std::unique_ptr<Rows>, 3> sets_;
    int shown_ = 1;
    std::array<bool, 3> orders_{}, filters_{};
    bool isCached_ = false;
    std::vector<Change> changes_;
    std::int64_t lastId_ = 100, lastValue_ = 100;
    int depth_ = 0, budget_ = 0;
};

TEST(SharedRecordsTest, AgreeWithAPlainModel) {
    for (unsigned seed = 1; seed <= 300 && !testing::Test::HasFailure(); ++seed) {
        // Names the seed in a failure message, so that the same play can be run again by itself.
        SCOPED_TRACE(seed);
        Play(seed).Run();
    }
}

}  // namespace
