/*
 * Encrypts and decrypts blocks of eight bytes with Blowfish and expands its keys, with a salt if
 * wanted. MixKey xors the key into P, then overwrites P and the S-boxes with output of the very
 * cipher whose state is changing. CryptBlocks uses the finished state in either byte order. The
 * expansion steps of the little-endian form change the same state in place, so their number and
 * order decide the result.
 */
#include "crypto/cipher/Blowfish.h"

#include "crypto/QsError.h"
#include "crypto/cipher/CipherTables.h"

namespace {

std::uint32_t Mix(const BlowfishState& state, std::uint32_t half) {
    // The sums wrap at 32 bits. Addition and xor do not commute with each other, so the order of
    // the four boxes matters.
    return ((state.S[0][half >> 24] + state.S[1][half >> 16 & 255]) ^ state.S[2][half >> 8 & 255]) + state.S[3][half & 255];
}

void EncryptHalves(const BlowfishState& state, std::uint32_t& left, std::uint32_t& right) {
    for (int round = 0; round < 16; round += 2) {
        left ^= state.P[round];
        // Two rounds in one pass: the halves change roles instead of places, and the key of the
        // second round is xored in together with the output of the first.
        right ^= Mix(state, left) ^ state.P[round + 1];
        left ^= Mix(state, right);
    }
    // The exchange comes first, so P[17] goes to what was the right half and P[16] to what was the
    // left.
    std::swap(left, right);
    left ^= state.P[17];
    right ^= state.P[16];
}

void DecryptHalves(const BlowfishState& state, std::uint32_t& left, std::uint32_t& right) {
    // The same network with P read from 17 down to 2 in the loop; P[0] and P[1] are left for the
    // end.
    for (int round = 17; round > 1; round -= 2) {
        left ^= state.P[round];
        right ^= Mix(state, left) ^ state.P[round - 1];
        left ^= Mix(state, right);
    }
    std::swap(left, right);
    left ^= state.P[0];
    right ^= state.P[1];
}

// Big-endian words of a byte string that is read round and round.
class CyclicWords {
public:
    explicit CyclicWords(std::span<const std::byte> bytes) : bytes_(bytes) {}

    std::uint32_t Next() {
        // Words of zero change nothing when xored in, so an empty salt makes MixKey the plain key
        // expansion.
        if (bytes_.empty()) return 0;
        std::uint32_t word = 0;
        for (int i = 0; i < 4; ++i) {
            word = word << 8 | std::to_integer<std::uint32_t>(bytes_[position_]);
            // The position runs on between calls: five bytes give the words 0 1 2 3, then 4 0 1 2,
            // then 3 4 0 1.
            position_ = (position_ + 1) % bytes_.size();
        }
        return word;
    }

private:
    std::span<const std::byte> bytes_;
    std::size_t position_ = 0;
};

using Crypt = void (*)(const BlowfishState& state, std::uint32_t& left, std::uint32_t& right);

template <Crypt CryptHalves> void CryptBlocks(const BlowfishState& state, bool bigEndian, std::span<std::byte> blocks) {
    // The size has to be a multiple of 8, or the last block would reach past the end.
    for (std::size_t i = 0; i < blocks.size(); i += 8) {
        std::byte* block = &blocks[i];
        std::uint32_t left = bigEndian ? LoadBE<std::uint32_t>(block) : LoadLE<std::uint32_t>(block);
        std::uint32_t right = bigEndian ? LoadBE<std::uint32_t>(block + 4) : LoadLE<std::uint32_t>(block + 4);
        CryptHalves(state, left, right);
        if (bigEndian) {
            StoreBE<std::uint32_t>(block, left);
            StoreBE<std::uint32_t>(block + 4, right);
        } else {
            StoreLE<std::uint32_t>(block, left);
            StoreLE<std::uint32_t>(block + 4, right);
        }
    }
}

}  // namespace

void TCipher_Blowfish::LoadInitialState() {
    const std::uint32_t* digits = PiFraction.data();
    // P takes the first 18 words and the boxes the next 4 * 256, together the 1042 of PiFraction.
    for (auto& word : state_.P) word = *digits++;
    for (auto& box : state_.S)
        for (auto& word : box) word = *digits++;
}

void TCipher_Blowfish::MixKey(std::span<const std::byte> key, std::span<const std::byte> salt) {
    CyclicWords keyWords(key), saltWords(salt);
    for (auto& word : state_.P) word ^= keyWords.Next();

    // Both halves and the salt position run on from P through all the boxes, so each of the 521
    // pairs is the encryption of the pair before it, with the salt xored in.
    std::uint32_t left = 0, right = 0;
    auto fill = [&](auto& words) {
        for (std::size_t i = 0; i < words.size(); i += 2) {
            left ^= saltWords.Next();
            right ^= saltWords.Next();
            // Uses the entries already replaced, so neither the order of the tables nor that
            // within them may change.
            EncryptHalves(state_, left, right);
            words[i] = left;
            words[i + 1] = right;
        }
    };
    fill(state_.P);
    for (auto& box : state_.S) fill(box);
}

void TCipher_Blowfish::SetupKey(std::span<const std::byte> key) {
    LoadInitialState();
    MixKey(key, {});
}

void TCipher_Blowfish::EncryptBlocks(std::span<std::byte> blocks) { CryptBlocks<EncryptHalves>(state_, bigEndian_, blocks); }

void TCipher_Blowfish::DecryptBlocks(std::span<std::byte> blocks) { CryptBlocks<DecryptHalves>(state_, bigEndian_, blocks); }

void TCipher_BlowfishLE::ExpandKey(std::span<const std::byte> key) {
    CheckKeySet();
    // Works on top of the state that is there; loading the initial state here would undo the
    // earlier expansions.
    MixKey(key, {});
}

void TCipher_BlowfishLE::ExpandKeySalted(std::span<const std::byte> key, std::span<const std::byte> salt) {
    if (salt.empty() || salt.size() % 4 != 0) throw Exception("Invalid Initialization Vector");
    // Only the first expansion starts from pi; with a key set, the state is mixed further.
    if (!HasKey()) LoadInitialState();
    MixKey(key, salt);
    MarkKeySet();
}
