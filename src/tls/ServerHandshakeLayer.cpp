/*
 * Plays the server's part in a TLS handshake, from the client's hello to the last Finished, for
 * TLS 1.3 and for the versions before it. A message first has to fit the order kept by IsExpected,
 * then ProcessMessage reads it, and AfterMessage sends what it calls for. Reading a hello settles
 * version, suite, key share and resumption, in that order because each step rests on the ones
 * before; the results wait in hello_, session_, group_ and clientShare_ until SendFlight or
 * SendTls13Flight answers. The flags abbreviated_, finishedSent_ and isRetryAsked_ tell the later
 * steps which course the handshake has taken.
 */
#include "tls/ServerHandshakeLayer.h"

#include "crypto/CipherFactory.h"
#include "crypto/Random.h"
#include "crypto/math/DHGroupPrimes.h"
#include "tls/SessionTicket.h"

using enum TQsAlertDescription;
using enum TQsErrorCode;
using enum TQsHandshakeType;
using enum TQsSSLProtocol;
using enum TTLSExtensionType;

namespace {

// Stands among the suites of a first hello instead of an empty extension (RFC 5746).
constexpr auto renegotiationSignal = static_cast<TQsSSLCipherAlgorithm>(0x00FF);

}  // namespace

TServerHandshakeLayer::TServerHandshakeLayer(const TQsSecurityOptions& options, TRecordLayer& records)
    : THandshakeLayer(options, records) {
    // The rest of the class dereferences OwnCertificate without asking, so a server without one
    // has to fail here, before a client is heard.
    if (!options.OwnCertificate) throw EQsError(seServerCertificateNotSpecified);
}

// Asks the client for new keys. TLS 1.3 has no renegotiation, so there a key update that wants one
// in return does the job. During a handshake nothing is sent, as new keys are on their way
// already.
void TServerHandshakeLayer::Renegotiate() {
    if (handshaking_) return;
    if (IsTls13()) return SendKeyUpdate(true);
    // Lets the hello that follows pass in ProcessMessage even when AllowRenegotiation is off.
    isHelloWanted_ = true;
    // Goes straight to the records instead of through SendMessage, because TLS leaves a
    // HelloRequest out of the handshake's hashes.
    WriteMessage(htHelloRequest, [](ByteBuffer&) {});
    records_.Write(TQsContentType::ctHandshake, message_.Data());
}

// ---- the order of messages ----

bool TServerHandshakeLayer::IsExpected(TQsHandshakeType type) const {
    // The answer depends on the last message and on the course of the handshake. A resumed session
    // asks for no certificate, so wantsCertificate is false there. For example, a full TLS 1.2
    // handshake with a client certificate runs ClientHello, Certificate, ClientKeyExchange,
    // CertificateVerify, ChangeCipherSpec, Finished. A client without one still sends an empty
    // Certificate, and then leaves out CertificateVerify.
    const auto last = lastMessage_;
    const bool wantsCertificate = options_.RequestClientCertificate && !abbreviated_;
    const bool hasCertificate = wantsCertificate && !peerCertificates_.empty();
    // In TLS 1.3 a second hello may follow the first while our Finished is not out, which is the
    // case after a request to retry. In earlier versions a hello after Finished starts a
    // renegotiation.
    if (type == htClientHello)
        return last == htNothing || (IsTls13() ? last == htClientHello && !finishedSent_ : last == htFinished);
    switch (type) {
        case htCertificate:
            return last == htClientHello && wantsCertificate;
        case htClientKeyExchange:
            return !IsTls13() && !abbreviated_ && last == (wantsCertificate ? htCertificate : htClientHello);
        case htCertificateVerify:
            return last == (IsTls13() ? htCertificate : htClientKeyExchange) && hasCertificate;
        case htFinished:
            if (!IsTls13()) return last == htChangeCipherSpec;
            // Our Finished must have gone out first. After a request to retry it has not, so the
            // client cannot skip its second hello.
            return last == (hasCertificate     ? htCertificateVerify
                            : wantsCertificate ? htCertificate
                                               : htClientHello) &&
                   finishedSent_;
        case htKeyUpdate:
            return IsTls13() && !handshaking_;
        default:
            return false;
    }
}

