#pragma once

#include "data/Data.h"

// Records in memory, with a current position: before the first, on a record, or behind the last.
class TMemData : public TData {
public:
    // All records there are so far.
    virtual int GetRecordCount() const { return static_cast<int>(storage_->Items.size()); }

    bool GetBof() const { return position_ < 0; }
    bool GetEof() const { return (position_ >= Count() || Count() == 0) && !CanFetch(); }
    void SetToBegin() { position_ = -1; }
    virtual void SetToEnd() { position_ = Count(); }

    // They move first. nullptr when there is no such record.
    const Item* GetNextRecord();
    const Item* GetPriorRecord();
    const Item* GetCurrentItem() const { return position_ >= 0 && position_ < Count() ? storage_->Items[position_] : nullptr; }

    int GetRecordNo() const { return GetCurrentItem() ? position_ + 1 : 0; }  // from 1; 0 without a current record
    void SetRecordNo(int number);                                             // stays where it is when there is no such record

protected:
    // Asks the source for more records; false when none came.
    virtual bool Fetch() { return false; }
    virtual bool CanFetch() const { return false; }
    void InitData() override;

    int Count() const { return static_cast<int>(storage_->Items.size()); }

    int position_ = -1;
};
