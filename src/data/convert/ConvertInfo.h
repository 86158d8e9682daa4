#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/DateTime.h"

class Arena;

// How a conversion went. With errors ignored a failure may have stored a cut or clamped value.
enum class TConvertStatus : std::uint8_t {
    csSuccess,
    csBinaryTruncated,
    csStringTruncated,
    csDataTruncated,
    csFractionTruncated,
    csInvalidBinaryValue,
    csInvalidBlobValue,
    csInvalidDataMapping,
    csInvalidValueScale,
    csValueOverflow,
    csValueOutOfRange,
    csInvalidBooleanValue,
    csInvalidGUIDValue,
    csInvalidIntervalValue,
    csInvalidDateTimeValue,
    csInvalidSQLTimeStampValue,
    csInvalidIntegerValue,
    csInvalidNumericValue,
};
using enum TConvertStatus;

// The text for users, with one %s for the value; empty for csSuccess.
const char* GetConvertStatusMessage(TConvertStatus status);

// What a converter reads and writes. Lengths and offsets are characters for texts and bytes for binary values.
struct TValueConvertInfo {
    Arena* Memory = nullptr;  // for values that do not fit into Dest
    const void* Source = nullptr;
    int SourceOffset = 0;
    int SourceLen = 0;
    int SourceScale = 0;   // of a time stamp: how many digits of its second a text shows
    void* Dest = nullptr;  // may be the same place as Source
    int DestOffset = 0;
    int DestLen = 0;  // room, or precision of a decimal; afterwards the length of a text or binary value
    int DestScale = 0;
    bool IgnoreConvertErrors = false;
    std::string_view Format;  // of dates and times in texts
    const ::FormatSettings* FormatSettings = &DefaultFormatSettings;
};

using TConverterMethod = TConvertStatus (*)(TValueConvertInfo& info);
using TSizeConverterMethod = int (*)(int size);
