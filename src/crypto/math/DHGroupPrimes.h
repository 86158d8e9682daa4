#pragma once

#include "crypto/math/BigInteger.h"

// The published primes for Diffie-Hellman key exchanges; the generator is always 2. Other lengths raise seInvalidInputArgs.

// Of 1024 bits (RFC 2409), 1536, 2048, 3072, 4096, 6144 and 8192 bits (RFC 3526): SSH, and servers of TLS 1.2.
TBigInteger ModpPrime(std::size_t bits);
// Of 2048, 3072, 4096, 6144 and 8192 bits (RFC 7919): the named groups of TLS.
TBigInteger FfdhePrime(std::size_t bits);
