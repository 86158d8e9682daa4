#include "pg/statement/RowReader.h"

#include <algorithm>
#include <limits>

#include "access/KeyFields.h"
#include "data/convert/ConvertCopy.h"
#include "pg/format/MappedColumn.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

namespace {

// The value itself, until its type is known.
void KeepBytes(std::string_view value, Cell& cell, const DecodeContext&) { cell.SetSlice(value); }

}  // namespace

RowReader::RowReader(TPgSQLConnection& connection, const PgFieldOptions& options, std::shared_ptr<RecordStorage>& storage,
                     const std::atomic<bool>& canceled)
    : connection_(connection), options_(options), storage_(storage), canceled_(canceled) {}

void RowReader::Restart() {
    CommandResult::Restart();
    told_ = untoldSize_ = 0;
    hasRun_ = false;
}

// Describing

void RowReader::SetSettings(const CodecSettings& settings) {
    settings_ = settings;
    settings_.TrimFixedChar &= options_.TrimFixedChar;
    if (members_) members_->SetSettings(settings_);
}

void RowReader::ReadOn(const CodecSettings& settings) {
    const bool wereLasting = HasLastingStyles(settings_);
    SetSettings(settings);
    if (HasLastingStyles(settings_) == wereLasting) return;
    LookUpStyles();
    FindStyledFields();
}

// Dates and intervals inside of other values

bool RowReader::IsRestyled(const TPgSQLFieldDesc& field) const {
    if (HasLastingStyles(settings_) || options_.AllFieldsAsText || !IsColumn(field)) return false;
    return !options_.KeepsStyles || connection_.GetTypes().GetRowType(field.TypeOID);  // members are read from such a text
}

void RowReader::LookUpStyles() {
    if (HasLastingStyles(settings_)) return;
    auto& types = connection_.GetTypes();
    std::vector<std::uint32_t> oids;
    for (const auto& one : storage_->Fields) {
        const auto* field = dynamic_cast<const TPgSQLFieldDesc*>(one.get());
        if (field && IsRestyled(*field) && types.NeedsStyles(field->TypeOID)) oids.push_back(field->TypeOID);
    }
    if (!oids.empty()) types.LookUpStyles(oids, CatalogQueryOf(connection_));
    settings_.StyledTypes = types.GetStyledTypes();
}

void RowReader::FindStyledFields() {
    for (const auto& field : styledFields_) decoders_[static_cast<std::size_t>(field.Index)] = field.Decode;
    styledFields_.clear();
    if (HasLastingStyles(settings_)) return;
    for (const auto& one : storage_->Fields) {
        const auto* field = dynamic_cast<const TPgSQLFieldDesc*>(one.get());
        if (!field || !IsRestyled(*field) || !IsStyled(field->TypeOID, settings_)) continue;
        const auto family = FamilyOf(field->Stored().DataType);
        const bool isText = family == PgFamily::Text || family == PgFamily::WideText || HasParts(family);
        if (!isText) continue;  // a date itself
        auto& decoder = decoders_[static_cast<std::size_t>(field->ActualFieldNo)];
        if (decoder == &KeepBytes) continue;  // read later
        styledFields_.push_back({field->ActualFieldNo, field->TypeOID, std::exchange(decoder, &KeepBytes)});
        keepsRows_ = true;
    }
}

void RowReader::ReadStyled(const StyledField& field, Cell& cell) const {
    if (cell.IsNull) return;
    auto settings = settings_;
    settings.ClientEncoding = nullptr;
    auto text = std::string(cell.Text());
    if (settings_.ClientEncoding) text = settings_.ClientEncoding->Decode(AsBytes(text), Encoding::Unmappable::Raise);
    auto& memory = storage_->Memory;
    field.Decode(memory.Copy(Restyle(text, field.Type, settings)), cell, {settings, memory});
}

// The server tells what a script has set when all its statements have run, and leaves out what is as before by then.
void RowReader::ReadLaterSettings() {
    SetSettings(connection_.GetCodecSettings());
    LookUpStyles();
    if (settings_.DateStyle == TDateStyle::dsISO) return;
    const auto text = UpperAscii(Script->Text);
    const auto has = [&](std::string_view word) { return text.find(word) != text.npos; };
    const bool setsStyle = has("DATESTYLE") || has("TIMEZONE") || has("TIME ZONE");
    const auto isMoment = [this](int index) {
        const auto& field = static_cast<const TPgSQLFieldDesc&>(storage_->Fields[index]);
        if (field.TypeOID == oidInterval || !IsStyled(field.TypeOID, settings_)) return false;
        return IsRestyled(field) || FindBuiltInType(field.TypeOID);
    };
    if (setsStyle && (changesBehind_ || has("SET LOCAL")) && std::ranges::any_of(laterFields_, isMoment)) {
        throw Exception("The DateStyle or TimeZone of these rows is unknown. Set it in a statement of its own");
    }
}

