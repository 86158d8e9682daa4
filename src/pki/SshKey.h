#pragma once

#include <string>
#include <string_view>

#include "pki/Key.h"

// The public half of a key as SSH sends it: "ssh-rsa", "ssh-dss", "ecdsa-sha2-...", "ssh-ed25519" and its numbers.
Bytes ExportSSHPublicKeyBlob(const TQsKey& key);
TQsKey ImportSSHPublicKeyBlob(std::span<const std::byte> blob);

// The same as text: the line of a ".pub" file, "ssh-ed25519 AAAAC3... comment". Also read: the block "---- BEGIN SSH2 PUBLIC
// KEY".
std::string ExportSSHPublicKey(const TQsKey& key, std::string_view comment = {});
TQsKey ImportSSHPublicKey(std::string_view text);
// Whether the text looks like one of them.
bool IsSSHPublicKey(std::string_view text);

// For the private keys of SSH programs.
TQsECName CurveBySSHKeyName(std::string_view name);  // x25519 for "ssh-ed25519"; what is no curve: seInvalidPublicKeyAlgorithm
TQsKey CompleteRsaKey(TRsaPrivateKey key);           // computes DP and DQ, which those keys lack
