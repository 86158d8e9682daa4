/*
 * Supplies the table of functions that make the PostgreSQL record set, loader and metadata
 * objects.
 */
#include "records/RecordObjects.h"

#include "pg/session/Connection.h"
#include "records/pg/Loader.h"
#include "records/pg/MetaData.h"
#include "records/pg/RecordSet.h"

template <class Result, class Object> static std::unique_ptr<Result> New(TVkConnection& connection) {
    // The cast is unchecked, so the connection must be a TPgSQLConnection.
    return std::make_unique<Object>(static_cast<TPgSQLConnection&>(connection));
}

const TVkRecordObjects* GetPgRecordObjects() {
    static constexpr TVkRecordObjects objects{New<TVkRecordSet, TPgSQLRecordSet>, New<TVkLoader, TPgSQLLoader>,
                                              New<TVkMetaData, TPgSQLMetaData>};
    return &objects;
}
