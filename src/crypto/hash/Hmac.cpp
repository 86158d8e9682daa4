/*
 * Builds HMAC from three copies of one hash. The constructor leaves two of them just behind the
 * key's pads, and a message starts by copying the inner one into hash_. HashFinal ends that, then
 * uses hash_ again for the outer pass, so Initialize must come before the next message.
 */
#include "crypto/hash/Hmac.h"

namespace {

// The pad comes by value, so each mask is applied to the plain key.
void AbsorbPad(THashAlgorithm& hash, SecretBytes pad, std::byte mask) {
    for (std::byte& byte : pad) byte ^= mask;
    hash.TransformBlock(pad);
}

}  // namespace

THMAC::THMAC(const THashAlgorithm& hash, std::span<const std::byte> key)
    : hash_(hash.Clone()), inner_(hash.Clone()), outer_(hash.Clone()) {
    // The clones may carry what the given hash had absorbed.
    for (auto* part : {hash_.get(), inner_.get(), outer_.get()}) part->Initialize();

    // MD2 takes 16 bytes at a time, but its pads are as long as those of the other old hashes.
    SecretBytes pad(std::max<std::size_t>(hash_->BlockSize(), 64));
    if (key.size() > pad.size()) {
        // The digest fills only the front; the zeros behind it remain, as for a short key.
        hash_->ComputeHash(key, pad);
    } else {
        std::ranges::copy(key, pad.begin());
    }
    AbsorbPad(*inner_, pad, std::byte{0x36});
    AbsorbPad(*outer_, pad, std::byte{0x5C});
    hash_->Assign(*inner_);
}

THMAC::THMAC(const THMAC& from)
    : THashAlgorithm(from), hash_(from.hash_->Clone()), inner_(from.inner_->Clone()), outer_(from.outer_->Clone()) {}

void THMAC::Assign(const THashAlgorithm& from) {
    const auto& other = dynamic_cast<const THMAC&>(from);
    hash_->Assign(*other.hash_);
    inner_->Assign(*other.inner_);
    outer_->Assign(*other.outer_);
}

void THMAC::HashFinal(std::byte* digest) {
    Secret<std::array<std::byte, MaxHashSize>> innerDigest;
    auto end = std::ranges::copy(hash_->TransformFinalBlock(), innerDigest.begin()).out;
    hash_->Assign(*outer_);
    std::ranges::copy(hash_->TransformFinalBlock({innerDigest.begin(), end}), digest);
}
