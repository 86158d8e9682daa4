/*
 * Builds decrypted CBC records as TLS lays them out, content, MAC and padding, and gives them to
 * CheckCbcRecord. An intact record must yield the length of its content, and a changed or
 * impossible one an empty result. No encryption takes part, so record lengths need not be
 * multiples of a cipher block.
 */
#include "crypto/hash/CbcRecordMac.h"

#include "Reference.h"
#include "crypto/CipherFactory.h"
#include "crypto/QsError.h"

namespace {

using enum TQsHashAlgorithm;

struct Record {
    // Members are initialised in the order of declaration: Hash first, since the length of Key
    // depends on it, and Data last, filled here.
    Record(TQsHashAlgorithm hash, std::size_t size, std::size_t padding) : Hash(hash) {
        const Bytes content = RandomBytes(size);
        Bytes covered = Header;
        // The MAC covers the 11 header bytes and then the content length in two bytes, high one
        // first: 16384 becomes 0x40, 0x00.
        covered.push_back(static_cast<std::byte>(size >> 8));
        covered.push_back(static_cast<std::byte>(size));
        covered.insert(covered.end(), content.begin(), content.end());
        const Bytes mac = THMAC(*CipherFactory::CreateHash(hash), Key).ComputeHash(covered);
        Data = content;
        Data.insert(Data.end(), mac.begin(), mac.end());
        // Padding of n means n + 1 bytes that each hold n, so even padding 0 adds one byte.
        Data.insert(Data.end(), padding + 1, static_cast<std::byte>(padding));
    }
    std::optional<std::size_t> Check() const { return CheckCbcRecord(Hash, Key, Header, Data); }

    TQsHashAlgorithm Hash;
    Bytes Key = RandomBytes(CipherFactory::GetHashSize(Hash)), Header = RandomBytes(11), Data;
};

}  // namespace

TEST(CbcRecordMac, FindsTheContentBehindAnyPadding) {
    for (const TQsHashAlgorithm hash : {haMD5, haSHA1, haSHA2_256, haSHA2_384}) {
        // Going one by one up to 140 puts the end of the content at each offset within a 64-byte
        // and a 128-byte hash block.
        for (std::size_t size = 0; size < 300; size += size < 140 ? 1 : 13)
            for (const std::size_t padding : {std::size_t{0}, std::size_t{1}, size * 7 % 256, std::size_t{255}})
                ASSERT_EQ(Record(hash, size, padding).Check(), size) << padding;
        for (const std::size_t size : {1000, 16384}) EXPECT_EQ(Record(hash, size, size % 16).Check(), size);
    }
    EXPECT_THROW(Record(haSHA2_512, 5, 5).Check(), EQsError);
}

TEST(CbcRecordMac, RefusesEveryChange) {
    for (const TQsHashAlgorithm hash : {haSHA1, haSHA2_384}) {
        for (const std::size_t padding : {0, 11, 255}) {
            Record record(hash, 70, padding);
            for (std::size_t place = 0; place < record.Data.size(); ++place) {
                for (const auto bit : {std::byte{1}, std::byte{0x80}}) {
                    record.Data[place] ^= bit;
                    EXPECT_FALSE(record.Check()) << place;
                    record.Data[place] ^= bit;
                }
            }
            // Shows that all flips were undone, so the refusal that follows comes from the header
            // alone.
            EXPECT_EQ(record.Check(), 70u);
            record.Header[7] ^= std::byte{1};
            EXPECT_FALSE(record.Check());
        }
    }
    // Too short for a MAC, and padding that claims more than there is.
    Record record(haSHA1, 3, 4);
    // With a 20-byte MAC and one padding byte, 21 is the shortest possible record. At 21 and 22 a
    // last byte of 0 leaves room for a MAC, which is then wrong.
    for (const std::size_t size : {0, 1, 20, 21, 22}) {
        for (const std::byte last : {std::byte{0}, std::byte{1}, std::byte{255}}) {
            record.Data.assign(size, last);
            EXPECT_FALSE(record.Check()) << size;
        }
    }
}
