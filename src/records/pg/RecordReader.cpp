/*
 * Turns the rows of a result into records of a record set. While the result is described, the set
 * may put its own fields in place, row types get their members, and mapping rules are applied.
 * Rows then pass the cancel checks before RowReader stores them.
 */
#include "records/pg/RecordReader.h"

#include <algorithm>

#include "pg/format/CellConversion.h"
#include "pg/session/Connection.h"
#include "records/pg/MappedColumn.h"
#include "records/pg/RecordSet.h"

namespace {

PgFieldOptions OptionsOf(const TPgSQLRecordSet& set) {
    auto options = set.FieldOptions;
    // Trims only when both switches are on.
    options.TrimFixedChar &= set.TrimFixedChar;
    return options;
}

}  // namespace

// What is read for other records is shown as they are.
RecordReader::RecordReader(TPgSQLRecordSet& set, std::shared_ptr<RecordStorage>& storage)
    : RowReader(set.command_.GetConnection(), OptionsOf(set), storage),
      ShownZoneOffset((set.asker_ ? set.asker_->GetSettings() : connection_.GetCodecSettings()).ShownZoneOffset),
      OnCheckCancel(set.OnCheckCancel),
      set_(set) {}

void RecordReader::ReadOn(const CodecSettings& settings) {
    RowReader::ReadOn(settings);
    // Comes after the base call, so that blocks sent under other session settings are still shown
    // in the first one's zone.
    settings_.ShownZoneOffset = ShownZoneOffset;
    if (members_) members_->SetSettings(settings_);
}

void RecordReader::CheckCanceled() const {
    if ((set_.asker_ ? set_.asker_ : &set_)->breakFetch_) throw Exception("Query opening was canceled during data fetching");
}

void RecordReader::OnRows(RowBatch& rows) {
    CheckCanceled();
    if (OnCheckCancel && !dropsRows_) {
        // The callback may close or reopen the set. Holding the old storage keeps its address from
        // being reused, so the comparison can be relied on.
        const auto records = storage_;
        const auto use = connection_.GetSession()->Protocol.GetUse();
        dropsRows_ = OnCheckCancel();
        if (records != storage_ || use.expired()) throw Exception("The records were closed");
    }
    // Unlike CheckCanceled, which throws, a yes from the callback keeps the earlier records and
    // drops this batch and later ones.
    if (!dropsRows_) RowReader::OnRows(rows);
}

void RecordReader::OnCopyData(std::span<const std::byte> piece) {
    CheckCanceled();
    RowReader::OnCopyData(piece);
}

// Describing

void RecordReader::FieldsMade(TFieldDescs& fields) {
    settings_.ShownZoneOffset = ShownZoneOffset;
    set_.FieldsDescribed(fields);
    for (const auto& field : fields) {
        // Kept fields may still carry the mapping of an earlier result.
        if (field->IsColumn()) static_cast<TPgSQLFieldDesc&>(*field).Mapping = nullptr;
    }
}

bool RecordReader::FieldsDescribed() {
    members_.reset();
    const auto hasMembers = [](const auto& field) { return field->ObjectType != nullptr; };
    if (std::ranges::any_of(storage_->Fields, hasMembers)) {
        RowMembers::Describe(storage_->Fields, set_.keptFields_);
        members_ = std::make_unique<RowMembers>(storage_->Fields, connection_.GetTypes(), settings_);
    }
    for (const auto& one : storage_->Fields) {
        if (one->Kind != TFieldDescKind::fdkData) continue;  // those that the program has added
        auto& field = static_cast<TPgSQLFieldDesc&>(*one);
        const auto* rule = FindMapRule(field, set_.MapRules, connection_.MapRules);
        if (rule) MappedColumn::Apply(*rule, field, ShownZoneOffset);
    }
    // CompleteRecord uses members_ without a check, so this is true only when it exists.
    return members_ != nullptr;
}
