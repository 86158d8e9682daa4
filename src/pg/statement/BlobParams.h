#pragma once

#include <cstdint>

#include "runtime/Variant.h"

class TBlob;
class TPgSQLConnection;

// Blobs are values like others: the server is sent their content. Of a large object an oid column gets the OID, when the object's
// changes have been stored. So does a parameter whose type is not known (0).

TBlob* BlobOf(const Variant& value);  // or nullptr
Variant GetSentValue(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection);
// Whether GetSentValue has to ask the server.
bool AsksServer(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection);
