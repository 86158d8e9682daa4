#pragma once

#include <span>
#include <string>

#include "crypto/QsError.h"
#include "runtime/Bytes.h"

// A file that cannot be read or written, with its errno.
class EFileError : public EQsError {
public:
    EFileError(const std::string& action, const std::string& fileName, int systemError);  // "Cannot open the file x: why"
    int SystemError;
};

// The whole of a key or certificate file. One of more than 64 MB is something else: EFileError with EFBIG.
SecretBytes ReadFile(const std::string& fileName);

// Makes the file appear at once and complete, readable for its owner only. Without `replace` a name that is taken, even since a
// moment ago by another process, gives false and stays as it is.
bool WriteFile(const std::string& fileName, std::span<const std::byte> data, bool replace);
