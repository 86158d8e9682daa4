#include "http/Request.h"

#include <fmt/printf.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "crypto/Random.h"
#include "http/Auth.h"
#include "net/Socket.h"
#include "runtime/OnExit.h"

namespace {

using enum TQsRequestMethod;

constexpr std::array methodNames{"GET", "HEAD", "OPTIONS", "POST", "PUT", "DELETE", "TRACE", "CONNECT", "PATCH"};
constexpr std::size_t maxErrorPageSize = 64 * 1024;
constexpr std::size_t defaultBlockSize = 16384;  // of a body whose length is not known
// Servers close idle connections when they like, some after five seconds. A request that cannot be repeated keeps away from that.
constexpr std::chrono::seconds safeIdleTime{4};

// These have members of their own.
constexpr std::array protectedHeaders{
    "Accept",    "Cache-Control",    "Connection", "Content-Length", "Content-Type",      "Cookie",
    "Date",      "Expect",           "From",       "Host",           "If-Modified-Since", "Port",
    "Pragma",    "Proxy-Connection", "Range",      "Referer",        "Transfer-Encoding", "Upgrade",
    "User-Agent"};

bool IsProxyHeader(std::string_view name) { return StartsWithNoCase(name, "Proxy-"); }

std::string NameOf(TQsRequestMethod method) { return methodNames.at(static_cast<std::size_t>(method)); }

std::string ReadErrorPage(TVkHttpWebResponse& response) {
    std::string page(maxErrorPageSize, '\0');
    std::size_t size = 0;
    try {
        while (const auto count = response.ReadBuffer(std::as_writable_bytes(std::span(page).subspan(size)))) size += count;
    } catch (const Exception&) {
        // The status says enough.
    }
    page.resize(size);
    return page;
}

}  // namespace

// The lines above the body. Nothing that comes from outside can add one.
class TVkHttpWebRequest::HeadWriter {
public:
    void Add(std::string_view name, std::string_view value) { AddLine(SecretText(name).Append(": ").Append(value)); }
    void AddIfSet(std::string_view name, std::string_view value) {
        if (!value.empty()) Add(name, value);
    }
    void AddLine(std::string_view line) {
        constexpr std::string_view lineEnds("\r\n\0", 3);
        if (line.find_first_of(lineEnds) != line.npos) throw ArgumentException("A request header must not contain line breaks");
        text_.Append(line).Append("\r\n");
    }
    SecretText Finish() { return text_.Append("\r\n"); }

private:
    SecretText text_;
};

void TVkHttpWebRequest::CheckCanceled() const {
    if (abort_.stop_requested()) throw OperationCanceledException("Operation canceled");
}

void TVkHttpWebRequest::CheckOptions() const {
    const bool hasBody = !options_.Body.empty() || options_.ReadBody;
    if (hasBody && !SendsBody()) {
        throw HttpException(fmt::sprintf("Cannot send a content-body with the %s verb-type", NameOf(options_.Method)));
    }
    if (!options_.Body.empty() && options_.ReadBody) {
        throw HttpException("You can not write buffered data when SendChunked is set");
    }
    if (options_.AllowsAnyHeader) return;
    for (const auto& [name, value] : options_.Headers) {
        if (std::ranges::any_of(protectedHeaders, [&](auto header) { return EqualsNoCase(header, name); })) {
            throw Exception(fmt::sprintf("The '%s' header must be modified using the appropriate property or method", name));
        }
    }
}

void TVkHttpWebRequest::GoTo(const std::string& address) {
    options_.RequestUri = address_ = address;
    url_ = TQsHttpParser::ParseURL(address);
}

// Where the program wants to go. To the host that it names go the credentials, with a login in the address, and the cookies.
// An event that only changes the address on a host, to sign it, say, does not make that host the program's own.
void TVkHttpWebRequest::TakeAddress() {
    const std::string present = url_.Origin();
    GoTo(std::string(Trim(options_.RequestUri)));
    if (const std::string origin = url_.Origin(); origin_.empty() || origin != present) {
        origin_ = origin;
        challenge_.clear();
    }
    if (url_.HasLogin() && IsAtOwnHost()) {
        std::tie(options_.Credentials.UserName, options_.Credentials.Password) = std::tie(url_.User, url_.Password);
    }
}

const TQsNetworkCredential* TVkHttpWebRequest::GetLogin() const {
    if (const auto login = logins_.find(url_.Origin()); login != logins_.end()) return &login->second;
    return IsAtOwnHost() ? &options_.Credentials : nullptr;
}

