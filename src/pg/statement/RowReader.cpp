#include "pg/statement/RowReader.h"

#include <algorithm>
#include <limits>

#include "pg/format/ValueObject.h"
#include "pg/protocol/Trial.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

void RowReader::Begin(const std::shared_ptr<const ParsedSql>& sql) {
    CommandResult::Begin(sql);
    styledRows_.Begin(sql);
}

void RowReader::Restart() {
    CommandResult::Restart();
    told_ = untoldSize_ = 0;
    styledRows_.Restart();
}

// Describing

// Of several results the last one with rows stays.
void RowReader::OnFields(const TPgSQLItemDescs& fields) {
    CommandResult::OnFields(fields);
    Describe(fields, true);
}

namespace {

std::unique_ptr<TPgSQLFieldDesc> NewField(const TPgSQLItemDesc& column, int number) {
    auto field = std::make_unique<TPgSQLFieldDesc>();
    field->Name = field->ActualName = column.Name;
    field->ActualFieldNo = number;
    field->TableOID = column.TableOID;
    field->TableColumn = static_cast<std::int16_t>(column.TableColumn);
    field->IsTableColumn = column.TableOID != 0 && column.TableColumn > 0;
    field->TypeOID = column.TypeOID;
    field->TypeModifier = column.TypeModifier;
    field->TextFormat = column.FormatCode == TextFormat;
    return field;
}

}  // namespace

void RowReader::Describe(const TPgSQLItemDescs& columns, bool isResult) {
    SetSettings(connection_.GetCodecSettings());
    Renew(storage_);
    told_ = untoldSize_ = 0;
    unclearTypes_.clear();
    waitingRows_.clear();
    completesRecords_ = false;
    const auto hasStyle = [this](const auto& column) {
        if (column.FormatCode != TextFormat) return false;
        return FindBuiltInType(column.TypeOID) ? IsStyled(column.TypeOID, settings_) : !options_.KeepsStyles;
    };
    styledRows_.Expect(isResult && std::ranges::any_of(columns, hasStyle) ? columns : TPgSQLItemDescs(), isResult);
    if (!styledRows_.HaveToWait() && TakeLayout(columns)) return FindStyledColumns();
    readers_.assign(columns.size(), {});
    keepsRows_ = false;
    for (const auto& column : columns) storage_->Fields.Add(NewField(column, storage_->Fields.Count()));
    const auto records = storage_;
    FieldsMade(records->Fields);
    if (storage_ != records) throw Exception("The records were closed");
    storage_->Fields.MakeNamesUnique();
    for (std::size_t i = 0; i < columns.size(); ++i) {
        if (IsUnclear(FieldOf(i), isResult) || !SetType(FieldOf(i))) unclearTypes_.push_back(FieldOf(i).TypeOID);
    }
    if (!unclearTypes_.empty()) return;
    FindStyledColumns();
    completesRecords_ = FieldsDescribed();
    KeepLayout(columns);
}

TPgSQLFieldDesc& RowReader::FieldOf(std::size_t column) const {
    return static_cast<TPgSQLFieldDesc&>(storage_->Fields[static_cast<int>(column)]);
}

void RowReader::SetSettings(const CodecSettings& settings) {
    settings_ = settings;
    settings_.TrimFixedChar &= options_.TrimFixedChar;
}

bool RowReader::SetType(TPgSQLFieldDesc& field) {
    const auto& types = connection_.GetTypes();
    const auto type = types.GetFieldType(field.TypeOID, field.TypeModifier, options_);
    field.DatabaseType = type.DatabaseType;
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
    if (!decoder && field.TextFormat) throw Exception("The driver has no decoder for the type of column " + field.ActualName);
    if (!decoder) return false;
    readers_[static_cast<std::size_t>(field.ActualFieldNo)].Decode = decoder;
    keepsRows_ |= !IsInline(FamilyOf(field.DataType)) || type.WireType == oidNumeric;
    return true;
}

bool RowReader::IsUnclear(const TPgSQLFieldDesc& field, bool isResult) const {
    const auto& types = connection_.GetTypes();
    const bool mayHaveChanged = isResult && types.GetRowType(field.TypeOID);
    const bool mayHaveStyles = isResult && IsRestyled(field) && types.NeedsStyles(field.TypeOID);
    return styledRows_.HaveToWait() || mayHaveChanged || mayHaveStyles || types.NeedsLookUp(field.TypeOID) ||
           (types.HasMoney(field.TypeOID) && !connection_.IsMoneyFormKnown());
}

