#pragma once

#include "pki/Key.h"

// The public half of a key as SSH sends it: "ssh-rsa", "ssh-dss", "ecdsa-sha2-...", "ssh-ed25519" and its numbers.
Bytes ExportSSHPublicKeyBlob(const TQsKey& key);
TQsKey ImportSSHPublicKeyBlob(std::span<const std::byte> blob);
