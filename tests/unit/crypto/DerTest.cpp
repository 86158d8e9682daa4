/*
 * Compares DER encodings, given as hex, with the values they stand for. Integers, object
 * identifiers and octet strings go both ways, while times, texts and flags are only read. The last
 * test feeds the reader damaged or needlessly long encodings, which must end in EQsError and not
 * in a value.
 */
#include "crypto/Der.h"

#include <gtest/gtest.h>

#include "Reference.h"
#include "crypto/QsError.h"

// The encodings are those of "openssl asn1parse -genstr".
TEST(Der, WritesWhatItReads) {
    // The top bit is the sign: 128 needs a zero byte in front, as 80 alone is -128.
    for (const auto& [text, hex] : {std::pair{"0", "020100"},
                                    {"127", "02017f"},
                                    {"128", "02020080"},
                                    {"-1", "0201ff"},
                                    {"-128", "020180"},
                                    {"-129", "0202ff7f"},
                                    {"65536", "0203010000"}}) {
        EXPECT_EQ(BytesToHex(DerInteger(TBigInteger(text, 10))), hex);
        EXPECT_EQ(DerReader(FromHex(hex)).ReadInteger().ToString(), text);
    }
    // The first two numbers share one: 2.999 becomes 2 * 40 + 999 = 1079 = 8 * 128 + 55, hence 88
    // 37.
    for (const auto& [text, hex] : {std::pair{"1.2.840.113549.1.1.11", "06092a864886f70d01010b"},
                                    {"2.5.4.3", "0603550403"},
                                    {"2.999.1", "0603883701"},
                                    {"1.3.101.112", "06032b6570"}}) {
        EXPECT_EQ(BytesToHex(DerOid(text)), hex);
        EXPECT_EQ(DerReader(FromHex(hex)).ReadOid(), text);
    }
    // Made of a UUID, as organisations without a number of their own do it.
    EXPECT_EQ(DerReader(FromHex("06146983ffffffffffffffffffffffffffffffffff7f")).ReadOid(),
              "2.25.340282366920938463463374607431768211455");
    // 300 is 0x012c and too long for the short form, so 82 announces two bytes of length.
    const Bytes longContent(300);
    EXPECT_EQ(BytesToHex(Der(DerTag::OctetString, longContent)).substr(0, 8), "0482012c");
    EXPECT_EQ(DerReader(Der(DerTag::OctetString, longContent)).Read(DerTag::OctetString).size(), 300u);
}

TEST(Der, ReadsTimesTextsAndFlags) {
    // Two-digit years from 50 on belong to the 1900s, so 49 is 2049 and 50 is 1950, before the
    // epoch. 2050 needs the form with four digits.
    EXPECT_EQ(DerReader(FromHex("170d3439313233313233353935395a")).ReadTime(), 2524607999);      // 491231235959Z
    EXPECT_EQ(DerReader(FromHex("170d3530303130313030303030305a")).ReadTime(), -631152000);      // 500101000000Z
    EXPECT_EQ(DerReader(FromHex("180f32303530303130313030303030305a")).ReadTime(), 2524608000);  // 20500101000000Z
    EXPECT_THROW(DerReader(FromHex("170d3439303233303233353935395a")).ReadTime(), EQsError);     // February 30th
    EXPECT_EQ(DerReader(FromHex("1e0400e420ac")).ReadText(), "ä€");
    EXPECT_EQ(DerReader(FromHex("1401e4")).ReadText(), "ä");
    EXPECT_EQ(DerReader(FromHex("1c040001f600")).ReadText(), "😀");
    // 05 is the number of unused bits, which leaves 101 of 10100000.
    EXPECT_EQ(DerReader(FromHex("030205a0")).ReadFlags(), 0b101u);
}

TEST(Der, RefusesWhatIsNotDistinguished) {
    // Among them are cut off input, lengths in a longer form than needed, the indefinite length
    // 80, a needless first byte 00 or ff, an empty integer and other tags.
    for (const char* hex : {"", "02", "0201", "028101ff", "02820001ff", "0280010000", "0285000000000101", "02020001", "0202ff80",
                            "0200", "3f0100", "0403010203"}) {
        EXPECT_THROW(DerReader(FromHex(hex)).ReadInteger(), EQsError) << hex;
    }
    // No content, a number that does not end, one with a needless 80 in front, and 4 * 2^126 =
    // 2^128, one more than the UUID above.
    for (const char* hex : {"0600", "060180", "06028001", "06142a84808080808080808080808080808080808000"}) {
        EXPECT_THROW(DerReader(FromHex(hex)).ReadOid(), EQsError) << hex;
    }
}
