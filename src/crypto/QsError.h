#pragma once

#include <cstdint>
#include <string>

#include "runtime/Error.h"

// Every failure of cryptography, certificates, TLS, SSH and HTTP with its code and its text.
// clang-format off
#define QS_ERRORS(X) \
    X(seSuccess, "") \
    X(seInternalError, "Internal Error") \
    X(seInvalidInputArgs, "Invalid input arguments") \
    X(seInvalidEncData, "Encrypted data is corrupt") \
    X(seClientOpened, "Changing an option is not allowed when the client is open") \
    X(seInvalidCipherAlgorithm, "Invalid cipher algorithm") \
    X(seInvalidHashAlgorithm, "Invalid hash algorithm") \
    X(seInvalidCompressionAlgorithm, "Invalid compression algorithm") \
    X(seInvalidPublicKeyAlgorithm, "Invalid public key algorithm") \
    X(seInvalidKeyExchangeAlgorithm, "Invalid key exchange algorithm") \
    X(seUnknownHashAlgorithm, "Unknown hash algorithm") \
    X(seUnknownSignatureAlgorithm, "Unknown signature algorithm") \
    X(seConnectionNotSecure, "Connection is not secure") \
    X(seConnectionTimeout, "Connection timeout expired") \
    X(seCannotSendData, "Cannot send data to server") \
    X(seCannotListenPF, "Cannot listen forwarded port") \
    X(seHostKeyNotVerifed, "Host key not verified") \
    X(seUnexpectedEOP, "Unexpected end of data packet") \
    X(seAuthenticationFailed, "Authentication failed ") \
    X(seTimeoutSession, "Timeout expired, session has not responded") \
    X(seVerifyKeyExAlgFailed, "The negotiation of key exchange algorithm is failed") \
    X(seVerifyHostKeyFailed, "The negotiation of host key algorithm is failed") \
    X(seVerifyEncAlgFailed, "The negotiation of encryption algorithm is failed") \
    X(seVerifyCompressAlgFailed, "The negotiation of compression algorithm is failed") \
    X(seVerifyMacAlgFailed, "The negotiation of mac algorithm is failed") \
    X(seInvalidServerVersion, "Format of server version is invalid (%s)") \
    X(seNotCompatibleServerVersion, "The protocol version of server is not compatible for SSH%d") \
    X(seInvalidPacketSize, "Packet size %d is invalid") \
    X(seInvalidPaddingSize, "Received padding length exceeds packet size") \
    X(seEmptyUsername, "User name is not set") \
    X(seOpenChannelError, "Open Channel Error") \
    X(sePrivateKeyNotFound, "Private key not found") \
    X(seServerF_OutOfRange, "Server kex \"f\" is out of range") \
    X(sePasswdNotSupported, "SSH server does not support passwd command") \
    X(seStreamReadError, "Cannot read from stream") \
    X(seUnexpectedPacketType, "Protocol error: unexpected packet type") \
    X(seUnknownMessageType, "Protocol error: unknown message type") \
    X(seUnexpectedPacket, "Protocol error: unexpected packet") \
    X(seInvalidMessage, "Protocol error: message is invalid") \
    X(seInvalidMessageLength, "Protocol error: message length is invalid") \
    X(seCorruptMessage, "Protocol error: message is corrupt") \
    X(seSocketClosed, "Socket closed. Cannot receive data") \
    X(seConnectionClosed, "Connection is closed") \
    X(seConnectionClosedWithMessage, "Connection was closed by the other side with message: \r\n%s") \
    X(seWrongHostname, "Wrong host name") \
    X(seHashVerificationNotCorrespond, "The computed hash verification does not correspond to the recieved") \
    X(seCannotWriteSocketData, "Cannot write data to socket") \
    X(seInvalidEllipticCurveName, "Invalid Elliptic Curve name") \
    X(seIllegalRandomParameter, "Illegal random parameter was received in the ServerHello message") \
    X(seIllegalSessionIDParameter, "Illegal session ID parameter was received in the ServerHello message") \
    X(seIllegalKeyShareParameters, "Illegal Key Share parameters were received in the ServerHello message") \
    X(seErrorServerKeyExchangeNonExportable, "The ServerKeyExchange message should not be sent for non-exportable ciphers") \
    X(seErrorServerKeyExchangePublicKey, "The public key in the ServerKeyExchange message is not valid") \
    X(sePeerCertificateNotReceived, "The peer certificate for authentication was not received from the other side") \
    X(seECurveDomainTypeNotSupported, "Elliptic Curve domain type is not supported") \
    X(seErrorHandshakeProcedure, "The handshake procedure was not completed successfully before application data was received") \
    X(seErrorPublicKeyLength, "The pulic key length should be at least 1024 bits") \
    X(seErrorDiffieHelmanKeyLength, "The Diffie-Helman key length should be at least 1024 bits") \
    X(seFailureAlert, "The other side has sent a failure alert: [%d]") \
    X(seNotAgreeOnProtocol, "The client and server could not agree on the protocol version to use") \
    X(seMissingExtension, "Required extension is missing") \
    X(seNormalConnectionIsNotSupported, "Only changing from a normal connection to a secure connection is supported") \
    X(seServerCertificateNotSpecified, "The server certificate is not specified") \
    X(seCertificateMustBePrivate, "If a certificate is specified, it must have a private key") \
    X(seSsl3PseudoRandomError, "The SSL3 pseudo random function can only output 416 bytes") \
    X(seInvalidOperation, "Invalid operation") \
    X(seWrongExtensionData, "Wrong extension data") \
    X(seInvalidRenegotiationInfo, "Invalid renegotiation info") \
    X(seRenegotiationDenied, "Renegotiation is denied") \
    X(seUnsupportedExtension, "Unsupported extension: %s") \
    X(seSessionTicketDenied, "Session Ticket extension is denied") \
    X(seExtensionClassDuplicated, "Extension class is duplicated: %s") \
    X(seCertificateNotCorrespondToCertificateRequest, "The certificate does not correspond to the received Certificate Request") \
    X(seCertificateNotCorrespondToRequiredSignatureAlgorithms, "The certificate does not correspond to the required signature algorithms") \
    X(seInvalidSignatureSchemeAlgorithm, "Invalid Signature Scheme algorithm") \
    X(seSSLNegotiationCommandFailed, "SSL negotiation command is failed") \
    X(seExtendedMasterSecretModeRequired, "The Extended Master Secret mode is required") \
    X(seKeyNotReady, "Key is not ready") \
    X(seBrokenKey, "Key is broken") \
    X(seIPCorruptData, "Invalid PKCS1 padding, data is corrupt") \
    X(seNegativeUnderflow, "Value negative underflow") \
    X(seValueHasNoInverse, "The BigInteger value has no inverse") \
    X(seInvalidBigIntegerRadix, "Radix must be in following range: [2..36]") \
    X(seNotPositiveExponents, "Only positive exponent is allowed") \
    X(seNullName, "Name is empty") \
    X(seCannotSignData, "The data can not be signed by a non private key") \
    X(seCannotDecryptData, "The data can not be decrypted by a non private key") \
    X(seDSACannotEncrypt, "A DSA key cannot encrypt") \
    X(seECCannotEncrypt, "An elliptic curve key cannot encrypt") \
    X(seCipherNotSupported, "This cipher algorithm is not supported") \
    X(seWrongDataFormat, "Wrong data format") \
    X(seDuplicateObjName, "Object name is duplicated") \
    X(seCertificateNotExists, "Certificate not exists") \
    X(seCertificateNotValid, "The certificate is not valid") \
    X(seCertNotValidityPeriod, "The certificate is not within its validity period") \
    X(seCertCANotValid, "The basic constraints of the certificate are not valid, or they are missing") \
    X(seCertKeyUsageNotValid, "The certificate key usage extension is not valid") \
    X(seIssuerNotEqualSubject, "The certificate issuer is not equal to the parent certificate subject") \
    X(seInvalidSubjectName, "The certificate subject name is not complies the server DNS name") \
    X(seCertNotTrusted, "The certificate is not trusted by the trust provider") \
    X(seCertSignatureNotValid, "The certificate signature is not valid") \
    X(seInsecureSignature, "The certificate has insecure signature") \
    X(seForbiddenSignature, "The certificate has forbidden signature") \
    X(seInvalidPolicies, "The certificate policies extension is not valid") \
    X(seUnknownCriticalExtension, "The certificate contains unknown critical extension") \
    X(seCRLNotFound, "The CRL is not found") \
    X(seCRLIsNotValid, "The CRL is not valid") \
    X(seCertificateIsRevoked, "The certificate is revoked") \
    X(seNonCertificate, "The data holds no certificate") \
    X(seBadKeyData, "Could not import key from the data: %s") \
    X(seDistinguishedNameNotFound, "Distinguished name %s not found") \
    X(seWrongCertContext, "Wrong certificate format") \
    X(seWrongCRLContext, "Wrong CRL format") \
    X(seChangingReadOnlyStorage, "Storage is read-only") \
    X(seUnknownMGFId, "Unknown identifier of mask generation function") \
    X(sePointInfinitive, "Point is Infinitive") \
    X(seUnsupportedECParameters, "Elliptic Curve parameters are not supported") \
    X(seUnknownEllipticCurveId, "Unknown Elliptic Curve identifier") \
    X(seWrongECPointFormat, "Wrong Elliptic Curve point format") \
    X(seWrongPKCS12Context, "Wrong PKCS #12 format") \
    X(sePKCS12DataBroken, "PKCS #12 data is broken") \
    X(sePasswordNotSpecified, "Password is not specified") \
    X(seUnsupportedKeyEncryption, "Encryption of the key is not supported") \
    X(seUnsupportedBCryptParameters, "BCrypt parameters are not supported") \
    X(seEmptyFileExtension, "File extension is empty")

// clang-format on

#define QS_ERROR_MEMBER(member, text) member,
enum class TQsErrorCode : std::uint16_t { QS_ERRORS(QS_ERROR_MEMBER) };
#undef QS_ERROR_MEMBER

// The text of a code, with its placeholders.
const char* QsErrorMessage(TQsErrorCode code);

// Callers that react to one particular failure test the code, not the text.
class EQsError : public Exception {
public:
    // The text of the code as it stands: placeholders are not filled.
    explicit EQsError(TQsErrorCode code) : EQsError(code, QsErrorMessage(code)) {}
    EQsError(TQsErrorCode code, const std::string& message) : Exception(message), ErrorCode(code) {}
    explicit EQsError(const std::string& message) : EQsError(TQsErrorCode::seInternalError, message) {}

    TQsErrorCode ErrorCode;
};
