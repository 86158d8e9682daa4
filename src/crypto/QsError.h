/*
 * Keeps error codes, their texts and the exception that carries them in step by means of one list,
 * QS_ERRORS. The list is expanded with different macros for X: here into the members of the
 * enumeration, and in the source file into the table of texts that QsErrorMessage indexes by the
 * code. The position of an entry is therefore its number, and adding an entry at the end gives
 * both the code and the text. EQsError takes its message from that table unless the caller brings
 * one, and keeps the code beside it for handlers to test.
 */
#pragma once

#include <cstdint>
#include <string>

#include "runtime/Error.h"

// Every failure of cryptography, certificates, TLS, SSH, HTTP and their relatives with its code and its text. Programs
// store and compare the numbers: a new one comes last.
// clang-format off
#define QS_ERRORS(X) \
    X(seSuccess, "") \
    X(seInternalError, "Internal Error") \
    X(seInvalidInputArgs, "Invalid input arguments") \
    X(seInvalidInputArg, "Invalid input argument: %s") \
    X(seNotOverriddenMethod, "Method must be overridden in the inherited class") \
    X(seInvalidObjectClass, "Invalid object class: %s expected instead of %s") \
    X(seAssignError, "Cannot assign a %s to a %s") \
    X(seInvalidEncData, "Encrypted data is corrupt") \
    X(seClientOpened, "Changing an option is not allowed when the client is open") \
    X(seServerOpened, "Changing an option is not allowed when the server is open") \
    X(seClientClosed, "Changing an option is not allowed when the client is closed") \
    X(seServerClosed, "Changing an option is not allowed when the server is closed") \
    X(seInvalidCipherAlgorithm, "Invalid cipher algorithm") \
    X(seInvalidHashAlgorithm, "Invalid hash algorithm") \
    X(seInvalidCompressionAlgorithm, "Invalid compression algorithm") \
    X(seInvalidPublicKeyAlgorithm, "Invalid public key algorithm") \
    X(seInvalidKeyExchangeAlgorithm, "Invalid key exchange algorithm") \
    X(seInvalidSignatureAlgorithm, "Invalid signature algorithm") \
    X(seUnknownHashAlgorithm, "Unknown hash algorithm") \
    X(seUnknownSignatureAlgorithm, "Unknown signature algorithm") \
    X(seCompressionNotSupported, "Compression is not supported") \
    X(seCompressorNotAssigned, "The compressor is not assigned") \
    X(seAcceptTimedOut, "No connection was accepted in time") \
    X(seConnectionNotSecure, "Connection is not secure") \
    X(seSourceConnectionNotSecure, "Source connection is not secure") \
    X(seInvalidReplyCode, "Reply code is invalid: %s") \
    X(seEventHandlerNotDefined, "The %s event handler is not defined") \
    X(seConnectionNotDefined, "Connection is not defined") \
    X(seChannelNotDefined, "Channel is not defined") \
    X(seConnectionTimeout, "Connection timeout expired") \
    X(seCannotSendData, "Cannot send data to server") \
    X(seCannotSendClientData, "Cannot send data to client") \
    X(seCannotListenPF, "Cannot listen forwarded port") \
    X(seHostKeysNotFound, "Host keys not found") \
    X(seHostKeyNotVerifed, "Host key not verified") \
    X(seUnexpectedEOP, "Unexpected end of data packet") \
    X(seNoPacketReceived, "Cannot authenticate - no packet received") \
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
    X(seClientNotDefined, "Client not defined") \
    X(seOpenChannelError, "Open Channel Error") \
    X(seBadKeyAlgorithm, "Algorithm of key %s is not %s") \
    X(seNotDirectChannel, "Direct mode must be set") \
    X(sePrivateKeyNotFound, "Private key not found") \
    X(seNotEnoughData, "There is no enough data to read") \
    X(seUnsupportedSessionType, "Unsupported session type: %s") \
    X(seUnsupportedRequestType, "Unsupported request type: %s") \
    X(seServerNotSupportShell, "SSH server does not support a shell") \
    X(seClientE_OutOfRange, "Client kex \"e\" is out of range") \
    X(seServerF_OutOfRange, "Server kex \"f\" is out of range") \
    X(seRemoteAndDirectSet, "Remote must be False when Direct is set") \
    X(seDynamicAndDirectSet, "Dynamic must be False when Direct is set") \
    X(seRemoteAndDynamicSet, "Remote must be False when Dynamic is set") \
    X(seChannelFailedAdministrativelyProhibited, "Opening channel is administratively prohibited") \
    X(sePasswdNotSupported, "SSH server does not support passwd command") \
    X(seUnknownReplyExtensionType, "Unknown type of the reply extension") \
    X(seUnknownFileType, "Unknown file type") \
    X(seUnknownTextHintValue, "Unknown value of the text hint") \
    X(seUnsupportedAttribute, "The file attribute is not supported") \
    X(seUnsupportedBlockMode, "The block mode is not supported") \
    X(seUnsupportedExtensionName, "The extension name is not supported") \
    X(seUnsupportedFileAttrData, "The data of the file attributes are not supported") \
    X(seServerNotSupportSFTP, "SSH server does not support SFTP") \
    X(seUnsupportedSFTPOperation, "The SFTP operation is not supported") \
    X(seUnknownSFTPClientVersion, "Unknown version of the SFTP client") \
    X(seUnknownSFTPServerVersion, "Unknown version of the SFTP server") \
    X(seSFTPClientActive, "Changing an option is not allowed when the SFTP client is active") \
    X(seInvalidFileHandle, "Invalid file handle") \
    X(seStreamReadError, "Cannot read from stream") \
    X(seSFTPServerError, "SFTP server error occurred: %s") \
    X(sePathNotAllowed, "Access to the path is not allowed") \
    X(seImpersonationLogonUserFail, "Impersonation logon user fail: %s") \
    X(seImpersonateUserFail, "Impersonate user fail: %s") \
    X(seSFTPInitializationFail, "SFTP Initialization fail: %s") \
    X(seOperationNotAllowedWhenNonBlocking, "The operation is not allowed in non-blocking mode") \
    X(seFileDownloadInterrupted, "The download of the file was interrupted") \
    X(seFileUploadInterrupted, "The upload of the file was interrupted") \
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
    X(seWrongPort, "Wrong port number") \
    X(seHashVerificationNotCorrespond, "The computed hash verification does not correspond to the recieved") \
    X(seCannotWriteSocketData, "Cannot write data to socket") \
    X(seSocketNotConnected, "Socket not connected") \
    X(seInvalidEllipticCurveName, "Invalid Elliptic Curve name") \
    X(seUnknownProtocolVersion, "Unknown protocol version") \
    X(seIllegalRandomParameter, "Illegal random parameter was received in the ServerHello message") \
    X(seIllegalSessionIDParameter, "Illegal session ID parameter was received in the ServerHello message") \
    X(seIllegalKeyShareParameters, "Illegal Key Share parameters were received in the ServerHello message") \
    X(seErrorServerKeyExchangeNonExportable, "The ServerKeyExchange message should not be sent for non-exportable ciphers") \
    X(seErrorServerKeyExchangePublicKey, "The public key in the ServerKeyExchange message is not valid") \
    X(sePeerCertificateNotReceived, "The peer certificate for authentication was not received from the other side") \
    X(seServerCertificateNotReceived, "The server certificate for authentication was not received from server") \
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
    X(seUnknownExtensionClass, "Unknown extension class type: %s") \
    X(seUnsupportedExtension, "Unsupported extension: %s") \
    X(seReceivedExtensionDuplicated, "Received extension is duplicated: %s") \
    X(seDataSentAfterShutdown, "Invalid SSL server behaviour - data was sent after the shutdown alert") \
    X(seSessionTicketDenied, "Session Ticket extension is denied") \
    X(seSourceSessionTicketAbsent, "Source client does not have Session ticket") \
    X(seExtensionClassDuplicated, "Extension class is duplicated: %s") \
    X(seCertificateNotCorrespondToCertificateRequest, "The certificate does not correspond to the received Certificate Request") \
    X(seCertificateNotCorrespondToRequiredSignatureAlgorithms, "The certificate does not correspond to the required signature algorithms") \
    X(seInvalidSignatureSchemeAlgorithm, "Invalid Signature Scheme algorithm") \
    X(seCookiesInInitialClientHello, "Client must not use cookies in its initial ClientHello") \
    X(seSSLNegotiationCommandFailed, "SSL negotiation command is failed") \
    X(seExtendedMasterSecretModeRequired, "The Extended Master Secret mode is required") \
    X(seDuplicateKExNamedGroup, "KEx named group is duplicated") \
    X(seSesionTicketTimeExpired, "Sesion ticket time expired") \
    X(seCryptoAPIStorageNotSupportUsers, "The system storage does not support users") \
    X(seCryptoAPIStorageNotSupportCRLs, "The system storage does not support CRLs") \
    X(seObjNotReady, "%s is not ready") \
    X(seKeyNotReady, "Key is not ready") \
    X(seBrokenKey, "Key is broken") \
    X(seStorageNoSet, "Storage is no set") \
    X(seIPCorruptData, "Invalid PKCS1 padding, data is corrupt") \
    X(seHashChangedAfterWrite, "The hash algorithm can not be changed after data was written") \
    X(sePositiveOverflow, "Value positive overflow") \
    X(seNegativeUnderflow, "Value negative underflow") \
    X(seValueHasNoInverse, "The BigInteger value has no inverse") \
    X(seInvalidBigIntegerRadix, "Radix must be in following range: [2..36]") \
    X(seBitCountMultiple, "The bit count of the key must be a multiple of 8") \
    X(seUseGenerateECMethod, "An elliptic curve key is generated by the GenerateEC method") \
    X(seNotPositiveExponents, "Only positive exponent is allowed") \
    X(seCSPError, "The cryptographic provider reported an error") \
    X(seNotCompatibleFormatWithPublicKeyOnly, "The format can not hold a public key alone") \
    X(seNotCompatibleFormatWithECKey, "The format can not hold an elliptic curve key") \
    X(seNotCompatibleFormatWithPassphrase, "The format can not be protected by a passphrase") \
    X(seNotCompatibleFormatWithComment, "The format can not hold a comment") \
    X(seNullName, "Name is empty") \
    X(seCannotSignData, "The data can not be signed by a non private key") \
    X(seCannotDecryptData, "The data can not be decrypted by a non private key") \
    X(seDSACannotEncrypt, "A DSA key cannot encrypt") \
    X(seECCannotEncrypt, "An elliptic curve key cannot encrypt") \
    X(seCipherNotSupported, "This cipher algorithm is not supported") \
    X(seKeyAuthNotSupported, "Authentication by key is not supported") \
    X(seWrongDataFormat, "Wrong data format") \
    X(seObjectNotFound, "Object not found") \
    X(seKeyPathNotFound, "The path of the key was not found") \
    X(seObjectAlreadyExists, "An object named %s already exists") \
    X(seKeyNotPrivate, "The key is not private") \
    X(seObjNameMissing, "Object name is missing") \
    X(seDuplicateObjName, "Object name is duplicated") \
    X(seUserNameMissing, "User name is missing") \
    X(seDuplicateUserName, "User name is duplicated") \
    X(seCertificateNameMissing, "Certificate name is missing") \
    X(seDuplicateCertificateName, "Certificate name is duplicated") \
    X(seCertificateNotExists, "Certificate not exists") \
    X(seCertificateNotReady, "Certificate is not ready") \
    X(seCRLNotReady, "CRL is not ready") \
    X(seLargeExpLength, "The exponent is too long") \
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
    X(seEmptyStorageName, "Storage name is empty") \
    X(seErrorRequestingIssuer, "The issuer of the certificate could not be read") \
    X(seErrorRequestingSubject, "The subject of the certificate could not be read") \
    X(seCannotFindCertificate, "The certificate could not be found in the storage") \
    X(seBadKeyData, "Could not import key from the data: %s") \
    X(seErrorSigningData, "An error occurred when signing data: %s") \
    X(seErrorVerifyingData, "An error occurred when verifying data: %s") \
    X(seErrorEncryptingData, "An error occurred when encrypting data: %s") \
    X(seUnableFindCertChain, "Unable to find the certificate chain") \
    X(seUnableVerifyCert, "Unable to verify the certificate: %s") \
    X(seDistinguishedNameNotFound, "Distinguished name %s not found") \
    X(seCertStorageCannotBeChanged, "The storage of the certificate can not be changed") \
    X(seWrongCertContext, "Wrong certificate format") \
    X(seWrongCRLContext, "Wrong CRL format") \
    X(seCertKeyCannotBeChanged, "The key of the certificate can not be changed") \
    X(seCannotOpenRegistry, "Cannot open the registry") \
    X(seCannotFindProviderName, "The name of the cryptographic provider was not found") \
    X(seChangingReadOnlyStorage, "Storage is read-only") \
    X(seUnknownAlgorithm, "Unknown algorithm %s") \
    X(seUnknownMGFId, "Unknown identifier of mask generation function") \
    X(seImproperPaddingMode, "Improper padding mode") \
    X(seChangingReadOnlyObject, "Object is read-only") \
    X(sewNAFError, "Error on Non-Adjacent Form comptuting") \
    X(sePointInfinitive, "Point is Infinitive") \
    X(seUnknownECParametersFormat, "Unknown EC parameters format") \
    X(seUnsupportedECParameters, "Elliptic Curve parameters are not supported") \
    X(seUnknownEllipticCurveId, "Unknown Elliptic Curve identifier") \
    X(seECCryptographyNotInitialized, "ECCryptography is not initialized") \
    X(seWrongECPointFormat, "Wrong Elliptic Curve point format") \
    X(seWrongEllipticCurvesParameters, "Wrong Elliptic Curves parameters") \
    X(sePreHashTypeNotSupported, "This PreHash type is not supported") \
    X(seWrongPKCS12Context, "Wrong PKCS #12 format") \
    X(sePKCS12DataBroken, "PKCS #12 data is broken") \
    X(seCertificateSignNotSet, "The certificate for signing is not set") \
    X(seCertificateEncNotSet, "The certificate for encryption is not set") \
    X(sePasswordNotSpecified, "Password is not specified") \
    X(seUnsupportedKeyEncryption, "Encryption of the key is not supported") \
    X(seUnsupportedBCryptParameters, "BCrypt parameters are not supported") \
    X(seUnexpectedEndStorageContent, "Unexpected end of the storage content") \
    X(seEmptyFileExtension, "File extension is empty") \
    X(seCannotConvert, "Value cannot be converted to specified data type") \
    X(seChoiceLexemNotDefined, "The lexem of the choice is not defined") \
    X(seDataTypeIsSet, "The data type is already set") \
    X(seLexemNotFound, "Lexem '%s' not found") \
    X(seCertificateNotCorrespondToRecipient, "The certificate does not correspond to the recipient") \
    X(seNullSubjectKeyIdentifier, "The certificate has no subject key identifier") \
    X(seStorageAndCertNoSet, "Neither storage nor certificate is set") \
    X(seCertificateNotDefined, "Certificate is not defined") \
    X(seUnknownCertFormat, "Unknown certificate format") \
    X(seContentDataNotFound, "The content data were not found") \
    X(seSignatureNotFound, "The signature was not found") \
    X(seInvalidIdentifierType, "Invalid identifier type") \
    X(seInvalidRecipientInfo, "The information on the recipient is not valid") \
    X(seRecipientInfoNotSupported, "This kind of information on the recipient is not supported") \
    X(seEncryptionAlgorithmReadOnly, "The encryption algorithm can not be changed") \
    X(seDataNotEncrypted, "The data are not encrypted") \
    X(seDataNotSigned, "The data are not signed") \
    X(seSmallCertificateKeyLength, "The key of the certificate is too short") \
    X(seRecipientInfoNotFound, "The information on the recipient was not found") \
    X(seInvalidSignature, "The signature is not valid") \
    X(seMessageDigestNotExists, "The message digest is missing") \
    X(seInvalidMessageDigest, "The message digest is not valid") \
    X(seAttributeCannotBeIncluded, "The %s attribute cannot be included manually") \
    X(seNotSignedData, "The message does not hold signed data") \
    X(seNotEnvelopedData, "The message does not hold enveloped data") \
    X(seFTPClientActive, "Changing an option is not allowed when the FTP client is active") \
    X(seFTPClientNotConnected, "FTP client is not connected") \
    X(seFTPServerError, "FTP server error occurred: %s") \
    X(seFTPInvalidPortFormat, "Invalid Port format: %s") \
    X(seFTPOperationCancelled, "The FTP operation was cancelled") \
    X(seFTPSetNoPassiveModeWithUseNATFastConnection, "Passive mode must be set when the fast connection through NAT is used") \
    X(seFTPSetUseExtendedDataAddressWithIPv6, "The extended data address must be used with IPv6") \
    X(seFTPSetUseExtendedDataAddressWithUseNATFastConnection, "The extended data address must be used with the fast connection through NAT") \
    X(seFTPSetUseClearingControlChannelWithNoTLS, "The control channel can not be cleared without TLS") \
    X(seFTPSetEncryptDataChannelWithNoTLS, "The data channel can not be encrypted without TLS") \
    X(seFTPSetEncryptDataChannelAfterCCC, "The encryption of the data channel can not be changed once the control channel is clear") \
    X(seFTPEncryptionNoCompatibility, "The encryption settings of the two FTP servers are not compatible") \
    X(seFTPSiteToSiteWhenNATFastConnection, "Site-to-site transfer is not possible with the fast connection through NAT") \
    X(seFTPIPVersionsDifferent, "The two FTP servers use different IP versions") \
    X(seFTPTransferModesDifferent, "The two FTP servers use different transfer modes") \
    X(seFTPDataProtectionDifferent, "The two FTP servers protect their data differently") \
    X(seFTPSSCNNotSupported, "FTP server does not support the SSCN command") \
    X(seStartPositionMoreSize, "Start position can not be more than Size") \
    X(seStartPositionMoreEnd, "Start position can not be more than the end position") \
    X(seStartPositionMorePosition, "Start position can not be more than the position") \
    X(sePositionMoreSize, "Position can not be more than Size") \
    X(seConsumedPositionLessPosition, "The consumed position can not be less than the current position") \
    X(seExaminedPositionLessConsumed, "The examined position can not be less than the consumed position") \
    X(sePositionChanged, "The position was changed") \
    X(seSizeCanNotBeChanged, "Size can not be changed") \
    X(seSMTPServerError, "SMTP server error occurred: %s") \
    X(seSMTPClientActive, "Changing an option is not allowed when the SMTP client is active") \
    X(seSMTPClientNotConnected, "SMTP client is not connected") \
    X(seAttachCannotBeEncodedWhenTransferEncodingSet, "An attachment can not be encoded when the transfer encoding is set") \
    X(seSASLNotReady, "SASL is not ready") \
    X(seSASLNotSupported, "The specified SASL handlers are not supported: %s") \
    X(seSASLMechanismRequired, "A SASL mechanism is required") \
    X(seUnknownOTPMethod, "Unknown method of one-time passwords") \
    X(seClientIdNotDefined, "The client id is not defined") \
    X(seClientSecretNotDefined, "The client secret is not defined") \
    X(seMalformedAuthResponse, "Malformed OAUTH2 authorization response: %s") \
    X(seOAUTH2AuthorizationError, "OAUTH2 authorization error: %s") \
    X(seTimeoutWithoutReceivingMessage, "No message was received in time") \
    X(sePropertyNotDefined, "The %s property is not defined")

