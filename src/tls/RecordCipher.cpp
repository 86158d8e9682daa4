/*
 * Encrypts and decrypts records under one set of keys, for GCM suites and for those with a
 * separate MAC. Protect appends a complete record, header included, to a buffer; Unprotect
 * decrypts in place and returns a view into the record it was given. The suite's mode chooses the
 * path, while the version decides on the additional data, the MAC header and the handling of IV
 * and padding. Both directions of work advance the same sequence_, which enters the nonce or the
 * MAC, so an object should serve either sending or receiving, with its records in order.
 */
#include "tls/RecordCipher.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/Random.h"
#include "crypto/hash/CbcRecordMac.h"
#include "crypto/hash/Hmac.h"
#include "tls/Ssl3Mac.h"

using enum TCipherMode;
using enum TQsSSLProtocol;

namespace {

constexpr std::size_t tagSize = TSymmetricAlgorithm::TagSize;
constexpr std::size_t explicitNonceSize = 8;

[[noreturn]] void RaiseBadRecord(TQsErrorCode code = TQsErrorCode::seCorruptMessage) {
    throw EQsAlertError(TQsAlertDescription::adBadRecordMac, code);
}

void WriteHeader(std::byte* to, TQsContentType type, TQsSSLProtocol version, std::size_t length) {
    to[0] = static_cast<std::byte>(type);
    StoreBE<std::uint16_t>(to + 1, TQsSSLVersionHelper::VersionToWire(version));
    StoreBE<std::uint16_t>(to + 3, static_cast<std::uint16_t>(length));
}

}  // namespace

RecordCipher::RecordCipher(const TCipherSuiteInfo& suite, TQsSSLProtocol version, const TRecordKeys& keys)
    : suite_(suite), version_(version), cipher_(suite.CreateCipher(keys.Key)), macKey_(keys.MacKey), iv_(keys.IV) {
    if (suite.Mode == cmGCM) {
        // A random start for the explicit nonces. ProtectAead adds the sequence to it, so the
        // nonce changes with each record under the same key, as GCM requires.
        DefaultRandom().Random(std::as_writable_bytes(std::span(&firstNonce_, 1)));
    } else {
        const auto hash = CipherFactory::CreateHash(suite.Hash);
        if (version == spSsl3) {
            mac_ = std::make_unique<Ssl3Mac>(*hash, keys.MacKey);
        } else {
            mac_ = std::make_unique<THMAC>(*hash, keys.MacKey);
        }
        // The only IV set for SSL 3.0 and TLS 1.0, whose records carry none. From TLS 1.1 on each
        // record brings its own.
        if (suite.Mode == cmCBC) cipher_->SetIV(keys.IV);
    }
}

// What the MAC covers besides the data; in AEAD suites before TLS 1.3 it is the additional data.
std::array<std::byte, 13> RecordCipher::MacHeader(TQsContentType type, std::size_t length) const {
    std::array<std::byte, 13> header;
    StoreBE<std::uint64_t>(header.data(), sequence_);
    // The sequence fills bytes 0 to 7, the type is byte 8, the version 9 and 10, the length 11 and
    // 12.
    WriteHeader(&header[8], type, version_, length);
    return header;
}

std::array<std::byte, 12> RecordCipher::Nonce(std::span<const std::byte> explicitPart) const {
    std::array<std::byte, 12> nonce{};
    std::ranges::copy(iv_, nonce.begin());
    // An empty part means that the IV has all twelve bytes: its last eight are XORed with the
    // sequence, so sequence 5 changes only the final byte. Otherwise a short IV fills the front
    // and the part from the record goes in from byte 4.
    if (explicitPart.empty()) {
        StoreBE<std::uint64_t>(&nonce[4], LoadBE<std::uint64_t>(&nonce[4]) ^ sequence_);
    } else {
        std::ranges::copy(explicitPart, nonce.begin() + 4);
    }
    return nonce;
}

