#pragma once

#include <iosfwd>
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

    bool IsNull() const { return isNull_ && content_.empty(); }  // until something is written, even nothing
    bool IsUnicode() const { return isUnicode_; }
    void SetIsUnicode(bool value);  // converts the text

    virtual std::size_t GetSize() { return content_.size(); }
    virtual void SetSize(std::size_t size);  // new bytes are zeros. Cancel alone does not undo this
    // Returns the number of bytes read, fewer at the end.
    virtual std::size_t Read(std::size_t position, std::span<std::byte> to);
    // Behind the end it appends: there are no gaps.
    virtual void Write(std::size_t position, std::span<const std::byte> from);
    virtual void Truncate(std::size_t size);  // does nothing to a smaller value
    void Clear();                             // to null

    Bytes GetAsBytes();
    void SetAsBytes(std::span<const std::byte> bytes);
    // Text of either width, whatever the content is.
    std::string GetAsString();
    void SetAsString(std::string_view text);
    std::u16string GetAsWideString();
    void SetAsWideString(std::u16string_view text);

    // The bytes that the text has in the other width. Each function is for content of one width: UTF-16, or UTF-8.
    std::size_t GetAnsiSize();
    std::size_t GetWideSize();
    // Where a position of the text in the other width lies in the content, in bytes. Raises "Invalid BLOB position" inside a
    // character and behind the end.
    std::size_t AnsiToUniPos(std::size_t position);
    std::size_t UniToAnsiPos(std::size_t position);

    void LoadFromStream(std::istream& stream);  // all of it, from its start if it has one
    void SaveToStream(std::ostream& stream);

    void Assign(TBlob& source);
    // A new object of the same class. It has the content of this one, or from before the changes, or none.
    Ref<TBlob> Clone(bool fromRollback = false, bool cloneData = true);

    // From now on the first change keeps the content as it was, until the changes are committed or canceled.
    void EnableRollback() { rollbackEnabled_ = true; }
    bool HasRollback() const { return rollback_.has_value(); }
    void Commit();
    virtual void Cancel();

    // While it is set, the content is that from before the changes. Without changes it cannot be set.
    bool GetUseRollback() const { return usesRollback_; }
    void SetUseRollback(bool value);

protected:
    virtual Ref<TBlob> CreateEmpty() { return New<TBlob>(isUnicode_); }
    bool KeepsRollback() const { return rollbackEnabled_; }
    void SaveToRollback();

    Bytes content_;
    bool isNull_ = true;

private:
    struct Saved {
        Bytes Content;
        bool IsNull;
        bool IsUnicode;
    };
    void SwapRollback();

    bool isUnicode_;
    bool rollbackEnabled_ = false;
    bool usesRollback_ = false;
    std::optional<Saved> rollback_;  // or, while usesRollback_ is set, the present content
};