// Of several results the last one with rows stays.
void RowReader::OnFields(const TPgSQLItemDescs& fields) {
    CommandResult::OnFields(fields);
    Describe(fields, true);
}

void RowReader::Describe(const TPgSQLItemDescs& columns, bool isResult) {
    SetSettings(connection_.GetCodecSettings());
    Renew(storage_);
    told_ = untoldSize_ = 0;
    laterFields_.clear();
    styledFields_.clear();
    members_.reset();
    changesBehind_ = false;
    if (Script) changes_ = connection_.GetProtocol().CountChanges();
    settingsFollow_ = isResult && Script && hasRun_;
    if (!settingsFollow_ && !HasRules() && TakeLayout(columns)) return;
    decoders_.clear();
    decoders_.reserve(columns.size());
    keepsRows_ = false;
    for (const auto& column : columns) {
        auto field = std::make_unique<TPgSQLFieldDesc>();
        field->Name = field->ActualName = column.Name;
        field->ActualFieldNo = static_cast<int>(decoders_.size());
        field->TableOID = column.TableOID;
        field->TableColumn = static_cast<std::int16_t>(column.TableColumn);
        field->IsTableColumn = column.TableOID != 0 && column.TableColumn > 0;
        field->TypeOID = column.TypeOID;
        field->TypeModifier = column.TypeModifier;
        field->TextFormat = column.FormatCode == TextFormat;
        decoders_.push_back(&KeepBytes);
        storage_->Fields.Add(std::move(field));
    }
    if (OnDescribed) {
        const auto records = storage_;
        OnDescribed(records->Fields);
        if (storage_ != records) throw Exception("The records were closed");
    }
    storage_->Fields.MakeNamesUnique();
    for (std::size_t i = 0; i < columns.size(); ++i) {
        auto& field = static_cast<TPgSQLFieldDesc&>(storage_->Fields[static_cast<int>(i)]);
        field.Mapping = nullptr;
        const auto& types = connection_.GetTypes();
        const bool isUnclear = types.HasMoney(field.TypeOID) && !connection_.IsMoneyFormKnown();
        const bool mayHaveChanged = isResult && types.GetRowType(field.TypeOID);
        const bool mayHaveStyles = isResult && IsRestyled(field) && types.NeedsStyles(field.TypeOID);
        if (settingsFollow_ || isUnclear || mayHaveChanged || mayHaveStyles || types.NeedsLookUp(field.TypeOID) ||
            !SetType(field)) {
            laterFields_.push_back(field.ActualFieldNo);
            keepsRows_ = true;
        }
    }
    FindStyledFields();
    if (laterFields_.empty()) {
        DescribeMembers();
        ApplyRules();
    }
    KeepLayout(columns);
}

bool RowReader::TakeLayout(const TPgSQLItemDescs& columns) {
    if (!Layout || Layout->Columns != columns || Layout->Options != options_ ||
        Layout->TypeOptions != connection_.GetTypes().Options) {
        return false;
    }
    storage_->Fields.Share(Layout->Fields);
    decoders_ = Layout->Decoders;
    keepsRows_ = Layout->KeepsRows;
    return true;
}

// Only for columns of built-in types: what another type is may change.
void RowReader::KeepLayout(const TPgSQLItemDescs& columns) {
    const auto isBuiltIn = [](const auto& column) { return FindBuiltInType(column.TypeOID) != nullptr; };
    if (!Layout || HasRules() || !laterFields_.empty() || !std::ranges::all_of(columns, isBuiltIn)) return;
    *Layout = {columns, options_, connection_.GetTypes().Options, {}, decoders_, keepsRows_};
    Layout->Fields.Share(storage_->Fields);
}

void RowReader::DescribeMembers() {
    const auto hasMembers = [](const auto& field) { return field->ObjectType != nullptr; };
    if (std::ranges::none_of(storage_->Fields, hasMembers)) return;
    const TFieldDescs none;
    RowMembers::Describe(storage_->Fields, FormerFields ? *FormerFields : none);
    for (const auto& one : storage_->Fields) {
        auto& field = static_cast<TPgSQLFieldDesc&>(*one);
        if (field.ParentField && WantsDigits(field)) field.DataType = dtPgNumeric;
    }
    members_ = std::make_unique<RowMembers>(storage_->Fields, connection_.GetTypes(), settings_);
}

// Mapping rules

bool RowReader::HasRules() const { return MapRules && MapRules->Enabled && MapRules->Count() + connection_.MapRules.Count() > 0; }

const TVkMapRule* RowReader::FindRule(const TPgSQLFieldDesc& field) const {
    return HasRules() ? FindMapRule(field, *MapRules, connection_.MapRules) : nullptr;
}

