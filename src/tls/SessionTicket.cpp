/*
 * Turns a session into a ticket that the client keeps, and a ticket back into a session.
 * CreateSessionTicket and DecryptSessionTicket use the caller's callbacks if there are some, and
 * otherwise Encode and Decode, which share the fixed layout of Ticket. That layout is encrypted
 * with AES and then covered by an HMAC, under a key that Decode finds again by the name in front.
 * Keys come from the options or from one TicketKeys object for the whole process.
 */
#include "tls/SessionTicket.h"

#include <algorithm>
#include <ctime>

#include "crypto/Random.h"
#include "crypto/cipher/Aes.h"
#include "crypto/hash/Hash.h"
#include "crypto/hash/Hmac.h"
#include "runtime/Sync.h"
#include "tls/SecurityOptions.h"

namespace {

constexpr std::int64_t keyLifetime = 86400;
constexpr std::uint32_t maxTicketLifetime = 7 * 86400;
constexpr std::size_t maxMasterSecret = 48;
constexpr std::size_t blockSize = 16, macSize = 32;
constexpr std::size_t maxCertificates = 8192;  // bytes: a hello has to carry the ticket in one record

// Services of one program have the same keys. A client that wants one of them must not be led to another with its ticket, so a
// ticket is good for one certificate: this is the beginning of its hash.
using ServerMark = std::array<std::byte, 26>;

// Needs an OwnCertificate with at least one certificate in its chain. When a server changes its
// certificate, the mark differs and Decode no longer takes the earlier tickets.
ServerMark MarkOf(const TQsSecurityOptions& options) {
    ServerMark mark;
    const Bytes hash = THash_SHA2_256().ComputeHash(options.OwnCertificate->Chain.front()->GetRawData());
    std::copy_n(hash.begin(), mark.size(), mark.begin());
    return mark;
}

// What every ticket has. Behind it come the certificates of a client that was asked for them, with zeros up to a whole block, and
// the MAC of everything in front of it. From CreatedAt to the MAC it is encrypted.
struct Ticket {
    std::array<std::byte, 16> KeyName, IV;
    std::uint32_t CreatedAt;
    std::uint32_t AgeAdd;
    std::array<std::byte, 8> Nonce;
    std::uint8_t Protocol;
    std::uint8_t Suite[2];
    std::uint8_t Compression;
    std::uint8_t SessionIdSize;
    std::array<std::byte, 32> SessionId;
    std::uint8_t MasterSecretSize;
    std::array<std::byte, maxMasterSecret> MasterSecret;
    ServerMark Server;

