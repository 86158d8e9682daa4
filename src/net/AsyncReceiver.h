#pragma once

#include <functional>

#include "net/Vio.h"
#include "runtime/Sync.h"

// Listens to a stream on a thread of its own, for clients whose peer may speak at any time.
class AsyncReceiver {
public:
    // `arrived` runs whenever there is something to read, the end of the stream included, and reads it. The thread ends when
    // `arrived` returns false or raises.
    AsyncReceiver(TVkVio& vio, std::function<bool()> arrived);
    // Shuts the stream down and waits for the thread. From inside `arrived`, which then returns false, it does not wait.
    ~AsyncReceiver();

    bool IsCurrent() const { return thread_.IsCurrent(); }  // called on that thread

private:
    TVkVio& vio_;
    WorkerThread thread_;
};
