#pragma once

#include <span>
#include <string>
#include <string_view>

#include "pg/gis/Geometry.h"
#include "runtime/Bytes.h"

// The server's extended well-known binary format, with the least significant byte first.

// What the server sends is taken as it is: only the format is checked.
TPgGisBaseGeom ReadEwkb(std::span<const std::byte> bytes);
void WriteEwkb(ByteBuffer& out, const TPgGisBaseGeom& geometry);

// The same as hexadecimal digits, the text form of a geometry column.
TPgGisBaseGeom ReadHexEwkb(std::string_view hex);
std::string WriteHexEwkb(const TPgGisBaseGeom& geometry);
