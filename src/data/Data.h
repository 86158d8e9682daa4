#pragma once

#include <memory>

#include "data/FieldDesc.h"
#include "data/RecordStorage.h"
#include "runtime/Variant.h"

// A set of records with their fields. Where they come from is the subclass's matter.
//
// Subclasses whose close or unprepare reaches further than this class do it in their own destructor.
class TData {
public:
    virtual ~TData() = default;
    TData(const TData&) = delete;
    TData& operator=(const TData&) = delete;

    void Prepare();
    void UnPrepare();
    bool GetPrepared() const { return prepared_; }
    void Open();
    void Close();  // what a caller of GetStorage holds stays readable
    bool GetActive() const { return active_; }

    const TFieldDescs& Fields() const { return storage_->Fields; }
    const std::shared_ptr<RecordStorage>& GetStorage() const { return storage_; }

    // The value of a field of one record of this set; Null for null.
    virtual Variant GetFieldAsVariant(const TFieldDesc& field, const Item& record) const;
    static bool GetNull(const TFieldDesc& field, const Item& record) { return record.Cells()[field.FieldNo - 1].IsNull; }

protected:
    TData() : storage_(std::make_shared<RecordStorage>()) {}

    virtual void InternalPrepare() {}
    virtual void InternalUnPrepare() {}
    virtual void InternalOpen() = 0;
    virtual void InternalClose() {}

    // A fresh storage for the next result. Whoever reads the old one keeps it alive.
    virtual void InitData() { storage_ = std::make_shared<RecordStorage>(); }

    std::shared_ptr<RecordStorage> storage_;
    bool prepared_ = false;
    bool active_ = false;
};
