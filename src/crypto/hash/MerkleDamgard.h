#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "crypto/hash/HashAlgorithm.h"

// Everything that MD4, MD5, SHA-1 and SHA-2 have in common: blocks, padding with the message length, chaining words.
// Traits say what differs:
//   Word                     type of the chaining words; a block has 16 of them
//   BigEndian                byte order of the length and of the digest
//   Initial                  array of the initial chaining words
//   HashSize                 bytes of the digest
//   Compress(state, blocks, count)   takes whole blocks
template <class Traits> class MerkleDamgard : public CopyableHash<MerkleDamgard<Traits>> {
public:
    using Word = typename Traits::Word;
    using State = std::remove_const_t<decltype(Traits::Initial)>;
    static constexpr std::size_t BlockLength = 16 * sizeof(Word);
    static constexpr std::size_t LengthField = 2 * sizeof(Word);
    static constexpr std::size_t DigestLength = Traits::HashSize;

    MerkleDamgard() = default;
    // Goes on after `count` bytes, a whole number of blocks, that led to the given state.
    MerkleDamgard(const State& state, std::uint64_t count) : state_(state), count_(count) {}

    std::size_t HashSize() const final { return DigestLength; }
    std::size_t BlockSize() const final { return BlockLength; }
    void Initialize() final {
        state_ = Traits::Initial;
        count_ = 0;
    }

    // Message and digest in the byte order of the algorithm, for code that builds its own blocks.
    static void StoreWord(std::byte* to, Word word) {
        if constexpr (Traits::BigEndian) {
            StoreBE<Word>(to, word);
        } else {
            StoreLE<Word>(to, word);
        }
    }
    static void StoreDigest(std::byte* to, const State& state) {
        std::array<std::byte, sizeof(State)> all;
        for (std::size_t i = 0; i < state.size(); ++i) StoreWord(all.data() + i * sizeof(Word), state[i]);
        std::memcpy(to, all.data(), DigestLength);
    }
    // The length of a message in bytes, where its last block has it.
    static void StoreLength(std::byte* block, std::uint64_t total) {
        std::byte* lowEight = block + BlockLength - 8;
        if constexpr (Traits::BigEndian) {
            StoreBE<std::uint64_t>(lowEight, total * 8);
        } else {
            StoreLE<std::uint64_t>(lowEight, total * 8);
        }
    }

    // Ends a message that fills `used` bytes of the block. Its length comes behind that, in the next block when there is no room.
    static void StoreEnd(std::byte* block, std::size_t used) {
        block[used] = std::byte{0x80};
        std::memset(block + used + 1, 0, BlockLength - used - 1);
    }

protected:
    void HashCore(std::span<const std::byte> data) final {
        if (data.empty()) return;
        std::size_t used = count_ % BlockLength;
        count_ += data.size();
        if (used != 0) {
            std::size_t taken = std::min(data.size(), BlockLength - used);
            std::memcpy(buffer_.data() + used, data.data(), taken);
            if (used + taken < BlockLength) return;
            Traits::Compress(state_, buffer_.data(), 1);
            data = data.subspan(taken);
        }
        if (std::size_t blocks = data.size() / BlockLength) {
            Traits::Compress(state_, data.data(), blocks);
            data = data.subspan(blocks * BlockLength);
        }
        if (!data.empty()) std::memcpy(buffer_.data(), data.data(), data.size());
    }

    void HashFinal(std::byte* digest) final {
        const std::size_t used = count_ % BlockLength;
        StoreEnd(buffer_.data(), used);
        if (used + 1 + LengthField > BlockLength) {
            Traits::Compress(state_, buffer_.data(), 1);
            buffer_.fill(std::byte{0});
        }
        StoreLength(buffer_.data(), count_);
        Traits::Compress(state_, buffer_.data(), 1);
        StoreDigest(digest, state_);
    }

private:
    Secret<State> state_ = Traits::Initial;
    std::uint64_t count_ = 0;
    Secret<std::array<std::byte, BlockLength>> buffer_;
};
