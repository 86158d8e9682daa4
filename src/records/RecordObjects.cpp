/*
 * Makes a connection's record sets, loaders and metadata services through the functions of its
 * provider.
 */
#include "records/RecordObjects.h"

#include "records/Loader.h"
#include "records/MetaData.h"
#include "records/RecordSet.h"

std::unique_ptr<TVkRecordSet> TVkConnection::NewRecordSet() { return objects_->NewRecordSet(*this); }
std::unique_ptr<TVkLoader> TVkConnection::NewLoader() { return objects_->NewLoader(*this); }
std::unique_ptr<TVkMetaData> TVkConnection::NewMetaData() { return objects_->NewMetaData(*this); }

// Returns nullptr when the statement gives no records, so callers must test the result.
std::unique_ptr<TVkRecordSet> TVkConnection::OpenSQL(std::string_view sql) {
    auto rows = NewRecordSet();
    rows->GetCommand().SetSQL(sql);
    rows->Open();
    return rows->GetRecordCount() > 0 ? std::move(rows) : nullptr;
}
