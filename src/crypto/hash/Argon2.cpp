/*
 * Derives a key from a password with Argon2, by filling a large memory with blocks that depend on
 * earlier ones. Argon2 hashes the parameters and inputs to a seed, from which the constructor of
 * Memory makes the first two blocks of each lane. Fill then computes the others, pass by pass,
 * through FindReference and Compress. Only after that may XorOfLastBlocks join the ends of the
 * lanes, and HashToLength stretches or shortens the outcome to the key.
 */
#include "crypto/hash/Argon2.h"

#include <bit>

#include "crypto/QsError.h"
#include "crypto/hash/Hash.h"

namespace {

constexpr std::uint32_t Version = 0x13, Slices = 4;
constexpr std::size_t AddressesPerBlock = 128;
using Block = std::array<std::uint64_t, 128>;

void AppendNumber(SecretBytes& to, std::size_t number) {
    to.resize(to.size() + 4);
    StoreLE<std::uint32_t>(&to[to.size() - 4], static_cast<std::uint32_t>(number));
}

// The length in front keeps neighbouring inputs apart: "ab", "c" and "a", "bc" give different
// messages. An empty input still adds its four bytes of length.
void AppendSized(SecretBytes& to, std::span<const std::byte> bytes) {
    AppendNumber(to, bytes.size());
    to.insert(to.end(), bytes.begin(), bytes.end());
}

// BLAKE2b for results of any length: a chain of digests, of each of which the first half counts.
void HashToLength(std::span<const std::byte> message, std::span<std::byte> result) {
    SecretBytes input;
    // This is the full length, taken before the loop shrinks `result`, so a shorter result is not
    // the beginning of a longer one.
    AppendNumber(input, result.size());
    input.insert(input.end(), message.begin(), message.end());
    THash_Blake2b hash;
    Secret<std::array<std::byte, 64>> digest;
    // Stops at 64 bytes or fewer, which the last digest fills completely. A block of 1024 bytes
    // takes 30 halves of 32 bytes and a last digest of 64.
    while (result.size() > 64) {
        hash.ComputeHash(input, digest);
        std::copy_n(digest.begin(), 32, result.begin());
        result = result.subspan(32);
        input.assign(digest.begin(), digest.end());
    }
    hash.SetHashSize(result.size());
    hash.ComputeHash(input, result);
}

// The mixing of BLAKE2b, with a product added to each sum.
void Mix(std::uint64_t& a, std::uint64_t& b, std::uint64_t& c, std::uint64_t& d) {
    const auto add = [](std::uint64_t x, std::uint64_t y) {
        // The low halves are widened before multiplying, as their product needs 64 bits. The sum
        // wraps modulo 2^64.
        return x + y + 2 * std::uint64_t{static_cast<std::uint32_t>(x)} * static_cast<std::uint32_t>(y);
    };
    a = add(a, b);
    d = std::rotr(d ^ a, 32);
    c = add(c, d);
    b = std::rotr(b ^ c, 24);
    a = add(a, b);
    d = std::rotr(d ^ a, 16);
    c = add(c, d);
    b = std::rotr(b ^ c, 63);
}

// Sixteen words as a square of four: first its columns, then its diagonals. `at` says where each of them is.
template <class Place> void MixSquare(Block& block, Place at) {
    for (int i = 0; i < 4; ++i) Mix(block[at(i)], block[at(i + 4)], block[at(i + 8)], block[at(i + 12)]);
    for (int i = 0; i < 4; ++i)
        Mix(block[at(i)], block[at((i + 1) % 4 + 4)], block[at((i + 2) % 4 + 8)], block[at((i + 3) % 4 + 12)]);
}

void Xor(Block& to, const Block& from) {
    for (std::size_t i = 0; i < to.size(); ++i) to[i] ^= from[i];
}

// The compression of two blocks: their XOR, mixed by rows and then by columns of pairs, and the XOR again.
void Compress(const Block& x, const Block& y, Block& result) {
    // `result` must not be the same block as `y`, which this assignment would overwrite before it
    // is used.
    result = x;
    Xor(result, y);
    Secret<Block> mixed = result;
    for (int row = 0; row < 8; ++row) MixSquare(mixed, [=](int i) { return 16 * row + i; });
    // A column is two words wide: column 0 takes words 0, 1, 16, 17, 32, 33 and so on.
    for (int column = 0; column < 8; ++column) MixSquare(mixed, [=](int i) { return 16 * (i / 2) + 2 * column + i % 2; });
    Xor(result, mixed);
}

class Memory {
public:
    // Memory is rounded down to four equal segments per lane: 100 blocks in 3 lanes give segments
    // of 8, lanes of 32 and 96 blocks in use. The limits checked in Argon2 ensure segments of at
    // least two blocks, which the two starting blocks need. `parameters` is kept by reference and
    // must outlive this object.
    Memory(const Argon2Parameters& parameters, std::span<const std::byte> seed)
        : parameters_(parameters),
          segment_(parameters.Memory / (Slices * parameters.Lanes)),
          lane_(Slices * segment_),
          blocks_(std::size_t{lane_} * parameters.Lanes) {
        SecretBytes numbered(seed.begin(), seed.end());
        numbered.resize(seed.size() + 8);
        for (std::uint32_t lane = 0; lane < parameters.Lanes; ++lane) {
            // Behind the seed stands the index of the block, then the lane, so each starting block
            // has its own input.
            StoreLE<std::uint32_t>(&numbered[seed.size() + 4], lane);
            for (std::uint32_t i = 0; i < 2; ++i) {
                StoreLE<std::uint32_t>(&numbered[seed.size()], i);
                HashToLength(numbered, std::as_writable_bytes(std::span(At(lane, i))));
            }
        }
    }

