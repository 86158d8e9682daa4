#pragma once

#include <span>
#include <string>
#include <string_view>

#include "http/Settings.h"

// "Basic ..." or "Bearer ..."; empty when the credentials are of another kind or there are none.
SecretText MakeAuthorization(const TQsNetworkCredential& credentials);

// "Digest ...", the answer to a "WWW-Authenticate" line: to the first of its challenges that RFC 7616 or its forerunners tell
// how to answer, and with nothing that the challenge does not ask for. Empty when there is none.
// The method and the target are those of the request line; the client nonce is any text that is new each time.
std::string AnswerDigest(std::string_view challenge, const TQsNetworkCredential& credentials, std::string_view method,
                         std::string_view target, std::string_view clientNonce, std::span<const std::byte> body = {});

// Whether the server would take the same login again, but with an answer to this new challenge.
bool IsStaleDigest(std::string_view challenge);
