#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "runtime/DateTime.h"
#include "runtime/Variant.h"

// The rules of the time-stamp records. All fields zero is the empty stamp; without a date it is a time of day.

bool IsValidSQLTimeStamp(const TSQLTimeStamp& value);
// Also the zone: -12:59 to +14:00.
bool IsValidSQLTimeStampOffset(const TSQLTimeStampOffset& value);

// Raise EConvertError "Invalid SQL date/time values".
void RaiseIfInvalidSQLTimeStamp(const TSQLTimeStamp& value);
void RaiseIfInvalidSQLTimeStampOffset(const TSQLTimeStampOffset& value);

// With the zone given in minutes east of UTC.
TSQLTimeStampOffset WithZone(const TSQLTimeStamp& value, int minutes);

// The fields moved into the local zone, and the reverse: the same fields, said to be local.
TSQLTimeStamp ToLocalSQLTimeStamp(const TSQLTimeStampOffset& value);
TSQLTimeStampOffset WithLocalOffset(const TSQLTimeStamp& value);

// A date and time as people write it, also with the "T" of ISO 8601 in between, or as the format has written it. The parts that
// the text does not have are left at 1899-12-30 and 00:00.
std::optional<ParsedDateTime> TryStrToSQLTimeStamp(std::string_view text, std::string_view format,
                                                   const FormatSettings& settings = DefaultFormatSettings);

// The same with a zone behind a blank: 2020-01-01 10:00:00 -03:30. Without one it is 0. A zone that is none raises EConvertError.
std::optional<TSQLTimeStampOffset> TryParseSQLTimeStampOffset(std::string_view text);
TSQLTimeStampOffset ParseSQLTimeStampOffset(std::string_view text);  // "Could not parse SQL TimeStamp Offset string"

// What a variant of the same kind or a day count holds; null is the empty stamp. A day count is local time. For a zone, texts are
// read as well. Any other kind raises EVariantError.
TSQLTimeStamp VarToSQLTimeStamp(const Variant& value);
TSQLTimeStampOffset VarToSQLTimeStampOffset(const Variant& value);

// By a pattern of FormatDateTime, or the usual one, which leaves midnight out.
std::string SQLTimeStampToStr(const TSQLTimeStamp& value, std::string_view format,
                              const FormatSettings& settings = DefaultFormatSettings);
// The same for fields of text: a time of midnight is added behind it, then fractionDigits decimals.
std::string SQLTimeStampToText(const TSQLTimeStamp& value, std::string_view format, int fractionDigits = 0,
                               const FormatSettings& settings = DefaultFormatSettings);

std::string ZoneToStr(const TSQLTimeStampOffset& value);  // +05:30
