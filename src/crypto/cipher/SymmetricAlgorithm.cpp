/*
 * Runs a cipher over data in place in one of four chaining modes, while the derived class supplies
 * the key setup and the block function. EncryptInPlace and DecryptInPlace check the key, and in
 * cmGCM the nonce, before they pass the data to the routine of the mode. What links one block or
 * call to the next is in register_, while iv_ keeps the value to start from. SetKey wipes both, so
 * the IV has to be set after the key.
 */
#include "crypto/cipher/SymmetricAlgorithm.h"

#include <fmt/printf.h>

#include "crypto/QsError.h"
#include "crypto/Random.h"

void TSymmetricAlgorithm::SetMode(TCipherMode mode) {
    if (mode == TCipherMode::cmGCM && !info_.HasGcm)
        throw Exception("GCM supports only symmetric block ciphers whose block size is 128 bits");
    mode_ = mode;
    hasNonce_ = false;
}

void TSymmetricAlgorithm::SetKey(std::span<const std::byte> key) {
    // Cleared first, so that a throw from the length check or from SetupKey leaves the cipher
    // without a key rather than with half of one.
    hasKey_ = false;
    ClearIV();
    // The sizes are unsigned, so the subtraction must come after the test against MinKey. With 16,
    // 24 and a step of 8, a key of 20 bytes leaves 4 and is refused.
    if (key.size() < info_.MinKey || key.size() > info_.MaxKey || (key.size() - info_.MinKey) % info_.KeyStep != 0)
        throw Exception(fmt::sprintf("Length from Encryption key is invalid.\r\nKeysize for %s must be %d-%d bytes", info_.Name,
                                     info_.MinKey, info_.MaxKey));
    SetupKey(key);
    hasKey_ = true;
    keySize_ = key.size();
}

SecretBytes TSymmetricAlgorithm::GenerateKey() {
    SecretBytes key(keySize_);
    DefaultRandom().Random(key);
    SetKey(key);
    return key;
}

Bytes TSymmetricAlgorithm::GenerateIV() {
    Bytes iv(info_.BlockSize);
    DefaultRandom().Random(iv);
    SetIV(iv);
    return iv;
}

void TSymmetricAlgorithm::Reset() {
    if (mode_ == TCipherMode::cmECB || mode_ == TCipherMode::cmCBC) register_ = iv_;
}

void TSymmetricAlgorithm::CheckKeySet() const {
    if (!hasKey_) throw Exception(fmt::sprintf("%s is not initialized. Set Key first", info_.Name));
}

void TSymmetricAlgorithm::SetIV(std::span<const std::byte> iv) {
    if (iv.empty() && info_.IsStream) return;
    if (iv.empty() || iv.size() > info_.BlockSize) throw Exception("Invalid Initialization Vector");
    StartFromIV(iv);
    hasNonce_ = hasKey_;
}

// Two messages with one nonce give away the key that authenticates them.
void TSymmetricAlgorithm::CheckNonceSet() const {
    if (!hasNonce_) throw Exception("Invalid Initialization Vector");
}

void TSymmetricAlgorithm::StartFromIV(std::span<const std::byte> iv) {
    iv_.fill(std::byte{0});
    std::ranges::copy(iv, iv_.begin());
    register_ = iv_;
}

void TSymmetricAlgorithm::ClearIV() {
    iv_.fill(std::byte{0});
    register_.fill(std::byte{0});
    tag_.fill(std::byte{0});
    hasNonce_ = false;
}

std::size_t TSymmetricAlgorithm::WholeBlocks(std::size_t size) const { return size - size % info_.BlockSize; }

void TSymmetricAlgorithm::CheckBlocks(std::span<const std::byte> data) const {
    if (!info_.IsStream && WholeBlocks(data.size()) != data.size()) throw EQsError(TQsErrorCode::seInvalidInputArgs);
}

// cmGCM does not get here, as both callers branch off before. In cmCBC 20 bytes with blocks of 8
// are split into 16 that are chained and 4 for XorLastPiece.
template <bool Encrypts> void TSymmetricAlgorithm::CryptWithoutTag(std::span<std::byte> data) {
    if (mode_ == TCipherMode::cmCTR) {
        XorKeyStream(data);
    } else if (mode_ == TCipherMode::cmCBC) {
        const auto whole = data.first(WholeBlocks(data.size()));
        Encrypts ? EncryptChained(whole) : DecryptChained(whole);
        XorLastPiece(data.subspan(whole.size()));
    } else {
        CheckBlocks(data);
        Encrypts ? EncryptBlocks(data) : DecryptBlocks(data);
    }
}

void TSymmetricAlgorithm::EncryptInPlace(std::span<std::byte> data) {
    CheckKeySet();
    if (mode_ != TCipherMode::cmGCM) return CryptWithoutTag<true>(data);
    CheckNonceSet();
    // Used up before the work begins, so that a message that fails halfway cannot be followed by
    // another under the same nonce.
    hasNonce_ = false;
    BeginMessage();
    XorKeyStream(data);
    // The tag covers the ciphertext, hence this comes after the XOR here and before it in
    // DecryptInPlace.
    Authenticate(data);
    FinishMessage(data.size());
}

