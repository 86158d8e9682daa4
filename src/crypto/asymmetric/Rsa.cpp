#include "crypto/asymmetric/Rsa.h"

#include "crypto/ByteUtils.h"
#include "crypto/CipherFactory.h"
#include "crypto/Der.h"
#include "crypto/QsError.h"
#include "crypto/math/Montgomery.h"

namespace {

using enum TQsErrorCode;

std::size_t SizeOf(const TRsaPublicKey& key) { return (key.Modulus.BitCount() + 7) / 8; }

void Check(const TRsaPublicKey& key) {
    if (!IsUsable(key)) throw EQsError(seBrokenKey);
}

// 1 / a modulo the odd m, for a that has no factor in common with it. The same steps whatever the numbers are.
Limb InvertLimb(Limb a, Limb m) {
    // a = factor * start and b = otherFactor * start, both modulo m, while a and b shrink to 0 and 1.
    Limb b = m, factor = 1, otherFactor = 0;
    for (int i = 0; i < 128; ++i) {
        const Limb isOdd = -(a & 1), swap = isOdd & -static_cast<Limb>(a < b);
        const Limb difference = (a ^ b) & swap, factorDifference = (factor ^ otherFactor) & swap;
        a ^= difference;
        b ^= difference;
        factor ^= factorDifference;
        otherFactor ^= factorDifference;
        a = (a - (b & isOdd)) >> 1;
        const Limb subtracted = otherFactor & isOdd;
        factor = factor - subtracted + (m & -static_cast<Limb>(factor < subtracted));
        factor = (factor >> 1) + (m >> 1 & -(factor & 1)) + (factor & 1);
    }
    return otherFactor;
}

// A random factor that hides what a private key works on, and takes itself out again afterwards: (m * r^e)^d = m^d * r.
// One limb is enough for that, and its inverse is cheap: (1 + k * n) / r, for the k that makes r divide it.
struct Blinding {
    explicit Blinding(const MontgomeryContext& modulus) {
        DefaultRandom().Random(std::as_writable_bytes(std::span(Factor)));
        Factor[0] |= Limb{1} << 63 | 1;
        const Limb r = Factor[0];
        const MontgomeryContext small{TBigInteger(Factor)};
        const Limb k = r - InvertLimb(small.FromResidue(small.ToResidue(modulus.Modulus()))[0], r);

        // From the lowest limb on, each of the quotient is the one that makes the product with r right.
        const Limb inverse = -NegativeInverse(r);
        Inverse.resize(modulus.Size());
        Limb carry = 1, borrow = 0;
        for (std::size_t i = 0; i < Inverse.size(); ++i) {
            const WideLimb product = WideLimb{modulus.Modulus()[i]} * k + carry;
            carry = static_cast<Limb>(product >> 64);
            const WideLimb rest = WideLimb{static_cast<Limb>(product)} - borrow;
            Inverse[i] = static_cast<Limb>(rest) * inverse;
            borrow = static_cast<Limb>(WideLimb{Inverse[i]} * r >> 64) + (static_cast<Limb>(rest >> 64) & 1);
        }
    }

