#include "hub/Pipe.h"

#include <utility>

#include "runtime/Error.h"
#include "runtime/Sync.h"

void TQsPipe::TakeError(End& other) {
    if (other.Error) std::rethrow_exception(std::exchange(other.Error, nullptr));
}

// Gives the lock back and tells whoever waits for that end.
void TQsPipe::Wake(End& end, Lock& lock) {
    const Continuation resume = CanGoOn(end) ? std::exchange(end.Resume, nullptr) : nullptr;
    lock.unlock();
    changed_.notify_all();
    if (resume) resume();
}

TQsPipe::FlushResult TQsPipe::Write(std::string_view bytes, int milliseconds) {
    Lock lock(mutex_);
    if (writer_.IsCompleted) throw InvalidOperationException("Writing is not allowed after writer was completed");
    if (!reader_.IsCompleted) arrived_ += bytes;
    if (pauseWriterThreshold_ > 0 && Unexamined() >= pauseWriterThreshold_) isPaused_ = true;
    Wake(reader_, lock);

    lock.lock();
    if (!WaitUntil(changed_, lock, Deadline(milliseconds), [this] { return CanWrite(); })) {
        throw OperationCanceledException("The writing timed out after " + std::to_string(milliseconds) + " milliseconds");
    }
    TakeError(reader_);
    return {std::exchange(writer_.IsCanceled, false), reader_.IsCompleted};
}

TQsPipe::ReadResult TQsPipe::Read(int milliseconds) {
    Lock lock(mutex_);
    if (!WaitUntil(changed_, lock, Deadline(milliseconds), [this] { return CanRead() || reader_.IsCompleted; })) {
        throw OperationCanceledException("The reading timed out after " + std::to_string(milliseconds) + " milliseconds");
    }
    return TakeBuffer();
}

std::optional<TQsPipe::ReadResult> TQsPipe::TryRead() {
    const Lock lock(mutex_);
    if (!CanRead() && !reader_.IsCompleted) return std::nullopt;
    return TakeBuffer();
}

TQsPipe::ReadResult TQsPipe::TakeBuffer() {
    if (reader_.IsCompleted) throw InvalidOperationException("Reading is not allowed after reader was completed");
    if (isReading_) throw InvalidOperationException("Reading is already in progress");
    TakeError(writer_);
    isReading_ = true;
    // What is used goes only when it is the larger part, so that many small steps cost no more than one.
    if (start_ > reading_.size() / 2) {
        reading_.erase(0, start_);
        start_ = 0;
    }
    if (reading_.empty()) {
        reading_.swap(arrived_);
    } else {
        reading_ += arrived_;
        arrived_.clear();
    }
    return {std::exchange(reader_.IsCanceled, false), writer_.IsCompleted, std::string_view(reading_).substr(start_)};
}

void TQsPipe::AdvanceTo(std::size_t consumed, std::size_t examined) {
    Lock lock(mutex_);
    if (!isReading_) throw InvalidOperationException("No reading operation to complete");
    if (examined < consumed) {
        throw InvalidOperationException("The examined position must be greater than or equal to the consumed position");
    }
    if (examined < examined_) {
        throw InvalidOperationException("The examined position cannot be less than the previously examined position");
    }
    if (examined > reading_.size() - start_) throw ArgumentException("Examined");
    isReading_ = false;
    start_ += consumed;
    examined_ = examined - consumed;
    if (Unexamined() < resumeWriterThreshold_) isPaused_ = false;
    Wake(writer_, lock);
}

void TQsPipe::Cancel(End& end) {
    Lock lock(mutex_);
    end.IsCanceled = true;
    Wake(end, lock);
}
void TQsPipe::CancelPendingFlush() { Cancel(writer_); }
void TQsPipe::CancelPendingRead() { Cancel(reader_); }

void TQsPipe::Complete(End& end, End& other, std::exception_ptr error) {
    Lock lock(mutex_);
    end.IsCompleted = true;
    if (const OnCompleted callback = std::exchange(other.OnOtherCompleted, nullptr)) {
        lock.unlock();
        callback(std::move(error));
        lock.lock();
    } else {
        end.Error = std::move(error);
    }
    Wake(other, lock);
}
void TQsPipe::CompleteWriter(std::exception_ptr error) { Complete(writer_, reader_, std::move(error)); }
void TQsPipe::CompleteReader(std::exception_ptr error) { Complete(reader_, writer_, std::move(error)); }

void TQsPipe::SetContinuation(End& end, Continuation continuation) {
    Lock lock(mutex_);
    end.Resume = std::move(continuation);
    Wake(end, lock);
}
void TQsPipe::SetReadContinuation(Continuation continuation) { SetContinuation(reader_, std::move(continuation)); }
void TQsPipe::SetFlushContinuation(Continuation continuation) { SetContinuation(writer_, std::move(continuation)); }

void TQsPipe::SetOnCompleted(End& end, const End& other, OnCompleted callback) {
    if (!callback) throw ArgumentException("Event");
    Lock lock(mutex_);
    if (!other.IsCompleted) {
        end.OnOtherCompleted = std::move(callback);
        return;
    }
    lock.unlock();
    callback(nullptr);
}
void TQsPipe::OnWriterCompleted(OnCompleted callback) { SetOnCompleted(reader_, writer_, std::move(callback)); }
void TQsPipe::OnReaderCompleted(OnCompleted callback) { SetOnCompleted(writer_, reader_, std::move(callback)); }

void TQsPipe::Reset() {
    const Lock lock(mutex_);
    if (!reader_.IsCompleted || !writer_.IsCompleted) {
        throw InvalidOperationException("Both reader and writer has to be completed to be able to reset the pipe");
    }
    reader_ = writer_ = End();
    arrived_.clear();
    reading_.clear();
    start_ = examined_ = 0;
    isReading_ = isPaused_ = false;
}
