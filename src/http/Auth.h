#pragma once

#include <string>
#include <string_view>

#include "http/Settings.h"

// "Basic ..." or "Bearer ..."; empty when the credentials are of another kind or incomplete.
SecretText MakeAuthorization(const TQsNetworkCredential& credentials);

// "Digest ...", the answer to a challenge of RFC 7616. Empty when the challenge is of another kind.
// The method and the target are those of the request line; the client nonce is any text that is new each time.
std::string AnswerDigest(std::string_view challenge, const TQsNetworkCredential& credentials, std::string_view method,
                         std::string_view target, std::string_view clientNonce);
