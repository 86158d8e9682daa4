#pragma once

#include <algorithm>
#include <concepts>
#include <string_view>
#include <vector>

#include "pki/DistinguishedName.h"
#include "tls/CipherSuites.h"
#include "tls/MessageData.h"

enum class TTLSExtensionType : std::uint16_t {
    etServerName = 0,
    etMaxFragmentLength = 1,
    etCertificateStatusRequest = 5,
    etSupportedGroups = 10,
    etEllipticCurvePointFormats = 11,
    etSignatureAlgorithms = 13,
    etApplicationLayerProtocolNegotiation = 16,
    etSignedCertificateTimestamp = 18,
    etClientHelloPadding = 21,
    etExtendedMasterSecret = 23,
    etRecordSizeLimit = 28,
    etSessionTicket = 35,
    etPreSharedKey = 41,
    etEarlyData = 42,
    etSupportedVersions = 43,
    etCookie = 44,
    etPskKeyExchangeModes = 45,
    etCertificateAuthorities = 47,
    etPostHandshakeAuth = 49,
    etSignatureAlgorithmsCert = 50,
    etKeyShare = 51,
    etTLSChannelId = 30032,
    etRenegotiationIndication = 65281
};

struct TTLSHelloExtension {
    TTLSExtensionType Type;
    Bytes Body;
};

// The extensions of a hello, in the order in which they are written. Their bodies are read where they are needed, to the last
// byte.
class TTLSHelloExtensions {
public:
    const TTLSHelloExtension* Find(TTLSExtensionType type) const;
    bool Has(TTLSExtensionType type) const { return Find(type) != nullptr; }
    // A reader of the body. Only for an extension that is there.
    TlsReader Read(TTLSExtensionType type) const { return TlsReader(Find(type)->Body); }

    // Replaces an extension in its place, or adds it at the end.
    void Set(TTLSHelloExtension extension);
    void Set(TTLSExtensionType type, const ByteBuffer& body = {}) { Set({type, ToBytes(body.Data())}); }
    template <std::invocable<ByteBuffer&> Write> void Set(TTLSExtensionType type, Write writeBody) {
        ByteBuffer body;
        writeBody(body);
        Set(type, body);
    }
    void Set(const TTLSHelloExtensions& others);
    void Clear() { items_.clear(); }

    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }

    // The block with its length; nothing when there are no extensions.
    void Encode(ByteBuffer& to) const;
    // Everything that is left of a message. The same extension twice: seExtensionClassDuplicated.
    static TTLSHelloExtensions Decode(TlsReader& from);

private:
    std::vector<TTLSHelloExtension> items_;
};

// "TTLSKeyShareExtension"; the number of a type that nobody here knows.
std::string ExtensionName(TTLSExtensionType type);

// The random of a server that wants another hello: SHA-256 of "HelloRetryRequest".
constexpr std::string_view HelloRetryRandom =
    "\xCF\x21\xAD\x74\xE5\x9A\x61\x11\xBE\x1D\x8C\x02\x1E\x65\xB8\x91"
    "\xC2\xA2\x11\x16\x7A\xBB\x8C\x5E\x07\x9E\x09\xE2\xC8\xA8\x33\x9C";

// A value without meaning, which keeps servers used to ignoring what they do not know (RFC 8701).
std::uint16_t DrawGrease();

template <class Codes, class Code> bool Contains(const Codes& codes, Code code) {
    return std::ranges::find(codes, code) != std::ranges::end(codes);
}

// Signature schemes and groups: a vector of codes. Those that nobody here knows are left out when reading. Who writes one twice
// has made a mistake: seDuplicateKExNamedGroup.
template <class Code> void CheckUnique(std::span<const Code> codes) {
    for (auto code = codes.begin(); code != codes.end(); ++code)
        if (std::find(codes.begin(), code, *code) != code) throw EQsError(TQsErrorCode::seDuplicateKExNamedGroup);
}
void AppendSignatureSchemes(ByteBuffer& to, std::span<const TQsSSLSignatureScheme> schemes);
std::vector<TQsSSLSignatureScheme> ReadSignatureSchemes(TlsReader& from);
std::vector<TQsKExNamedGroupType> ReadGroups(TlsReader& from);

// The protocols that a client would like to speak over TLS, and the one that the server has chosen: the body of
// etApplicationLayerProtocolNegotiation.
void AppendProtocolNames(ByteBuffer& to, std::span<const std::string> names);
std::vector<std::string> ReadProtocolNames(TlsReader& from);

// The names of authorities in a request for a certificate.
void AppendAuthorities(ByteBuffer& to, std::span<const TQsDistinguishedName> authorities);
std::vector<TQsDistinguishedName> ReadAuthorities(TlsReader& from);
