/*
 * Runs the client's side of the TLS handshake, from SSL 3 to TLS 1.3, on top of THandshakeLayer.
 * StartHandshake builds and sends the hello; after that the server's messages drive everything:
 * IsExpected checks the order, ProcessMessage reads a message into the members, and AfterMessage
 * sends what has to follow it. Two flags decide most branches: isVersionFixed_, set once a real
 * ServerHello has been read, and isRetried_, set when the server has asked for a second hello.
 * Both narrow what Offers, OfferedSuites and thus the next hello contain. An earlier session in
 * resumed_ is a proposal until the server takes it up, which abbreviated_ records.
 */
#include "tls/ClientHandshakeLayer.h"

#include <ctime>

#include "crypto/CipherFactory.h"
#include "crypto/Random.h"
#include "runtime/Text.h"

using enum TQsAlertDescription;
using enum TQsErrorCode;
using enum TQsHandshakeType;
using enum TQsSSLProtocol;
using enum TTLSExtensionType;

namespace {

constexpr std::uint16_t tls13Code = 0x0304;
constexpr std::size_t padTo = 512;  // some servers fail on hellos between 256 and 511 bytes

// Addresses are none, also in the forms that only the resolver reads: "127.1", "fe80::1%eth0".
bool IsHostName(std::string_view host) {
    // A name needs at least one character that is neither digit nor point, so an empty name fails
    // as well and no server name is sent for it.
    return host.find_first_not_of("0123456789.") != host.npos && host.find(':') == host.npos;
}

[[noreturn]] void RaiseUnsupportedExtension(TTLSExtensionType type) {
    // An extension without a name of its own is recognised by a text that begins with a digit, and
    // gets the other error code.
    const std::string name = ExtensionName(type);
    if (IsDigit(name.front()))
        throw EQsAlertError(adUnsupportedExtension, seUnknownExtensionClass, "Unknown extension class type: " + name);
    throw EQsAlertError(adUnsupportedExtension, seUnsupportedExtension, "Unsupported extension: " + name);
}

}  // namespace

// Without a resumed session the handshake is a full one. With one, CheckResumed may still drop it
// before the first hello.
TClientHandshakeLayer::TClientHandshakeLayer(const TQsSecurityOptions& options, TRecordLayer& records,
                                             std::shared_ptr<const TQsSSLSessionInfo> resumed)
    : THandshakeLayer(options, records), resumed_(std::move(resumed)) {}

// ---- the hello ----

bool TClientHandshakeLayer::Offers(TQsSSLProtocol version) const {
    // After a retry request or a finished choice the version may not change any more, so the
    // session's own takes the place of the caller's set.
    return isVersionFixed_ || isRetried_ ? session_.Protocol == version : options_.Protocols.Contains(version);
}

std::vector<TQsSSLCipherAlgorithm> TClientHandshakeLayer::OfferedSuites() const {
    // The second hello after a retry and the hello of a renegotiation name just the suite in use.
    // ReadServerHello checks the answer against this same list, so the server cannot switch suites
    // there.
    if (isVersionFixed_ || isRetried_) return {session_.Suite->Suite};
    std::vector<TQsSSLCipherAlgorithm> offered;
    for (const auto suite : options_.CipherSuites) {
        // Unknown codes drop out here, which is why callers may use the result of Find on an
        // offered suite without a check for nullptr. Anonymous suites bring no certificate to
        // check, so they need a caller who accepts any.
        const auto* info = TCipherSuites::Find(suite);
        if (!info || !info->IsAllowedInAny(options_.Protocols)) continue;
        if (info->KeyExchange != TQsSuiteKeyExchange::Anonymous || options_.Certificates.AllowAny()) offered.push_back(suite);
    }
    // An empty list would make a hello that no server can answer; the caller's mistake is reported
    // before anything is sent.
    if (offered.empty()) throw EQsError(seInvalidCipherAlgorithm);
    return offered;
}

// The same list serves to check the server: Retry and ReadServerKeyExchange refuse a group that is
// not in it. Its first entry gets the key share when the caller names none.
std::vector<TQsKExNamedGroupType> TClientHandshakeLayer::OfferedGroups() const {
    const auto groups = NamedGroups();
    std::vector offered(groups.begin(), groups.end());
    // Before TLS 1.3 the server chooses the field, unless the caller knows better.
    if (options_.NamedGroups.empty() && !Offers(spTls13))
        std::erase_if(offered, [](auto group) { return !TCipherSuites::IsKnownCurve(group); });
    return offered;
}

