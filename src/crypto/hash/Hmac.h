#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "crypto/hash/HashAlgorithm.h"

// HMAC over any hash, used like a hash itself:
//   THMAC(THash_SHA2_256(), key).ComputeHash(message)
// The key is absorbed once: every further message costs only its own blocks and those of the two digests.
class THMAC final : public THashAlgorithm {
public:
    // Only the class of `hash` counts, not what it has absorbed.
    THMAC(const THashAlgorithm& hash, std::span<const std::byte> key);
    THMAC(const THMAC& from);

    std::size_t HashSize() const override { return hash_->HashSize(); }
    std::size_t BlockSize() const override { return hash_->BlockSize(); }
    std::unique_ptr<THashAlgorithm> Clone() const override { return std::make_unique<THMAC>(*this); }
    void Assign(const THashAlgorithm& from) override;
    void Initialize() override { hash_->Assign(*inner_); }

protected:
    void HashCore(std::span<const std::byte> data) override { hash_->TransformBlock(data); }
    void HashFinal(std::byte* digest) override;

private:
    std::unique_ptr<THashAlgorithm> hash_;   // the running message
    std::unique_ptr<THashAlgorithm> inner_;  // after the inner pad
    std::unique_ptr<THashAlgorithm> outer_;  // after the outer pad
};