// In TLS 1.3 this message changes no keys and is merely put up with during the handshake. Before
// that it announces the client's Finished: directly after the hello when a session is resumed,
// otherwise after the last message that carries keys or proves the certificate.
bool TServerHandshakeLayer::IsChangeCipherSpecExpected() const {
    if (IsTls13() || abbreviated_) return handshaking_ && lastMessage_ == htClientHello;
    const bool hasCertificate = options_.RequestClientCertificate && !peerCertificates_.empty();
    return lastMessage_ == (hasCertificate ? htCertificateVerify : htClientKeyExchange);
}

void TServerHandshakeLayer::ProcessMessage(TQsHandshakeType type, TlsReader body) {
    if (!IsExpected(type)) throw EQsAlertError(adUnexpectedMessage, seUnexpectedPacketType);
    switch (type) {
        case htClientHello:
            // A renegotiation that was neither allowed nor asked for is passed over, not refused
            // with an alert. The exchange uses up the permission given by Renegotiate, so one
            // request lets in one hello; it is not reached for a first hello or when
            // AllowRenegotiation is on.
            isIgnored_ = lastMessage_ == htFinished && !options_.AllowRenegotiation && !std::exchange(isHelloWanted_, false);
            if (!isIgnored_) ReadClientHello(body);
            return;
        case htCertificate:
            return ReadCertificates(body);
        case htClientKeyExchange:
            return ReadClientKeyExchange(body);
        case htCertificateVerify:
            return ReadCertificateVerify(body);
        case htFinished:
            return ReadFinished(body);
        default:
            return ReadKeyUpdate(body);
    }
}

// Does what needs the message in the transcript already: the binders of a TLS 1.3 hello, the
// extended master secret and the resumption secret are all computed over hashes that include it.
void TServerHandshakeLayer::AfterMessage(TQsHandshakeType type) {
    switch (type) {
        case htClientHello:
            if (isIgnored_) {
                // Puts back the state from before the ignored hello. Otherwise the next hello
                // would come out of order, and this one would spoil the hashes of a later
                // handshake.
                lastMessage_ = htFinished;
                transcript_.Clear();
                return;
            }
            return IsTls13() ? SendTls13Flight() : SendFlight();
        case htClientKeyExchange:
            // Waits until now because the extended master secret covers the handshake up to and
            // including ClientKeyExchange.
            SetMasterSecret(preMasterSecret_);
            preMasterSecret_.clear();
            return;
        case htFinished:
            return Finish();
        default:
            return;
    }
}

// ---- the client's hello ----

