#include "pg/statement/BlobParams.h"

#include <algorithm>
#include <span>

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
    auto* object = dynamic_cast<TPgSQLLargeObject*>(BlobOf(value));
    return object && TakesOid(typeOid) ? object->Store(connection) : GetContent(value, typeOid);
}

static std::span<const Variant> GetItems(const TParamDesc& param, int item, int items) {
    const std::span all(param.GetValues());
    const auto first = std::min<std::size_t>(all.size(), item);
    return all.subspan(first, std::min<std::size_t>(all.size() - first, items));
}

BlobKind FindBlobs(const TParamDescs& params, int item, int items) {
    auto kind = BlobKind::None;
    for (const auto& param : params) {
        for (const auto& value : GetItems(*param, item, items)) {
            const auto* blob = BlobOf(value);
            if (!blob) continue;
            const bool knowsType = blob->IsUnicode() || blob->IsNull() || param->DataType != dtUnknown;
            if (!knowsType || dynamic_cast<const TPgSQLLargeObject*>(blob)) return BlobKind::NeedsType;
            kind = BlobKind::KnowsType;
        }
    }
    return kind;
}

TParamDescs GetSentParams(const TParamDescs& params, int item, int items, const std::vector<std::uint32_t>& types,
                          TPgSQLConnection& connection) {
    TParamDescs sent;
    for (const auto& param : params) {
        const auto type = types[static_cast<std::size_t>(sent.Count())];
        std::vector<Variant> values;
        for (const auto& value : GetItems(*param, item, items)) values.push_back(GetSentValue(value, type, connection));
        auto& copy = sent.Add(std::make_unique<TParamDesc>(param->Name));
        copy.DataType = param->DataType;
        copy.SetValueArray(std::move(values));
    }
    return sent;
}
