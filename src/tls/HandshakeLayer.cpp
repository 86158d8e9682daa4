/*
 * Cuts handshake messages out of records, keeps the transcript of what both ends have said, and
 * does the steps that client and server share: certificates, signatures, Finished and keys. A
 * record enters at ProcessRecord; a handshake message is then read by the derived class, joins the
 * transcript, and has its consequences drawn in AfterMessage. What is sent is built in message_
 * and joins the same transcript, so the order of calls decides what each hash, signature and key
 * covers. session_ holds the version, suite and master secret that most steps depend on, so these
 * have to be settled first. Before TLS 1.3 a ChangeCipherSpec switches the keys, in TLS 1.3 the
 * traffic secrets do.
 */
#include "tls/HandshakeLayer.h"

#include <ctime>

#include "crypto/Random.h"

using enum TQsAlertDescription;
using enum TQsErrorCode;
using enum TQsHandshakeType;
using enum TQsSSLProtocol;
using enum TTLSExtensionType;

namespace {

// One byte for the type and three for the length of the body.
constexpr std::size_t messageHeaderSize = 4;
constexpr std::size_t maxMessageSize = 256 * 1024;  // no honest peer has that many certificates
// For TLS 1.0 to 1.2. SSL 3.0 and TLS 1.3 take the length from their hash instead.
constexpr std::size_t verifyDataSize = 12;
constexpr std::size_t minRsaBits = 1024;

// These are warnings when sent; the peer may go on, we never do.
constexpr TQsAlertDescription warnings[] = {adCloseNotify,        adBadCertificate,     adUnsupportedCertificate,
                                            adCertificateRevoked, adCertificateExpired, adCertificateUnknown,
                                            adUserCanceled,       adNoRenegotiation};

}  // namespace

THandshakeLayer::THandshakeLayer(const TQsSecurityOptions& options, TRecordLayer& records)
    : options_(options), records_(records) {
    // No version is agreed yet, so the first records carry the lowest one the options allow.
    records_.SetWriteVersion(options.Protocols.Min());
    if (options.OwnCertificate) options.OwnCertificate->CheckKey();
    for (const auto& own : options.ClientCertificates) own.CheckKey();
}

// Needs room for at least four bytes. The time goes in last, over the first four random ones; the
// other way round it would be lost.
void THandshakeLayer::DrawRandom(std::span<std::byte> random) {
    DefaultRandom().Random(random);
    StoreBE<std::uint32_t>(random.data(), static_cast<std::uint32_t>(std::time(nullptr)));
}

// Leaves type, three bytes of length and body in message_; a body of 36 bytes makes 40. The length
// is filled in when the TlsVector goes out of scope, so the message is complete only after the
// return. The next call overwrites it.
void THandshakeLayer::WriteMessage(TQsHandshakeType type, FunctionRef<void(ByteBuffer&)> writeBody) {
    message_.Clear();
    message_.AppendBE<std::uint8_t>(static_cast<std::uint8_t>(type));
    const TlsVector body(message_, 3);
    writeBody(message_);
}

void THandshakeLayer::SendMessage() {
    // The transcript takes the message with its header but without that of the record, since both
    // ends may cut records differently.
    transcript_.Add(message_.Data());
    records_.Write(TQsContentType::ctHandshake, message_.Data());
}

void THandshakeLayer::SendAlert(TQsAlertDescription description) {
    const bool isWarning = Contains(warnings, description);
    const std::byte alert[] = {static_cast<std::byte>(isWarning ? TQsAlertLevel::alWarning : TQsAlertLevel::alFatal),
                               static_cast<std::byte>(description)};
    records_.Write(TQsContentType::ctAlert, alert);
}

void THandshakeLayer::SendCloseNotify() {
    // The flag is set before anything is written, so answering the peer's close_notify after our
    // own sends no second one.
    if (!std::exchange(closeNotifySent_, true)) SendAlert(adCloseNotify);
}

// Application data belongs to the owner of the connection; here it ends in the default branch as
// an unexpected message.
void THandshakeLayer::ProcessRecord(const TRecordContent& content) {
    switch (content.Type) {
        case TQsContentType::ctHandshake:
            return ProcessHandshake(content.Data);
        case TQsContentType::ctChangeCipherSpec:
            return ProcessChangeCipherSpec(content.Data);
        case TQsContentType::ctAlert:
            return ProcessAlert(content.Data);
        default:
            throw EQsAlertError(adUnexpectedMessage, seUnknownMessageType);
    }
}