bool RowReader::TakeLayout(const TPgSQLItemDescs& columns) {
    if (!Layout || Layout->Columns != columns || Layout->Options != options_ ||
        Layout->TypeOptions != connection_.GetTypes().Options) {
        return false;
    }
    storage_->Fields.Share(Layout->Fields);
    readers_ = Layout->Readers;
    keepsRows_ = Layout->KeepsRows;
    return true;
}

// Only for columns of built-in types: what another type is may change.
void RowReader::KeepLayout(const TPgSQLItemDescs& columns) {
    const auto isBuiltIn = [](const auto& column) { return FindBuiltInType(column.TypeOID) != nullptr; };
    if (!Layout || !std::ranges::all_of(columns, isBuiltIn)) return;
    *Layout = {columns, options_, connection_.GetTypes().Options, {}, readers_, keepsRows_};
    Layout->Fields.Share(storage_->Fields);
}

// Rows

void RowReader::OnRows(RowBatch& rows) {
    CommandResult::OnRows(rows);
    if (!unclearTypes_.empty()) {
        for (std::span<const std::byte> row; rows.Next(row);) {
            waitingRows_.push_back(AsBytes(storage_->Memory.Copy(AsText(row))));
        }
        return;
    }
    if (storage_->Items.empty()) ReserveFor(rows);
    const auto* start = rows.Position();
    for (std::span<const std::byte> row; rows.Next(row);) AddRow(row);
    untoldSize_ += static_cast<std::size_t>(rows.Position() - start);
    WantsWait = OnRowsReady && (storage_->Items.size() >= told_ + EarlyRows || untoldSize_ >= EarlySize);
}

// A small result has arrived as a whole, and gets memory of just its size.
void RowReader::ReserveFor(RowBatch rows) {
    const auto itemSize = sizeof(Item) + readers_.size() * sizeof(Cell);
    std::size_t count = 0, size = 0;
    for (std::span<const std::byte> row; rows.Next(row); ++count) size += itemSize + (KeepsRows() ? (row.size() + 7) & ~7ull : 0);
    storage_->Memory.Reserve(size);
    storage_->Items.reserve(count);
}

void RowReader::AddRow(std::span<const std::byte> row) {
    if (KeepsRows()) row = AsBytes(storage_->Memory.Copy(AsText(row)));
    if (!styledRows_.AreKept()) [[likely]]
        return ReadRow(row);
    styledRows_.Keep(row);
    try {
        if (!styledRows_.IsUnreadable()) ReadRow(row);
    } catch (const EConvertError&) {
        styledRows_.SetUnreadable();
    }
}

void RowReader::ReadRow(std::span<const std::byte> row) {
    auto& storage = *storage_;
    WireReader reader(row);
    if (reader.ReadWord() != readers_.size()) RaiseUnexpectedResponse();
    const DecodeContext context{settings_, storage.Memory};
    auto* const cells = storage.AppendItem()->Cells();
    auto* cell = cells;
    for (const auto [decode, styledType] : readers_) {
        if (WireReader value; reader.ReadValue(value)) {
            if (styledType != 0) [[unlikely]] {
                ReadStyled(AsText(value.Rest()), styledType, decode, *cell);
            } else {
                decode(AsText(value.Rest()), *cell, context);
            }
        }
        ++cell;
    }
    if (completesRecords_) CompleteRecord(cells);
}

void RowReader::OnWait() {
    const auto first = std::exchange(told_, storage_->Items.size());
    WantsWait = false;
    untoldSize_ = 0;
    OnRowsReady(first, told_);
}

Variant RowReader::ReadValue(const Item& record, const TFieldDesc& field, bool isExact) const {
    const auto& cell = record.Cells()[field.FieldNo - 1];
    const auto& column = static_cast<const TPgSQLFieldDesc&>(field.Stored());
    const auto read = [isExact](const Cell& value, const TPgSQLFieldDesc& stored) {
        const bool isNumeric = isExact && !value.IsNull && stored.ExactType() == dtPgNumeric;
        return isNumeric ? Variant(CellToObject(value, dtPgNumeric, dtPgNumeric)) : CellToVariant(value, stored);
    };
    if (!options_.AllFieldsAsText || cell.IsNull) return read(cell, column);
    const auto type = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {});
    const auto decode = FindDecoder(type.DataType, type.WireType, false);
    if (!decode) return read(cell, column);
    TPgSQLFieldDesc own = column;
    own.DataType = type.DataType;
    own.SubDataType = type.SubDataType;
    auto settings = settings_;
    settings.ClientEncoding = nullptr;  // the text has been decoded by now
    Cell value{};
    decode(cell.Text(), value, {settings, storage_->Memory});
    return read(value, own);
}

