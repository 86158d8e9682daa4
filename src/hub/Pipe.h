#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <ostream>
#include <span>
#include <string>
#include <string_view>

#include "runtime/CancellationToken.h"

// Carries bytes from one thread to another inside the process. What the reader does not use stays for its next read, so a
// message that arrives in pieces needs no other buffer.
//
//     for (bool isCompleted = false; !isCompleted;) {
//         const TQsPipe::ReadResult read = pipe.Read();
//         isCompleted = read.IsCompleted;  // and it may still bring data
//         std::string_view input = read.Buffer;
//         while (const auto message = TQsJsonHubProtocol::TryParseMessage(input, binder)) Handle(*message);
//         pipe.AdvanceTo(read.Buffer.size() - input.size(), read.Buffer.size());
//     }
//
// Time-outs are in milliseconds, -1 waits without limit. When one is over, or the token is cancelled, the operation raises
// OperationCanceledException; what was written stays written.
class TQsPipe {
public:
    // A writer waits from the first number of unread bytes on until there are fewer than the second, or none; 0: never.
    explicit TQsPipe(std::size_t pauseWriterThreshold = 262144, std::size_t resumeWriterThreshold = 65536)
        : pauseWriterThreshold_(pauseWriterThreshold), resumeWriterThreshold_(std::max<std::size_t>(resumeWriterThreshold, 1)) {}

    struct FlushResult {
        bool IsCanceled = false;   // by CancelPendingFlush
        bool IsCompleted = false;  // nobody reads any more
    };
    FlushResult Write(std::string_view bytes, int milliseconds = -1, TQsCancellationToken* token = nullptr);
    // The same in steps: room for at least so many bytes, how many of them are used, and then Flush shows them to the reader.
    std::span<char> GetMemory(std::size_t sizeHint = 0);
    void Advance(std::size_t count);
    FlushResult Flush(int milliseconds = -1, TQsCancellationToken* token = nullptr) { return Write({}, milliseconds, token); }
    void CancelPendingFlush();  // the present wait of the writer, else its next one, ends
    // The end of the data. An error reaches the reader once: by its callback, else out of its next read.
    void CompleteWriter(std::exception_ptr error = nullptr);

    struct ReadResult {
        bool IsCanceled = false;
        bool IsCompleted = false;  // nothing will follow
        std::string_view Buffer;   // everything unused, until AdvanceTo
    };
    // Each read but a cancelled one is followed by AdvanceTo, which says how much of the buffer has been used. The next read
    // waits until there is more than what has been examined.
    ReadResult Read(int milliseconds = -1, TQsCancellationToken* token = nullptr);
    std::optional<ReadResult> TryRead();
    void AdvanceTo(std::size_t consumed) { AdvanceTo(consumed, consumed); }
    void AdvanceTo(std::size_t consumed, std::size_t examined);
    void CancelPendingRead();
    void CompleteReader(std::exception_ptr error = nullptr);

    // For programs that do not want to wait. A continuation runs once, as soon as the operation need not wait; a completion
    // callback when the other end completes, with its error. Both run on the thread that brings it about, at once when there is
    // nothing to wait for, and may use the pipe. Who waits for that end has been woken before.
    using Continuation = std::function<void()>;
    using OnCompleted = std::function<void(std::exception_ptr error)>;
    void SetReadContinuation(Continuation continuation);
    void SetFlushContinuation(Continuation continuation);
    void OnWriterCompleted(OnCompleted callback);
    void OnReaderCompleted(OnCompleted callback);

    void Reset();  // once both ends have completed, the pipe is as new

private:
    struct End {
        bool IsCanceled = false;
        bool IsCompleted = false;
        std::exception_ptr Error;  // for the other end
        Continuation Resume;
        OnCompleted OnOtherCompleted;
    };
    using Lock = std::unique_lock<std::mutex>;

    std::size_t Unexamined() const { return reading_.size() - start_ - examined_ + arrived_.size(); }
    bool CanRead() const { return reader_.IsCanceled || writer_.IsCompleted || Unexamined() > 0; }
    bool CanWrite() const { return writer_.IsCanceled || reader_.IsCompleted || !isPaused_; }
    bool CanGoOn(const End& end) const { return &end == &reader_ ? CanRead() : CanWrite(); }

    template <class Predicate>
    void WaitFor(End& end, Lock& lock, int milliseconds, TQsCancellationToken* token, Predicate isDone);
    void Commit();
    void CheckReader() const;
    ReadResult TakeBuffer();
    void Cancel(End& end);
    void Complete(End& end, End& other, std::exception_ptr error);
    void SetContinuation(End& end, Continuation continuation);
    void SetOnCompleted(End& end, const End& other, OnCompleted callback);
    void Wake(End& end, Lock& lock);
    static void TakeError(End& other);

    const std::size_t pauseWriterThreshold_;
    const std::size_t resumeWriterThreshold_;

    std::mutex mutex_;
    std::condition_variable changed_;
    End reader_, writer_;
    std::string writing_;       // only the writer touches it
    std::size_t written_ = 0;   // of it
    std::string arrived_;       // and not yet shown to the reader
    std::string reading_;       // only the reader touches its contents
    std::size_t start_ = 0;     // of what is unused in it
    std::size_t examined_ = 0;  // from there on
    enum class Reading { None, Canceled, Begun } state_ = Reading::None;
    bool isPaused_ = false;
};

// Takes whatever writes into streams into a pipe, which must outlive it. std::flush shows it to the reader.
class TQsPipeWriterStream final : private std::streambuf, public std::ostream {
public:
    explicit TQsPipeWriterStream(TQsPipe& pipe) : std::ostream(this), pipe_(pipe) {}

private:
    int overflow(int character) override;
    std::streamsize xsputn(const char* from, std::streamsize count) override;
    int sync() override;

    TQsPipe& pipe_;
};

// One of two ends that talk with each other: it reads from its input and writes into its output.
struct TQsDuplexPipe {
    std::shared_ptr<TQsPipe> Input = std::make_shared<TQsPipe>(), Output = std::make_shared<TQsPipe>();

    TQsDuplexPipe OtherEnd() const { return {Output, Input}; }
};