std::span<const std::byte> RecordCipher::ComputeMac(TQsContentType type, std::span<const std::byte> data) {
    mac_->Initialize();
    const auto header = MacHeader(type, data.size());
    if (version_ == spSsl3) {  // without the version
        mac_->TransformBlock(std::span(header).first(9));
        mac_->TransformBlock(std::span(header).last(2));
    } else {
        mac_->TransformBlock(header);
    }
    return mac_->TransformFinalBlock(data);
}

void RecordCipher::Protect(TQsContentType type, std::span<const std::byte> fragment, ByteBuffer& to) {
    if (suite_.Mode == cmGCM) {
        ProtectAead(type, fragment, to);
    } else {
        ProtectWithMac(type, fragment, to);
    }
    // Counted after the work, because the nonce and the MAC header read the current number.
    ++sequence_;
}

void RecordCipher::ProtectAead(TQsContentType type, std::span<const std::byte> fragment, ByteBuffer& to) {
    const bool is13 = version_ == spTls13;
    // An IV shorter than twelve bytes is completed by eight that travel in the record. With a full
    // one nothing is sent, and the empty span makes Nonce use the sequence.
    const std::size_t nonceSize = iv_.size() < 12 ? explicitNonceSize : 0;
    const std::size_t innerSize = fragment.size() + (is13 ? 1 : 0);
    const std::size_t size = nonceSize + innerSize + tagSize;
    const auto record = to.Extend(HeaderSize + size);
    // TLS 1.3 shows application data outside and puts the real type behind the fragment, where it
    // is encrypted.
    WriteHeader(record.data(), is13 ? TQsContentType::ctApplicationData : type, version_, size);
    const auto nonce = record.subspan(HeaderSize, nonceSize);
    if (nonceSize != 0) StoreBE<std::uint64_t>(nonce.data(), firstNonce_ + sequence_);
    const auto inner = record.subspan(HeaderSize + nonceSize, innerSize);
    std::ranges::copy(fragment, inner.begin());
    if (is13) inner.back() = static_cast<std::byte>(type);

    cipher_->SetIV(Nonce(nonce));
    if (is13) {
        // The header as sent is authenticated, so it must be written, with its final length,
        // before this. The older versions authenticate the length of the plain fragment instead.
        cipher_->SetAAD(record.first(HeaderSize));
    } else {
        cipher_->SetAAD(MacHeader(type, fragment.size()));
    }
    cipher_->EncryptInPlace(inner);
    std::ranges::copy(cipher_->GetTag(), record.last(tagSize).begin());
}

void RecordCipher::ProtectWithMac(TQsContentType type, std::span<const std::byte> fragment, ByteBuffer& to) {
    const auto mac = ComputeMac(type, fragment);
    std::size_t ivSize = 0, paddingSize = 0;  // padding with its length byte
    if (suite_.Mode == cmCBC) {
        const std::size_t block = suite_.IVSize;
        if (version_ >= spTls11) ivSize = block;
        // With blocks of 16, a fragment of 100 and a MAC of 20, 120 % 16 = 8, so 8 bytes are
        // added, each holding 7. When the sum already fits, a whole block is added, since the
        // length byte must always be there.
        paddingSize = block - (fragment.size() + mac.size()) % block;
    }
    const std::size_t size = ivSize + fragment.size() + mac.size() + paddingSize;
    const auto record = to.Extend(HeaderSize + size);
    WriteHeader(record.data(), type, version_, size);
    if (ivSize != 0) {
        const auto iv = record.subspan(HeaderSize, ivSize);
        DefaultRandom().Random(iv);
        cipher_->SetIV(iv);
    }
    // The IV in front stays readable, as the receiver needs it before it can decrypt.
    const auto inner = record.subspan(HeaderSize + ivSize);
    std::ranges::copy(fragment, inner.begin());
    std::ranges::copy(mac, inner.begin() + fragment.size());
    std::ranges::fill(inner.last(paddingSize), static_cast<std::byte>(paddingSize - 1));
    cipher_->EncryptInPlace(inner);
}

TRecordContent RecordCipher::Unprotect(std::span<std::byte> record) {
    const auto content = suite_.Mode == cmGCM ? UnprotectAead(record) : UnprotectWithMac(record);
    // A record that is refused throws before this and is not counted.
    ++sequence_;
    return content;
}

