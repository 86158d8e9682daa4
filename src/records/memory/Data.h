#pragma once

#include <functional>
#include <memory>

#include "data/Blob.h"
#include "data/CellValue.h"
#include "data/FieldDesc.h"
#include "records/memory/Compare.h"
#include "records/memory/RecBuf.h"
#include "records/memory/SharedRecords.h"
#include "runtime/FunctionRef.h"

// What a program sets for a set of records. A set that takes the place of another takes all of it over.
struct TDataSettings {
    std::function<void()> OnReopen;         // between closing and opening
    std::function<void()> OnFieldsChanged;  // there are other fields now, or none

    bool EmptyStringAsNull = false;   // when a text is put
    bool TrackChangedFields = false;  // see GetChanged
    bool TrimVarChar = false;         // strings, but those of fixed length, are read without the blanks at their end
};

// A set of records with their fields. Where they come from is the subclass's matter.
//
// The destructor closes nothing: a subclass that needs its InternalClose or InternalUnPrepare calls it in its own destructor.
class TData : public TDataSettings {
public:
    virtual ~TData() = default;
    TData(const TData&) = delete;
    TData& operator=(const TData&) = delete;

    void Prepare();
    void UnPrepare();
    bool GetPrepared() const { return prepared_; }
    void Open();
    void Close();   // what a caller of GetStorage holds stays readable
    void Reopen();  // nothing happens to a set that shares the records of another
    bool GetActive() const { return active_; }

    const TFieldDescs& Fields() const { return storage_->Fields; }
    const std::shared_ptr<RecordStorage>& GetStorage() const { return storage_; }

    // Values of one record of this set, which is a stored one or a RecBuf. The set that the records belong to reads and writes
    // them, also for the sets that share them.

    // The value as it is stored. Whoever looks at the cells of a record asks for them here: it may not have been read yet.
    const Cell& GetCell(const TFieldDesc& field, const Item& record) const {
        if (auto* partial = SharedOf(*storage_).Partial) partial->ReadField(field, record);
        return record.Cells()[field.FieldNo - 1];
    }

    Variant GetFieldAsVariant(const TFieldDesc& field, const Item& record) const;  // Null for null
    bool GetNull(const TFieldDesc& field, const Item& record) const { return GetCell(field, record).IsNull; }
    static Variant GetDataAsVariant(const Cell& cell, TDataType type) { return ::GetDataAsVariant(cell, type); }

    // GetFieldAsVariant for filters, which can also compare what is infinite.
    Variant GetFilterValue(const TFieldDesc& field, const Item& record) const;
    // The same for a text that is compared with the field: what it would be there, or the text when it cannot be put there.
    Variant GetFilterValueOf(const TFieldDesc& field, std::string_view text) const;

    // Texts are cut to the length of the field, and fractions rounded to its scale unless noRounding is set. Raises EConvertError
    // for a value that the field cannot hold, and the message of its constraint.
    void PutFieldAsVariant(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding = false) const;

    // With TrackChangedFields: whether the program has put a value into this field of the record.
    bool GetChanged(const TFieldDesc& field, const Item& record) const;
    void SetChanged(const TFieldDesc& field, RecBuf& record, bool value) const;

    // A copy of a large value, to be read or changed in parts. SetBlob stores it. They raise "Field is not BLOB".
    Ref<TBlob> GetBlob(const TFieldDesc& field, const Item& record) const;
    void SetBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const;

    // Called when a copy is inserted: what has been changed in it must not change in the original.
    virtual void PartFrom(const Item& /*original*/, RecBuf& /*copy*/) const {}

    // Compares two values that are not null: -1, 0 or 1. A text or the text of a field is compared with the text of anything.
    virtual int InternalCompareFieldValue(const Cell& a, TDataType aType, const Cell& b, TDataType bType,
                                          TCompareOptions options) const;
    // The same field of two records. Null comes first, or last with coInvertNullOrder.
    int CompareRecordFields(const Item& a, const Item& b, const TFieldDesc& field, TCompareOptions options) const;

protected:
    TData() : storage_(std::make_shared<RecordStorage>()) {}

    virtual void InternalPrepare() {}
    virtual void InternalUnPrepare() {}
    virtual void InternalOpen() = 0;
    virtual void InternalClose() {}

    // Opens the set by a function that tells whether there are records now. Meanwhile the program may call Close: the set is
    // closed afterwards.
    void OpenBy(const std::function<bool()>& open);
    // Called when the records are there; what it raises fails Open.
    virtual void AfterOpen() {}
    // Called before anything is closed. What it raises comes out of Close, which still closes all.
    virtual void BeforeClose() {}
    // True when these were the records of another set, which stays open.
    virtual bool ReleaseSharedData() { return false; }

    // Empties the set for the next result.
    virtual void InitData() { Renew(storage_); }

    // The set that the records belong to: another one when they are shared.
    virtual const TData& GetOwner() const { return *this; }

    // The set that tells what their values mean: that of the query, when they are read in parts.
    virtual const TData& GetInterpreter() const { return *this; }

    // What the functions for values above do there.
    virtual Variant ReadValue(const TFieldDesc& field, const Item& record) const;
    virtual Variant ReadFilterValue(const TFieldDesc& field, const Item& record) const { return ReadValue(field, record); }
    virtual Ref<TBlob> ReadBlob(const TFieldDesc& field, const Item& record) const;
    virtual void StoreBlob(const TFieldDesc& field, RecBuf& record, TBlob& blob) const;
    void ReplaceValue(const TFieldDesc& field, RecBuf& record, FunctionRef<void(Cell& cell, const Cell& old)> put) const;

    // Called when a value, or null, has been put into a field.
    virtual void FieldChanged(const TFieldDesc&, RecBuf&) const {}

    // Whether texts are read with CR LF where they hold LF.
    virtual bool NeedConvertEOL() const { return false; }

    // Whether the field shows that value. What is stored may say more.
    bool IsShown(const TFieldDesc& field, const Item& record, const Variant& value) const;

    // Stores a value that is not null. A provider adds its own types.
    virtual void PutDataFromVariant(const TFieldDesc& field, RecBuf& record, const Variant& value, bool noRounding) const;

    std::shared_ptr<RecordStorage> storage_;
    bool prepared_ = false;
    bool active_ = false;

private:
    // A value as the program reads it; statements take it as it is.
    Variant AsRead(const TFieldDesc& field, Variant value) const;
    Cell AsCompared(const TFieldDesc& field, const Cell& cell) const;
    void CheckRounded(const TFieldDesc& field, RecBuf& record, const Variant& value) const;

    bool isOpening_ = false;
    bool wantsClose_ = false;  // while it is being opened
    bool isClosing_ = false;
};
