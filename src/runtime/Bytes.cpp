/*
 * Holds the memory side of the byte helpers: growth for ByteBuffer, checked stream output, wiping
 * of secrets, and hex in both directions. Extend calls Grow when its room runs out, and DecodeHex
 * reads a table of 256 entries built at compile time, so each digit costs one lookup.
 */
#include "runtime/Bytes.h"

#include <strings.h>

#include <array>
#include <ostream>

#include "runtime/Error.h"

namespace {

constexpr std::uint8_t NotHex = 0xFF;

constexpr std::array<std::uint8_t, 256> HexValues = [] {
    std::array<std::uint8_t, 256> values;
    values.fill(NotHex);
    for (std::uint8_t digit = 0; digit < 10; ++digit) values['0' + digit] = digit;
    for (std::uint8_t digit = 10; digit < 16; ++digit) values['a' + digit - 10] = values['A' + digit - 10] = digit;
    return values;
}();

}  // namespace

void ByteBuffer::Grow(std::size_t count) {
    if (count > PTRDIFF_MAX - size_) throw std::bad_alloc();  // a negative length, most likely
    // Doubling keeps many small appends cheap. With 200 of 256 bytes used, a request for 100 gives
    // 512 and one for 1000 gives 1200. No member changes before the allocation has succeeded, so a
    // bad_alloc leaves the old contents usable.
    const std::size_t capacity = std::max({size_ + count, capacity_ * 2, std::size_t{256}});
    auto memory = std::make_unique_for_overwrite<std::byte[]>(capacity);
    if (size_ != 0) std::memcpy(memory.get(), memory_.get(), size_);
    memory_ = std::move(memory);
    capacity_ = capacity;
}

void WriteToStream(std::ostream& stream, std::string_view bytes) {
    if (!stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()))) throw Exception("The stream cannot be written");
}

void Wipe(std::span<std::byte> memory) {
    if (!memory.empty()) explicit_bzero(memory.data(), memory.size());
}

void Wipe(std::string& text) {
    text.resize(text.capacity());  // an earlier, longer content may still stand behind the end
    explicit_bzero(text.data(), text.size());
    text.clear();
}

std::string BytesToHex(std::span<const std::byte> bytes, bool upper) {
    const char* digits = upper ? "0123456789ABCDEF" : "0123456789abcdef";
    std::string hex(bytes.size() * 2, '\0');
    char* to = hex.data();
    for (std::uint8_t value : AsNumbers(bytes)) {
        *to++ = digits[value >> 4];
        *to++ = digits[value & 15];
    }
    return hex;
}

std::size_t DecodeHex(std::string_view hex, std::span<std::byte> to) {
    const std::span<const std::uint8_t> digits = AsNumbers(AsBytes(hex));
    // The shorter side decides, and an odd last digit is ignored. "4aFg" writes 0x4a and returns
    // 1, because g is no digit.
    const std::size_t count = std::min(digits.size() / 2, to.size());
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint8_t high = HexValues[digits[2 * i]];
        const std::uint8_t low = HexValues[digits[2 * i + 1]];
        if (high == NotHex || low == NotHex) return i;
        to[i] = static_cast<std::byte>(high << 4 | low);
    }
    return count;
}