std::string TVkHttpWebRequest::AnswerTo(const std::string& challenge) const {
    const auto* login = GetLogin();
    if (!login || !login->HasLogin()) return {};
    std::array<std::byte, 32> random;
    DefaultRandom().Random(random);
    return AnswerDigest(challenge, *login, NameOf(options_.Method), Target(), BytesToHex(random), options_.Body);
}

bool TVkHttpWebRequest::SendsBody() const {
    return options_.Method != rmGET && options_.Method != rmHEAD && options_.Method != rmCONNECT;
}

bool TVkHttpWebRequest::MayRepeat() const {
    return options_.MaximumAutomaticReconnections > 0 && options_.Method != rmPOST && options_.Method != rmPATCH &&
           options_.Method != rmCONNECT && CanSendBodyAgain();
}

bool TVkHttpWebRequest::CanSendBodyAgain() const { return !options_.ReadBody || !SendsBody(); }

std::string TVkHttpWebRequest::Target() const {
    if (options_.Method == rmCONNECT) return url_.HostText() + ":" + std::to_string(url_.Port());
    std::string target;
    const auto add = [&](std::string_view text, const char* blank) {
        for (const char c : text) {
            if (c == ' ') {
                target += blank;
            } else if (const auto code = static_cast<std::uint8_t>(c); code < 0x80) {
                target += c;
            } else {  // which some gateways refuse
                target += fmt::sprintf("%%%02X", code);
            }
        }
    };
    add(url_.Path, "%20");  // only in a query a "+" is a blank
    add(url_.Query, "+");
    return target;
}

std::unique_ptr<TVkHttpWebResponse> TVkHttpWebRequest::GetResponse(std::stop_token stop) {
    const std::stop_callback abort(stop, [this] { Abort(); });
    try {
        auto response = Run();
        exchange_.lock()->AbortOn(stop);  // also while it is read
        options_.OnConnected();
        return response;
    } catch (...) {
        options_.OnConnected();
        CheckCanceled();  // whatever that has led to
        throw;
    }
}

std::unique_ptr<TVkHttpWebResponse> TVkHttpWebRequest::Run() {
    CheckCanceled();
    if (!exchange_.expired()) throw HttpException("The operation is not allowed when the request is executed");
    // What redirections make of the request counts for this answer alone.
    const OnExit restore([this, uri = options_.RequestUri, method = options_.Method] {
        std::tie(options_.RequestUri, options_.Method) = std::tie(uri, method);
        if (!body_.empty()) options_.Body = std::exchange(body_, {});
        if (readBody_) options_.ReadBody = std::exchange(readBody_, nullptr);
    });
    reconnections_ = redirections_ = authentications_ = 0;
    logins_.clear();
    otherCookies_.clear();
    challenge_.clear();
    origin_.clear();
    TakeAddress();
    for (;;) {
        options_.BeforeSendRequest(options_);
        if (options_.RequestUri != address_) TakeAddress();
        CheckOptions();
        try {
            auto response = Exchange();
            CheckCanceled();
            response->ResponseUri = address_;
            if (!MustRepeat(*response)) return response;
        } catch (const SocketException& failure) {
            const bool isLate = failure.ErrorCode == EAGAIN;
            if (!isReused_ || isLate || !MayRepeat() || ++reconnections_ > options_.MaximumAutomaticReconnections) throw;
            Pause(reconnections_ - 1);  // the server had closed it, as a rule
        }
    }
}

// Connecting

TProxyOptions TVkHttpWebRequest::FindProxy() const {
    using enum TVkProxyType;
    const TQsWebProxy& proxy = options_.Proxy;
    const bool isHttpProxy = proxy.SocksVersion == TVkSocksVersion::svNoSocks;
    return TProxyOptions{.Hostname = proxy.Address,
                         .Port = proxy.Port,
                         .Username = proxy.Credentials.UserName,
                         .Password = proxy.Credentials.Password,
                         .SocksVersion = proxy.SocksVersion,
                         .IsWebProxy = true,
                         .UseSystemSettings = proxy.UseSystemSettings,
                         .SystemProxyType = !isHttpProxy      ? ptSocks
                                            : url_.IsSecure() ? ptHttps
                                                              : ptHttp}
        .For(url_.Host);
}

