#include "crypto/curve/EcdsaSignature.h"

#include <utility>

#include "crypto/QsError.h"

namespace {

constexpr std::byte SequenceTag{0x30}, IntegerTag{0x02}, LongLength{0x81};

// ASN.1 and SSH agree on what a signed number looks like; only the lengths in front differ.
Bytes WriteNumber(const TBigInteger& number) {
    const SecretBytes bytes = number.GetBytes();
    Bytes result(bytes.begin(), bytes.end());
    if (std::to_integer<int>(result[0]) >= 0x80) result.insert(result.begin(), std::byte{0});
    return result;
}

TBigInteger ReadNumber(std::span<const std::byte> bytes) {
    const TBigInteger number(bytes);
    const bool isNegative = !bytes.empty() && std::to_integer<int>(bytes[0]) >= 0x80;
    return isNegative ? number - (TBigInteger(1) << 8 * bytes.size()) : number;
}

void AppendDer(Bytes& to, std::byte tag, std::span<const std::byte> content) {
    to.push_back(tag);
    if (content.size() >= 0x80) to.push_back(LongLength);
    to.push_back(static_cast<std::byte>(content.size()));
    to.insert(to.end(), content.begin(), content.end());
}

std::span<const std::byte> Take(std::span<const std::byte>& data, std::size_t size, TQsErrorCode missing) {
    if (size > data.size()) throw EQsError(missing);
    const auto taken = data.first(size);
    data = data.subspan(size);
    return taken;
}

// No signature is longer than 255 bytes, so lengths of one byte are enough.
std::span<const std::byte> TakeDer(std::span<const std::byte>& data, std::byte tag) {
    constexpr auto Wrong = TQsErrorCode::seWrongDataFormat;
    if (Take(data, 1, Wrong)[0] != tag) throw EQsError(Wrong);
    std::byte size = Take(data, 1, Wrong)[0];
    if (size >= std::byte{0x80}) {
        if (size != LongLength) throw EQsError(Wrong);
        size = Take(data, 1, Wrong)[0];
        if (size < std::byte{0x80}) throw EQsError(Wrong);
    }
    return Take(data, std::to_integer<std::size_t>(size), Wrong);
}

TBigInteger TakeDerNumber(std::span<const std::byte>& data) {
    const auto bytes = TakeDer(data, IntegerTag);
    // DER has one form for each number: the shortest.
    const bool isPadded = bytes.size() > 1 && (bytes[0] == std::byte{0} || bytes[0] == std::byte{0xFF}) &&
                          ((bytes[0] ^ bytes[1]) & std::byte{0x80}) == std::byte{0};
    if (bytes.empty() || isPadded) throw EQsError(TQsErrorCode::seWrongDataFormat);
    return ReadNumber(bytes);
}

TBigInteger TakeSshNumber(std::span<const std::byte>& data) {
    const std::size_t size = LoadBE<std::uint32_t>(Take(data, 4, TQsErrorCode::seUnexpectedEOP).data());
    return ReadNumber(Take(data, size, TQsErrorCode::seUnexpectedEOP));
}

}  // namespace

Bytes EncodeEcdsaSignature(const TEcdsaSignature& signature, TQsSignatureForm form) {
    Bytes numbers;
    for (const TBigInteger* number : {&signature.R, &signature.S}) {
        const Bytes bytes = WriteNumber(*number);
        if (form == TQsSignatureForm::Der) {
            AppendDer(numbers, IntegerTag, bytes);
        } else {
            numbers.resize(numbers.size() + 4);
            StoreBE<std::uint32_t>(numbers.data() + numbers.size() - 4, static_cast<std::uint32_t>(bytes.size()));
            numbers.insert(numbers.end(), bytes.begin(), bytes.end());
        }
    }
    if (form == TQsSignatureForm::Ssh) return numbers;
    Bytes sequence;
    AppendDer(sequence, SequenceTag, numbers);
    return sequence;
}

TEcdsaSignature DecodeEcdsaSignature(std::span<const std::byte> signature, TQsSignatureForm form) {
    const bool isDer = form == TQsSignatureForm::Der;
    auto numbers = isDer ? TakeDer(signature, SequenceTag) : std::exchange(signature, {});
    const auto take = isDer ? TakeDerNumber : TakeSshNumber;
    TEcdsaSignature result;
    result.R = take(numbers);
    result.S = take(numbers);
    if (!numbers.empty() || !signature.empty()) throw EQsError(TQsErrorCode::seWrongDataFormat);
    return result;
}
