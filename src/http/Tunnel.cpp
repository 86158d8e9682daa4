#include "http/Tunnel.h"

#include <fmt/printf.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "crypto/Random.h"
#include "http/Request.h"
#include "net/IOHandler.h"
#include "net/Socket.h"
#include "runtime/Number.h"
#include "runtime/TimeLimit.h"

// The script opens a connection to the server and keeps it. Each request names an action:
//
//     c  opens the connection; the answer may come at once, or when the tunnel ends
//     t  tells when it is open: the number of the tunnel, and after how many seconds without a request it ends
//     w  sends the body to the server           r  gives what has come from the server, nothing if need be
//     s  tells whether there is something       l  keeps the tunnel alive            x  closes it
//
// Answers begin with "OK:", or with "ER:" and a reason. "ER:" to r is the end of the stream, to s it means not yet.

namespace {

constexpr std::size_t maxWriteSize = 2097152;
constexpr std::size_t maxAnswerSize = 1024;            // of replies without data: a few numbers, or what went wrong
constexpr std::size_t maxBlockSize = 4 * 1024 * 1024;  // data are taken out of their reply as they are used
constexpr std::size_t minBufferSize = 64 * 1024;       // so much is taken on the way to a server, even if it reads nothing
constexpr int connectAttempts = 3;
constexpr int longestPause = 50;  // milliseconds between questions that get no data
constexpr std::chrono::seconds stuckTime{1};

// What the script said after "ER:".
class ScriptException : public HttpException {
public:
    using HttpException::HttpException;
};

// A reply that has begun with "OK:".
class ScriptReply {
public:
    ScriptReply(HttpRequestOptions options, std::stop_token stop)
        : request_(std::move(options)), response_(request_.GetResponse(std::move(stop))) {
        // A redirection may have made a GET of it, without the body.
        if (response_->Method != request_.Options().Method) throw HttpException("The web server has sent the data elsewhere");
        const std::string flag(AsText(Read(3)));
        if (flag.size() < 3) throw HttpException("Invalid script response. Failed to read success flag");
        if (EqualsNoCase(flag, "OK:")) return;
        const std::string reason(AsText(Read(maxAnswerSize)));
        if (!EqualsNoCase(flag, "ER:")) throw HttpException("HTTP script unknown error: " + flag + reason);
        throw ScriptException(reason.empty() ? "HTTP script reported error" : reason, 0, reason);
    }

    Bytes Read(std::size_t size) { return response_->ReadUpTo(size); }  // fewer bytes only at the end
    const std::string& Address() const { return response_->ResponseUri; }

private:
    TVkHttpWebRequest request_;
    const std::unique_ptr<TVkHttpWebResponse> response_;
};

// Asks the script. Requests may run side by side.
class TunnelScript {
public:
    explicit TunnelScript(const TransportPlan& plan) {
        const THttpOptions& http = plan.HttpOptions;
        url_ = Trim(http.Url);
        if (!url_.ends_with('/') && !url_.ends_with(".php")) url_ += '/';
        const HttpUrl url = TQsHttpParser::ParseURL(url_);
        target_ = fmt::sprintf("&s=%s&p=%d&id=%s", TQsHttpParser::UrlEncode(plan.Host), plan.Port, MakeSessionId());
        options_ = {.ContentType = "application/octet-stream",
                    .CachePolicy = TQsRequestCacheLevel::clNoCacheNoStore,
                    .Credentials = {.AuthenticationType = http.AuthenticationType == THttpAuthenticationType::atBasic
                                                              ? TQsWebAuthenticationType::watBasic
                                                              : TQsWebAuthenticationType::watBearerToken,
                                    .UserName = http.Username,
                                    .Password = http.Password,
                                    .Token = http.Token},
                    .Proxy = ToWebProxy(plan.ProxyOptions),
                    .IPVersion = plan.IPVersion,
                    .SSLOptions = {.IgnoreServerCertificateValidity = http.TrustServerCertificate,
                                   .IgnoreServerCertificateConstraints = http.TrustServerCertificate,
                                   .TrustServerCertificate = http.TrustServerCertificate},
                    .Handlers = {.Tls = plan.Handlers.Tls},  // the other options are for the database
                    .ConnectionGroupName = "HTTP tunnel",
                    .MaximumConnections = INT_MAX,        // each tunnel that waits for data has one
                    .MaximumAutomaticReconnections = 0};  // the script may have done its work: nothing is sent twice
        auto& login = options_.Credentials;               // also when the script has moved
        if (url.HasLogin()) std::tie(login.UserName, login.Password) = std::tie(url.User, url.Password);
    }

