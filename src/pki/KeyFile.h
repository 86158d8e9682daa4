#pragma once

#include <string>
#include <string_view>

#include "pki/KeyInfo.h"

// Reads a key of any kind and file form, which the content tells: PKCS #1, SEC 1 and PKCS #8 as PEM or DER, encrypted or not;
// private keys of OpenSSH and PuTTY; public keys of PEM, DER and SSH. Curves given by their numbers count when they are named
// ones. Raises EQsError: sePasswordNotSpecified when the key is encrypted and no password was given, seBadKeyData when it is the
// wrong one, seUnsupportedKeyEncryption, and seWrongDataFormat, seBrokenKey and others for what is no key or a damaged one.
TQsKey ImportKey(std::span<const std::byte> data, std::string_view password = {});
TQsKey ImportKeyFromFile(const std::string& fileName, std::string_view password = {});