    void Fill() {
        for (std::uint32_t pass = 0; pass < parameters_.Passes; ++pass)
            for (std::uint32_t slice = 0; slice < Slices; ++slice)
                for (std::uint32_t lane = 0; lane < parameters_.Lanes; ++lane) FillSegment(pass, slice, lane);
    }

    Secret<Block> XorOfLastBlocks() {
        Secret<Block> sum;
        for (std::uint32_t lane = 0; lane < parameters_.Lanes; ++lane) Xor(sum, At(lane, lane_ - 1));
        return sum;
    }

private:
    Block& At(std::uint32_t lane, std::uint32_t index) { return blocks_[std::size_t{lane} * lane_ + index]; }

    void FillSegment(std::uint32_t pass, std::uint32_t slice, std::uint32_t lane) {
        // Blind segments choose their references from a counter instead of from memory contents,
        // so the access pattern does not depend on the password. Argon2id does this for the first
        // half of the first pass.
        const bool isBlind = parameters_.Type == Argon2Type::Argon2i ||
                             (parameters_.Type == Argon2Type::Argon2id && pass == 0 && slice < Slices / 2);
        Block input{pass, lane, slice, blocks_.size(), parameters_.Passes, static_cast<std::uint64_t>(parameters_.Type)};
        Block addresses;
        const std::uint32_t first = pass == 0 && slice == 0 ? 2 : 0;
        for (std::uint32_t i = first; i < segment_; ++i) {
            const std::uint32_t index = slice * segment_ + i;
            // Index 0 occurs only from the second pass on, as the first starts at 2; its
            // predecessor is the end of the lane.
            const Block& previous = At(lane, index == 0 ? lane_ - 1 : index - 1);
            // One address block serves 128 positions. The very first segment starts at 2, so it
            // needs the second condition to get its addresses, and the first two of them go
            // unused.
            if (isBlind && (i % AddressesPerBlock == 0 || i == first)) {
                ++input[6];
                Compress({}, input, addresses);
                // The copy is needed because Compress writes its result before it reads the second
                // block.
                Compress({}, Block(addresses), addresses);
            }
            const std::uint64_t random = isBlind ? addresses[i % AddressesPerBlock] : previous[0];
            const Block& reference = FindReference(pass, slice, lane, i, random);
            Block& current = At(lane, index);
            if (pass == 0) {
                Compress(previous, reference, current);
            } else {
                // Later passes XOR into the old contents, so the new block is computed aside to
                // keep them until then.
                Secret<Block> next;
                Compress(previous, reference, next);
                Xor(current, next);
            }
        }
    }

