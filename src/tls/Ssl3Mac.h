#pragma once

#include "crypto/hash/HashAlgorithm.h"

// What SSL 3.0 had before there was HMAC: hash(secret + pad2 + hash(secret + pad1 + data)). Pads are 48 bytes for MD5 and 40
// for SHA-1.
class Ssl3Mac final : public CopyableHash<Ssl3Mac> {
public:
    Ssl3Mac(const THashAlgorithm& hash, std::span<const std::byte> secret);  // only the class of `hash` counts
    Ssl3Mac(const Ssl3Mac& from);
    Ssl3Mac& operator=(const Ssl3Mac& from);

    std::size_t HashSize() const override { return hash_->HashSize(); }
    std::size_t BlockSize() const override { return hash_->BlockSize(); }
    void Initialize() override;

    // The outer half, for a running hash that has absorbed its data before the secret was known.
    static Bytes Finish(const THashAlgorithm& running, std::span<const std::byte> sender, std::span<const std::byte> secret);

protected:
    void HashCore(std::span<const std::byte> data) override { hash_->TransformBlock(data); }
    void HashFinal(std::byte* digest) override;

private:
    std::unique_ptr<THashAlgorithm> hash_;
    SecretBytes secret_;
};
