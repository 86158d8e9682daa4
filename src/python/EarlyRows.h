#pragma once

#include <memory>

#include "pg/statement/RecordSet.h"
#include "python/Boundary.h"
#include "python/RowBuilder.h"

// Builds the Python rows of a large result while the server is still sending it, so that a fetch finds most of them ready.
//
// This is the one place that takes the interpreter lock while it holds a connection's mutex. That is safe because nobody waits
// for such a mutex while holding the interpreter lock. No Python code runs meanwhile: it could use this very connection.
class EarlyRows {
public:
    // As long as it lives, rows that `records` reads are built into `rows`, which belongs to the interpreter lock.
    EarlyRows(TPgSQLRecordSet& records, WithoutPython& unlocked, std::shared_ptr<RowBuilder>& rows);
    ~EarlyRows() { records_.OnRowsReady = nullptr; }
    EarlyRows(const EarlyRows&) = delete;
    EarlyRows& operator=(const EarlyRows&) = delete;

private:
    void Build(std::size_t first, std::size_t last);

    TPgSQLRecordSet& records_;
    WithoutPython& unlocked_;
    std::shared_ptr<RowBuilder>& rows_;
    bool isGivenUp_ = false;
};
