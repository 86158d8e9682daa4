/*
 * Content is a byte buffer reached by position; the text, stream and copy functions are built on
 * Read, Write and Truncate. Write, Truncate and a change of width call SaveToRollback before they
 * touch anything, so the first change stores the earlier state once. While GetUseRollback is on,
 * that state and the present one have changed places, and Commit and Cancel differ in which of the
 * two they drop.
 */
#include "data/Blob.h"

#include <algorithm>
#include <istream>
#include <ostream>
#include <utility>

#include "data/convert/ConvertCopy.h"
#include "runtime/Error.h"
#include "runtime/OnFailure.h"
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
    // With 4 bytes of content, 3 bytes written at position 10 land at 4 and make it 7. The maximum
    // below keeps the tail when the write ends inside the content.
    position = std::min(position, content_.size());
    content_.resize(std::max(content_.size(), position + from.size()));
    std::ranges::copy(from, content_.begin() + static_cast<std::ptrdiff_t>(position));
}

void TBlob::SetSize(std::size_t size) { content_.resize(size); }

void TBlob::Truncate(std::size_t size) {
    if (size >= content_.size()) return;
    SaveToRollback();
    content_.resize(size);
}

void TBlob::Clear() {
    Truncate(0);
    // Truncate returns early for an empty value, so one that is empty but not null still has its
    // state saved here.
    if (!isNull_) SaveToRollback();
    isNull_ = true;
}

Bytes TBlob::GetAsBytes() {
    Bytes bytes(GetSize());
    // Read is virtual and may deliver less than GetSize promised.
    bytes.resize(Read(0, bytes));
    return bytes;
}

void TBlob::SetAsBytes(std::span<const std::byte> bytes) {
    Truncate(0);
    // Writing nothing still resets isNull_, which makes an empty value differ from null.
    Write(0, bytes);
}

std::string TBlob::GetAsString() { return isUnicode_ ? EncodeUtf8(GetAsWideString()) : std::string(AsText(GetAsBytes())); }

void TBlob::SetAsString(std::string_view text) {
    if (!isUnicode_) return SetAsBytes(AsBytes(text));
    SetAsWideString(DecodeUtf8(text));
}

std::u16string TBlob::GetAsWideString() {
    auto bytes = GetAsBytes();
    if (!isUnicode_) return DecodeUtf8(AsText(bytes));
    // An odd byte count is rounded up, 5 to 6, so that a zero byte completes the last UTF-16 unit.
    bytes.resize((bytes.size() + 1) / 2 * 2);
    return WideTextOf(AsText(bytes));
}

void TBlob::SetAsWideString(std::u16string_view text) {
    if (!isUnicode_) return SetAsString(EncodeUtf8(text));
    SetAsBytes(std::as_bytes(std::span(text)));
}

void TBlob::SetIsUnicode(bool value) {
    if (value == isUnicode_) return;
    // The text must be read while the old width still holds. An empty value is not written again,
    // so null stays null.
    const std::string text = GetAsString();
    SaveToRollback();
    isUnicode_ = value;
    if (!text.empty()) SetAsString(text);
}

// Positions in text of the other width

namespace {

// The same place in a text of either width, in bytes.
struct TextPosition {
    std::size_t Ansi = 0;
    std::size_t Wide = 0;
};

// Walks UTF-8 text by characters and counts both widths until the chosen one reaches the position.
// In "aé" the Ansi position 3 matches Wide 4, while 2 is passed over and raises.
TextPosition FindPosition(std::string_view text, std::size_t TextPosition::*width, std::size_t position) {
    TextPosition place;
    while (place.*width < position && place.Ansi < text.size()) {
        const auto character = CutToCharacters(text.substr(place.Ansi), 1);
        place.Wide += DecodeUtf8(character).size() * sizeof(char16_t);
        place.Ansi += character.size();
    }
    if (place.*width != position) throw Exception("Invalid BLOB position");
    return place;
}

void CheckWidth(bool isRight) { VK_ASSERT(isRight, "The text has the other width", "MemData"); }

}  // namespace

std::size_t TBlob::GetAnsiSize() {
    CheckWidth(isUnicode_);
    return GetAsString().size();
}

std::size_t TBlob::GetWideSize() {
    CheckWidth(!isUnicode_);
    return GetAsWideString().size() * sizeof(char16_t);
}

std::size_t TBlob::AnsiToUniPos(std::size_t position) {
    CheckWidth(isUnicode_);
    return FindPosition(GetAsString(), &TextPosition::Ansi, position).Wide;
}

std::size_t TBlob::UniToAnsiPos(std::size_t position) {
    CheckWidth(!isUnicode_);
    return FindPosition(GetAsString(), &TextPosition::Wide, position).Ansi;
}

// Streams and copies

namespace {

constexpr std::size_t PieceSize = 65536;

}  // namespace

void TBlob::LoadFromStream(std::istream& stream) {
    Clear();
    // Flags left from earlier reading would make the seek fail.
    stream.clear();
    stream.seekg(0);
    stream.clear();  // a pipe has no start to go back to
    Bytes piece(PieceSize);
    // The last piece is usually short: of 70000 bytes the second read fails, yet gcount gives the
    // remaining 4464.
    for (std::size_t position = 0; stream.read(reinterpret_cast<char*>(piece.data()), PieceSize) || stream.gcount() > 0;) {
        const auto count = static_cast<std::size_t>(stream.gcount());
        Write(position, std::span(piece).first(count));
        position += count;
    }
    if (stream.bad()) throw Exception("The stream cannot be read");
}

void TBlob::SaveToStream(std::ostream& stream) {
    Bytes piece(PieceSize);
    for (std::size_t position = 0, count = 0; (count = Read(position, piece)) > 0; position += count) {
        stream.write(reinterpret_cast<const char*>(piece.data()), static_cast<std::streamsize>(count));
    }
    if (!stream) throw Exception("The stream cannot be written");
}

void TBlob::Assign(TBlob& source) {
    if (&source == this) return;
    // Clearing first leaves no old text for SetIsUnicode to convert.
    Clear();
    SetIsUnicode(source.IsUnicode());
    if (!source.IsNull()) SetAsBytes(source.GetAsBytes());
}

Ref<TBlob> TBlob::Clone(bool fromRollback, bool cloneData) {
    auto clone = CreateEmpty();
    if (!fromRollback && !cloneData) return clone;
    // The copy from before the changes is made by switching this object over for a moment; it must
    // be switched back on failure as well.
    const auto goBack = [this, before = usesRollback_] { SetUseRollback(before); };
    const OnFailure goBackAnyway(goBack);
    if (fromRollback) SetUseRollback(true);
    clone->Assign(*this);
    goBack();
    return clone;
}

// Rollback

void TBlob::SaveToRollback() {
    if (rollbackEnabled_ && !rollback_) rollback_.emplace(content_, isNull_, isUnicode_);
}

void TBlob::SwapRollback() {
    std::swap(content_, rollback_->Content);
    std::swap(isNull_, rollback_->IsNull);
    std::swap(isUnicode_, rollback_->IsUnicode);
}

void TBlob::SetUseRollback(bool value) {
    if (value == usesRollback_ || !rollback_) return;
    SwapRollback();
    usesRollback_ = value;
}

void TBlob::Commit() {
    // Puts the present content back in place first, or the reset would drop it.
    SetUseRollback(false);
    rollback_.reset();
}

void TBlob::Cancel() {
    SetUseRollback(true);
    // Set directly, because SetUseRollback(false) would swap the canceled content back in.
    usesRollback_ = false;
    rollback_.reset();
}
