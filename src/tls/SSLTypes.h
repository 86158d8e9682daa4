#pragma once

#include <cstdint>

#include "crypto/QsError.h"
#include "runtime/EnumSet.h"

// The words of TLS. Members with a code on the wire have that code as their value.

enum class TQsSSLProtocol : std::uint8_t { spSsl3, spTls1, spTls11, spTls12, spTls13 };
using TQsSSLProtocols = EnumSet<TQsSSLProtocol>;

enum class TQsSSLConnectionEnd : std::uint8_t { ceClient, ceServer };

// Whether the master secret depends on the whole handshake (RFC 7627).
enum class TQsExtendedMasterSecretMode : std::uint8_t { emsmDisable, emsmAllow, emsmRequire };

enum class TQsContentType : std::uint8_t { ctChangeCipherSpec = 20, ctAlert, ctHandshake, ctApplicationData, ctHeartBeat };

enum class TQsHandshakeType : std::uint8_t {
    htHelloRequest = 0,
    htClientHello = 1,
    htServerHello = 2,
    htNewSessionTicket = 4,
    htEndOfEarlyData = 5,
    htEncryptedExtensions = 8,
    htCertificate = 11,
    htServerKeyExchange = 12,
    htCertificateRequest = 13,
    htServerHelloDone = 14,
    htCertificateVerify = 15,
    htClientKeyExchange = 16,
    htFinished = 20,
    htCertificateStatus = 22,
    htKeyUpdate = 24,
    htMessageHash = 254,
    // Never sent: what else can have come last.
    htChangeCipherSpec = 204,
    htNothing = 255
};

// What one record may carry: from 2^9 to 2^12 bytes.
enum class TQsMaxFragmentLengthType : std::uint8_t { mfl_2_9 = 1, mfl_2_10, mfl_2_11, mfl_2_12 };

enum class TQsAlertLevel : std::uint8_t { alWarning = 1, alFatal = 2 };

enum class TQsAlertDescription : std::uint8_t {
    adCloseNotify = 0,
    adUnexpectedMessage = 10,
    adBadRecordMac = 20,
    adDecryptionFailed = 21,
    adRecordOverflow = 22,
    adDecompressionFailure = 30,
    adHandshakeFailure = 40,
    adBadCertificate = 42,
    adUnsupportedCertificate = 43,
    adCertificateRevoked = 44,
    adCertificateExpired = 45,
    adCertificateUnknown = 46,
    adIllegalParameter = 47,
    adUnknownCa = 48,
    adAccessDenied = 49,
    adDecodeError = 50,
    adDecryptError = 51,
    adExportRestriction = 60,
    adProtocolVersion = 70,
    adInsufficientSecurity = 71,
    adInternalError = 80,
    adInappropriateFallback = 86,
    adUserCanceled = 90,
    adNoRenegotiation = 100,
    adMissingExtension = 109,
    adUnsupportedExtension = 110,
    adUnrecognizedName = 112,
    adBadCertificateStatusResponse = 113,
    adUnknownPskIdentity = 115,
    adCertificateRequired = 116,
    adNoApplicationProtocol = 120
};

// A failure that the peer is told about by an alert.
class EQsAlertError : public EQsError {
public:
    EQsAlertError(TQsAlertDescription alert, TQsErrorCode code) : EQsError(code), Alert(alert) {}
    EQsAlertError(TQsAlertDescription alert, TQsErrorCode code, const std::string& message)
        : EQsError(code, message), Alert(alert) {}

    TQsAlertDescription Alert;
};

namespace TQsSSLVersionHelper {

// The version in records and hellos, where TLS 1.3 goes by the number of 1.2.
constexpr std::uint16_t VersionToWire(TQsSSLProtocol version) {
    return version >= TQsSSLProtocol::spTls12 ? 0x0303 : static_cast<std::uint16_t>(0x0300 + static_cast<int>(version));
}
constexpr TQsSSLProtocol VersionFromWire(std::uint16_t version) {
    if (version <= 0x0300) return TQsSSLProtocol::spSsl3;
    return version >= 0x0303 ? TQsSSLProtocol::spTls12 : static_cast<TQsSSLProtocol>(version - 0x0300);
}
// The highest enabled version that is not above the requested one. None: seNotAgreeOnProtocol.
TQsSSLProtocol GetCompatibleVersion(TQsSSLProtocols protocols, TQsSSLProtocol requested);

}  // namespace TQsSSLVersionHelper
