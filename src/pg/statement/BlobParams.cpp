/*
 * Decides whether a blob travels as its content or, for a large object whose target can hold a
 * number, as the OID that Store returns.
 */
#include "pg/statement/BlobParams.h"

#include "pg/format/Encoders.h"
#include "pg/session/Connection.h"
#include "pg/statement/LargeObject.h"
#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"

TBlob* BlobOf(const Variant& value) {
    const auto* object = value.Get<Ref<TSharedObject>>();
    return object ? dynamic_cast<TBlob*>(object->Get()) : nullptr;
}

static bool TakesOid(std::uint32_t typeOid) { return typeOid == 0 || typeOid == oidOid || IsNumberType(typeOid); }

bool AsksServer(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection) {
    const auto* object = dynamic_cast<TPgSQLLargeObject*>(BlobOf(value));
    // Reading the content asks the server; an OID does so only while the object still has to be
    // stored.
    return object && (!TakesOid(typeOid) || object->MustBeStored(connection));
}

Variant GetSentValue(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection) {
    auto* object = dynamic_cast<TPgSQLLargeObject*>(BlobOf(value));
    return object && TakesOid(typeOid) ? object->Store(connection) : GetContent(value, typeOid);
}
