/*
 * Brings GUIDs into one stored form, 38 characters in braces, and turns such texts back into 16
 * bytes. StoreGuidBytes spells its bytes as a text and hands that to StoreGuid, so the check and
 * the handling of errors lie in one place.
 */
#include "data/convert/ConvertGuid.h"

#include <cctype>

#include "data/convert/ConvertCopy.h"
#include "runtime/Bytes.h"
#include "runtime/Text.h"

namespace {

constexpr std::size_t GuidSize = 16;

bool IsGuidText(std::string_view text) {
    constexpr std::string_view form = "{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}";
    if (text.size() != form.size()) return false;
    for (std::size_t i = 0; i < form.size(); ++i) {
        const bool isHex = std::isxdigit(static_cast<unsigned char>(text[i])) != 0;
        if (form[i] == 'x' ? !isHex : text[i] != form[i]) return false;
    }
    return true;
}

}  // namespace

TConvertStatus StoreGuid(TValueConvertInfo& info, std::string_view text) {
    std::string guid(Trim(text));
    // Each brace is added by itself, so a text with only one of them is completed too.
    if (!guid.starts_with('{')) guid.insert(0, 1, '{');
    if (!guid.ends_with('}')) guid += '}';
    const bool isValid = IsGuidText(guid);
    if (!isValid) {
        if (!info.IgnoreConvertErrors) return csInvalidGUIDValue;
        guid = "{00000000-0000-0000-0000-000000000000}";
    }
    // Replaces the caller's DestLen, so Dest must have room for 38 characters.
    info.DestLen = GuidTextSize;
    StoreImage(info, dtGuid, guid);
    return isValid ? csSuccess : csInvalidGUIDValue;
}

TConvertStatus StoreGuidBytes(TValueConvertInfo& info, std::string_view bytes) {
    // The empty text becomes {} and fails the check: an error, or the GUID of zeros with errors
    // ignored.
    if (bytes.size() != GuidSize) return StoreGuid(info, "");
    auto text = BytesToHex(AsBytes(bytes), true);
    // The positions count the dashes already put in, so they must rise: 32 digits fall into groups
    // of 8, 4, 4, 4 and 12.
    for (const std::size_t position : {8u, 13u, 18u, 23u}) text.insert(position, 1, '-');
    return StoreGuid(info, text);
}

std::string GuidBytesOf(std::string_view text) {
    std::string digits, bytes(GuidSize, '\0');
    for (const char c : text) {
        if (c != '-' && c != '{' && c != '}') digits += c;
    }
    DecodeHex(digits, {reinterpret_cast<std::byte*>(bytes.data()), GuidSize});
    return bytes;
}