// A record may hold several messages, and a message may need several records.
void THandshakeLayer::ProcessHandshake(std::span<const std::byte> data) {
    // An empty handshake record would bring nothing forward, and a peer could send them without
    // end.
    if (data.empty()) throw EQsAlertError(adDecodeError, seInvalidMessage);
    const bool isContinued = !partialMessage_.IsEmpty();
    if (isContinued) {
        partialMessage_.Append(data);
        // From here on data may look into partialMessage_, which must therefore stay untouched
        // until the loop is done.
        data = partialMessage_.Data();
    }
    for (bool isFirst = true; data.size() >= messageHeaderSize; isFirst = false) {
        // The mask drops the type, which is the top byte: 01 00 00 2A gives a body of 42 bytes and
        // a size of 46.
        const std::size_t size = messageHeaderSize + (LoadBE<std::uint32_t>(data.data()) & 0xFFFFFF);
        // Checked before the rest has arrived. Otherwise a length of three bytes could make us
        // collect up to 16 MB.
        if (size > maxMessageSize) throw EQsAlertError(adIllegalParameter, seInvalidMessage);
        if (size > data.size()) break;
        const auto type = static_cast<TQsHandshakeType>(data[0]);
        // What changes keys begins with a record of its own. A hello has to be in one piece, but for short encrypted records.
        const bool isHello = type == htClientHello || type == htServerHello;
        const bool needsStart = isHello || type == htEndOfEarlyData || type == htKeyUpdate;
        const bool isSplit = isContinued && !(isHello && records_.IsReadingEncrypted());
        // A Finished may follow other messages in its record, but must not have begun in an
        // earlier one. The first message of a continued buffer is the one that did; the second
        // began in the present record.
        if ((needsStart && (isSplit || !isFirst)) || (type == htFinished && isContinued && isFirst))
            throw EQsAlertError(adUnexpectedMessage, seUnexpectedPacketType);
        // InstallReadKeys looks at this. Of 100 bytes with a message of 40 in front, 60 are left,
        // and a change of keys is refused.
        unreadInRecord_ = data.size() - size;
        ProcessOneMessage(data.first(size));
        data = data.subspan(size);
    }
    unreadInRecord_ = 0;
    // Nothing was consumed, so the buffer already holds just what has to be kept.
    if (isContinued && data.size() == partialMessage_.Size()) return;  // and needs more still
    // A copy, because data may point into the buffer that is cleared next. With no rest the buffer
    // ends up empty, which a ChangeCipherSpec requires.
    const Bytes rest(data.begin(), data.end());
    partialMessage_.Clear();
    partialMessage_.Append(rest);
}

void THandshakeLayer::ProcessOneMessage(std::span<const std::byte> message) {
    const auto type = static_cast<TQsHandshakeType>(message[0]);
    // Comes before the transcript grows, since a Finished or CertificateVerify covers the messages
    // before it and not itself. AfterMessage then sees a hash that includes this message.
    ProcessMessage(type, TlsReader(message.subspan(messageHeaderSize)));
    if (type != htHelloRequest) lastMessage_ = type;  // a HelloRequest may come at any time, and means nothing here
    // What TLS 1.3 sends after the handshake stands alone.
    if (type != htHelloRequest && type != htKeyUpdate && !(IsTls13() && type == htNewSessionTicket)) transcript_.Add(message);
    AfterMessage(type);
}

// A close_notify counts at any level. Otherwise level 2 ends the connection, and a lower one is
// passed over before TLS 1.3. In TLS 1.3 it is passed over just for user_canceled: a
// bad_certificate sent as a warning throws there.
void THandshakeLayer::ProcessAlert(std::span<const std::byte> data) {
    if (data.size() != 2) throw EQsAlertError(adDecodeError, seInvalidMessage);
    const auto description = static_cast<TQsAlertDescription>(data[1]);
    if (description == adCloseNotify) {
        closedByPeer_ = true;
        SendCloseNotify();
        return;
    }
    if (description == adNoRenegotiation && !handshaking_) hello_ = Hello::None;  // everything stays as it is
    // TLS 1.3 knows no warnings besides the end of the connection and of the user's patience.
    if (data[0] != std::byte{2} && !(IsTls13() && description != adUserCanceled)) return;
    std::string text = "The other side has sent a failure alert: [" + std::to_string(static_cast<int>(description)) + "]";
    // The text prints this as the minor version, so it relies on the numbers of TQsSSLProtocol
    // being one higher.
    const int newest = static_cast<int>(options_.Protocols.Max()) - 1;
    if (description == adProtocolVersion)
        text += ". It does not take TLS 1." + std::to_string(newest) + " or older, and this connection speaks nothing newer";
    throw EQsError(seFailureAlert, text);
}

