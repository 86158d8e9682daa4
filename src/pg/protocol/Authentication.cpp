/*
 * Answers the server's login requests until one says that the login is done. Authenticate sends
 * the password as it is, or hashed with the salt of the request, or leaves the work to
 * AuthenticateSasl, which runs a whole SCRAM exchange before the loop goes on. ScramClient keeps
 * the state of that exchange and needs its calls in order: ClientFirst, ClientFinal with the
 * server's first answer, CheckServerFinal with the last.
 */
#include "pg/protocol/Authentication.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "crypto/Base64.h"
#include "crypto/ByteUtils.h"
#include "crypto/hash/Hash.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Pbkdf2.h"
#include "crypto/Random.h"
#include "net/Vio.h"
#include "pg/protocol/Protocol.h"
#include "pg/protocol/UnixCrypt.h"
#include "runtime/Encoding.h"
#include "runtime/Number.h"

namespace {

constexpr std::string_view PlainScram = "SCRAM-SHA-256";
constexpr std::string_view BoundScram = "SCRAM-SHA-256-PLUS";

// The later steps of SASL are not listed, because AuthenticateSasl reads those messages itself.
enum class Request : std::int32_t { Ok = 0, Cleartext = 3, Crypt = 4, MD5 = 5, Sasl = 10 };

[[noreturn]] void RaiseAuthenticationFailed() { throw Exception("Authentication failed"); }
[[noreturn]] void RaiseUnknownMethod() { throw EPgError(TPgSeverity::sFatal, "Unknown auth method"); }

std::string HexDigest(std::string_view first, std::span<const std::byte> second) {
    THash_MD5 hash;
    hash.TransformBlock(AsBytes(first));
    return BytesToHex(hash.TransformFinalBlock(second));
}

Bytes Hmac(std::span<const std::byte> key, std::string_view message) {
    return THMAC(THash_SHA2_256(), key).ComputeHash(AsBytes(message));
}

// 24 hex digits, in the form that servers and poolers know from this driver.
std::string NewNonce() {
    std::array<std::byte, 12> random;
    DefaultRandom().Random(random);
    return BytesToHex(random, true);
}

struct ServerFirst {
    std::string Nonce;
    Bytes Salt;
    unsigned Iterations = 0;
};

ServerFirst ParseServerFirst(std::string_view message) {
    ServerFirst result;
    while (!message.empty()) {
        auto value = FetchToken(message, ",");
        const auto name = FetchToken(value, "=");
        if (name == "r") {
            result.Nonce = value;
        } else if (name == "s") {
            result.Salt = TBase64::Decode(value);
        } else if (name == "i") {
            // The count must end the message: i=4096 is taken, but i=4096,x=1 or an unreadable
            // number leaves 0, which ClientFinal refuses.
            if (message.empty()) result.Iterations = TryParseDecimal<unsigned>(value).value_or(0);
            break;
        } else {
            throw Exception("Unexpected server response");
        }
    }
    return result;
}

}  // namespace

std::string MakeMD5Password(std::string_view user, std::string_view password, std::span<const std::byte> salt) {
    // The inner digest, of the password and then the user, is hashed again as hex text, not as
    // bytes.
    return "md5" + HexDigest(HexDigest(password, AsBytes(user)), salt);
}

// The user name stays empty, since PostgreSQL uses the one from the startup message.
// clientFirstBare_ reads the member nonce_, as the parameter has been moved from. binding_ is the
// header and the channel data in Base64; without channel data, "n,," gives biws.
ScramClient::ScramClient(std::string_view password, std::string nonce, std::span<const std::byte> binding)
    : password_(password),
      nonce_(std::move(nonce)),
      gs2Header_(binding.empty() ? "n,," : "p=tls-server-end-point,,"),
      clientFirstBare_("n=,r=" + nonce_) {
    Bytes bound(AsBytes(gs2Header_).begin(), AsBytes(gs2Header_).end());
    bound.insert(bound.end(), binding.begin(), binding.end());
    binding_ = TBase64::Encode(bound);
}

