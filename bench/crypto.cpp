// Ciphers, hashes, public keys and the password key of a login, beside the openssl program in the same run.
//   crypto_bench            MB/s in pieces of 16 KB, the size of a TLS record; microseconds an operation

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <sstream>
#include <string>
#include <vector>

#include "crypto/asymmetric/Rsa.h"
#include "crypto/cipher/Aes.h"
#include "crypto/cipher/ChaCha20Poly1305.h"
#include "crypto/cipher/Des.h"
#include "crypto/curve/Curve25519.h"
#include "crypto/hash/Hash.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Pbkdf2.h"
#include "crypto/math/DHGroupPrimes.h"

namespace {

// Compare gives the openssl program the same number as -bytes 16384, so the two must change
// together. Keep it a multiple of 64: the plain SHA-256 run in main divides it into blocks of that
// size.
constexpr std::size_t PieceSize = 16384;

double SecondsOf(const std::function<void()>& work) {
    // A steady clock can't jump when the system time is set.
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Microseconds: the best of ten short rounds, because what else the machine does only makes them longer.
double TimeOf(const std::function<void()>& work) {
    // One trial call sizes the rounds to about 0.03 s. Work of 4 ms gives 0.03 / 0.004 = 7.5, so 7
    // + 1 = 8 calls. The floor of 1 µs limits very short work to about 30000 calls, and the + 1
    // leaves one call to work that takes longer than a round.
    const int count = static_cast<int>(0.03 / std::max(SecondsOf(work), 1e-6)) + 1;
    double best = 1e9;
    for (int round = 0; round < 10; ++round) {
        // The clock is read around the whole loop, so its own cost is spread over all calls of the
        // round.
        const double seconds = SecondsOf([&] {
            for (int i = 0; i < count; ++i) work();
        });
        best = std::min(best, seconds / count * 1e6);
    }
    return best;
}

// MB/s, which are bytes a microsecond.
double Speed(const std::function<void(std::span<std::byte>)>& process) {
    // One buffer serves all calls, so its allocation isn't timed, and a cipher that works in place
    // encrypts what its previous call left there.
    Bytes piece(PieceSize);
    // 16384 bytes in 8 µs are 2048 MB/s.
    return PieceSize / TimeOf([&] { process(piece); });
}

// The last numbers of what the program prints; 0 when there are none.
std::vector<double> OpenSslSpeed(const std::string& arguments, std::size_t count) {
    FILE* output = popen(("openssl speed -seconds 1 " + arguments + " 2>/dev/null | tail -1").c_str(), "r");
    char line[256] = "";
    // The size stays at count: each word goes in at the back and pushes one out at the front. With
    // count 2, the words "0.5 0.1 900 3000" end as 900 and 3000. atof stops at a unit, so
    // "1234.5k" gives 1234.5, and a word without a number gives 0.
    std::vector<double> numbers(count);
    // Without an openssl program the pipe ends empty, fgets returns null and the zeros stay.
    // Callers take a 0 as nothing to compare with.
    if (std::fgets(line, sizeof line, output) != nullptr) {
        std::istringstream words(line);
        for (std::string word; words >> word;) {
            numbers.push_back(std::atof(word.c_str()));
            numbers.erase(numbers.begin());
        }
    }
    // Waits until the command has ended, so that it doesn't compete with our own measurement,
    // which comes next.
    pclose(output);
    return numbers;
}

void Compare(const char* name, const std::string& openSslArguments, const std::function<void(std::span<std::byte>)>& process) {
    // openssl prints thousands of bytes a second, hence the division: 2048000k becomes 2048 MB/s.
    const double theirs = OpenSslSpeed("-bytes 16384 " + openSslArguments, 1)[0] / 1000, ours = Speed(process);
    std::printf("%-24s %8.0f %8.0f %8.2f\n", name, ours, theirs, theirs > 0 ? ours / theirs : 0);
}

// openssl counts operations a second, which are turned into microseconds: 20000 become 50. If ours
// takes 60, the ratio is 60 * 20000 / 1e6 = 1.2, so above 1 means slower here, while in Compare it
// means faster. With 0 for theirs, only our time is printed.
void CompareTime(const char* name, double theirsPerSecond, const std::function<void()>& work) {
    const double ours = TimeOf(work);
    std::printf("%-24s %8.1f", name, ours);
    if (theirsPerSecond > 0) std::printf(" %8.1f %8.2f", 1e6 / theirsPerSecond, ours * theirsPerSecond / 1e6);
    std::printf("\n");
}

// An empty exchange or signing leaves that half out, for curves that do only one of them. The keys
// are made before anything is timed.
void CompareCurve(const char* name, const TQsCustomECCryptography& curve, const std::string& exchange,
                  const std::string& signing) {
    const TQsECKeyPair key = curve.GenerateKeyPair(), peer = curve.GenerateKeyPair();
    const std::string title(name);
    if (!exchange.empty()) {
        CompareTime((title + " exchange").c_str(), OpenSslSpeed(exchange, 1)[0],
                    [&] { curve.ComputeSharedSecret(key.PrivateValue, peer.PublicPoint); });
    }
    if (!signing.empty()) {
        // The line ends with signatures a second and verifications a second, in this order.
        const auto theirs = OpenSslSpeed(signing, 2);
        // The signature belongs to the key and hash that are verified below, so Verify has a valid
        // one to work through.
        const Bytes hash(32), signature = curve.Sign(hash, key.PrivateValue, TQsSignatureForm::Der);
        CompareTime((title + " sign").c_str(), theirs[0], [&] { curve.Sign(hash, key.PrivateValue, TQsSignatureForm::Der); });
        CompareTime((title + " verify").c_str(), theirs[1],
                    [&] { curve.Verify(hash, signature, key.PublicPoint, TQsSignatureForm::Der); });
    }
}

// Draws new primes until e has an inverse modulo (p - 1) * (q - 1). As 65537 is prime, it is
// enough that it divides neither factor, and p mod e == 1 means that it divides p - 1.
TRsaPrivateKey MakeRsaKey(std::size_t bits) {
    for (;;) {
        const TBigInteger p = TBigInteger::GenPseudoPrime(bits / 2, 1), q = TBigInteger::GenPseudoPrime(bits / 2, 1), e = 65537;
        if (TBigInteger::Modulo(p, e) == 1 || TBigInteger::Modulo(q, e) == 1) continue;
        const TBigInteger d = TBigInteger::ModInverse(e, (p - 1) * (q - 1));
        // The order of the fields counts. The last three are the usual values for the Chinese
        // remainder theorem: d mod p - 1, d mod q - 1 and the inverse of q modulo p.
        return {{p * q, e}, d, p, q, TBigInteger::Modulo(d, p - 1), TBigInteger::Modulo(d, q - 1), TBigInteger::ModInverse(q, p)};
    }
}

void CompareRsa(std::size_t bits) {
    const TRsaPrivateKey key = MakeRsaKey(bits);
    const auto theirs = OpenSslSpeed("rsa" + std::to_string(bits), 2);
    const std::string title = "RSA " + std::to_string(bits);
    const Bytes digest(32), signature = RsaSign(key, TQsHashAlgorithm::haSHA2_256, digest);
    CompareTime((title + " sign").c_str(), theirs[0], [&] { RsaSign(key, TQsHashAlgorithm::haSHA2_256, digest); });
    CompareTime((title + " verify").c_str(), theirs[1],
                [&] { RsaVerify(key.Public, TQsHashAlgorithm::haSHA2_256, digest, signature); });
}

// The cipher is made and gets its key once, outside the timing. The returned function shares
// ownership of it, because std::function must be copyable and the cipher has to live as long as
// the function.
template <class Cipher, class... Arguments>
std::function<void(std::span<std::byte>)> Encryption(TCipherMode mode, Arguments... arguments) {
    auto cipher = std::make_shared<Cipher>(arguments...);
    cipher->SetMode(mode);
    cipher->SetKey(Bytes(Cipher::Class.MaxKey, std::byte{1}));
    cipher->SetAAD(Bytes(13));
    // A block of 16 bytes gives an IV of 12, a block of 8 bytes one of 8.
    return [cipher, iv = Bytes(std::min<std::size_t>(Cipher::Class.BlockSize, 12))](std::span<std::byte> data) {
        // Set again for each piece, so that each counts as a message of its own and its start is
        // timed as well.
        cipher->SetIV(iv);
        cipher->EncryptInPlace(data);
    };
}

std::function<void(std::span<std::byte>)> Hashing(std::shared_ptr<THashAlgorithm> hash) {
    return [hash](std::span<std::byte> data) { hash->ComputeHash(data); };
}

}  // namespace

int main() {
    using enum TCipherMode;
    std::printf("%-24s %8s %8s %8s\n", "MB/s", "ours", "openssl", "ratio");
    Compare("AES-256-GCM", "-evp aes-256-gcm", Encryption<TCipher_Rijndael>(cmGCM));
    Compare("AES-256-CTR", "-evp aes-256-ctr", Encryption<TCipher_Rijndael>(cmCTR));
    Compare("AES-256-CBC", "-evp aes-256-cbc", Encryption<TCipher_Rijndael>(cmCBC));
    Compare("ChaCha20-Poly1305", "-evp chacha20-poly1305", Encryption<TCipher_Chacha20Poly1305>(cmGCM));
    Compare("3DES-CBC", "-evp des-ede3-cbc", Encryption<TCipher_3DES>(cmCBC));
    Compare("SHA-256", "-evp sha256", Hashing(std::make_shared<THash_SHA2_256>()));
    Compare("SHA-512", "-evp sha512", Hashing(std::make_shared<THash_SHA2_512>()));
    Compare("SHA-1", "-evp sha1", Hashing(std::make_shared<THash_SHA1>()));
    Compare("MD5", "-evp md5", Hashing(std::make_shared<THash_MD5>()));
    Compare("HMAC-SHA-256", "-hmac sha256", Hashing(std::make_shared<THMAC>(THash_SHA2_256(), Bytes(32))));

    std::printf("\n%-24s %8s %8s %8s\n", "microseconds", "ours", "openssl", "ratio");
    CompareCurve("P-256", GetECCryptography(TQsECName::secp256r1), "ecdhp256", "ecdsap256");
    CompareCurve("P-384", GetECCryptography(TQsECName::secp384r1), "ecdhp384", "ecdsap384");
    CompareCurve("P-521", GetECCryptography(TQsECName::secp521r1), "ecdhp521", "ecdsap521");
    CompareCurve("K-233", GetECCryptography(TQsECName::sect233k1), "ecdhk233", "");
    CompareCurve("K-571", GetECCryptography(TQsECName::sect571k1), "ecdhk571", "");
    CompareCurve("X25519", TQsECCryptographyX25519(), "ecdhx25519", "");
    CompareCurve("Ed25519", TQsECCryptographyEd25519(), "", "ed25519");
    CompareRsa(2048);
    CompareRsa(4096);
    for (const std::size_t bits : {2048, 4096, 8192}) {
        const TBigInteger prime = ModpPrime(bits), exponent = TBigInteger::GenRandomBits(512);
        // The 0 stands for no openssl figure, so just our time appears.
        CompareTime(("DH " + std::to_string(bits) + ", 512-bit key").c_str(), 0,
                    [&] { TBigInteger::ModPow(2, exponent, prime); });
    }

    std::printf("\nwithout instructions for AES and SHA\n");
    // The false goes through Encryption to the constructor of the cipher.
    std::printf("%-24s %8.0f\n", "AES-256-GCM", Speed(Encryption<TCipher_Rijndael>(cmGCM, false)));
    std::printf("%-24s %8.0f\n", "AES-256-CTR", Speed(Encryption<TCipher_Rijndael>(cmCTR, false)));
    // The state is a copy inside the lambda, which is mutable because each call goes on from the
    // state the last one left.
    std::printf("%-24s %8.0f\n", "SHA-256", Speed([state = Sha256Traits::Initial](std::span<std::byte> data) mutable {
                    // 16384 / 64 = 256 blocks, with no padding and no final length: the
                    // compression alone is timed.
                    Sha256Traits::CompressPlain(state, data.data(), data.size() / 64);
                }));

    double best = 1;
    for (int i = 0; i < 20; ++i)
        best = std::min(best, SecondsOf([] {
                            // 32 bytes are one SHA-256 output, so PBKDF2 computes a single block,
                            // one chain of 4096 iterations.
                            Pbkdf2(TQsHashAlgorithm::haSHA2_256, AsBytes("password"), AsBytes("0123456789abcdef"), 4096, 32);
                        }));
    std::printf("\nsalted password of SCRAM, 4096 iterations: %.2f ms\n", best * 1000);
}