void TServerHandshakeLayer::ReadClientHello(TlsReader body) {
    const bool isRenegotiation = lastMessage_ == htFinished;
    // ChooseVersion and ChooseSuite overwrite session_, so the old values are kept for the
    // comparison below.
    const TQsSSLSessionInfo before = session_;
    handshaking_ = true;
    finishedSent_ = abbreviated_ = false;
    // Groups and schemes are filled in when their extensions are present, so leftovers from an
    // earlier hello must go first.
    hello_ = {};
    hello_.LegacyVersion = body.ReadUInt16();
    if (hello_.LegacyVersion < 0x0300) throw EQsAlertError(adProtocolVersion, seNotAgreeOnProtocol);
    std::ranges::copy(body.Take(32), ClientRandom().begin());
    hello_.SessionId = ToBytes(body.ReadVector8());
    if (hello_.SessionId.size() > 32) throw EQsAlertError(adDecodeError, seInvalidMessage);
    for (TlsReader codes(body.ReadVector16()); !codes.AtEnd();)
        hello_.Suites.push_back(static_cast<TQsSSLCipherAlgorithm>(codes.ReadUInt16()));
    if (hello_.Suites.empty()) throw EQsAlertError(adDecodeError, seInvalidMessage);
    // Nothing is compressed here, so the client has to offer method 0, which means no compression.
    if (!Contains(body.ReadVector8(), std::byte{0})) throw EQsAlertError(adIllegalParameter, seVerifyCompressAlgFailed);
    peerExtensions_ = TTLSHelloExtensions::Decode(body);
    if (peerExtensions_.Has(etSupportedGroups)) {
        auto groups = peerExtensions_.Read(etSupportedGroups);
        hello_.Groups = ReadGroups(groups);
    }
    if (peerExtensions_.Has(etSignatureAlgorithms)) {
        auto schemes = peerExtensions_.Read(etSignatureAlgorithms);
        hello_.Schemes = ReadSignatureSchemes(schemes);
    }

    ChooseVersion();
    // The retry was sent as TLS 1.3, and the transcript was rebuilt for it, so the second hello
    // cannot fall back to an older version.
    if (isRetryAsked_ && !IsTls13()) throw EQsAlertError(adIllegalParameter, seNotAgreeOnProtocol);
    ChooseSuite();
    // A renegotiation may bring new keys, but must arrive at the same protocol and suite as
    // before.
    if (isRenegotiation && (session_.Protocol != before.Protocol || session_.Suite != before.Suite))
        throw EQsAlertError(adHandshakeFailure, seVerifyEncAlgFailed);
    // The record size limit wins when a client sends both extensions. AddSizeLimit follows the
    // same order, so that the answer agrees with what is applied.
    if (peerExtensions_.Has(etRecordSizeLimit)) {
        ApplyRecordSizeLimit(peerExtensions_.Read(etRecordSizeLimit));
    } else if (peerExtensions_.Has(etMaxFragmentLength)) {
        ApplyMaxFragmentLength(peerExtensions_.Read(etMaxFragmentLength));
    }
    if (IsTls13()) {
        ChooseKeyShare();
    } else {
        // The signal counts in a first hello. A renegotiation keeps what was found then, and is
        // checked against the verify data of the previous handshake.
        if (!isRenegotiation) isSecureRenegotiation_ = Contains(hello_.Suites, renegotiationSignal);
        CheckRenegotiationInfo(isRenegotiation, clientVerifyData_);
        // Has to come before TryResume, which refuses sessions without the extended master secret.
        // A renegotiation does not try to resume and always makes new secrets.
        ChooseExtendedMasterSecret();
        if (!isRenegotiation) TryResume();
    }
    // After a request to retry, this point is reached a second time, so OnCheckNegotiation may be
    // called twice in one handshake and must start with an empty answer.
    answer_.Clear();
    if (options_.OnCheckNegotiation && !options_.OnCheckNegotiation(session_, peerExtensions_, answer_))
        throw EQsAlertError(adHandshakeFailure, seSSLNegotiationCommandFailed);
}

// The supported versions extension, when sent, replaces the version field of the hello, since TLS
// 1.3 clients put TLS 1.2 there. Codes outside 0x0301 to 0x0304 are skipped, not refused. For
// example, from 0x0A0A, 0x0304 and 0x0303, a server that has TLS 1.2 but not TLS 1.3 keeps 0x0303
// alone.
void TServerHandshakeLayer::ChooseVersion() {
    auto version = TQsSSLVersionHelper::VersionFromWire(hello_.LegacyVersion);
    if (peerExtensions_.Has(etSupportedVersions)) {
        TQsSSLProtocols common;
        auto body = peerExtensions_.Read(etSupportedVersions);
        for (TlsReader codes(body.ReadVector8()); !codes.AtEnd();) {
            const auto code = codes.ReadUInt16();
            const auto offered = static_cast<TQsSSLProtocol>(code - 0x0300);
            if (code > 0x0300 && code <= 0x0304 && options_.Protocols.Contains(offered)) common.Insert(offered);
        }
        if (common.IsEmpty()) throw EQsAlertError(adProtocolVersion, seNotAgreeOnProtocol);
        version = common.Max();
    }
    try {
        session_.Protocol = TQsSSLVersionHelper::GetCompatibleVersion(options_.Protocols, version);
    } catch (const EQsError&) {
        // Turned into an alert, so that the client learns why the connection ends.
        throw EQsAlertError(adProtocolVersion, seNotAgreeOnProtocol);
    }
    records_.SetWriteVersion(session_.Protocol);
}

// Needs session_.Protocol and hello_, so it must not be asked before ChooseVersion. TryResume asks
// it again for the suite of a ticket.
bool TServerHandshakeLayer::CanUse(const TCipherSuiteInfo& suite) const {
    using enum TQsSuiteKeyExchange;
    if (!suite.IsAllowedIn(session_.Protocol)) return false;
    if (!Contains(options_.CipherSuites, suite.Suite)) return false;
    // A client that names groups, but no curve we accept, cannot use a suite with curves. One that
    // names none passes, and SendServerKeyExchange then falls back to x25519.
    if (!IsTls13() && suite.UsesCurves() && !hello_.Groups.empty() && !FindGroup(true)) return false;
    const bool hasRsaKey = options_.OwnCertificate->Key.GetAlgorithm() == TQsAsymmetricAlgorithm::aaRSA;
    switch (suite.KeyExchange) {
        case RSA:
        case DHE_RSA:
        case ECDHE_RSA:
            return hasRsaKey;
        case ECDHE_ECDSA:
            return !hasRsaKey;
        case Anonymous:  // has no place for the client's certificate
            return !options_.RequestClientCertificate;
        default:
            return true;
    }
}