// Fills sent_, which is both the content of the hello and the record against which CheckOffered
// later holds the server's answers. The caller's own extensions go in early, so that the Has
// checks further down can see them.
void TClientHandshakeLayer::PrepareExtensions() {
    // Suites of TLS 1.3 count as using curves too, since Tls13 comes after ECDHE_RSA in the enum.
    const bool usesCurves =
        std::ranges::any_of(OfferedSuites(), [](auto suite) { return TCipherSuites::Find(suite)->UsesCurves(); });
    // GREASE values are reserved numbers without meaning, which keep servers used to skipping what
    // they do not know. One goes among the groups and a separately drawn one among the extensions.
    const auto grease = DrawGrease();
    sent_.Clear();
    if (usesCurves) sent_.Set(static_cast<TTLSExtensionType>(DrawGrease()));
    sent_.Set(options_.ClientHelloExtensions);
    if (options_.ExtendedMasterSecretMode != TQsExtendedMasterSecretMode::emsmDisable) sent_.Set(etExtendedMasterSecret);
    // The body proves which connection is being renegotiated: it holds the data of our last
    // Finished. While clientVerifyData_ is empty, it is a single zero byte, the length.
    if (options_.UseSecureRenegotiation)
        sent_.Set(etRenegotiationIndication, [&](ByteBuffer& body) { AppendVector(body, 1, clientVerifyData_); });
    if (!sent_.Has(etSignatureAlgorithms) && options_.UseSignatureAlgorithmsExtension)
        sent_.Set(etSignatureAlgorithms, [](ByteBuffer& body) { AppendSignatureSchemes(body, DefaultSignatureSchemes()); });
    // The caller's ServerName comes first. AnnouncedName steps in only if that is empty and the
    // caller has put no server name among his own extensions.
    const std::string& name =
        options_.ServerName.empty() && !sent_.Has(etServerName) ? options_.AnnouncedName : options_.ServerName;
    if (IsHostName(name)) {
        // "example.com." goes out as "example.com", in a list with this one entry.
        sent_.Set(etServerName, [&](ByteBuffer& body) {
            const TlsVector list(body, 2);
            body.AppendBE<std::uint8_t>(0);  // a host name
            // The last point is for the resolver.
            AppendVector(body, 2, AsBytes(std::string_view(name).substr(0, name.size() - (name.ends_with('.') ? 1 : 0))));
        });
    }
    if (options_.RecordSizeLimit != 0)
        sent_.Set(etRecordSizeLimit, [&](ByteBuffer& body) { body.AppendBE<std::uint16_t>(options_.RecordSizeLimit); });
    if (options_.MaxFragmentLength) {
        sent_.Set(etMaxFragmentLength,
                  [&](ByteBuffer& body) { body.AppendBE<std::uint8_t>(static_cast<std::uint8_t>(*options_.MaxFragmentLength)); });
    }
    if (usesCurves) {
        // 0x0100 is two fields in one number: a list length of 1, then format 0.
        sent_.Set(etEllipticCurvePointFormats,
                  [](ByteBuffer& body) { body.AppendBE<std::uint16_t>(0x0100); });  // uncompressed alone
        sent_.Set(etSupportedGroups, [&](ByteBuffer& body) {
            const TlsVector list(body, 2);
            if (!isRetried_) body.AppendBE<std::uint16_t>(grease);
            for (const auto group : isRetried_ ? keyShareGroups_ : OfferedGroups())
                body.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(group));
        });
    }
    if (Offers(spTls13)) {
        // The shares are made anew in the order of keyShareGroups_. ReadKeyShare relies on equal
        // positions in both lists to find the private key for the server's group.
        keyShares_.clear();
        sent_.Set(etKeyShare, [&](ByteBuffer& body) {
            const TlsVector list(body, 2);
            for (const auto group : keyShareGroups_) {
                body.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(group));
                AppendVector(body, 2, keyShares_.emplace_back(group).PublicValue());
            }
        });
        // The enum's values serve as the minor version: 0x0300 + 4 gives 0x0304 for TLS 1.3. SSL 3
        // is not listed even if enabled.
        sent_.Set(etSupportedVersions, [&](ByteBuffer& body) {
            const TlsVector list(body, 1);
            // All of them: who knows this list goes by nothing else.
            for (const auto version : {spTls13, spTls12, spTls11, spTls1})
                if (Offers(version)) body.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(0x0300 + static_cast<int>(version)));
        });
        // After a retry request peerExtensions_ still holds what came with it, and the cookie has
        // to go back unchanged.
        if (const auto* cookie = peerExtensions_.Find(etCookie))
            sent_.Set(etCookie, [&](ByteBuffer& body) { body.Append(cookie->Body); });
        if (options_.PostHandshakeAuth) sent_.Set(etPostHandshakeAuth);
        // 0x0101 is a list length of 1 and then mode 1, a ticket together with a key share. A
        // caller who wants mode 0 brings his own extension, and ReadKeyShare looks at that.
        if (!sent_.Has(etPskKeyExchangeModes))
            sent_.Set(etPskKeyExchangeModes,
                      [](ByteBuffer& body) { body.AppendBE<std::uint16_t>(0x0101); });  // always with fresh keys
    }
    // The empty extension asks for a ticket. It has to come before OfferTicket, which sets the
    // same type with the ticket of the old session as its body.
    if (options_.UseSecureSessionResumption && Offers(spTls12)) sent_.Set(etSessionTicket);
    // This must stay the last extension set: in TLS 1.3 the ticket's extension ends the hello, and
    // CompleteBinder finds the binder by counting from the end.
    if (resumed_ && !resumed_->Tickets.empty()) OfferTicket();
}

void TClientHandshakeLayer::OfferTicket() {
    // CompleteBinder takes the nonce from the front ticket as well; both have to pick the same
    // one.
    const auto& ticket = resumed_->Tickets.front();
    ByteBuffer body;
    if (resumed_->Protocol != spTls13) {
        body.Append(ticket.Ticket);
        return sent_.Set(etSessionTicket, body);
    }
    // If the clock has been set back, the difference is negative and becomes a huge unsigned
    // number: -5 turns into 4294967291, so the ticket counts as expired. After a retry no ticket
    // is offered, since its binder would have to cover the first hello too, and CompleteBinder
    // hashes just the present one.
    const auto age = static_cast<std::uint32_t>(std::time(nullptr) - ticket.ReceivedAt);
    if (isRetried_ || age >= ticket.Lifetime) return;
    {
        const TlsVector identities(body, 2);
        AppendVector(body, 2, ticket.Ticket);
        // The age goes in milliseconds and the sum wraps at 2^32, as the protocol wants. An age of
        // 10 seconds and an AgeAdd of 4294960000 give 2704.
        body.AppendBE<std::uint32_t>(age * 1000 + ticket.AgeAdd);
    }
    {
        const TlsVector binders(body, 2);
        // Zeros hold the place of the binder, so that all lengths in the hello are right before it
        // is computed.
        AppendVector(body, 1, Bytes(CipherFactory::GetHashSize(resumed_->Suite->PrfHash())));
    }
    sent_.Set(etPreSharedKey, body);
}