    int Port = 0;  // the number of the tunnel
    bool LetsProxyFetch = false;

    HttpRequestOptions MakeRequest(char action, int timeout) const {
        const bool isOpening = action == 'c' || action == 't';
        HttpRequestOptions request = options_;
        request.RequestUri = fmt::sprintf("%s?a=%c%s&port=%d", url_, action, isOpening ? target_ : "", Port);
        request.ReadWriteTimeout = timeout;
        request.LetsProxyFetch = LetsProxyFetch;
        return request;
    }

    // What follows the "OK:".
    Bytes Ask(char action, int timeout, std::stop_token stop, std::span<const std::byte> body = {}) const {
        HttpRequestOptions options = MakeRequest(action, timeout);
        if (action == 'w') {
            options.Method = TQsRequestMethod::rmPOST;
            options.Body = ToBytes(body);
        }
        return ScriptReply(std::move(options), std::move(stop)).Read(maxAnswerSize);
    }

    // Redirections have led there. What follows goes there at once: data that are sent do not follow a redirection, and the login
    // is for the host that it was given for.
    void MoveTo(const std::string& address) {
        if (TQsHttpParser::ParseURL(address).Origin() != TQsHttpParser::ParseURL(url_).Origin()) options_.Credentials = {};
        url_ = address.substr(0, address.find('?'));
    }

private:
    // Whoever knows the id can use the tunnel.
    static std::string MakeSessionId() {
        std::array<std::uint32_t, 2> numbers;
        DefaultRandom().Random(std::as_writable_bytes(std::span(numbers)));
        return fmt::sprintf("%d_%d", numbers[0] % 1000000, numbers[1] % 1000000);
    }

    std::string url_;
    std::string target_;
    HttpRequestOptions options_;
};

// The open tunnel. Its owner writes; a thread asks for data while somebody waits for them, so that neither a signal nor a
// time-out in the owner's thread loses a reply that is on its way. Another one keeps the tunnel alive.
class Tunnel {
public:
    Tunnel(TunnelScript script, int keepAliveTime)
        : script_(std::move(script)),
          keeper_([this, keepAliveTime](std::stop_token stop) { KeepAlive(keepAliveTime, stop); }),
          receiver_([this](std::stop_token) { Receive(); }) {}

    ~Tunnel() {
        Shutdown();
        keeper_.reset();
        receiver_.reset();
        try {
            script_.Ask('x', 1, {});
        } catch (const std::exception&) {
            // Then the script finds out by itself.
        }
    }

    void Shutdown() {
        ending_.request_stop();
        std::lock_guard lock(mutex_);
        hasEnded_ = true;
        changed_.notify_all();
    }

    std::size_t Read(std::span<std::byte> to, const Deadline& deadline) {
        std::unique_lock lock(mutex_);
        if (!Await(lock, readers_, deadline, [this] { return HasData() || IsOver(); })) {
            RaiseSocketError("Error on data reading from the connection", EAGAIN);
        }
        if (!HasData()) {
            if (failure_) std::rethrow_exception(failure_);
            return 0;
        }
        const std::size_t count = std::min(to.size(), received_.size() - position_);
        std::copy_n(received_.begin() + position_, count, to.begin());
        position_ += count;
        return count;
    }

    bool WaitForData(const Deadline& deadline) {
        std::unique_lock lock(mutex_);
        const auto isDone = [this] { return HasData() || isAnnounced_ || IsOver(); };
        return deadline.Left() == 0 ? isDone() : Await(lock, watchers_, deadline, isDone);
    }

    std::size_t Write(std::span<const std::byte> from, int timeout) {
        for (auto rest = from; !rest.empty();) {
            const auto block = rest.first(std::min(rest.size(), maxWriteSize));
            written_ += block.size();
            SetWriting(true);
            try {
                script_.Ask('w', timeout, ending_.get_token(), block);
            } catch (...) {
                Fail(std::current_exception());  // nobody knows what has arrived
                throw;
            }
            SetWriting(false);
            rest = rest.subspan(block.size());
        }
        return from.size();
    }

private:
    using Clock = std::chrono::steady_clock;

    bool HasData() const { return position_ < received_.size(); }
    bool IsOver() const { return hasEnded_ || failure_; }

    template <class Predicate>
    bool Await(std::unique_lock<std::mutex>& lock, std::atomic<int>& waiting, const Deadline& deadline, Predicate isDone) {
        const Counted oneMore(waiting);
        changed_.notify_all();
        return WaitUntil(changed_, lock, deadline, isDone);
    }