// The client's order decides; our own list says merely what is allowed.
void TServerHandshakeLayer::ChooseSuite() {
    for (const auto offered : hello_.Suites) {
        const auto* suite = TCipherSuites::Find(offered);
        if (!suite || !CanUse(*suite)) continue;
        // The hash of the transcript depends on the suite, so it can be set no earlier. After a
        // request to retry it has been set already, and the transcript has begun with a digest
        // made by it.
        if (!isRetryAsked_) transcript_.Choose(session_.Protocol, suite->PrfHash());
        session_.Suite = suite;
        return;
    }
    throw EQsAlertError(adHandshakeFailure, seVerifyEncAlgFailed);
}

bool TServerHandshakeLayer::Accepts(TQsKExNamedGroupType group) const { return Contains(NamedGroups(), group); }

// The client's first.
std::optional<TQsKExNamedGroupType> TServerHandshakeLayer::FindGroup(bool isCurve) const {
    for (const auto group : hello_.Groups)
        if (Accepts(group) && TCipherSuites::IsKnownCurve(group) == isCurve) return group;
    return std::nullopt;
}

// The first share that we like, or else the first group: then the client has to come again.
void TServerHandshakeLayer::ChooseKeyShare() {
    // Fills group_ and clientShare_. An empty clientShare_ is the sign for SendTls13Flight to ask
    // for a retry. For example, when the client lists x25519 and secp256r1 but sends a share for
    // x25519 alone, and we accept just secp256r1, then group_ becomes secp256r1 and the share
    // stays empty.
    if (!peerExtensions_.Has(etKeyShare) || hello_.Groups.empty() || hello_.Schemes.empty())
        throw EQsAlertError(adMissingExtension, seMissingExtension);
    auto body = peerExtensions_.Read(etKeyShare);
    clientShare_.clear();
    std::vector<TQsKExNamedGroupType> seen;
    for (TlsReader shares(body.ReadVector16()); !shares.AtEnd();) {
        const auto group = static_cast<TQsKExNamedGroupType>(shares.ReadUInt16());
        const auto value = shares.ReadVector16();
        if (!Accepts(group)) continue;
        if (Contains(seen, group)) throw EQsAlertError(adIllegalParameter, seDuplicateKExNamedGroup);
        seen.push_back(group);
        // Goes on through the list after a share has been taken, so that a duplicate further on is
        // still found.
        if (!clientShare_.empty() || !Contains(hello_.Groups, group)) continue;
        // The second hello has to bring the group we asked for. If another comes first, the share
        // stays empty and the check below refuses, because a second retry is not allowed.
        if (isRetryAsked_ && group != group_) break;
        group_ = group;
        clientShare_ = ToBytes(value);
    }
    if (!clientShare_.empty()) return;
    const auto wanted = std::ranges::find_if(hello_.Groups, [this](auto group) { return Accepts(group); });
    if (isRetryAsked_ || wanted == hello_.Groups.end()) throw EQsAlertError(adIllegalParameter, seVerifyKeyExAlgFailed);
    group_ = *wanted;
}

// Resumes from a ticket before TLS 1.3. Whatever does not fit leads quietly to a full handshake,
// not to an alert.
void TServerHandshakeLayer::TryResume() {
    const auto* extension = peerExtensions_.Find(etSessionTicket);
    if (!extension || !session_.ExtendedMasterSecret) return;
    const auto opened = DecryptSessionTicket(extension->Body, options_);
    if (!opened || opened->Session.Protocol != session_.Protocol) return;
    const auto* suite = opened->Session.Suite;
    if (!suite || !Contains(hello_.Suites, suite->Suite) || !CanUse(*suite)) return;
    // Stands last among the checks because on success it writes the client's certificates into the
    // session.
    if (!TakesBack(opened->Session)) return;
    abbreviated_ = true;
    session_.Suite = suite;
    session_.MasterSecret = opened->Session.MasterSecret;
    // The suite of the ticket replaces the one from ChooseSuite and may use another hash, so the
    // transcript has to be told again.
    transcript_.Choose(session_.Protocol, suite->PrfHash());
}

