#pragma once

#include <optional>

#include "tls/RecordCipher.h"

// Cuts what is sent into records, and what arrives back into their contents.
//
// Writing and reading share nothing, so two threads may do them at the same time.
class TRecordLayer {
public:
    static constexpr std::size_t MaxFragment = 16384;

    // Records of the data, ready to be sent, collect in Output. At least one is written.
    void Write(TQsContentType type, std::span<const std::byte> data);
    ByteBuffer& Output() { return output_; }
    void SetWriteCipher(std::unique_ptr<RecordCipher> cipher) { writeCipher_ = std::move(cipher); }
    void SetWriteVersion(TQsSSLProtocol version) { writeVersion_ = version; }
    void SetWriteLimit(std::size_t bytes) { writeLimit_ = bytes; }  // of what one record carries
    std::uint64_t WriteSequence() const { return writeCipher_ ? writeCipher_->Sequence() : 0; }

    // Where received bytes belong, and how many have come.
    std::span<std::byte> InputRoom();
    void AddInput(std::size_t count) { inputEnd_ += count; }
    // The next record, decrypted. Its data stays until the next call of InputRoom. Nothing while the record is incomplete.
    std::optional<TRecordContent> Next();
    bool HasRecord() const;  // a whole one
    bool HasInput() const { return inputPos_ != inputEnd_; }
    void SetReadCipher(std::unique_ptr<RecordCipher> cipher) { readCipher_ = std::move(cipher); }
    std::uint64_t ReadSequence() const { return readCipher_ ? readCipher_->Sequence() : 0; }
    bool IsReadingEncrypted() const { return readCipher_ != nullptr; }
    void SetReadLimit(std::size_t bytes) { readLimit_ = bytes; }  // encrypted records with more are a failure

private:
    ByteBuffer output_;
    std::unique_ptr<RecordCipher> writeCipher_;
    TQsSSLProtocol writeVersion_ = TQsSSLProtocol::spTls1;
    std::size_t writeLimit_ = MaxFragment;

    std::unique_ptr<std::byte[]> input_;
    std::size_t inputPos_ = 0;
    std::size_t inputEnd_ = 0;
    std::unique_ptr<RecordCipher> readCipher_;
    std::size_t readLimit_ = MaxFragment;
};
