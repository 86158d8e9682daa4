/*
 * Each test sends a request through the client to a local peer and compares what the peer saw, or
 * what it was told to answer, with what is expected. The fixture runs one peer for the whole
 * suite, so its request log and the client's pooled connections outlive a single test; tests that
 * depend on either pick a group name or a path of their own, or compare counts. Expectations about
 * requests rest on echoed text, whose first line differs between connections and is cut off where
 * it would disturb. Two tests need no such peer: one computes digests directly, the other runs an
 * installed web server and proxy.
 */
#include "http/Request.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>

#include "HttpPeer.h"
#include "http/Auth.h"
#include "http/Fetch.h"

using namespace std::chrono_literals;
using enum TQsRequestMethod;

namespace {

class HttpRequest : public testing::Test {
protected:
    // The peer reports its port while it is constructed, so addresses can be built as soon as this
    // returns. A single process serves the suite, and what one test leaves in its log is there for
    // the next.
    static void SetUpTestSuite() { peer_ = new HttpPeer("http_peer.py"); }
    static void TearDownTestSuite() { delete peer_; }

    static std::string Url(const std::string& path, const std::string& host = "127.0.0.1") { return peer_->Url(path, host); }
    // The options come by value, so a test can change and reuse its own set between calls. The
    // temporary request lives until the body has been read, and exceptions from either step reach
    // the test.
    static std::string Ask(HttpRequestOptions options) {
        return TVkHttpWebRequest(std::move(options)).GetResponse()->ReadAsString();
    }
    // Asking for the log is itself a request to the same peer. Where other tests may have sent the
    // same line, a caller has to compare two counts instead of trusting one.
    static int CountRequests(const std::string& line) {
        std::istringstream log(Ask({.RequestUri = Url("/log")}));
        int count = 0;
        // The whole line must match, so "GET /silent" does not count "GET /silent?x". Each match
        // adds true, which is 1.
        for (std::string found; std::getline(log, found);) count += found == line + " HTTP/1.1";
        return count;
    }

private:
    // It belongs to the suite, not to a test: the fixture object is made anew for each test, while
    // this pointer stays.
    inline static HttpPeer* peer_;
};

// Raw answers travel to the peer inside a query. As hex digits they survive the encoding of
// addresses, and their line ends don't get the address refused.
std::string Hex(const std::string& text) { return BytesToHex(AsBytes(text)); }

// Text without a line end comes back whole, because find then gives npos. For an echo, this line
// tells which connection was used.
std::string FirstLine(const std::string& text) { return text.substr(0, text.find('\n')); }

}  // namespace

TEST_F(HttpRequest, SendsWhatIsAsked) {
    // A space becomes %20 in the path but + in the query, ä becomes its two UTF-8 bytes %C3%A4,
    // and the fragment #d is not sent.
    const std::string simple = Ask({.RequestUri = Url("/echo/a b/ä?a=b c&ö#d")});
    EXPECT_EQ(simple.substr(simple.find('\n') + 1),
              "GET /echo/a%20b/%C3%A4?a=b+c&%C3%B6 HTTP/1.1\nHost: " + Url("").substr(7) + "\nConnection: keep-alive\n\n");

    Bytes body(100000, std::byte('x'));
    const std::string post = Ask({.RequestUri = Url("/echo"),
                                  .Method = rmPOST,
                                  .ContentType = "text/plain",
                                  .Body = body,
                                  .CachePolicy = TQsRequestCacheLevel::clNoCacheNoStore,
                                  .Cookies = {"a=1", "b=2"},
                                  .IfModifiedSince = EncodeDateTime({1994, 11, 6, 8, 49, 37}),
                                  .Headers = {{"X-One", "1"}},
                                  .Credentials = {.UserName = "me", .Password = "secret"},
                                  .KeepAlive = false});
    // Both line ends stay in the head, so its size is also the place where the echoed body starts.
    const std::string head = post.substr(0, post.find("\n\n") + 2);
    // The comparison starts at the first header after Host and fixes the order as well as the
    // values. The header that the caller added comes last.
    EXPECT_EQ(head.substr(head.find("Cache-")),
              "Cache-Control: no-store,no-cache\nPragma: no-cache\nAuthorization: Basic bWU6c2VjcmV0\nConnection: close\n"
              "If-Modified-Since: Sun, 06 Nov 1994 08:49:37 GMT\nCookie: a=1;b=2\nContent-Type: text/plain\n"
              "Content-Length: 100000\nX-One: 1\n\n");
    EXPECT_EQ(post.substr(head.size()), AsText(body));

    std::vector<std::int64_t> blocks;
    // With a block size of 0 the body is not divided: the callback runs once, with 0 bytes sent so
    // far, although the body has 100000.
    Ask({.RequestUri = Url("/echo"),
         .Method = rmPOST,
         .Body = body,
         .SendBlockSize = 0,
         .BeforeSendData = [&](std::int64_t sent) {
             blocks.push_back(sent);
             return true;
         }});
    EXPECT_EQ(blocks, std::vector<std::int64_t>{0});

    std::istringstream source(std::string(50000, 'y'));
    // Nothing tells the length of this body in advance. The callback returns how many bytes it put
    // into the span; once the stream is used up, gcount is 0, and that marks the end.
    const std::string chunked = Ask({.RequestUri = Url("/echo"), .Method = rmPUT, .ReadBody = [&](std::span<std::byte> to) {
                                         source.read(reinterpret_cast<char*>(to.data()), static_cast<std::streamsize>(to.size()));
                                         return static_cast<std::size_t>(source.gcount());
                                     }});
    EXPECT_EQ(chunked.substr(chunked.find("\n\n") + 2), std::string(50000, 'y'));
}

TEST_F(HttpRequest, RefusesWhatWouldBreakTheRequest) {
    // No method is given, so this is a GET, and a GET with even one byte of body is refused.
    EXPECT_THROW(Ask({.RequestUri = Url("/echo"), .Body = Bytes(1)}), HttpException);
    // The content type has an option of its own. Giving it as a free header is refused whatever
    // the case of its letters.
    EXPECT_THROW(Ask({.RequestUri = Url("/echo"), .Headers = {{"content-type", "x"}}}), Exception);
    // A line break inside a value would start a second header, here another Host. The next check
    // does the same with the address, where the break would end the request and begin a new one.
    EXPECT_THROW(Ask({.RequestUri = Url("/echo"), .Headers = {{"X", "a\r\nHost: b"}}}), ArgumentException);
    EXPECT_THROW(Ask({.RequestUri = Url("/echo HTTP/1.1\r\n\r\nGET /echo")}), ArgumentException);
}