    void Fail(std::exception_ptr failure) {
        std::lock_guard lock(mutex_);
        if (!failure_) failure_ = std::move(failure);
        changed_.notify_all();
    }

    void SetWriting(bool isWriting) {
        std::lock_guard lock(mutex_);
        if (isWriting && failure_) std::rethrow_exception(failure_);
        stuckFrom_ = isWriting && written_ > minBufferSize ? Clock::now() + stuckTime : Clock::time_point::max();
        lastUse_ = Clock::now();
        changed_.notify_all();
    }

    // A server that nobody listens to stops reading, too: then what it has to say is taken in while the write goes on.
    bool IsWriteStuck() const { return Clock::now() >= stuckFrom_; }

    void Receive() {
        int pause = 0;
        std::unique_lock lock(mutex_);
        while (!IsOver()) {
            const bool isWanted = ((readers_ > 0 || reply_) && !HasData()) || IsWriteStuck();
            if (!isWanted && (watchers_ == 0 || HasData() || isAnnounced_)) {
                changed_.wait_until(lock, stuckFrom_);
                continue;
            }
            lock.unlock();
            const bool hasNews = isWanted ? ReceiveData() : AskForNews();
            lock.lock();
            lastUse_ = Clock::now();
            changed_.notify_all();
            pause = hasNews ? 0 : std::min(pause * 2 + 1, longestPause);
            if (!hasNews) changed_.wait_for(lock, std::chrono::milliseconds(pause), [this] { return IsOver(); });
        }
    }

    // The next data, from the reply that still has some or from a new one.
    bool ReceiveData() {
        try {
            if (!reply_) reply_.emplace(script_.MakeRequest('r', 0), ending_.get_token());
            Bytes block = reply_->Read(maxBlockSize);
            if (block.size() < maxBlockSize) reply_.reset();
            std::lock_guard lock(mutex_);
            isAnnounced_ = false;
            if (HasData()) {
                received_.insert(received_.end(), block.begin(), block.end());
            } else {
                received_ = std::move(block);
                position_ = 0;
            }
            return HasData();
        } catch (const ScriptException& end) {
            if (!end.ServerMessage.empty()) Fail(std::make_exception_ptr(SocketException(end.what(), ECONNRESET)));
            std::lock_guard lock(mutex_);
            hasEnded_ = true;
        } catch (...) {
            Fail(std::current_exception());
        }
        return false;
    }

    // One question that gets lost does no harm.
    bool Confirms(char action, int timeout, int& failures) {
        constexpr int patience = 3;
        try {
            script_.Ask(action, timeout, ending_.get_token());
            failures = 0;
            return true;
        } catch (const ScriptException&) {
            failures = 0;
            if (action == 'l') Fail(std::current_exception());
        } catch (...) {
            if (++failures == patience) Fail(std::current_exception());
        }
        return false;
    }

    bool AskForNews() {
        if (!Confirms('s', 15, failedQuestions_)) return false;
        std::lock_guard lock(mutex_);
        return isAnnounced_ = true;
    }

    void KeepAlive(int interval, std::stop_token stop) {
        const std::chrono::milliseconds limit(interval), step(interval / 10);
        int failures = 0;
        while (!stop.stop_requested()) {
            if (std::unique_lock lock(mutex_); Clock::now() - lastUse_ + step >= limit) {
                lock.unlock();
                if (Confirms('l', 30, failures)) {
                    lock.lock();
                    lastUse_ = Clock::now();
                }
            }
            Event().Wait(static_cast<int>(step.count()), stop);
        }
    }

    const TunnelScript script_;
    std::stop_source ending_;           // aborts the requests under way
    std::size_t written_ = 0;           // for the thread that writes
    std::optional<ScriptReply> reply_;  // for the thread that receives: there is more to come

    std::mutex mutex_;  // the members below
    std::condition_variable changed_;
    Bytes received_;
    std::size_t position_ = 0;  // what comes before has been read
    bool isAnnounced_ = false;  // the script has data that were not asked for yet
    bool hasEnded_ = false;
    std::exception_ptr failure_;
    // For a write of what does not fit into the buffers on the way.
    Clock::time_point stuckFrom_ = Clock::time_point::max();
    Clock::time_point lastUse_ = Clock::now();
    std::atomic<int> readers_ = 0;
    std::atomic<int> watchers_ = 0;
    int failedQuestions_ = 0;

