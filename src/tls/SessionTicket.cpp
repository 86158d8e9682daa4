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

// A ticket as it lies in memory. From CreatedAt to Filling it is encrypted; the MAC covers everything in front of it.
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
    std::array<std::byte, 26> Filling;
    std::array<std::byte, 32> Mac;

    std::span<std::byte> All() { return std::as_writable_bytes(std::span(this, 1)); }
    std::span<std::byte> Authenticated() { return All().first(All().size() - Mac.size()); }
    std::span<std::byte> Encrypted() { return Authenticated().subspan(KeyName.size() + IV.size()); }
};
static_assert(sizeof(Ticket) == 192);

TicketKeys& Keys() {
    static std::atomic<TicketKeys*> keys;
    return MakeOnce(keys, [] { return std::make_unique<TicketKeys>(); });
}

void SetUp(TCipher_Rijndael& cipher, const TTicketKey& key, const Ticket& ticket) {
    cipher.SetKey(key.Value);
    cipher.SetIV(ticket.IV);
}

Bytes Encode(const TSessionTicket& from, const TQsSecurityOptions& options) {
    const auto& session = from.Session;
    Secret<Ticket> ticket;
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
    std::ranges::copy(session.SessionId, ticket.SessionId.begin());
    ticket.MasterSecretSize = static_cast<std::uint8_t>(session.MasterSecret.size());
    std::ranges::copy(session.MasterSecret, ticket.MasterSecret.begin());

    TCipher_Rijndael cipher;
    SetUp(cipher, key, ticket);
    cipher.EncryptInPlace(ticket.Encrypted());
    THMAC(THash_SHA2_256(), key.Value).ComputeHash(ticket.Authenticated(), ticket.Mac);
    return ToBytes(ticket.All());
}

std::optional<TSessionTicket> Decode(std::span<const std::byte> data, const TQsSecurityOptions& options) {
    Secret<Ticket> ticket;
    if (data.size() != sizeof(Ticket)) return std::nullopt;
    std::ranges::copy(data, ticket.All().begin());
    const auto key = options.OnFindTicketKey ? options.OnFindTicketKey(ticket.KeyName) : Keys().Find(ticket.KeyName);
    if (!key) return std::nullopt;
    if (ConstantTimeCompare(THMAC(THash_SHA2_256(), key->Value).ComputeHash(ticket.Authenticated()), ticket.Mac) != 0)
        return std::nullopt;
    TCipher_Rijndael cipher;
    SetUp(cipher, *key, ticket);
    cipher.DecryptInPlace(ticket.Encrypted());

    TSessionTicket opened{{}, ticket.CreatedAt, ticket.AgeAdd, ToBytes(ticket.Nonce)};
    opened.Session.Protocol = static_cast<TQsSSLProtocol>(ticket.Protocol);
    opened.Session.Suite = TCipherSuites::Find(static_cast<TQsSSLCipherAlgorithm>(LoadBE<std::uint16_t>(ticket.Suite)));
    opened.Session.SessionId.assign(ticket.SessionId.begin(), ticket.SessionId.begin() + ticket.SessionIdSize);
    opened.Session.MasterSecret.assign(ticket.MasterSecret.begin(), ticket.MasterSecret.begin() + ticket.MasterSecretSize);
    opened.Session.ExtendedMasterSecret = true;  // others get no ticket
    return opened;
}

}  // namespace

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
    ticket.Nonce.back() = std::byte{number};
    return {ticket.CreatedAt, std::min(options.NewSessionTicketLifetime, maxTicketLifetime), ticket.AgeAdd, ticket.Nonce,
            options.OnEncodeSessionTicket ? options.OnEncodeSessionTicket(ticket) : Encode(ticket, options)};
}

std::optional<TSessionTicket> DecryptSessionTicket(std::span<const std::byte> data, const TQsSecurityOptions& options) {
    if (data.empty()) return std::nullopt;  // the client only asks for one
    auto ticket = options.OnDecodeSessionTicket ? options.OnDecodeSessionTicket(data) : Decode(data, options);
    if (!ticket) return std::nullopt;
    const std::int64_t age = std::time(nullptr) - ticket->CreatedAt;
    if (age < 0 || age > std::min(options.NewSessionTicketLifetime, maxTicketLifetime)) return std::nullopt;
    return ticket;
}