// Each answer comes at once and byte by byte.
TEST_F(HttpRequest, ReadsAnswersOfEveryForm) {
    // The method comes last and has a default, so only the HEAD case needs to name it.
    struct Case {
        std::string answer;
        const char* body;  // nullptr: an error
        TQsRequestMethod method = rmGET;
    };
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    // In the chunked case, 5 with its extension ";a=b" announces "hello" and A, which is 10,
    // announces ", my world"; the Content-Length of 3 loses against the chunks. A 204 or an answer
    // to HEAD has no body whatever length it states, even -1. Errors are bodies cut short, lengths
    // that differ or are negative, chunks that don't fit their size or lack the last one, an
    // unfinished head, a malformed status line and a plain 500.
    for (const auto& [answer, body, method] : {
             Case{ok + "Content-Length: 5\r\n\r\nhello", "hello"},
             Case{ok + "\r\nuntil the end", "until the end"},
             Case{ok + "Transfer-Encoding: gzip, Chunked\r\nContent-Length: 3\r\n\r\n5;a=b\r\nhello\r\nA\r\n, my "
                       "world\r\n0\r\nX: 1\r\n\r\n",
                  "hello, my world"},
             Case{"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early Hints\r\nLink: x\r\n\r\n" + ok + "Content-Length: 1\r\n\r\na",
                  "a"},
             Case{"HTTP/1.0 200\r\n\r\nold", "old"},
             Case{"HTTP/1.1 204 No Content\r\nContent-Length: 5\r\n\r\n", ""},
             Case{"HTTP/1.1 204 No Content\r\nContent-Length: -1\r\n\r\n", ""},
             Case{ok + "Content-Length: 5\r\n\r\n", "", rmHEAD},
             Case{ok + "Content-Length: 5\r\n\r\nhell", nullptr},
             Case{ok + "Content-Length: 5\r\nContent-Length: 4\r\n\r\nhello", nullptr},
             Case{ok + "Content-Length: -5\r\n\r\nhello", nullptr},
             Case{ok + "Transfer-Encoding: chunked\r\n\r\n5\r\nhelloX\r\n0\r\n\r\n", nullptr},
             Case{ok + "Transfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n", nullptr},
             Case{ok + "Transfer-Encoding: chunked\r\n\r\n-5\r\nhello\r\n", nullptr},
             Case{ok + "Content-Length: 5", nullptr},
             Case{"ICY 200 OK\r\n\r\n", nullptr},
             Case{"HTTP/1.1 OK\r\n\r\n", nullptr},
             Case{"HTTP/1.1 500\r\n\r\n", nullptr},
             Case{"", nullptr},
         }) {
        // Both paths must lead to the same result, so the parser may not depend on where one read
        // ends and the next begins, not even in the middle of a line end or a chunk size.
        for (const char* path : {"/raw?", "/trickle?"}) {
            const HttpRequestOptions options{.RequestUri = Url(path + Hex(answer)), .Method = method, .ReadWriteTimeout = 5};
            if (body) {
                EXPECT_EQ(Ask(options), body) << answer;
            } else {
                EXPECT_THROW(Ask(options), Exception) << answer;
            }
        }
    }
}

TEST_F(HttpRequest, EndsEndlessAnswers) {
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    // The first text holds no line end, the second is an interim answer that is never the final
    // one, and the third lacks the blank line that ends a head. Waiting for what is missing would
    // take forever, so each has to end in an exception.
    for (const std::string& endless : {std::string("x"), std::string("HTTP/1.1 100 Continue\r\n\r\n"), ok}) {
        EXPECT_THROW(Ask({.RequestUri = Url("/endless?" + Hex(endless))}), Exception) << endless;
    }
    // Here the head is complete but states no length, so the body would last until the peer
    // closes. The size limit of the fetch is what ends it.
    EXPECT_THROW(Fetch(Url("/endless?" + Hex(ok + "\r\n" + std::string(1000, 'x'))), {.Size = 5000000}), HttpException);
}

TEST_F(HttpRequest, TellsTheHead) {
    // The request object is a temporary and gone after this statement, so the response has to work
    // without it.
    const auto response =
        TVkHttpWebRequest({.RequestUri = Url("/raw?" + Hex("HTTP/1.1 203 So so\r\nServer: s\r\nSet-Cookie: a=1; Path=/\r\n"
                                                           "Set-Cookie: b=2\r\nLast-Modified: Sun, 06 Nov 1994 08:49:37 GMT\r\n"
                                                           "Transfer-Encoding: chunked\r\n\r\n0\r\nX-Sum: 7\r\n\r\n"))})
            .GetResponse();
    EXPECT_EQ(response->StatusCode(), TQsHttpStatusCode::scNonAuthoritativeInformation);
    EXPECT_EQ(response->StatusDescription, "So so");
    EXPECT_EQ(response->Server(), "s");
    // Only name and value are kept, as they would go into a later request; attributes such as Path
    // are cut off at the semicolon.
    EXPECT_EQ(response->Cookies, (std::vector<std::string>{"a=1", "b=2"}));
    EXPECT_EQ(response->LastModified(), EncodeDateTime({1994, 11, 6, 8, 49, 37}));
    // This header follows the last chunk, so it is unknown until the body has been read. The order
    // of these three checks matters: reading, even of an empty body, is what makes it available.
    EXPECT_THROW(response->GetHeader("x-sum"), Exception);
    EXPECT_EQ(response->ReadAsString(), "");
    EXPECT_EQ(response->GetHeader("x-sum"), "7");

    TVkHttpWebRequest measure(
        {.RequestUri = Url("/raw?" + Hex("HTTP/1.1 200 OK\r\nContent-Length: 1234\r\n\r\n")), .Method = rmHEAD});
    // An answer to HEAD carries no body, but the length it states can still be asked for.
    EXPECT_EQ(measure.GetResponse()->ContentLength, 1234);
}

TEST_F(HttpRequest, NoticesThatAStreamTakesNothing) {
    // A stream without a buffer is in a bad state from the start, so every write to it fails
    // without an exception of its own.
    std::ostream broken(nullptr);
    EXPECT_THROW(TVkHttpWebRequest({.RequestUri = Url("/echo")}).GetResponse()->ReadToStream(broken), Exception);
}

