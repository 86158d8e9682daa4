#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "runtime/TimeLimit.h"

// Reads a query on another session of a connection, in a transaction that keeps others from changing its tables.
class PgSideReader {
public:
    virtual ~PgSideReader() = default;
    virtual bool MayBeAwaited(std::int32_t processId) = 0;  // that session waits for a lock
    virtual void LeaveTables() = 0;                         // so that nobody has to wait for them
    virtual void End() = 0;                                 // the connection is another one's by now, or elsewhere
};

// Those that read beside one session, for the connections that share it.
class PgSideReaders {
public:
    void Add(const void* connection, const std::shared_ptr<PgSideReader>& reader);
    void End(const void* connection);  // those of that one
    // To be called before a statement that may want a table for itself.
    void LeaveTables();
    bool Any() const { return !readers_.empty(); }

    // Lives while a statement runs on the session. What a trigger does is not seen in a text, so when the statement waits for a
    // lock, the readers leave their tables.
    class Watch {
    public:
        Watch(PgSideReaders& readers, std::int32_t processId) : readers_(readers), processId_(processId) {}

    private:
        void Look();

        PgSideReaders& readers_;
        const std::int32_t processId_;
        std::chrono::steady_clock::time_point next_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(200);
        const std::function<void()> look_{[this] { Look(); }};
        const WithSignalCheck looks_{&look_};
    };

private:
    struct Entry {
        const void* Connection;
        std::weak_ptr<PgSideReader> Reader;
    };
    std::vector<Entry> readers_;
};
