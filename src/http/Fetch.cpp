#include "http/Fetch.h"

#include "http/Request.h"

Bytes Fetch(const std::string& url, FetchLimits limits, const TQsWebProxy& proxy, std::stop_token stop,
            const TransportHandlers& handlers) {
    TVkHttpWebRequest request({.RequestUri = url,
                               .Proxy = proxy,
                               .Handlers = handlers,
                               .ReadWriteTimeout = 0,
                               .KeepAlive = false,
                               .MaximumAutomaticReconnections = 0});
    const std::stop_callback stopped(stop, [&] { request.Abort(); });
    const WorkerThread timer([&](std::stop_token done) {
        Event().Wait(limits.Milliseconds, done);
        if (!done.stop_requested()) request.Abort();
    });
    return request.GetResponse()->ReadAsBytes(limits.Size);
}
