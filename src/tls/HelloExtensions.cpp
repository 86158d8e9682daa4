/*
 * Keeps the extensions of a hello as an ordered list of types and raw bodies, turns that list into
 * its wire block and back, and writes and reads the bodies that are plain lists. Set looks a type
 * up before it adds one, and Decode refuses a second of the same type, so a type stands in the
 * list once. Writers open a TlsVector, whose destructor fills in the length, so it must outlive
 * the last element appended. The list readers take one vector off the reader they are given and
 * leave what follows it to the caller.
 */
#include "tls/HelloExtensions.h"

#include <algorithm>

#include "crypto/Random.h"
#include "tls/Signatures.h"

namespace {

using enum TTLSExtensionType;

constexpr std::pair<TTLSExtensionType, std::string_view> names[] = {
    {etServerName, "ServerName"},
    {etMaxFragmentLength, "MaxFragmentLength"},
    {etCertificateStatusRequest, "CertificateStatusRequest"},
    {etSupportedGroups, "SupportedGroups"},
    {etEllipticCurvePointFormats, "EllipticCurvePointFormats"},
    {etSignatureAlgorithms, "SignatureAlgorithms"},
    {etApplicationLayerProtocolNegotiation, "ApplicationLayerProtocolNegotiation"},
    {etSignedCertificateTimestamp, "SignedCertificateTimestamp"},
    {etClientHelloPadding, "ClientHelloPadding"},
    {etExtendedMasterSecret, "ExtendedMasterSecret"},
    {etRecordSizeLimit, "RecordSizeLimit"},
    {etSessionTicket, "SessionTicket"},
    {etPreSharedKey, "PreSharedKey"},
    {etEarlyData, "EarlyData"},
    {etSupportedVersions, "SupportedVersions"},
    {etCookie, "Cookie"},
    {etPskKeyExchangeModes, "PskKeyExchangeModes"},
    {etCertificateAuthorities, "CertificateAuthorities"},
    {etPostHandshakeAuth, "PostHandshakeAuth"},
    {etSignatureAlgorithmsCert, "SignatureAlgorithmsCert"},
    {etKeyShare, "KeyShare"},
    {etTLSChannelId, "ChannelId"},
    {etRenegotiationIndication, "RenegotiationIndication"},
};

}  // namespace

std::string ExtensionName(TTLSExtensionType type) {
    for (const auto& [known, name] : names)
        if (known == type) return "TTLS" + std::string(name) + "Extension";
    return std::to_string(static_cast<unsigned>(type));
}

// The pointer leads into the vector itself, so a later Set that adds an extension, or Clear, can
// leave it dangling.
const TTLSHelloExtension* TTLSHelloExtensions::Find(TTLSExtensionType type) const {
    const auto found = std::ranges::find(items_, type, &TTLSHelloExtension::Type);
    return found == items_.end() ? nullptr : &*found;
}

void TTLSHelloExtensions::Set(TTLSHelloExtension extension) {
    const auto found = std::ranges::find(items_, extension.Type, &TTLSHelloExtension::Type);
    auto& item = found == items_.end() ? items_.emplace_back() : *found;
    item = std::move(extension);
}

void TTLSHelloExtensions::Set(const TTLSHelloExtensions& others) {
    for (const auto& extension : others) Set(extension);
}

void TTLSHelloExtensions::Encode(ByteBuffer& to) const {
    // Not even a length of zero is written. Decode accepts such a message, because it then finds
    // nothing left to read.
    if (items_.empty()) return;
    // Counts the types and inner lengths too: a single extension with a body of two bytes makes a
    // block length of 2 + 2 + 2 = 6.
    const TlsVector block(to, 2);
    for (const auto& item : items_) {
        to.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(item.Type));
        AppendVector(to, 2, item.Body);
    }
}

