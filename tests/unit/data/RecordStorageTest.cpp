/*
 * Exercises the parts that hold fetched records: the field list with its names, the arena that
 * hands out memory, and the storage whose cells share ownership of objects. The arena is tested by
 * filling it and checking all contents afterwards, the storage by watching reference counts.
 */
#include "data/RecordStorage.h"

#include <gtest/gtest.h>

#include <random>

#include "runtime/Error.h"
#include "unit/runtime/ForkProbe.h"

namespace {

std::string UniqueNames(std::initializer_list<const char*> names) {
    TFieldDescs fields;
    for (const char* name : names) fields.Add(std::make_unique<TFieldDesc>()).Name = name;
    fields.MakeNamesUnique();
    std::string result;
    for (const auto& field : fields) result += field->Name + ' ';
    return result;
}

TEST(FieldDescsTest, MakesNamesUnique) {
    EXPECT_EQ(UniqueNames({"A", "a", "A"}), "A a_1 A_2 ");
    // The suffix must avoid names of later fields too: "a_1" is taken by the last field, so the
    // second becomes "a_2" and the third goes on with "A_3".
    EXPECT_EQ(UniqueNames({"A", "a", "A", "a_1"}), "A a_2 A_3 a_1 ");
    EXPECT_EQ(UniqueNames({"É", "é", "b"}), "É é_1 b ");
    EXPECT_EQ(UniqueNames({"", "x", ""}), "_0 x _1 ");
}

TEST(FieldDescsTest, FindsOwnNamesFirst) {
    TFieldDescs fields;
    for (const char* name : {"b", "a", "A"}) {
        auto& field = fields.Add(std::make_unique<TFieldDesc>());
        field.Name = field.ActualName = name;
    }
    fields[0].ActualName = "a";
    fields.MakeNamesUnique();
    // The first field has the ActualName "a" and comes earlier, yet the second one is found,
    // because a match on Name goes before a match on ActualName.
    EXPECT_EQ(fields.FindField("A"), &fields[1]);
    EXPECT_EQ(fields.FindField("a_1"), &fields[2]);
    EXPECT_EQ(fields.FindField("c"), nullptr);
    EXPECT_THROW(fields.FieldByName("50%s"), Exception);
}

TEST(ArenaTest, KeepsEverythingWhereItIs) {
    std::mt19937 random(1);
    // The second round gets memory that the first one has used.
    for (int round = 0; round < 2; ++round) {
        Arena arena;
        std::vector<std::pair<std::string, std::string_view>> texts;
        for (int i = 0; i < 20000; ++i) {
            const std::size_t size = i % 1000 == 0 ? random() % 3'000'000 : random() % 300;
            if (i % 500 == 0) arena.Reserve(size);
            std::string text(size, static_cast<char>('a' + i % 26));
            const auto copy = arena.Copy(text);
            // Sizes are arbitrary, so the start of each copy has to be rounded up to 8 bytes,
            // after an empty text as well.
            EXPECT_EQ(reinterpret_cast<std::uintptr_t>(copy.data()) % 8, 0u);
            texts.emplace_back(std::move(text), copy);
        }
        // Comparing only after all copies are made shows whether a later allocation moved or
        // overwrote an earlier one.
        for (const auto& [text, copy] : texts) ASSERT_EQ(text, copy);
    }
}

// Another thread may be taking or freeing memory at that moment.
TEST(ArenaTest, WorksInAForkedChild) {
    ExpectToWorkInForkedChildren([] {
        const ReusedMemory reused;
        Arena arena;
        for (int chunks = 0; chunks < 20; ++chunks) arena.Allocate(2 << 20);
    });
}

TEST(RecordStorageTest, ReleasesObjects) {
    struct Object : TSharedObject {};
    const auto object = New<Object>(), other = New<Object>();
    {
        RecordStorage storage;
        storage.Fields.Add(std::make_unique<TFieldDesc>());
        storage.Fields.Add(std::make_unique<TFieldDesc>());
        for (int i = 0; i < 3; ++i) storage.SetObject(storage.AppendItem()->Cells()[1], object);
        // Three cells and the local variable make 4. Replacing one cell and clearing another
        // leaves 2, and destroying the storage leaves just the local reference.
        EXPECT_EQ(object->RefCount(), 4);
        storage.SetObject(storage.Items[0]->Cells()[1], other);
        storage.SetObject(storage.Items[1]->Cells()[1], nullptr);
        EXPECT_TRUE(storage.Items[1]->Cells()[1].IsNull);
        EXPECT_EQ(object->RefCount(), 2);
    }
    EXPECT_EQ(object->RefCount(), 1);
    EXPECT_EQ(other->RefCount(), 1);
}

}  // namespace