// A rule gets all digits, whatever the options make of a number. Only as bytes a number is what it is to the options.
bool RowReader::WantsDigits(const TPgSQLFieldDesc& field) const {
    if (field.DataType == dtPgNumeric || connection_.GetTypes().GetWireType(field.TypeOID) != oidNumeric) return false;
    const auto* rule = FindRule(field);
    return rule && !IsBytesType(rule->FieldType);
}

void RowReader::ApplyRules() {
    if (!HasRules()) return;
    for (const auto& one : storage_->Fields) {
        if (one->Kind != TFieldDescKind::fdkData) continue;  // those that the program has added
        auto& field = static_cast<TPgSQLFieldDesc&>(*one);
        if (const auto* rule = FindRule(field)) MappedColumn::Apply(*rule, field, settings_.ShownZoneOffset);
    }
}

bool RowReader::SetType(TPgSQLFieldDesc& field) {
    const auto& types = connection_.GetTypes();
    auto type = types.GetFieldType(field.TypeOID, field.TypeModifier, options_);
    field.DatabaseType = type.DatabaseType;
    field.DataType = type.DataType;
    if (WantsDigits(field)) type = types.GetFieldType(field.TypeOID, field.TypeModifier, options_, dtPgNumeric);
    field.DataType = type.DataType;
    field.SubDataType = type.SubDataType;
    field.Length = type.Length;
    field.Scale = type.Scale;
    field.Size = type.Size;
    field.Fixed = type.Fixed;
    field.ObjectType = field.DataType == dtObject ? types.GetRowType(field.TypeOID) : nullptr;
    // The row identifier of old tables is a number, not a large object.
    if (field.DataType == dtPgLargeObject && field.TableColumn < 0 && EqualsNoCase(field.Name, "oid")) {
        field.DataType = dtUInt32;
        field.Size = GetFieldDataSize(dtUInt32, 0);
    }

    const auto decoder = FindDecoder(field.DataType, type.WireType, !field.TextFormat);
    if (!decoder) return false;
    decoders_[static_cast<std::size_t>(field.ActualFieldNo)] = decoder;
    keepsRows_ |= !IsInline(FamilyOf(field.DataType));
    return true;
}

// The column had another type when its format was chosen. The statement has run, and must not run again for that.
void RowReader::HaveTextsOf(TPgSQLFieldDesc& field) {
    struct Texts final : ResultHandler {
        void OnRows(RowBatch& rows) override {
            if (HasText || Next == Cells.end()) RaiseUnexpectedResponse();
            (*Next)->SetSlice(Memory.Copy(AsText(ReadOnlyValue(rows).Rest())));
            HasText = true;
        }
        void OnComplete(const CommandTag&) override {
            if (!std::exchange(HasText, false)) RaiseUnexpectedResponse();
            ++Next;
        }
        explicit Texts(Arena& memory) : Memory(memory) {}
        Arena& Memory;
        std::vector<Cell*> Cells;
        std::vector<Cell*>::iterator Next;
        bool HasText = false;
    } texts(storage_->Memory);
    for (auto* item : storage_->Items) {
        if (auto& cell = item->Cells()[field.ActualFieldNo]; !cell.IsNull) texts.Cells.push_back(&cell);
    }
    texts.Next = texts.Cells.begin();

    const std::uint32_t type[] = {field.TypeOID};
    PgRequest request(connection_.GetProtocol(), texts);
    request.Parse("", "SELECT $1", type);
    for (const auto* cell : texts.Cells) {
        auto& out = request.BeginBind("", "", {&BinaryFormat, 1}, 1);
        out.AppendBE<std::int32_t>(static_cast<std::int32_t>(cell->Text().size()));
        out.Append(cell->Text());
        request.EndBind({&TextFormat, 1});
        request.Execute("");
    }
    request.Run();
    field.TextFormat = true;
}

void RowReader::Finish() {
    if (laterFields_.empty()) return;
    try {
        ReadLaterFields();
    } catch (const EUnexpectedResponse&) {
        connection_.GetProtocol().RaiseUnexpected();
    }
}