TEST_F(HttpRequest, GroupsShareLiveConnections) {
    const HttpRequestOptions pooled{.RequestUri = Url("/echo"), .ConnectionGroupName = "a"};
    HttpRequestOptions other = pooled, large = pooled, closing = pooled;
    other.ConnectionGroupName = "b";
    // The peer's answer does not announce that the connection ends. The client therefore keeps it
    // in the pool and has to find out later that it is dead.
    closing.RequestUri = Url("/raw?" + Hex("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"));
    const std::string first = FirstLine(Ask(pooled));
    EXPECT_EQ(FirstLine(Ask(pooled)), first);
    // The same server under another group name must not get the connection of group a.
    EXPECT_NE(FirstLine(Ask(other)), first);
    // The rest of an answer that nobody reads is no part of the next one.
    large.Method = rmPOST;
    large.Body = Bytes(5000);
    // The response is a temporary: it dies here with nearly all of the 5000 bytes unread. What is
    // left has to be taken off the connection before the pool hands it out again, or the next
    // answer would start in the middle of this one.
    TVkHttpWebRequest(large).GetResponse()->ReadUpTo(1);  // the server has sent it in one piece
    EXPECT_EQ(FirstLine(Ask(pooled)), first);
    EXPECT_EQ(Ask(closing), "");
    std::this_thread::sleep_for(50ms);  // the server has closed it by now
    // The pool still holds the connection that the peer has closed. It must be recognised as dead
    // and replaced by a new one, without an error for the caller.
    EXPECT_NE(FirstLine(Ask(pooled)), first);
}

