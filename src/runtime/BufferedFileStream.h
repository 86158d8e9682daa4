#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "runtime/Bytes.h"

// A file that is read and written in small pieces. Pieces as large as the buffer go straight to the file.
//
// Failures raise. The destructor cannot: call Flush to know that everything is written.
class TBufferedFileStream {
public:
    enum class Mode { Read, ReadWrite, Create };  // Create empties an existing file
    enum class Origin { Beginning, Current, End };

    TBufferedFileStream(const std::string& fileName, Mode mode, std::size_t bufferSize, int rights = 0666);
    ~TBufferedFileStream();
    TBufferedFileStream(const TBufferedFileStream&) = delete;
    TBufferedFileStream& operator=(const TBufferedFileStream&) = delete;

    std::size_t Read(std::span<std::byte> to);  // fewer bytes at the end of the file
    void Write(std::span<const std::byte> from);
    std::int64_t Seek(std::int64_t offset, Origin origin);  // the new position, which may lie behind the end
    void SetSize(std::int64_t size);
    void Flush();

private:
    void LoadBuffer();
    std::size_t ReadFile(std::span<std::byte> to, std::int64_t position) const;
    void WriteFile(std::span<const std::byte> from, std::int64_t position) const;
    std::int64_t BufferEnd() const { return bufferStart_ + static_cast<std::int64_t>(bufferUsed_); }

    int file_;
    std::int64_t position_ = 0;
    Bytes buffer_;
    std::int64_t bufferStart_ = 0;  // the place of the buffer in the file
    std::size_t bufferUsed_ = 0;
    bool isModified_ = false;  // the file does not have all of the buffer yet
};