void THandshakeLayer::ProcessChangeCipherSpec(std::span<const std::byte> data) {
    if (data.size() != 1 || data[0] != std::byte{1}) throw EQsAlertError(adDecodeError, seInvalidMessage);
    // A message must not begin under the old keys and end under the new ones.
    if (!IsChangeCipherSpecExpected() || !partialMessage_.IsEmpty())
        throw EQsAlertError(adUnexpectedMessage, seUnexpectedPacketType);
    if (IsTls13()) return;  // it is only there for old machines on the way
    // We read with the peer's keys: a server takes the client's, a client the server's.
    records_.SetReadCipher(std::make_unique<RecordCipher>(*session_.Suite, session_.Protocol,
                                                          IsServer() ? PendingKeys().Client : PendingKeys().Server));
    // Not a handshake message and not in the transcript, but noted here so that the order of
    // messages can be checked.
    lastMessage_ = htChangeCipherSpec;
}

void THandshakeLayer::SendChangeCipherSpec() {
    constexpr std::byte one{1};
    // This record still goes out under the old cipher; what follows it uses the new one.
    records_.Write(TQsContentType::ctChangeCipherSpec, {&one, 1});
    if (IsTls13()) return;
    records_.SetWriteCipher(std::make_unique<RecordCipher>(*session_.Suite, session_.Protocol,
                                                           IsServer() ? PendingKeys().Server : PendingKeys().Client));
}

// Derived at the first use and shared by both directions. The master secret and both randoms must
// be final by then. EndHandshake drops the block, so that a renegotiation derives its own.
const TKeyBlock& THandshakeLayer::PendingKeys() {
    if (!pendingKeys_) pendingKeys_ = DeriveKeyBlock(session_.Protocol, *session_.Suite, session_.MasterSecret, randoms_);
    return *pendingKeys_;
}

void THandshakeLayer::CheckRenegotiationInfo(bool isRenegotiation, std::span<const std::byte> verifyData) {
    // A first handshake may do without the extension, and isSecureRenegotiation_ is then left as
    // it was. A renegotiation without it could not be tied to the handshake before.
    if (!peerExtensions_.Has(etRenegotiationIndication)) {
        if (isRenegotiation) throw EQsAlertError(adHandshakeFailure, seRenegotiationDenied);
        return;
    }
    auto info = peerExtensions_.Read(etRenegotiationIndication);
    // The whole body must be this one vector. With empty verifyData the peer's field has to be
    // empty, too.
    if (!std::ranges::equal(info.ReadVector8(), verifyData) || !info.AtEnd())
        throw EQsAlertError(adHandshakeFailure, seInvalidRenegotiationInfo);
    isSecureRenegotiation_ = true;
}

void THandshakeLayer::ChooseExtendedMasterSecret() {
    using enum TQsExtendedMasterSecretMode;
    // SSL 3.0 has no such derivation, so it counts as disabled whatever the options say; if they
    // require it, the check below still uses this mode.
    const auto mode = session_.Protocol == spSsl3 ? emsmDisable : options_.ExtendedMasterSecretMode;
    const auto* wish = peerExtensions_.Find(etExtendedMasterSecret);
    if (wish && !wish->Body.empty()) throw EQsAlertError(adDecodeError, seWrongExtensionData);
    // Read before the next line overwrites it. If it was true and the peer now leaves the
    // extension out, the handshake fails even where the options do not require it.
    const bool hadIt = session_.ExtendedMasterSecret;  // a new handshake never protects less
    session_.ExtendedMasterSecret = mode != emsmDisable && wish;
    if ((mode == emsmRequire || hadIt) && !session_.ExtendedMasterSecret)
        throw EQsAlertError(adHandshakeFailure, seExtendedMasterSecretModeRequired);
}

void THandshakeLayer::SetMasterSecret(std::span<const std::byte> preMasterSecret) {
    // The extended form hashes the transcript, which must then reach up to and including the
    // ClientKeyExchange; called earlier, the two ends would get different secrets. The older form
    // depends on the randoms instead.
    session_.MasterSecret =
        session_.ExtendedMasterSecret
            ? DeriveExtendedMasterSecret(session_.Protocol, *session_.Suite, preMasterSecret, transcript_.Hash())
            : DeriveMasterSecret(session_.Protocol, *session_.Suite, preMasterSecret, randoms_);
}

