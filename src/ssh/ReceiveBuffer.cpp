/*
 * Keeps bytes in a chain of equally large blocks: Write fills the newest and Read drains the
 * oldest, whose memory is kept for the next block needed. There is no lock here, so the user must
 * keep calls from different threads apart.
 */
#include "ssh/ReceiveBuffer.h"

#include <algorithm>
#include <cstring>

#include "crypto/QsError.h"

void TReceiveBuffer::Write(std::span<const std::byte> from) {
    while (!from.empty()) {
        if (blocks_.empty() || writePos_ == BlockSize) {
            // Once all is read there is no block left, so writing starts afresh whatever writePos_
            // still says.
            blocks_.push_back(spare_ ? std::move(spare_) : std::make_unique_for_overwrite<std::byte[]>(BlockSize));
            writePos_ = 0;
        }
        const std::size_t count = std::min(from.size(), BlockSize - writePos_);
        std::memcpy(blocks_.back().get() + writePos_, from.data(), count);
        writePos_ += count;
        from = from.subspan(count);
    }
}

std::size_t TReceiveBuffer::Read(std::span<std::byte> to) {
    std::size_t total = 0;
    while (total < to.size() && !blocks_.empty()) {
        // Only the newest block can be partly filled; those before it are full.
        const std::size_t end = blocks_.size() == 1 ? writePos_ : BlockSize;
        const std::size_t count = std::min(to.size() - total, end - readPos_);
        std::memcpy(to.data() + total, blocks_.front().get() + readPos_, count);
        total += count;
        readPos_ += count;
        if (readPos_ == end) {
            spare_ = std::move(blocks_.front());
            blocks_.pop_front();
            readPos_ = 0;
        }
    }
    return total;
}

std::byte TReceiveBuffer::PeekByte(std::size_t index) const {
    if (index >= GetDataLength()) throw EQsError(TQsErrorCode::seNotEnoughData);
    // With readPos_ at 65000, index 1000 is position 66000, which is byte 464 of the second block.
    const std::size_t position = readPos_ + index;
    return blocks_[position / BlockSize][position % BlockSize];
}
