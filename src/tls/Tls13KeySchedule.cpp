/*
 * Derives the secrets, record keys and Finished values of TLS 1.3 with HKDF. Tls13KeySchedule
 * holds one secret at a time: the constructor makes the first from the pre-shared key, and each
 * Advance mixes in the next input and replaces it. What is to be derived from one stage must
 * therefore be derived before the next Advance.
 */
#include "tls/Tls13KeySchedule.h"

#include "crypto/CipherFactory.h"
#include "crypto/hash/Hkdf.h"
#include "tls/MessageData.h"

SecretBytes ExpandLabel(TQsHashAlgorithm hash, std::span<const std::byte> secret, std::string_view label,
                        std::span<const std::byte> context, std::size_t size) {
    // For the label "key", 16 bytes and no context this holds 00 10, then 09 and "tls13 key", then
    // 00: 13 bytes in all. The label with its prefix and the context must each fit a one-byte
    // length.
    ByteBuffer info;
    info.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(size));
    AppendVector(info, 1, AsBytes("tls13 " + std::string(label)));
    AppendVector(info, 1, context);
    return HkdfExpand(hash, secret, info.Data(), size);
}

// Extract already reads hash_, so the class must declare hash_ before secret_.
Tls13KeySchedule::Tls13KeySchedule(TQsHashAlgorithm hash, std::span<const std::byte> preSharedKey)
    : hash_(hash), secret_(Extract({}, preSharedKey)) {}

// Where there is no input, zeros take its place.
SecretBytes Tls13KeySchedule::Extract(std::span<const std::byte> salt, std::span<const std::byte> input) const {
    const SecretBytes zeros(CipherFactory::GetHashSize(hash_));
    return HkdfExtract(hash_, salt, input.empty() ? std::span<const std::byte>(zeros) : input);
}

void Tls13KeySchedule::Advance(std::span<const std::byte> input) { secret_ = Extract(DeriveEmpty("derived"), input); }

SecretBytes Tls13KeySchedule::Derive(std::string_view label, std::span<const std::byte> transcriptHash) const {
    return ExpandLabel(hash_, secret_, label, transcriptHash, CipherFactory::GetHashSize(hash_));
}

SecretBytes Tls13KeySchedule::DeriveEmpty(std::string_view label) const {
    // The context is the hash of no data, which is not the same as an empty context.
    return Derive(label, CipherFactory::CreateHash(hash_)->ComputeHash({}));
}

TRecordKeys DeriveTrafficKeys(const TCipherSuiteInfo& suite, std::span<const std::byte> trafficSecret) {
    // The suites of TLS 1.3 encrypt and authenticate with one key, so there is no MAC key.
    return {.MacKey = {},
            .Key = ExpandLabel(suite.PrfHash(), trafficSecret, "key", {}, suite.KeySize),
            .IV = ExpandLabel(suite.PrfHash(), trafficSecret, "iv", {}, suite.IVSize)};
}

SecretBytes NextTrafficSecret(TQsHashAlgorithm hash, std::span<const std::byte> trafficSecret) {
    return ExpandLabel(hash, trafficSecret, "traffic upd", {}, trafficSecret.size());
}

Bytes ComputeFinishedMac(TQsHashAlgorithm hash, std::span<const std::byte> trafficSecret,
                         std::span<const std::byte> transcriptHash) {
    const SecretBytes key = ExpandLabel(hash, trafficSecret, "finished", {}, CipherFactory::GetHashSize(hash));
    return THMAC(*CipherFactory::CreateHash(hash), key).ComputeHash(transcriptHash);
}
