/*
 * Computes the keyed hash of SSL 3.0 in two passes over one hash object: the inner one starts with
 * the secret and a pad, and HashOuter then reuses the object for the outer one. Finish does the
 * same for a running hash, where the secret comes after the data.
 */
#include "tls/Ssl3Mac.h"

#include <algorithm>

namespace {

void AbsorbPad(THashAlgorithm& hash, int value) {
    const Bytes pad(hash.HashSize() == 16 ? 48 : 40, static_cast<std::byte>(value));
    hash.TransformBlock(pad);
}

// hash(secret + pad2 + inner)
std::span<const std::byte> HashOuter(THashAlgorithm& hash, std::span<const std::byte> secret) {
    // The inner digest is copied first, because Initialize starts the same object anew.
    const SecretBytes inner(hash.Hash().begin(), hash.Hash().end());
    hash.Initialize();
    hash.TransformBlock(secret);
    AbsorbPad(hash, 0x5C);
    return hash.TransformFinalBlock(inner);
}

}  // namespace

Ssl3Mac::Ssl3Mac(const THashAlgorithm& hash, std::span<const std::byte> secret)
    : hash_(hash.Clone()), secret_(secret.begin(), secret.end()) {
    // Drops whatever the given hash had absorbed and puts secret and pad in place.
    Ssl3Mac::Initialize();
}

Ssl3Mac::Ssl3Mac(const Ssl3Mac& from) : CopyableHash(from), hash_(from.hash_->Clone()), secret_(from.secret_) {}

Ssl3Mac& Ssl3Mac::operator=(const Ssl3Mac& from) {
    CopyableHash::operator=(from);
    hash_->Assign(*from.hash_);
    secret_ = from.secret_;
    return *this;
}

void Ssl3Mac::Initialize() {
    hash_->Initialize();
    hash_->TransformBlock(secret_);
    AbsorbPad(*hash_, 0x36);
}

void Ssl3Mac::HashFinal(std::byte* digest) {
    hash_->TransformFinalBlock();
    std::ranges::copy(HashOuter(*hash_, secret_), digest);
}

Bytes Ssl3Mac::Finish(const THashAlgorithm& running, std::span<const std::byte> sender, std::span<const std::byte> secret) {
    // Works on a clone, so the running hash can go on absorbing messages.
    const auto hash = running.Clone();
    hash->TransformBlock(sender);
    hash->TransformBlock(secret);
    AbsorbPad(*hash, 0x36);
    hash->TransformFinalBlock();
    return ToBytes(HashOuter(*hash, secret));
}
