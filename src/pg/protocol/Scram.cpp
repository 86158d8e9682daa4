#include "pg/protocol/Scram.h"

#include <array>

#include "crypto/Base64.h"
#include "crypto/ByteUtils.h"
#include "crypto/Random.h"
#include "crypto/hash/Hash.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Pbkdf2.h"
#include "runtime/Error.h"
#include "runtime/Number.h"
#include "runtime/Text.h"

namespace {

Bytes Hmac(std::span<const std::byte> key, std::string_view message) {
    return THMAC(THash_SHA2_256(), key).ComputeHash(AsBytes(message));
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
            if (message.empty()) result.Iterations = TryParseDecimal<unsigned>(value).value_or(0);
            break;
        } else {
            throw Exception("Unexpected server response");
        }
    }
    return result;
}

}  // namespace

void ScramClient::RaiseFailed() { throw Exception("Authentication failed"); }

std::string ScramClient::NewNonce() {
    std::array<std::byte, 12> random;
    DefaultRandom().Random(random);
    return BytesToHex(random, true);
}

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
    if (!server.Nonce.starts_with(nonce_) || server.Salt.empty() || server.Iterations == 0) RaiseFailed();

    const auto saltedPassword = Pbkdf2(TQsHashAlgorithm::haSHA2_256, AsBytes(password_), server.Salt, server.Iterations, 32);
    const auto clientFinal = "c=" + binding_ + ",r=" + server.Nonce;
    const auto authMessage = clientFirstBare_ + "," + std::string(serverFirst) + "," + clientFinal;

    auto proof = Hmac(saltedPassword, "Client Key");
    XorBytes(proof.data(), Hmac(THash_SHA2_256().ComputeHash(proof), authMessage));
    serverSignature_ = "v=" + TBase64::Encode(Hmac(Hmac(saltedPassword, "Server Key"), authMessage));
    return clientFinal + ",p=" + TBase64::Encode(proof);
}

void ScramClient::CheckServerFinal(std::string_view serverFinal) const {
    if (serverSignature_.empty() || ConstantTimeCompare(AsBytes(serverFinal), AsBytes(serverSignature_)) != 0) {
        RaiseFailed();
    }
}
