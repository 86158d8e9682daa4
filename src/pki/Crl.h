#pragma once

#include <cstdint>
#include <memory>

#include "pki/Certificate.h"

// A list of revoked certificates.
class TQsCRL {
public:
    using Ptr = std::shared_ptr<const TQsCRL>;

    static Ptr Import(std::span<const std::byte> data);  // DER or PEM; anything else: seWrongCRLContext

    const TQsDistinguishedName& GetIssuerName() const;
    std::int64_t GetThisUpdate() const;  // Unix time
    std::int64_t GetNextUpdate() const;  // 0: not said
    bool IsSignedBy(const TQsKey& issuerKey) const;
    bool Contains(std::span<const std::byte> serialNumber) const;
    const Bytes& GetRawData() const;
};