// What can only be done when all rows have come

void RowReader::Finish() {
    if (const auto outdated = styledRows_.FindOutdated(settings_)) ReadAgain(*outdated);
    if (unclearTypes_.empty()) return;
    try {
        ReadWaitingRows();
    } catch (const EUnexpectedResponse&) {
        connection_.GetProtocol().RaiseUnexpected();
    }
}

// The server has written the rows in another style than the one they were read in. Those that were on their way when it changed
// are still in the old one.
void RowReader::ReadAgain(const StyledRows::Result& result) {
    const auto style = settings_;
    const auto records = storage_;  // has the rows
    Describe(result.Columns, true);
    styledRows_.KeepNone();
    for (auto row : result.Rows) {
        row = AsBytes(storage_->Memory.Copy(AsText(row)));
        if (!unclearTypes_.empty()) {
            waitingRows_.push_back(row);
            continue;
        }
        try {
            ReadRow(row);
        } catch (const EConvertError&) {
            storage_->Items.pop_back();
            const auto later = std::exchange(settings_, style);
            ReadRow(row);
            settings_ = later;
        }
    }
}

void RowReader::ReadWaitingRows() {
    SetSettings(connection_.GetCodecSettings());
    LookUpTypes(connection_, unclearTypes_);
    settings_.Money = connection_.GetCodecSettings().Money;
    styledRows_.HaveToWait() ? ReadLaterSettings() : LookUpStyles();
    for (std::size_t i = 0; i < readers_.size(); ++i) {
        if (SetType(FieldOf(i))) continue;
        if (IsSuspended)
            throw Exception("The type of column " + FieldOf(i).ActualName + " has changed. Execute the statement again");
        HaveTextsOf(i);
        SetType(FieldOf(i));
    }
    unclearTypes_.clear();
    FindStyledColumns();
    completesRecords_ = FieldsDescribed();
    storage_->Items.reserve(waitingRows_.size());
    for (const auto row : waitingRows_) ReadRow(row);
    waitingRows_.clear();
}

// Those of a script.
void RowReader::ReadLaterSettings() {
    SetSettings(connection_.GetCodecSettings());
    LookUpStyles();
    if (settings_.DateStyle == TDateStyle::dsISO) return;
    const auto isMoment = [this](const auto& one) {
        if (!one->IsColumn()) return false;
        const auto& field = static_cast<const TPgSQLFieldDesc&>(*one);
        if (field.TypeOID == oidInterval || !IsStyled(field.TypeOID, settings_)) return false;
        return IsRestyled(field) || FindBuiltInType(field.TypeOID);
    };
    if (styledRows_.IsStyleUnknown() && std::ranges::any_of(storage_->Fields, isMoment)) {
        throw Exception("The DateStyle or TimeZone of these rows is unknown. Set it in a statement of its own");
    }
}

