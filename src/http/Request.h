#pragma once

#include <map>
#include <stop_token>

#include "http/Response.h"

enum class TQsRequestCacheLevel { clDefault, clNoCacheNoStore, clReload };

// What to ask a web server for, and how. Texts that are empty send no header.
struct HttpRequestOptions {
    std::string RequestUri;
    TQsRequestMethod Method = TQsRequestMethod::rmGET;
    std::string ContentType;
    Bytes Body;
    // The source of a body whose length is not known: fills the memory, and returns 0 at the end. It is sent in chunks, and
    // only once: a redirection or a challenge that would need it again is an error.
    std::function<std::size_t(std::span<std::byte>)> ReadBody;

    std::string Accept;
    TQsRequestCacheLevel CachePolicy = TQsRequestCacheLevel::clDefault;
    std::string Connection;
    std::vector<std::string> Cookies;  // name=value
    DateTime Date;                     // UTC, like the next one; 0: none
    DateTime IfModifiedSince;
    std::string Expect;
    std::string From;
    std::string Host;  // instead of that of the address
    std::string Range;
    std::string Referer;
    std::string TransferEncoding;  // before it is cut into chunks
    std::string Upgrade;
    std::string UserAgent;
    NameValues Headers;            // all others
    bool AllowsAnyHeader = false;  // also those that have a member here
    TQsVersion ProtocolVersion{1, 1};

    TQsNetworkCredential Credentials;  // also from the address
    TQsWebProxy Proxy;
    bool LetsProxyFetch = true;  // what needs no encryption: many proxies open no tunnel for it
    TIPVersion IPVersion = TIPVersion::ivIPv4;
    TSSLOptions SSLOptions;
    TransportHandlers Handlers;  // Tls, for addresses that need it
    // Of an earlier answer: new connections to this server resume its TLS session.
    std::shared_ptr<const TQsSSLSessionInfo> SessionInfo;
    int ReadWriteTimeout = 15;  // seconds, for connecting and for each read; 0: none

    // Requests of one group use each other's connections.
    std::string ConnectionGroupName;
    int MaximumConnections = 100;  // of the group; with so many in use a request waits
    bool KeepAlive = true;

    int MaximumAutomaticRedirections = 50;
    // After gateway errors and lost connections. What a server may have carried out already, a POST above all, is never sent
    // again.
    int MaximumAutomaticReconnections = 10;
    std::vector<TQsHttpStatusCode> AllowedStatusCodes;  // errors that count as answers
    std::size_t SendBlockSize = 16384;                  // of the body; 0: no limit

    // Sees each attempt, with the address and the method that redirections have led to, and may change it.
    EventHandler<void(HttpRequestOptions& options)> BeforeSendRequest;
    std::function<bool(std::int64_t sent)> BeforeSendData;  // false ends the request
    EventHandler<void()> AfterSendRequest;
    EventHandler<void()> OnConnected;  // the request has been sent; once more at the end, also after a failure
    EventHandler<void()> AfterRetrieveHeaders;
    // The server wants other credentials: changes them, or raises.
    EventHandler<void(HttpRequestOptions& options)> OnAuthenticationNeeded;
};

// An HTTP/1.1 client.
//
//     TVkHttpWebRequest request({.RequestUri = "http://example.org/list"});
//     Bytes list = request.GetResponse()->ReadAsBytes();
//
// For a WebSocket and its like, ask with Connection and Upgrade set and take the connection out of the answer (status 101).
class TVkHttpWebRequest {
public:
    explicit TVkHttpWebRequest(HttpRequestOptions options) : options_(std::move(options)) {}

    const HttpRequestOptions& Options() const { return options_; }

    // Follows redirections, answers challenges and tries again as the options allow. Raises HttpException for errors of the
    // server, SocketException for those of the way to it. The response must be gone before the next call.
    std::unique_ptr<TVkHttpWebResponse> GetResponse(std::stop_token stop = {});  // which does the same as Abort
    // From any thread: ends GetResponse, and the reading of its response, for good.
    void Abort() { abort_.request_stop(); }

private:
    class HeadWriter;

    void CheckOptions() const;
    void CheckCanceled() const;
    std::unique_ptr<TVkHttpWebResponse> Run();
    void GoTo(const std::string& address);
    void TakeAddress();
    const TQsNetworkCredential* GetLogin() const;
    std::string AnswerTo(const std::string& challenge) const;
    bool IsAtOwnHost() const { return url_.Origin() == origin_; }
    // They go back to where they came from; those of the program to its own host.
    std::vector<std::string>& Cookies() { return IsAtOwnHost() ? options_.Cookies : otherCookies_[url_.Origin()]; }
    bool SendsBody() const;
    bool MayRepeat() const;
    bool CanSendBodyAgain() const;
    std::string Target() const;

    std::unique_ptr<TVkHttpWebResponse> Exchange();
    TProxyOptions FindProxy() const;
    std::shared_ptr<HttpExchange> Connect();
    void AddProxyHeaders(HeadWriter& head) const;
    SecretText MakeTunnelHead() const;
    SecretText MakeHead();
    bool Sends(std::string_view header) const;
    void SendBody(TQsSecureConnection& connection);

    bool MustRepeat(TVkHttpWebResponse& response);
    // The answer comes from the proxy, which has not opened the way: the server has not seen the request.
    bool IsRefusal(const TVkHttpWebResponse& response) const { return response.Method != options_.Method; }
    bool Reconnect(const TVkHttpWebResponse& response);
    bool Redirect(const TVkHttpWebResponse& response);
    bool Authenticate(const TVkHttpWebResponse& response);
    void Pause(int seconds);

    HttpRequestOptions options_;
    std::stop_source abort_;
    std::weak_ptr<HttpExchange> exchange_;  // under way, or read by the user

    // The present attempt.
    std::string address_;
    HttpUrl url_;
    std::string origin_;                                  // what the credentials, the cookies and the body are for
    std::map<std::string, TQsNetworkCredential> logins_;  // from links, for the origins that they lead to
    std::map<std::string, std::vector<std::string>> otherCookies_;
    std::string challenge_;  // of a server that wants digests
    Bytes body_;             // set aside, like the next one, when a redirection leads to a page
    decltype(HttpRequestOptions::ReadBody) readBody_;
    TQsNetworkCredential proxyLogin_;
    bool hasTunnel_ = false;   // through an HTTP proxy
    bool isForProxy_ = false;  // an HTTP proxy reads the request itself
    bool isReused_ = false;    // the connection
    int reconnections_ = 0;
    int redirections_ = 0;
    int authentications_ = 0;
};
