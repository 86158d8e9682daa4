#pragma once

#include <string_view>

#include "pg/values/CodecSettings.h"
#include "pg/values/TimeStampText.h"

// Reads a date or time as the server reads a constant, in whatever style it is written: 2024-02-03T10:00Z, 3 Feb 2024 10:00 PM,
// 03.02.2024, 20240203, infinity... The settings tell whether 3/2/2024 is in February, and what the name of a zone means there.
//
// `type` is dtPgDate, dtPgTime, dtPgTimeTZ, dtPgTimeStamp or dtPgTimeStampTZ. What it has no room for is passed over, but a date
// gives the time of a dtPgTimeTZ its local zone.
// Raises the errors of TimeStampText.h.
//
// `isFromServer`: the server wrote it in the DateStyle of the settings, and names a zone as FindOffset reads it.
ParsedTimeStamp ReadTimeLiteral(std::string_view text, TDataType type, const CodecSettings& settings, bool isFromServer = false);

// Whether the text may name a time zone in a way that the server's setting timezone_abbreviations has a say in, such as IST.
bool HasZoneAbbreviation(std::string_view text);