// clang-format on

#define QS_ERROR_MEMBER(member, text) member,
// No member is given a value, so they count up from seSuccess, which is 0 and so also what a
// value-initialised code holds. Inserting, removing or moving an entry renumbers what lies behind
// it: one more entry in front of seAuthenticationFailed would turn it from 37 into 38, and numbers
// stored before would then mean other errors. The underlying type leaves room for numbers up to
// 65535.
enum class TQsErrorCode : std::uint16_t { QS_ERRORS(QS_ERROR_MEMBER) };
#undef QS_ERROR_MEMBER
// Pins three numbers, near the beginning, in the middle and at the end, so that an entry inserted
// or removed before one of them stops the build. Two entries that change places between the pins
// are not noticed, nor is one removed and another added in the same stretch. An entry added after
// the last one leaves all three true, so the new code is pinned only when the last condition is
// moved on to it.
static_assert(int(TQsErrorCode::seAuthenticationFailed) == 37 && int(TQsErrorCode::seWrongPort) == 97 &&
              int(TQsErrorCode::sePropertyNotDefined) == 301);

// The text of a code, with its placeholders.
const char* QsErrorMessage(TQsErrorCode code);

// Callers that react to one particular failure test the code, not the text.
class EQsError : public Exception {
public:
    // The text of the code as it stands: placeholders are not filled.
    explicit EQsError(TQsErrorCode code) : EQsError(code, QsErrorMessage(code)) {}
    // The other two constructors end here. The message is taken as final text, so a caller whose
    // code has a placeholder fills it in before and passes the result: seInvalidInputArg raised by
    // its code alone reads "Invalid input argument: %s", with the %s still in it. Nothing ties the
    // message to the code, so a caller may word it freely while handlers still recognise the
    // failure.
    EQsError(TQsErrorCode code, const std::string& message) : Exception(message), ErrorCode(code) {}
    // For failures that have a text but no code of their own. They all carry seInternalError, so a
    // handler that tests the code cannot tell one from another; a failure that callers must react
    // to needs its own entry in the list.
    explicit EQsError(const std::string& message) : EQsError(TQsErrorCode::seInternalError, message) {}

    // Set by each constructor, so it holds a value whichever was used. It belongs to this class
    // and not to Exception: a handler has to catch EQsError to read it, and that handler must
    // stand before one for Exception, which would otherwise take the error first.
    TQsErrorCode ErrorCode;
};
