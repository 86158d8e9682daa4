#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "pg/statement/RowReader.h"
#include "python/Boundary.h"
#include "python/RowBuilder.h"

// Builds the Python rows of a large result while the server is still sending it, so that a fetch finds most of them ready.
//
// Python rows take more memory than the result itself. A program that fetches row by row never needs them all at once, so no
// more are built than the program has fetched at once before.
//
// This is the one place that takes the interpreter lock while it holds a connection's mutex. That is safe because nobody waits
// for such a mutex while holding the interpreter lock. No Python code runs meanwhile: it could use this very connection.
class EarlyRows {
public:
    // What the fetches of a program tell of the next ones. Belongs to the interpreter lock.
    class Demand {
    public:
        void Fetched(std::int64_t first, std::int64_t count) {
            if (first < sure && first + count >= sure) atOnce_ = count;
        }
        std::size_t GetLimit() const { return static_cast<std::size_t>(std::max(sure, 2 * atOnce_)); }

    private:
        static constexpr std::int64_t sure = 32'768;  // smaller results say nothing
        std::int64_t atOnce_ = 0;
    };

    // The records of the reader are built into `rows`, up to `limit`. The interpreter lock guards `rows`. This object must live
    // as long as the reader reads.
    EarlyRows(RowReader& reader, const std::shared_ptr<RecordStorage>& records, WithoutPython& unlocked,
              std::shared_ptr<RowBuilder>& rows, std::size_t limit);
    EarlyRows(const EarlyRows&) = delete;
    EarlyRows& operator=(const EarlyRows&) = delete;

private:
    void Build(std::size_t first, std::size_t last);

    const std::shared_ptr<RecordStorage>& records_;
    WithoutPython& unlocked_;
    std::shared_ptr<RowBuilder>& rows_;
    const std::size_t limit_;
    bool isGivenUp_ = false;
};
