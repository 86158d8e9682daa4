/*
 * Makes the answer to a request for an MD5 password: the password followed by the user name is
 * hashed to hex, and that text is hashed again with the salt.
 */
#include "pg/protocol/Md5Password.h"

#include "crypto/hash/Hash.h"
#include "runtime/SecretText.h"

namespace {

std::string HexDigest(std::string_view first, std::span<const std::byte> second) {
    THash_MD5 hash;
    hash.TransformBlock(AsBytes(first));
    return BytesToHex(hash.TransformFinalBlock(second));
}

}  // namespace

std::string MakeMD5Password(std::string_view user, std::string_view password, std::span<const std::byte> salt) {
    const SecretText stored = HexDigest(password, AsBytes(user));  // as good as the password
    return "md5" + HexDigest(stored, salt);
}