// The span looks into the options or a static table, so it is good as long as the options live.
std::span<const TQsKExNamedGroupType> THandshakeLayer::NamedGroups() const {
    using enum TQsKExNamedGroupType;
    static constexpr TQsKExNamedGroupType usual[] = {
        kex_x25519,    kex_secp384r1, kex_secp256r1, kex_secp521r1, kex_sect571r1, kex_sect571k1, kex_sect409r1, kex_sect409k1,
        kex_sect283r1, kex_sect283k1, kex_secp256k1, kex_ffDHE2048, kex_ffDHE3072, kex_ffDHE4096, kex_ffDHE6144, kex_ffDHE8192};
    if (options_.NamedGroups.empty()) return usual;
    return options_.NamedGroups;
}

void THandshakeLayer::ApplyRecordSizeLimit(TlsReader body) {
    const std::size_t limit = body.ReadUInt16();
    if (limit < 64 || limit > TRecordLayer::MaxFragment + 1 || !body.AtEnd())
        throw EQsAlertError(adIllegalParameter, seWrongExtensionData);
    // A limit of 1000 leaves 999 bytes of content in TLS 1.3 and 1000 before it. The version must
    // be settled before this is called.
    const std::size_t typeSize = IsTls13() ? 1 : 0;  // the real type of the record counts
    records_.SetWriteLimit(std::min(limit - typeSize, TRecordLayer::MaxFragment));
    if (options_.RecordSizeLimit != 0)  // the peer has been told, and knows what it means
        records_.SetReadLimit(std::min(options_.RecordSizeLimit - typeSize, TRecordLayer::MaxFragment));
}

void THandshakeLayer::ApplyMaxFragmentLength(TlsReader body) {
    const int code = body.ReadUInt8();
    if (code < 1 || code > 4 || !body.AtEnd()) throw EQsAlertError(adIllegalParameter, seWrongExtensionData);
    // The codes 1 to 4 stand for 512, 1024, 2048 and 4096 bytes, and bind both directions.
    records_.SetWriteLimit(std::size_t{256} << code);
    records_.SetReadLimit(std::size_t{256} << code);
}

void THandshakeLayer::EndHandshake() {
    handshaking_ = false;
    pendingKeys_.reset();
    transcript_.Clear();
    schedule_.reset();
    // The buffer may still hold key material, so it is overwritten before it is given up. The
    // verify data, session and application secrets outlive the handshake.
    Wipe(message_.Data());
    message_ = {};
}

// ---- certificates ----

void THandshakeLayer::SendCertificate(const TQsOwnCertificate* certificate) {
    SendMessage(htCertificate, [&](ByteBuffer& body) {
        if (IsTls13()) AppendVector(body, 1, requestContext_);
        const TlsVector list(body, 3);
        // An empty list is a proper message: it says that there is no certificate to show.
        if (!certificate) return;
        for (const auto& link : certificate->Chain) {
            AppendVector(body, 3, link->GetRawData());
            if (IsTls13()) body.AppendBE<std::uint16_t>(0);  // no extensions
        }
    });
}

void THandshakeLayer::ReadCertificates(TlsReader body) {
    peerCertificates_.clear();
    // The context ties the answer to the request it belongs to.
    if (IsTls13() && !std::ranges::equal(body.ReadVector8(), requestContext_))
        throw EQsAlertError(adDecodeError, seInvalidMessage);
    for (TlsReader list(body.ReadVector24()); !list.AtEnd();) {
        const auto data = list.ReadVector24();
        if (IsTls13()) list.ReadVector16();
        try {
            peerCertificates_.push_back(TQsCertificate::Import(data));
        } catch (const EQsError&) {
            // Turned into an alert error, so that the peer learns its certificate could not be
            // decoded.
            throw EQsAlertError(adDecodeError, seInvalidMessage);
        }
    }
    body.Finish();
    session_.PeerCertificates = peerCertificates_;
    // The first certificate is the peer's own, and its key has to check the signatures that
    // follow.
    if (!peerCertificates_.empty()) {
        const TQsKey& key = peerCertificates_.front()->GetKey();
        if (!key.IsReady() || key.GetAlgorithm() == TQsAsymmetricAlgorithm::aaDSA)
            throw EQsAlertError(adHandshakeFailure, seInvalidPublicKeyAlgorithm);
        if (key.GetAlgorithm() == TQsAsymmetricAlgorithm::aaRSA && key.GetBitCount() < minRsaBits)
            throw EQsAlertError(adInsufficientSecurity, seErrorPublicKeyLength);
    } else if (!IsServer()) {
        // A server has to show a certificate. A client may send an empty list, which goes on to
        // CheckPeerCertificates with the options.
        throw EQsAlertError(adDecodeError, sePeerCertificateNotReceived);
    }
    if (IsServer()) session_.ShownCertificate = peerCertificates_.empty() ? nullptr : peerCertificates_.front();
    CheckPeerCertificates(peerCertificates_, options_);
}

