#include "crypto/math/DHGroupPrimes.h"

#include "Reference.h"
#include "crypto/QsError.h"

TEST(DHGroupPrimes, AreThePublishedOnes) {
    Reference reference;
    for (const int bits : {1536, 2048, 3072, 4096, 6144, 8192})
        reference.Compare(ModpPrime(bits).GetBytes(), "dhprime", ("modp_" + std::to_string(bits)).c_str());
    for (const int bits : {2048, 3072, 4096, 6144, 8192})
        reference.Compare(FfdhePrime(bits).GetBytes(), "dhprime", ("ffdhe" + std::to_string(bits)).c_str());

    // The shortest one has no name in OpenSSL. Each is a prime whose half is one too.
    const TBigInteger shortest = ModpPrime(1024);
    EXPECT_EQ(shortest.BitCount(), 1024u);
    EXPECT_TRUE(shortest.IsProbablePrime());
    EXPECT_TRUE((shortest >> 1).IsProbablePrime());
    EXPECT_EQ(shortest.ToString(16).substr(0, 32), "FFFFFFFFFFFFFFFFC90FDAA22168C234");

    EXPECT_THROW(ModpPrime(768), EQsError);
    EXPECT_THROW(FfdhePrime(1024), EQsError);
}