std::shared_ptr<HttpExchange> TVkHttpWebRequest::Connect() {
    TQsSecureConnectionParameters way{.ConnectionGroupName = options_.ConnectionGroupName,
                                      .IsSecure = url_.IsSecure(),
                                      .MaxPoolSize = options_.MaximumConnections};
    way.Plan = {{.Host = url_.Host,
                 .Port = url_.Port(),
                 .IPVersion = options_.IPVersion,
                 .Timeout = options_.ReadWriteTimeout,
                 .ProxyOptions = FindProxy(),
                 .SSLOptions = options_.SSLOptions},
                options_.Handlers};
    way.Plan.SSLOptions.ServerName = url_.Host;

    const TProxyOptions& proxy = way.Plan.ProxyOptions;
    const bool isHttp = proxy.SocksVersion == TVkSocksVersion::svNoSocks, asksProxy = isHttp && !proxy.Hostname.empty();
    // What turns into another protocol needs a tunnel, too.
    const bool isPlain = options_.LetsProxyFetch && !way.IsSecure && options_.Upgrade.empty();
    isForProxy_ = asksProxy && (isPlain || options_.Method == rmCONNECT);
    hasTunnel_ = asksProxy && !isForProxy_;
    if (asksProxy) {
        if (hasTunnel_) way.TunnelTarget = url_.Host + ":" + std::to_string(way.Plan.Port);
        way.Plan.Host = proxy.Hostname;
        way.Plan.Port = proxy.Port;
        proxyLogin_ = options_.Proxy.Credentials;
        std::tie(proxyLogin_.UserName, proxyLogin_.Password) = std::tie(proxy.Username, proxy.Password);
    }
    // An address tells its version itself.
    if (isHttp && SocketAddress::FromLiteral(way.Plan.Host, TIPVersion::ivIPBoth)) way.Plan.IPVersion = TIPVersion::ivIPBoth;

    auto exchange = std::make_shared<HttpExchange>();
    exchange->IsProxied = isForProxy_;
    auto& connection = exchange->Lease.Connection;
    if (options_.KeepAlive && !options_.ConnectionGroupName.empty()) {
        const auto pool = GetHttpPools().FindPool(std::make_shared<const TQsSecureConnectionParameters>(way));
        exchange->Lease = pool->Take(abort_.get_token());
        const bool isSafe = MayRepeat() || (connection && std::chrono::steady_clock::now() - connection->LastUse < safeIdleTime);
        if (!isSafe) connection = nullptr;
    }
    isReused_ = connection != nullptr;
    if (IsAtOwnHost()) way.Plan.SessionInfo = options_.SessionInfo;
    if (!isReused_) connection = std::make_shared<TQsSecureConnection>(way.Plan, way.IsSecure, abort_.get_token());
    connection->SetTimeout(options_.ReadWriteTimeout);
    options_.Proxy.SystemProxyUsed = connection->GetSystemProxyUsed();
    exchange->AbortOn(abort_.get_token());
    exchange_ = exchange;
    CheckCanceled();
    return exchange;
}

std::unique_ptr<TVkHttpWebResponse> TVkHttpWebRequest::Exchange() {
    auto exchange = Connect();
    auto& connection = *exchange->Lease.Connection;
    if (!isReused_) {
        if (hasTunnel_) {
            connection.Write(AsBytes(MakeTunnelHead()));
            auto answer = std::make_unique<TVkHttpWebResponse>(exchange, rmCONNECT);
            if (answer->RawStatusCode != 200) return answer;
        }
        if (url_.IsSecure()) connection.StartTls();
    }
    std::exception_ptr failure;
    try {
        connection.BeginWriteBuffer();
        connection.Write(AsBytes(MakeHead()));
        if (SendsBody()) SendBody(connection);
        connection.EndWriteBuffer();
    } catch (const SocketException&) {
        // A server that refuses a request may close without reading all of it: then its answer tells why.
        if (!connection.WaitForData(0)) throw;
        failure = std::current_exception();
        exchange->IsCutShort = true;
    }
    options_.AfterSendRequest();
    options_.OnConnected();
    auto response = std::make_unique<TVkHttpWebResponse>(std::move(exchange), options_.Method);
    if (failure && response->RawStatusCode < 300) std::rethrow_exception(failure);
    options_.AfterRetrieveHeaders();
    return response;
}

// Sending

// Whom the proxy lets in, and for how long it keeps the connection.
void TVkHttpWebRequest::AddProxyHeaders(HeadWriter& head) const {
    if (options_.KeepAlive) head.Add("Proxy-Connection", "keep-alive");
    head.Add("Port", std::to_string(url_.Port()));
    head.AddIfSet("Proxy-Authorization", MakeAuthorization(proxyLogin_));
}

// Through a tunnel the server gets the same request as without a proxy, and the proxy nothing that is for the server.
SecretText TVkHttpWebRequest::MakeTunnelHead() const {
    HeadWriter head;
    head.AddLine("CONNECT " + url_.HostText() + ":" + std::to_string(url_.Port()) + " HTTP/" + options_.ProtocolVersion.ToText());
    head.Add("Host", url_.HostText() + url_.PortText);
    AddProxyHeaders(head);
    for (const auto& [name, value] : options_.Headers) {
        if (IsProxyHeader(name)) head.Add(name, value);
    }
    head.AddIfSet("User-Agent", options_.UserAgent);
    return head.Finish();
}