// The binder proves that we know the secret behind the ticket. It covers the hello up to itself.
void TClientHandshakeLayer::CompleteBinder() {
    // The hash is that of the old session's suite, as no suite has been chosen yet.
    // ReadServerHello accepts the ticket only if the new suite has the same one.
    const auto hash = resumed_->Suite->PrfHash();
    const std::size_t size = CipherFactory::GetHashSize(hash);
    // If the server takes the ticket, this schedule goes on to give the keys of the connection;
    // otherwise ReadServerHello puts a fresh one in its place.
    schedule_.emplace(hash, ExpandLabel(hash, resumed_->MasterSecret, "resumption", resumed_->Tickets.front().Nonce, size));
    const auto message = message_.Data();
    // The 3 bytes are the length of the list (2) and of the binder (1). With SHA-256 the last 35
    // bytes stay out of the hash, with SHA-384 the last 51.
    const auto covered = message.first(message.size() - size - 3);
    const Bytes binder =
        ComputeFinishedMac(hash, schedule_->DeriveEmpty("res binder"), CipherFactory::CreateHash(hash)->ComputeHash(covered));
    std::ranges::copy(binder, message.last(size).begin());
}

// The server goes on with the client that it has met. Who chooses certificates himself has chosen by bringing the session.
bool TClientHandshakeLayer::IsStillSameClient() const {
    // ShownCertificate has two levels: unset means that the server never asked, a null pointer
    // that it asked and got none. Without a request there is no identity that could have changed.
    if (!resumed_->ShownCertificate || options_.OnCertificateRequest) return true;
    const TQsCertificate::Ptr& shown = *resumed_->ShownCertificate;
    const TQsOwnCertificate* own = FindOwnCertificate(resumed_->Authorities);
    // Both sides must agree: the same first certificate as then, or none then and none now.
    return own && shown ? *own->Chain.front() == *shown : !own && !shown;
}

// An earlier connection may have looked at the server's certificate less closely, or for another name.
void TClientHandshakeLayer::CheckResumed() {
    if (!resumed_) return;
    const auto suites = OfferedSuites();
    // Comparing pointers is enough, as session_.Suite also comes from Find.
    const auto isSuite = [&](auto suite) { return TCipherSuites::Find(suite) == resumed_->Suite; };
    if (!Offers(resumed_->Protocol) || std::ranges::none_of(suites, isSuite) || !IsStillSameClient()) return resumed_.reset();
    if (options_.Certificates.AllowAny()) return;
    try {
        if (resumed_->PeerCertificates.empty()) throw EQsError(sePeerCertificateNotReceived);
        CheckPeerCertificates(resumed_->PeerCertificates, options_);
    } catch (const EQsError&) {  // then the server has to show it again
        resumed_.reset();
    }
}

void TClientHandshakeLayer::StartHandshake() {
    finishedSent_ = certificateRequested_ = false;
    // A second hello has to repeat the random and the session identifier of the first, so this
    // block is left out after a retry. Its checks on the caller's options have been made by then
    // as well.
    if (!isRetried_) {
        CheckResumed();
        DrawRandom(ClientRandom());
        sentSessionId_.clear();
        // An answer with the same identifier tells that the session goes on; TLS 1.3 always sends one.
        if (resumed_ && resumed_->Tickets.empty()) sentSessionId_ = resumed_->SessionId;
        // A session with a ticket needs an identifier too: up to TLS 1.2 its echo is the one sign
        // by which ReadServerHello knows that the ticket was taken.
        if (sentSessionId_.empty() && !isVersionFixed_ && (Offers(spTls13) || resumed_)) {
            sentSessionId_.resize(32);
            DefaultRandom().Random(sentSessionId_);
        }
        keyShareGroups_ = options_.KeyShareGroups;
        // One share for the favourite group keeps the hello small. A server that prefers another
        // offered group asks for it by a retry request.
        if (keyShareGroups_.empty()) keyShareGroups_ = {OfferedGroups().front()};
        for (const auto& groups : {options_.NamedGroups, keyShareGroups_}) CheckUnique(std::span(groups));
        if (options_.ClientHelloExtensions.Has(etCookie)) throw EQsError(seCookiesInInitialClientHello);  // servers give them
    }
    PrepareExtensions();
    // Kept in a member because SendClientKeyExchange repeats this number inside the RSA secret.
    sentVersion_ = TQsSSLVersionHelper::VersionToWire(isVersionFixed_ ? session_.Protocol : options_.Protocols.Max());
    const auto suites = OfferedSuites();
    // May run twice, once to learn the size and once more with padding. It draws no random values
    // and makes no keys, so both runs give the same content apart from the padding.
    const auto write = [&](ByteBuffer& body) {
        body.AppendBE<std::uint16_t>(sentVersion_);
        body.Append(ClientRandom());
        AppendVector(body, 1, sentSessionId_);
        {
            const TlsVector codes(body, 2);
            for (const auto suite : suites) body.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(suite));
        }
        body.AppendBE<std::uint16_t>(0x0100);  // no compression
        sent_.Encode(body);
    };
    WriteMessage(htClientHello, write);
    // A hello with a ticket gets no padding, as the binder must stay at its very end.
    if (sent_.Has(etPreSharedKey)) {
        CompleteBinder();
    } else if (!isVersionFixed_ && message_.Size() + 4 < padTo) {
        // The 4 bytes are the header of the padding extension itself. A message of 300 bytes gets
        // 208 zeros: 300 + 4 + 208 = 512.
        ByteBuffer padding;
        std::ranges::fill(padding.Extend(padTo - message_.Size() - 4), std::byte{0});
        sent_.Set(etClientHelloPadding, padding);
        WriteMessage(htClientHello, write);
    }
    SendMessage();
    hello_ = Hello::Sent;
}

