#pragma once

#include <string>
#include <string_view>

#include "data/DataTypes.h"
#include "data/convert/ConvertInfo.h"

// Texts and bytes at the two ends of a conversion. By storage type, Source and Dest point at
//
//   dtString, dtWideString, dtGuid, dtBytes    the value itself; SourceLen is its length, DestLen the room
//   dtVarBytes                                 a 16-bit length word, then the bytes
//   the heap types, dtBytesRef, memos, blobs   a std::string_view. A new value lies in info.Memory
//
// Wide texts are UTF-16, and their lengths count units; other texts are UTF-8. No closing zero is written, and none is read but
// where a text of length -1 goes to one of the same width.

constexpr bool IsWideText(TDataType type) { return type == dtWideString || type == dtHeapWideString || type == dtWideMemo; }
constexpr bool IsStringType(TDataType type) { return type >= dtString && type <= dtHeapWideString; }
constexpr bool IsMemoType(TDataType type) { return type == dtMemo || type == dtWideMemo; }
constexpr bool IsTextType(TDataType type) { return IsStringType(type) || IsMemoType(type); }
constexpr bool IsBytesType(TDataType type) { return type >= dtBytes && type <= dtBlob; }
constexpr bool IsBlobType(TDataType type) { return IsMemoType(type) || type == dtBlob; }  // long ones

// UTF-16 units that lie somewhere in memory.
std::u16string WideTextOf(std::string_view units);

// The stored bytes.
std::string_view LoadBytes(const TValueConvertInfo& info, TDataType type);
// A text in UTF-8; `memory` holds it when it has to be converted. A memo is read from SourceOffset on, which is 0 afterwards.
std::string_view LoadText(TValueConvertInfo& info, TDataType type, std::string& memory);

// Measures a text of length -1.
void FindLength(TValueConvertInfo& info, TDataType type);

// These functions store a value from its unit SourceOffset on, counted as the destination counts, behind the first DestOffset
// units that are there already, and set DestLen to where the stored ones end. What a memo or blob has behind them stays.
// What does not fit gives csStringTruncated or csBinaryTruncated and is not stored, or, with errors ignored, cut between two
// characters. Memos and blobs have no limit when DestLen is 0 or less.
TConvertStatus StoreBytes(TValueConvertInfo& info, TDataType type, std::string_view bytes);
TConvertStatus StoreText(TValueConvertInfo& info, TDataType type, std::string_view text);
// The text form of another value, which makes no sense when cut: csValueOverflow, or csFractionTruncated for a number with a
// fraction whose whole part would fit. Only a memo takes a part of it.
TConvertStatus StoreValueText(TValueConvertInfo& info, TDataType type, std::string_view text, bool hasFraction = false);
// The bytes of another value, which have no offsets.
TConvertStatus StoreImage(TValueConvertInfo& info, TDataType type, std::string_view image);
