#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "net/ByteQueue.h"

// Buffered lines and blocks over a raw byte channel: what HTTP connections are made of.
class TVkWebHandler {
public:
    TVkWebHandler() = default;
    virtual ~TVkWebHandler() = default;
    TVkWebHandler(const TVkWebHandler&) = delete;
    TVkWebHandler& operator=(const TVkWebHandler&) = delete;

    virtual bool GetConnected() const = 0;
    // Whether there is something to read within that time; below 0 without limit. Here: whether bytes are buffered.
    virtual bool WaitForData(int milliseconds);

    // Between these two, small writes are gathered. Every write is complete or raises.
    void BeginWriteBuffer();
    void EndWriteBuffer();
    void Write(std::span<const std::byte> from);
    void WriteLine(std::string_view text);  // adds CR LF

    // Up to that many bytes: what is buffered, or else those of one raw read. 0 when that gave nothing.
    std::size_t ReadNoWait(std::span<std::byte> to);
    // The next line without its CR LF, or the LF alone that some scripts write.
    std::string ReadLine();

protected:
    virtual std::size_t InternalWrite(std::span<const std::byte> from) = 0;
    virtual std::size_t InternalReadNoWait(std::span<std::byte> to) = 0;  // 0: nothing
    [[noreturn]] virtual void RaiseConnectionClosed() = 0;

private:
    void WriteRaw(std::span<const std::byte> from);
    void FlushWriteBuffer();
    std::size_t ReadMore();  // one raw read

    SecretBytes writeBuffer_;  // heads hold passwords
    bool gathering_ = false;
    ByteQueue received_;
};
