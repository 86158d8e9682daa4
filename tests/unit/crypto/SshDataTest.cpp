/*
 * Checks how SSH fields are written and read back, with numbers in their shortest form, and that a
 * reader refuses to go past its data. A failed read must leave the position unchanged, which the
 * later checks in the last test rely on.
 */
#include "crypto/SshData.h"

#include <gtest/gtest.h>

#include "crypto/QsError.h"

TEST(SshData, WritesNumbersAsOthersReadThem) {
    TSSHDataStream stream(90);
    stream.WriteString("ssh").WriteBoolean(true).WriteUInt32(0x01020304);
    EXPECT_EQ(BytesToHex(stream.Data()), "5a000000037373680101020304");

    // Leading zeros are dropped, and zero becomes an empty field. A set top bit needs a zero byte
    // in front to stay positive: 8001 is written as 008001 with length 3.
    const struct {
        const char* Magnitude;
        const char* Written;
    } numbers[] = {
        {"", "00000000"},
        {"00", "00000000"},
        {"7f", "000000017f"},
        {"8001", "00000003008001"},
        {"00008001", "00000003008001"},
        {"000001", "0000000101"},
    };
    for (const auto& number : numbers) {
        Bytes magnitude(std::string_view(number.Magnitude).size() / 2);
        DecodeHex(number.Magnitude, magnitude);
        stream.Clear();
        EXPECT_EQ(BytesToHex(stream.WriteMPInt(magnitude).Data()), number.Written);
        EXPECT_EQ(TSSHDataReader(stream.Data()).ReadMPInt(), TBigInteger(magnitude));
    }
}

TEST(SshData, NeverReadsPastTheEnd) {
    // The length claims 4294967295 bytes but one follows.
    const std::byte lying[]{std::byte{0xff}, std::byte{0xff}, std::byte{0xff}, std::byte{0xff}, std::byte{1}};
    TSSHDataReader reader(lying);
    EXPECT_THROW(reader.ReadString(), EQsError);
    EXPECT_THROW(reader.ReadBitCountedBigInteger(), EQsError);
    EXPECT_THROW(reader.ReadUInt64(), EQsError);
    EXPECT_THROW(reader.Finish(), EQsError);
    EXPECT_EQ(reader.GetRest(), 5u);  // a failed read leaves everything
    EXPECT_EQ(reader.ReadToEnd().size(), 5u);
    EXPECT_THROW(reader.PeekByte(), EQsError);
    reader.Finish();
}