void RowReader::ReadLaterFields() {
    std::vector<std::uint32_t> oids;
    const auto fieldAt = [this](int index) -> TPgSQLFieldDesc& { return static_cast<TPgSQLFieldDesc&>(storage_->Fields[index]); };
    for (const int index : laterFields_) oids.push_back(fieldAt(index).TypeOID);
    LookUpTypes(connection_, oids);
    settings_.Money = connection_.GetCodecSettings().Money;
    settingsFollow_ ? ReadLaterSettings() : LookUpStyles();

    for (const int index : laterFields_) {
        if (auto& field = fieldAt(index); !SetType(field)) {
            if (IsSuspended)
                throw Exception("The type of column " + field.ActualName + " has changed. Execute the statement again");
            HaveTextsOf(field);
            SetType(field);
        }
    }
    FindStyledFields();
    const DecodeContext context{settings_, storage_->Memory};
    for (const int index : laterFields_) {
        const auto styled = std::ranges::find(styledFields_, index, &StyledField::Index);
        const auto decode = decoders_[static_cast<std::size_t>(index)];
        for (auto* item : storage_->Items) {
            auto& cell = item->Cells()[index];
            if (styled != styledFields_.end()) {
                ReadStyled(*styled, cell);
            } else if (!cell.IsNull) {
                decode(cell.Text(), cell, context);
            }
        }
    }
    laterFields_.clear();

    DescribeMembers();
    ApplyRules();
    if (!members_) return;
    for (auto*& item : storage_->Items) {
        const auto* columns = item->Cells();
        item = storage_->NewItem();
        members_->Read(columns, item->Cells(), storage_->Memory);
    }
}

// Rows

void RowReader::OnRows(RowBatch& rows) {
    CommandResult::OnRows(rows);
    if (canceled_) throw Exception("Query opening was canceled during data fetching");
    if (OnCheckCancel && !dropsRows_) {
        const auto records = storage_;
        const auto use = connection_.GetSession()->Protocol.GetUse();
        dropsRows_ = OnCheckCancel();
        if (records != storage_ || use.expired()) throw Exception("The records were closed");
    }
    if (dropsRows_) return;
    if (storage_->Items.empty()) ReserveFor(rows);
    const auto* start = rows.Position();
    for (std::span<const std::byte> row; rows.Next(row);) AddRow(row);
    untoldSize_ += static_cast<std::size_t>(rows.Position() - start);
    const bool isMuch = storage_->Items.size() >= told_ + EarlyRows || untoldSize_ >= EarlySize;
    WantsWait = OnRowsReady && laterFields_.empty() && isMuch;
}

// A small result has arrived as a whole, and gets memory of just its size.
void RowReader::ReserveFor(RowBatch rows) {
    const auto itemSize = sizeof(Item) + decoders_.size() * sizeof(Cell);
    std::size_t count = 0, size = 0;
    for (std::span<const std::byte> row; rows.Next(row); ++count) size += itemSize + (keepsRows_ ? (row.size() + 7) & ~7ull : 0);
    storage_->Memory.Reserve(size);
    storage_->Items.reserve(count);
}

void RowReader::AddRow(std::span<const std::byte> row) {
    auto& storage = *storage_;
    WireReader reader(keepsRows_ ? AsBytes(storage.Memory.Copy(AsText(row))) : row);
    if (reader.ReadWord() != decoders_.size()) RaiseUnexpectedResponse();
    const DecodeContext context{settings_, storage.Memory};
    auto* const cells = storage.AppendItem()->Cells();
    auto* cell = cells;
    for (const auto decode : decoders_) {
        if (WireReader value; reader.ReadValue(value)) decode(AsText(value.Rest()), *cell, context);
        ++cell;
    }
    for (const auto& field : styledFields_) ReadStyled(field, cells[field.Index]);
    if (members_) members_->Read(cells, cells, storage.Memory);
}

void RowReader::OnWait() {
    const auto first = std::exchange(told_, storage_->Items.size());
    WantsWait = false;
    untoldSize_ = 0;
    OnRowsReady(first, told_);
}

// COPY ... TO STDOUT

void RowReader::OnCopyOut() {
    HasFields = true;
    Describe({{.Name = "STDOUT", .TypeOID = oidBytea, .TypeSize = -1, .TypeModifier = -1, .FormatCode = BinaryFormat}});
    copied_.emplace();
    copied_->AppendBE<std::int16_t>(1);
    copied_->AppendBE<std::int32_t>(0);
}

void RowReader::OnCopyData(std::span<const std::byte> piece) {
    constexpr std::size_t maxSize = std::numeric_limits<std::int32_t>::max();
    if (canceled_) throw Exception("Query opening was canceled during data fetching");
    if (!copied_) RaiseUnexpectedResponse();
    if (copied_->Size() + piece.size() > maxSize) throw Exception("COPY TO STDOUT sends more than 2 GB");
    copied_->Append(piece);
}

void RowReader::OnComplete(const CommandTag& tag) {
    CommandResult::OnComplete(tag);
    if (Script) changesBehind_ |= connection_.GetProtocol().CountChanges() != changes_ || tag.CommandName == "ROLLBACK";
    hasRun_ = true;
    if (!copied_) return;
    const auto row = copied_->Data();
    StoreBE<std::int32_t>(row.data() + 2, static_cast<std::int32_t>(row.size() - 6));
    AddRow(row);
    copied_.reset();
}