    std::span<std::byte> All() { return std::as_writable_bytes(std::span(this, 1)); }
};
// The 160 bytes are ten cipher blocks: the first two, KeyName and IV, stay in the clear, and the
// other eight are encrypted. A member that changes size must keep the total a multiple of 16,
// because Decode turns down data of any other length.
static_assert(sizeof(Ticket) == 160);
constexpr std::size_t nameSize = sizeof(Ticket::KeyName), encryptedFrom = offsetof(Ticket, CreatedAt);

TicketKeys& Keys() {
    static std::atomic<TicketKeys*> keys;
    return MakeOnce(keys, [] { return std::make_unique<TicketKeys>(); });
}

void SetUp(TCipher_Rijndael& cipher, const TTicketKey& key, std::span<const std::byte> ticket) {
    cipher.SetKey(key.Value);
    cipher.SetIV(ticket.subspan(nameSize, blockSize));
}

// No bytes at all means that the server has not asked for a certificate; an empty list means that
// it has asked and got none. That list is three length bytes and 13 zeros, and DecodeClient turns
// it back into a ShownCertificate that holds nullptr.
ByteBuffer EncodeClient(const TQsSSLSessionInfo& session) {
    ByteBuffer certificates;
    if (!session.ShownCertificate) return certificates;
    {
        const TlsVector list(certificates, 3);
        for (const auto& link : session.PeerCertificates) AppendVector(certificates, 3, link->GetRawData());
    }
    // The unsigned minus gives the distance to the next whole block: 1003 bytes leave 11 over and
    // get 5 zeros, 1008 get none.
    std::ranges::fill(certificates.Extend(-certificates.Size() % blockSize), std::byte{0});
    return certificates;
}

void DecodeClient(TlsReader certificates, TQsSSLSessionInfo& session) {
    if (certificates.AtEnd()) return;
    for (TlsReader list(certificates.ReadVector24()); !list.AtEnd();)
        session.PeerCertificates.push_back(TQsCertificate::Import(list.ReadVector24()));
    session.ShownCertificate = session.PeerCertificates.empty() ? nullptr : session.PeerCertificates.front();
}

Bytes Encode(const TSessionTicket& from, const TQsSecurityOptions& options) {
    const auto& session = from.Session;
    const ByteBuffer client = EncodeClient(session);
    if (client.Size() > maxCertificates) return {};
    Secret<Ticket> ticket;
    // This makes the IV, and also fills the parts of SessionId and MasterSecret that a shorter
    // value leaves unused. It has to come before the members are set.
    DefaultRandom().Random(ticket.All());
    const auto key = options.OnGetTicketKeys ? options.OnGetTicketKeys() : Keys().Current(from.CreatedAt);
    ticket.KeyName = key.Name;
    ticket.CreatedAt = static_cast<std::uint32_t>(from.CreatedAt);
    ticket.AgeAdd = from.AgeAdd;
    std::ranges::copy(from.Nonce, ticket.Nonce.begin());
    ticket.Protocol = static_cast<std::uint8_t>(session.Protocol);
    StoreBE<std::uint16_t>(ticket.Suite, static_cast<std::uint16_t>(session.Suite->Suite));
    ticket.Compression = 0;
    ticket.SessionIdSize = static_cast<std::uint8_t>(session.SessionId.size());
    // The session must keep to the sizes of the arrays: at most 32 bytes here, 48 for the master
    // secret and 8 for the nonce.
    std::ranges::copy(session.SessionId, ticket.SessionId.begin());
    ticket.MasterSecretSize = static_cast<std::uint8_t>(session.MasterSecret.size());
    std::ranges::copy(session.MasterSecret, ticket.MasterSecret.begin());
    ticket.Server = MarkOf(options);

    Bytes content(sizeof(Ticket) + client.Size() + macSize);
    const auto authenticated = std::span(content).first(content.size() - macSize);
    std::ranges::copy(client.Data(), std::ranges::copy(ticket.All(), content.begin()).out);
    TCipher_Rijndael cipher;
    SetUp(cipher, key, content);
    cipher.EncryptInPlace(authenticated.subspan(encryptedFrom));
    // The MAC is taken after encryption, over the key name and the IV as well, so that Decode can
    // check it before it decrypts anything.
    THMAC(THash_SHA2_256(), key.Value).ComputeHash(authenticated, std::span(content).last<macSize>());
    return content;
}

std::optional<TSessionTicket> Decode(std::span<const std::byte> data, const TQsSecurityOptions& options) {
    // The smallest ticket has 160 + 32 = 192 bytes, and certificates add whole blocks.
    if (data.size() < sizeof(Ticket) + macSize || data.size() % blockSize != 0) return std::nullopt;
    const auto name = data.first(nameSize), authenticated = data.first(data.size() - macSize);
    const auto key = options.OnFindTicketKey ? options.OnFindTicketKey(name) : Keys().Find(name);
    if (!key) return std::nullopt;
    if (ConstantTimeCompare(THMAC(THash_SHA2_256(), key->Value).ComputeHash(authenticated), data.last(macSize)) != 0)
        return std::nullopt;
    SecretBytes content(authenticated.begin(), authenticated.end());
    TCipher_Rijndael cipher;
    SetUp(cipher, *key, data);
    cipher.DecryptInPlace(std::span(content).subspan(encryptedFrom));
    Secret<Ticket> ticket;
    std::ranges::copy(std::span(content).first(sizeof(Ticket)), ticket.All().begin());
    if (ticket.Server != MarkOf(options)) return std::nullopt;

    TSessionTicket opened{{}, ticket.CreatedAt, ticket.AgeAdd, ToBytes(ticket.Nonce)};
    opened.Session.Protocol = static_cast<TQsSSLProtocol>(ticket.Protocol);
    opened.Session.Suite = TCipherSuites::Find(static_cast<TQsSSLCipherAlgorithm>(LoadBE<std::uint16_t>(ticket.Suite)));
    opened.Session.SessionId.assign(ticket.SessionId.begin(), ticket.SessionId.begin() + ticket.SessionIdSize);
    opened.Session.MasterSecret.assign(ticket.MasterSecret.begin(), ticket.MasterSecret.begin() + ticket.MasterSecretSize);
    opened.Session.ExtendedMasterSecret = true;  // others get no ticket
    DecodeClient(TlsReader(std::span(content).subspan(sizeof(Ticket))), opened.Session);
    return opened;
}

}  // namespace

