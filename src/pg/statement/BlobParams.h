#pragma once

#include <cstdint>
#include <vector>

#include "access/Params.h"

class TPgSQLConnection;

// Blobs are values like others: the server is sent their content. Of a large object an oid column gets the OID, when the object's
// changes have been stored.

bool IsBlob(const Variant& value);
Variant GetSentValue(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection);
// Whether GetSentValue has to ask the server.
bool AsksServer(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection);

// Whether the type of the server's parameter decides what is sent: the OID or the content, text or bytes.
// Only `items` values of each array count, from `item` on: a statement that runs once for each row must not look at all of them
// each time.
enum class BlobKind : std::uint8_t { None, KnowsType, NeedsType };
BlobKind FindBlobs(const TParamDescs& params, int item, int items);

// The parameters with these values alone, and what the server is sent for the blobs among them. `types` are those of the
// parameters; where it is 0, a large object travels as its OID.
TParamDescs GetSentParams(const TParamDescs& params, int item, int items, const std::vector<std::uint32_t>& types,
                          TPgSQLConnection& connection);