TEST_F(HttpRequest, WaitsNoLongerThanAsked) {
    HttpRequestOptions options{.RequestUri = Url("/echo"), .ReadWriteTimeout = 1, .ConnectionGroupName = "slow"};
    // This leaves a working connection in the group, so the silent request goes out on a used one.
    // A failure there could be mistaken for a stale connection and lead to a second attempt.
    Ask(options);
    options.RequestUri = Url("/silent");
    EXPECT_THROW(Ask(options), SocketException);
    // A timeout is no reason to repeat. No other test asks for this path, so the count can be
    // taken as it is.
    EXPECT_EQ(CountRequests("GET /silent"), 1);

    // The rest of an answer that nobody reads comes too slowly to wait for it.
    options.RequestUri = Url("/trickle?" + Hex("HTTP/1.1 200 OK\r\nContent-Length: 30000\r\n\r\n" + std::string(30000, 'x')));
    const auto start = std::chrono::steady_clock::now();
    // The response is dropped at once, with 30000 bytes still to come one by one. Dropping it has
    // to give up the connection instead of reading on until the end.
    TVkHttpWebRequest(options).GetResponse();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST_F(HttpRequest, PoolsCloseWhatNobodyNeeds) {
    // The pool is used directly here, without a request. Its key is built from the peer's host and
    // port, and the manager is a local one with an age limit of 100 ms, so the pools of other
    // tests are not touched.
    const HttpUrl url = TQsHttpParser::ParseURL(Url("/"));
    TQsSecureConnectionParameters key;
    key.Plan.Host = url.Host;
    key.Plan.Port = url.Port();
    key.MinPoolSize = 1;  // saves it from being surplus, not from growing old
    TQsConnectionPoolManager pools(100ms);
    auto lease = pools.FindPool(std::make_shared<const TQsSecureConnectionParameters>(key))->Take();
    lease.Connection = std::make_shared<TQsSecureConnection>(key.Plan, false);
    // A weak pointer watches the connection without keeping it alive. After the lease is given
    // back, only the pool may own it; a reference left in the lease would keep it from ever
    // expiring.
    const std::weak_ptr<TQsSecureConnection> connection = lease.Connection;
    EXPECT_TRUE(lease.GiveBack());
    EXPECT_FALSE(connection.expired());
    // It looks up to 3000 times, 10 ms apart, which is about 30 seconds at most, and stops as soon
    // as the connection is gone.
    for (int i = 0; i < 3000 && !connection.expired(); ++i) std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(connection.expired());
}

TEST_F(HttpRequest, RepeatsOnlyWhatIsSafe) {
    HttpRequestOptions options{.RequestUri = Url("/status/503/1?Retry-After=1")};
    // The 503 names a time to wait, so the client tries again and gets the echo. Without
    // Retry-After, the same status below is an error at once.
    EXPECT_NE(Ask(options).find("GET /status"), std::string::npos);
    options.RequestUri = Url("/status/503/1");
    EXPECT_THROW(Ask(options), HttpException);
    options = {.RequestUri = Url("/status/502/1"), .Method = rmPOST};
    EXPECT_THROW(Ask(options), HttpException);
    // A POST may have had its effect before the 502, so it must have reached the server exactly
    // once.
    EXPECT_EQ(CountRequests("POST /status/502/1"), 1);

    // On a connection that was good before, the server takes the request and goes away.
    for (const auto& [method, count] : {std::pair{rmPOST, 1}, {rmGET, 3}}) {
        // Two reconnections allow a GET three attempts, the first included. For a POST the same
        // setting must not lead to a second one.
        options = {.RequestUri = Url("/echo"), .Method = method, .ConnectionGroupName = "c", .MaximumAutomaticReconnections = 2};
        // This request succeeds and puts its connection into the group, so that the next one
        // starts on a connection that was good before.
        Ask(options);
        options.RequestUri = Url("/raw?");
        const std::string line = (method == rmPOST ? "POST" : "GET") + std::string(" /raw?");
        // An empty raw answer is also among the cases of another test, so the log may already hold
        // this line. Only the difference counts.
        const int before = CountRequests(line);
        EXPECT_THROW(Ask(options), SocketException);
        EXPECT_LE(CountRequests(line) - before, count);
        // With the line above, this allows 0 or 1 for POST and 2 or 3 for GET: one attempt may be
        // absent from the log, but none may be added.
        EXPECT_GT(CountRequests(line) - before, count - 2);
    }
}

// It speaks for itself, whatever status a program takes for an answer: the server has not seen the request.
TEST_F(HttpRequest, AProxyThatRefusesIsNoServer) {
    const HttpUrl proxy = TQsHttpParser::ParseURL(Url("/"));
    // The peer plays the proxy, and a tunnel is asked for. The login is meant for the server, so a
    // refusal by the proxy, even a 401, must not call the event that asks for a better one.
    HttpRequestOptions options{.Method = rmPOST,
                               .Credentials = {.UserName = "me", .Password = "secret"},
                               .Proxy = {.Address = proxy.Host, .Port = proxy.Port()},
                               .LetsProxyFetch = false,
                               .OnAuthenticationNeeded = [](auto&) { ADD_FAILURE(); }};
    options.RequestUri = "http://502.1/echo";
    // A POST is not repeated after a 502 from a server. Here the 502 came from the proxy before
    // the tunnel stood, so the second attempt sends it for the first time.
    EXPECT_NE(Ask(options).find("POST /echo"), std::string::npos);
    options.Method = rmGET;
    for (const int status : {201, 302, 401, 403, 404, 407}) {
        options.RequestUri = "http://" + std::to_string(status) + ".1/echo";
        // The status is allowed on purpose: that applies to answers of the server, so the refusal
        // must still arrive as an exception.
        options.AllowedStatusCodes = {ToStatusCode(status)};
        try {
            // Ask is evaluated before the failure is recorded. If it throws, as it should, nothing
            // is recorded and the handler checks the status.
            ADD_FAILURE() << Ask(options);
        } catch (const HttpException& refusal) {
            EXPECT_EQ(refusal.RawStatusCode, status);
        }
    }
}

TEST_F(HttpRequest, TellsTheProxyWhatIsForIt) {
    const HttpUrl proxy = TQsHttpParser::ParseURL(Url("/"));
    HttpRequestOptions options{.Cookies = {"a=1"},
                               .Headers = {{"Proxy-Note", "x"}},
                               .Credentials = {.UserName = "me", .Password = "secret"},
                               .Proxy = {.Address = proxy.Host, .Port = proxy.Port(), .Credentials = {.UserName = "you"}}};
    // When the request gets through, the text is the echo without its connection line. When the
    // proxy refuses the tunnel, it is the refusal's body, which shows what the proxy was sent.
    const auto ask = [&](const std::string& url) {
        options.RequestUri = url;
        try {
            const std::string request = Ask(options);
            return request.substr(request.find('\n') + 1);
        } catch (const HttpException& refusal) {
            return refusal.ServerMessage;
        }
    };
    // The proxy login has a name but no password; the colon is encoded all the same. Keeping the
    // two groups apart lets each check below say who gets which.
    const std::string forProxy = "Proxy-Connection: keep-alive\nPort: 80\nProxy-Authorization: Basic eW91Og==\n",
                      forServer = "Authorization: Basic bWU6c2VjcmV0\nConnection: keep-alive\nCookie: a=1\n";
    // A proxy that fetches needs the full address in the request line, and it gets both groups of
    // headers in one request.
    EXPECT_EQ(ask("http://web.test/echo?a b"),
              "GET http://web.test/echo?a+b HTTP/1.1\nHost: web.test\n" + forProxy + forServer + "Proxy-Note: x\n\n");
    // A tunnel keeps them apart.
    options.LetsProxyFetch = false;
    // The tunnel request is refused this first time, and its echo holds neither login nor cookie
    // for the server. The same call once more gets through and shows the request inside the
    // tunnel, without the Proxy- headers.
    EXPECT_EQ(ask("http://405.1/echo"), "Host: 405.1\n" + forProxy + "Proxy-Note: x\n\n");
    EXPECT_EQ(ask("http://405.1/echo"), "GET /echo HTTP/1.1\nHost: 405.1\n" + forServer + "\n");
    // What turns into another protocol needs one.
    options.LetsProxyFetch = true;
    options.Upgrade = "echo";
    // The proxy was allowed to fetch, yet the echo has the form of a tunnel request.
    EXPECT_EQ(ask("http://406.1/upgrade"), "Host: 406.1\n" + forProxy + "Proxy-Note: x\n\n");
}

TEST_F(HttpRequest, GoesTheWayThatTheEnvironmentSays) {
    const HttpUrl proxy = TQsHttpParser::ParseURL(Url("/"));
    // PortText brings its own colon, so nothing stands between it and the host. The password is
    // decoded from p%40ss to p@ss before it goes into the login.
    setenv("http_proxy", ("http://you:p%40ss@" + proxy.Host + proxy.PortText).c_str(), 1);
    setenv("no_proxy", "localhost", 1);
    // The first address goes through the proxy. The second would too, but the request ignores the
    // system's settings; the third heeds them, and no_proxy names its host. An empty login stands
    // for a direct way in both checks.
    for (const auto& [url, uses, login] : {std::tuple{std::string("http://web.test/echo"), true, "Basic eW91OnBAc3M="},
                                           {Url("/echo"), false, ""},
                                           {Url("/echo", "localhost"), true, ""}}) {
        TVkHttpWebRequest request({.RequestUri = url, .Proxy = {.UseSystemSettings = uses}});
        const std::string asked = request.GetResponse()->ReadAsString();
        EXPECT_EQ(asked.find("Proxy-Authorization: " + std::string(login)) != asked.npos, *login != 0) << asked;
        // The options are read back from the request, which notes in them whether the proxy of the
        // environment was used.
        EXPECT_EQ(request.Options().Proxy.SystemProxyUsed, *login != 0) << url;
    }
    unsetenv("http_proxy");
    unsetenv("no_proxy");
}

// A source can be read only once: whatever asks for the body again must not get an empty one.
TEST_F(HttpRequest, NeverSendsHalfABody) {
    // A digest challenge, a redirection that keeps the body and a 502 are three different causes
    // for sending it a second time. The stream of four bytes is not rewound, so each has to end in
    // an exception and not in a request with an empty body.
    for (const char* path : {"/digest/MD5", "/status/307/1?Location=/echo", "/status/502/2"}) {
        std::istringstream source("body");
        const auto read = [&](std::span<std::byte> to) {
            source.read(reinterpret_cast<char*>(to.data()), static_cast<std::streamsize>(to.size()));
            return static_cast<std::size_t>(source.gcount());
        };
        EXPECT_THROW(Ask({.RequestUri = Url(path),
                          .Method = rmPUT,
                          .ReadBody = read,
                          .Credentials = {.AuthenticationType = TQsWebAuthenticationType::watDigest,
                                          .UserName = "mé",
                                          .Password = "secret"}}),
                     HttpException)
            << path;
    }
}

TEST_F(HttpRequest, AServerNeedNotReadWhatItRefuses) {
    const auto early = [](const std::string& status) {
        // The body of 50 million bytes is far more than the connection can buffer, so the client
        // is still sending when the answer arrives.
        return HttpRequestOptions{.RequestUri = Url("/early?" + Hex("HTTP/1.1 " + status + "\r\nContent-Length: 5\r\n\r\nlarge")),
                                  .Method = rmPOST,
                                  .Body = Bytes(50'000'000)};
    };
    try {
        Ask(early("413 Too much"));
        ADD_FAILURE();
    } catch (const HttpException& refusal) {
        // The failure to send the rest must not hide the answer: both its status and its text have
        // to reach the caller.
        EXPECT_EQ(refusal.RawStatusCode, 413);
        EXPECT_EQ(refusal.ServerMessage, "large");
    }
    // A success for a body that was not taken whole is not believed; the broken sending is what
    // gets reported.
    EXPECT_THROW(Ask(early("200 OK")), SocketException);

    Peer silent({"sleep:60"});
    const auto start = std::chrono::steady_clock::now();
    // This peer accepts bytes only until the buffers are full. The time limit has to cover writing
    // as well, since the client never gets as far as reading.
    EXPECT_THROW(Ask({.RequestUri = "http://127.0.0.1:" + std::to_string(silent.Port),
                      .Method = rmPOST,
                      .Body = Bytes(50'000'000),
                      .ReadWriteTimeout = 1}),
                 SocketException);
    EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
}

TEST_F(HttpRequest, FollowsRedirectionsAsBrowsersDo) {
    struct Case {
        TQsRequestMethod method;
        std::vector<int> statuses;
        const char* follows;
    };
    // A 303 turns POST and PUT into GET, and 301 and 302 do so for POST alone. With 307 and 308
    // the method stays.
    for (const auto& [method, statuses, follows] : {Case{rmPOST, {301, 302, 303}, "GET"},
                                                    {rmPOST, {307, 308}, "POST"},
                                                    {rmPUT, {301, 302, 307, 308}, "PUT"},
                                                    {rmPUT, {303}, "GET"},
                                                    {rmGET, {301, 302, 303, 307, 308}, "GET"}}) {
        for (const int status : statuses) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(method) << ' ' << status);
            // The names POST and PUT start with P. A PUT after a 303 is followed by GET, so
            // keepsBody is false, and neither the three bytes nor any Content- header may arrive,
            // not even the Content-Language that the caller set.
            const bool hasBody = method != rmGET, keepsBody = hasBody && *follows == 'P';
            TVkHttpWebRequest request({.RequestUri = Url("/status/" + std::to_string(status) + "/1000?Location=/echo"),
                                       .Method = method,
                                       .ContentType = "text/plain",
                                       .Body = Bytes(hasBody ? 3 : 0, std::byte('x')),
                                       .Headers = {{"Content-Language", "de"}}});
            // The same request object is used twice. If the change to GET stayed in it, the second
            // round would no longer send what was asked for.
            for (int time = 0; time < 2; ++time) {  // what the first answer led to is forgotten
                const std::string found = request.GetResponse()->ReadAsString();
                // The line end in front makes sure that the method starts a line of the echo.
                EXPECT_NE(found.find('\n' + std::string(follows) + " /echo HTTP"), found.npos) << found;
                EXPECT_EQ(found.ends_with("\n\nxxx"), keepsBody);
                EXPECT_EQ(found.find("Content-") != found.npos, keepsBody);
            }
        }
    }
    // None of these is followed to a result: a 305, an empty target and a scheme that is not HTTP
    // among them. The exception carries the status of the redirection itself.
    for (const std::string& address :
         {Url("/status/305/9?Location=" + Url("/echo")), Url("/status/302/9?Location="),
          Url("/status/302/9?Location=ftp://127.0.0.1/"), Url("/status/302/100?Location=/status/302/100?Location=")}) {
        try {
            Ask({.RequestUri = address});
            ADD_FAILURE() << address;
        } catch (const HttpException& failure) {
            EXPECT_EQ(failure.RawStatusCode / 100, 3);
        }
    }
}

