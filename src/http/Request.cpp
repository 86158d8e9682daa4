#include "http/Request.h"

#include <fmt/printf.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "crypto/Base64.h"
#include "crypto/Random.h"
#include "http/Auth.h"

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

std::string NameOf(TQsRequestMethod method) { return methodNames.at(static_cast<std::size_t>(method)); }

void Notify(const std::function<void()>& event) {
    if (event) event();
}

// The lines above the body. Nothing that comes from outside can add one.
class HeadWriter {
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

void TVkHttpWebRequest::Abort() {
    abort_.request_stop();
    std::shared_ptr<HttpExchange> exchange;
    {
        std::lock_guard guard(lock_);
        exchange = exchange_.lock();
    }
    if (exchange) exchange->Abort();
}

void TVkHttpWebRequest::CheckCanceled() const {
    if (abort_.stop_requested()) throw OperationCanceledException("Operation canceled");
}

void TVkHttpWebRequest::CheckOptions() const {
    const bool hasBody = !options_.Body.empty() || options_.ReadBody;
    if (hasBody && (options_.Method == rmGET || options_.Method == rmHEAD || options_.Method == rmCONNECT)) {
        throw HttpException(fmt::sprintf("Cannot send a content-body with the %s verb-type", NameOf(options_.Method)));
    }
    if (!options_.Body.empty() && options_.ReadBody) {
        throw HttpException("You can not write buffered data when SendChunked is set");
    }
    if (options_.AllowsAnyHeader) return;
    for (const auto& [name, value] : options_.Headers) {
        if (std::any_of(protectedHeaders.begin(), protectedHeaders.end(),
                        [&](auto header) { return EqualsNoCase(header, name); })) {
            throw Exception(fmt::sprintf("The '%s' header must be modified using the appropriate property or method", name));
        }
    }
}

void TVkHttpWebRequest::GoTo(const std::string& address) {
    address_ = address;
    url_ = TQsHttpParser::ParseURL(address);
    login_.reset();
    if (url_.User.empty() && url_.Password.empty()) return;
    login_ = {.UserName = url_.User, .Password = url_.Password};
    // Who wants digests shows nobody a password.
    if (options_.Credentials.AuthenticationType == TQsWebAuthenticationType::watDigest) {
        login_->AuthenticationType = TQsWebAuthenticationType::watDigest;
    }
}

// What the present address names is for its host alone, and the request's own login for the request's own host.
const TQsNetworkCredential* TVkHttpWebRequest::GetLogin() const {
    if (login_) return &*login_;
    return url_.Origin() == origin_ ? &options_.Credentials : nullptr;
}

bool TVkHttpWebRequest::SendsBody() const { return method_ != rmGET && method_ != rmHEAD && method_ != rmCONNECT; }

bool TVkHttpWebRequest::MayRepeat() const {
    return options_.MaximumAutomaticReconnections > 0 && method_ != rmPOST && method_ != rmPATCH && method_ != rmCONNECT &&
           CanSendBodyAgain();
}

bool TVkHttpWebRequest::CanSendBodyAgain() const { return !options_.ReadBody || !SendsBody(); }

std::string TVkHttpWebRequest::Target() const {
    if (method_ == rmCONNECT) return url_.HostText() + ":" + std::to_string(url_.Port());
    std::string target = letsProxyFetch_ ? "http://" + url_.HostText() + url_.PortText : "";
    for (const char c : url_.Path) c == ' ' ? target += "%20" : target += c;  // only in a query a "+" is a blank
    for (const char c : url_.Query) target += c == ' ' ? '+' : c;
    return target;
}

std::unique_ptr<TVkHttpWebResponse> TVkHttpWebRequest::GetResponse(std::stop_token stop) {
    const std::stop_callback abort(stop, [this] { Abort(); });
    try {
        auto response = Run();
        Notify(options_.OnConnected);
        return response;
    } catch (...) {
        Notify(options_.OnConnected);
        CheckCanceled();  // whatever that has led to
        throw;
    }
}

std::unique_ptr<TVkHttpWebResponse> TVkHttpWebRequest::Run() {
    CheckCanceled();
    if (!exchange_.expired()) throw HttpException("The operation is not allowed when the request is executed");
    CheckOptions();
    reconnections_ = redirections_ = authentications_ = 0;
    method_ = options_.Method;
    GoTo(std::string(Trim(options_.RequestUri)));
    if (login_) {  // of the kind that was asked for
        std::tie(options_.Credentials.UserName, options_.Credentials.Password) = std::tie(login_->UserName, login_->Password);
        login_.reset();
    }
    origin_ = url_.Origin();
    digest_.clear();
    for (;;) {
        Notify(options_.BeforeSendRequest);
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

std::shared_ptr<HttpExchange> TVkHttpWebRequest::Connect() {
    const TQsWebProxy& proxy = options_.Proxy;
    TQsSecureConnectionParameters way{.ConnectionGroupName = options_.ConnectionGroupName,
                                      .IsSecure = url_.IsSecure(),
                                      .MaxPoolSize = options_.MaximumConnections};
    way.Plan = {{.Host = url_.Host,
                 .Port = url_.Port(),
                 .IPVersion = options_.IPVersion,
                 .Timeout = options_.ReadWriteTimeout,
                 .ProxyOptions = {.Hostname = proxy.Address,
                                  .Port = proxy.Port,
                                  .Username = proxy.Credentials.UserName,
                                  .Password = proxy.Credentials.Password,
                                  .SocksVersion = proxy.SocksVersion,
                                  .IsWebProxy = true},
                 .SSLOptions = options_.SSLOptions},
                options_.Handlers};
    way.Plan.SSLOptions.ServerName = url_.Host;

    TProxyOptions& found = way.Plan.ProxyOptions;
    const bool isHttpProxy = proxy.SocksVersion == TVkSocksVersion::svNoSocks;
    if (proxy.UseSystemSettings) {
        found.SystemProxyType = !isHttpProxy   ? TVkProxyType::ptSocks
                                : way.IsSecure ? TVkProxyType::ptHttps
                                               : TVkProxyType::ptHttp;
        if (const auto address = found.GetSystemProxy()) {
            std::tie(found.Hostname, found.Port) = std::tie(address->Host, address->Port);
            found.UseSystemSettings = true;
        }
    }
    const bool asksProxy = isHttpProxy && !found.Hostname.empty();
    letsProxyFetch_ = asksProxy && options_.LetsProxyFetch && !way.IsSecure;
    hasHttpProxy_ = asksProxy && !letsProxyFetch_;
    if (asksProxy) {
        if (hasHttpProxy_) way.TunnelTarget = url_.Host + ":" + std::to_string(way.Plan.Port);
        way.Plan.Host = found.Hostname;
        way.Plan.Port = found.Port;
    }

    auto exchange = std::make_shared<HttpExchange>();
    auto& connection = exchange->Lease.Connection;
    if (options_.KeepAlive && !options_.ConnectionGroupName.empty()) {
        const auto pool = GetHttpPools().FindPool(std::make_shared<const TQsSecureConnectionParameters>(way));
        exchange->Lease = pool->Take(abort_.get_token());
        const bool isSafe = MayRepeat() || (connection && std::chrono::steady_clock::now() - connection->LastUse < safeIdleTime);
        if (!isSafe) connection = nullptr;
    }
    isReused_ = connection != nullptr;
    if (url_.Origin() == origin_) way.Plan.SessionInfo = options_.SessionInfo;
    if (!isReused_) connection = std::make_shared<TQsSecureConnection>(way.Plan, way.IsSecure, abort_.get_token());
    connection->SetTimeout(options_.ReadWriteTimeout);
    options_.Proxy.SystemProxyUsed = connection->GetSystemProxyUsed();
    {
        std::lock_guard guard(lock_);
        exchange_ = exchange;
    }
    CheckCanceled();
    return exchange;
}

std::unique_ptr<TVkHttpWebResponse> TVkHttpWebRequest::Exchange() {
    auto exchange = Connect();
    auto& connection = *exchange->Lease.Connection;
    if (!isReused_) {
        if (hasHttpProxy_ && method_ != rmCONNECT) {
            connection.Write(AsBytes(MakeHead(rmCONNECT, url_.HostText() + ":" + std::to_string(url_.Port()))));
            auto answer = std::make_unique<TVkHttpWebResponse>(exchange, rmCONNECT);
            if (answer->RawStatusCode != 200) return answer;
        }
        if (url_.IsSecure()) connection.StartTls();
    }
    std::exception_ptr failure;
    try {
        connection.BeginWriteBuffer();
        connection.Write(AsBytes(MakeHead(method_, Target())));
        if (SendsBody()) SendBody(connection);
        connection.EndWriteBuffer();
    } catch (const SocketException&) {
        // A server that refuses a request may close without reading all of it: then its answer tells why.
        if (!connection.WaitForData(0)) throw;
        failure = std::current_exception();
        exchange->IsCutShort = true;
    }
    Notify(options_.AfterSendRequest);
    Notify(options_.OnConnected);
    auto response = std::make_unique<TVkHttpWebResponse>(std::move(exchange), method_);
    if (failure && response->RawStatusCode < 300) std::rethrow_exception(failure);
    Notify(options_.AfterRetrieveHeaders);
    return response;
}

// Sending

SecretText TVkHttpWebRequest::MakeHead(TQsRequestMethod method, const std::string& target) const {
    const HttpRequestOptions& o = options_;
    const bool isTrusted = url_.Origin() == origin_;
    HeadWriter head;
    head.AddLine(NameOf(method) + " " + target + " HTTP/" + o.ProtocolVersion.ToText());
    head.Add("Host", o.Host.empty() || !isTrusted ? url_.HostText() + url_.PortText : o.Host);
    if (letsProxyFetch_) head.AddIfSet("Proxy-Authorization", MakeAuthorization(o.Proxy.Credentials));
    if (hasHttpProxy_) {
        if (o.KeepAlive) head.Add("Proxy-Connection", "keep-alive");
        head.Add("Port", std::to_string(url_.Port()));
        if (method == rmCONNECT) head.AddIfSet("Proxy-Authorization", MakeAuthorization(o.Proxy.Credentials));
    }
    if (method == method_) {  // else it is for the proxy
        if (o.CachePolicy != TQsRequestCacheLevel::clDefault) {
            head.Add("Cache-Control", o.CachePolicy == TQsRequestCacheLevel::clReload ? "no-cache" : "no-store,no-cache");
            head.Add("Pragma", "no-cache");
        }
        if (const auto* login = GetLogin()) {
            head.AddIfSet("Authorization", digest_.empty() ? MakeAuthorization(*login) : digest_);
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
        head.AddIfSet("Expect", o.Expect);
        head.AddIfSet("From", o.From);
        if (o.IfModifiedSince.Days != 0) head.Add("If-Modified-Since", DateTimeToHttpDateStr(o.IfModifiedSince));
        head.AddIfSet("Range", o.Range);
        head.AddIfSet("Referer", o.Referer);
        if (isTrusted) {
            std::string cookies;
            for (const auto& cookie : o.Cookies) AddToList(cookies, cookie, ";");
            head.AddIfSet("Cookie", cookies);
        }
        if (SendsBody()) {
            head.AddIfSet("Content-Type", o.ContentType);
            if (!o.ReadBody) head.Add("Content-Length", std::to_string(o.Body.size()));
        }
        for (const auto& [name, value] : o.Headers) {
            const bool isSecret = EqualsNoCase(name, "Authorization") || EqualsNoCase(name, "Cookie");
            if (isTrusted || !isSecret) head.Add(name, value);
        }
    }
    head.AddIfSet("User-Agent", o.UserAgent);
    return head.Finish();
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
    const bool isSuccess = status < 300 || (status > 308 && status < 400);
    if (isSuccess && !IsRefusal(response)) return false;
    if (status >= 502 && status <= 504 && Reconnect(response)) return true;
    if (!isSuccess && status < 400 && Redirect(response)) return true;
    if (status == 401 && Authenticate(response)) return true;

    const auto& allowed = options_.AllowedStatusCodes;
    if (std::find(allowed.begin(), allowed.end(), response.StatusCode()) != allowed.end()) return false;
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

bool TVkHttpWebRequest::Redirect(const TVkHttpWebResponse& response) {
    using enum TQsHttpStatusCode;
    const auto status = response.StatusCode();
    if (status == scNotModified || status == scUseProxy || status == scUnused || method_ == rmCONNECT) return false;
    // A proxy has no say in what only the server may answer.
    if (IsRefusal(response) && (url_.IsSecure() || SendsBody())) return false;
    if (response.Location.empty() || ++redirections_ > options_.MaximumAutomaticRedirections) return false;

    const std::string address = TQsHttpParser::ResolveURL(url_, response.Location);
    const HttpUrl url = TQsHttpParser::ParseURL(address);
    const bool isOwnHost = url.Origin() == origin_;
    const bool becomesGet = status == scSeeOther && SendsBody();  // the page that tells how it went
    if (address == address_ && !becomesGet) return false;
    if (!EqualsNoCase(url.Scheme, "http") && !EqualsNoCase(url.Scheme, "ws") && !url.IsSecure()) return false;
    if (url_.IsSecure() && !url.IsSecure()) return false;  // nothing that was to be encrypted goes out in the clear
    if (SendsBody() && !becomesGet && !(isOwnHost && CanSendBodyAgain())) return false;
    if (becomesGet) method_ = rmGET;
    if (url_.Origin() == origin_ && !response.Cookies.empty()) options_.Cookies = response.Cookies;
    digest_.clear();  // it was for the old target
    GoTo(address);
    return true;
}

bool TVkHttpWebRequest::Authenticate(const TVkHttpWebResponse& response) {
    constexpr int patience = 10;
    const auto* login = GetLogin();
    if (!login || !CanSendBodyAgain() || ++authentications_ > patience) return false;
    if (digest_.empty()) {
        std::array<std::byte, 32> random;
        DefaultRandom().Random(random);
        for (const auto& [name, challenge] : response.Headers) {
            if (!EqualsNoCase(name, "WWW-Authenticate")) continue;
            digest_ = AnswerDigest(challenge, *login, NameOf(method_), Target(), BytesToHex(random));
            if (!digest_.empty()) return true;
        }
    }
    if (!options_.OnAuthenticationNeeded || url_.Origin() != origin_) return false;
    digest_.clear();
    login_.reset();
    options_.OnAuthenticationNeeded(options_);
    return true;
}

void TVkHttpWebRequest::Pause(int seconds) {
    Event().Wait(seconds * 1000, abort_.get_token());
    CheckCanceled();
}
