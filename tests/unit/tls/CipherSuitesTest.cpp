/*
 * Checks that cipher suites are found by short and by standard names, whatever the case and with
 * hyphens for underscores.
 */
#include "tls/CipherSuites.h"

#include <gtest/gtest.h>

using enum TQsSSLCipherAlgorithm;

TEST(CipherSuites, AreFoundByName) {
    constexpr std::pair<std::string_view, TQsSSLCipherAlgorithm> rows[] = {
        {"ECDHE_RSA_AES_128_GCM_SHA256", caECDHE_RSA_AES_128_GCM_SHA256},
        {"TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", caECDHE_RSA_AES_128_GCM_SHA256},
        {"tls-rsa-with-aes-256-cbc-sha", caRSA_AES_256_CBC_SHA},
        {"AES_128_GCM_SHA256", caAES_128_GCM_SHA256},
    };
    for (const auto& [name, suite] : rows) EXPECT_EQ(TCipherSuites::CipherSuiteByName(name), suite) << name;
    EXPECT_EQ(TCipherSuites::Find(caAnon_AES_128_CBC_SHA)->Name, std::string_view("ANON_AES_128_CBC_SHA"));
    // Near misses are refused: SHA1 is not taken for the SHA of the real name.
    EXPECT_THROW(TCipherSuites::CipherSuiteByName("RSA_AES_256_CBC_SHA1"), EQsError);
}