    LimbVector Factor = LimbVector(1);
    LimbVector Inverse;
};

// data^d modulo n, by the two primes. A result spoiled by a fault in the machine would give them away, so it is
// checked before anybody sees it.
SecretBytes PrivatePower(const TRsaPrivateKey& key, std::span<const std::byte> data) {
    Check(key.Public);
    const TBigInteger number(data);
    if (number >= key.Public.Modulus) throw EQsError(seInvalidInputArgs);
    const MontgomeryContext n = MontgomeryContext::OfPublic(key.Public.Modulus), p(key.P), q(key.Q);
    const auto power = [](const MontgomeryContext& prime, const TBigInteger& exponent, const LimbVector& base) {
        LimbVector padded(std::max(prime.Size(), exponent.GetLimbs().size()));
        std::ranges::copy(exponent.GetLimbs(), padded.begin());
        return prime.Power(prime.ToResidue(base), padded);
    };

    const Blinding blinding(n);
    const LimbVector input = n.ToResidue(number.GetLimbs());
    const LimbVector factor = n.PowerPublic(n.ToResidue(blinding.Factor), key.Public.Exponent.GetLimbs());
    const LimbVector base = n.FromResidue(n.Multiply(input, factor));

    // What is the same modulo p and q: the power for q, and above it so many times q as p still lacks.
    const LimbVector forQ = q.FromResidue(power(q, key.DQ, base));
    const LimbVector lacking = p.Subtract(power(p, key.DP, base), p.ToResidue(forQ));
    const LimbVector times = p.FromResidue(p.Multiply(lacking, p.ToResidue(key.InverseOfQ.GetLimbs())));
    const LimbVector blinded = n.Add(n.ToResidue(forQ), n.Multiply(n.ToResidue(times), n.ToResidue(key.Q.GetLimbs())));

    const LimbVector result = n.Multiply(blinded, n.ToResidue(blinding.Inverse));
    if (n.PowerPublic(result, key.Public.Exponent.GetLimbs()) != input) throw EQsError(seBrokenKey);
    SecretBytes bytes(SizeOf(key.Public));
    StoreLimbs(bytes, n.FromResidue(result));
    return bytes;
}

// Empty when the data cannot come from this key.
Bytes PublicPower(const TRsaPublicKey& key, std::span<const std::byte> data) {
    if (!IsUsable(key) || data.size() != SizeOf(key)) return {};
    const TBigInteger number(data);
    if (number >= key.Modulus) return {};
    return ToBytes(TBigInteger::ModPowPublic(number, key.Exponent, key.Modulus).GetBytesPadded(data.size()));
}

void CheckDigest(TQsHashAlgorithm hash, std::span<const std::byte> digest) {
    if (hash != TQsHashAlgorithm::haNone && digest.size() != CipherFactory::GetHashSize(hash)) throw EQsError(seInvalidInputArgs);
}

// The digest with the name of its algorithm.
Bytes DigestInfo(TQsHashAlgorithm hash, std::span<const std::byte> digest) {
    if (hash == TQsHashAlgorithm::haNone) return ToBytes(digest);
    const Bytes algorithm = Der(DerTag::Sequence, {DerOid(HashAlgorithmToOid(hash)), DerNull()});
    return Der(DerTag::Sequence, {algorithm, Der(DerTag::OctetString, digest)});
}

// 00 01 FF...FF 00 and the digest. Empty when the key is too short for it.
Bytes SignatureBlock(std::size_t size, TQsHashAlgorithm hash, std::span<const std::byte> digest) {
    const Bytes info = DigestInfo(hash, digest);
    if (size < info.size() + 11) return {};
    Bytes block(size, std::byte{0xFF});
    block[0] = std::byte{0};
    block[1] = std::byte{1};
    block[size - info.size() - 1] = std::byte{0};
    std::ranges::copy(info, block.end() - static_cast<std::ptrdiff_t>(info.size()));
    return block;
}

// The mask generation function MGF1 of PKCS #1.
void XorMask(TQsHashAlgorithm algorithm, std::span<const std::byte> seed, std::span<std::byte> data) {
    const auto hash = CipherFactory::CreateHash(algorithm);
    std::array<std::byte, 4> counter;
    for (std::uint32_t i = 0; !data.empty(); ++i) {
        StoreBE<std::uint32_t>(counter.data(), i);
        hash->TransformBlock(seed);
        const auto mask = hash->TransformFinalBlock(counter);
        const std::size_t size = std::min(mask.size(), data.size());
        XorBytes(data.data(), mask.first(size));
        data = data.subspan(size);
        hash->Initialize();
    }
}

// The digest that stands in a block of PSS: over eight zeros, the digest that is signed and the salt.
Bytes PssDigest(TQsHashAlgorithm algorithm, std::span<const std::byte> digest, std::span<const std::byte> salt) {
    const auto hash = CipherFactory::CreateHash(algorithm);
    hash->TransformBlock(std::array<std::byte, 8>{});
    hash->TransformBlock(digest);
    return ToBytes(hash->TransformFinalBlock(salt));
}

constexpr std::byte PssEnd{0xBC};

std::uint64_t MaskIfByte(std::byte byte, unsigned value) { return MaskIfEqual(std::to_integer<unsigned>(byte), value); }

}  // namespace

