#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "net/IdlePool.h"
#include "runtime/TimeLimit.h"

namespace {

// A session with a server that exists only in this test.
struct Session {
    static inline std::atomic<int> Open = 0;

    Session() { ++Open; }
    ~Session() { Disconnect(); }

    void Disconnect() {
        if (IsOpen.exchange(false)) --Open;
    }
    bool CheckIsValid() {
        ++Checks;
        if (Silent) Silent->Wait();
        return !IsLost;
    }
    std::chrono::steady_clock::time_point GetConnectTime() const { return ConnectTime; }

    std::atomic<bool> IsOpen = true;
    std::atomic<int> Checks = 0;
    bool IsLost = false;
    Event* Silent = nullptr;  // the server answers when this is set
    std::chrono::steady_clock::time_point ConnectTime = std::chrono::steady_clock::now();
};

struct Key {
    int MinPoolSize = 0;
    static constexpr bool KeepsMinimum = true;
    int MaxPoolSize = 100;
    bool Overflow = false;
    int ConnectionLifeTime = 0;
    bool Validate = false;

    bool Equals(const Key& other) const { return MaxPoolSize == other.MaxPoolSize; }
    bool LooksOpen(const Session&) const { return true; }
    void Reset(const Session& session) const {
        if (session.IsLost) throw Exception("lost");
    }
};

using Pool = IdlePool<Session, Key>;

std::shared_ptr<Pool> NewPool(const Key& key) { return std::make_shared<Pool>(std::make_shared<const Key>(key)); }

Pool::Lease Connect(Pool& pool) {
    Pool::Lease lease = pool.Take();
    if (!lease.Connection) lease.Connection = std::make_shared<Session>();
    return lease;
}

void Fill(Pool& pool, int count) {
    std::vector<Pool::Lease> leases;
    for (int i = 0; i < count; ++i) leases.push_back(Connect(pool));
    for (auto& lease : leases) EXPECT_TRUE(lease.GiveBack());
}

TEST(ConnectionPoolTest, HousekeepingShrinksThePool) {
    const struct {
        int MinPoolSize;
        std::vector<int> Left;  // after each round
    } cases[] = {
        {0, {10, 8, 7, 6, 5, 4, 3, 2, 0, 0}},  // in the ninth round all have been idle for too long
        {4, {10, 9, 8, 7, 6, 5, 5, 5, 5, 5}},
        {10, {10, 10, 10, 10, 10, 10, 10, 10, 10, 10}},
    };
    for (const auto& [minimum, left] : cases) {
        const auto pool = NewPool({.MinPoolSize = minimum});
        Fill(*pool, 10);
        std::vector<int> seen;
        for (std::size_t i = 0; i < left.size(); ++i) {
            pool->Validate();
            seen.push_back(pool->GetTotalConnections());
            EXPECT_EQ(seen.back(), Session::Open);
        }
        EXPECT_EQ(seen, left) << minimum;
    }
}

TEST(ConnectionPoolTest, HousekeepingClosesLostSessions) {
    const auto pool = NewPool({.MinPoolSize = 3});
    auto lost = Connect(*pool), good = Connect(*pool);
    const auto session = lost.Connection;
    lost.GiveBack();
    good.GiveBack();
    session->IsLost = true;
    pool->Validate();  // both have just been used
    EXPECT_EQ(pool->GetTotalConnections(), 2);
    pool->Validate();
    EXPECT_EQ(pool->GetTotalConnections(), 1);
    EXPECT_FALSE(session->IsOpen);
}

TEST(ConnectionPoolTest, WhenASessionIsUsedAgain) {
    using Change = void (*)(Pool & pool, Session & session);
    const auto nothing = [](Pool&, Session&) {};
    const auto lose = [](Pool&, Session& session) { session.IsLost = true; };
    const auto grow = [](Pool&, Session& session) { session.ConnectTime -= std::chrono::seconds(2); };
    const auto invalidate = [](Pool& pool, Session&) { pool.Invalidate(); };
    const auto force = [](Pool& pool, Session&) { pool.ForceValidation(); };
    const auto forceAndInvalidate = [](Pool& pool, Session&) {
        pool.ForceValidation();
        pool.Invalidate();
    };
    const struct {
        const char* Name;
        Key Settings;
        Change InUse, WhileIdle;
        bool IsUsedAgain;
        int Checks;
    } cases[] = {
        {"ordinary", {}, nothing, nothing, true, 0},
        {"always checked", {.Validate = true}, nothing, nothing, true, 1},
        {"found lost", {.Validate = true}, nothing, lose, false, 1},
        {"lost in use", {}, lose, nothing, false, 0},
        {"old when idle", {.ConnectionLifeTime = 1000}, nothing, grow, false, 0},
        {"old in use", {.ConnectionLifeTime = 1000}, grow, nothing, false, 0},
        {"young enough", {.ConnectionLifeTime = 60000}, grow, nothing, true, 0},
        {"invalidated when idle", {}, nothing, invalidate, false, 0},
        {"invalidated in use", {}, invalidate, nothing, false, 0},
        {"to be checked", {}, nothing, force, true, 1},
        {"to be checked, in use", {}, force, nothing, true, 1},
        {"checked first, then invalidated", {}, force, invalidate, false, 0},
        {"both at once", {}, forceAndInvalidate, nothing, false, 0},
        {"nothing is kept", {.MaxPoolSize = 0, .Overflow = true}, nothing, nothing, false, 0},
    };
    for (const auto& [name, settings, inUse, whileIdle, isUsedAgain, checks] : cases) {
        const auto pool = NewPool(settings);
        auto lease = Connect(*pool);
        const auto session = lease.Connection;
        inUse(*pool, *session);
        lease.GiveBack();
        whileIdle(*pool, *session);
        lease = Connect(*pool);
        EXPECT_EQ(lease.Connection == session, isUsedAgain) << name;
        EXPECT_EQ(session->IsOpen, isUsedAgain) << name;
        EXPECT_EQ(session->Checks, checks) << name;
        EXPECT_EQ(pool->GetTotalConnections(), 1) << name;
    }
}

TEST(ConnectionPoolTest, TheLastOneUsedIsUsedFirst) {
    for (const bool atOnce : {false, true}) {
        const auto pool = NewPool({});
        auto first = Connect(*pool), second = Connect(*pool);
        const auto older = first.Connection, newer = second.Connection;
        first.GiveBack();
        second.GiveBack();
        const auto take = [&] { return atOnce ? pool->TakeAtOnce() : pool->Take(); };
        first = take();
        second = take();
        EXPECT_EQ(first.Connection, newer);
        EXPECT_EQ(second.Connection, older);
        EXPECT_FALSE(take().Connection);
        EXPECT_EQ(pool->GetTotalConnections(), 2);
    }
}

TEST(ConnectionPoolTest, WhoMustNotWaitGetsOnlyWhatNeedsNoCheck) {
    const auto pool = NewPool({});
    Fill(*pool, 1);
    pool->ForceValidation();
    EXPECT_FALSE(pool->TakeAtOnce());
    EXPECT_TRUE(pool->Take().GiveBack());
    EXPECT_TRUE(pool->TakeAtOnce().GiveBack());
    EXPECT_EQ(pool->GetTotalConnections(), 1);
}

TEST(ConnectionPoolTest, TheLimit) {
    EXPECT_THROW(NewPool({.MaxPoolSize = 0})->Take(), Exception);

    const auto pool = NewPool({.MaxPoolSize = 1});
    pool->Take();  // the caller could not connect, so the place is free again
    auto lease = Connect(*pool);
    std::atomic<bool> hasWaited = false;
    std::jthread other([&] {
        const auto next = Connect(*pool);
        EXPECT_TRUE(hasWaited);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    hasWaited = true;
    lease.GiveBack();
}

// Whoever gives up leaves the place to the others that wait.
TEST(ConnectionPoolTest, WhatEndsTheWait) {
    const auto pool = NewPool({.MaxPoolSize = 1});
    auto lease = Connect(*pool);
    std::stop_source stop;
    std::jthread next([&] { EXPECT_TRUE(Connect(*pool).GiveBack()); });
    std::jthread stopped([&] { EXPECT_THROW(pool->Take(stop.get_token()), OperationCanceledException); });
    {
        const TimeLimit limit(Deadline(50));
        EXPECT_THROW(pool->Take(), Exception);
    }
    EXPECT_EQ(pool->GetTotalConnections(), 1);
    stop.request_stop();
    stopped.join();
    lease.GiveBack();
}

TEST(ConnectionPoolTest, ASilentServerHoldsUpNobodyElse) {
    const struct {
        void (*Victim)(Pool&);
        bool TakesNewest;
    } cases[] = {{[](Pool& pool) { pool.Take(); }, true}, {[](Pool& pool) { pool.Validate(); }, false}};
    for (const auto& [victim, takesNewest] : cases) {
        const auto pool = NewPool({.MaxPoolSize = 2});
        auto first = Connect(*pool), second = Connect(*pool);
        auto silent = first.Connection, good = second.Connection;
        if (takesNewest) std::swap(silent, good);
        first.GiveBack();
        second.GiveBack();
        pool->ForceValidation();

        Event answers;
        silent->Silent = &answers;
        std::jthread other([&] { victim(*pool); });
        while (silent->Checks == 0) std::this_thread::yield();
        auto lease = pool->Take();
        EXPECT_EQ(lease.Connection, good);
        EXPECT_TRUE(lease.GiveBack());
        answers.Set();
    }
}

TEST(ConnectionPoolTest, ASessionComesBackAfterItsPoolIsGone) {
    auto pools = std::make_unique<IdlePools<Session, Key>>();
    auto lease = Connect(*pools->FindPool(std::make_shared<Key>()));
    pools = nullptr;
    EXPECT_FALSE(lease.GiveBack());
    EXPECT_EQ(Session::Open, 0);
}

TEST(ConnectionPoolTest, TheProgramMayChangeItsKey) {
    IdlePools<Session, Key> pools;
    const auto key = std::make_shared<Key>();
    const auto pool = pools.FindPool(key);
    key->MaxPoolSize = 1;
    EXPECT_NE(pools.FindPool(key), pool);
    EXPECT_EQ(pools.FindPool(std::make_shared<Key>()), pool);
}

TEST(ConnectionPoolTest, ManyThreads) {
    constexpr int limit = 3;
    std::atomic<int> excess = 0;
    {
        IdlePools<Session, Key> pools(std::chrono::milliseconds(1));
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i) {
            threads.emplace_back([&pools, &excess, i] {
                for (int round = 0; round < 1000; ++round) {
                    const auto pool = pools.FindPool(std::make_shared<Key>(Key{.MaxPoolSize = limit}));
                    auto lease = Connect(*pool);
                    if (Session::Open > limit) ++excess;
                    if (round % 50 == i) pool->Invalidate();
                    if (round % 10 != i) lease.GiveBack();
                }
            });
        }
        threads.clear();
    }
    EXPECT_EQ(excess, 0);
    EXPECT_EQ(Session::Open, 0);
}

}  // namespace
