#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "pki/Certificate.h"

// A list of revoked certificates.
class TQsCRL {
public:
    using Ptr = std::shared_ptr<const TQsCRL>;

    // DER or PEM; anything else: seWrongCRLContext. Lists that only add to another one, or that speak for other issuers, are
    // refused as well.
    static Ptr Import(std::span<const std::byte> data);

    const Bytes& GetRawData() const { return signed_.GetRawData(); }
    const TQsDistinguishedName& GetIssuerName() const { return issuer_; }
    std::int64_t GetThisUpdate() const { return thisUpdate_; }  // Unix time
    std::int64_t GetNextUpdate() const { return nextUpdate_; }  // 0: not said

    // Whether the list is the issuer's word at that time: its name, its signature, its right to sign lists, and the dates.
    bool IsValid(const TQsCertificate& issuer, std::int64_t time) const;
    // Whether the list speaks for a certificate of its issuer at all: some lists are only about authorities, or one
    // distribution point.
    bool Covers(const TQsCertificate& certificate) const;
    bool IsAt(const std::string& url) const;  // belongs there, as far as it says
    bool Contains(std::span<const std::byte> serialNumber) const;

private:
    explicit TQsCRL(std::span<const std::byte> der);
    void ReadRevoked(DerReader entries);
    void ReadExtensions(DerReader extensions);
    void ReadScope(DerReader content);

    SignedData signed_;
    TQsDistinguishedName issuer_;
    std::int64_t thisUpdate_ = 0, nextUpdate_ = 0;
    std::vector<std::string_view> revoked_;  // serial numbers, sorted; they lie in signed_
    bool isForOnePoint_ = false;
    std::vector<std::string> pointUrls_;
    bool onlyForUsers_ = false, onlyForAuthorities_ = false;
};

// Whether we fetch lists from such an address. Nobody here speaks ldap:, and behind https: another certificate would need a list.
bool IsCRLAddressRead(std::string_view url);
