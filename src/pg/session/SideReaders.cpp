/*
 * Keeps weak references to the readers beside a session, so that they end or give up their tables
 * when told. Add drops the expired ones; the others go with End or LeaveTables. A Watch looks
 * while a statement runs, and calls LeaveTables when a reader may be what that statement waits
 * for.
 */
#include "pg/session/SideReaders.h"

#include <algorithm>
#include <utility>

#include "runtime/Error.h"

void PgSideReaders::Add(const void* connection, const std::shared_ptr<PgSideReader>& reader) {
    std::erase_if(readers_, [](const Entry& other) { return other.Reader.expired(); });
    readers_.push_back({connection, reader});
}

void PgSideReaders::End(const void* connection) {
    std::erase_if(readers_, [connection](const Entry& entry) {
        if (entry.Connection != connection) return false;
        if (const auto reader = entry.Reader.lock()) reader->End();
        return true;
    });
}

void PgSideReaders::LeaveTables() {
    // The list is emptied first, so a reader that changes it while leaving does not disturb the
    // loop.
    for (const auto& entry : std::exchange(readers_, {})) {
        if (const auto reader = entry.Reader.lock()) reader->LeaveTables();
    }
}

void PgSideReaders::Watch::Look() {
    const auto* outerLook = looks_.Outer();
    if (outerLook) (*outerLook)();
    const auto now = std::chrono::steady_clock::now();
    if (!readers_.Any() || now < next_) return;
    // Set before the readers are asked, so that after a failure, too, the next look waits a
    // second.
    next_ = now + std::chrono::seconds(1);
    const WithSignalCheck notThisOne(outerLook);
    const auto isAwaited = [this](const Entry& entry) {
        const auto reader = entry.Reader.lock();
        return reader && reader->MayBeAwaited(processId_);
    };
    try {
        if (std::ranges::any_of(readers_.readers_, isAwaited)) readers_.LeaveTables();
    } catch (const OperationCanceledException&) {
        throw;
    } catch (const std::exception&) {
        // The other session cannot answer now. The next time it may.
    }
}
