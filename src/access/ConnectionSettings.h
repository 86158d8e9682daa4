#pragma once

#include <cstdint>
#include <string>

#include "data/SortType.h"
#include "net/ConnectionOptions.h"

enum class TTimeKind : std::uint8_t { tkLocal, tkUTC };

// What a connection is told before it opens: plain values that are copied and compared whole. A provider adds its own.
struct ConnectionSettings : TransportOptions {
    ConnectionSettings() { Timeout = 15; }

    std::string Username;
    SecretText Password;
    std::string Database;
    bool MultipleConnections = true;  // the driver's own work may open a second connection

    // How values are read and shown.
    bool UuidWithBraces = true;
    TTimeKind TimeKind = TTimeKind::tkLocal;
    bool LineBreakConversion = false;
    TSortType DefaultSortType = TSortType::stCaseSensitive;

    bool operator==(const ConnectionSettings&) const = default;
};
