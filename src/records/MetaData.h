#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "records/memory/MemData.h"
#include "runtime/Text.h"

// A table that is filled row by row, for answers that no query gives.
class TMetaDataTable final : public TMemData {
public:
    void AddField(std::string_view name, TDataType type, int length = 0);
    void AddRow(std::initializer_list<Variant> values);  // texts, 32-bit integers or Null; null where none is given

private:
    void InternalOpen() override {}
};

// Tells what a database contains: its tables, columns, procedures...
//
//     auto& tables = metaData.GetMetaData("Tables", {{"TABLE_SCHEMA", "sales"}});
//     while (const auto* table = tables.GetNextRecord()) ...
//
// Restrictions are names and values; one that is empty restricts nothing. Names of tables and the like are written as in SQL:
// MyTable means mytable, "MyTable" in quotes is taken as it is.
class TVkMetaData {
public:
    virtual ~TVkMetaData() = default;

    // The kind in any letter case; an empty one lists the kinds. The answer stands before its first record, and lasts until the
    // next question. Raises "Unsupported metadata kind".
    TMemData& GetMetaData(std::string_view kind, const NameValues& restrictions = {});

    virtual std::vector<std::string> GetMetaDataKindsList() const;
    virtual std::vector<std::string> GetRestrictionsList(std::string_view kind) const;  // none for an unknown kind

protected:
    // Answers the kinds that are not about this class itself. `kind` is in lower case.
    virtual TMemData& InternalGetMetaData(std::string_view kind, const NameValues& restrictions) = 0;
    [[noreturn]] static void RaiseUnsupportedKind();

    TMetaDataTable& NewTable();

private:
    TMemData& GetMetaDataKinds();
    TMemData& GetRestrictions(const NameValues& restrictions);

    std::unique_ptr<TMetaDataTable> table_;
};