    // One of the blocks that are finished and not about to be written by another lane, the nearest ones the most likely.
    const Block& FindReference(std::uint32_t pass, std::uint32_t slice, std::uint32_t lane, std::uint32_t i,
                               std::uint64_t random) {
        const bool isFirst = pass == 0 && slice == 0;
        const std::uint32_t other = isFirst ? lane : static_cast<std::uint32_t>((random >> 32) % parameters_.Lanes);
        std::uint32_t count = pass == 0 ? slice * segment_ : lane_ - segment_;
        if (other == lane) {
            // Adds the finished blocks of this segment except the previous one, which goes into
            // the compression anyway. For i = 0 the unsigned sum wraps and takes one off, because
            // the previous block then ends the segment before.
            count += i - 1;
        } else if (i == 0) {
            --count;
        }
        const std::uint64_t low = static_cast<std::uint32_t>(random), square = low * low >> 32;
        // Squaring favours recent blocks. With count 100, low = 0 gives position 99, the newest;
        // low = 2^31 gives 99 - 25 = 74; the largest low gives 0.
        const std::uint64_t position = count - 1 - (count * square >> 32);
        // In later passes the oldest block that counts lies right behind the current segment. With
        // segments of 8, slice 1 and i = 3 in the own lane, count is 26 and start 16, so the
        // newest choice is (16 + 25) % 32 = 9, two before the current 11.
        const std::uint32_t start = pass == 0 || slice == Slices - 1 ? 0 : (slice + 1) * segment_;
        return At(other, static_cast<std::uint32_t>((start + position) % lane_));
    }

    const Argon2Parameters& parameters_;
    std::uint32_t segment_, lane_;  // their lengths in blocks
    std::vector<Block, WipingAllocator<Block>> blocks_;
};

}  // namespace

SecretBytes Argon2(const Argon2Parameters& parameters, std::span<const std::byte> password, std::span<const std::byte> salt,
                   std::size_t size, std::span<const std::byte> secret, std::span<const std::byte> associatedData) {
    constexpr std::uint32_t MaxMemory = 1 << 21, MaxLanes = (1 << 24) - 1;
    // Must come before Memory is built, which divides by the number of lanes. At least eight
    // blocks per lane make two per segment, so FindReference has a candidate from the start.
    if (parameters.Type > Argon2Type::Argon2id || parameters.Passes == 0 || parameters.Lanes == 0 ||
        parameters.Lanes > MaxLanes || parameters.Memory > MaxMemory || parameters.Memory / 8 < parameters.Lanes || size < 4 ||
        size > MaxMemory)
        throw EQsError(TQsErrorCode::seInvalidInputArgs);

    SecretBytes message;
    // The order of these numbers and of the inputs after them is part of the algorithm; another
    // order gives another key.
    for (const std::size_t number : {std::size_t{parameters.Lanes}, size, std::size_t{parameters.Memory},
                                     std::size_t{parameters.Passes}, std::size_t{Version}, std::size_t(parameters.Type)})
        AppendNumber(message, number);
    for (const auto bytes : {password, salt, secret, associatedData}) AppendSized(message, bytes);
    Secret<std::array<std::byte, 64>> seed;
    THash_Blake2b().ComputeHash(message, seed);

    Memory memory(parameters, seed);
    memory.Fill();
    const Secret<Block> last = memory.XorOfLastBlocks();
    SecretBytes key(size);
    HashToLength(std::as_bytes(std::span(last)), key);
    return key;
}
