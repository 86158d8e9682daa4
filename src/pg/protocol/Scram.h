#pragma once

#include <span>
#include <string>
#include <string_view>

#include "runtime/Bytes.h"

// The client's side of a SCRAM-SHA-256 exchange (RFC 5802, RFC 7677). The user name is left to the start-up message.
// Every doubt about the server raises "Authentication failed".
class ScramClient {
public:
    static std::string NewNonce();  // 24 hex digits
    [[noreturn]] static void RaiseFailed();

    // The binding is the hash of the server's certificate; empty for plain SCRAM-SHA-256.
    ScramClient(std::string_view password, std::string nonce, std::span<const std::byte> binding = {});

    std::string ClientFirst() const { return gs2Header_ + clientFirstBare_; }
    std::string ClientFinal(std::string_view serverFirst);
    void CheckServerFinal(std::string_view serverFinal) const;

private:
    std::string_view password_;
    std::string nonce_;
    std::string gs2Header_;
    std::string clientFirstBare_;
    std::string binding_;  // as it travels, in Base64
    std::string serverSignature_;
};