TEST_F(HttpRequest, TakesNoSecretsToAnotherHost) {
    // The answer sets a cookie and redirects in one step, so each case can tell cookies of the
    // first host from those it was given. The host argument may include a login.
    const auto redirect = [](int status, const std::string& to, const std::string& host = "127.0.0.1") {
        return Url("/raw?" + Hex("HTTP/1.1 " + std::to_string(status) + " Go\r\nSet-Cookie: new=1; Path=/\r\nLocation: " + to +
                                 "\r\nContent-Length: 0\r\n\r\n"),
                   host);
    };
    HttpRequestOptions options{.Cookies = {"a=1"},
                               .Host = "mine",
                               .Headers = {{"Authorization", "Key 1"}},
                               .Credentials = {.UserName = "me", .Password = "secret"}};
    // On the same host everything is kept: the login, the chosen Host, and the given cookie joined
    // by the new one.
    options.RequestUri = redirect(302, "/echo?1");
    const std::string same = Ask(options);
    EXPECT_NE(same.find("Authorization: Basic"), std::string::npos);
    EXPECT_NE(same.find("Cookie: a=1;new=1\n"), std::string::npos);
    EXPECT_NE(same.find("Host: mine\n"), std::string::npos);
    // localhost reaches the same peer, but the name differs, and the name decides. The login, the
    // Authorization header, both cookies and the chosen Host stay behind.
    options.RequestUri = redirect(302, Url("/echo", "localhost"));
    const std::string other = Ask(options);
    EXPECT_EQ(other.find("Authorization"), std::string::npos);
    EXPECT_EQ(other.find("Cookie"), std::string::npos);
    EXPECT_NE(other.find("Host: localhost:"), std::string::npos);
    // A login in a link is for the host of the link alone, and so are the cookies of that host.
    options.RequestUri = redirect(302, redirect(302, "/echo", "guest:c%61rd@localhost"));
    const std::string linked = Ask(options);
    EXPECT_NE(linked.find("Authorization: Basic Z3Vlc3Q6Y2FyZA=="), std::string::npos);
    EXPECT_NE(linked.find("Cookie: new=1\n"), std::string::npos);
    // There and back.
    options.RequestUri = Url("/status/302/1?Location=" + redirect(302, Url("/echo"), "localhost"));
    const std::string back = Ask(options);
    EXPECT_NE(back.find("Authorization: Basic bWU6c2VjcmV0"), std::string::npos);
    EXPECT_NE(back.find("Cookie: a=1\n"), std::string::npos);

    options.Method = rmPOST;
    options.Body = Bytes(3, std::byte('x'));
    options.RequestUri = redirect(307, Url("/echo", "localhost"));
    // A 307 would have to carry the body along. It does not go to another host; the caller gets an
    // exception instead.
    EXPECT_THROW(Ask(options), HttpException);
}