    std::optional<WorkerThread> keeper_;
    std::optional<WorkerThread> receiver_;  // the last one: it ends by Shutdown only
};

// The number of the tunnel and the seconds it lives without a request, a line each.
int ParseReadyReply(std::string_view reply, int timeout, int& port) {
    const auto takeNumber = [&] {
        const bool isLine = reply.find('\n') != reply.npos;
        const auto number = TryParseDecimal<int>(Trim(FetchToken(reply, "\n")));
        if (!isLine || !number) throw HttpException("Invalid HTTP script response on connection");
        return *number;
    };
    port = takeNumber();
    const int lifeTime = takeNumber(), reserve = timeout < 1 ? 7 : timeout;
    const int seconds = 2LL * reserve < lifeTime ? lifeTime - reserve : lifeTime / 2;
    return std::clamp(seconds, 1, INT_MAX / 1000) * 1000;
}

// One attempt. `reason` tells why there is no tunnel.
std::unique_ptr<Tunnel> TryOpen(TunnelScript script, int timeout, const Deadline& deadline, std::stop_token stop,
                                std::string& reason) {
    Event isSent;
    std::string answer;
    HttpRequestOptions options = script.MakeRequest('c', timeout > 0 ? timeout : 30);
    options.ConnectionGroupName.clear();  // the script may answer only when the tunnel ends
    options.OnConnected = [&] { isSent.Set(); };
    const WorkerThread opener([&](std::stop_token end) {
        try {
            ScriptReply(std::move(options), std::move(end)).Read(maxAnswerSize);
        } catch (const std::exception& failure) {
            answer = failure.what();
        }
    });

    isSent.Wait(deadline.Left(), stop);
    for (int pause = 1; deadline.Left() != 0 && !stop.stop_requested(); pause = std::min(pause * 2, longestPause)) {
        const bool isAnswered = opener.IsFinished();
        try {
            const int left = deadline.Left() < 0 ? 30 : deadline.Left() / 1000 + 1;
            ScriptReply reply(script.MakeRequest('t', left), stop);
            const int keepAliveTime = ParseReadyReply(AsText(reply.Read(maxAnswerSize)), timeout, script.Port);
            script.MoveTo(reply.Address());
            return std::make_unique<Tunnel>(std::move(script), keepAliveTime);
        } catch (const HttpException& failure) {
            reason = failure.what();
        } catch (const SocketException& failure) {
            reason = failure.what();
        }
        if (isAnswered) {
            if (!answer.empty()) reason = answer;
            break;
        }
        Event().Wait(pause, stop);
    }
    return nullptr;
}

std::unique_ptr<Tunnel> OpenTunnel(const TransportPlan& plan, std::stop_token stop) {
    TunnelScript script(plan);
    const Deadline deadline = AfterSeconds(plan.Timeout);
    const TimeLimit limit(deadline);  // however slowly the script answers
    std::string reason;
    for (int i = 0; i < connectAttempts; ++i) {
        try {
            if (auto tunnel = TryOpen(script, plan.Timeout, deadline, stop, reason)) return tunnel;
            // A proxy that opens the way once is much faster than one that passes on each request. Many do only the latter.
            script.LetsProxyFetch = true;
        } catch (const OperationCanceledException&) {
            if (!stop.stop_requested()) throw;
        }
        if (stop.stop_requested()) throw SocketException("Socket was aborted", ECANCELED);
    }
    throw SocketException("Cannot establish HTTP connection" + (reason.empty() ? "" : ": " + reason), 0);
}

class TVkVioHttp final : public TVkIOHandle {
public:
    TVkVioHttp(const TransportPlan& plan, std::stop_token stop) : tunnel_(OpenTunnel(plan, stop)), timeout_(plan.Timeout) {}

    void Shutdown() override { (*tunnel_)->Shutdown(); }
    std::size_t ReadNoWait(std::span<std::byte> to) override { return (*tunnel_)->Read(to, AfterSeconds(timeout_)); }
    std::size_t Write(std::span<const std::byte> from) override { return (*tunnel_)->Write(from, timeout_); }
    bool WaitForData(int milliseconds) override { return (*tunnel_)->WaitForData(Deadline(milliseconds)); }
    int GetTimeout() const override { return timeout_; }
    void SetTimeout(int seconds) override { timeout_ = seconds; }

private:
    LeftToParent<std::unique_ptr<Tunnel>> tunnel_;
    std::atomic<int> timeout_;  // seconds, 0: none
};

}  // namespace

std::unique_ptr<TVkVio> MakeHttpTunnel(const TransportPlan& plan) {
    return std::make_unique<TVkVioHandler>(plan,
                                           [](const auto& way, auto stop) { return std::make_unique<TVkVioHttp>(way, stop); });
}
