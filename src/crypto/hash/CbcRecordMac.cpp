/*
 * Finds where the content of a decrypted record ends and whether padding and HMAC are right, with
 * work that depends on the record's length and not on its padding byte. CheckCbcRecord picks the
 * hash and builds a RecordMac, which absorbs the key's two pads. Check then asks CheckPadding for
 * the padding, has Compute hash the content, and gathers the received MAC from the places where it
 * could begin. Whatever depends on the padding is carried as masks until one verdict at the end.
 */
#include "crypto/hash/CbcRecordMac.h"

#include "crypto/QsError.h"
#include "crypto/hash/Hash.h"

namespace {

// The two bytes between the header sizes are the length of the content, which Check fills in
// itself.
constexpr std::size_t HeaderSize = 11, MacHeaderSize = 13, MaxPadding = 255;

// The padding of a record, which is 0 when what the record says cannot be true.
struct Padding {
    std::size_t Size;
    // Covers both the claimed length and the padding bytes, while Size becomes 0 only for a length
    // that does not fit.
    std::uint64_t IsRight;  // a mask
};

// `most` is how long the padding could be beside MAC and its own length.
Padding CheckPadding(std::span<const std::byte> record, std::size_t most) {
    const auto claimed = std::to_integer<std::size_t>(record.back());
    const std::uint64_t fits = MaskIfLess(claimed, most + 1);
    std::uint64_t difference = 0;
    // The number of bytes read follows from the record's size, not from the claim; the second
    // bound keeps the index from passing the first byte.
    for (std::size_t i = 1; i <= std::min(MaxPadding, record.size() - 1); ++i) {
        const auto byte = std::to_integer<std::size_t>(record[record.size() - 1 - i]);
        // Bytes farther from the end than the claim are read too, but masked out.
        difference |= (byte ^ claimed) & MaskIfLess(i, claimed + 1);
    }
    // A claim that is too long turns into 0, so the caller's arithmetic stays in range and the MAC
    // is still computed.
    return {claimed & fits, fits & MaskIfEqual(difference, 0)};
}

template <class Traits> class RecordMac {
    using Hash = MerkleDamgard<Traits>;
    using State = typename Hash::State;
    static constexpr std::size_t BlockLength = Hash::BlockLength, Size = Hash::DigestLength;
    using Digest = Secret<std::array<std::byte, Size>>;

public:
    explicit RecordMac(std::span<const std::byte> key) {
        Secret<std::array<std::byte, BlockLength>> pad;
        // A longer key is refused here, not hashed down as THMAC does.
        if (key.size() > pad.size()) throw EQsError(TQsErrorCode::seInvalidInputArgs);
        std::ranges::copy(key, pad.begin());
        for (std::byte& byte : pad) byte ^= std::byte{0x36};
        Traits::Compress(inner_, pad.data(), 1);
        // One XOR takes the inner mask off and puts the outer one on.
        for (std::byte& byte : pad) byte ^= std::byte{0x36 ^ 0x5C};
        Traits::Compress(outer_, pad.data(), 1);
    }

    std::optional<std::size_t> Check(std::span<const std::byte> header, std::span<const std::byte> record) {
        // This early return depends only on lengths. It also keeps the subtraction below from
        // wrapping.
        if (record.size() < Size + 1 || header.size() != HeaderSize) return {};
        // Content can end between these two. A record of 320 bytes under SHA-1 gives most = 299
        // and least = 44, which makes 256 possible ends.
        const std::size_t most = record.size() - Size - 1, least = most - std::min(most, MaxPadding);
        const Padding padding = CheckPadding(record, most);
        // With 64 bytes under SHA-1, most is 43, and a padding byte of 11 puts the end of the
        // content at 32.
        const std::size_t content = most - padding.Size;

        SecretBytes message(header.begin(), header.end());
        message.resize(MacHeaderSize);
        StoreBE<std::uint16_t>(&message[HeaderSize], static_cast<std::uint16_t>(content));
        // This may take in bytes of MAC and padding; Compute masks out what lies behind the
        // content.
        message.insert(message.end(), record.begin(), record.begin() + static_cast<std::ptrdiff_t>(most));
        const Digest expected = Compute(message, MacHeaderSize + least, MacHeaderSize + content);

        // The MAC may begin at many places; all of them are read.
        Digest mac;
        for (std::size_t start = least; start <= most; ++start) {
            const auto mask = static_cast<std::byte>(MaskIfEqual(start, content));
            for (std::size_t i = 0; i < Size; ++i) mac[i] |= record[start + i] & mask;
        }
        const auto difference = static_cast<std::uint64_t>(ConstantTimeCompare(mac, expected));
        // The two results are joined before the only branch on them, so a wrong padding and a
        // wrong MAC take the same way out.
        if ((padding.IsRight & MaskIfEqual(difference, 0)) == 0) return {};
        return content;
    }

private:
    // Of the first `size` bytes of a message, a secret number that is at least `least`.
    Digest Compute(SecretBytes& message, std::size_t least, std::size_t size) const {
        // These blocks hold content whatever the padding is, so they are hashed in one call
        // without masks.
        const std::size_t wholeBlocks = least / BlockLength;
        const std::size_t blocks = (message.size() + Hash::LengthField) / BlockLength + 1;
        // The block in which the length field ends. With 64-byte blocks and a field of 8 bytes, a
        // size of 55 still ends in block 0, but 56 needs block 1.
        const std::size_t lastBlock = (size + Hash::LengthField) / BlockLength;
        message.resize(blocks * BlockLength);
        Secret<State> state = inner_, result;
        std::ranges::fill(result, 0);
        Traits::Compress(state, message.data(), wholeBlocks);

        // Behind the end comes what ends a message, at a place that nobody learns; so a few blocks more are hashed than it has.
        Secret<std::array<std::byte, BlockLength>> length;
        // The key's pad was hashed as one block in front, so it counts in the length.
        Hash::StoreLength(length.data(), BlockLength + size);
        for (std::size_t block = wholeBlocks; block < blocks; ++block) {
            std::byte* bytes = &message[block * BlockLength];
            const std::uint64_t isLast = MaskIfEqual(block, lastBlock);
            for (std::size_t i = 0; i < BlockLength; ++i) {
                const std::size_t place = block * BlockLength + i;
                // For each byte: keep it in front of the end, set 0x80 at the end, clear it
                // behind, and lay the length over the last block.
                bytes[i] &= static_cast<std::byte>(MaskIfLess(place, size));
                bytes[i] |= static_cast<std::byte>(MaskIfEqual(place, size) & 0x80);
                bytes[i] |= length[i] & static_cast<std::byte>(isLast);
            }
            Traits::Compress(state, bytes, 1);
            // Every block's state is read, but only that of the last block gets through the mask
            // into result, which started at zero.
            for (std::size_t i = 0; i < state.size(); ++i) result[i] |= state[i] & static_cast<typename Traits::Word>(isLast);
        }

        Digest digest;
        Hash::StoreDigest(digest.data(), result);
        // Goes on from the state after the outer pad, with that one block already counted.
        Hash outer(outer_, BlockLength);
        std::ranges::copy(outer.TransformFinalBlock(digest), digest.begin());
        return digest;
    }

    // The states after one block of key and pad each. Compute works on copies, so they stay as the
    // constructor left them.
    Secret<State> inner_ = Traits::Initial, outer_ = Traits::Initial;
};

}  // namespace

std::optional<std::size_t> CheckCbcRecord(TQsHashAlgorithm hash, std::span<const std::byte> macKey,
                                          std::span<const std::byte> header, std::span<const std::byte> record) {
    switch (hash) {
        case TQsHashAlgorithm::haMD5:
            return RecordMac<Md5Traits>(macKey).Check(header, record);
        case TQsHashAlgorithm::haSHA1:
            return RecordMac<Sha1Traits>(macKey).Check(header, record);
        case TQsHashAlgorithm::haSHA2_256:
            return RecordMac<Sha256Traits>(macKey).Check(header, record);
        case TQsHashAlgorithm::haSHA2_384:
            return RecordMac<Sha384Traits>(macKey).Check(header, record);
        default:
            throw EQsError(TQsErrorCode::seInvalidHashAlgorithm);
    }
}
