// Ciphers, hashes and the password key of a login, beside the openssl program in the same run.
//   crypto_bench            MB/s in pieces of 16 KB, the size of a TLS record

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>

#include "crypto/Aes.h"
#include "crypto/ChaCha20Poly1305.h"
#include "crypto/Des.h"
#include "crypto/Hash.h"
#include "crypto/Hmac.h"
#include "crypto/Pbkdf2.h"

namespace {

constexpr std::size_t PieceSize = 16384;

double SecondsOf(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The best of ten short rounds: what else the machine does only makes them longer.
double Speed(const std::function<void(std::span<std::byte>)>& process) {
    Bytes piece(PieceSize);
    const int count = static_cast<int>(0.05 / std::max(SecondsOf([&] { process(piece); }), 1e-6)) + 1;
    double best = 0;
    for (int round = 0; round < 10; ++round) {
        const double seconds = SecondsOf([&] {
            for (int i = 0; i < count; ++i) process(piece);
        });
        best = std::max(best, static_cast<double>(count) * PieceSize / seconds / 1e6);
    }
    return best;
}

double OpenSslSpeed(const std::string& arguments) {
    FILE* output = popen(("openssl speed -seconds 1 -bytes 16384 " + arguments + " 2>/dev/null | tail -1").c_str(), "r");
    char line[256] = "";
    const bool hasLine = std::fgets(line, sizeof line, output) != nullptr;
    pclose(output);
    const std::string text(line);
    const std::size_t number = text.find_last_of(' ');
    return hasLine && number != text.npos ? std::atof(text.c_str() + number) / 1000 : 0;
}

void Compare(const char* name, const std::string& openSslArguments, const std::function<void(std::span<std::byte>)>& process) {
    const double theirs = OpenSslSpeed(openSslArguments), ours = Speed(process);
    std::printf("%-24s %8.0f %8.0f %8.2f\n", name, ours, theirs, theirs > 0 ? ours / theirs : 0);
}

template <class Cipher, class... Arguments>
std::function<void(std::span<std::byte>)> Encryption(TCipherMode mode, Arguments... arguments) {
    auto cipher = std::make_shared<Cipher>(arguments...);
    cipher->SetMode(mode);
    cipher->SetKey(Bytes(Cipher::Class.MaxKey, std::byte{1}));
    cipher->SetIV(Bytes(std::min<std::size_t>(Cipher::Class.BlockSize, 12)));
    cipher->SetAAD(Bytes(13));
    return [cipher](std::span<std::byte> data) { cipher->EncryptInPlace(data); };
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

    std::printf("\nwithout instructions for AES and SHA\n");
    std::printf("%-24s %8.0f\n", "AES-256-GCM", Speed(Encryption<TCipher_Rijndael>(cmGCM, false)));
    std::printf("%-24s %8.0f\n", "AES-256-CTR", Speed(Encryption<TCipher_Rijndael>(cmCTR, false)));
    std::printf("%-24s %8.0f\n", "SHA-256", Speed([state = Sha256Traits::Initial](std::span<std::byte> data) mutable {
                    Sha256Traits::CompressPlain(state, data.data(), data.size() / 64);
                }));

    double best = 1;
    for (int i = 0; i < 20; ++i)
        best = std::min(best, SecondsOf([] {
                            Pbkdf2(TQsHashAlgorithm::haSHA2_256, AsBytes("password"), AsBytes("0123456789abcdef"), 4096, 32);
                        }));
    std::printf("\nsalted password of SCRAM, 4096 iterations: %.2f ms\n", best * 1000);
}