// Who asks clients for certificates goes on with those alone that have been asked, and are still good enough: another server of
// this process may have let them in, and certificates get old.
bool TServerHandshakeLayer::TakesBack(const TQsSSLSessionInfo& session) {
    if (!options_.RequestClientCertificate) return true;
    if (!session.ShownCertificate) return false;
    try {
        CheckPeerCertificates(session.PeerCertificates, options_);
    } catch (const EQsError&) {
        return false;  // then the client may show another one
    }
    peerCertificates_ = session_.PeerCertificates = session.PeerCertificates;
    session_.ShownCertificate = session.ShownCertificate;
    return true;
}

// Goes on with the session of a ticket when the client proves that it knows the secret.
std::optional<std::uint16_t> TServerHandshakeLayer::FindPreSharedKey(std::span<const std::byte> hello) {
    const auto* extension = peerExtensions_.Find(etPreSharedKey);
    if (!extension) return std::nullopt;
    // The binders cover the hello up to where they begin. Cutting them off at the end of the
    // message works just when this extension is the last one.
    if (extension != &*std::prev(peerExtensions_.end())) throw EQsAlertError(adIllegalParameter, seInvalidMessage);
    if (isRetryAsked_) return std::nullopt;
    const auto* modes = peerExtensions_.Find(etPskKeyExchangeModes);
    if (!modes || !Contains(modes->Body, std::byte{1})) return std::nullopt;

    TlsReader body(extension->Body);
    TlsReader identities(body.ReadVector16());
    // Counts the length field too. With one binder of 32 bytes this is 2 + 1 + 32 = 35, so of a
    // hello of 512 bytes the first 477 are hashed.
    const std::size_t bindersSize = body.Rest().size();
    TlsReader binders(body.ReadVector16());
    const auto hash = session_.Suite->PrfHash();
    for (std::uint16_t index = 0; !identities.AtEnd(); ++index) {
        const auto ticket = identities.ReadVector16();
        identities.ReadUInt32();  // the age: the ticket knows its own
        // Read before a ticket may be skipped, so that identities and binders stay in step. The
        // index counts skipped tickets as well, since it tells the client which of its offers was
        // taken.
        const auto binder = binders.ReadVector8();
        const auto opened = DecryptSessionTicket(ticket, options_);
        // The suite itself may differ from the one chosen, but its hash must not, as the key and
        // the transcript depend on it.
        if (!opened || opened->Session.Protocol != spTls13 || !opened->Session.Suite || opened->Session.Suite->PrfHash() != hash)
            continue;
        const std::size_t size = CipherFactory::GetHashSize(hash);
        // The nonce gives each ticket a key of its own, though several may come from the same
        // resumption secret.
        const Tls13KeySchedule keys(hash, ExpandLabel(hash, opened->Session.MasterSecret, "resumption", opened->Nonce, size));
        const auto covered = CipherFactory::CreateHash(hash)->ComputeHash(hello.first(hello.size() - bindersSize));
        // A ticket that does not open is passed over, but a wrong binder for one that does ends
        // the handshake.
        if (ConstantTimeCompare(ComputeFinishedMac(hash, keys.DeriveEmpty("res binder"), covered), binder) != 0)
            throw EQsAlertError(adDecryptError, seHashVerificationNotCorrespond);
        if (!TakesBack(opened->Session)) continue;
        schedule_ = keys;
        return index;
    }
    return std::nullopt;
}

// ---- our answer ----

