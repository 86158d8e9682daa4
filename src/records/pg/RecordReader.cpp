#include "records/pg/RecordReader.h"

#include <algorithm>

#include "data/convert/ConvertCopy.h"
#include "pg/format/CellConversion.h"
#include "pg/session/Connection.h"
#include "records/pg/MappedColumn.h"

void RecordReader::ReadOn(const CodecSettings& settings) {
    RowReader::ReadOn(settings);
    settings_.ShownZoneOffset = ShownZoneOffset;
    if (members_) members_->SetSettings(settings_);
}

void RecordReader::CheckCanceled() const {
    if (canceled_) throw Exception("Query opening was canceled during data fetching");
}

void RecordReader::OnRows(RowBatch& rows) {
    CheckCanceled();
    if (OnCheckCancel && !dropsRows_) {
        const auto records = storage_;
        const auto use = connection_.GetSession()->Protocol.GetUse();
        dropsRows_ = OnCheckCancel();
        if (records != storage_ || use.expired()) throw Exception("The records were closed");
    }
    if (!dropsRows_) RowReader::OnRows(rows);
}

void RecordReader::OnCopyData(std::span<const std::byte> piece) {
    CheckCanceled();
    RowReader::OnCopyData(piece);
}

// Describing

void RecordReader::FieldsMade(TFieldDescs& fields) {
    settings_.ShownZoneOffset = ShownZoneOffset;
    if (OnDescribed) OnDescribed(fields);
    for (const auto& field : fields) {
        if (field->IsColumn()) static_cast<TPgSQLFieldDesc&>(*field).Mapping = nullptr;
    }
}

const TVkMapRule* RecordReader::FindRule(const TPgSQLFieldDesc& field) const {
    return MapRules ? FindMapRule(field, *MapRules, connection_.MapRules) : nullptr;
}

bool RecordReader::FieldsDescribed() {
    const bool hasMembers = DescribeMembers();
    for (const auto& one : storage_->Fields) {
        if (one->Kind != TFieldDescKind::fdkData) continue;  // those that the program has added
        auto& field = static_cast<TPgSQLFieldDesc&>(*one);
        if (const auto* rule = FindRule(field)) MappedColumn::Apply(*rule, field, settings_.ShownZoneOffset);
    }
    return hasMembers;
}

bool RecordReader::DescribeMembers() {
    members_.reset();
    const auto hasMembers = [](const auto& field) { return field->ObjectType != nullptr; };
    if (std::ranges::none_of(storage_->Fields, hasMembers)) return false;
    const TFieldDescs none;
    RowMembers::Describe(storage_->Fields, FormerFields ? *FormerFields : none);
    members_ = std::make_unique<RowMembers>(storage_->Fields, connection_.GetTypes(), settings_);
    return true;
}