void TClientHandshakeLayer::Renegotiate() {
    // Renegotiation does nothing while a handshake runs or a hello still waits for its answer, so
    // a HelloRequest in the middle of one is harmless to the order of messages.
    if (handshaking_ || hello_ != Hello::None) return;  // a late answer would be one to the first wish
    // TLS 1.3 knows no renegotiation; new keys in both directions are the nearest thing to it.
    if (IsTls13()) return SendKeyUpdate(true);
    if (!isSecureRenegotiation_) throw EQsError(seRenegotiationDenied);
    // A renegotiation is a full handshake, with a transcript that starts at its own hello.
    resumed_.reset();
    transcript_.Clear();
    StartHandshake();
}

// ---- the order of messages ----

bool TClientHandshakeLayer::IsExpected(TQsHandshakeType type) const {
    // True if lastMessage_ is one of the given types. The rules below are written as "may follow",
    // so a message that is left out or repeated fails at the next check.
    const auto lastIs = [last = lastMessage_](auto... types) { return ((last == types) || ...); };
    // Until the version is fixed nothing but a ServerHello passes, and that needs a hello of ours.
    // The lines after this may therefore rely on session_.Suite.
    if (type == htServerHello || !isVersionFixed_) return type == htServerHello && hello_ != Hello::None;
    if (IsTls13() && !handshaking_)
        return type == htNewSessionTicket || type == htKeyUpdate ||
               (type == htCertificateRequest && sent_.Has(etPostHandshakeAuth));
    // A resumed session shows no certificate again: Finished follows EncryptedExtensions directly.
    if (IsTls13()) {
        switch (type) {
            case htEncryptedExtensions:
                return lastIs(htServerHello);
            case htCertificateRequest:
                return lastIs(htEncryptedExtensions) && !abbreviated_;
            case htCertificate:
                return lastIs(htEncryptedExtensions, htCertificateRequest) && !abbreviated_;
            case htCertificateVerify:
                return lastIs(htCertificate);
            case htFinished:
                return lastIs(abbreviated_ ? htEncryptedExtensions : htCertificateVerify);
            default:
                return false;
        }
    }
    const auto exchange = session_.Suite->KeyExchange;
    const bool isAnonymous = exchange == TQsSuiteKeyExchange::Anonymous;
    // With RSA the certificate's key is all we need. The other exchanges need the server's public
    // value: a DHE_RSA server that sends ServerHelloDone right after its certificate is refused
    // here.
    const bool hasServerKeys = exchange == TQsSuiteKeyExchange::RSA || !serverPublicValue_.empty();
    switch (type) {
        case htHelloRequest:
            return true;
        case htCertificate:
            return lastIs(htServerHello) && !abbreviated_ && !isAnonymous;
        // The status is optional, so the messages that may come after the certificate accept
        // either of the two as their predecessor.
        case htCertificateStatus:
            return lastIs(htCertificate) && peerExtensions_.Has(etCertificateStatusRequest);
        case htServerKeyExchange:
            return isAnonymous ? lastIs(htServerHello) : lastIs(htCertificate, htCertificateStatus);
        case htCertificateRequest:
            return lastIs(htCertificate, htCertificateStatus, htServerKeyExchange) && hasServerKeys && !isAnonymous;
        case htServerHelloDone:
            return lastIs(htCertificate, htCertificateStatus, htServerKeyExchange, htCertificateRequest) && hasServerKeys;
        case htNewSessionTicket:
            return lastIs(abbreviated_ ? htServerHello : htServerHelloDone);
        // Finished has to come under the new keys, hence directly after the ChangeCipherSpec.
        case htFinished:
            return lastIs(htChangeCipherSpec);
        default:
            return false;
    }
}

// Up to TLS 1.2 this message switches the server's keys, so it may not come before there is a
// master secret: a resumed session has it after ServerHello, a full handshake after
// ServerHelloDone. In TLS 1.3 it means nothing and is tolerated at one place.
bool TClientHandshakeLayer::IsChangeCipherSpecExpected() const {
    if (IsTls13()) return handshaking_ && lastMessage_ == htServerHello;
    return lastMessage_ == htNewSessionTicket || lastMessage_ == (abbreviated_ ? htServerHello : htServerHelloDone);
}

void TClientHandshakeLayer::ProcessMessage(TQsHandshakeType type, TlsReader body) {
    // The readers below count on this check. ReadServerKeyExchange, for one, takes the first peer
    // certificate without asking whether a Certificate message came.
    if (!IsExpected(type)) throw EQsAlertError(adUnexpectedMessage, seUnexpectedPacketType);
    switch (type) {
        case htServerHello:
            return ReadServerHello(body);
        case htEncryptedExtensions: {
            const auto extensions = TTLSHelloExtensions::Decode(body);
            CheckOffered(extensions);
            // Joins the extensions of the ServerHello, so later questions about the server's
            // answers need to look in one place only.
            peerExtensions_.Set(extensions);
            return ApplySizeLimits(extensions);
        }
        case htCertificate:
            return ReadCertificates(body);
        case htServerKeyExchange:
            return ReadServerKeyExchange(body);
        case htCertificateRequest:
            return ReadCertificateRequest(body);
        case htCertificateVerify:
            // Takes its own copy of the reader, so ReadCertificateVerify still starts at the
            // scheme.
            CheckSchemeOffered(body);
            return ReadCertificateVerify(body);
        case htFinished:
            return ReadFinished(body);
        case htNewSessionTicket:
            return ReadNewSessionTicket(body);
        case htKeyUpdate:
            return ReadKeyUpdate(body);
        case htCertificateStatus:  // whoever asked for it looks at the revocation lists as well
            return;
        default:
            return body.Finish();  // HelloRequest and ServerHelloDone are empty
    }
}