// The key changes only when one is asked for more than 86400 seconds after the last change: at
// 86400 it is still the old one, at 86401 a new one. The old one moves to previous_, and what was
// there is gone, so tickets that need it can no longer be read.
TTicketKey TicketKeys::Current(std::int64_t now) {
    std::lock_guard guard(ProcessMutex<TicketKeys>());
    if (!current_ || now - changedAt_ > keyLifetime) {
        previous_ = current_;
        current_.emplace();
        DefaultRandom().Random(current_->Name);
        DefaultRandom().Random(current_->Value);
        changedAt_ = now;
    }
    return *current_;
}

// Returns a copy, so the caller can use the key after the lock is released, even if Current
// replaces it meanwhile.
std::optional<TTicketKey> TicketKeys::Find(std::span<const std::byte> name) {
    std::lock_guard guard(ProcessMutex<TicketKeys>());
    for (const auto& key : {current_, previous_})
        if (key && std::ranges::equal(key->Name, name)) return key;
    return std::nullopt;
}

TQsNewSessionTicket CreateSessionTicket(const TQsSSLSessionInfo& session, std::uint8_t number,
                                        const TQsSecurityOptions& options) {
    TSessionTicket ticket{session, std::time(nullptr), 0, Bytes(8)};
    DefaultRandom().Random(std::as_writable_bytes(std::span(&ticket.AgeAdd, 1)));
    // The nonce is seven zero bytes and the number, so tickets of one session need different
    // numbers to have different nonces.
    ticket.Nonce.back() = std::byte{number};
    return {ticket.CreatedAt, std::min(options.NewSessionTicketLifetime, maxTicketLifetime), ticket.AgeAdd, ticket.Nonce,
            options.OnEncodeSessionTicket ? options.OnEncodeSessionTicket(ticket) : Encode(ticket, options)};
}

std::optional<TSessionTicket> DecryptSessionTicket(std::span<const std::byte> data, const TQsSecurityOptions& options) {
    if (data.empty()) return std::nullopt;  // the client only asks for one
    auto ticket = options.OnDecodeSessionTicket ? options.OnDecodeSessionTicket(data) : Decode(data, options);
    if (!ticket) return std::nullopt;
    const std::int64_t age = std::time(nullptr) - ticket->CreatedAt;
    // The lifetime is what the options say now, not when the ticket was made, and it also binds
    // tickets that a callback has decoded. A negative age, as after the clock was set back, is
    // refused too.
    if (age < 0 || age > std::min(options.NewSessionTicketLifetime, maxTicketLifetime)) return std::nullopt;
    return ticket;
}
