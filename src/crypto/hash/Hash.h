/*
 * Declares the hash classes behind the THashAlgorithm interface. Most of them are the
 * MerkleDamgard template filled with a traits struct, which gives the word type, byte order,
 * digest size, initial state and compression function; the template does the buffering and the
 * ending. MD2 and BLAKE2b end their messages differently and so have classes of their own with
 * buffer and state. The combined MD5 and SHA-1 class passes its input to two of the others.
 */
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/hash/HashAlgorithm.h"
#include "crypto/hash/MerkleDamgard.h"

// Whether the processor has instructions for SHA-1 and SHA-256.
bool HasShaInstructions();

// The digest is the whole state: four words of 4 bytes. Compress takes `count` blocks of 64 bytes
// in a row and updates the state in place.
struct Md4Traits {
    using Word = std::uint32_t;
    static constexpr bool BigEndian = false;
    static constexpr std::size_t HashSize = 16;
    static constexpr std::array<Word, 4> Initial{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    static void Compress(std::array<Word, 4>& state, const std::byte* blocks, std::size_t count);
};

// Takes word type, byte order, size and initial state from MD4; only the compression differs, and
// it hides the inherited one.
struct Md5Traits : Md4Traits {
    static void Compress(std::array<Word, 4>& state, const std::byte* blocks, std::size_t count);
};

struct Sha1Traits {
    using Word = std::uint32_t;
    static constexpr bool BigEndian = true;
    static constexpr std::size_t HashSize = 20;
    // The first four words are those of MD4, with a fifth behind them.
    static constexpr std::array<Word, 5> Initial{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
    // By the SHA instructions where the processor has them.
    static void Compress(std::array<Word, 5>& state, const std::byte* blocks, std::size_t count);
    // The same result in portable code. Compress falls back on it, so both must agree bit for bit.
    static void CompressPlain(std::array<Word, 5>& state, const std::byte* blocks, std::size_t count);
};

struct Sha256Traits {
    using Word = std::uint32_t;
    static constexpr bool BigEndian = true;
    static constexpr std::size_t HashSize = 32;
    static constexpr std::array<Word, 8> Initial{0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                                 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
    // By the SHA instructions where the processor has them.
    static void Compress(std::array<Word, 8>& state, const std::byte* blocks, std::size_t count);
    static void CompressPlain(std::array<Word, 8>& state, const std::byte* blocks, std::size_t count);
};

// SHA-256 from another starting state, cut to seven of the eight words. Compress is inherited, so
// a change there changes both.
struct Sha224Traits : Sha256Traits {
    static constexpr std::size_t HashSize = 28;
    static constexpr std::array<Word, 8> Initial{0xc1059ed8, 0x367cd507, 0x3070dd17, 0xf70e5939,
                                                 0xffc00b31, 0x68581511, 0x64f98fa7, 0xbefa4fa4};
};

// The initial state also serves BLAKE2b, so it has a second user beside SHA-512 itself.
struct Sha512Traits {
    using Word = std::uint64_t;
    static constexpr bool BigEndian = true;
    static constexpr std::size_t HashSize = 64;
    static constexpr std::array<Word, 8> Initial{0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
                                                 0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
    static void Compress(std::array<Word, 8>& state, const std::byte* blocks, std::size_t count);
};

// SHA-512 from another starting state, of which six of the eight words are given out.
struct Sha384Traits : Sha512Traits {
    static constexpr std::size_t HashSize = 48;
    static constexpr std::array<Word, 8> Initial{0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939,
                                                 0x67332667ffc00b31, 0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4};
};

// Its own starting state makes this a different hash, not the first half of a SHA-512 digest.
struct Sha512_256Traits : Sha512Traits {
    static constexpr std::size_t HashSize = 32;
    static constexpr std::array<Word, 8> Initial{0x22312194fc2bf72c, 0x9f555fa3c84c64c2, 0x2393b86b6f53b151, 0x963877195940eabd,
                                                 0x96283ee2a88effe3, 0xbe5e1e2553863992, 0x2b0199fc2c85b8aa, 0x0eb72ddc81c52ca2};
};

// Beside its state it keeps a checksum over all blocks, which is hashed as one more block at the
// end. The message's length does not enter.
class THash_MD2 final : public CopyableHash<THash_MD2> {
public:
    std::size_t HashSize() const override { return 16; }
    std::size_t BlockSize() const override { return BlockLength; }
    void Initialize() override;

protected:
    void HashCore(std::span<const std::byte> data) override;
    void HashFinal(std::byte* digest) override;

private:
    static constexpr std::size_t BlockLength = 16;