bool IsUsable(const TRsaPublicKey& key) {
    constexpr std::size_t MaxBits = 16384, MaxBitsWithAnyExponent = 3072;
    if (key.Modulus.IsNonPositive() || !key.Modulus.IsOdd() || key.Modulus.BitCount() > MaxBits) return false;
    if (key.Exponent <= 1 || !key.Exponent.IsOdd() || key.Exponent >= key.Modulus) return false;
    return key.Exponent.BitCount() <= 64 || key.Modulus.BitCount() <= MaxBitsWithAnyExponent;
}

Bytes RsaSign(const TRsaPrivateKey& key, TQsHashAlgorithm hash, std::span<const std::byte> digest) {
    Check(key.Public);
    CheckDigest(hash, digest);
    const Bytes block = SignatureBlock(SizeOf(key.Public), hash, digest);
    if (block.empty()) throw EQsError(seInvalidInputArgs);
    return ToBytes(PrivatePower(key, block));
}

bool RsaVerify(const TRsaPublicKey& key, TQsHashAlgorithm hash, std::span<const std::byte> digest,
               std::span<const std::byte> signature) {
    CheckDigest(hash, digest);
    const Bytes block = PublicPower(key, signature);
    return !block.empty() && block == SignatureBlock(block.size(), hash, digest);
}

// The block has one bit less than the modulus: masked salt behind zeros and a one, then the digest, then BC.
Bytes RsaSignPss(const TRsaPrivateKey& key, const TQsPSSParams& params, std::span<const std::byte> digest, IQsRandom& random) {
    Check(key.Public);
    CheckDigest(params.HashAlgorithm, digest);
    const std::size_t bits = key.Public.Modulus.BitCount() - 1, size = (bits + 7) / 8;
    if (size < digest.size() + 2 || size - digest.size() - 2 < params.SaltLength) throw EQsError(seInvalidInputArgs);
    Bytes salt(params.SaltLength);
    random.Random(salt);
    const Bytes inner = PssDigest(params.HashAlgorithm, digest, salt);

    Bytes block(size - inner.size() - 1);
    block[block.size() - salt.size() - 1] = std::byte{1};
    std::ranges::copy(salt, block.end() - static_cast<std::ptrdiff_t>(salt.size()));
    XorMask(params.MaskGenHashAlgorithm, inner, block);
    block[0] &= static_cast<std::byte>(0xFF >> (8 * size - bits));
    block.insert(block.end(), inner.begin(), inner.end());
    block.push_back(PssEnd);
    return ToBytes(PrivatePower(key, block));
}