Bytes THandshakeLayer::SignedKeyExchange(std::span<const std::byte> parameters) const {
    // The client's random, the server's, then the parameters: 64 bytes in front that bind the
    // signature to this handshake, so it is of no use in another.
    Bytes content(randoms_.begin(), randoms_.end());
    content.insert(content.end(), parameters.begin(), parameters.end());
    return content;
}

Bytes THandshakeLayer::CertificateVerifyContent(bool ofServer) const {
    // The messages themselves and not their hash, because the signature may use another hash than
    // the transcript.
    if (!IsTls13()) return ToBytes(transcript_.Messages());
    ByteBuffer content;
    // With SHA-256 the content has 130 bytes: 64 spaces, 33 of text, a zero and 32 of hash. The
    // text names the signer's side, so a client's signature cannot pass for a server's.
    std::ranges::fill(content.Extend(64), std::byte{' '});
    content.Append(ofServer ? "TLS 1.3, server CertificateVerify" : "TLS 1.3, client CertificateVerify");
    content.AppendBE<std::uint8_t>(0);
    content.Append(transcript_.Hash());
    return ToBytes(content.Data());
}

void THandshakeLayer::SendCertificateVerify(const TQsOwnCertificate& certificate,
                                            std::span<const TQsSSLSignatureScheme> accepted) {
    std::optional<TQsSSLSignatureScheme> scheme;
    // Older versions name no scheme in the message, so it stays empty for them.
    if (session_.Protocol >= spTls12) {
        scheme = ChooseSignatureScheme(*certificate.Chain.front(), accepted, session_.Protocol);
        if (!scheme) throw EQsAlertError(adUnsupportedCertificate, seCertificateNotCorrespondToCertificateRequest);
    }
    // The body is written before SendMessage adds the message to the transcript, so the signature
    // covers all messages up to this one.
    SendMessage(htCertificateVerify, [&](ByteBuffer& body) {
        if (session_.Protocol == spSsl3) {
            AppendDigestSignature(body, transcript_.Ssl3Hash(session_.MasterSecret), certificate.Key);
        } else {
            AppendSignature(body, CertificateVerifyContent(IsServer()), certificate.Key, scheme);
        }
    });
}

void THandshakeLayer::ReadCertificateVerify(TlsReader body) {
    if (peerCertificates_.empty()) throw EQsAlertError(adUnexpectedMessage, sePeerCertificateNotReceived);
    const TQsKey& key = peerCertificates_.front()->GetKey();
    if (session_.Protocol == spSsl3) {
        CheckDigestSignature(body, transcript_.Ssl3Hash(session_.MasterSecret), key);
    } else {
        if (session_.Protocol == spTls12) {  // where nobody was asked for SHA-1
            // Peeks through a copy of the reader, so that CheckSignature still finds the scheme at
            // the start of body.
            const auto* info = FindSignatureScheme(static_cast<TQsSSLSignatureScheme>(TlsReader(body).ReadUInt16()));
            if (info && info->Hash == TQsHashAlgorithm::haSHA1)
                throw EQsAlertError(adInsufficientSecurity, seCertificateNotCorrespondToRequiredSignatureAlgorithms);
        }
        // The peer signed, so the content is that of the other side.
        CheckSignature(body, CertificateVerifyContent(!IsServer()), key, session_.Protocol);
    }
    body.Finish();
}

// ---- the end of a handshake ----

Bytes THandshakeLayer::FinishedData(bool ofServer) const {
    // The master secret goes into this hash, and the label keeps the two ends' values apart.
    if (session_.Protocol == spSsl3) return transcript_.Ssl3Hash(session_.MasterSecret, ofServer ? "SRVR" : "CLNT");
    const Bytes hash = transcript_.Hash();
    if (IsTls13())
        return ComputeFinishedMac(session_.Suite->PrfHash(), ofServer == IsServer() ? ownTrafficSecret_ : peerTrafficSecret_,
                                  hash);
    const auto data = PseudoRandom(session_.Protocol, session_.Suite->PrfHash(), session_.MasterSecret,
                                   ofServer ? "server finished" : "client finished", hash, verifyDataSize);
    return ToBytes(data);
}

