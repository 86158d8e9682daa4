/*
 * Collects the handshake messages in a buffer and, once a hash is chosen, feeds them to it as
 * well. Choose catches up on what was added before it, so messages may come before the version is
 * known. Hash, Ssl3Hash and ReplaceByItsHash need a hash from Choose or ContinueFrom first.
 */
#include "tls/Transcript.h"

#include "crypto/CipherFactory.h"
#include "crypto/hash/Hash.h"
#include "tls/Ssl3Mac.h"

void Transcript::Add(std::span<const std::byte> message) {
    messages_.Append(message);
    if (hash_) hash_->TransformBlock(message);
}

void Transcript::Choose(TQsSSLProtocol version, TQsHashAlgorithm hash) {
    hash_ =
        version >= TQsSSLProtocol::spTls12 ? CipherFactory::CreateHash(hash) : std::make_unique<TMD5SHA1CryptoServiceProvider>();
    hash_->TransformBlock(messages_.Data());
}

Bytes Transcript::Hash() const {
    // Finishing ends a hash, so a clone is finished and the running one can take more messages.
    const auto copy = hash_->Clone();
    return ToBytes(copy->TransformFinalBlock());
}

Bytes Transcript::Ssl3Hash(std::span<const std::byte> masterSecret, std::string_view sender) const {
    // Holds only for the pair that Choose makes below TLS 1.2; any other hash throws
    // std::bad_cast.
    const auto& both = dynamic_cast<const TMD5SHA1CryptoServiceProvider&>(*hash_);
    Bytes hash = Ssl3Mac::Finish(both.MD5(), AsBytes(sender), masterSecret);
    const Bytes second = Ssl3Mac::Finish(both.SHA1(), AsBytes(sender), masterSecret);
    hash.insert(hash.end(), second.begin(), second.end());
    return hash;
}

void Transcript::ReplaceByItsHash() {
    // Has to come before Initialize, which drops what was hashed.
    const Bytes digest = Hash();
    messages_.Clear();
    hash_->Initialize();
    ByteBuffer message;
    message.AppendBE<std::uint8_t>(static_cast<std::uint8_t>(TQsHandshakeType::htMessageHash));
    // The length has three bytes: a digest of 32 bytes gives 00 00 20.
    message.AppendBE<std::uint16_t>(0);
    message.AppendBE<std::uint8_t>(static_cast<std::uint8_t>(digest.size()));
    message.Append(digest);
    Add(message.Data());
}

void Transcript::ContinueFrom(const Transcript& other) {
    messages_.Clear();
    hash_ = other.hash_->Clone();
}

void Transcript::Clear() {
    messages_ = {};
    hash_.reset();
}
