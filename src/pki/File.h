#pragma once

#include <span>
#include <string>

#include "crypto/QsError.h"
#include "runtime/Bytes.h"
#include "runtime/SecretText.h"

// A file that cannot be read or written, with its errno.
class EFileError : public EQsError {
public:
    EFileError(const std::string& action, const std::string& fileName, int systemError);  // "Cannot open the file x: why"
    int SystemError;
};

// Raises when a program has passed a key or certificate itself. The error names the setting, and does not repeat it.
void CheckFileName(const std::string& fileName, const std::string& setting);

// The whole of a key or certificate file. One of more than 64 MB is something else: EFileError with EFBIG.
SecretBytes ReadFile(const std::string& fileName);

// What `read` makes of the content of the file. Its errors name the file.
template <class Read> auto UseFile(const std::string& fileName, Read read) {
    try {
        return read();
    } catch (const EQsError& error) {
        throw EQsError(error.ErrorCode, "Cannot use the file \"" + ShowSetting(fileName) + "\": " + error.what());
    }
}

// Makes a file that appears under its name when it is complete. It is for what is public: everybody may read it, whatever the
// umask says, since users may share a folder. Without `replace` a name that is taken, even since a moment ago by another process,
// gives false and stays as it is. A link of that name is never followed.
bool WriteFile(const std::string& fileName, std::span<const std::byte> data, bool replace);

// The user's folder, also when HOME is missing or still that of root, or root's is that of a user; empty when he has none.
std::string FindHome();

// Makes the folder and those above it, as far as they are missing: for this user alone, whatever the umask says. What root makes
// in the folder of another user can be read there, unless root's umask forbids it.
void MakePrivateFolder(const std::string& path);
