#pragma once

#include <optional>
#include <string>

#include "crypto/Der.h"
#include "pki/Key.h"

// The settings of RSASSA-PSS beside its identifier. Whatever is left out has its default.
constexpr std::string_view PssOid = "1.2.840.113549.1.1.10";
TQsPSSParams ReadPssParams(DerReader params);

// What certificates and revocation lists have in common: a content, how it is signed, and the signature.
class SignedData {
public:
    SignedData() = default;
    explicit SignedData(std::span<const std::byte> der);  // one element and nothing behind it, else seWrongDataFormat

    const Bytes& GetRawData() const { return der_; }
    DerReader EnterContent() const { return DerReader(GetContent()).Enter(); }  // the memory is that of this object
    // The content repeats how it is signed. Raises seWrongDataFormat when the two differ.
    void CheckAlgorithm(std::span<const std::byte> identifier) const;

    const TQsSignatureScheme& GetScheme() const { return scheme_; }
    // Of a kind that nothing here can check: false.
    bool IsSignedBy(const TQsKey& key) const;

private:
    std::span<const std::byte> GetContent() const { return std::span(der_).subspan(contentOffset_, contentSize_); }

    Bytes der_;
    std::size_t contentOffset_ = 0, contentSize_ = 0;
    Bytes algorithm_, signature_;
    std::string algorithmOid_;
    std::optional<TQsAsymmetricAlgorithm> keyAlgorithm_;  // none: unknown
    TQsSignatureScheme scheme_;
};
