#include "data/Blob.h"

#include <algorithm>

#include "data/convert/ConvertCopy.h"
#include "runtime/Text.h"

std::size_t TBlob::Read(std::size_t position, std::span<std::byte> to) {
    if (position >= content_.size()) return 0;
    const std::size_t count = std::min(to.size(), content_.size() - position);
    std::copy_n(content_.begin() + static_cast<std::ptrdiff_t>(position), count, to.begin());
    return count;
}

void TBlob::Write(std::size_t position, std::span<const std::byte> from) {
    SaveToRollback();
    isNull_ = false;
    position = std::min(position, content_.size());
    content_.resize(std::max(content_.size(), position + from.size()));
    std::ranges::copy(from, content_.begin() + static_cast<std::ptrdiff_t>(position));
}

void TBlob::Truncate(std::size_t size) {
    if (size >= content_.size()) return;
    SaveToRollback();
    content_.resize(size);
}

void TBlob::Clear() {
    Truncate(0);
    if (!isNull_) SaveToRollback();
    isNull_ = true;
}

Bytes TBlob::GetAsBytes() {
    Bytes bytes(GetSize());
    bytes.resize(Read(0, bytes));
    return bytes;
}

void TBlob::SetAsBytes(std::span<const std::byte> bytes) {
    Truncate(0);
    Write(0, bytes);
}

std::string TBlob::GetAsString() {
    const Bytes bytes = GetAsBytes();
    return isUnicode_ ? EncodeUtf8(WideTextOf(AsText(bytes))) : std::string(AsText(bytes));
}

void TBlob::SetAsString(std::string_view text) {
    if (!isUnicode_) return SetAsBytes(AsBytes(text));
    const std::u16string wide = DecodeUtf8(text);
    SetAsBytes(std::as_bytes(std::span(wide)));
}

void TBlob::SetIsUnicode(bool value) {
    if (value == isUnicode_) return;
    const std::string text = GetAsString();
    isUnicode_ = value;
    if (!text.empty()) SetAsString(text);
}

// Rollback

void TBlob::SaveToRollback() {
    if (rollbackEnabled_ && !rollback_) rollback_.emplace(content_, isNull_);
}

void TBlob::Cancel() {
    if (!rollback_) return;
    content_ = std::move(rollback_->Content);
    isNull_ = rollback_->IsNull;
    rollback_.reset();
}
