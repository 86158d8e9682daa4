#pragma once

#include <string>

#include "runtime/Error.h"

// The answers of a web server; some have two names.
enum class TQsHttpStatusCode {
    scUnknown = 0,
    scContinue = 100,
    scSwitchingProtocols = 101,
    scProcessing = 102,
    scEarlyHints = 103,
    scOK = 200,
    scCreated = 201,
    scAccepted = 202,
    scNonAuthoritativeInformation = 203,
    scNoContent = 204,
    scResetContent = 205,
    scPartialContent = 206,
    scMultiStatus = 207,
    scAlreadyReported = 208,
    scIMUsed = 226,
    scMultipleChoices = 300,
    scMovedPermanently = 301,
    scFound = 302,
    scRedirect = 302,
    scRedirectMethod = 303,
    scSeeOther = 303,
    scNotModified = 304,
    scUseProxy = 305,
    scUnused = 306,
    scRedirectKeepVerb = 307,
    scTemporaryRedirect = 307,
    scPermanentRedirect = 308,
    scBadRequest = 400,
    scUnauthorized = 401,
    scPaymentRequired = 402,
    scForbidden = 403,
    scNotFound = 404,
    scMethodNotAllowed = 405,
    scNotAcceptable = 406,
    scProxyAuthenticationRequired = 407,
    scRequestTimeout = 408,
    scConflict = 409,
    scGone = 410,
    scLengthRequired = 411,
    scPreconditionFailed = 412,
    scRequestEntityTooLarge = 413,
    scRequestUriTooLong = 414,
    scUnsupportedMediaType = 415,
    scRequestedRangeNotSatisfiable = 416,
    scExpectationFailed = 417,
    scMisdirectedRequest = 421,
    scUnprocessableEntity = 422,
    scLocked = 423,
    scFailedDependency = 424,
    scUpgradeRequired = 426,
    scPreconditionRequired = 428,
    scTooManyRequests = 429,
    scRequestHeaderFieldsTooLarge = 431,
    scUnavailableForLegalReasons = 451,
    scInternalServerError = 500,
    scNotImplemented = 501,
    scBadGateway = 502,
    scServiceUnavailable = 503,
    scGatewayTimeout = 504,
    scHttpVersionNotSupported = 505,
    scVariantAlsoNegotiates = 506,
    scInsufficientStorage = 507,
    scLoopDetected = 508,
    scNotExtended = 510,
    scNetworkAuthenticationRequired = 511,
};

TQsHttpStatusCode ToStatusCode(int number);  // scUnknown when it has no name
// For servers that send the number alone.
std::string ReasonPhrase(int number);

// An answer that is no success, or that breaks the protocol; then the status is 0.
class HttpException : public Exception {
public:
    explicit HttpException(const std::string& message, int status = 0, std::string serverMessage = {})
        : Exception(message), RawStatusCode(status), ServerMessage(std::move(serverMessage)) {}

    TQsHttpStatusCode StatusCode() const { return ToStatusCode(RawStatusCode); }

    int RawStatusCode;
    std::string ServerMessage;  // the page that came with the error
};
