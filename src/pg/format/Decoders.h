#pragma once

#include <cstdint>
#include <string_view>

#include "data/RecordStorage.h"
#include "pg/values/CodecSettings.h"

struct DecodeContext {
    const CodecSettings& Settings;
    Arena& Memory;  // the result's, for values that are not simply a part of their row
};

// Fills the cell of one value that is not NULL. The value's bytes already lie in the result's arena, so slices may point
// there. A value of the wrong size or form raises.
using Decoder = void (*)(std::string_view value, Cell& cell, const DecodeContext& context);

// The decoder for a column of the server's type `typeOid` whose cells are of `type`; nullptr when there is none for that format.
// For a type of the user's own pass the OID that TPgSQLTypes::GetWireType gives.
Decoder FindDecoder(TDataType type, std::uint32_t typeOid, bool binary);
