#include "tls/Transcript.h"

#include "crypto/CipherFactory.h"
#include "crypto/hash/Hash.h"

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
    const auto copy = hash_->Clone();
    const auto digest = copy->TransformFinalBlock();
    return {digest.begin(), digest.end()};
}

void Transcript::ReplaceByItsHash() {
    const Bytes digest = Hash();
    messages_.Clear();
    hash_->Initialize();
    ByteBuffer message;
    message.AppendBE<std::uint8_t>(static_cast<std::uint8_t>(TQsHandshakeType::htMessageHash));
    message.AppendBE<std::uint16_t>(0);
    message.AppendBE<std::uint8_t>(static_cast<std::uint8_t>(digest.size()));
    message.Append(digest);
    Add(message.Data());
}

void Transcript::Clear() {
    messages_ = {};
    hash_.reset();
}
