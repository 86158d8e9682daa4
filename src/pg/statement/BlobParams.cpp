#include "pg/statement/BlobParams.h"

#include "pg/LargeObject.h"

namespace {

TBlob* BlobOf(const Variant& value) {
    const auto* object = value.Get<Ref<TSharedObject>>();
    return object ? dynamic_cast<TBlob*>(object->Get()) : nullptr;
}

// The first value that is not null tells what the others are.
bool HasBlobs(const TParamDesc& param) {
    for (int item = 0; item < param.GetArraySize(); ++item) {
        const auto& value = param.GetItemValue(item);
        if (!value.IsNull()) return BlobOf(value) != nullptr;
    }
    return false;
}

Variant ContentOf(TBlob& blob, TPgSQLConnection& connection) {
    if (dynamic_cast<TPgSQLLargeObject*>(&blob)) return StoreLargeObject(blob, connection);
    if (blob.IsNull()) return Variant::NullValue();
    if (blob.IsUnicode()) return blob.GetAsString();
    return blob.GetAsBytes();
}

}  // namespace

BlobParams::BlobParams(const TParamDescs& params, TPgSQLConnection& connection) {
    for (const auto& param : params) {
        if (!HasBlobs(*param)) continue;
        std::vector<Variant> given, sent;
        for (int item = 0; item < param->GetArraySize(); ++item) {
            const auto& value = param->GetItemValue(item);
            auto* blob = BlobOf(value);
            given.push_back(value);
            sent.push_back(blob ? ContentOf(*blob, connection) : value);
        }
        given_.emplace_back(param.get(), std::move(given));
        param->SetValueArray(std::move(sent));
    }
}

BlobParams::~BlobParams() {
    for (auto& [param, values] : given_) param->SetValueArray(std::move(values));
}
