#include "hub/Pipe.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "runtime/Error.h"
#include "runtime/Sync.h"

void TQsPipe::TakeError(End& other) {
    if (other.Error) std::rethrow_exception(std::exchange(other.Error, nullptr));
}

// Gives the lock back and tells whoever waits for that end, and may then destroy the pipe.
void TQsPipe::Wake(End& end, Lock& lock) {
    const Continuation resume = CanGoOn(end) ? std::exchange(end.Resume, nullptr) : nullptr;
    changed_.notify_all();
    lock.unlock();
    if (resume) resume();
}

// Until the end can go on. The token ends the wait as CancelPendingRead and CancelPendingFlush do.
template <class Predicate>
void TQsPipe::WaitFor(End& end, Lock& lock, int milliseconds, TQsCancellationToken* token, Predicate isDone) {
    struct Registration {
        TQsCancellationToken& Token;
        const Method Cancel;
        ~Registration() { Token.Unregister(Cancel); }
    };
    const bool isReader = &end == &reader_;
    std::optional<Registration> registration;
    if (token) {
        token->ThrowIfCancellationRequested();
        lock.unlock();
        registration.emplace(
            *token, isReader ? MakeMethod<&TQsPipe::CancelPendingRead>(*this) : MakeMethod<&TQsPipe::CancelPendingFlush>(*this));
        token->Register(registration->Cancel);
        lock.lock();
    }
    const bool isInTime = WaitUntil(changed_, lock, Deadline(milliseconds), isDone);
    if (token) {
        lock.unlock();
        registration.reset();
        const bool isCanceled = token->GetIsCancellationRequested();
        lock.lock();
        if (isCanceled) {
            end.IsCanceled = false;
            throw OperationCanceledException("Operation canceled");
        }
    }
    if (isInTime) return;
    throw OperationCanceledException(std::string(isReader ? "The reading" : "The writing") + " timed out after " +
                                     std::to_string(milliseconds) + " milliseconds");
}

TQsPipe::FlushResult TQsPipe::Write(std::string_view bytes, int milliseconds, TQsCancellationToken* token) {
    Lock lock(mutex_);
    if (writer_.IsCompleted) throw InvalidOperationException("Writing is not allowed after writer was completed");
    Commit();
    if (!reader_.IsCompleted) arrived_ += bytes;
    if (pauseWriterThreshold_ > 0 && Unexamined() >= pauseWriterThreshold_) isPaused_ = true;
    Wake(reader_, lock);

    lock.lock();
    WaitFor(writer_, lock, milliseconds, token, [this] { return CanWrite(); });
    TakeError(reader_);
    return {std::exchange(writer_.IsCanceled, false), reader_.IsCompleted};
}

std::span<char> TQsPipe::GetMemory(std::size_t sizeHint) {
    constexpr std::size_t usualRoom = 4096;
    const Lock lock(mutex_);
    if (writer_.IsCompleted) throw InvalidOperationException("Writing is not allowed after writer was completed");
    if (writing_.size() - written_ < std::max<std::size_t>(sizeHint, 1))
        writing_.resize(written_ + std::max(sizeHint, usualRoom));
    return std::span(writing_).subspan(written_);
}

void TQsPipe::Advance(std::size_t count) {
    if (count > writing_.size() - written_) throw ArgumentException("Count");
    written_ += count;
}

void TQsPipe::Commit() {
    if (!reader_.IsCompleted) arrived_.append(writing_, 0, written_);
    written_ = 0;
}

TQsPipe::ReadResult TQsPipe::Read(int milliseconds, TQsCancellationToken* token) {
    Lock lock(mutex_);
    WaitFor(reader_, lock, milliseconds, token, [this] { return CanRead() || reader_.IsCompleted; });
    return TakeBuffer();
}

std::optional<TQsPipe::ReadResult> TQsPipe::TryRead() {
    const Lock lock(mutex_);
    if (!CanRead() && !reader_.IsCompleted) return std::nullopt;
    return TakeBuffer();
}

void TQsPipe::CheckReader() const {
    if (reader_.IsCompleted) throw InvalidOperationException("Reading is not allowed after reader was completed");
}

TQsPipe::ReadResult TQsPipe::TakeBuffer() {
    CheckReader();
    if (state_ == Reading::Begun) throw InvalidOperationException("Reading is already in progress");
    TakeError(writer_);
    state_ = reader_.IsCanceled ? Reading::Canceled : Reading::Begun;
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
    CheckReader();
    if (state_ == Reading::None) throw InvalidOperationException("No reading operation to complete");
    if (examined < consumed) {
        throw InvalidOperationException("The examined position must be greater than or equal to the consumed position");
    }
    if (examined < examined_) {
        throw InvalidOperationException("The examined position cannot be less than the previously examined position");
    }
    if (examined > reading_.size() - start_) throw ArgumentException("Examined");
    state_ = Reading::None;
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
    if (&end == &writer_ && !end.IsCompleted) Commit();
    end.IsCompleted = true;
    const OnCompleted callback = std::exchange(other.OnOtherCompleted, nullptr);
    if (!callback) end.Error = std::move(error);
    changed_.notify_all();  // whatever the callback does, and as long as it takes
    if (callback) {
        lock.unlock();
        try {
            callback(std::move(error));
        } catch (...) {
            lock.lock();
            Wake(other, lock);
            throw;
        }
        lock.lock();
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
    written_ = 0;
    state_ = Reading::None;
    isPaused_ = false;
}

int TQsPipeWriterStream::overflow(int character) {
    if (character == EOF) return 0;
    const char byte = static_cast<char>(character);
    xsputn(&byte, 1);
    return character;
}

std::streamsize TQsPipeWriterStream::xsputn(const char* from, std::streamsize count) {
    const auto size = static_cast<std::size_t>(count);
    if (size == 0) return 0;
    std::copy_n(from, size, pipe_.GetMemory(size).begin());
    pipe_.Advance(size);
    return count;
}

int TQsPipeWriterStream::sync() {
    pipe_.Flush();
    return 0;
}
