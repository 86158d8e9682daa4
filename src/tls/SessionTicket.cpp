#include "tls/SessionTicket.h"

#include <algorithm>
#include <ctime>

#include "crypto/Random.h"
#include "crypto/cipher/Aes.h"
#include "crypto/hash/Hash.h"
#include "crypto/hash/Hmac.h"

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
    static TicketKeys keys;
    return keys;
}

void SetUp(TCipher_Rijndael& cipher, const TicketKeys::Key& key, const Ticket& ticket) {
    cipher.SetKey(key.Value);
    cipher.SetIV(ticket.IV);
}

}  // namespace

TicketKeys::Key TicketKeys::Current(std::int64_t now) {
    std::lock_guard guard(mutex_);
    if (!current_ || now - changedAt_ > keyLifetime) {
        previous_ = current_;
        current_.emplace();
        DefaultRandom().Random(current_->Name);
        DefaultRandom().Random(current_->Value);
        changedAt_ = now;
    }
    return *current_;
}

std::optional<TicketKeys::Key> TicketKeys::Find(std::span<const std::byte> name) {
    std::lock_guard guard(mutex_);
    for (const auto& key : {current_, previous_})
        if (key && std::ranges::equal(key->Name, name)) return key;
    return std::nullopt;
}

TQsNewSessionTicket CreateSessionTicket(const TQsSSLSessionInfo& session, std::uint32_t lifetime, std::uint8_t number) {
    Secret<Ticket> ticket;
    DefaultRandom().Random(ticket.All());
    const std::int64_t now = std::time(nullptr);
    const auto key = Keys().Current(now);
    ticket.KeyName = key.Name;
    ticket.CreatedAt = static_cast<std::uint32_t>(now);
    ticket.Nonce = {};
    ticket.Nonce.back() = std::byte{number};
    ticket.Protocol = static_cast<std::uint8_t>(session.Protocol);
    StoreBE<std::uint16_t>(ticket.Suite, static_cast<std::uint16_t>(session.Suite->Suite));
    ticket.Compression = 0;
    ticket.SessionIdSize = static_cast<std::uint8_t>(session.SessionId.size());
    std::ranges::copy(session.SessionId, ticket.SessionId.begin());
    ticket.MasterSecretSize = static_cast<std::uint8_t>(session.MasterSecret.size());
    std::ranges::copy(session.MasterSecret, ticket.MasterSecret.begin());
    TQsNewSessionTicket result{
        now, std::min(lifetime, maxTicketLifetime), ticket.AgeAdd, {ticket.Nonce.begin(), ticket.Nonce.end()}, {}};

    TCipher_Rijndael cipher;
    SetUp(cipher, key, ticket);
    cipher.EncryptInPlace(ticket.Encrypted());
    THMAC(THash_SHA2_256(), key.Value).ComputeHash(ticket.Authenticated(), ticket.Mac);
    result.Ticket.assign(ticket.All().begin(), ticket.All().end());
    return result;
}

std::optional<TOpenedTicket> DecryptSessionTicket(std::span<const std::byte> data, std::uint32_t lifetime) {
    Secret<Ticket> ticket;
    if (data.size() != sizeof(Ticket)) return std::nullopt;
    std::ranges::copy(data, ticket.All().begin());
    const auto key = Keys().Find(ticket.KeyName);
    if (!key) return std::nullopt;
    if (ConstantTimeCompare(THMAC(THash_SHA2_256(), key->Value).ComputeHash(ticket.Authenticated()), ticket.Mac) != 0)
        return std::nullopt;
    TCipher_Rijndael cipher;
    SetUp(cipher, *key, ticket);
    cipher.DecryptInPlace(ticket.Encrypted());

    const std::int64_t age = std::time(nullptr) - ticket.CreatedAt;
    if (age < 0 || age > std::min(lifetime, maxTicketLifetime)) return std::nullopt;
    TOpenedTicket opened{{}, {ticket.Nonce.begin(), ticket.Nonce.end()}};
    opened.Session.Protocol = static_cast<TQsSSLProtocol>(ticket.Protocol);
    opened.Session.Suite = TCipherSuites::Find(static_cast<TQsSSLCipherAlgorithm>(LoadBE<std::uint16_t>(ticket.Suite)));
    opened.Session.SessionId.assign(ticket.SessionId.begin(), ticket.SessionId.begin() + ticket.SessionIdSize);
    opened.Session.MasterSecret.assign(ticket.MasterSecret.begin(), ticket.MasterSecret.begin() + ticket.MasterSecretSize);
    opened.Session.ExtendedMasterSecret = true;  // others get no ticket
    return opened;
}
