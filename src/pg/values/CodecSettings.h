#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>

#include "runtime/Encoding.h"

// The server's DateStyle, as the session reads it. dsUnknown stands for texts that did not come from the server.
enum class TDateStyle : std::uint8_t { dsUnknown, dsISO, dsSQL, dsPostgres, dsGerman, dsRedwood };
enum class TDateOrder : std::uint8_t { doMDY, doDMY, doYMD, doShowTime, doHideTime };

// How money is written: $1,000.50, 1.000,50 €, CHF 1’000.50 or ￥1,000.
struct MoneyForm {
    std::int32_t Unit = 100;  // an amount of 1 travels as 100 cents, but as 1 yen
    char Point = '.';
    std::string Separator = ",";
    std::string Symbol = "$";
};

using ZoneAbbreviations = std::unordered_map<std::string, int>;  // in capitals, with their seconds east

// What the value formats need to know of a session. A result keeps a copy, so that a later SET does not change old rows.
struct CodecSettings {
    const Encoding* ClientEncoding = nullptr;  // nullptr is UTF-8: texts travel as they are
    TDateStyle DateStyle = TDateStyle::dsISO;
    TDateOrder DateOrder = TDateOrder::doYMD;
    TDateOrder InputOrder = TDateOrder::doMDY;               // in which the server reads 3/2/2024
    std::string TimeZone;                                    // by name; empty with dsISO, where times name their offset
    std::shared_ptr<const ZoneAbbreviations> Abbreviations;  // those of the server, when it has not the usual ones
    bool SqlIntervals = false;  // in the IntervalStyle sql_standard -1 2:00 is a day and two hours less
    bool IntegerDateTimes = true;
    bool WideMoney = true;  // 64 bits, since server 8.3
    MoneyForm Money;
    bool UuidWithBraces = true;
    bool TrimFixedChar = true;         // drop the padding of char(n)
    std::int32_t ShownZoneOffset = 0;  // values with a time zone are shown in it: the local offset, or 0 for UTC; seconds east
};
