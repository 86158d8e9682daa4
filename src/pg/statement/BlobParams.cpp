#include "pg/statement/BlobParams.h"

#include "pg/format/Encoders.h"
#include "pg/session/Connection.h"
#include "pg/statement/LargeObject.h"
#include "pg/values/Spelling.h"
#include "pg/values/TypeCodes.h"

namespace {

TBlob* BlobOf(const Variant& value) {
    const auto* object = value.Get<Ref<TSharedObject>>();
    return object ? dynamic_cast<TBlob*>(object->Get()) : nullptr;
}

bool TakesOid(std::uint32_t typeOid) { return typeOid == 0 || typeOid == oidOid || IsNumberType(typeOid); }

}  // namespace

bool IsBlob(const Variant& value) { return BlobOf(value) != nullptr; }

bool AsksServer(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection) {
    const auto* object = dynamic_cast<TPgSQLLargeObject*>(BlobOf(value));
    return object && (!TakesOid(typeOid) || object->MustBeStored(connection));
}

Variant GetSentValue(const Variant& value, std::uint32_t typeOid, TPgSQLConnection& connection) {
    auto* blob = BlobOf(value);
    if (!blob) return value;
    auto* object = dynamic_cast<TPgSQLLargeObject*>(blob);
    if (object && TakesOid(typeOid)) return object->Store(connection);
    return GetContent(value, typeOid);
}

BlobKind FindBlobs(const TParamDescs& params) {
    auto kind = BlobKind::None;
    for (const auto& param : params) {
        for (const auto& value : param->GetValues()) {
            const auto* blob = BlobOf(value);
            if (!blob) continue;
            const bool knowsType = blob->IsUnicode() || blob->IsNull() || param->DataType != dtUnknown;
            if (!knowsType || dynamic_cast<const TPgSQLLargeObject*>(blob)) return BlobKind::NeedsType;
            kind = BlobKind::KnowsType;
        }
    }
    return kind;
}

TParamDescs GetSentParams(const TParamDescs& params, const std::vector<std::uint32_t>& types, TPgSQLConnection& connection) {
    TParamDescs sent;
    for (const auto& param : params) sent.Add(std::make_unique<TParamDesc>(*param));
    for (int index = 0; index < sent.Count(); ++index) {
        const auto place = static_cast<std::size_t>(index);
        auto values = sent[index].GetValues();
        for (auto& value : values) value = GetSentValue(value, place < types.size() ? types[place] : 0, connection);
        sent[index].SetValueArray(std::move(values));
    }
    return sent;
}