void TClientHandshakeLayer::AfterMessage(TQsHandshakeType type) {
    switch (type) {
        case htServerHello:
            if (!IsTls13()) return;
            // At a retry request isRetried_ is still false. The ChangeCipherSpec thus goes out
            // before the second hello and is not repeated after the real ServerHello.
            if (!isRetried_) SendChangeCipherSpec();
            // ReadServerHello leaves isVersionFixed_ false for a retry request, which tells the
            // two kinds apart.
            return isVersionFixed_ ? ReadKeyShare() : Retry();
        case htHelloRequest:
            if (hello_ == Hello::Ignored) hello_ = Hello::None;  // the server wants another one
            return Renegotiate();
        case htServerHelloDone:
            return SendClientFlight();
        case htCertificateRequest:
            if (!handshaking_) AnswerPostHandshakeRequest();
            return;
        case htFinished:
            if (IsTls13()) return FinishTls13();
            // In a full handshake SendClientFlight has sent our Finished already. In a resumed one
            // the server finishes first and ours is still due.
            if (!finishedSent_) {
                SendChangeCipherSpec();
                SendFinished();
            }
            return EndHandshake();
        default:
            return;
    }
}

// ---- the server's hello ----

void TClientHandshakeLayer::ReadServerHello(TlsReader body) {
    const std::uint16_t legacyVersion = body.ReadUInt16();
    if (legacyVersion < 0x0300) throw EQsAlertError(adProtocolVersion, seNotAgreeOnProtocol);
    std::ranges::copy(body.Take(32), ServerRandom().begin());
    const bool wantsRetry = AsText(ServerRandom()) == HelloRetryRandom;
    if (wantsRetry && isRetried_) throw EQsAlertError(adUnexpectedMessage, seUnexpectedPacketType);
    const Bytes sessionId = ToBytes(body.ReadVector8());
    if (sessionId.size() > 32) throw EQsAlertError(adDecodeError, seInvalidMessage);
    const auto suite = static_cast<TQsSSLCipherAlgorithm>(body.ReadUInt16());
    if (!Contains(OfferedSuites(), suite)) throw EQsAlertError(adIllegalParameter, seVerifyEncAlgFailed);
    if (body.ReadUInt8() != 0) throw EQsAlertError(adIllegalParameter, seVerifyCompressAlgFailed);
    peerExtensions_ = TTLSHelloExtensions::Decode(body);

    auto version = TQsSSLVersionHelper::VersionFromWire(legacyVersion);
    // TLS 1.3 hides behind the number of TLS 1.2 and names itself in this extension. No other
    // version may be chosen this way.
    if (peerExtensions_.Has(etSupportedVersions)) {
        auto selected = peerExtensions_.Read(etSupportedVersions);
        if (version != spTls12 || selected.ReadUInt16() != tls13Code || !selected.AtEnd())
            throw EQsAlertError(adIllegalParameter, seWrongExtensionData);
        version = spTls13;
    }
    CheckOffered(peerExtensions_, wantsRetry);
    handshaking_ = true;  // first: writers of other threads look at both
    hello_ = Hello::None;
    AcceptVersion(version, suite);
    ApplySizeLimits(peerExtensions_);
    if (version == spTls13) {
        if (sessionId != sentSessionId_) throw EQsAlertError(adIllegalParameter, seIllegalSessionIDParameter);
        if (peerExtensions_.Has(etRenegotiationIndication)) throw EQsAlertError(adIllegalParameter, seRenegotiationDenied);
        abbreviated_ = peerExtensions_.Has(etPreSharedKey);
        // We offer a single ticket, so the index has to be 0. The suite may differ from the old
        // one as long as its hash is the same, since the secret is bound to the hash.
        if (abbreviated_ && (!resumed_ || peerExtensions_.Read(etPreSharedKey).ReadUInt16() != 0 ||
                             resumed_->Suite->PrfHash() != session_.Suite->PrfHash()))
            throw EQsAlertError(adIllegalParameter, seWrongExtensionData);
        // Needs the hash that AcceptVersion has just chosen. From here on the digest of the first
        // hello stands for the hello itself.
        if (wantsRetry) transcript_.ReplaceByItsHash();
        // With an accepted ticket the schedule from CompleteBinder goes on; without one the
        // schedule starts with no earlier secret.
        if (!abbreviated_) schedule_.emplace(session_.Suite->PrfHash());
    } else {
        keyShares_.clear();
        // The server must repeat the data of both last Finished messages, ours first. In a first
        // handshake both are expected to be empty.
        Bytes verifyData = clientVerifyData_;
        verifyData.insert(verifyData.end(), serverVerifyData_.begin(), serverVerifyData_.end());
        CheckRenegotiationInfo(isVersionFixed_, verifyData);
        CheckDowngrade();
        ChooseExtendedMasterSecret();
        // An empty identifier never counts as an echo, even though sentSessionId_ may be empty
        // too.
        abbreviated_ = resumed_ && !sessionId.empty() && sessionId == sentSessionId_;
        session_.SessionId = sessionId;
        session_.Tickets.clear();  // they go with the secret
        if (abbreviated_) {
            // A resumed session keeps its version and suite; a server that echoes the identifier
            // but changes either contradicts itself.
            if (resumed_->Protocol != version || resumed_->Suite != session_.Suite)
                throw EQsAlertError(adIllegalParameter, seNotAgreeOnProtocol);
            // The old master secret was derived with or without the extension, and the new
            // handshake has to say the same.
            if (resumed_->ExtendedMasterSecret != session_.ExtendedMasterSecret)
                RaiseUnsupportedExtension(etExtendedMasterSecret);
            session_.MasterSecret = resumed_->MasterSecret;
            session_.Tickets = resumed_->Tickets;
        }
    }
    session_.ShownCertificate.reset();
    if (abbreviated_) {
        // No certificates are sent when a session goes on, so those of the old one are carried
        // over for the caller and for the next resumption.
        session_.PeerCertificates = resumed_->PeerCertificates;
        session_.ShownCertificate = resumed_->ShownCertificate;
        session_.Authorities = resumed_->Authorities;
    }
    isVersionFixed_ = !wantsRetry;
    // IsExpected takes a value in here as proof that this handshake's ServerKeyExchange has come;
    // one left from an earlier handshake would let it be skipped.
    serverPublicValue_.clear();
}

