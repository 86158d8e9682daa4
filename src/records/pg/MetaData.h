#pragma once

#include "records/MetaData.h"
#include "records/pg/RecordSet.h"

// What the catalog of a PostgreSQL server says. The connection must be open, and outlive this object.
//
// Beside the listed restrictions most kinds take TABLE_OID, INDEX_OID and the like. SCOPE=LOCAL stands for the schemas of the
// search path, whatever schema is given.
class TPgSQLMetaData final : public TVkMetaData {
public:
    explicit TPgSQLMetaData(TPgSQLConnection& connection) : connection_(connection) {}

    std::vector<std::string> GetMetaDataKindsList() const override;
    std::vector<std::string> GetRestrictionsList(std::string_view kind) const override;

protected:
    TMemData& InternalGetMetaData(std::string_view kind, const NameValues& restrictions) override;

private:
    TMemData& GetProcedureParameters(const NameValues& restrictions);

    TPgSQLConnection& connection_;
    std::unique_ptr<TPgSQLRecordSet> records_;  // of the last answer
};