void TServerHandshakeLayer::SendServerHello(const TTLSHelloExtensions& extensions, bool asksForRetry) {
    const auto random = ServerRandom();
    if (asksForRetry) {
        // This fixed value is how a client tells a request to retry from a real ServerHello, as
        // both have the same message type.
        std::ranges::copy(AsBytes(HelloRetryRandom), random.begin());
    } else {
        DrawRandom(random);
        // Tells a client that was made to choose less.
        const auto highest = options_.Protocols.Max();
        if (highest >= spTls12 && session_.Protocol < highest) {
            std::ranges::copy(AsBytes("DOWNGRD"), random.end() - 8);
            // The last byte is 1 when TLS 1.2 was chosen although we have TLS 1.3, and 0 when
            // something older was chosen.
            random.back() = std::byte{session_.Protocol == spTls12};
        }
    }
    SendMessage(htServerHello, [&](ByteBuffer& body) {
        body.AppendBE<std::uint16_t>(TQsSSLVersionHelper::VersionToWire(session_.Protocol));
        body.Append(random);
        // TLS 1.3 wants the client's session id echoed. Before that, the echo tells the client
        // that its ticket was accepted, and an empty id that a full handshake follows.
        AppendVector(body, 1, IsTls13() || abbreviated_ ? hello_.SessionId : Bytes());
        body.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(session_.Suite->Suite));
        body.AppendBE<std::uint8_t>(0);
        extensions.Encode(body);
    });
}

void TServerHandshakeLayer::SendFlight() {
    TTLSHelloExtensions extensions = answer_;
    if (isSecureRenegotiation_) {
        extensions.Set(etRenegotiationIndication, [&](ByteBuffer& body) {
            const TlsVector both(body, 1);
            body.Append(clientVerifyData_);
            body.Append(serverVerifyData_);
        });
    }
    if (session_.ExtendedMasterSecret) extensions.Set(etExtendedMasterSecret);
    if (GivesTicket()) extensions.Set(etSessionTicket);
    AddSizeLimit(extensions);
    SendServerHello(extensions, false);
    // In a resumed session the server finishes first. Finish later sees finishedSent_ and has
    // nothing more to send.
    if (abbreviated_) {
        if (GivesTicket()) SendTickets();
        SendChangeCipherSpec();
        return SendFinished();
    }
    if (session_.Suite->KeyExchange != TQsSuiteKeyExchange::Anonymous) SendCertificate(&*options_.OwnCertificate);
    // With RSA key exchange the client encrypts its secret to the key of our certificate, so there
    // are no parameters to send.
    if (session_.Suite->KeyExchange != TQsSuiteKeyExchange::RSA) SendServerKeyExchange();
    if (options_.RequestClientCertificate) SendCertificateRequest();
    SendMessage(htServerHelloDone, [](ByteBuffer&) {});
}

void TServerHandshakeLayer::SendTls13Flight() {
    const bool asksForRetry = clientShare_.empty();
    TTLSHelloExtensions extensions;
    extensions.Set(etSupportedVersions, [](ByteBuffer& body) { body.AppendBE<std::uint16_t>(0x0304); });
    if (asksForRetry) {
        extensions.Set(etKeyShare, [&](ByteBuffer& body) { body.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(group_)); });
        // Must happen before the retry is written: TLS 1.3 hashes the digest of the first hello,
        // then the retry, then the second hello.
        transcript_.ReplaceByItsHash();
        SendServerHello(extensions, true);
        isRetryAsked_ = true;
        return SendChangeCipherSpec();
    }
    keyExchange_.emplace(group_);
    const auto sharedSecret = keyExchange_->Agree(clientShare_);
    extensions.Set(etKeyShare, [&](ByteBuffer& body) {
        body.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(group_));
        AppendVector(body, 2, keyExchange_->PublicValue());
    });
    // Must run before ServerHello is sent, while the transcript still ends with the client's hello
    // that the binders cover.
    const auto preSharedKey = FindPreSharedKey(transcript_.Messages());
    abbreviated_ = preSharedKey.has_value();
    if (abbreviated_) {
        extensions.Set(etPreSharedKey, [&](ByteBuffer& body) { body.AppendBE<std::uint16_t>(*preSharedKey); });
    } else {
        schedule_.emplace(session_.Suite->PrfHash());
    }
    SendServerHello(extensions, false);
    if (!isRetryAsked_) SendChangeCipherSpec();
    // The handshake secrets hash both hellos, so this follows ServerHello. What comes after it is
    // encrypted.
    ChooseHandshakeKeys(sharedSecret);

    SendMessage(htEncryptedExtensions, [&](ByteBuffer& body) {
        TTLSHelloExtensions encrypted = answer_;
        AddSizeLimit(encrypted);
        encrypted.Encode(body);
        if (encrypted.begin() == encrypted.end()) body.AppendBE<std::uint16_t>(0);  // here an empty block is written
    });
    // The pre-shared key already vouches for the server, so a resumed session goes without
    // certificates.
    if (!abbreviated_) {
        if (options_.RequestClientCertificate) SendCertificateRequest();
        SendCertificate(&*options_.OwnCertificate);
        SendCertificateVerify(*options_.OwnCertificate, hello_.Schemes);
    }
    SendFinished();
    // The application secrets cover the handshake up to our Finished, so they are derived right
    // after it. Our writing moves to them at once; reading waits for Finish, since the client's
    // Finished still comes under the handshake keys.
    DeriveApplicationSecrets();
    ownTrafficSecret_ = std::move(ownApplicationSecret_);
    InstallWriteKeys();
}