void TClientHandshakeLayer::AcceptVersion(TQsSSLProtocol version, TQsSSLCipherAlgorithm suite) {
    if (!Offers(version)) throw EQsAlertError(adProtocolVersion, seNotAgreeOnProtocol);
    const auto* info = TCipherSuites::Find(suite);
    // A suite is offered if one enabled version allows it, so it can still be wrong for the chosen
    // one, such as a TLS 1.3 suite with TLS 1.2.
    if (!info->IsAllowedIn(version)) throw EQsAlertError(adIllegalParameter, seInvalidCipherAlgorithm);
    session_.Protocol = version;
    session_.Suite = info;
    records_.SetWriteVersion(version);
    // After a retry, version and suite are those of the first answer, so the hash is settled
    // already.
    if (!isRetried_) transcript_.Choose(version, info->PrfHash());
}

void TClientHandshakeLayer::CheckOffered(const TTLSHelloExtensions& received, bool wantsRetry) const {
    for (const auto& extension : received) {
        // The cookie is the one extension that a server may send unasked, and just in a retry
        // request.
        if (extension.Type == etCookie && wantsRetry) continue;
        // These are requests of the client, to which no answer exists in a hello; having sent them
        // does not permit the server to return them.
        const bool isOnlyAsked = extension.Type == etSignatureAlgorithms || extension.Type == etSignatureAlgorithmsCert ||
                                 extension.Type == etPostHandshakeAuth;
        if (isOnlyAsked || !sent_.Has(extension.Type)) RaiseUnsupportedExtension(extension.Type);
    }
}

void TClientHandshakeLayer::ApplySizeLimits(const TTLSHelloExtensions& received) {
    const auto* length = received.Find(etMaxFragmentLength);
    // Runs after CheckOffered, which has made sure that we sent the extension: Find cannot give
    // nullptr for it here. The server may only confirm our value, and not together with the newer
    // record size limit.
    if (length && (received.Has(etRecordSizeLimit) || length->Body != sent_.Find(etMaxFragmentLength)->Body))
        throw EQsAlertError(adIllegalParameter, seWrongExtensionData);
    if (length) ApplyMaxFragmentLength(TlsReader(length->Body));
    if (received.Has(etRecordSizeLimit)) ApplyRecordSizeLimit(received.Read(etRecordSizeLimit));
}

// A server that speaks TLS 1.3 or 1.2 says so in its random when it is made to choose less.
void TClientHandshakeLayer::CheckDowngrade() const {
    const auto highest = options_.Protocols.Max();
    const auto end = ServerRandom().last(8);
    // The mark fills the last 8 bytes of the random: "DOWNGRD", then 1 for a choice of TLS 1.2 and
    // 0 for anything older.
    if (isVersionFixed_ || session_.Protocol >= highest || highest < spTls12 || AsText(end.first(7)) != "DOWNGRD") return;
    // If we offer up to TLS 1.3, both marks end the handshake. If TLS 1.2 is our highest, just 0
    // does, as 1 would tell of a version that we never offered.
    if (end[7] == std::byte{0} || (end[7] == std::byte{1} && highest == spTls13))
        throw EQsAlertError(adIllegalParameter, seIllegalRandomParameter);
}

// The server names the group that it wants a share of.
void TClientHandshakeLayer::Retry() {
    if (!peerExtensions_.Has(etKeyShare)) throw EQsAlertError(adIllegalParameter, seVerifyKeyExAlgFailed);
    auto share = peerExtensions_.Read(etKeyShare);
    const auto group = static_cast<TQsKExNamedGroupType>(share.ReadUInt16());
    // The request must change something: a group that already had a share, or one that we did not
    // offer, is refused. It names the group alone, with no key after it.
    if (!share.AtEnd() || Contains(keyShareGroups_, group) || !Contains(OfferedGroups(), group))
        throw EQsAlertError(adIllegalParameter, seVerifyKeyExAlgFailed);
    keyShareGroups_ = {group};
    isRetried_ = true;
    StartHandshake();
}

void TClientHandshakeLayer::ReadKeyShare() {
    // Without new keys only when the caller's modes allow that.
    const auto modes = sent_.Read(etPskKeyExchangeModes).ReadVector8();
    // With the default extension mode 0 is absent, so a resumed session without a share fails on
    // the next line. Empty input stands for the missing shared secret.
    if (abbreviated_ && !peerExtensions_.Has(etKeyShare) && Contains(modes, std::byte{0})) return ChooseHandshakeKeys({});
    if (!peerExtensions_.Has(etKeyShare)) throw EQsAlertError(adMissingExtension, seIllegalKeyShareParameters);
    auto share = peerExtensions_.Read(etKeyShare);
    const auto group = static_cast<TQsKExNamedGroupType>(share.ReadUInt16());
    const auto value = share.ReadVector16();
    const auto chosen = std::ranges::find(keyShareGroups_, group);
    if (chosen == keyShareGroups_.end() || !share.AtEnd()) throw EQsAlertError(adIllegalParameter, seIllegalKeyShareParameters);
    // The position of the group among keyShareGroups_ is also that of its private key.
    ChooseHandshakeKeys(keyShares_[static_cast<std::size_t>(chosen - keyShareGroups_.begin())].Agree(value));
}

