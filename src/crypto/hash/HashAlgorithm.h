#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <span>

#include "crypto/ByteUtils.h"

// A running message digest. A new object is ready to use, and holds secrets safely: it is wiped at its end.
//   THash_SHA2_256().ComputeHash(data)                     one message at once
//   TransformBlock(a); TransformBlock(b); TransformFinalBlock()    the same in pieces; Initialize() before the next message
class THashAlgorithm {
public:
    static constexpr std::size_t MaxHashSize = 64;

    virtual ~THashAlgorithm() = default;

    virtual std::size_t HashSize() const = 0;   // bytes of the digest
    virtual std::size_t BlockSize() const = 0;  // bytes the algorithm takes at a time

    // A copy goes on from the same point: the digest of everything so far without ending the message.
    virtual std::unique_ptr<THashAlgorithm> Clone() const = 0;
    // Takes over the running state of another object of the same class.
    virtual void Assign(const THashAlgorithm& from) = 0;

    // Forgets what was absorbed.
    virtual void Initialize() = 0;
    void TransformBlock(std::span<const std::byte> data) { HashCore(data); }
    // Ends the message and returns its digest, which stays readable through Hash().
    std::span<const std::byte> TransformFinalBlock(std::span<const std::byte> data = {});
    std::span<const std::byte> Hash() const { return {hash_.data(), hashSize_}; }

    // The digest of one whole message. The object is ready for the next one.
    Bytes ComputeHash(std::span<const std::byte> data);
    // The same into memory of the caller, HashSize() bytes: for digests that are keys.
    void ComputeHash(std::span<const std::byte> data, std::span<std::byte> digest);

protected:
    THashAlgorithm() = default;
    THashAlgorithm(const THashAlgorithm&) = default;
    THashAlgorithm& operator=(const THashAlgorithm&) = default;

    virtual void HashCore(std::span<const std::byte> data) = 0;
    virtual void HashFinal(std::byte* digest) = 0;  // writes HashSize() bytes

private:
    Secret<std::array<std::byte, MaxHashSize>> hash_;
    std::size_t hashSize_ = 0;
};

// Copying for a concrete hash class, which names itself as Derived.
template <class Derived> class CopyableHash : public THashAlgorithm {
public:
    std::unique_ptr<THashAlgorithm> Clone() const final { return std::make_unique<Derived>(static_cast<const Derived&>(*this)); }
    void Assign(const THashAlgorithm& from) final { static_cast<Derived&>(*this) = dynamic_cast<const Derived&>(from); }
};
