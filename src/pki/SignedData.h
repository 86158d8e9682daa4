#pragma once

#include "crypto/Der.h"
#include "pki/Key.h"

// What certificates and revocation lists have in common: a content, how it is signed, and the signature.
class SignedData {
public:
    SignedData() = default;
    explicit SignedData(std::span<const std::byte> der);  // one element and nothing behind it, else seWrongDataFormat

    const Bytes& GetRawData() const { return der_; }
    DerReader EnterContent() const;  // the reader's memory is that of this object

    // saUnknown for a kind that cannot be checked.
    TQsSignatureAlgorithm GetAlgorithm() const { return algorithm_; }
    const TQsSignatureScheme& GetScheme() const { return scheme_; }
    bool HasAlgorithm(std::span<const std::byte> identifier) const;  // the content names the algorithm too
    bool IsSignedBy(const TQsKey& key) const;

private:
    std::span<const std::byte> GetContent() const { return std::span(der_).subspan(contentOffset_, contentSize_); }

    Bytes der_;
    std::size_t contentOffset_ = 0, contentSize_ = 0;
    Bytes algorithmIdentifier_, signature_;
    TQsSignatureAlgorithm algorithm_ = TQsSignatureAlgorithm::saUnknown;
    TQsSignatureScheme scheme_;
};
