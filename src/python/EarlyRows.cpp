#include "python/EarlyRows.h"

#include <chrono>

#include "runtime/OnExit.h"

using Clock = std::chrono::steady_clock;

#if PY_VERSION_HEX >= 0x030A0000

EarlyRows::EarlyRows(RowReader& reader, const std::shared_ptr<RecordStorage>& records, WithoutPython& unlocked,
                     std::shared_ptr<RowBuilder>& rows, std::size_t limit)
    : records_(records), unlocked_(unlocked), rows_(rows), limit_(limit) {
    reader.OnRowsReady = [this](std::size_t first, std::size_t last) { Build(first, last); };
}

void EarlyRows::Build(std::size_t first, std::size_t last) {
    // While this thread waits for the lock, nobody reads the server's answer.
    constexpr std::chrono::microseconds patience(200);
    if (isGivenUp_ || IsInterpreterEnding()) return;
    const auto start = Clock::now();
    const WithPython locked(unlocked_);
    isGivenUp_ = Clock::now() - start > patience;

    // A collection could run a finalizer, and that any Python code.
    const bool hadCollector = PyGC_Disable();
    const OnExit restore([=] {
        if (hadCollector) PyGC_Enable();
    });
    if (!rows_ || !rows_->IsOf(records_)) rows_ = std::make_shared<RowBuilder>(records_, std::vector<TypeCast>());
    isGivenUp_ |= !rows_->BuildEarly(first, std::min(last, limit_)) || last >= limit_;
}

#else  // the collector cannot be switched off from C

EarlyRows::EarlyRows(RowReader&, const std::shared_ptr<RecordStorage>& records, WithoutPython& unlocked,
                     std::shared_ptr<RowBuilder>& rows, std::size_t limit)
    : records_(records), unlocked_(unlocked), rows_(rows), limit_(limit) {}

#endif
