#pragma once

#include <functional>
#include <iosfwd>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "http/Connection.h"
#include "http/Settings.h"
#include "http/Status.h"
#include "http/Text.h"

enum class TQsRequestMethod { rmGET, rmHEAD, rmOPTIONS, rmPOST, rmPUT, rmDELETE, rmTRACE, rmCONNECT, rmPATCH };

// A connection while a request uses it. In the end it goes back to its pool, or is closed when it is not fit for that.
struct HttpExchange {
    ~HttpExchange() {
        onStop_.clear();
        if (IsReusable && !IsCutShort) Lease.GiveBack();
    }

    void AbortOn(std::stop_token stop) {
        onStop_.emplace_back(std::move(stop), [this] { Abort(); });
    }
    // From any thread.
    void Abort() {
        std::lock_guard guard(lock_);
        IsAborted = true;
        if (Lease.Connection) Lease.Connection->Shutdown();
    }
    std::shared_ptr<TQsSecureConnection> Take() {
        std::lock_guard guard(lock_);
        return std::move(Lease.Connection);
    }

    TQsConnectionPoolManager::Lease Lease;
    bool IsReusable = false;  // the answer has been read to its end
    bool IsProxied = false;   // by a proxy that reads the request
    bool IsCutShort = false;  // the server still waits for the rest of the request
    std::atomic<bool> IsAborted = false;

private:
    std::mutex lock_;
    std::list<std::stop_callback<std::function<void()>>> onStop_;
};

// The answer to a request. The head has been read; the body comes from the connection as it is asked for.
class TVkHttpWebResponse {
public:
    // Reads the head.
    TVkHttpWebResponse(std::shared_ptr<HttpExchange> exchange, TQsRequestMethod method);
    ~TVkHttpWebResponse();  // reads what little is left of the body, so that the connection can be used again
    TVkHttpWebResponse(const TVkHttpWebResponse&) = delete;
    TVkHttpWebResponse& operator=(const TVkHttpWebResponse&) = delete;

    TQsHttpStatusCode StatusCode() const { return ToStatusCode(RawStatusCode); }
    const std::string& GetHeader(std::string_view name) const;  // or raises
    std::string FindHeader(std::string_view name) const;        // empty when there is none
    std::string ContentEncoding() const { return FindHeader("Content-Encoding"); }
    std::string ContentType() const { return FindHeader("Content-Type"); }
    std::string Server() const { return FindHeader("Server"); }
    DateTime LastModified() const { return HttpDateStrToDateTime(FindHeader("Last-Modified")); }
    bool GetIsSecure() const { return exchange_ && connection().GetIsSecure(); }
    // For the options of a later request to this server; nullptr without TLS.
    std::shared_ptr<const TQsSSLSessionInfo> GetSessionInfo() const { return sessionInfo_; }

    // At least one byte of the body; 0 only at its end. A body that is cut short raises.
    std::size_t ReadBuffer(std::span<std::byte> to);
    Bytes ReadUpTo(std::size_t size);  // fewer bytes only at the end
    // What is left of the body. A rest that is longer than the limit raises: give one for servers that are not trusted.
    Bytes ReadAsBytes(std::size_t sizeLimit = SIZE_MAX);
    std::string ReadAsString(std::size_t sizeLimit = SIZE_MAX);
    std::int64_t ReadToStream(std::ostream& stream);
    bool WaitForData(int milliseconds);  // true also at the end
    void Abort();                        // from any thread: a blocked read fails

    // After a switch to another protocol (status 101): the connection, with what has been read ahead in its buffer.
    std::shared_ptr<TQsSecureConnection> TakeConnection();

    const TQsRequestMethod Method;
    TQsVersion ProtocolVersion;
    int RawStatusCode = 0;
    std::string StatusDescription;
    std::string ResponseUri;           // after redirections
    NameValues Headers;                // with the trailing ones, once the body has been read
    std::vector<std::string> Cookies;  // name=value
    std::string Location;
    std::string WWWAuthenticate;
    int RetryAfter = 0;               // seconds
    std::int64_t ContentLength = -1;  // also to rmHEAD; -1: not known
    std::int64_t BytesRead = 0;
    std::function<bool(std::int64_t total, std::int64_t current)> OnProgress;  // false ends the reading

private:
    enum class Framing { None, Counted, Chunked, UntilClosed };

    TQsSecureConnection& connection() const { return *exchange_->Lease.Connection; }
    [[noreturn]] void Fail(const char* reason);
    std::string ReadHeadLine();
    void ReadStatusLine();
    void ReadHeaders();
    bool HasToken(std::string_view header, std::string_view token) const;
    Framing FindFraming();
    std::size_t ReadBody(std::span<std::byte> to);
    void CheckAborted() const;
    void BeginChunk();
    void EndChunk();
    void EndBody();
    void Drain();

    std::shared_ptr<HttpExchange> exchange_;
    std::shared_ptr<const TQsSSLSessionInfo> sessionInfo_;
    Framing framing_ = Framing::None;
    std::int64_t left_ = 0;  // of the counted body, or of the chunk
    std::size_t headSize_ = 0;
};