SecretText TVkHttpWebRequest::MakeHead() {
    const HttpRequestOptions& o = options_;
    const bool isTrusted = IsAtOwnHost();
    const std::string site = url_.HostText() + url_.PortText;
    HeadWriter head;
    head.AddLine(NameOf(o.Method) + " " + (isForProxy_ && o.Method != rmCONNECT ? "http://" + site : "") + Target() + " HTTP/" +
                 o.ProtocolVersion.ToText());
    head.Add("Host", o.Host.empty() || !isTrusted ? site : o.Host);
    if (isForProxy_) AddProxyHeaders(head);
    if (o.CachePolicy != TQsRequestCacheLevel::clDefault) {
        head.Add("Cache-Control", o.CachePolicy == TQsRequestCacheLevel::clReload ? "no-cache" : "no-store,no-cache");
        head.Add("Pragma", "no-cache");
    }
    if (!challenge_.empty()) {
        head.AddIfSet("Authorization", AnswerTo(challenge_));
    } else if (const auto* login = GetLogin()) {
        head.AddIfSet("Authorization", MakeAuthorization(*login));
    }
    head.AddIfSet("Upgrade", o.Upgrade);
    const std::string connection = TQsHttpParser::ReplaceToken(o.Connection, o.KeepAlive ? "close" : "keep-alive", "");
    const char* wish = o.KeepAlive ? "keep-alive" : "close";
    head.Add("Connection", TQsHttpParser::ReplaceToken(connection, wish, wish));
    if (o.Date.Days != 0) head.Add("Date", DateTimeToHttpDateStr(o.Date));
    if (o.ReadBody && SendsBody()) {
        const std::string& encoding = o.TransferEncoding;
        const bool isPlain = encoding.empty() || EqualsNoCase(encoding, "binary");
        head.Add("Transfer-Encoding", isPlain ? "chunked" : TQsHttpParser::ReplaceToken(encoding, "chunked", "chunked"));
    }
    head.AddIfSet("Accept", o.Accept);
    if (Sends("Expect")) head.AddIfSet("Expect", o.Expect);
    head.AddIfSet("From", o.From);
    if (o.IfModifiedSince.Days != 0) head.Add("If-Modified-Since", DateTimeToHttpDateStr(o.IfModifiedSince));
    head.AddIfSet("Range", o.Range);
    head.AddIfSet("Referer", o.Referer);
    std::string cookies;
    for (const auto& cookie : Cookies()) AddToList(cookies, cookie, ";");
    head.AddIfSet("Cookie", cookies);
    if (SendsBody()) {
        head.AddIfSet("Content-Type", o.ContentType);
        if (!o.ReadBody) head.Add("Content-Length", std::to_string(o.Body.size()));
    }
    for (const auto& [name, value] : o.Headers) {
        if (Sends(name)) head.Add(name, value);
    }
    head.AddIfSet("User-Agent", o.UserAgent);
    return head.Finish();
}

// Whether a header of the program is for this server: a login stays with the own host, what describes a body with the body.
bool TVkHttpWebRequest::Sends(std::string_view header) const {
    if (EqualsNoCase(header, "Authorization") || EqualsNoCase(header, "Cookie")) return IsAtOwnHost();
    if (EqualsNoCase(header, "Expect") || StartsWithNoCase(header, "Content-")) return SendsBody() || redirections_ == 0;
    return !hasTunnel_ || !IsProxyHeader(header);
}

void TVkHttpWebRequest::SendBody(TQsSecureConnection& connection) {
    std::int64_t sent = 0;
    const auto send = [&](std::span<const std::byte> block) {
        if (options_.BeforeSendData && !options_.BeforeSendData(sent)) throw OperationCanceledException("Data sending canceled");
        connection.Write(block);
        sent += static_cast<std::int64_t>(block.size());
        CheckCanceled();
    };
    const std::size_t most = options_.SendBlockSize;
    if (!options_.ReadBody) {
        for (std::span<const std::byte> rest = options_.Body; !rest.empty();) {
            const auto block = rest.first(most > 0 ? std::min(rest.size(), most) : rest.size());
            send(block);
            rest = rest.subspan(block.size());
        }
        return;
    }
    Bytes block(most > 0 ? most : defaultBlockSize);
    while (const std::size_t count = options_.ReadBody(block)) {
        connection.WriteLine(fmt::sprintf("%X", count));
        send(std::span(block).first(count));
        connection.WriteLine("");
    }
    connection.WriteLine("0");
    connection.WriteLine("");
}

