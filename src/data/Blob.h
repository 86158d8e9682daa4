#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "runtime/Bytes.h"
#include "runtime/Ref.h"

// A large value that is read and written by position: bytes, UTF-8 text, or UTF-16 text when IsUnicode is set.
class TBlob : public TSharedObject {
public:
    explicit TBlob(bool isUnicode = false) : isUnicode_(isUnicode) {}

    bool IsNull() const { return isNull_; }  // until something is written, even nothing
    bool IsUnicode() const { return isUnicode_; }
    void SetIsUnicode(bool value);  // converts the text

    virtual std::size_t GetSize() { return content_.size(); }
    // Returns the number of bytes read, fewer at the end.
    virtual std::size_t Read(std::size_t position, std::span<std::byte> to);
    // Behind the end it appends: there are no gaps.
    virtual void Write(std::size_t position, std::span<const std::byte> from);
    virtual void Truncate(std::size_t size);  // does nothing to a smaller value
    void Clear();                             // to null

    Bytes GetAsBytes();
    void SetAsBytes(std::span<const std::byte> bytes);
    std::string GetAsString();  // UTF-8, whatever the content is
    void SetAsString(std::string_view text);

    // From now on the first change keeps the content as it was, until the changes are committed or canceled.
    void EnableRollback() { rollbackEnabled_ = true; }
    void Commit() { rollback_.reset(); }
    void Cancel();

protected:
    void SaveToRollback();

    Bytes content_;
    bool isNull_ = true;

private:
    struct Saved {
        Bytes Content;
        bool IsNull;
    };

    bool isUnicode_;
    bool rollbackEnabled_ = false;
    std::optional<Saved> rollback_;
};