// Answers just what the client has asked for. A fragment length is echoed unchanged, which is how
// the server agrees to it.
void TServerHandshakeLayer::AddSizeLimit(TTLSHelloExtensions& extensions) const {
    if (!peerExtensions_.Has(etRecordSizeLimit)) {
        if (const auto* length = peerExtensions_.Find(etMaxFragmentLength))
            extensions.Set(etMaxFragmentLength, [&](ByteBuffer& body) { body.Append(length->Body); });
    } else if (options_.RecordSizeLimit != 0) {
        extensions.Set(etRecordSizeLimit, [&](ByteBuffer& body) { body.AppendBE<std::uint16_t>(options_.RecordSizeLimit); });
    }
}

void TServerHandshakeLayer::SendServerKeyExchange() {
    const bool usesCurves = session_.Suite->UsesCurves();
    const auto wanted = FindGroup(usesCurves);
    ByteBuffer parameters;
    if (usesCurves) {
        const auto group = wanted.value_or(TQsKExNamedGroupType::kex_x25519);
        keyExchange_.emplace(group);
        parameters.AppendBE<std::uint8_t>(3);  // a named curve
        parameters.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(group));
        AppendVector(parameters, 1, keyExchange_->PublicValue());
    } else {
        // Without a common finite field group the prime has 2048 bits.
        const auto prime = ModpPrime(wanted ? TCipherSuites::FiniteFieldBits(*wanted) : 2048);
        keyExchange_.emplace(prime, 2);
        AppendVector(parameters, 2, prime.GetBytes());
        AppendVector(parameters, 2, TBigInteger(2).GetBytes());
        AppendVector(parameters, 2, keyExchange_->PublicValue());
    }
    SendMessage(htServerKeyExchange, [&](ByteBuffer& body) {
        body.Append(parameters.Data());
        if (session_.Suite->KeyExchange == TQsSuiteKeyExchange::Anonymous) return;
        std::optional<TQsSSLSignatureScheme> scheme;
        const auto& own = *options_.OwnCertificate;
        // From TLS 1.2 on, the signature names its scheme, which must suit both our key and the
        // client's list. Earlier versions fix the algorithm, so scheme stays empty.
        if (session_.Protocol >= spTls12) {
            const auto schemes =
                hello_.Schemes.empty() ? DefaultSignatureSchemes() : std::span<const TQsSSLSignatureScheme>(hello_.Schemes);
            scheme = ChooseSignatureScheme(*own.Chain.front(), schemes, session_.Protocol);
            if (!scheme) throw EQsAlertError(adHandshakeFailure, seCertificateNotCorrespondToRequiredSignatureAlgorithms);
        }
        AppendSignature(body, SignedKeyExchange(parameters.Data()), own.Key, scheme);
    });
}

void TServerHandshakeLayer::SendCertificateRequest() {
    SendMessage(htCertificateRequest, [&](ByteBuffer& body) {
        if (IsTls13()) {
            body.AppendBE<std::uint8_t>(0);  // no context
            TTLSHelloExtensions extensions;
            extensions.Set(etSignatureAlgorithms,
                           [](ByteBuffer& schemes) { AppendSignatureSchemes(schemes, DefaultSignatureSchemes()); });
            // TLS 1.3 carries the names in an extension that is left out when there are none; the
            // older message has a field for them that is always written.
            if (!options_.CertificateAuthorities.empty()) {
                extensions.Set(etCertificateAuthorities,
                               [&](ByteBuffer& names) { AppendAuthorities(names, options_.CertificateAuthorities); });
            }
            return extensions.Encode(body);
        }
        constexpr std::byte kinds[] = {std::byte{1}, std::byte{64}};  // RSA, ECDSA
        AppendVector(body, 1, kinds);
        if (session_.Protocol >= spTls12) {
            std::vector<TQsSSLSignatureScheme> schemes;
            std::ranges::copy_if(DefaultSignatureSchemes(), std::back_inserter(schemes),
                                 [](auto scheme) { return FindSignatureScheme(scheme)->Hash != TQsHashAlgorithm::haSHA1; });
            AppendSignatureSchemes(body, schemes);
        }
        AppendAuthorities(body, options_.CertificateAuthorities);
    });
}

