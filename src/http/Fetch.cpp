#include "http/Fetch.h"

#include "http/Request.h"
#include "runtime/TimeLimit.h"

namespace {

std::string OriginOf(std::string_view url) { return TQsHttpParser::ParseURL(Trim(url)).Origin(); }

}  // namespace

Bytes Fetch(const std::string& url, FetchLimits limits, const TProxyOptions& proxy, std::stop_token stop,
            const TransportHandlers& handlers) {
    TVkHttpWebRequest request({.RequestUri = url,
                               .Proxy = ToWebProxy(proxy),
                               .Handlers = handlers,
                               .ReadWriteTimeout = 0,
                               .KeepAlive = false,
                               .MaximumAutomaticReconnections = 0,
                               .BeforeSendRequest = [origin = OriginOf(url)](const HttpRequestOptions& options) {
                                   if (OriginOf(options.RequestUri) == origin) return;
                                   throw HttpException("The address leads to another host");
                               }});
    const TimeLimit limit{Deadline(limits.Milliseconds)};
    return request.GetResponse(std::move(stop))->ReadAsBytes(limits.Size);
}
