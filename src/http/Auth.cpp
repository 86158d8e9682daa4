#include "http/Auth.h"

#include <functional>

#include "crypto/Base64.h"
#include "crypto/hash/Hash.h"
#include "http/Text.h"

namespace {

using TextHash = std::function<std::string(std::string_view)>;

template <class Hash> std::string HashText(std::string_view text) { return BytesToHex(Hash().ComputeHash(AsBytes(text))); }

TextHash FindHash(std::string_view algorithm) {
    if (algorithm.empty() || EqualsNoCase(algorithm, "MD5")) return HashText<THash_MD5>;
    if (EqualsNoCase(algorithm, "SHA-256")) return HashText<THash_SHA2_256>;
    if (EqualsNoCase(algorithm, "SHA-512-256")) return HashText<THash_SHA2_512_256>;
    return {};
}

// The server's own texts go back as they came.
std::string Quote(std::string_view text) { return "\"" + std::string(text) + "\""; }

std::string EscapeAndQuote(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        if (c == '"' || c == '\\') escaped += '\\';
        escaped += c;
    }
    return Quote(escaped);
}

}  // namespace

SecretText MakeAuthorization(const TQsNetworkCredential& credentials) {
    using enum TQsWebAuthenticationType;
    if (credentials.AuthenticationType == watBearerToken && !credentials.Token.empty()) {
        return SecretText("Bearer ").Append(credentials.Token);
    }
    if (credentials.AuthenticationType != watBasic || credentials.UserName.empty() || credentials.Password.empty()) return {};
    const SecretText login = SecretText(credentials.UserName).Append(":").Append(credentials.Password);
    return SecretText("Basic ").Append(SecretText(TBase64::Encode(AsBytes(login))));
}

std::string AnswerDigest(std::string_view challenge, const TQsNetworkCredential& credentials, std::string_view method,
                         std::string_view target, std::string_view clientNonce) {
    if (!EqualsNoCase(FetchToken(challenge, " "), "Digest")) return {};
    const NameValues parameters = TQsHttpParser::ParseParameters(challenge);
    const auto parameter = [&](std::string_view name) {
        const std::string* value = FindValue(parameters, name);
        return value ? *value : std::string();
    };
    const std::string algorithm = parameter("algorithm"), realm = parameter("realm"), nonce = parameter("nonce");
    const TextHash hash = FindHash(algorithm);
    if (!hash || !TQsHttpParser::ContainsToken("auth", parameter("qop"))) return {};

    constexpr auto count = "00000001";
    const std::string secret = hash(SecretText(credentials.UserName + ":" + realm + ":").Append(credentials.Password));
    const std::string request = hash(std::string(method) + ":" + std::string(target));
    const std::string response = hash(secret + ":" + nonce + ":" + count + ":" + std::string(clientNonce) + ":auth:" + request);
    const bool hidesUser = EqualsNoCase(parameter("userhash"), "true");

    std::string answer = "Digest username=";
    answer += hidesUser ? Quote(hash(credentials.UserName + ":" + realm)) : EscapeAndQuote(credentials.UserName);
    answer += ", realm=" + Quote(realm) + ", uri=" + Quote(target) + ", nonce=" + Quote(nonce) + ", qop=auth, nc=" + count +
              ", cnonce=" + Quote(clientNonce) + ", response=" + Quote(response) + ", opaque=" + Quote(parameter("opaque"));
    if (!algorithm.empty()) answer += ", algorithm=" + algorithm;
    if (hidesUser) answer += ", userhash=true";
    return answer;
}
