/*
 * Answers questions about a database with tables that are built in memory. GetMetaData handles the
 * two kinds that concern the service itself, using the list of kinds below, and passes the others
 * on to InternalGetMetaData of a derived class. An answer starts with NewTable, then gets its
 * fields and after them its rows, since a row fills its cells by the position of the fields.
 */
#include "records/MetaData.h"

#include <algorithm>
#include <array>

#include "runtime/Error.h"

// The table

void TMetaDataTable::AddField(std::string_view name, TDataType type, int length) {
    auto field = std::make_unique<TFieldDesc>();
    field->Name = field->ActualName = name;
    field->DataType = type;
    field->Length = length;
    field->Size = GetFieldDataSize(type, length);
    storage_->Fields.Add(std::move(field));
}

// Values go into the cells from the first one on, so there must not be more of them than fields.
// Texts are copied into the table's own memory, and the caller's may go afterwards.
void TMetaDataTable::AddRow(std::initializer_list<Variant> values) {
    auto* cell = storage_->AppendItem()->Cells();
    for (const auto& value : values) {
        if (value.IsText()) {
            cell->SetSlice(storage_->Memory.Copy(value.ToText()));
        } else if (!value.IsNull()) {
            cell->SetInteger(value.ToInt64());
        }
        ++cell;
    }
}

// The service

namespace {

// Restrictions that are not given are nullptr, which marks the end of the list. With all five
// given there is no such mark.
struct Kind {
    std::string_view Name;
    std::array<const char*, 5> Restrictions;
};

constexpr Kind kinds[] = {
    {"MetaDataKinds", {}},
    {"Restrictions", {"METADATA_NAME"}},
    {"Tables", {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "TABLE_TYPE"}},
    {"Columns", {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "COLUMN_NAME"}},
    {"Procedures", {"PROCEDURE_CATALOG", "PROCEDURE_SCHEMA", "PROCEDURE_NAME", "PROCEDURE_TYPE"}},
    {"ProcedureParameters", {"PROCEDURE_CATALOG", "PROCEDURE_SCHEMA", "PROCEDURE_NAME", "PARAMETER_NAME"}},
    {"Indexes", {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "INDEX_NAME"}},
    {"IndexColumns", {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "INDEX_NAME"}},
    {"Constraints", {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "CONSTRAINT_NAME", "CONSTRAINT_TYPE"}},
    {"ConstraintColumns", {"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "CONSTRAINT_NAME", "COLUMN_NAME"}},
};

}  // namespace

std::vector<std::string> TVkMetaData::GetMetaDataKindsList() const {
    std::vector<std::string> names;
    for (const auto& kind : kinds) names.emplace_back(kind.Name);
    return names;
}

std::vector<std::string> TVkMetaData::GetRestrictionsList(std::string_view kind) const {
    for (const auto& known : kinds) {
        if (!EqualsNoCase(known.Name, Trim(kind))) continue;
        const auto& all = known.Restrictions;
        // For "Tables" this stops at the fifth entry and returns four names; for "Constraints"
        // nothing is found and all five are returned.
        return {all.begin(), std::ranges::find(all, nullptr)};
    }
    return {};
}

void TVkMetaData::RaiseUnsupportedKind() { throw Exception("Unsupported metadata kind"); }

// Destroys the answer before, so references to that one end here.
TMetaDataTable& TVkMetaData::NewTable() {
    table_ = std::make_unique<TMetaDataTable>();
    return *table_;
}

TMemData& TVkMetaData::GetMetaData(std::string_view kind, const NameValues& restrictions) {
    const auto name = LowerAscii(Trim(kind));
    if (name.empty() || name == "metadatakinds") return GetMetaDataKinds();
    if (name == "restrictions") return GetRestrictions(restrictions);
    return InternalGetMetaData(name, restrictions);
}

TMemData& TVkMetaData::GetMetaDataKinds() {
    auto& table = NewTable();
    table.AddField("METADATA_NAME", dtString, 50);
    // The list is virtual: kinds that a derived class adds or leaves out are seen here as well.
    for (const auto& kind : GetMetaDataKindsList()) table.AddRow({kind});
    return table;
}

TMemData& TVkMetaData::GetRestrictions(const NameValues& restrictions) {
    // Either name is accepted for the restriction, and METAINFO_NAME wins when both are given.
    const auto* given = FindValue(restrictions, "METAINFO_NAME");
    if (!given) given = FindValue(restrictions, "METADATA_NAME");
    const auto name = given ? LowerAscii(Trim(*given)) : std::string();
    auto& table = NewTable();
    table.AddField("METADATA_NAME", dtString, 50);
    table.AddField("RESTRICTION_NAME", dtString, 50);
    // Without a name the restrictions of all listed kinds follow each other. A given name appears
    // in the rows in lower case, and an unknown one has no restrictions here, which leaves a table
    // with fields but without rows.
    for (const auto& kind : name.empty() ? GetMetaDataKindsList() : std::vector{name}) {
        for (const auto& restriction : GetRestrictionsList(kind)) table.AddRow({kind, restriction});
    }
    return table;
}