std::string ScramClient::ClientFinal(std::string_view serverFirst) {
    const auto server = ParseServerFirst(serverFirst);
    // The server has to extend our nonce, which ties its answer to this exchange. An empty salt or
    // a count of 0 means that the part was missing or unreadable.
    if (!server.Nonce.starts_with(nonce_) || server.Salt.empty() || server.Iterations == 0) RaiseAuthenticationFailed();

    const auto saltedPassword = Pbkdf2(TQsHashAlgorithm::haSHA2_256, AsBytes(password_), server.Salt, server.Iterations, 32);
    const auto clientFinal = "c=" + binding_ + ",r=" + server.Nonce;
    // Both sides sign this text, so serverFirst goes in exactly as it was received, not rebuilt
    // from its parts.
    const auto authMessage = clientFirstBare_ + "," + std::string(serverFirst) + "," + clientFinal;

    auto proof = Hmac(saltedPassword, "Client Key");
    // The arguments are worked out before XorBytes writes, so the hash is still that of the client
    // key. Afterwards proof holds the key XOR the signature.
    XorBytes(proof.data(), Hmac(THash_SHA2_256().ComputeHash(proof), authMessage));
    serverSignature_ = "v=" + TBase64::Encode(Hmac(Hmac(saltedPassword, "Server Key"), authMessage));
    return clientFinal + ",p=" + TBase64::Encode(proof);
}

void ScramClient::CheckServerFinal(std::string_view serverFinal) const {
    // The expected text is empty until ClientFinal has run. The comparison takes constant time, so
    // its duration does not tell how much of the text matched.
    if (serverSignature_.empty() || ConstantTimeCompare(AsBytes(serverFinal), AsBytes(serverSignature_)) != 0) {
        RaiseAuthenticationFailed();
    }
}

void TPgSQLProtocol::Authenticate(const LoginOptions& login) {
    for (;;) {
        const auto message = ReadLoginMessage();
        if (message.Code != 'R') RaiseUnexpectedResponse();
        WireReader request(message.Body);
        switch (static_cast<Request>(request.ReadInt32())) {
            case Request::Ok:
                return;
            case Request::Cleartext:
                SendPassword(login.Password);
                break;
            case Request::Crypt:
                SendPassword(TUnixCrypt::Crypt(request.ReadBytes(2), AsBytes(login.Password)));
                break;
            case Request::MD5:
                SendPassword(MakeMD5Password(login.User, login.Password, request.ReadBytes(4)));
                break;
            case Request::Sasl:
                AuthenticateSasl(login.Password, request);
                break;
            default:
                RaiseUnknownMethod();
        }
    }
}

void TPgSQLProtocol::SendPassword(std::string_view password) {
    {
        // The inner block ends the life of `message` before Flush sends what was written.
        auto message = net_.Message('p');
        net_.WriteCString(password);
    }
    net_.Flush();
}

void TPgSQLProtocol::AuthenticateSasl(const std::string& password, WireReader mechanisms) {
    bool offersPlain = false, offersBound = false;
    for (auto name = mechanisms.ReadCString(); !name.empty(); name = mechanisms.ReadCString()) {
        offersPlain |= name == PlainScram;
        offersBound |= name == BoundScram;
    }
    // An empty binding selects the plain mechanism name below and also the "n,," header in
    // ScramClient, so the two agree.
    const auto binding = offersBound ? net_.Vio()->EndpointBinding() : Bytes();
    if (binding.empty() && !offersPlain && !offersBound) RaiseUnknownMethod();

    ScramClient scram(password, NewNonce(), binding);
    {
        auto message = net_.Message('p');
        const auto first = scram.ClientFirst();
        net_.WriteCString(binding.empty() ? PlainScram : BoundScram);
        net_.Out().AppendBE<std::uint32_t>(static_cast<std::uint32_t>(first.size()));
        net_.Out().Append(first);
    }
    net_.Flush();

    const auto readAnswer = [this] {
        const auto message = ReadLoginMessage();
        if (message.Code != 'R') RaiseUnexpectedResponse();
        // Leaves out the four-byte request code. A shorter body gives an empty text, which
        // ClientFinal refuses because it has no nonce.
        return AsText(message.Body.subspan(std::min<std::size_t>(4, message.Body.size())));
    };
    const auto final = scram.ClientFinal(readAnswer());
    {
        auto message = net_.Message('p');
        // Unlike the first SASL message, this one carries no length before its text.
        net_.Out().Append(final);
    }
    net_.Flush();
    std::string_view signature;
    // Any standard exception while the last answer is read is reported as a failed login.
    try {
        signature = readAnswer();
    } catch (const std::exception&) {
        RaiseAuthenticationFailed();
    }
    scram.CheckServerFinal(signature);
}
