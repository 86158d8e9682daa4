#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "runtime/Error.h"
#include "runtime/Sync.h"

// Connections that stay open between their uses.
//
//     IdlePools<TPgSQLConnection, Key> pools;
//     auto lease = pools.FindPool(key)->Take();
//     if (!lease.Connection) lease.Connection = Open();  // none was idle
//     ...
//     lease.GiveBack();                                  // a lease that just ends closes its connection
//
// T has CheckIsValid(), which asks the server, Disconnect() and GetConnectTime(). Key has Equals(key) and says what the pool
// does:
//     int MinPoolSize                  so many idle connections are no surplus
//     bool KeepsMinimum                with a MinPoolSize, idle connections stay however long nobody needs them
//     int MaxPoolSize, bool Overflow   the limit for all connections, or with overflow for the idle ones only
//     int ConnectionLifeTime           milliseconds after which a connection is used no more; 0: no limit
//     bool Validate                    asks the server before each use
//     bool LooksOpen(T&)               false when the connection is known to be lost, or its Reset to have failed; never waits
//     void Reset(T&)                   makes it as good as new, or begins to; raises when that fails
//
// No lock is held while waiting for a server, so a dead server holds up only the threads that use it.
template <class T, class Key> class IdlePool : public std::enable_shared_from_this<IdlePool<T, Key>> {
    struct Stamp {
        unsigned Version = 0;  // that of the pool when the connection was known to be good
        unsigned Round = 0;    // that of the pool when the connection came back
    };
    struct Entry {
        std::shared_ptr<T> Connection;
        Stamp Since;
    };

public:
    // A connection in use, and its place among the MaxPoolSize.
    class Lease {
    public:
        Lease() = default;
        Lease(Lease&&) noexcept = default;
        Lease& operator=(Lease&& other) noexcept {
            std::swap(Connection, other.Connection);
            std::swap(pool_, other.pool_);
            std::swap(version_, other.version_);
            return *this;
        }
        ~Lease() {
            if (pool_) pool_->Close({std::move(Connection), {}});
        }

        std::shared_ptr<T> Connection;
        explicit operator bool() const { return pool_ != nullptr; }

        // Ends the lease. False: the connection was not fit for another use and is closed.
        bool GiveBack() {
            const auto pool = std::exchange(pool_, nullptr);
            return pool && pool->TakeBack({std::exchange(Connection, nullptr), {version_, 0}});
        }

    private:
        friend class IdlePool;

        std::shared_ptr<IdlePool> pool_;
        unsigned version_ = 0;
    };

    explicit IdlePool(std::shared_ptr<const Key> key) : key_(std::move(key)) {}

    const Key& GetKey() const { return *key_; }

    // An idle connection, or none: then the caller opens one. Without overflow it waits while all are in use, as long as the time
    // of the calling thread allows and nobody asks it to stop.
    Lease Take(std::stop_token stop = {}) {
        constexpr auto isFull = "Maximum connections reached in pool";
        if (key_->MaxPoolSize <= 0 && !key_->Overflow) throw Exception(isFull);
        const std::stop_callback wake(stop, [this] {
            std::lock_guard lock(mutex_);
            changed_.notify_all();
        });
        Lease lease;
        Entry entry;
        bool isCurrent;
        {
            std::unique_lock lock(mutex_);
            const auto hasPlace = [this] { return key_->Overflow || used_ < key_->MaxPoolSize; };
            const bool isOver = !WaitUntil(changed_, lock, Deadline(-1), [&] { return hasPlace() || stop.stop_requested(); });
            if (stop.stop_requested()) throw OperationCanceledException("Operation canceled");
            if (isOver) throw Exception(isFull);
            lease.pool_ = this->shared_from_this();
            lease.version_ = now_.Version;
            entry = Remove(Newest);
            if (!entry.Connection) ++used_;
            isCurrent = entry.Since.Version >= firstGoodVersion_;
        }
        if (!entry.Connection) return lease;
        const bool mustAsk = MustAsk(entry, lease.version_);
        if (isCurrent && IsYoung(entry) && key_->LooksOpen(*entry.Connection) && (!mustAsk || entry.Connection->CheckIsValid())) {
            lease.Connection = std::move(entry.Connection);
        } else {
            Disconnect(entry);
        }
        return lease;
    }

    // Take for a thread that must not wait. An empty lease means that Take might wait.
    Lease TakeAtOnce() {
        std::unique_lock lock(mutex_, std::try_to_lock);
        if (!lock || idle_.empty()) return {};
        Entry& newest = idle_.back();
        if (MustAsk(newest, now_.Version) || !IsYoung(newest) || !key_->LooksOpen(*newest.Connection)) return {};
        Lease lease;
        lease.pool_ = this->shared_from_this();
        lease.version_ = now_.Version;
        lease.Connection = Remove(Newest).Connection;
        return lease;
    }

    // One round of housekeeping. Closes what is lost, too old, or was idle for eight rounds, and little by little what exceeds
    // MinPoolSize.
    void Validate() {
        std::size_t count;
        int surplus;
        Stamp now;
        {
            std::lock_guard lock(mutex_);
            now = {now_.Version, ++now_.Round};
            count = idle_.size();
            surplus = (surplus_ + 6) / 8;
            surplus_ = static_cast<int>(count) - key_->MinPoolSize - surplus;
        }
        for (; count > 0; --count) {
            Entry entry = TakeIdle();
            if (!entry.Connection) return;
            if (IsWorthKeeping(entry, now) && Keep(entry)) continue;
            Close(std::move(entry));
            --surplus;
        }
        for (; surplus > 0; --surplus) {
            Entry entry = TakeIdle();
            if (!entry.Connection) return;
            Close(std::move(entry));
        }
    }

    // Connections that are open now, idle or not, will not be handed out again.
    void Invalidate() {
        std::lock_guard lock(mutex_);
        firstGoodVersion_ = ++now_.Version;
    }

    // Connections that are open now are checked before their next use.
    void ForceValidation() {
        std::lock_guard lock(mutex_);
        ++now_.Version;
    }

    // Closes the idle connections.
    void Clear() {
        for (Entry entry; (entry = TakeIdle()).Connection;) Close(std::move(entry));
    }

    // Clears the pool, and keeps nothing from now on.
    void Retire() {
        {
            std::lock_guard lock(mutex_);
            isRetired_ = true;
        }
        Clear();
    }

    int GetTotalConnections() const {
        std::lock_guard lock(mutex_);
        return used_ + static_cast<int>(idle_.size());
    }

private:
    enum Place { Oldest, Newest };

    // The connection that has been idle for the longest or the shortest time, if there is one. It counts as used from now on.
    Entry Remove(Place place) {
        if (idle_.empty()) return {};
        auto& from = place == Oldest ? idle_.front() : idle_.back();
        Entry entry = std::move(from);
        place == Oldest ? idle_.pop_front() : idle_.pop_back();
        ++used_;
        return entry;
    }

    Entry TakeIdle() {
        std::lock_guard lock(mutex_);
        return Remove(Oldest);
    }

    bool MustAsk(const Entry& entry, unsigned version) const { return key_->Validate || entry.Since.Version < version; }

    bool IsYoung(const Entry& entry) const {
        const std::chrono::milliseconds limit(key_->ConnectionLifeTime);
        return limit.count() == 0 || std::chrono::steady_clock::now() - entry.Connection->GetConnectTime() <= limit;
    }

    bool IsWorthKeeping(Entry& entry, Stamp now) const {
        constexpr unsigned patience = 8;
        const bool keepsIdle = key_->KeepsMinimum && key_->MinPoolSize > 0;
        const unsigned idleRounds = now.Round - entry.Since.Round;
        if (!IsYoung(entry) || (!keepsIdle && idleRounds > patience)) return false;
        if (idleRounds <= 1 && entry.Since.Version >= now.Version) return true;  // it was in use a moment ago
        if (!entry.Connection->CheckIsValid()) return false;
        entry.Since.Version = now.Version;
        return true;
    }

    bool TakeBack(Entry entry) {
        if (entry.Connection && !forkMark_.Inherited() && IsYoung(entry) && IsWanted(entry)) {
            try {
                key_->Reset(*entry.Connection);
                if (Keep(entry)) return true;
            } catch (const std::exception&) {
                // The next user gets another one.
            }
        }
        Close(std::move(entry));
        return false;
    }

    bool CanKeep(const Entry& entry) const {
        return !isRetired_ && entry.Since.Version >= firstGoodVersion_ && static_cast<int>(idle_.size()) < key_->MaxPoolSize;
    }

    // Whether a connection that comes back now may stay.
    bool IsWanted(Entry& entry) const {
        std::lock_guard lock(mutex_);
        entry.Since.Round = now_.Round;
        return CanKeep(entry);
    }

    bool Keep(Entry& entry) {
        std::lock_guard lock(mutex_);
        if (!CanKeep(entry)) return false;
        idle_.push_back(std::move(entry));
        --used_;
        changed_.notify_all();  // a single waiter might be giving up just now
        return true;
    }

    // The place is free only when the server has been told.
    void Close(Entry entry) noexcept {
        Disconnect(entry);
        if (forkMark_.Inherited()) return;  // a thread of the parent process may have held the mutex
        std::lock_guard lock(mutex_);
        --used_;
        changed_.notify_all();
    }

    static void Disconnect(Entry& entry) noexcept {
        try {
            if (entry.Connection) entry.Connection->Disconnect();
        } catch (const std::exception&) {
            // The connection was lost before.
        }
        entry.Connection = nullptr;
    }

    const std::shared_ptr<const Key> key_;
    const ForkMark forkMark_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Entry> idle_;
    int used_ = 0;  // handed out or being checked
    Stamp now_;
    unsigned firstGoodVersion_ = 0;
    int surplus_ = 0;  // what the last round left above MinPoolSize
    bool isRetired_ = false;
};