// Some servers look whether a client keeps cookies before they go on.
TEST_F(HttpRequest, TheSameAddressWithANewCookieIsAnotherRequest) {
    // The echo proves that the client came back to the address it had just asked, this time with
    // the cookie.
    EXPECT_NE(Ask({.RequestUri = Url("/cookie")}).find("Cookie: seen=1"), std::string::npos);
}

TEST_F(HttpRequest, LogsInAsTheAddressSays) {
    // %40 and %3A are decoded to @ and a colon. A missing password or name leaves its side of the
    // colon empty. In the last case the final @ ends the login, + stays a plus, and %zz and the
    // lone % stay as they are, being no valid escapes.
    for (const auto& [login, sent] : {std::pair{"me:p%40ss%3Aword", "bWU6cEBzczp3b3Jk"},
                                      {"me", "bWU6"},
                                      {":key", "OmtleQ=="},
                                      {"me:a@b+c%zz%", "bWU6YUBiK2Mlenol"}}) {
        // The login has to survive a redirection on the same host too, since the echo comes from
        // the second request.
        const std::string found = Ask({.RequestUri = Url("/status/302/1000?Location=/echo", std::string(login) + "@127.0.0.1")});
        EXPECT_NE(found.find("Authorization: Basic " + std::string(sent) + "\n"), found.npos) << login << '\n' << found;
    }
}

TEST_F(HttpRequest, AnAddressTellsItsVersionItself) {
    // Port 0 lets the system choose a free one, which is asked for below. Listening starts before
    // the client runs, so its connection waits in the queue even if the thread is late.
    TVkVioTcp listener("", 0, TIPVersion::ivIPv6);
    listener.SetBindAddress("::1");
    listener.Bind();
    listener.Listen(1);
    const auto server = std::async(std::launch::async, [&] {
        Bytes request(10000);
        const auto client = listener.Accept();
        client->ReadNoWait(request);
        // The answer states no length, so its body ends when the accepted connection closes with
        // the end of this function.
        client->Write(AsBytes("HTTP/1.1 200 OK\r\n\r\nsix"));
    });
    // The options name no IP version; the bracketed address alone has to lead to IPv6, with a
    // login in front of it.
    EXPECT_EQ(Ask({.RequestUri = "http://me@[::1]:" + std::to_string(listener.GetLocalPort())}), "six");
}

TEST_F(HttpRequest, AnEventMayChangeEachAttempt) {
    HttpRequestOptions options{.RequestUri = Url("/status/503/1?Retry-After=1&signed"),
                               .Credentials = {.UserName = "me", .Password = "secret"}};
    int attempt = 0;
    // The event runs once for each attempt. The 503 gets signature 1, and the repeat has to carry
    // 2, replacing the old header and not joining it.
    options.BeforeSendRequest = [&](auto& request) { request.Headers = {{"X-Signature", std::to_string(++attempt)}}; };
    EXPECT_NE(Ask(options).find("X-Signature: 2\n"), std::string::npos);

    // What signs the address that a redirection leads to does not trust it.
    options.RequestUri = Url("/status/302/1000?Location=" + Url("/echo?1", "localhost"));
    options.BeforeSendRequest = [](auto& request) { request.RequestUri += "&signed"; };
    // The event changes the address after the redirection has led to another host. The login must
    // stay away even though the address now comes partly from the caller.
    const std::string other = Ask(options);
    EXPECT_NE(other.find("GET /echo?1&signed "), other.npos);
    EXPECT_EQ(other.find("Authorization"), other.npos);

    options.BeforeSendRequest = [](auto& request) {
        // The event may replace the whole request: a GET becomes a POST with a body for another
        // host, and the body sent has to be the new one.
        request = {.RequestUri = Url("/echo", "localhost"), .Method = rmPOST, .Body = Bytes(3, std::byte('x'))};
    };
    EXPECT_TRUE(Ask(options).ends_with("\n\nxxx"));
}

TEST_F(HttpRequest, TellsErrors) {
    HttpRequestOptions options{.RequestUri = Url("/status/404/9")};
    try {
        Ask(options);
        FAIL();
    } catch (const HttpException& failure) {
        EXPECT_EQ(failure.StatusCode(), TQsHttpStatusCode::scNotFound);
        EXPECT_STREQ(failure.what(), "Not Found");
        // The exception takes its text from the status line, and the body of the answer is kept
        // beside it.
        EXPECT_EQ(failure.ServerMessage, "a page");
    }
    // An allowed status is an ordinary answer, so the same page comes back as the body.
    options.AllowedStatusCodes = {TQsHttpStatusCode::scNotFound};
    EXPECT_EQ(Ask(options), "a page");
}

TEST_F(HttpRequest, AnswersDigestChallenges) {
    HttpRequestOptions options{
        .Credentials = {.AuthenticationType = TQsWebAuthenticationType::watDigest, .UserName = "mé", .Password = "secret"}};
    options.Method = rmPUT;
    options.Body = Bytes(3, std::byte('x'));
    // The paths vary the hash, its session form, the kind of protection and extras such as a stale
    // nonce or a hashed name. The name has a letter outside ASCII, and one query has a space, so
    // the digest must be computed over the address as it is sent.
    for (const char* path :
         {"/digest/MD5", "/digest/MD5/none", "/digest/MD5/stale", "/digest/MD5-sess/single",
          "/digest/SHA-256/auth-int/opaque?x=y z", "/digest/SHA-256-sess/none", "/digest/SHA-512-256/userhash"}) {
        for (const bool hasProxy : {false, true}) {
            const HttpUrl peer = TQsHttpParser::ParseURL(Url(path));
            // An empty address means no proxy. With one, the request line holds the full address
            // of a host that only the proxy has to know.
            options.Proxy = {.Address = hasProxy ? peer.Host : "", .Port = peer.Port()};
            options.RequestUri = hasProxy ? "http://web.test" + std::string(path) : Url(path);
            EXPECT_NE(Ask(options).find("PUT "), std::string::npos) << options.RequestUri;
        }
    }
    options.Method = rmGET;
    // The body has to go before the method works, since a GET with one is refused.
    options.Body.clear();
    options.Proxy = {};
    options.RequestUri = Url("/echo", "mé:secret@127.0.0.1");
    EXPECT_EQ(Ask(options).find("Authorization"), std::string::npos);  // nobody has asked for a digest
    options.RequestUri = Url("/digest/MD5");
    options.Credentials.Password = "wrong";
    // The challenge is answered once; when the same login is refused again, the client gives up
    // instead of going in circles.
    EXPECT_THROW(Ask(options), HttpException);
    // The event gets the options and may correct them. A correction that is wrong as well, as in
    // the next one, has to end in an exception too.
    options.OnAuthenticationNeeded = [](HttpRequestOptions& asked) { asked.Credentials.Password = "secret"; };
    EXPECT_NE(Ask(options).find("GET /digest"), std::string::npos);
    options.OnAuthenticationNeeded = [](HttpRequestOptions& asked) { asked.Credentials.Password = "still wrong"; };
    EXPECT_THROW(Ask(options), HttpException);
}

