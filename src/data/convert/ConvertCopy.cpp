/*
 * Copies text and binary values between fields, cutting them to the room of the destination. Some
 * types lie directly in the memory that Source and Dest point to; for the others that memory holds
 * a string_view, and new contents come from info.Memory. LoadBytes and LoadText read, and all
 * writing ends in StoreBytes, which applies the offsets and reports the lengths. Lengths and
 * offsets count units, which are two bytes each for wide text. FindLength has to run before a load
 * if the source length is negative, since LoadBytes takes that as 0.
 */
#include "data/convert/ConvertCopy.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "data/RecordStorage.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

namespace {

// The most that the two-byte length in front of a dtVarBytes value can express.
constexpr std::size_t MaxVarBytes = 65535;

std::size_t UnitSize(TDataType type) { return IsWideText(type) ? sizeof(char16_t) : 1; }

bool IsInPlace(TDataType type) {
    return type == dtString || type == dtWideString || type == dtGuid || type == dtBytes || type == dtVarBytes;
}

std::size_t RoomFor(const TValueConvertInfo& info, TDataType type) {
    // A blob without a given length may grow without limit.
    if (IsBlobType(type) && info.DestLen <= 0) return std::numeric_limits<std::size_t>::max();
    const std::size_t room = static_cast<std::size_t>(std::max(info.DestLen - info.DestOffset, 0)) * UnitSize(type);
    // The room is what remains behind the offset: a length of 10 and an offset of 4 leave 6 units,
    // or 12 bytes of wide text.
    return type == dtVarBytes ? std::min(room, MaxVarBytes - static_cast<std::size_t>(info.DestOffset)) : room;
}

std::string_view SkipUnits(std::string_view bytes, int count, TDataType type) {
    return bytes.substr(std::min(static_cast<std::size_t>(std::max(count, 0)) * UnitSize(type), bytes.size()));
}

std::string_view CutBytes(TDataType type, std::string_view bytes, std::size_t size) {
    if (!IsTextType(type)) return bytes.substr(0, size);
    if (!IsWideText(type)) return CutText(bytes, size);
    // If the last unit kept is the first half of a surrogate pair, its other half is being cut
    // off, so it goes too.
    const bool endsInPair = size > 0 && (LoadLE<std::uint16_t>(bytes.data() + size - 2) & 0xFC00) == 0xD800;
    return bytes.substr(0, endsInPair ? size - 2 : size);
}

// A value outside the destination itself: its memory is always new, since records may share the old one.
void ReplaceSlice(TValueConvertInfo& info, std::size_t kept, std::string_view bytes, bool isBlob) {
    auto& slice = *static_cast<std::string_view*>(info.Dest);
    const auto end = kept + bytes.size();
    // Writing a blob at an offset keeps what lies behind the new part: XY at 2 turns abcdef into
    // abXYef. Writing at 0 replaces the whole value.
    const auto rest = isBlob && kept != 0 && end < slice.size() ? slice.substr(end) : std::string_view();
    char* memory = info.Memory->Allocate(end + rest.size());
    char* next = memory;
    for (const auto part : {slice.substr(0, kept), bytes, rest}) next = std::ranges::copy(part, next).out;
    slice = {memory, next};
}

}  // namespace

std::u16string WideTextOf(std::string_view units) {
    std::u16string text(units.size() / sizeof(char16_t), u'\0');
    // Copied bytewise, since the source need not be aligned for char16_t. An odd last byte is
    // dropped.
    if (!text.empty()) std::memcpy(text.data(), units.data(), text.size() * sizeof(char16_t));
    return text;
}

std::string_view LoadBytes(const TValueConvertInfo& info, TDataType type) {
    if (!IsInPlace(type)) return *static_cast<const std::string_view*>(info.Source);
    const auto* value = static_cast<const char*>(info.Source);
    // The value brings its own length in its first two bytes, so SourceLen is not used.
    if (type == dtVarBytes) return {value + 2, LoadLE<std::uint16_t>(value)};
    return {value, static_cast<std::size_t>(std::max(info.SourceLen, 0)) * UnitSize(type)};
}

