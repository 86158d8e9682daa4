#include "http/Auth.h"

#include <algorithm>
#include <functional>

#include "crypto/hash/Hash.h"
#include "http/Text.h"
#include "net/Proxy.h"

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

std::string TextOf(const NameValues& challenge, std::string_view name) {
    const std::string* value = FindValue(challenge, name);
    return value ? *value : std::string();
}

bool IsTrue(const NameValues& challenge, std::string_view name) { return EqualsNoCase(TextOf(challenge, name), "true"); }

// One line may hold several challenges, also of other kinds: Basic realm="a", Digest realm="b", nonce="c"
std::vector<NameValues> FindDigests(std::string_view line) {
    std::vector<NameValues> digests;
    bool isDigest = false;
    for (const auto& [text, value] : TQsHttpParser::ParseParameters(line)) {
        std::string_view name = text;
        if (name.find(' ') != name.npos) {
            isDigest = EqualsNoCase(FetchToken(name, " "), "Digest");
            if (isDigest) digests.emplace_back();
        }
        if (isDigest) digests.back().emplace_back(Trim(name), value);
    }
    return digests;
}

std::string Answer(const NameValues& challenge, const TQsNetworkCredential& credentials, std::string_view method,
                   std::string_view target, std::string_view clientNonce, std::span<const std::byte> body) {
    const std::string realm = TextOf(challenge, "realm"), nonce = TextOf(challenge, "nonce"), offer = TextOf(challenge, "qop"),
                      algorithm = TextOf(challenge, "algorithm");
    constexpr std::string_view sessionMark = "-sess";
    const auto markStart = algorithm.size() - std::min(algorithm.size(), sessionMark.size());
    const bool isSession = EqualsNoCase(algorithm.substr(markStart), sessionMark);
    const TextHash hash = FindHash(isSession ? algorithm.substr(0, markStart) : algorithm);
    const auto offers = [&](const char* protection) { return TQsHttpParser::ContainsToken(protection, offer); };
    const std::string protection = offers("auth") ? "auth" : offers("auth-int") ? "auth-int" : "";
    if (!hash || (protection.empty() && !offer.empty())) return {};  // the oldest servers offer none

    const auto digest = [&](std::initializer_list<std::string_view> parts) {
        SecretText text;
        for (const auto& part : parts) text.Append(&part == parts.begin() ? "" : ":").Append(part);
        return hash(text);
    };
    constexpr auto count = "00000001";
    std::string secret = digest({credentials.UserName, realm, credentials.Password});
    if (isSession) secret = digest({secret, nonce, clientNonce});
    const std::string asked = protection == "auth-int" ? digest({method, target, hash(AsText(body))}) : digest({method, target});
    const std::string response =
        protection.empty() ? digest({secret, nonce, asked}) : digest({secret, nonce, count, clientNonce, protection, asked});

    const bool hidesUser = IsTrue(challenge, "userhash");
    std::string answer = "Digest username=";
    answer += hidesUser ? Quote(digest({credentials.UserName, realm})) : EscapeAndQuote(credentials.UserName);
    answer += ", realm=" + Quote(realm) + ", uri=" + Quote(target) + ", nonce=" + Quote(nonce);
    if (!protection.empty()) answer += ", qop=" + protection + ", nc=" + count;
    if (!protection.empty() || isSession) answer += ", cnonce=" + Quote(clientNonce);
    answer += ", response=" + Quote(response);
    if (const std::string* opaque = FindValue(challenge, "opaque")) answer += ", opaque=" + Quote(*opaque);
    if (!algorithm.empty()) answer += ", algorithm=" + algorithm;
    if (hidesUser) answer += ", userhash=true";
    return answer;
}

}  // namespace

SecretText MakeAuthorization(const TQsNetworkCredential& credentials) {
    using enum TQsWebAuthenticationType;
    if (credentials.AuthenticationType == watBearerToken && !credentials.Token.empty()) {
        return SecretText("Bearer ").Append(credentials.Token);
    }
    if (credentials.AuthenticationType != watBasic || !credentials.HasLogin()) return {};
    return EncodeLogin(credentials.UserName, credentials.Password);
}

std::string AnswerDigest(std::string_view challenge, const TQsNetworkCredential& credentials, std::string_view method,
                         std::string_view target, std::string_view clientNonce, std::span<const std::byte> body) {
    for (const NameValues& digest : FindDigests(challenge)) {
        const std::string answer = Answer(digest, credentials, method, target, clientNonce, body);
        if (!answer.empty()) return answer;
    }
    return {};
}

bool IsStaleDigest(std::string_view challenge) {
    return std::ranges::any_of(FindDigests(challenge), [](const auto& digest) { return IsTrue(digest, "stale"); });
}
