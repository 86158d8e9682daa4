/*
 * Cuts outgoing data into records in an output buffer, and finds whole records in a buffer of
 * received bytes. On the way in, a caller fills the span from InputRoom, reports the count to
 * AddInput and calls Next until it gives nothing. Content is decrypted where it lies, so it has to
 * be used up before InputRoom is called again. A record goes through its cipher only when
 * IsProtected says so; others travel as header and plain bytes.
 */
#include "tls/RecordLayer.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::size_t headerSize = RecordCipher::HeaderSize;
constexpr std::size_t minPlainLimit = 512;
constexpr std::size_t maxOverhead = 2048;
constexpr std::size_t maxRecord = headerSize + TRecordLayer::MaxFragment + maxOverhead;
// Comes to 65536 + 18437 = 83973 bytes, so the longest record, 5 + 16384 + 2048, still fits behind
// 64 KiB of earlier input.
constexpr std::size_t inputSize = 64 * 1024 + maxRecord;

// What a record may be longer than its content: padding, MAC and IV.
std::size_t Overhead(const std::unique_ptr<RecordCipher>& cipher) {
    if (!cipher) return maxOverhead;
    return cipher->IsTls13() ? 256 : 1024;
}

// A change of ciphers inside a handshake of TLS 1.3 is only there for old machines on the way.
bool IsProtected(const std::unique_ptr<RecordCipher>& cipher, TQsContentType type) {
    return cipher && !(cipher->IsTls13() && type == TQsContentType::ctChangeCipherSpec);
}

}  // namespace

void TRecordLayer::Write(TQsContentType type, std::span<const std::byte> data) {
    // Limits below that are for encrypted records. A hello has to be in one piece.
    const std::size_t limit = writeCipher_ ? writeLimit_ : std::max(writeLimit_, minPlainLimit);
    // The test comes last so that empty data still makes one record. 40000 bytes at a limit of
    // 16384 become 16384, 16384 and 7232.
    do {
        const auto fragment = data.first(std::min(data.size(), limit));
        data = data.subspan(fragment.size());
        if (IsProtected(writeCipher_, type)) {
            writeCipher_->Protect(type, fragment, output_);
        } else {
            output_.AppendBE<std::uint8_t>(static_cast<std::uint8_t>(type));
            output_.AppendBE<std::uint16_t>(TQsSSLVersionHelper::VersionToWire(writeVersion_));
            output_.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(fragment.size()));
            output_.Append(fragment);
        }
    } while (!data.empty());
}

std::span<std::byte> TRecordLayer::InputRoom() {
    if (!input_) input_.reset(new std::byte[inputSize]);
    if (inputPos_ == inputEnd_) {
        inputPos_ = inputEnd_ = 0;
    } else if (inputSize - inputEnd_ < maxRecord) {
        std::memmove(input_.get(), input_.get() + inputPos_, inputEnd_ - inputPos_);
        inputEnd_ -= inputPos_;
        inputPos_ = 0;
    }
    return {input_.get() + inputEnd_, inputSize - inputEnd_};
}

bool TRecordLayer::HasRecord() const {
    const std::size_t size = inputEnd_ - inputPos_;
    // The first test keeps the length from being read before its bytes have come, or before there
    // is a buffer.
    return size >= headerSize && size >= headerSize + LoadBE<std::uint16_t>(&input_[inputPos_ + 3]);
}

std::optional<TRecordContent> TRecordLayer::Next() {
    const std::span<std::byte> input(input_.get() + inputPos_, inputEnd_ - inputPos_);
    if (input.size() < headerSize) return std::nullopt;
    const auto type = static_cast<TQsContentType>(input[0]);
    if (type < TQsContentType::ctChangeCipherSpec || type > TQsContentType::ctHeartBeat)
        throw EQsAlertError(TQsAlertDescription::adUnexpectedMessage, TQsErrorCode::seUnknownMessageType);
    const std::size_t size = LoadBE<std::uint16_t>(&input[3]);
    // Judged from the header alone, so a record that is too long is refused without waiting for
    // its body. The limit is 18432 without a cipher, 16640 in TLS 1.3 and 17408 otherwise.
    if (size > MaxFragment + Overhead(readCipher_))
        throw EQsAlertError(TQsAlertDescription::adRecordOverflow, TQsErrorCode::seInvalidMessageLength);
    if (input.size() < headerSize + size) return std::nullopt;

    const auto record = input.first(headerSize + size);
    inputPos_ += record.size();
    const auto content =
        IsProtected(readCipher_, type) ? readCipher_->Unprotect(record) : TRecordContent{type, record.subspan(headerSize)};
    // A plain record of 17000 bytes passes the check of its header but fails here.
    if (content.Data.size() > (readCipher_ ? readLimit_ : MaxFragment))
        throw EQsAlertError(TQsAlertDescription::adRecordOverflow, TQsErrorCode::seInvalidMessageLength);
    return content;
}
