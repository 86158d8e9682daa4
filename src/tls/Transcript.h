#pragma once

#include <memory>

#include "crypto/Algorithms.h"
#include "crypto/hash/HashAlgorithm.h"
#include "runtime/Bytes.h"
#include "tls/SSLTypes.h"

// All messages of a handshake. They are hashed as they come, each of them once.
class Transcript {
public:
    void Add(std::span<const std::byte> message);
    // From the moment the version and the cipher suite are known; `hash` counts from TLS 1.2 on.
    void Choose(TQsSSLProtocol version, TQsHashAlgorithm hash);
    Bytes Hash() const;  // of everything so far
    // SSL 3.0 mixes in the master secret, and in its last messages who says them.
    Bytes Ssl3Hash(std::span<const std::byte> masterSecret, std::string_view sender = {}) const;
    // The messages themselves: some signatures have a hash of their own.
    std::span<const std::byte> Messages() const { return messages_.Data(); }
    // What TLS 1.3 does with the first hello when the server wants another one.
    void ReplaceByItsHash();
    // Goes on from the hash of the other transcript, without its messages.
    void ContinueFrom(const Transcript& other);
    void Clear();

private:
    ByteBuffer messages_;
    std::unique_ptr<THashAlgorithm> hash_;
};
