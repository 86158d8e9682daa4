#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "crypto/math/BigInteger.h"
#include "runtime/Bytes.h"

// ASN.1 in its distinguished encoding: what keys, certificates and signatures are written in.

// The first byte of an element. Context tags are [0], [1]...: constructed ones hold elements, the others plain bytes.
namespace DerTag {
constexpr std::uint8_t Boolean = 0x01, Integer = 0x02, BitString = 0x03, OctetString = 0x04, Null = 0x05, Oid = 0x06,
                       Enumerated = 0x0A, Utf8String = 0x0C, NumericString = 0x12, PrintableString = 0x13, T61String = 0x14,
                       IA5String = 0x16, UtcTime = 0x17, GeneralizedTime = 0x18, VisibleString = 0x1A, UniversalString = 0x1C,
                       BmpString = 0x1E, Sequence = 0x30, Set = 0x31;
constexpr std::uint8_t Context(unsigned number) { return static_cast<std::uint8_t>(0x80 + number); }
constexpr std::uint8_t ContextConstructed(unsigned number) { return static_cast<std::uint8_t>(0xA0 + number); }
}  // namespace DerTag

// Reads one element after the other. What it hands out lies in the memory given to it. Whatever is not as asked for raises
// seWrongDataFormat: another tag, an element that is longer than what is around it, a length not in its shortest form.
class DerReader {
public:
    explicit DerReader(std::span<const std::byte> data) : rest_(data) {}
    // The content of a SEQUENCE that is all there is.
    static DerReader EnterWhole(std::span<const std::byte> data);

    bool AtEnd() const { return rest_.empty(); }
    void Finish() const;  // raises unless everything was read
    bool NextIs(std::uint8_t tag) const { return !rest_.empty() && rest_[0] == std::byte{tag}; }

    std::span<const std::byte> Read(std::uint8_t tag);  // the content of the next element
    DerReader Enter(std::uint8_t tag = DerTag::Sequence) { return DerReader(Read(tag)); }
    std::optional<DerReader> EnterOptional(std::uint8_t tag);  // when the next one has that tag
    std::span<const std::byte> ReadElement();                  // any element, with its tag and length
    void Skip() { ReadElement(); }

    TBigInteger ReadInteger(std::uint8_t tag = DerTag::Integer);
    int ReadSmallInteger();  // 0 to 2^31 - 1
    bool ReadBoolean();
    std::string ReadOid();                       // "1.2.840.113549"
    std::span<const std::byte> ReadBitString();  // of whole bytes
    std::uint32_t ReadFlags();                   // a BIT STRING of named bits: bit 0 is 1, bit 1 is 2...
    std::string ReadText();                      // any kind of string, as UTF-8
    std::int64_t ReadTime();                     // UTCTime or GeneralizedTime, as Unix time

private:
    std::span<const std::byte> rest_;
};

// The writers give whole elements; elements are joined by Der(tag, {a, b, c}).
Bytes DerHeader(std::uint8_t tag, std::size_t size);
Bytes Der(std::uint8_t tag, std::span<const std::byte> content);
Bytes Der(std::uint8_t tag, std::initializer_list<std::span<const std::byte>> contents);
Bytes DerInteger(const TBigInteger& number);
Bytes DerOid(std::string_view oid);
Bytes DerBitString(std::span<const std::byte> bytes);
Bytes DerNull();

// The content of an INTEGER, which is also that of an mpint of SSH: two's complement in the fewest bytes.
Bytes EncodeSignedNumber(const TBigInteger& number);
TBigInteger DecodeSignedNumber(std::span<const std::byte> bytes);
