#include "ssh/SshPacket.h"

#include <fmt/printf.h>

#include "crypto/QsError.h"

std::span<std::byte> TDataPacket::Room(std::size_t least) {
    if (start_ == end_) start_ = end_ = 0;
    if (size_ - end_ < least && start_ > 0) {
        std::memmove(memory_.get(), memory_.get() + start_, end_ - start_);
        end_ -= start_;
        start_ = 0;
    }
    if (size_ - end_ < least) {
        auto larger = std::make_unique_for_overwrite<std::byte[]>(end_ + least);
        std::memcpy(larger.get(), memory_.get(), end_);
        memory_ = std::move(larger);
        size_ = end_ + least;
    }
    return {memory_.get() + end_, size_ - end_};
}

void TSsh2Packet::Encode(std::span<const std::byte> head, std::span<const std::byte> body, IQsRandom& random, ByteBuffer& wire) {
    constexpr std::size_t leastPadding = 4;
    const std::size_t payload = head.size() + body.size();
    const std::size_t block = protection_->BlockSize;
    std::size_t padding = block - (payload + (protection_->LengthInClear ? 1 : 5)) % block;
    if (padding < leastPadding) padding += block;

    const auto packet = wire.Extend(5 + payload + padding + protection_->MacSize);
    StoreBE<std::uint32_t>(packet.data(), static_cast<std::uint32_t>(1 + payload + padding));
    packet[4] = static_cast<std::byte>(padding);
    std::ranges::copy(body, std::ranges::copy(head, packet.begin() + 5).out);
    random.Random(packet.subspan(5 + payload, padding));
    protection_->Seal(Number(), packet.first(5 + payload + padding), packet.last(protection_->MacSize));
    ++count_;
}

std::optional<std::span<const std::byte>> TSsh2Packet::TryDecode(TDataPacket& received) {
    const auto data = received.Data();
    const auto isMissing = [&](std::size_t needed) {
        missing_ = needed > data.size() ? needed - data.size() : 0;
        return missing_ > 0;
    };
    if (openedLength_ == 0) {
        if (isMissing(protection_->HeadSize)) return std::nullopt;
        openedLength_ = protection_->OpenLength(Number(), data.first(protection_->HeadSize));
        if (openedLength_ > MaxSize || openedLength_ + 4 < protection_->HeadSize || openedLength_ == 0)
            throw EQsError(TQsErrorCode::seInvalidPacketSize,
                           fmt::sprintf(QsErrorMessage(TQsErrorCode::seInvalidPacketSize), openedLength_));
    }
    const std::size_t size = 4 + openedLength_;
    if (isMissing(size + protection_->MacSize)) return std::nullopt;

    const auto packet = data.first(size);
    protection_->Open(Number(), packet, data.subspan(size, protection_->MacSize));
    ++count_;
    received.Consume(size + protection_->MacSize);
    openedLength_ = 0;

    const auto padding = std::to_integer<std::size_t>(packet[4]);
    if (padding < 4 || padding + 6 > size) throw EQsError(TQsErrorCode::seInvalidPaddingSize);
    return packet.subspan(5, size - 5 - padding);
}
