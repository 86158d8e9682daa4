/*
 * Stretches secrets into key material for the versions before TLS 1.3. PseudoRandom picks the
 * construction by version, and the Derive functions choose the label, seed and size they ask of
 * it. One of the two master secret functions turns the pre-master secret into 48 bytes, and
 * DeriveKeyBlock expands those and cuts the result into the keys of both directions. Nothing is
 * kept between calls.
 */
#include "tls/KeySchedule.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/hash/Hash.h"

using enum TQsSSLProtocol;

namespace {

constexpr std::size_t masterSecretSize = 48;

SecretBytes Join(std::initializer_list<std::span<const std::byte>> parts) {
    SecretBytes joined;
    for (const auto part : parts) joined.insert(joined.end(), part.begin(), part.end());
    return joined;
}

// XORs the expansion of the secret into `to` (RFC 5246, section 5).
void ExpandInto(std::span<std::byte> to, const THashAlgorithm& hash, std::span<const std::byte> secret,
                std::span<const std::byte> seed) {
    THMAC mac(hash, secret);
    SecretBytes a(mac.HashSize()), block(mac.HashSize());
    // `a` is a chain: it starts as the MAC of the seed and is put through the MAC again after each
    // block, so the blocks differ although secret and seed stay the same.
    mac.ComputeHash(seed, a);
    while (!to.empty()) {
        mac.ComputeHash(Join({a, seed}), block);
        // The last block is cut to fit: 48 bytes from a hash of 20 are filled as 20, 20 and 8.
        const std::size_t count = std::min(to.size(), block.size());
        // XOR instead of a copy lets PseudoRandom lay two expansions over each other. For a single
        // one the target has to start as zeros.
        XorBytes(to.data(), std::span(block).first(count));
        to = to.subspan(count);
        // A copy, so that the MAC does not read its input from the buffer it writes to.
        const SecretBytes last = a;
        mac.ComputeHash(last, a);
    }
}

// SSL 3.0: MD5(secret + SHA1("A" + secret + seed)), then with "BB", "CCC"...
SecretBytes ExpandSsl3(std::span<const std::byte> secret, std::span<const std::byte> seed, std::size_t size) {
    constexpr std::size_t maxBlocks = 26;
    SecretBytes expanded;
    for (std::size_t i = 1; expanded.size() < size; ++i) {
        // Block 26 uses the letter Z, the last there is, so 26 * 16 = 416 bytes are the most that
        // can be asked for.
        if (i > maxBlocks) throw EQsError(TQsErrorCode::seSsl3PseudoRandomError);
        SecretBytes inner(20), block(16);
        THash_SHA1().ComputeHash(Join({AsBytes(std::string(i, static_cast<char>('A' + i - 1))), secret, seed}), inner);
        THash_MD5().ComputeHash(Join({secret, inner}), block);
        expanded.insert(expanded.end(), block.begin(), block.end());
    }
    expanded.resize(size);
    return expanded;
}

}  // namespace

SecretBytes PseudoRandom(TQsSSLProtocol version, TQsHashAlgorithm hash, std::span<const std::byte> secret, std::string_view label,
                         std::span<const std::byte> seed, std::size_t size) {
    // The label plays no part in SSL 3.0.
    if (version == spSsl3) return ExpandSsl3(secret, seed, size);
    SecretBytes result(size);
    const SecretBytes labelAndSeed = Join({AsBytes(label), seed});
    if (version >= spTls12) {
        ExpandInto(result, *CipherFactory::CreateHash(hash), secret, labelAndSeed);
    } else {
        // A secret of 47 bytes gives halves of 24 that share byte 23; one of 48 splits cleanly.
        const std::size_t half = (secret.size() + 1) / 2;  // the byte in the middle may belong to both
        ExpandInto(result, THash_MD5(), secret.first(half), labelAndSeed);
        ExpandInto(result, THash_SHA1(), secret.last(half), labelAndSeed);
    }
    return result;
}

SecretBytes DeriveMasterSecret(TQsSSLProtocol version, const TCipherSuiteInfo& suite, std::span<const std::byte> preMasterSecret,
                               std::span<const std::byte> randoms) {
    return PseudoRandom(version, suite.PrfHash(), preMasterSecret, "master secret", randoms, masterSecretSize);
}

SecretBytes DeriveExtendedMasterSecret(TQsSSLProtocol version, const TCipherSuiteInfo& suite,
                                       std::span<const std::byte> preMasterSecret, std::span<const std::byte> transcriptHash) {
    return PseudoRandom(version, suite.PrfHash(), preMasterSecret, "extended master secret", transcriptHash, masterSecretSize);
}

TKeyBlock DeriveKeyBlock(TQsSSLProtocol version, const TCipherSuiteInfo& suite, std::span<const std::byte> masterSecret,
                         std::span<const std::byte> randoms) {
    // GCM authenticates by itself and takes no MAC key from the block. With a MAC of 20 bytes, a
    // key of 16 and an IV of 16, the block has 2 * 52 = 104 bytes.
    const std::size_t macSize = suite.Mode == TCipherMode::cmGCM ? 0 : CipherFactory::GetHashSize(suite.Hash);
    const SecretBytes seed = Join({randoms.subspan(32), randoms.first(32)});  // the server's first
    const SecretBytes block =
        PseudoRandom(version, suite.PrfHash(), masterSecret, "key expansion", seed, 2 * (macSize + suite.KeySize + suite.IVSize));
    auto rest = std::span<const std::byte>(block);
    const auto take = [&](SecretBytes& to, std::size_t size) {
        to.assign(rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(size));
        rest = rest.subspan(size);
    };
    TKeyBlock keys;
    // The peer cuts the same block, so the order of these calls is fixed: each moves `rest` on,
    // and swapping two would give keys that the other side does not have.
    take(keys.Client.MacKey, macSize);
    take(keys.Server.MacKey, macSize);
    take(keys.Client.Key, suite.KeySize);
    take(keys.Server.Key, suite.KeySize);
    take(keys.Client.IV, suite.IVSize);
    take(keys.Server.IV, suite.IVSize);
    return keys;
}
