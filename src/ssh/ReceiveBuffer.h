#pragma once

#include <deque>
#include <memory>
#include <span>

// A queue of bytes in blocks, so that neither a burst nor its end moves what is in it.
class TReceiveBuffer {
public:
    std::size_t GetDataLength() const { return blocks_.empty() ? 0 : (blocks_.size() - 1) * BlockSize + writePos_ - readPos_; }
    void Write(std::span<const std::byte> from);
    std::size_t Read(std::span<std::byte> to);    // as much as there is
    std::byte PeekByte(std::size_t index) const;  // beyond the data: seNotEnoughData

private:
    static constexpr std::size_t BlockSize = 65536;
    using Block = std::unique_ptr<std::byte[]>;

    std::deque<Block> blocks_;  // the oldest first
    std::size_t readPos_ = 0;   // in the oldest
    std::size_t writePos_ = 0;  // in the newest
    Block spare_;               // the last one read, for the next burst
};