TTLSHelloExtensions TTLSHelloExtensions::Decode(TlsReader& from) {
    TTLSHelloExtensions extensions;
    if (from.AtEnd()) return extensions;
    TlsReader block(from.ReadVector16());
    while (!block.AtEnd()) {
        const auto type = static_cast<TTLSExtensionType>(block.ReadUInt16());
        const auto body = block.ReadVector16();
        if (extensions.Has(type)) {
            throw EQsError(TQsErrorCode::seExtensionClassDuplicated, "Extension class is duplicated: " + ExtensionName(type));
        }
        extensions.items_.push_back({type, ToBytes(body)});
    }
    // The block has to be the last thing in the message; bytes after it raise seInvalidMessage.
    from.Finish();
    return extensions;
}

std::uint16_t DrawGrease() {
    std::byte drawn;
    DefaultRandom().Random({&drawn, 1});
    // The low four bits pick one of sixteen values whose two bytes are equal: 0 gives 0x0A0A, 3
    // gives 0x3A3A and 15 gives 0xFAFA, so the sum stays within 16 bits.
    return static_cast<std::uint16_t>(0x0A0A + 0x1010 * (std::to_integer<int>(drawn) & 15));
}

void AppendSignatureSchemes(ByteBuffer& to, std::span<const TQsSSLSignatureScheme> schemes) {
    // Checked before the vector is opened, so a duplicate throws while `to` is still untouched.
    CheckUnique(schemes);
    const TlsVector vector(to, 2);
    for (const auto scheme : schemes) to.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(scheme));
}

std::vector<TQsSSLSignatureScheme> ReadSignatureSchemes(TlsReader& from) {
    std::vector<TQsSSLSignatureScheme> schemes;
    for (TlsReader codes(from.ReadVector16()); !codes.AtEnd();) {
        const auto scheme = static_cast<TQsSSLSignatureScheme>(codes.ReadUInt16());
        // The order of the sender is kept, and so are repeated codes. The result can be empty, and
        // a vector of odd length raises seInvalidMessage at its last byte.
        if (FindSignatureScheme(scheme)) schemes.push_back(scheme);
    }
    return schemes;
}

std::vector<TQsKExNamedGroupType> ReadGroups(TlsReader& from) {
    std::vector<TQsKExNamedGroupType> groups;
    for (TlsReader codes(from.ReadVector16()); !codes.AtEnd();) {
        const auto group = static_cast<TQsKExNamedGroupType>(codes.ReadUInt16());
        // Zero bits means that the code is no finite field, so a group stays if it is either a
        // curve or a field.
        if (TCipherSuites::IsKnownCurve(group) || TCipherSuites::FiniteFieldBits(group) != 0) groups.push_back(group);
    }
    return groups;
}

void AppendProtocolNames(ByteBuffer& to, std::span<const std::string> names) {
    const TlsVector vector(to, 2);
    // "h2" alone becomes 00 03 02 68 32: the length of the list, the length of the name, the name.
    for (const auto& name : names) AppendVector(to, 1, AsBytes(name));
}

std::vector<std::string> ReadProtocolNames(TlsReader& from) {
    std::vector<std::string> names;
    for (TlsReader list(from.ReadVector16()); !list.AtEnd();) names.emplace_back(AsText(list.ReadVector8()));
    return names;
}

void AppendAuthorities(ByteBuffer& to, std::span<const TQsDistinguishedName> authorities) {
    const TlsVector vector(to, 2);
    for (const auto& authority : authorities) AppendVector(to, 2, authority.Encode());
}

std::vector<TQsDistinguishedName> ReadAuthorities(TlsReader& from) {
    std::vector<TQsDistinguishedName> authorities;
    for (TlsReader names(from.ReadVector16()); !names.AtEnd();) {
        // Taken off before decoding is tried, so the loop goes on with the next name after a
        // failure. It stands outside the try, so a length that runs past the list still ends the
        // whole read.
        const auto name = names.ReadVector16();
        try {
            authorities.push_back(TQsDistinguishedName::Decode(name));
        } catch (const EQsError&) {  // one that cannot be read has issued nothing of ours
        }
    }
    return authorities;
}
