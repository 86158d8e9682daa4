/*
 * Encrypts and decrypts blocks with AES and computes the GHASH sum of GCM, by tables built at
 * compile time or by calls to AesHardware. SetupKey has to come first: it makes the round keys of
 * both directions and, with them, what GHASH multiplies by. For a GCM message, StartFromIV
 * prepares the counter block, BeginMessage encrypts it into tag_ and hashes the additional data,
 * and FinishMessage adds the lengths and the sum. An object keeps to tables or hardware for life,
 * since each way has its GHASH values in a different member.
 */
#include "crypto/cipher/Aes.h"

#include <bit>

namespace {

// Multiplication in the field of AES.
constexpr std::uint8_t Multiply(std::uint8_t a, std::uint8_t b) {
    std::uint8_t product = 0;
    for (; b != 0; b >>= 1) {
        if (b & 1) product ^= a;
        a = static_cast<std::uint8_t>(a << 1 ^ (a & 0x80 ? 0x1b : 0));
    }
    return product;
}

using Table = std::array<std::uint8_t, 256>;

constexpr Table MakeSBox() {
    Table box{};
    // p runs through all elements but 0, q through their inverses.
    std::uint8_t p = 1, q = 1;
    // Powers of 3 reach all 255 elements before they return to 1, and 0xf6 is the inverse of 3.
    // The first pass stores box[3] = 0x7b, from q = 0xf6. The test comes last because p also
    // starts at 1.
    do {
        p = Multiply(p, 3);
        q = Multiply(q, 0xf6);
        box[p] = static_cast<std::uint8_t>(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4) ^ 0x63);
    } while (p != 1);
    box[0] = 0x63;
    return box;
}

constexpr Table SBox = MakeSBox();

constexpr Table InverseSBox = [] {
    Table box{};
    for (int i = 0; i < 256; ++i) box[SBox[i]] = static_cast<std::uint8_t>(i);
    return box;
}();

// A round in four look-ups a column: substitution and column mixing of one byte in each row.
struct RoundTables {
    std::array<std::array<std::uint32_t, 256>, 4> Mixed;
    const Table& Substituted;
};

constexpr RoundTables MakeTables(const Table& box, std::array<std::uint8_t, 4> column) {
    RoundTables tables{{}, box};
    for (int i = 0; i < 256; ++i) {
        std::uint32_t mixed = 0;
        // Row 0 goes into the lowest byte. For i = 0 with SBox the word is 0xa56363c6: 2 times
        // 0x63 at the bottom, 3 times 0x63 at the top.
        for (int row = 0; row < 4; ++row) mixed |= std::uint32_t{Multiply(box[i], column[row])} << 8 * row;
        // A byte from another row meets the same factors turned by as many places, so the table of
        // row 1 holds 0x6363c6a5 there.
        for (int row = 0; row < 4; ++row) tables.Mixed[row][i] = std::rotl(mixed, 8 * row);
    }
    return tables;
}

constexpr RoundTables EncryptTables = MakeTables(SBox, {2, 1, 1, 3});
constexpr RoundTables DecryptTables = MakeTables(InverseSBox, {14, 9, 13, 11});

std::uint8_t ByteOf(std::uint32_t word, int row) { return static_cast<std::uint8_t>(word >> 8 * row); }

// Row r of a column comes from r * Shift columns further on: 1 encrypts, 3 decrypts.
template <int Shift> void CryptBlock(const RoundTables& tables, const AesKeys::RoundKeys& keys, int rounds, std::byte* block) {
    const std::uint32_t* key = keys.data();
    std::array<std::uint32_t, 4> columns;
    std::memcpy(columns.data(), block, 16);
    for (auto& column : columns) column ^= *key++;

    for (int round = 1; round < rounds; ++round) {
        // Each new column takes bytes from all four old ones, so these have to be kept until the
        // round is done.
        const auto before = columns;
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
            columns[i] = *key++;
#pragma GCC unroll 4
            for (int row = 0; row < 4; ++row) columns[i] ^= tables.Mixed[row][ByteOf(before[(i + row * Shift) % 4], row)];
        }
    }

    const auto before = columns;
    for (int i = 0; i < 4; ++i) {
        columns[i] = *key++;
        for (int row = 0; row < 4; ++row)
            columns[i] ^= std::uint32_t{tables.Substituted[ByteOf(before[(i + row * Shift) % 4], row)]} << 8 * row;
    }
    std::memcpy(block, columns.data(), 16);
}