void THandshakeLayer::SendFinished() {
    Bytes& data = IsServer() ? serverVerifyData_ : clientVerifyData_;
    // Computed before the message joins the transcript, and kept because a renegotiation has to
    // repeat it.
    data = FinishedData(IsServer());
    SendMessage(htFinished, [&](ByteBuffer& body) { body.Append(data); });
    finishedSent_ = true;
}

void THandshakeLayer::ReadFinished(TlsReader body) {
    Bytes& data = IsServer() ? clientVerifyData_ : serverVerifyData_;
    // What is kept is our own result, which equals the peer's once the checks below have passed.
    data = FinishedData(!IsServer());
    if (body.Rest().size() != data.size()) throw EQsAlertError(adDecodeError, seInvalidMessage);
    // Takes the same time wherever the first difference is, so the timing tells nothing about the
    // right value.
    if (ConstantTimeCompare(body.Rest(), data) != 0) throw EQsAlertError(adDecryptError, seHashVerificationNotCorrespond);
}

// ---- keys of TLS 1.3 ----

void THandshakeLayer::ChooseHandshakeKeys(std::span<const std::byte> sharedSecret) {
    // The schedule must exist already, and the transcript must end with the ServerHello, or the
    // two ends derive different keys.
    schedule_->Advance(sharedSecret);
    const Bytes hash = transcript_.Hash();
    ownTrafficSecret_ = schedule_->Derive(IsServer() ? "s hs traffic" : "c hs traffic", hash);
    peerTrafficSecret_ = schedule_->Derive(IsServer() ? "c hs traffic" : "s hs traffic", hash);
    InstallWriteKeys();
    InstallReadKeys();
}

void THandshakeLayer::DeriveApplicationSecrets() {
    // The transcript must end with the server's Finished here. The results are kept apart, as the
    // handshake secrets are still needed for the client's Finished.
    schedule_->Advance();
    const Bytes hash = transcript_.Hash();
    ownApplicationSecret_ = schedule_->Derive(IsServer() ? "s ap traffic" : "c ap traffic", hash);
    peerApplicationSecret_ = schedule_->Derive(IsServer() ? "c ap traffic" : "s ap traffic", hash);
}

void THandshakeLayer::InstallWriteKeys() {
    records_.SetWriteCipher(
        std::make_unique<RecordCipher>(*session_.Suite, spTls13, DeriveTrafficKeys(*session_.Suite, ownTrafficSecret_)));
}

void THandshakeLayer::InstallReadKeys() {
    // Bytes left behind the current message came under the old keys and must not be taken as
    // protected by the new ones.
    if (unreadInRecord_ != 0) throw EQsAlertError(adUnexpectedMessage, seUnexpectedPacketType);
    records_.SetReadCipher(
        std::make_unique<RecordCipher>(*session_.Suite, spTls13, DeriveTrafficKeys(*session_.Suite, peerTrafficSecret_)));
}

void THandshakeLayer::SendKeyUpdate(bool request) {
    WriteMessage(htKeyUpdate, [&](ByteBuffer& body) { body.AppendBE<std::uint8_t>(request ? 1 : 0); });
    // Written directly and not by SendMessage, which would add it to the transcript. It goes out
    // under the old keys, and the peer changes its reading keys after it.
    records_.Write(TQsContentType::ctHandshake, message_.Data());
    // The step goes one way: the new secret does not reveal the earlier one.
    ownTrafficSecret_ = NextTrafficSecret(session_.Suite->PrfHash(), ownTrafficSecret_);
    InstallWriteKeys();
}

void THandshakeLayer::ReadKeyUpdate(TlsReader body) {
    const int request = body.ReadUInt8();
    body.Finish();
    if (request > 1) throw EQsAlertError(adIllegalParameter, seInvalidMessage);
    peerTrafficSecret_ = NextTrafficSecret(session_.Suite->PrfHash(), peerTrafficSecret_);
    // Throws if anything follows the KeyUpdate in its record.
    InstallReadKeys();
    // The answer asks for nothing in return, or both ends would update forever.
    if (request == 1) SendKeyUpdate(false);
}
