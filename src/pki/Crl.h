#pragma once

#include <cstdint>
#include <memory>
#include <set>

#include "pki/Certificate.h"

// A list of revoked certificates.
class TQsCRL {
public:
    using Ptr = std::shared_ptr<const TQsCRL>;

    // DER or PEM; anything else: seWrongCRLContext. Delta lists and those that speak for other issuers are refused as well.
    static Ptr Import(std::span<const std::byte> data);

    const Bytes& GetRawData() const { return signed_.GetRawData(); }
    const TQsDistinguishedName& GetIssuerName() const { return issuer_; }
    std::int64_t GetThisUpdate() const { return thisUpdate_; }  // Unix time
    std::int64_t GetNextUpdate() const { return nextUpdate_; }  // 0: not said

    // Whether the list is the issuer's word at that time: its name, its signature, its right to sign lists, and the dates.
    bool IsValid(const TQsCertificate& issuer, std::int64_t time) const;
    // Whether it speaks for a certificate of that issuer at all: some lists are only about CAs or one distribution point.
    bool Covers(const TQsCertificate& certificate) const;
    bool Contains(std::span<const std::byte> serialNumber) const;

private:
    explicit TQsCRL(std::span<const std::byte> der);
    void ReadContent();
    void ReadExtensions(DerReader extensions);

    SignedData signed_;
    TQsDistinguishedName issuer_;
    std::int64_t thisUpdate_ = 0, nextUpdate_ = 0;
    std::set<Bytes> revoked_;
    std::vector<std::string> distributionPoint_;  // its URLs; a list for all points has none
    bool onlyUserCertificates_ = false, onlyCACertificates_ = false;
};