// What an answer leads to

bool TVkHttpWebRequest::MustRepeat(TVkHttpWebResponse& response) {
    const int status = response.RawStatusCode;
    const bool isSuccess = status < 300 || (status > 308 && status < 400), isRefusal = IsRefusal(response);
    if (isSuccess && !isRefusal) return false;
    if (status >= 502 && status <= 504 && Reconnect(response)) return true;
    // A proxy has no say in what only the server may answer.
    if (isRefusal)
        throw HttpException("The proxy refuses the tunnel: " + response.StatusDescription, status, ReadErrorPage(response));
    if (!isSuccess && status < 400 && Redirect(response)) return true;
    if (status == 401 && Authenticate(response)) return true;

    const auto& allowed = options_.AllowedStatusCodes;
    if (std::ranges::find(allowed, response.StatusCode()) != allowed.end()) return false;
    throw HttpException(response.StatusDescription, status, ReadErrorPage(response));
}

bool TVkHttpWebRequest::Reconnect(const TVkHttpWebResponse& response) {
    if (!IsRefusal(response) && !MayRepeat()) return false;
    if (++reconnections_ > options_.MaximumAutomaticReconnections) return false;
    int pause = reconnections_;
    if (response.StatusCode() == TQsHttpStatusCode::scServiceUnavailable) {
        pause = response.RetryAfter;
        if (pause < 1 || pause > options_.ReadWriteTimeout) return false;
    }
    Pause(pause);
    return true;
}

// As browsers do it.
bool TVkHttpWebRequest::Redirect(const TVkHttpWebResponse& response) {
    using enum TQsHttpStatusCode;
    const auto status = response.StatusCode();
    const auto method = options_.Method;
    if (status == scNotModified || status == scUseProxy || status == scUnused || method == rmCONNECT) return false;
    if (response.Location.empty() || ++redirections_ > options_.MaximumAutomaticRedirections) return false;

    const std::string address = TQsHttpParser::ResolveURL(url_, response.Location);
    const HttpUrl url = TQsHttpParser::ParseURL(address);
    if (!EqualsNoCase(url.Scheme, "http") && !EqualsNoCase(url.Scheme, "ws") && !url.IsSecure()) return false;
    if (url_.IsSecure() && !url.IsSecure()) return false;  // nothing that was to be encrypted goes out in the clear

    // After a form was posted, a page tells how it went.
    const bool isAfterPost = method == rmPOST && (status == scMovedPermanently || status == scFound);
    const bool becomesGet = SendsBody() && (status == scSeeOther || isAfterPost);
    if (SendsBody() && !becomesGet && !(url.Origin() == origin_ && CanSendBodyAgain())) return false;

    const auto cookies = Cookies();
    for (const auto& [name, value] : response.Headers) {
        if (EqualsNoCase(name, "Set-Cookie")) TQsHttpParser::StoreCookie(Cookies(), value);
    }
    if (address == address_ && !becomesGet && Cookies() == cookies) return false;  // the same again
    if (becomesGet) {
        options_.Method = rmGET;
        body_ = std::exchange(options_.Body, {});
        readBody_ = std::exchange(options_.ReadBody, nullptr);
    }
    challenge_.clear();  // it was for the old target
    GoTo(address);
    if (url_.HasLogin()) {
        using enum TQsWebAuthenticationType;
        // Who wants digests shows nobody a password.
        const bool wantsDigest = options_.Credentials.AuthenticationType == watDigest;
        logins_[url_.Origin()] = {wantsDigest ? watDigest : watBasic, url_.User, url_.Password};
    }
    return true;
}

bool TVkHttpWebRequest::Authenticate(const TVkHttpWebResponse& response) {
    constexpr int patience = 10;
    if (!GetLogin() || !CanSendBodyAgain() || ++authentications_ > patience) return false;
    for (const auto& [name, challenge] : response.Headers) {
        const bool isNew = EqualsNoCase(name, "WWW-Authenticate") && (challenge_.empty() || IsStaleDigest(challenge));
        if (!isNew || AnswerTo(challenge).empty()) continue;
        challenge_ = challenge;
        return true;
    }
    if (!options_.OnAuthenticationNeeded || !IsAtOwnHost()) return false;
    challenge_.clear();
    logins_.erase(origin_);
    options_.OnAuthenticationNeeded(options_);
    return true;
}

void TVkHttpWebRequest::Pause(int seconds) {
    Event().Wait(seconds * 1000, abort_.get_token());
    CheckCanceled();
}