bool RsaVerifyPss(const TRsaPublicKey& key, const TQsPSSParams& params, std::span<const std::byte> digest,
                  std::span<const std::byte> signature) {
    CheckDigest(params.HashAlgorithm, digest);
    Bytes block = PublicPower(key, signature);
    if (block.empty()) return false;
    const std::size_t bits = key.Modulus.BitCount() - 1;
    std::span<std::byte> masked = block;
    if (bits % 8 == 0) {
        if (masked[0] != std::byte{0}) return false;
        masked = masked.subspan(1);
    }
    const std::size_t unused = 8 * masked.size() - bits;
    // Compared one by one: the salt length comes from a certificate and may be any number.
    if (masked.size() < digest.size() + 2 || masked.size() - digest.size() - 2 < params.SaltLength) return false;
    if (masked.back() != PssEnd || (masked[0] & ~static_cast<std::byte>(0xFF >> unused)) != std::byte{0}) return false;

    const auto inner = masked.subspan(masked.size() - digest.size() - 1, digest.size());
    masked = masked.first(masked.size() - digest.size() - 1);
    XorMask(params.MaskGenHashAlgorithm, inner, masked);
    masked[0] &= static_cast<std::byte>(0xFF >> unused);
    const auto salt = masked.last(params.SaltLength), zeros = masked.first(masked.size() - salt.size() - 1);
    if (masked[zeros.size()] != std::byte{1} || std::ranges::any_of(zeros, [](std::byte byte) { return byte != std::byte{0}; }))
        return false;
    return std::ranges::equal(inner, PssDigest(params.HashAlgorithm, digest, salt));
}

// 00 02, at least eight random bytes other than zero, 00 and the data.
Bytes RsaEncrypt(const TRsaPublicKey& key, std::span<const std::byte> data, IQsRandom& random) {
    Check(key);
    const std::size_t size = SizeOf(key);
    if (size < data.size() + 11) throw EQsError(seInvalidInputArgs);
    SecretBytes block(size);
    block[1] = std::byte{2};
    for (std::byte& byte : std::span(block).subspan(2, size - data.size() - 3))
        while (byte == std::byte{0}) random.Random({&byte, 1});
    std::ranges::copy(data, block.end() - static_cast<std::ptrdiff_t>(data.size()));

    const MontgomeryContext modulus = MontgomeryContext::OfPublic(key.Modulus);
    LimbVector number(modulus.Size());
    LoadLimbs(number, block);
    Bytes result(size);
    StoreLimbs(result, modulus.FromResidue(modulus.PowerPublic(modulus.ToResidue(number), key.Exponent.GetLimbs())));
    return result;
}

SecretBytes RsaDecrypt(const TRsaPrivateKey& key, std::span<const std::byte> data) {
    Check(key.Public);
    if (data.size() != SizeOf(key.Public) || TBigInteger(data) >= key.Public.Modulus) throw EQsError(seIPCorruptData);
    const SecretBytes block = PrivatePower(key, data);
    // Every byte is looked at, so that the time tells only what the result does: whether there is one, and its length.
    std::uint64_t isRight = MaskIfByte(block[0], 0) & MaskIfByte(block[1], 2), isFound = 0, end = 0;
    for (std::size_t i = 2; i < block.size(); ++i) {
        const std::uint64_t isEnd = MaskIfByte(block[i], 0) & ~isFound;
        end |= i & isEnd;
        isFound |= isEnd;
        if (i < 10) isRight &= ~isEnd;
    }
    if ((isRight & isFound) == 0) throw EQsError(seIPCorruptData);
    return SecretBytes(block.begin() + end + 1, block.end());
}

SecretBytes RsaDecryptOr(const TRsaPrivateKey& key, std::span<const std::byte> data, std::span<const std::byte> instead) {
    Check(key.Public);
    SecretBytes result(instead.begin(), instead.end());
    const std::size_t size = SizeOf(key.Public);
    if (data.size() != size || size < instead.size() + 11 || TBigInteger(data) >= key.Public.Modulus) return result;
    const SecretBytes block = PrivatePower(key, data);
    const std::size_t end = size - instead.size() - 1;
    std::uint64_t isRight = MaskIfByte(block[0], 0) & MaskIfByte(block[1], 2) & MaskIfByte(block[end], 0);
    for (std::size_t i = 2; i < end; ++i) isRight &= ~MaskIfByte(block[i], 0);
    const auto mask = static_cast<std::byte>(isRight);
    for (std::size_t i = 0; i < result.size(); ++i) result[i] = (block[end + 1 + i] & mask) | (result[i] & ~mask);
    return result;
}