void FindLength(TValueConvertInfo& info, TDataType type) {
    if (info.SourceLen >= 0 || !IsInPlace(type)) return;
    const auto* text = static_cast<const char*>(info.Source);
    const auto unit = UnitSize(type);
    // Wide text ends only where both bytes of a unit are 0, as a Latin letter has one zero byte
    // itself.
    std::size_t size = 0;
    while (text[size] != '\0' || (unit == 2 && text[size + 1] != '\0')) size += unit;
    info.SourceLen = static_cast<int>(size / unit);
}

std::string_view LoadText(TValueConvertInfo& info, TDataType type, std::string& memory) {
    auto bytes = LoadBytes(info, type);
    // The offset is used up here and set to 0, or StoreBytes would skip the same units again.
    if (IsMemoType(type)) bytes = SkipUnits(bytes, std::exchange(info.SourceOffset, 0), type);
    if (!IsWideText(type)) return bytes;
    // The result points into the caller's string, which must live as long as the view is used.
    return memory = EncodeUtf8(WideTextOf(bytes));
}

TConvertStatus StoreBytes(TValueConvertInfo& info, TDataType type, std::string_view bytes) {
    auto status = csSuccess;
    bytes = SkipUnits(bytes, info.SourceOffset, type);
    const auto offered = bytes.size();
    if (const auto room = RoomFor(info, type); bytes.size() > room) {
        status = IsTextType(type) ? csStringTruncated : csBinaryTruncated;
        // Unless errors are ignored, nothing has been written yet and the lengths are unchanged.
        if (!info.IgnoreConvertErrors) return status;
        bytes = CutBytes(type, bytes, room);
    }
    auto kept = static_cast<std::size_t>(info.DestOffset) * UnitSize(type);
    // Outside the destination itself there are no gaps.
    if (!IsInPlace(type)) kept = std::min(kept, static_cast<const std::string_view*>(info.Dest)->size());
    const auto size = kept + bytes.size();
    if (IsInPlace(type)) {
        auto* value = static_cast<char*>(info.Dest);
        // memmove, because source and destination may overlap.
        if (!bytes.empty()) std::memmove(value + (type == dtVarBytes ? 2 : 0) + kept, bytes.data(), bytes.size());
        if (type == dtVarBytes) StoreLE<std::uint16_t>(value, static_cast<std::uint16_t>(size));
    } else {
        ReplaceSlice(info, kept, bytes, IsBlobType(type));
    }
    // SourceLen reports what was there to copy before cutting, DestLen where the value now ends,
    // offset included. Eight bytes cut to a room of five at offset 0 give 8 and 5.
    info.SourceLen = static_cast<int>(offered / UnitSize(type));
    info.DestLen = static_cast<int>(size / UnitSize(type));
    return status;
}

TConvertStatus StoreText(TValueConvertInfo& info, TDataType type, std::string_view text) {
    if (!IsWideText(type)) return StoreBytes(info, type, text);
    const auto units = DecodeUtf8(text);
    return StoreBytes(info, type, {reinterpret_cast<const char*>(units.data()), units.size() * sizeof(char16_t)});
}

TConvertStatus StoreValueText(TValueConvertInfo& info, TDataType type, std::string_view text, bool hasFraction) {
    // Taken before storing, as StoreBytes overwrites DestLen when it cuts.
    const auto room = info.DestLen - info.DestOffset, offset = info.SourceOffset;
    if (!IsMemoType(type)) info.SourceOffset = 0;
    const auto status = StoreText(info, type, text);
    info.SourceOffset = offset;
    if (status != csStringTruncated) return status;
    if (!hasFraction) return IsMemoType(type) ? status : csValueOverflow;
    const auto point = text.find('.');
    // Losing decimals is milder than losing digits of the whole part: 123.456 in a room of 5 is a
    // truncated fraction, in a room of 2 an overflow.
    const bool wholePartFits = point != std::string_view::npos && static_cast<std::int64_t>(point) <= room;
    return wholePartFits ? csFractionTruncated : csValueOverflow;
}

TConvertStatus StoreImage(TValueConvertInfo& info, TDataType type, std::string_view image) {
    // An image is written whole and from the start, so both offsets are set aside and given back
    // afterwards.
    const auto source = std::exchange(info.SourceOffset, 0), dest = std::exchange(info.DestOffset, 0);
    const auto status = StoreBytes(info, type, image);
    info.SourceOffset = source;
    info.DestOffset = dest;
    return status;
}