void TServerHandshakeLayer::ReadClientKeyExchange(TlsReader body) {
    if (session_.Suite->KeyExchange != TQsSuiteKeyExchange::RSA) {
        const bool usesCurves = session_.Suite->UsesCurves();
        preMasterSecret_ = keyExchange_->Agree(usesCurves ? body.ReadVector8() : body.ReadVector16());
        // Before TLS 1.3, a finite field secret loses its leading zero bytes, while one from a
        // curve keeps its full length. For example, 256 bytes that begin with 00 00 3F become 254.
        if (!usesCurves) StripZeros(preMasterSecret_);
        keyExchange_.reset();
        return body.Finish();
    }
    // SSL 3 sends the encrypted secret without a length in front, so it takes up the rest of the
    // message.
    const auto encrypted = session_.Protocol == spSsl3 ? body.Take(body.Rest().size()) : body.ReadVector16();
    body.Finish();
    // A client that guesses must not learn what was wrong with its guess, so a random secret takes the place of a bad one.
    SecretBytes random(48);
    DefaultRandom().Random(random);
    preMasterSecret_ = options_.OwnCertificate->Key.DecryptOr(encrypted, random);
    // The secret begins with the version from the client's hello, not the one agreed on: a client
    // that offered 0x0303 writes 03 03 even when TLS 1.1 was chosen. The mask is all ones on a
    // match and zero otherwise, and the loop does the same work in both cases, so its timing does
    // not tell them apart. A mismatch shows up later, when Finished fails.
    const auto isRight =
        static_cast<std::byte>(MaskIfEqual(LoadBE<std::uint16_t>(preMasterSecret_.data()), hello_.LegacyVersion));
    for (std::size_t i = 0; i < random.size(); ++i)
        preMasterSecret_[i] = (preMasterSecret_[i] & isRight) | (random[i] & ~isRight);
}

// For versions before TLS 1.3. Without the extended master secret a ticket would be useless, as
// TryResume refuses it.
bool TServerHandshakeLayer::GivesTicket() const {
    return options_.SessionTicketCount > 0 && session_.ExtendedMasterSecret && peerExtensions_.Has(etSessionTicket);
}

void TServerHandshakeLayer::SendTickets() {
    // Before TLS 1.3 there is one.
    for (int i = IsTls13() ? options_.SessionTicketCount : 1; i > 0; --i) {
        const auto ticket = CreateSessionTicket(session_, ticketNumber_++, options_);
        if (ticket.Ticket.empty() && IsTls13()) return;  // before that, one was promised, and may be empty
        WriteMessage(htNewSessionTicket, [&](ByteBuffer& body) {
            body.AppendBE<std::uint32_t>(ticket.Lifetime);
            if (IsTls13()) {
                body.AppendBE<std::uint32_t>(ticket.AgeAdd);
                AppendVector(body, 1, ticket.Nonce);
            }
            AppendVector(body, 2, ticket.Ticket);
            if (IsTls13()) body.AppendBE<std::uint16_t>(0);  // no extensions
        });
        if (IsTls13()) {
            // Tickets of TLS 1.3 come after the handshake and stay out of its transcript. Before
            // that, they are handshake messages which the following Finished has to cover.
            records_.Write(TQsContentType::ctHandshake, message_.Data());
        } else {
            SendMessage();
        }
    }
}

void TServerHandshakeLayer::Finish() {
    if (IsTls13()) {
        // Covers the client's Finished, and must be set before SendTickets, which puts it into the
        // tickets.
        session_.MasterSecret = schedule_->Derive("res master", transcript_.Hash());
        peerTrafficSecret_ = std::move(peerApplicationSecret_);
        InstallReadKeys();
        SendTickets();
    } else if (!finishedSent_) {
        if (GivesTicket()) SendTickets();
        SendChangeCipherSpec();
        SendFinished();
    }
    keyExchange_.reset();
    EndHandshake();
}
