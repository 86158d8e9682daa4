#include "crypto/hash/Pbkdf2.h"

#include "crypto/QsError.h"
#include "crypto/hash/Hash.h"
#include "runtime/TimeLimit.h"

namespace {

constexpr unsigned CheckInterval = 1 << 16;  // some milliseconds

// Thousands of HMACs with one key over one digest each. The states after both pads are kept, and of the single
// block that remains for each hash only the digest in front changes: two compressions an iteration, nothing else.
template <class Traits> class Deriver {
    using Hash = MerkleDamgard<Traits>;
    using State = typename Hash::State;

public:
    explicit Deriver(std::span<const std::byte> password) {
        if (password.size() > block_.size()) {
            Hash().ComputeHash(password, block_);
        } else {
            std::ranges::copy(password, block_.begin());
        }
        for (std::byte& byte : block_) byte ^= std::byte{0x36};
        Traits::Compress(inner_, block_.data(), 1);
        for (std::byte& byte : block_) byte ^= std::byte{0x36 ^ 0x5C};
        Traits::Compress(outer_, block_.data(), 1);
        Hash::StoreEnd(block_.data(), Hash::DigestLength);
        Hash::StoreLength(block_.data(), Hash::BlockLength + Hash::DigestLength);
    }

    // Part `number` of the key, DigestLength bytes.
    void Derive(std::span<const std::byte> salt, std::uint32_t number, unsigned iterations, std::byte* to) {
        HashSalt(salt, number);
        sum_ = Close(outer_);
        for (unsigned i = 1; i < iterations; ++i) {
            if (i % CheckInterval == 0) RaiseWhenLate();
            Close(inner_);
            const State& next = Close(outer_);
            for (std::size_t word = 0; word < sum_.size(); ++word) sum_[word] ^= next[word];
        }
        Hash::StoreDigest(to, sum_);
    }

private:
    // Hashes the digest in the block, which ends the message that begins with a pad, and puts the result in its place.
    State Close(const State& afterPad) {
        State state = afterPad;
        Traits::Compress(state, block_.data(), 1);
        Hash::StoreDigest(block_.data(), state);
        return state;
    }

    // The first inner digest, over salt and number, is the only one of more than one block.
    void HashSalt(std::span<const std::byte> salt, std::uint32_t number) {
        Bytes message(salt.begin(), salt.end());
        message.resize(salt.size() + sizeof number);
        StoreBE<std::uint32_t>(message.data() + salt.size(), number);

        Hash hash(inner_, Hash::BlockLength);
        std::ranges::copy(hash.TransformFinalBlock(message), block_.begin());
    }

    Secret<State> inner_ = Traits::Initial;
    Secret<State> outer_ = Traits::Initial;
    Secret<State> sum_;
    Secret<std::array<std::byte, Hash::BlockLength>> block_;
};

template <class Traits> [[gnu::noinline]] SecretBytes Derive(std::span<const std::byte> password, std::span<const std::byte> salt,
                                                             unsigned iterations, std::size_t size) {
    constexpr std::size_t Part = Traits::HashSize;
    SecretBytes key((size + Part - 1) / Part * Part);
    Deriver<Traits> deriver(password);
    for (std::size_t done = 0; done < size; done += Part)
        deriver.Derive(salt, static_cast<std::uint32_t>(done / Part + 1), iterations, key.data() + done);
    key.resize(size);
    return key;
}

SecretBytes Derive(TQsHashAlgorithm hash, std::span<const std::byte> password, std::span<const std::byte> salt,
                   unsigned iterations, std::size_t size) {
    switch (hash) {
        case TQsHashAlgorithm::haMD5:
            return Derive<Md5Traits>(password, salt, iterations, size);
        case TQsHashAlgorithm::haSHA1:
            return Derive<Sha1Traits>(password, salt, iterations, size);
        case TQsHashAlgorithm::haSHA2_224:
            return Derive<Sha224Traits>(password, salt, iterations, size);
        case TQsHashAlgorithm::haSHA2_256:
            return Derive<Sha256Traits>(password, salt, iterations, size);
        case TQsHashAlgorithm::haSHA2_384:
            return Derive<Sha384Traits>(password, salt, iterations, size);
        case TQsHashAlgorithm::haSHA2_512:
            return Derive<Sha512Traits>(password, salt, iterations, size);
        default:
            throw EQsError(TQsErrorCode::seInvalidHashAlgorithm);
    }
}

}  // namespace

SecretBytes Pbkdf2(TQsHashAlgorithm hash, std::span<const std::byte> password, std::span<const std::byte> salt,
                   unsigned iterations, std::size_t size) {
    if (iterations == 0) throw EQsError(TQsErrorCode::seInvalidInputArgs);
    SecretBytes key = Derive(hash, password, salt, iterations, size);
    WipeStack();
    return key;
}
