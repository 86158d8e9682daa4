#include "http/Response.h"

#include <fmt/printf.h>

#include <algorithm>
#include <charconv>

#include "runtime/Number.h"

namespace {

constexpr std::size_t maxHeadSize = 256 * 1024;
constexpr std::int64_t maxDrainSize = 64 * 1024;
constexpr int drainTime = 100;  // milliseconds
constexpr std::size_t blockSize = 32768;

constexpr auto invalidMessage = "Protocol error: message is invalid";
constexpr auto invalidLength = "Protocol error: message length is invalid";

}  // namespace

TVkHttpWebResponse::TVkHttpWebResponse(std::shared_ptr<HttpExchange> exchange, TQsRequestMethod method)
    : Method(method), exchange_(std::move(exchange)) {
    do {
        ReadStatusLine();
        ReadHeaders();
    } while (RawStatusCode / 100 == 1 && RawStatusCode != 101);  // the real answer follows

    sessionInfo_ = connection().GetSessionInfo();  // TLS 1.3 hands out its tickets behind the handshake

    for (const auto& [name, value] : Headers) {
        if (EqualsNoCase(name, "Set-Cookie")) Cookies.emplace_back(Trim(std::string_view(value).substr(0, value.find(';'))));
    }
    Location = FindHeader("Location");
    WWWAuthenticate = FindHeader("WWW-Authenticate");
    RetryAfter = TryParseDecimal<int>(FindHeader("Retry-After")).value_or(0);
    framing_ = FindFraming();
    if (framing_ == Framing::UntilClosed) left_ = INT64_MAX;
    if (framing_ == Framing::None || (framing_ == Framing::Counted && left_ == 0)) EndBody();
}

TVkHttpWebResponse::~TVkHttpWebResponse() {
    try {
        Drain();
    } catch (const std::exception&) {
        // Then the connection is closed.
    }
}

// Where the next response begins is not known any more.
void TVkHttpWebResponse::Fail(const char* reason) {
    connection().Close();
    throw HttpException(reason);
}

// The head

std::string TVkHttpWebResponse::ReadHeadLine() {
    std::string line = connection().ReadLine();
    headSize_ += line.size() + 2;
    if (headSize_ > maxHeadSize) Fail("The header of the response is too large");
    return line;
}

// HTTP/1.1 404 Not Found
void TVkHttpWebResponse::ReadStatusLine() {
    const std::string line = ReadHeadLine();
    std::string_view rest = line;
    if (!StartsWithNoCase(rest, "HTTP/")) Fail("Unknown protocol");
    rest.remove_prefix(5);
    ProtocolVersion = TQsVersion::Parse(FetchToken(rest, " "));
    RawStatusCode = TryParseDecimal<std::uint16_t>(FetchToken(rest, " ")).value_or(0);
    if (RawStatusCode < 100) Fail(invalidMessage);
    StatusDescription = Trim(rest).empty() ? ReasonPhrase(RawStatusCode) : std::string(Trim(rest));
    Headers.clear();
}

void TVkHttpWebResponse::ReadHeaders() {
    for (std::string line; line = ReadHeadLine(), !Trim(line).empty();) {
        Headers.push_back(TQsHttpParser::ParseHeaderLine(Trim(line)));
    }
}

std::string TVkHttpWebResponse::FindHeader(std::string_view name) const {
    const std::string* value = FindValue(Headers, name);
    return value ? *value : std::string();
}

const std::string& TVkHttpWebResponse::GetHeader(std::string_view name) const {
    const std::string* value = FindValue(Headers, name);
    if (!value) throw Exception(fmt::sprintf("\"%s\" header field is not found", std::string(name)));
    return *value;
}

bool TVkHttpWebResponse::HasToken(std::string_view header, std::string_view token) const {
    return std::ranges::any_of(Headers, [&](const auto& field) {
        return EqualsNoCase(field.first, header) && TQsHttpParser::ContainsToken(token, field.second);
    });
}

// How the end of the body is found. An answer without one may still tell how long it would be.
TVkHttpWebResponse::Framing TVkHttpWebResponse::FindFraming() {
    const bool isTunnel = Method == TQsRequestMethod::rmCONNECT && RawStatusCode / 100 == 2;
    if (isTunnel || RawStatusCode == 101 || RawStatusCode == 204) return Framing::None;  // whatever the header says
    const bool hasBody = Method != TQsRequestMethod::rmHEAD && RawStatusCode != 304;
    if (FindValue(Headers, "Transfer-Encoding")) {
        if (!hasBody) return Framing::None;
        return HasToken("Transfer-Encoding", "chunked") ? Framing::Chunked : Framing::UntilClosed;
    }
    for (const auto& [name, value] : Headers) {
        if (!EqualsNoCase(name, "Content-Length")) continue;
        const auto length = TryParseDecimal<std::int64_t>(value).value_or(-1);
        if (length < 0 || (ContentLength >= 0 && length != ContentLength)) Fail(invalidLength);
        ContentLength = left_ = length;
    }
    if (!hasBody) return Framing::None;
    return ContentLength < 0 ? Framing::UntilClosed : Framing::Counted;
}