// The examples of RFC 7616; of the one for SHA-512-256, the digests are those that hashlib computes.
TEST(HttpAuth, KnowsThePublishedDigests) {
    const TQsNetworkCredential mufasa{.UserName = "Mufasa", .Password = "Circle of Life"};
    // The % is a placeholder that each call replaces with an algorithm in a copy of the text.
    const std::string challenge =
        R"(Digest realm="http-auth@example.org", qop="auth, auth-int", algorithm=%,)"
        R"( nonce="7ypf/xlj9XXwfDPEoM4URrv/xwf94BcCAzFZH4GiTo0v", opaque="FQhe/qaU925kfnzjCev0ciny7QMkPqMAFRtzCUYo5tdS")";
    const auto answer = [&](std::string algorithm) {
        std::string text = challenge;
        // The client's nonce is passed in, not drawn at random. That is what makes the digests
        // repeatable.
        return AnswerDigest(text.replace(text.find('%'), 1, algorithm), mufasa, "GET", "/dir/index.html",
                            "f2/wE4q74E6zIJEtWaHKaf5wv/H5QzzpXusqGemxURZJ");
    };
    EXPECT_NE(answer("MD5").find("response=\"8ca523f5e9506fed4657c9700eebdbec\""), std::string::npos);
    EXPECT_NE(answer("SHA-256").find("response=\"753927fa0e85d155564e2e272a28d1802ca10daf4496794697cf8db5856cb6c1\""),
              std::string::npos);
    // An unknown algorithm gives an empty answer, and so does a challenge of another scheme.
    EXPECT_EQ(answer("SHA-1"), "");
    EXPECT_EQ(AnswerDigest("Basic realm=x", mufasa, "GET", "/", "c"), "");

    const std::string hashed = AnswerDigest(
        R"(Digest realm="api@example.org", qop="auth", algorithm=SHA-512-256, nonce="5TsQWLVdgBdmrQ0XsxbDODV+57QdFR34I9HAbC/RVvkK",)"
        R"( opaque="HRPCssKJSGjCrkzDg8OhwpzCiGPChXYjwrI2QmXDnsOS", charset=UTF-8, userhash=true)",
        {.UserName = "Jäsøn Doe", .Password = "Secret, or not?"}, "GET", "/doe.json", "NTc4GIlt6xiMERK2WgLB5PPin+sva/gt");
    // With userhash, the name itself does not appear; a hash of it stands in its place.
    EXPECT_TRUE(hashed.starts_with("Digest username=\"793263caabb707a56211940d90411ea4a575adeccb7e360aeb624ed06ece9b0b\""))
        << hashed;
    EXPECT_NE(hashed.find("response=\"7a4e1192babbba02e91182d2895bfdbf7adafc6e48d4e517ca301974843d840c\""), std::string::npos);
}

TEST_F(HttpRequest, HandsTheConnectionOverAfterAnUpgrade) {
    const auto response =
        TVkHttpWebRequest({.RequestUri = Url("/upgrade"), .Connection = "Upgrade", .Upgrade = "echo"}).GetResponse();
    EXPECT_EQ(response->StatusCode(), TQsHttpStatusCode::scSwitchingProtocols);
    // The callback below refers to these two, so they are declared before the connection and
    // destroyed after it.
    std::promise<std::string> received;
    std::string text;
    const auto connection = response->TakeConnection();
    connection->SetOnAsyncReceive([&] {
        // Two bytes are too few for what the peer sends, so the callback must be called again
        // while data is left.
        std::byte some[2];
        text += AsText(std::span(some).first(connection->ReadNoWait(some)));
        // The peer's first three bytes bring the text to length 3, which triggers the reply
        // exactly once. Its echo of four makes 7; then the promise is set, and returning false
        // ends the calls before it could be set twice.
        if (text.size() == 3) connection->Write(AsBytes("defg"));
        if (text.size() == 7) received.set_value(text);
        return text.size() < 7;
    });
    auto all = received.get_future();
    ASSERT_EQ(all.wait_for(Patience), std::future_status::ready);
    EXPECT_EQ(all.get(), "abcdefg");
}

