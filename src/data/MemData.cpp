#include "data/MemData.h"

#include <algorithm>

void TMemData::InitData() {
    TData::InitData();
    position_ = -1;
}

const Item* TMemData::GetNextRecord() {
    if (position_ + 1 >= Count() && !Fetch()) {
        position_ = Count();
        return nullptr;
    }
    ++position_;
    return GetCurrentItem();
}

const Item* TMemData::GetPriorRecord() {
    position_ = std::max(position_ - 1, -1);
    return GetCurrentItem();
}

void TMemData::SetRecordNo(int number) {
    while (number > Count() && Fetch()) {
    }
    if (number >= 1 && number <= Count()) position_ = number - 1;
}