TRecordContent RecordCipher::UnprotectAead(std::span<std::byte> record) {
    const bool is13 = version_ == spTls13;
    const std::size_t nonceSize = iv_.size() < 12 ? explicitNonceSize : 0;
    // Also keeps the subtraction for `data` below from wrapping around.
    if (record.size() < HeaderSize + nonceSize + tagSize) RaiseBadRecord(TQsErrorCode::seInvalidMessageLength);
    const auto nonce = record.subspan(HeaderSize, nonceSize);
    auto data = record.subspan(HeaderSize + nonceSize, record.size() - HeaderSize - nonceSize - tagSize);
    auto type = static_cast<TQsContentType>(record[0]);

    cipher_->SetIV(Nonce(nonce));
    if (is13) {
        cipher_->SetAAD(record.first(HeaderSize));
    } else {
        cipher_->SetAAD(MacHeader(type, data.size()));
    }
    // Set before decrypting, because a wrong tag has to surface as the EQsError that is turned
    // into the alert here.
    cipher_->SetExpectedTag(record.last(tagSize));
    try {
        cipher_->DecryptInPlace(data);
    } catch (const EQsError&) {
        RaiseBadRecord();
    }
    // 48 69 17 00 00 yields type 17 (hex) and the content 48 69. A record of zeros alone has no
    // type and is refused.
    if (is13) {  // the real type is the last byte that is not zero
        while (!data.empty() && data.back() == std::byte{0}) data = data.first(data.size() - 1);
        if (data.empty() || data.back() == static_cast<std::byte>(TQsContentType::ctChangeCipherSpec)) RaiseBadRecord();
        type = static_cast<TQsContentType>(data.back());
        data = data.first(data.size() - 1);
    }
    return {type, data};
}

TRecordContent RecordCipher::UnprotectWithMac(std::span<std::byte> record) {
    // `record` must hold at least its header; the length checks below count only what follows it.
    const auto type = static_cast<TQsContentType>(record[0]);
    auto data = record.subspan(HeaderSize);
    const std::size_t macSize = mac_->HashSize();
    if (suite_.Mode == cmCBC) {
        const std::size_t ivSize = version_ >= spTls11 ? suite_.IVSize : 0;
        // The extra byte is the padding length. With an IV of 16 and a MAC of 20 at least 37 bytes
        // are needed, which whole blocks make 48.
        if (data.size() % suite_.IVSize != 0 || data.size() < ivSize + macSize + 1)
            RaiseBadRecord(TQsErrorCode::seInvalidMessageLength);
        if (ivSize != 0) cipher_->SetIV(data.first(ivSize));
        data = data.subspan(ivSize);
        cipher_->DecryptInPlace(data);
        if (version_ == spSsl3) {  // only the last byte of its padding means something
            // Counts the length byte itself: a last byte of 7 removes 8 bytes.
            const std::size_t padding = std::to_integer<std::size_t>(data.back()) + 1;
            if (padding + macSize > data.size()) RaiseBadRecord();
            return CheckMac(type, data.first(data.size() - padding));
        }
        // The length is not known before the padding is read, so a zero stands in and only the 11
        // bytes in front of it are passed on.
        const auto header = MacHeader(type, 0);
        const auto size = CheckCbcRecord(suite_.Hash, macKey_, std::span(header).first(11), data);
        if (!size) RaiseBadRecord();
        return {type, data.first(*size)};
    }
    // There is no padding here, but CheckMac needs a whole MAC to cut off the end.
    if (data.size() < macSize) RaiseBadRecord(TQsErrorCode::seInvalidMessageLength);
    cipher_->DecryptInPlace(data);
    return CheckMac(type, data);
}

// Of a record with its MAC at the end.
TRecordContent RecordCipher::CheckMac(TQsContentType type, std::span<std::byte> data) {
    const auto content = data.first(data.size() - mac_->HashSize());
    // The MAC is computed over the content alone, with the content's length in its header, just as
    // ProtectWithMac did before it added MAC and padding.
    if (ConstantTimeCompare(ComputeMac(type, content), data.last(mac_->HashSize())) != 0) RaiseBadRecord();
    return {type, content};
}
