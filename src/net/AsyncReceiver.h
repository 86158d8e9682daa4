#pragma once

#include <functional>

#include "net/Vio.h"
#include "runtime/Sync.h"

// Listens to a stream on a thread of its own, for clients whose peer may speak at any time.
template <class Stream> class ReceiverOf {
public:
    // `arrived` runs whenever there is something to read, the end of the stream included, and reads it. The thread ends when
    // `arrived` returns false or raises.
    ReceiverOf(Stream& stream, std::function<bool()> arrived)
        : stream_(stream), thread_([&stream, arrived = std::move(arrived)](std::stop_token stop) {
              while (!stop.stop_requested() && stream.WaitForData(-1) && arrived()) {
              }
          }) {}
    // Shuts the stream down and waits for the thread. From inside `arrived`, which then returns false, it does not wait.
    ~ReceiverOf() {
        thread_.RequestStop();
        stream_.Shutdown();
    }

    bool IsCurrent() const { return thread_.IsCurrent(); }  // called on that thread

private:
    Stream& stream_;
    WorkerThread thread_;
};
using AsyncReceiver = ReceiverOf<TVkVio>;