// The column had another type when its format was chosen. The statement has run, and must not run again for that. So the server
// writes the values once more, and their texts take the places of the values in the rows.
void RowReader::HaveTextsOf(std::size_t column) {
    struct Texts final : ResultHandler {
        void OnRows(RowBatch& rows) override {
            if (HasText) RaiseUnexpectedResponse();
            Found.emplace_back(AsText(ReadSingleValue(rows).Rest()));
            HasText = true;
        }
        void OnComplete(const CommandTag&) override {
            if (!std::exchange(HasText, false)) RaiseUnexpectedResponse();
        }
        std::vector<std::string> Found;
        bool HasText = false;
    } texts;
    struct Place {
        std::span<const std::byte>& Row;
        std::span<const std::byte> Value;
    };
    std::vector<Place> places;
    for (auto& row : waitingRows_) {
        WireReader reader(row), value;
        if (reader.ReadWord() != readers_.size()) RaiseUnexpectedResponse();
        for (std::size_t i = 0; i < column; ++i) reader.ReadValue(value);
        if (reader.ReadValue(value)) places.push_back({row, value.Rest()});
    }

    const std::uint32_t type[] = {FieldOf(column).TypeOID};
    PgRequest request(connection_.GetProtocol(), texts);
    request.Parse("", "SELECT $1", type);
    for (const auto& place : places) {
        auto& out = request.BeginBind("", "", {&BinaryFormat, 1}, 1);
        out.AppendBE<std::int32_t>(static_cast<std::int32_t>(place.Value.size()));
        out.Append(place.Value);
        request.EndBind({&TextFormat, 1});
        request.Execute("");
    }
    request.Run();
    FieldOf(column).TextFormat = true;

    for (std::size_t i = 0; i < places.size(); ++i) {
        const auto& [row, value] = places[i];
        const auto& text = texts.Found.at(i);
        const auto start = static_cast<std::size_t>(value.data() - row.data()), end = start + value.size();
        ByteBuffer changed;
        changed.Append(row.first(start - sizeof(std::int32_t)));
        changed.AppendBE<std::int32_t>(static_cast<std::int32_t>(text.size()));
        changed.Append(text);
        changed.Append(row.subspan(end));
        row = AsBytes(storage_->Memory.Copy(AsText(changed.Data())));
    }
}

// Dates and intervals inside of other values

bool RowReader::IsRestyled(const TPgSQLFieldDesc& field) const {
    if (HasLastingStyles(settings_) || options_.AllFieldsAsText) return false;
    return !options_.KeepsStyles || connection_.GetTypes().GetRowType(field.TypeOID);  // members are read from such a text
}

void RowReader::LookUpStyles() {
    if (HasLastingStyles(settings_)) return;
    auto& types = connection_.GetTypes();
    std::vector<std::uint32_t> oids;
    for (const auto& field : storage_->Fields) {
        if (!field->IsColumn()) continue;
        const auto& column = static_cast<const TPgSQLFieldDesc&>(*field);
        if (IsRestyled(column) && types.NeedsStyles(column.TypeOID)) oids.push_back(column.TypeOID);
    }
    if (!oids.empty()) types.LookUpStyles(oids, CatalogQueryOf(connection_));
    settings_.StyledTypes = types.GetStyledTypes();
}

void RowReader::FindStyledColumns() {
    for (auto& reader : readers_) reader.StyledType = 0;
    if (HasLastingStyles(settings_)) return;
    for (const auto& field : storage_->Fields) {
        if (!field->IsColumn()) continue;
        const auto& column = static_cast<const TPgSQLFieldDesc&>(*field);
        const auto family = FamilyOf(column.Stored().DataType);
        const bool isText = family == PgFamily::Text || family == PgFamily::WideText || HasParts(family);  // not a date itself
        if (!isText || !IsRestyled(column) || !IsStyled(column.TypeOID, settings_)) continue;
        readers_[static_cast<std::size_t>(column.ActualFieldNo)].StyledType = column.TypeOID;
    }
}

void RowReader::ReadStyled(std::string_view value, std::uint32_t type, Decoder decode, Cell& cell) const {
    auto settings = settings_;
    settings.ClientEncoding = nullptr;
    settings.InputOrder = settings.DateOrder;  // the server may write the month first and read the year first
    auto text = std::string(value);
    if (settings_.ClientEncoding) text = settings_.ClientEncoding->Decode(AsBytes(text), Encoding::Unmappable::Raise);
    auto& memory = storage_->Memory;
    decode(memory.Copy(Restyle(text, type, settings)), cell, {settings, memory});
}

void RowReader::ReadOn(const CodecSettings& settings) {
    const bool wereLasting = HasLastingStyles(settings_);
    SetSettings(settings);
    if (HasLastingStyles(settings_) == wereLasting) return;
    LookUpStyles();
    FindStyledColumns();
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
    if (!copied_) RaiseUnexpectedResponse();
    if (copied_->Size() + piece.size() > maxSize) throw Exception("COPY TO STDOUT sends more than 2 GB");
    copied_->Append(piece);
}

void RowReader::OnComplete(const CommandTag& tag) {
    CommandResult::OnComplete(tag);
    styledRows_.OnComplete(tag);
    if (!copied_) return;
    const auto row = copied_->Data();
    StoreBE<std::int32_t>(row.data() + 2, static_cast<std::int32_t>(row.size() - 6));
    AddRow(row);
    copied_.reset();
}