void TSymmetricAlgorithm::DecryptInPlace(std::span<std::byte> data) {
    CheckKeySet();
    if (mode_ != TCipherMode::cmGCM) return CryptWithoutTag<false>(data);
    CheckNonceSet();
    BeginMessage();
    Authenticate(data);
    FinishMessage(data.size());
    // Thrown before the key stream is applied, so no unverified plaintext reaches the caller.
    if (ConstantTimeCompare(expectedTag_, tag_) != 0) throw EQsError(TQsErrorCode::seInvalidEncData);
    XorKeyStream(data);
}

void TSymmetricAlgorithm::EncryptChained(std::span<std::byte> blocks) {
    for (; !blocks.empty(); blocks = blocks.subspan(info_.BlockSize)) {
        auto block = blocks.first(info_.BlockSize);
        XorBytes(block.data(), std::span(register_).first(block.size()));
        EncryptBlocks(block);
        std::ranges::copy(block, register_.begin());
    }
}

void TSymmetricAlgorithm::DecryptChained(std::span<std::byte> blocks) {
    const std::size_t size = info_.BlockSize;
    std::array<std::byte, 8 * MaxBlockSize> before;  // the ciphertext, one block later
    while (!blocks.empty()) {
        // One block of the buffer is kept for the register: with blocks of 16 bytes a piece has at
        // most 512 - 16 = 496 bytes, or 31 blocks.
        auto piece = blocks.first(std::min(blocks.size(), before.size() - size));
        std::copy_n(register_.begin(), size, before.begin());
        // DecryptBlocks overwrites the ciphertext that the following blocks still need, so it is
        // copied, one block further on: before[i] is then what piece[i] is XORed with.
        std::ranges::copy(piece, before.begin() + size);
        DecryptBlocks(piece);
        XorBytes(piece.data(), std::span(before).first(piece.size()));
        std::copy_n(before.begin() + piece.size(), size, register_.begin());
        blocks = blocks.subspan(piece.size());
    }
}

// Ends a CBC message whose length is not a whole number of blocks.
void TSymmetricAlgorithm::XorLastPiece(std::span<std::byte> data) {
    if (data.empty()) return;
    auto keyStream = register_;
    // Encrypts in both directions, since the two sides need the same key stream.
    EncryptBlocks(std::span(keyStream).first(info_.BlockSize));
    XorBytes(data.data(), std::span(keyStream).first(data.size()));
    XorBytes(register_.data(), std::span(keyStream).first(info_.BlockSize));
}

void TSymmetricAlgorithm::XorKeyStream(std::span<std::byte> data) {
    if (data.empty()) return;
    const std::size_t size = info_.BlockSize;
    Secret<std::array<std::byte, 8 * MaxBlockSize>> keyStream;
    while (!data.empty()) {
        auto piece = data.first(std::min(data.size(), keyStream.size()));
        std::size_t filled = 0;
        // Rounds up to whole blocks: 20 bytes with blocks of 16 take two counters, and the 12
        // spare bytes are dropped. A call that continues a stream therefore starts on a new block.
        for (; filled < piece.size(); filled += size) {
            std::copy_n(register_.begin(), size, keyStream.begin() + filled);
            NextCounter();
        }
        EncryptBlocks(std::span(keyStream).first(filled));
        XorBytes(piece.data(), std::span(keyStream).first(piece.size()));
        data = data.subspan(piece.size());
    }
}

void TSymmetricAlgorithm::NextCounter() {
    // GCM counts in the last four bytes only.
    const std::size_t first = mode_ == TCipherMode::cmGCM ? info_.BlockSize - 4 : 0;
    // Big-endian with carry: 00 FF becomes 01 00. In cmGCM a counter of FF FF FF FF wraps to zero
    // and leaves the bytes before it untouched.
    for (std::size_t i = info_.BlockSize; i-- > first;) {
        register_[i] = static_cast<std::byte>(std::to_integer<int>(register_[i]) + 1);
        if (register_[i] != std::byte{0}) break;
    }
}

void TSymmetricAlgorithm::SetAAD(std::span<const std::byte> data) { aad_.assign(data.begin(), data.end()); }

void TSymmetricAlgorithm::SetExpectedTag(std::span<const std::byte> tag) { expectedTag_.assign(tag.begin(), tag.end()); }

std::array<std::byte, TSymmetricAlgorithm::TagSize> TSymmetricAlgorithm::GetTag() const {
    if (mode_ != TCipherMode::cmGCM) throw Exception("GCM mode must be used");
    return tag_;
}

void TSymmetricAlgorithm::IncrementInvocationCounter() {
    StoreBE<std::uint64_t>(&iv_[4], LoadBE<std::uint64_t>(&iv_[4]) + 1);
    hasNonce_ = hasKey_;
}

// Neither asks for a fresh nonce nor uses one up, because nothing is encrypted.
std::array<std::byte, TSymmetricAlgorithm::TagSize> TSymmetricAlgorithm::ComputeTag(std::span<const std::byte> ciphertext) {
    CheckKeySet();
    if (mode_ != TCipherMode::cmGCM) throw Exception("GCM mode must be used");
    BeginMessage();
    Authenticate(ciphertext);
    FinishMessage(ciphertext.size());
    return tag_;
}

void TSymmetricAlgorithm::IncrementCounter() {
    if (mode_ != TCipherMode::cmCTR) throw EQsError(TQsErrorCode::seInvalidOperation);
    NextCounter();
}
