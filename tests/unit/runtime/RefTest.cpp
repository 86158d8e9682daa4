/*
 * Checks reference counting from two sides: RefCount tells how many owners an object has, and a
 * tally raised in each Shape constructor and lowered in its destructor tells how many objects
 * exist. The tests share that tally and compare it with fixed numbers, so each must leave it at
 * zero for the next.
 */
#include "runtime/Ref.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

std::atomic<int> alive = 0;

struct Shape : TSharedObject {
    Shape() { ++alive; }
    Shape(const Shape& other) : TSharedObject(other) { ++alive; }
    ~Shape() override { --alive; }
};
struct Circle : Shape {};
struct Square : Shape {};

}  // namespace

TEST(RefTest, TheLastOwnerFreesTheObject) {
    {
        Ref<Shape> shape = New<Circle>();
        EXPECT_EQ(shape->RefCount(), 1);
        Ref<Shape> second = shape;
        EXPECT_EQ(shape->RefCount(), 2);
        second = std::move(shape);
        EXPECT_FALSE(shape);
        EXPECT_EQ(second->RefCount(), 1);
        // Self-assignment must not drop the sole reference before taking it again.
        second = *&second;
        EXPECT_EQ(second->RefCount(), 1);

        EXPECT_TRUE(second.As<Circle>() == second);
        EXPECT_FALSE(second.As<Square>());
        EXPECT_EQ(second->RefCount(), 1);

        const Ref<Shape> copy = New<Shape>(*second);  // has owners of its own
        EXPECT_EQ(copy->RefCount(), 1);
        EXPECT_EQ(alive, 2);
    }
    EXPECT_EQ(alive, 0);
}

TEST(RefTest, APlainPointerCanCarryTheReference) {
    // Detach keeps the count at 1 with no owner left; Adopt takes over that reference without
    // raising it, so its temporary frees the object.
    Shape* cell = New<Square>().Detach();
    EXPECT_EQ(cell->RefCount(), 1);
    EXPECT_EQ(Ref<Shape>(cell)->RefCount(), 2);
    EXPECT_EQ(alive, 1);
    Ref<Shape>::Adopt(cell);
    EXPECT_EQ(alive, 0);
}

TEST(RefTest, OwnersOnManyThreads) {
    Ref<Shape> shape = New<Circle>();
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([own = shape] {
                for (int n = 0; n < 20000; ++n) Ref<Shape> another = own;
            });
        }
        shape = nullptr;  // one of the threads frees it
    }
    EXPECT_EQ(alive, 0);
}