// ---- the rest of the server's flight ----

void TClientHandshakeLayer::ReadServerKeyExchange(TlsReader body) {
    const auto exchange = session_.Suite->KeyExchange;
    if (exchange == TQsSuiteKeyExchange::RSA) throw EQsAlertError(adUnexpectedMessage, seErrorServerKeyExchangeNonExportable);
    // Remembers where the parameters start, as the signature covers their exact bytes. Taking off
    // what is left after reading gives them back: for x25519 that is 1 + 2 + 1 + 32 = 36 bytes.
    const auto whole = body.Rest();
    if (session_.Suite->UsesCurves()) {
        if (body.ReadUInt8() != 3) throw EQsAlertError(adIllegalParameter, seECurveDomainTypeNotSupported);  // a named one
        const auto group = static_cast<TQsKExNamedGroupType>(body.ReadUInt16());
        if (!Contains(OfferedGroups(), group)) throw EQsAlertError(adIllegalParameter, seInvalidEllipticCurveName);
        keyExchange_.emplace(group);
        serverPublicValue_ = ToBytes(body.ReadVector8());
    } else {
        // With a minimum of 1024 bits the prime needs 128 bytes: 1017 bits still fill these and
        // pass, 1016 make 127 and fail.
        const TBigInteger prime(body.ReadVector16()), generator(body.ReadVector16());
        serverPublicValue_ = ToBytes(body.ReadVector16());
        // Whole bytes count, as some primes are a bit short.
        if ((prime.BitCount() + 7) / 8 < options_.MinDHEKeyLength / 8)
            throw EQsAlertError(adInsufficientSecurity, seErrorDiffieHelmanKeyLength);
        // The numbers come from the server, so a failure here is its fault and has to reach it as
        // an alert.
        try {
            keyExchange_.emplace(prime, generator);
        } catch (const EQsError&) {
            throw EQsAlertError(adIllegalParameter, seErrorServerKeyExchangePublicKey);
        }
    }
    if (serverPublicValue_.empty()) throw EQsAlertError(adDecodeError, seInvalidMessage);
    if (exchange != TQsSuiteKeyExchange::Anonymous) {
        const auto parameters = whole.first(whole.size() - body.Rest().size());
        CheckSchemeOffered(body);
        CheckSignature(body, SignedKeyExchange(parameters), peerCertificates_.front()->GetKey(), session_.Protocol);
    }
    body.Finish();
}

// The caller may accept less than this engine can check.
void TClientHandshakeLayer::CheckSchemeOffered(TlsReader signature) const {
    // Matters just for a list that the caller has set himself. Before TLS 1.2 a signature does not
    // name its scheme, so there would be nothing to read.
    if (session_.Protocol < spTls12 || !options_.ClientHelloExtensions.Has(etSignatureAlgorithms)) return;
    auto offered = sent_.Read(etSignatureAlgorithms);
    const auto schemes = ReadSignatureSchemes(offered);
    if (!Contains(schemes, static_cast<TQsSSLSignatureScheme>(signature.ReadUInt16())))
        throw EQsAlertError(adIllegalParameter, seCertificateNotCorrespondToRequiredSignatureAlgorithms);
}

void TClientHandshakeLayer::ReadCertificateRequest(TlsReader body) {
    certificateRequested_ = true;
    if (IsTls13()) {
        // A request after the handshake is signed over the whole handshake plus the request, so
        // the transcript takes up the state that FinishTls13 kept.
        if (!handshaking_) transcript_.ContinueFrom(wholeHandshake_);
        requestContext_ = ToBytes(body.ReadVector8());
        const auto extensions = TTLSHelloExtensions::Decode(body);
        if (!extensions.Has(etSignatureAlgorithms)) throw EQsAlertError(adMissingExtension, seMissingExtension);
        auto schemes = extensions.Read(etSignatureAlgorithms);
        acceptedSchemes_ = ReadSignatureSchemes(schemes);
        std::vector<TQsDistinguishedName> authorities;
        if (extensions.Has(etCertificateAuthorities)) {
            auto names = extensions.Read(etCertificateAuthorities);
            authorities = ReadAuthorities(names);
            names.Finish();
        }
        return ChooseCertificate(authorities);
    }
    body.ReadVector8();  // kinds of certificates: the schemes say it better
    if (session_.Protocol >= spTls12) acceptedSchemes_ = ReadSignatureSchemes(body);
    // Some servers end the message without a list of authorities; that reads as no wish at all.
    const auto authorities = body.AtEnd() ? std::vector<TQsDistinguishedName>() : ReadAuthorities(body);
    body.Finish();
    ChooseCertificate(authorities);
}

void TClientHandshakeLayer::ChooseCertificate(std::span<const TQsDistinguishedName> authorities) {
    // The caller's function has the last word, and an empty result means going without a
    // certificate. Authorities are not noted here, as IsStillSameClient does not ask for them when
    // this function is set.
    if (options_.OnCertificateRequest) {
        chosenCertificate_ = options_.OnCertificateRequest(authorities);
        if (chosenCertificate_) chosenCertificate_->CheckKey();
        // Points into the member, which therefore has to live on until the answer is sent.
        ownCertificate_ = chosenCertificate_ ? &*chosenCertificate_ : nullptr;
        return;
    }
    ownCertificate_ = FindOwnCertificate(authorities);
    session_.Authorities.assign(authorities.begin(), authorities.end());
}

const TQsOwnCertificate* TClientHandshakeLayer::FindOwnCertificate(std::span<const TQsDistinguishedName> authorities) const {
    // A certificate set by itself is used whatever authorities the server names.
    if (options_.OwnCertificate) return &*options_.OwnCertificate;
    // The server's order counts before that of our certificates. An authority matches if it issued
    // any link of the chain, so a certificate under an intermediate is found by the name of its
    // root too. The result points into options_.
    for (const auto& authority : authorities) {
        const auto isIssuer = [&](const auto& link) { return link->GetIssuerName().Equals(authority); };
        const auto found = std::ranges::find_if(options_.ClientCertificates,
                                                [&](const auto& own) { return std::ranges::any_of(own.Chain, isIssuer); });
        if (found != options_.ClientCertificates.end()) return &*found;
    }
    return nullptr;
}