// Four elements of the field at once, one in each byte, without branches and tables: what the expansion of a key looks up would
// tell others on the same machine what the key is.
std::uint32_t DoubleWord(std::uint32_t a) { return (a & 0x7f7f7f7f) << 1 ^ (a >> 7 & 0x01010101) * 0x1b; }
std::uint32_t MultiplyWords(std::uint32_t a, std::uint32_t b) {
    std::uint32_t product = 0;
#pragma GCC unroll 8
    for (int bit = 0; bit < 8; ++bit) {
        // The product with 255 turns a set bit into a mask for its whole byte, 0x01 into 0xff,
        // with no carry into the next.
        product ^= a & (b >> bit & 0x01010101) * 255;
        a = DoubleWord(a);
    }
    return product;
}

std::uint32_t SubstituteWord(std::uint32_t word) {
    // Its 254th power is the inverse, and 0 stays 0.
    std::uint32_t power = word, inverse = 0x01010101;
    // Squaring seven times gives the powers 2, 4, 8 up to 128, whose exponents add up to 254.
    for (int i = 0; i < 7; ++i) {
        power = MultiplyWords(power, power);
        inverse = MultiplyWords(inverse, power);
    }
    std::uint32_t result = inverse ^ 0x63636363;
    for (int bits = 1; bits <= 4; ++bits) {
        // Keeps the shift from carrying bits into the next byte. For bits = 1 the mask is
        // 0x7f7f7f7f, and the top bit of each byte comes round to its bottom.
        const std::uint32_t kept = 0x01010101 * (0xff >> bits);
        result ^= (inverse & kept) << bits | (inverse & ~kept) >> (8 - bits);
    }
    return result;
}

// The inverse of the column mixing: 14, 9, 13 and 11 times the column, each turned one byte further.
std::uint32_t UnmixColumn(std::uint32_t column) {
    const std::uint32_t twice = DoubleWord(column), fourTimes = DoubleWord(twice), eightTimes = DoubleWord(fourTimes);
    const std::uint32_t nineTimes = eightTimes ^ column;
    return (eightTimes ^ fourTimes ^ twice) ^ std::rotl(nineTimes, 8) ^ std::rotl(nineTimes ^ fourTimes, 16) ^
           std::rotl(nineTimes ^ twice, 24);
}

void ExpandKey(std::span<const std::byte> key, AesKeys& keys) {
    const std::size_t keyWords = key.size() / 4;
    // 16, 24 and 32 bytes give 10, 12 and 14 rounds, hence 44, 52 and 60 words.
    keys.Rounds = static_cast<int>(keyWords) + 6;
    const std::size_t words = 4 * (keys.Rounds + 1);

    auto& encrypt = keys.Encrypt;
    std::memcpy(encrypt.data(), key.data(), key.size());
    std::uint8_t roundConstant = 1;
    for (std::size_t i = keyWords; i < words; ++i) {
        std::uint32_t word = encrypt[i - 1];
        if (i % keyWords == 0) {
            // The first byte of a column is the lowest of its word, so turning right by 8 brings
            // the second byte to the front; the round constant goes into the first.
            word = SubstituteWord(std::rotr(word, 8)) ^ roundConstant;
            roundConstant = Multiply(roundConstant, 2);
        } else if (keyWords == 8 && i % 8 == 4) {
            word = SubstituteWord(word);
        }
        encrypt[i] = encrypt[i - keyWords] ^ word;
    }

    // The same backwards, the inner round keys with their columns unmixed.
    for (std::size_t i = 0; i < words; ++i) {
        // Turns the order of the round keys but keeps the four words of each: of 44 words, i = 0
        // takes word 40 and i = 5 takes word 37.
        std::uint32_t word = encrypt[words - 4 - i / 4 * 4 + i % 4];
        // The decryption tables unmix the state before the key is added, so the key has to be
        // unmixed as well. The first and the last are added without mixing.
        if (i >= 4 && i < words - 4) word = UnmixColumn(word);
        keys.Decrypt[i] = word;
    }
}