// A pool for each key, and the thread that looks after them.
template <class T, class Key> class IdlePools {
public:
    using Pool = IdlePool<T, Key>;
    using Lease = typename Pool::Lease;

    explicit IdlePools(std::chrono::milliseconds roundTime = std::chrono::seconds(30))
        : roundTime_(static_cast<int>(roundTime.count())) {}

    // Connections that are still in use are closed when they come back.
    ~IdlePools() {
        thread_.reset();
        if (!IsInherited()) Retire();
    }

    // Does not wait for the thread, which may be asking a server that does not answer.
    void Retire() {
        for (const auto& pool : GetPools()) pool->Retire();
        const std::lock_guard lock(mutex_);
        if (thread_) thread_->RequestStop();
    }

    // Made before a fork: of no use in this process.
    bool IsInherited() const { return forkMark_.Inherited(); }

    // A new pool gets a copy of the key, which the program may go on to change.
    std::shared_ptr<Pool> FindPool(const std::shared_ptr<const Key>& key) {
        std::lock_guard lock(mutex_);
        if (!thread_) thread_ = StartIfPossible([this](std::stop_token stop) { Run(stop); });  // or the next time
        for (const auto& pool : pools_) {
            if (pool->GetKey().Equals(*key)) return pool;
        }
        return pools_.emplace_back(std::make_shared<Pool>(std::make_shared<const Key>(*key)));
    }

private:
    void Run(const std::stop_token& stop) {
        Event never;
        for (Deadline next(roundTime_); never.Wait(next.Left(), stop), !stop.stop_requested();) {
            next = Deadline(roundTime_);
            for (const auto& pool : GetPools()) {
                if (!stop.stop_requested()) pool->Validate();
            }
            ForgetUnusedPools();
        }
    }

    std::vector<std::shared_ptr<Pool>> GetPools() {
        std::lock_guard lock(mutex_);
        return pools_;
    }

    void ForgetUnusedPools() {
        std::lock_guard lock(mutex_);
        std::erase_if(pools_, [](const auto& pool) { return pool.use_count() == 1 && pool->GetTotalConnections() == 0; });
    }

    const int roundTime_;
    const ForkMark forkMark_;
    std::mutex mutex_;
    std::vector<std::shared_ptr<Pool>> pools_;
    std::unique_ptr<WorkerThread> thread_;
};