TEST_F(HttpRequest, EndsWhenAborted) {
    const std::string slow = "HTTP/1.1 200 OK\r\n\r\n" + std::string(100000, 'x');
    const auto start = std::chrono::steady_clock::now();
    // Bytes keep arriving, so a limit on each single read would not end this. The limit has to
    // hold for the whole fetch.
    EXPECT_THROW(Fetch(Url("/trickle?" + Hex(slow.substr(0, 30000))), {.Milliseconds = 300}), SocketException);
    Peer silent({"sleep:60"});
    EXPECT_THROW(Fetch("http://127.0.0.1:" + std::to_string(silent.Port), {.Milliseconds = 100}), SocketException);
    std::stop_source stop;
    // Abort comes first because a stop source cannot be reset: after the second round, its token
    // is stopped for good.
    for (const bool byToken : {false, true}) {
        // One complete chunk arrives and then nothing, so the reader is stuck between chunks when
        // it is interrupted.
        Peer betweenChunks({"send:" + Hex("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n"), "sleep:60"});
        TVkHttpWebRequest request({.RequestUri = "http://127.0.0.1:" + std::to_string(betweenChunks.Port)});
        const auto pause = request.GetResponse(stop.get_token());
        auto reading = StartWaiting([&] { EXPECT_THROW(pause->ReadAsBytes(), OperationCanceledException); });
        // Both branches of the conditional need the same type, hence the cast of the result to
        // void.
        byToken ? void(stop.request_stop()) : pause->Abort();
        reading.get();
    }
    // The token was stopped in the loop, so a new fetch has to end even though its server would
    // answer.
    EXPECT_THROW(Fetch(Url("/echo"), {}, {}, stop.get_token()), OperationCanceledException);
    // While it waits for another request to end.
    const HttpRequestOptions options{.RequestUri = Url("/echo"), .ConnectionGroupName = "single", .MaximumConnections = 1};
    TVkHttpWebRequest first(options), second(options);
    // While this response lives, it holds the only connection that the group may have. The second
    // request waits for it and must be released by its token alone.
    const auto response = first.GetResponse();
    std::stop_source cancel;
    auto waiting = StartWaiting([&] { EXPECT_THROW(second.GetResponse(cancel.get_token()), OperationCanceledException); });
    cancel.request_stop();
    waiting.get();
    EXPECT_LT(std::chrono::steady_clock::now() - start, Patience);
    EXPECT_EQ(Fetch(Url("/raw?" + Hex("HTTP/1.1 200 OK\r\n\r\nlist"))).size(), 4u);
}

// Whoever answers for a host has no say about others.
TEST_F(HttpRequest, DocumentsComeFromTheHostThatWasNamed) {
    // Another port on the same machine counts as another host. This peer is silent: if the client
    // followed the redirection, the time limit would bring a SocketException and not the
    // HttpException expected below.
    Peer inside({"sleep:60"});
    const std::string redirection = "/status/302/9?Location=";
    // A redirection within the named host is followed, whether it gives a path or a full address.
    EXPECT_FALSE(Fetch(Url(redirection + "/echo")).empty());
    EXPECT_FALSE(Fetch(Url(redirection + Url("/echo"))).empty());
    for (const std::string& other : {Url("/echo", "localhost"), "http://127.0.0.1:" + std::to_string(inside.Port)})
        EXPECT_THROW(Fetch(Url(redirection + other), {.Milliseconds = 5000}), HttpException) << other;
}

// The same client against a server and a proxy that others wrote.
TEST(RealServer, AnswersThroughAProxy) {
    if (!IsInstalled("nginx") || !IsInstalled("tinyproxy")) GTEST_SKIP() << "nginx or tinyproxy is not installed";
    // The process number keeps runs at the same time out of each other's folders.
    const auto folder = std::filesystem::temp_directory_path() / ("nginx-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder / "inner");
    const std::string port = std::to_string(FreePort());
    const int proxyPort = FreePort();
    // The stream is a temporary that closes at the end of the statement, so the file is complete
    // before the server starts. The relative names in it are resolved inside the folder.
    std::ofstream(folder / "conf") << "daemon off; user root; pid pid; error_log error;\n"
                                      "events {}\nhttp { access_log off; client_body_temp_path t1; proxy_temp_path t2;"
                                      " fastcgi_temp_path t3; uwsgi_temp_path t4; scgi_temp_path t5;\n"
                                      "server { listen 127.0.0.1:"
                                   << port << "; root " << folder.string()
                                   << "; location /pieces { ssi on; ssi_types *; }"
                                      " location /connection { return 200 $connection; }"
                                      " location /guarded { auth_basic x; auth_basic_user_file users; } } }";
    std::ofstream(folder / "users") << "me:{PLAIN}secret\n";
    std::ofstream(folder / "inner/index.html") << "inner";
    std::ofstream(folder / "guarded") << "guarded";
    // The server fills in the last part while sending, so it cannot state a length in advance and
    // sends chunks.
    std::ofstream(folder / "pieces") << std::string(50000, 'x') << "<!--#echo var=\"uri\" -->";
    std::ofstream(folder / "proxy") << "Port " << proxyPort << "\nListen 127.0.0.1\nBasicAuth me secret\n";
    const Process server({"nginx", "-p", folder, "-c", folder / "conf", "-e", "error"});
    const Process proxy({"tinyproxy", "-d", "-c", folder / "proxy"});
    // Both programs need time to open their ports; a request before that would be turned away.
    WaitUntilListening(std::stoi(port));
    WaitUntilListening(proxyPort);

    HttpRequestOptions options{.ConnectionGroupName = "real"};
    const auto ask = [&](const std::string& path) {
        options.RequestUri = "http://127.0.0.1:" + port + path;
        return TVkHttpWebRequest(options).GetResponse()->ReadAsString();
    };
    const TQsWebProxy guard{.Address = "127.0.0.1", .Port = proxyPort, .Credentials = {.UserName = "me", .Password = "secret"}};
    // The same questions are asked directly, through a tunnel and through a proxy that fetches.
    for (const auto& [way, fetches] : {std::pair{TQsWebProxy(), false}, {guard, false}, {guard, true}}) {
        options.Proxy = way;
        options.LetsProxyFetch = fetches;
        // The round before has left its login here, and /guarded has to refuse once without one.
        options.Credentials = {};
        EXPECT_EQ(ask("/inner"), "inner");  // the server sends the client on to /inner/
        EXPECT_EQ(ask("/pieces"), std::string(50000, 'x') + "/pieces");
        // The server returns the number of its connection, so equal answers prove that it was
        // reused. A proxy that fetches has its own connections to the server, so nothing is
        // expected there.
        EXPECT_TRUE(fetches || ask("/connection") == ask("/connection"));
        EXPECT_THROW(ask("/guarded"), HttpException);
        options.Credentials = {.UserName = "me", .Password = "secret"};
        EXPECT_EQ(ask("/guarded"), "guarded");
        options.Method = rmHEAD;
        EXPECT_EQ(ask("/inner/"), "");
        options.Method = rmGET;
    }
    // The proxy of the last round is still set. Only its login is taken away, so the refusal comes
    // from the proxy and not from the server.
    options.Proxy.Credentials = {};
    try {
        ask("/inner");
        ADD_FAILURE();
    } catch (const HttpException& refusal) {
        EXPECT_EQ(refusal.StatusCode(), TQsHttpStatusCode::scProxyAuthenticationRequired);
    }
    std::filesystem::remove_all(folder);
}