// In GHASH the first bit of a block is the coefficient of 1, so that a shift to the right multiplies by x.
constexpr std::uint64_t GHashPolynomial = 0xe100000000000000;

// What the four bits that a shift by four pushes out add to the upper half.
constexpr auto Fallen = [] {
    std::array<std::uint64_t, 16> values{};
    for (std::uint64_t bits = 0; bits < 16; ++bits) {
        std::uint64_t high = 0, low = bits;
        for (int i = 0; i < 4; ++i) {
            const bool out = low & 1;
            low >>= 1;
            high = high >> 1 ^ (out ? GHashPolynomial : 0);
        }
        values[bits] = high;
    }
    return values;
}();

}  // namespace

void TCipher_Rijndael::SetupKey(std::span<const std::byte> key) {
    ExpandKey(key, keys_);
    Secret<Block> hashKey;
    // The round keys must be there already, because the hash key comes out of the cipher itself.
    EncryptBlocks(hashKey);
    InitGHash(hashKey);
}

void TCipher_Rijndael::EncryptBlocks(std::span<std::byte> blocks) {
    if (useHardware_) return AesHardware::EncryptBlocks(keys_, blocks.data(), blocks.size() / 16);
    for (std::size_t i = 0; i < blocks.size(); i += 16) CryptBlock<1>(EncryptTables, keys_.Encrypt, keys_.Rounds, &blocks[i]);
}

void TCipher_Rijndael::DecryptBlocks(std::span<std::byte> blocks) {
    if (useHardware_) return AesHardware::DecryptBlocks(keys_, blocks.data(), blocks.size() / 16);
    for (std::size_t i = 0; i < blocks.size(); i += 16) CryptBlock<3>(DecryptTables, keys_.Decrypt, keys_.Rounds, &blocks[i]);
}

void TCipher_Rijndael::EncryptChained(std::span<std::byte> blocks) {
    if (!useHardware_) return TSymmetricAlgorithm::EncryptChained(blocks);
    AesHardware::EncryptChained(keys_, register_.data(), blocks.data(), blocks.size() / 16);
}

void TCipher_Rijndael::XorKeyStream(std::span<std::byte> data) {
    while (useHardware_ && data.size() >= 16) {
        // In runs that end where the last four bytes of the counter overflow.
        const std::uint32_t low = LoadBE<std::uint32_t>(&register_[12]);
        // The hardware counts in 32 bits without a carry. With low = 0xfffffffe, at most two
        // blocks go in this run.
        const std::size_t count = std::min<std::size_t>(data.size() / 16, (std::uint64_t{1} << 32) - low);
        AesHardware::XorKeyStream(keys_, register_.data(), data.data(), count);
        // Puts the counter of the last block used into the register, so that the step beyond it,
        // overflow included, is left to NextCounter.
        StoreBE<std::uint32_t>(&register_[12], static_cast<std::uint32_t>(low + count - 1));
        NextCounter();
        data = data.subspan(16 * count);
    }
    TSymmetricAlgorithm::XorKeyStream(data);
}