    // Takes the full buffer into state and checksum and empties it; Compress alone changes only
    // the state.
    void TakeBlock();
    void Compress(const std::uint8_t* block);

    Secret<std::array<std::uint8_t, 16>> state_, checksum_, buffer_;
    // Below BlockLength between calls, because a block is taken as soon as it is full.
    std::size_t used_ = 0;
};

using THash_MD4 = MerkleDamgard<Md4Traits>;
using THash_MD5 = MerkleDamgard<Md5Traits>;
using THash_SHA1 = MerkleDamgard<Sha1Traits>;
using THash_SHA2_224 = MerkleDamgard<Sha224Traits>;
using THash_SHA2_256 = MerkleDamgard<Sha256Traits>;
using THash_SHA2_384 = MerkleDamgard<Sha384Traits>;
using THash_SHA2_512 = MerkleDamgard<Sha512Traits>;
using THash_SHA2_512_256 = MerkleDamgard<Sha512_256Traits>;  // SHA-512/256, for HTTP digests

// MD5 and SHA-1 of the same data, one behind the other: what TLS signed before version 1.2.
class TMD5SHA1CryptoServiceProvider final : public CopyableHash<TMD5SHA1CryptoServiceProvider> {
public:
    // 16 bytes of MD5 and 20 of SHA-1: 36.
    std::size_t HashSize() const override { return md5_.HashSize() + sha1_.HashSize(); }
    // Both halves take 64 bytes at a time, so either could answer.
    std::size_t BlockSize() const override { return md5_.BlockSize(); }
    void Initialize() override;

    // The running halves, for SSL 3.0, which ends them in its own way.
    const THash_MD5& MD5() const { return md5_; }
    // Only const access: a caller has to copy a half before ending it, and the message here can go
    // on.
    const THash_SHA1& SHA1() const { return sha1_; }

protected:
    void HashCore(std::span<const std::byte> data) override;
    void HashFinal(std::byte* digest) override;

private:
    THash_MD5 md5_;
    THash_SHA1 sha1_;
};

// The digest size is part of the hash's starting state, so both setters must come before the data
// of a message.
class THash_Blake2b final : public CopyableHash<THash_Blake2b> {
public:
    // Restart gives used_ and count_ their first values; size_ already has its own by then and
    // goes into the state.
    THash_Blake2b() { Restart(0); }

    // 1 to 64 bytes, 64 from the start. Begins a new message: a short digest is not the beginning of a longer one.
    void SetHashSize(std::size_t size);
    // Begins a new message under a key of up to 64 bytes; Initialize forgets the key.
    void SetKey(std::span<const std::byte> key);

    std::size_t HashSize() const override { return size_; }
    std::size_t BlockSize() const override { return BlockLength; }
    void Initialize() override { Restart(0); }

protected:
    void HashCore(std::span<const std::byte> data) override;
    void HashFinal(std::byte* digest) override;

private:
    static constexpr std::size_t BlockLength = 128;

    // Puts only the key's length into the state; SetKey lays the key itself into the buffer
    // afterwards.
    void Restart(std::size_t keySize);
    void Compress(const std::byte* block, bool last);

    Secret<std::array<std::uint64_t, 8>> state_;
    Secret<std::array<std::byte, BlockLength>> buffer_;
    // Stays as set through Initialize, unlike a key.
    std::size_t size_ = MaxHashSize;
    // May equal BlockLength between calls: a full block waits there until it is known whether it
    // is the last.
    std::size_t used_;
    std::uint64_t count_;  // bytes of the blocks compressed so far
};
