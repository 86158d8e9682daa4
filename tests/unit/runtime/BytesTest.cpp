/*
 * Checks the byte helpers: numbers in a fixed byte order, the growing ByteBuffer, wiping of
 * strings and conversion to and from hex. Results are mostly compared as hex or text, which makes
 * the expected bytes readable in the test itself.
 */
#include "runtime/Bytes.h"

#include <gtest/gtest.h>

TEST(Bytes, NumbersInNetworkOrder) {
    std::byte memory[9];
    // Starts one byte into the array, so that the functions cannot count on an aligned address.
    StoreBE<std::int32_t>(memory + 1, -2);
    EXPECT_EQ(BytesToHex({memory + 1, 4}), "fffffffe");
    StoreBE<double>(memory + 1, 1.5);
    EXPECT_EQ(BytesToHex({memory + 1, 8}), "3ff8000000000000");
    EXPECT_EQ(LoadBE<double>(memory + 1), 1.5);
    StoreLE<std::uint16_t>(memory + 1, 0x1234);
    // Little-endian 0x1234 lies in memory as 34 12, which reads as 0x3412 in network order.
    EXPECT_EQ(LoadBE<std::uint16_t>(memory + 1), 0x3412);
}

TEST(Bytes, BufferKeepsItsContentsWhileItGrows) {
    ByteBuffer buffer;
    std::string expected;
    for (int i = 0; i < 2000; ++i) {
        const std::string piece = std::to_string(i);
        buffer.Append(piece);
        expected += piece;
    }
    EXPECT_EQ(AsText(buffer.Data()), expected);

    const std::size_t start = buffer.Size();
    buffer.AppendBE<std::int16_t>(7);
    buffer.Truncate(start);
    // Truncating to more than the size does nothing; the buffer must not grow by it.
    buffer.Truncate(start + 100);
    EXPECT_EQ(buffer.Size(), start);
    // As an unsigned size, -4 is so large that adding it to the current 6890 bytes would wrap
    // around to 6886 and seem to fit. Extend has to notice this before it touches the contents.
    EXPECT_THROW(buffer.Extend(static_cast<std::size_t>(-4)), std::bad_alloc);
    EXPECT_EQ(AsText(buffer.Data()), expected);
}

TEST(Bytes, WipedTextLeavesNothingBehind) {
    std::string text = "a password that is longer than the short form";
    // Shortening keeps the memory, so the rest of the old text still lies behind the new end.
    text.resize(5);
    const char* memory = text.data();
    const std::size_t capacity = text.capacity();
    Wipe(text);
    EXPECT_TRUE(text.empty());
    text.resize(capacity);
    EXPECT_EQ(text.data(), memory);
    EXPECT_EQ(text, std::string(capacity, '\0'));
}

TEST(Bytes, Hex) {
    // The length is given because the text begins with a zero byte, which would otherwise end it.
    EXPECT_EQ(BytesToHex(AsBytes(std::string_view("\0\xAB\xFF", 3))), "00abff");
    EXPECT_EQ(BytesToHex(AsBytes("\x0F\xA0"), true), "0FA0");

    const auto decode = [](std::string_view hex, std::size_t room) {
        Bytes bytes(room);
        // DecodeHex returns the number of bytes written. It stops when the room is used up, at a
        // lone last digit or at a pair with a character that is no digit: "120G34" gives just 12.
        bytes.resize(DecodeHex(hex, bytes));
        return BytesToHex(bytes);
    };
    EXPECT_EQ(decode("0fA0", 8), "0fa0");
    EXPECT_EQ(decode("0fA0", 1), "0f");
    EXPECT_EQ(decode("12345", 8), "1234");
    EXPECT_EQ(decode("120G34", 8), "12");
    // Where char is signed these characters are negative, and they must still count as no digits.
    EXPECT_EQ(decode("12\xB1\xB2", 8), "12");
}

TEST(Bytes, ABufferThatWasMovedAwayIsEmpty) {
    ByteBuffer first, second;
    first.Append("first");
    second.Append("second");
    second = std::move(first);
    EXPECT_EQ(AsText(second.Data()), "first");
    EXPECT_TRUE(first.IsEmpty());
    first.Append("again");
    EXPECT_EQ(AsText(first.Data()), "again");
    const ByteBuffer third(std::move(first));
    // The moved-from buffer no longer shares memory with third, so clearing it leaves third as it
    // is.
    first.Clear();
    EXPECT_EQ(AsText(third.Data()), "again");
}