// The counter block before the first of the data: the nonce and a 1, or the hash of a nonce of unusual length.
void TCipher_Rijndael::StartFromIV(std::span<const std::byte> iv) {
    TSymmetricAlgorithm::StartFromIV(iv);
    if (GetMode() != TCipherMode::cmGCM) return;
    if (iv.size() == 12) {
        iv_[15] = std::byte{1};
    } else {
        // GHash needs the values made by SetupKey; the case of 12 bytes does without a key.
        CheckKeySet();
        sum_.fill(std::byte{0});
        GHash(iv_.data(), 1);
        GHashLengths(0, iv.size());
        std::ranges::copy(sum_, iv_.begin());
    }
}

void TCipher_Rijndael::BeginMessage() {
    // The first counter block is encrypted for the tag alone; the data begin with the one after
    // it. FinishMessage later adds the sum to what tag_ holds.
    register_ = iv_;
    std::copy_n(iv_.begin(), TagSize, tag_.begin());
    EncryptBlocks(tag_);
    NextCounter();
    sum_.fill(std::byte{0});
    Authenticate(aad_);
}

void TCipher_Rijndael::Authenticate(std::span<const std::byte> data) {
    const std::size_t whole = data.size() / 16;
    GHash(data.data(), whole);
    if (const auto rest = data.subspan(16 * whole); !rest.empty()) {
        // Zeros fill the last block, so 20 bytes hash as two blocks. A call with a partial block
        // therefore has to be the last for its part of the message.
        Block last{};
        std::ranges::copy(rest, last.begin());
        GHash(last.data(), 1);
    }
}

void TCipher_Rijndael::FinishMessage(std::size_t dataSize) {
    GHashLengths(aad_.size(), dataSize);
    XorBytes(tag_.data(), sum_);
}

void TCipher_Rijndael::GHashLengths(std::uint64_t aadSize, std::uint64_t dataSize) {
    Block lengths;
    // Lengths count in bits, high byte first: 20 bytes are stored as 160.
    StoreBE<std::uint64_t>(&lengths[0], aadSize * 8);
    StoreBE<std::uint64_t>(&lengths[8], dataSize * 8);
    GHash(lengths.data(), 1);
}

void TCipher_Rijndael::InitGHash(const Block& hashKey) {
    if (useHardware_) return AesHardware::InitGHash(hashKey.data(), powers_);
    auto& multiples = table_.Values;
    multiples[0] = {0, 0};
    // The highest of the four bits is the coefficient of 1, so entry 8 is the hash key itself, and
    // 4, 2 and 1 are its products with x, x^2 and x^3.
    multiples[8] = {LoadBE<std::uint64_t>(&hashKey[0]), LoadBE<std::uint64_t>(&hashKey[8])};
    for (int i = 4; i > 0; i /= 2) {
        const auto [high, low] = multiples[2 * i];
        multiples[i] = {high >> 1 ^ (low & 1 ? GHashPolynomial : 0), low >> 1 | high << 63};
    }
    for (int i = 2; i < 16; i *= 2)
        for (int j = 1; j < i; ++j) multiples[i + j] = {multiples[i][0] ^ multiples[j][0], multiples[i][1] ^ multiples[j][1]};
}

void TCipher_Rijndael::GHash(const std::byte* data, std::size_t count) {
    if (useHardware_) return AesHardware::GHash(powers_, sum_.data(), data, count);
    for (; count > 0; --count, data += 16) {
        XorBytes(sum_.data(), {data, 16});
        std::uint64_t high = 0, low = 0;
        // From the highest power down: the last byte first, and its lower four bits before the
        // upper. Each step multiplies the sum so far by x^4 and adds the next table entry.
        for (int i = 15; i >= 0; --i) {
            const auto byte = std::to_integer<unsigned>(sum_[i]);
            for (unsigned four : {byte & 15, byte >> 4}) {
                const std::uint64_t fallen = Fallen[low & 15];
                low = (low >> 4 | high << 60) ^ table_.Values[four][1];
                high = high >> 4 ^ fallen ^ table_.Values[four][0];
            }
        }
        StoreBE<std::uint64_t>(&sum_[0], high);
        StoreBE<std::uint64_t>(&sum_[8], low);
    }
}
