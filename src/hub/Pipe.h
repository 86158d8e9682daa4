#pragma once

#include <condition_variable>
#include <cstddef>
#include <exception>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

// Carries bytes from one thread to another inside the process. What the reader does not use stays for its next read, so a
// message that arrives in pieces needs no other buffer.
//
//     for (TQsPipe::ReadResult read = pipe.Read(); !read.IsCompleted; read = pipe.Read()) {
//         std::string_view input = read.Buffer;
//         while (const auto message = TQsJsonHubProtocol::TryParseMessage(input, binder)) Handle(*message);
//         pipe.AdvanceTo(read.Buffer.size() - input.size(), read.Buffer.size());
//     }
//
// Time-outs are in milliseconds, -1 waits without limit; when one is over, OperationCanceledException.
class TQsPipe {
public:
    // A writer waits from the first number of unread bytes on until there are fewer than the second; 0: never.
    explicit TQsPipe(std::size_t pauseWriterThreshold = 262144, std::size_t resumeWriterThreshold = 65536)
        : pauseWriterThreshold_(pauseWriterThreshold), resumeWriterThreshold_(resumeWriterThreshold) {}

    struct FlushResult {
        bool IsCanceled = false;   // by CancelPendingFlush
        bool IsCompleted = false;  // nobody reads any more
    };
    FlushResult Write(std::string_view bytes, int milliseconds = -1);
    void CancelPendingFlush();  // the present wait of the writer, else its next one, ends
    // The end of the data. An error reaches the reader once: by its callback, else out of its next read.
    void CompleteWriter(std::exception_ptr error = nullptr);

    struct ReadResult {
        bool IsCanceled = false;
        bool IsCompleted = false;  // nothing will follow
        std::string_view Buffer;   // everything unused, until AdvanceTo
    };
    // Each read is followed by AdvanceTo, which says how much of the buffer has been used. The next read waits until there is
    // more than what has been examined.
    ReadResult Read(int milliseconds = -1);
    std::optional<ReadResult> TryRead();
    void AdvanceTo(std::size_t consumed) { AdvanceTo(consumed, consumed); }
    void AdvanceTo(std::size_t consumed, std::size_t examined);
    void CancelPendingRead();
    void CompleteReader(std::exception_ptr error = nullptr);

    // For programs that do not want to wait. A continuation runs once, as soon as the operation need not wait; a completion
    // callback when the other end completes, with its error. Both run on the thread that brings it about, at once when there is
    // nothing to wait for, and may use the pipe.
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
    std::string arrived_;       // and not yet shown to the reader
    std::string reading_;       // only the reader touches its contents
    std::size_t start_ = 0;     // of what is unused in it
    std::size_t examined_ = 0;  // from there on
    bool isReading_ = false;
    bool isPaused_ = false;
};
