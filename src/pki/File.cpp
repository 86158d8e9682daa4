#include "pki/File.h"

#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "runtime/Text.h"

namespace {

constexpr std::size_t MaxSize = 64 << 20;

class FileHandle {
public:
    explicit FileHandle(int handle) : handle_(handle) {}
    FileHandle(const FileHandle&) = delete;
    FileHandle& operator=(const FileHandle&) = delete;
    ~FileHandle() {
        if (handle_ >= 0) ::close(handle_);
    }

    int Get() const { return handle_; }
    bool Close() { return ::close(std::exchange(handle_, -1)) == 0; }

private:
    int handle_;
};

bool WriteAll(int handle, std::span<const std::byte> data) {
    while (!data.empty()) {
        const ssize_t written = ::write(handle, data.data(), data.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) data = data.subspan(static_cast<std::size_t>(written));
    }
    return true;
}

// Like a rename that fails with EEXIST when the name is taken. Not every file system can do it in one step.
bool RenameToNew(const char* from, const char* to) {
    if (::renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS) return false;
    if (::link(from, to) != 0) return false;
    ::unlink(from);
    return true;
}

}  // namespace

EFileError::EFileError(const std::string& action, const std::string& fileName, int systemError)
    : EQsError(TQsErrorCode::seStreamReadError,
               "Cannot " + action + " the file \"" + ShowSetting(fileName) + "\": " + SystemErrorText(systemError)),
      SystemError(systemError) {}

void CheckFileName(const std::string& fileName, const std::string& setting) {
    if (!IsKeyText(fileName)) return;
    throw EQsError(TQsErrorCode::seStreamReadError, setting + " must be the name of a file, and not what is in it");
}

SecretBytes ReadFile(const std::string& fileName) {
    const FileHandle file(::open(fileName.c_str(), O_RDONLY | O_CLOEXEC));
    if (file.Get() < 0) throw EFileError("open", fileName, errno);
    // One byte more than there is, to see the end. Pipes do not know their size.
    struct stat status {};
    const bool hasSize = ::fstat(file.Get(), &status) == 0 && status.st_size > 0;
    SecretBytes data(hasSize ? std::min(static_cast<std::size_t>(status.st_size), MaxSize) + 1 : 16384);
    for (std::size_t size = 0;;) {
        if (size > MaxSize) throw EFileError("read", fileName, EFBIG);
        if (size == data.size()) data.resize(2 * size);
        const ssize_t got = ::read(file.Get(), &data[size], data.size() - size);
        if (got < 0 && errno != EINTR) throw EFileError("read", fileName, errno);
        if (got > 0) size += static_cast<std::size_t>(got);
        if (got == 0) {
            data.resize(size);
            return data;
        }
    }
}

bool WriteFile(const std::string& fileName, std::span<const std::byte> data, bool replace) {
    std::string temporary = fileName + ".XXXXXX";
    FileHandle file(::mkostemp(temporary.data(), O_CLOEXEC));
    if (file.Get() < 0) throw EFileError("create", fileName, errno);
    ::fchmod(file.Get(), 0644);  // not every file system has modes
    const char *const from = temporary.c_str(), *const to = fileName.c_str();
    if (WriteAll(file.Get(), data) && ::fsync(file.Get()) == 0 && file.Close() &&
        (replace ? ::rename(from, to) == 0 : RenameToNew(from, to)))
        return true;
    const int errorCode = errno;
    ::unlink(from);
    if (!replace && errorCode == EEXIST) return false;
    throw EFileError("write", fileName, errorCode);
}

// Not by getpwuid, whose locks a forked child would inherit.
std::string FindHome() {
    struct stat status {};
    const char* home = ::getenv("HOME");
    if (home && ::eaccess(home, X_OK) == 0 && ::stat(home, &status) == 0 && (::geteuid() != 0 || status.st_uid == 0)) return home;
    try {
        for (const SecretBytes users = ReadFile("/etc/passwd"); const auto user : SplitText(AsText(users), "\n"))
            if (const auto fields = SplitText(user, ":"); fields.size() > 5 && fields[2] == std::to_string(::geteuid()))
                return std::string(fields[5]);
    } catch (const EFileError&) {
    }
    return {};
}

void MakePrivateFolder(const std::string& path) {
    mode_t mode = S_IRWXU;
    for (std::size_t end = 0; end != path.npos;) {
        const std::string folder = path.substr(0, end = path.find('/', end + 1));
        struct stat status {};
        if (::mkdir(folder.c_str(), mode) == 0 || ::stat(folder.c_str(), &status) != 0) continue;
        // What root makes in the folder of a user stays root's: he may have put a link in its way. He may read it, and no more.
        mode = ::geteuid() == 0 && status.st_uid != 0 ? 0755 : S_IRWXU;
    }
}