// The body

std::size_t TVkHttpWebResponse::ReadBuffer(std::span<std::byte> to) {
    try {
        return ReadBody(to);
    } catch (const Exception&) {
        CheckAborted();
        throw;
    }
}

std::size_t TVkHttpWebResponse::ReadBody(std::span<std::byte> to) {
    if (framing_ == Framing::Chunked && left_ == 0) BeginChunk();
    if (framing_ == Framing::None || to.empty()) return 0;

    const std::size_t count = connection().ReadNoWait(to.first(std::min<std::uint64_t>(to.size(), left_)));
    if (count == 0) {
        CheckAborted();
        if (framing_ != Framing::UntilClosed) Fail(invalidLength);
        framing_ = Framing::None;  // the connection has ended
        return 0;
    }
    BytesRead += count;
    left_ -= count;
    if (left_ == 0) framing_ == Framing::Chunked ? EndChunk() : EndBody();
    if (OnProgress && !OnProgress(ContentLength, BytesRead)) throw OperationCanceledException("Data reading canceled");
    return count;
}

// To abort the reading looks like the end of the stream, or like a failure.
void TVkHttpWebResponse::CheckAborted() const {
    if (exchange_->IsAborted) throw OperationCanceledException("Operation canceled");
}

void TVkHttpWebResponse::BeginChunk() {
    const std::string line = connection().ReadLine();
    const std::string_view size = Trim(std::string_view(line).substr(0, line.find(';')));
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(size.data(), size.data() + size.size(), value, 16);
    if (error != std::errc() || end != size.data() + size.size() || value > INT64_MAX) Fail(invalidMessage);
    left_ = static_cast<std::int64_t>(value);
    if (left_ == 0) {
        ReadHeaders();
        EndBody();
    }
}

void TVkHttpWebResponse::EndChunk() {
    for (const char expected : {'\r', '\n'}) {
        std::byte found[1];
        if (connection().ReadNoWait(found) == 0) Fail(invalidLength);
        if (found[0] != std::byte(expected)) Fail(invalidMessage);
    }
}

void TVkHttpWebResponse::EndBody() {
    framing_ = Framing::None;
    // Some proxies speak for the version of the server, and close without a word.
    const bool staysOpen = ProtocolVersion < TQsVersion{1, 1} || exchange_->IsProxied ? HasToken("Connection", "keep-alive")
                                                                                      : !HasToken("Connection", "close");
    exchange_->IsReusable = staysOpen && RawStatusCode != 101 && Method != TQsRequestMethod::rmCONNECT;
}

Bytes TVkHttpWebResponse::ReadUpTo(std::size_t size) {
    Bytes body;
    for (std::size_t done = 0;;) {
        if (body.size() - done < blockSize / 4) body.resize(std::min(size, std::max(done * 2, done + blockSize)));
        const std::size_t count = ReadBuffer(std::span(body).subspan(done));
        done += count;
        if (count == 0 || done == size) {
            body.resize(done);
            return body;
        }
    }
}

Bytes TVkHttpWebResponse::ReadAsBytes(std::size_t sizeLimit) {
    Bytes body = ReadUpTo(sizeLimit);
    std::byte more[1];
    if (body.size() == sizeLimit && ReadBuffer(more) > 0) Fail("The response is too large");
    return body;
}

std::string TVkHttpWebResponse::ReadAsString(std::size_t sizeLimit) { return std::string(AsText(ReadAsBytes(sizeLimit))); }

std::int64_t TVkHttpWebResponse::ReadToStream(std::ostream& stream) {
    const std::int64_t before = BytesRead;
    Bytes block(blockSize);
    while (const std::size_t count = ReadBuffer(block)) {
        WriteToStream(stream, AsText(block).substr(0, count));
    }
    return BytesRead - before;
}

bool TVkHttpWebResponse::WaitForData(int milliseconds) {
    return framing_ == Framing::None || connection().WaitForData(milliseconds);
}

void TVkHttpWebResponse::Abort() {
    if (exchange_) exchange_->Abort();
}

void TVkHttpWebResponse::Drain() {
    if (framing_ == Framing::None || !exchange_->Lease) return;
    Bytes block(4096);
    std::int64_t drained = 0;
    const Deadline deadline(drainTime);
    connection().SetTimeout(1);  // for a line that has only begun
    while (framing_ == Framing::Counted || framing_ == Framing::Chunked) {
        if (drained + left_ > maxDrainSize || !WaitForData(deadline.Left())) return;
        drained += ReadBuffer(block);
    }
}

std::shared_ptr<TQsSecureConnection> TVkHttpWebResponse::TakeConnection() {
    auto connection = exchange_->Take();
    exchange_.reset();
    return connection;
}
