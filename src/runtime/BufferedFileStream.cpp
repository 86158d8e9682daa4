#include "runtime/BufferedFileStream.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "runtime/Error.h"

namespace {

template <class T> T Check(T result, const char* action) {
    if (result < 0) throw Exception(std::string("Cannot ") + action + " the file: " + SystemErrorText(errno));
    return result;
}

int FlagsOf(TBufferedFileStream::Mode mode) {
    switch (mode) {
        case TBufferedFileStream::Mode::Read:
            return O_RDONLY;
        case TBufferedFileStream::Mode::ReadWrite:
            return O_RDWR;
        default:
            return O_RDWR | O_CREAT | O_TRUNC;
    }
}

}  // namespace

TBufferedFileStream::TBufferedFileStream(const std::string& fileName, Mode mode, std::size_t bufferSize, int rights)
    : buffer_(bufferSize) {
    file_ = Check(open(fileName.c_str(), FlagsOf(mode) | O_CLOEXEC, rights), "open");
}

TBufferedFileStream::~TBufferedFileStream() {
    try {
        Flush();
    } catch (const Exception&) {
        // Nobody is left to hear of it.
    }
    close(file_);
}

std::size_t TBufferedFileStream::Read(std::span<std::byte> to) {
    std::size_t count;
    if (to.size() >= buffer_.size()) {
        Flush();
        count = ReadFile(to, position_);
    } else {
        const auto end = position_ + static_cast<std::int64_t>(to.size());
        if (position_ < bufferStart_ || end > BufferEnd()) LoadBuffer();
        const auto start = static_cast<std::size_t>(position_ - bufferStart_);
        count = std::min(to.size(), bufferUsed_ - start);
        std::copy_n(buffer_.begin() + static_cast<std::ptrdiff_t>(start), count, to.begin());
    }
    position_ += static_cast<std::int64_t>(count);
    return count;
}

void TBufferedFileStream::Write(std::span<const std::byte> from) {
    if (from.size() >= buffer_.size()) {
        Flush();
        bufferUsed_ = 0;  // it may show what is written over now
        WriteFile(from, position_);
    } else {
        const auto room = bufferStart_ + static_cast<std::int64_t>(buffer_.size() - from.size());
        if (position_ < bufferStart_ || position_ > BufferEnd() || position_ > room) LoadBuffer();
        const auto start = static_cast<std::size_t>(position_ - bufferStart_);
        std::ranges::copy(from, buffer_.begin() + static_cast<std::ptrdiff_t>(start));
        bufferUsed_ = std::max(bufferUsed_, start + from.size());
        isModified_ = true;
    }
    position_ += static_cast<std::int64_t>(from.size());
}

std::int64_t TBufferedFileStream::Seek(std::int64_t offset, Origin origin) {
    std::int64_t start = 0;
    if (origin == Origin::Current) start = position_;
    if (origin == Origin::End) {
        Flush();
        struct stat status;
        Check(fstat(file_, &status), "measure");
        start = status.st_size;
    }
    if (offset < -start) throw Exception("Cannot seek before the beginning of the file");
    return position_ = start + offset;
}

void TBufferedFileStream::SetSize(std::int64_t size) {
    Flush();
    bufferUsed_ = 0;
    Check(ftruncate(file_, size), "resize");
}

void TBufferedFileStream::Flush() {
    if (!isModified_) return;
    WriteFile(std::span(buffer_).first(bufferUsed_), bufferStart_);
    isModified_ = false;
}

void TBufferedFileStream::LoadBuffer() {
    Flush();
    bufferUsed_ = 0;
    bufferStart_ = position_;
    bufferUsed_ = ReadFile(buffer_, position_);
}

std::size_t TBufferedFileStream::ReadFile(std::span<std::byte> to, std::int64_t position) const {
    std::size_t count = 0;
    while (count < to.size()) {
        const auto got = pread(file_, to.data() + count, to.size() - count, position + static_cast<std::int64_t>(count));
        if (got < 0 && errno == EINTR) continue;
        if (Check(got, "read") == 0) break;
        count += static_cast<std::size_t>(got);
    }
    return count;
}

void TBufferedFileStream::WriteFile(std::span<const std::byte> from, std::int64_t position) const {
    while (!from.empty()) {
        const auto written = pwrite(file_, from.data(), from.size(), position);
        if (written < 0 && errno == EINTR) continue;
        Check(written, "write");
        from = from.subspan(static_cast<std::size_t>(written));
        position += written;
    }
}