void TClientHandshakeLayer::ReadNewSessionTicket(TlsReader body) {
    if (!IsTls13() && !peerExtensions_.Has(etSessionTicket)) throw EQsAlertError(adUnexpectedMessage, seSessionTicketDenied);
    TQsNewSessionTicket ticket{.ReceivedAt = std::time(nullptr), .Lifetime = body.ReadUInt32()};
    if (IsTls13()) {
        ticket.AgeAdd = body.ReadUInt32();
        ticket.Nonce = ToBytes(body.ReadVector8());
    }
    ticket.Ticket = ToBytes(body.ReadVector16());
    // The extensions must be well formed, but nothing in them is used.
    if (IsTls13()) TTLSHelloExtensions::Decode(body);
    body.Finish();
    // The oldest ticket makes room. Up to TLS 1.2 a new ticket thus replaces the one that a
    // resumed session brought along.
    const std::size_t maxTickets = IsTls13() ? 8 : 1;
    if (session_.Tickets.size() == maxTickets) session_.Tickets.erase(session_.Tickets.begin());
    session_.Tickets.push_back(std::move(ticket));
}

// ---- our answer ----

void TClientHandshakeLayer::SendOwnCertificate() {
    if (!certificateRequested_) return;
    // Notes a null pointer if we have nothing to show, which IsStillSameClient tells apart from
    // never having been asked. The message itself is sent in both cases, as the server waits for
    // it.
    session_.ShownCertificate = ownCertificate_ ? ownCertificate_->Chain.front() : nullptr;
    SendCertificate(ownCertificate_);
}

// The order is fixed by the protocol. The key exchange also sets the master secret, on which the
// new keys and the Finished depend, and the signature covers the messages up to and including the
// key exchange.
void TClientHandshakeLayer::SendClientFlight() {
    SendOwnCertificate();
    SendClientKeyExchange();
    if (certificateRequested_ && ownCertificate_) SendCertificateVerify(*ownCertificate_, acceptedSchemes_);
    SendChangeCipherSpec();
    SendFinished();
    // Up to TLS 1.0 a CBC record takes the last block of the one before as its IV. An empty
    // record, which still carries a MAC, comes between our Finished and the caller's first data.
    if (session_.Suite->Mode == TCipherMode::cmCBC && !options_.DisableInsertEmptyFragment)
        records_.Write(TQsContentType::ctApplicationData, {});
}

void TClientHandshakeLayer::SendClientKeyExchange() {
    SecretBytes secret;
    if (session_.Suite->KeyExchange == TQsSuiteKeyExchange::RSA) {
        secret.resize(48);
        DefaultRandom().Random(secret);
        StoreBE<std::uint16_t>(secret.data(), sentVersion_);  // the server compares: nobody has lowered it on the way
        const Bytes encrypted = peerCertificates_.front()->GetKey().Encrypt(secret);
        // SSL 3 writes the encrypted secret without a length in front; later versions put 2 bytes
        // there.
        SendMessage(htClientKeyExchange,
                    [&](ByteBuffer& body) { AppendVector(body, session_.Protocol == spSsl3 ? 0 : 2, encrypted); });
    } else {
        secret = keyExchange_->Agree(serverPublicValue_);
        const bool usesCurves = session_.Suite->UsesCurves();
        // Up to TLS 1.2 a finite field secret loses its leading zero bytes before the keys are
        // derived, while that of a curve keeps its full length. Both sides must do the same or the
        // Finished fails.
        if (!usesCurves) StripZeros(secret);
        SendMessage(htClientKeyExchange,
                    [&](ByteBuffer& body) { AppendVector(body, usesCurves ? 1 : 2, keyExchange_->PublicValue()); });
        // The private key is used once, and not before its public value has been written.
        keyExchange_.reset();
    }
    // Comes after the message is sent, because the extended master secret is derived from a
    // transcript that includes it.
    SetMasterSecret(secret);
}

void TClientHandshakeLayer::SendTls13Answer() {
    SendOwnCertificate();
    if (certificateRequested_ && ownCertificate_) SendCertificateVerify(*ownCertificate_, acceptedSchemes_);
    SendFinished();
}

void TClientHandshakeLayer::FinishTls13() {
    // The application secrets cover the transcript up to the server's Finished, so they are
    // derived before our answer adds to it.
    DeriveApplicationSecrets();
    SendTls13Answer();
    // The secret for later tickets covers our Finished as well and so has to wait for the answer.
    session_.MasterSecret = schedule_->Derive("res master", transcript_.Hash());
    // Our answer still went out under the handshake keys. The traffic secrets change hands only
    // now, and the new keys are installed from them.
    ownTrafficSecret_ = std::move(ownApplicationSecret_);
    peerTrafficSecret_ = std::move(peerApplicationSecret_);
    InstallWriteKeys();
    InstallReadKeys();
    keyShares_.clear();
    // Kept for certificate requests that may come later, and only if we have told the server that
    // it may send them.
    if (sent_.Has(etPostHandshakeAuth)) wholeHandshake_.ContinueFrom(transcript_);
    EndHandshake();
}

// Says the same as inside a handshake, and leaves the keys as they are.
void TClientHandshakeLayer::AnswerPostHandshakeRequest() {
    SendTls13Answer();
    // Nothing of this exchange counts for a later one: ReadCertificateRequest starts again from
    // wholeHandshake_.
    transcript_.Clear();
}
