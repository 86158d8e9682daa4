#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

enum class TVkIsolationLevel : std::uint8_t {
    ilReadCommitted,
    ilReadUnCommitted,
    ilRepeatableRead,
    ilIsolated,
    ilSnapshot,
    ilCustom
};

// The transaction of a connection. Starting, ending and savepoints are the provider's.
class TVkTransaction {
public:
    virtual ~TVkTransaction() = default;

    std::optional<TVkIsolationLevel> IsolationLevel;  // without one the server's settings decide
    bool ReadOnly = false;

    virtual bool GetInTransaction() const = 0;
    virtual void StartTransaction() = 0;
    virtual void Commit() = 0;
    virtual void Rollback() = 0;
    virtual void Savepoint(std::string_view name) = 0;
    virtual void ReleaseSavepoint(std::string_view name) = 0;
    virtual void RollbackToSavepoint(std::string_view name) = 0;

    void CheckActive() const;    // "Can't perform operation on inactive transaction"
    void CheckInactive() const;  // "Can't perform operation on active transaction"
};
