#include "pg/statement/RowReader.h"

#include <algorithm>
#include <tuple>

#include "pg/format/ValueObject.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"
#include "sql/ParsedSql.h"

void RowReader::Begin(const ParsedSql& sql) {
    CommandResult::Begin(sql);
    script_ = sql.HasSeveralStatements ? UpperAscii(sql.Text) : std::string();
}

// Describing

// Of several results the last one with rows stays.
void RowReader::OnFields(const TPgSQLItemDescs& fields) {
    CommandResult::OnFields(fields);
    Describe(fields);
}

void RowReader::Describe(const TPgSQLItemDescs& columns) {
    SetSettings(connection_.GetCodecSettings());
    Renew(storage_);
    told_ = untoldSize_ = 0;
    unclearTypes_.clear();
    rows_.clear();
    waits_ = changesBehind_ = false;
    isLate_ = HasRun && !script_.empty() && !copied_;
    changes_ = connection_.GetSession()->Protocol.CountChanges();
    const auto hasStyle = [this](const auto& column) {
        if (column.FormatCode != TextFormat) return false;
        return FindBuiltInType(column.TypeOID) ? IsStyled(column.TypeOID, settings_) : !options_.KeepsStyles;
    };
    keepsAll_ = std::ranges::any_of(columns, hasStyle);
    if (!isLate_ && Layout && Layout->Columns == columns) {
        storage_->Fields.Share(Layout->Fields);
        readers_ = Layout->Readers;
        keepsRows_ = Layout->KeepsRows;
        return FindStyledColumns();
    }
    readers_.assign(columns.size(), {});
    keepsRows_ = false;
    MakeFields(columns);
    for (std::size_t i = 0; i < columns.size(); ++i) {
        const auto type = columns[i].TypeOID;
        if (IsUnclear(type) || !SetType(FieldOf(i))) unclearTypes_.push_back(type);
    }
    if (!unclearTypes_.empty()) {
        keepsAll_ = waits_ = true;
        return;
    }
    FindStyledColumns();
    completesRecords_ = FieldsDescribed();
    // What a type of the user's own is may change.
    if (Layout && std::ranges::all_of(columns, FindBuiltInType, &TPgSQLItemDesc::TypeOID)) {
        *Layout = {columns, storage_->Fields, readers_, keepsRows_};
    }
}

void RowReader::MakeFields(const TPgSQLItemDescs& columns) {
    const auto records = storage_;
    for (const auto& column : columns) {
        auto field = std::make_unique<TPgSQLFieldDesc>();
        field->Name = field->ActualName = column.Name;
        field->ActualFieldNo = records->Fields.Count();
        field->TableOID = column.TableOID;
        field->TableColumn = static_cast<std::int16_t>(column.TableColumn);
        field->IsTableColumn = column.TableOID != 0 && column.TableColumn > 0;
        field->TypeOID = column.TypeOID;
        field->TypeModifier = column.TypeModifier;
        field->TextFormat = column.FormatCode == TextFormat;
        records->Fields.Add(std::move(field));
    }
    FieldsMade(records->Fields);
    if (storage_ != records) throw Exception("The records were closed");
    records->Fields.MakeNamesUnique();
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
    if (!decoder) return false;  // for texts there always is one
    const auto family = FamilyOf(field.DataType);
    readers_[field.ActualFieldNo] = {decoder, IsText(family) || HasParts(family) ? field.TypeOID : 0};
    keepsRows_ |= !IsInline(family) || type.WireType == oidNumeric;
    return true;
}

// Before rows, types with members are looked up again, since these may have changed.
bool RowReader::IsUnclear(std::uint32_t type) const {
    const auto& types = connection_.GetTypes();
    const bool mayHaveChanged = types.GetRowType(type) || (RestylesTexts() && types.NeedsStyles(type));
    return isLate_ || (HasFields && mayHaveChanged) || types.NeedsLookUp(type) ||
           (types.HasMoney(type) && !connection_.IsMoneyFormKnown());
}

// Rows

void RowReader::OnRows(RowBatch& rows) {
    if (storage_->Items.empty() && rows_.empty()) ReserveFor(rows);
    const auto* start = rows.Position();
    for (std::span<const std::byte> row; rows.Next(row);) AddRow(row);
    untoldSize_ += rows.Position() - start;
    WantsWait = OnRowsReady && !waits_ && (storage_->Items.size() >= told_ + EarlyRows || untoldSize_ >= EarlySize);
}

// A small result has arrived as a whole, and gets memory of just its size.
void RowReader::ReserveFor(RowBatch rows) {
    const auto itemSize = sizeof(Item) + readers_.size() * sizeof(Cell);
    std::size_t count = 0, size = 0;
    for (std::span<const std::byte> row; rows.Next(row); ++count)
        size += itemSize + (keepsRows_ || keepsAll_ ? (row.size() + 7) & ~7ull : 0);
    storage_->Memory.Reserve(size);
    storage_->Items.reserve(count);
}

void RowReader::AddRow(std::span<const std::byte> row) {
    if (keepsRows_ || keepsAll_) row = AsBytes(storage_->Memory.Copy(AsText(row)));
    if (!keepsAll_) [[likely]]
        return ReadRow(row);
    rows_.push_back(row);
    try {
        if (!waits_) ReadRow(row);
    } catch (const EConvertError&) {
        waits_ = true;  // for another style
    }
}

void RowReader::ReadRow(std::span<const std::byte> row) {
    auto& storage = *storage_;
    WireReader reader(row);
    if (reader.ReadWord() != readers_.size()) RaiseUnexpectedResponse();
    const DecodeContext context{settings_, storage.Memory};
    auto* const cells = storage.AppendItem()->Cells();
    auto* cell = cells;
    for (const auto& column : readers_) {
        if (WireReader value; reader.ReadValue(value)) {
            const auto text = AsText(value.Rest());
            if (column.IsStyled) [[unlikely]] {
                ReadStyled(text, column, *cell);
            } else {
                column.Decode(text, *cell, context);
            }
        }
        ++cell;
    }
    if (completesRecords_) CompleteRecord(cells);
}

void RowReader::OnWait() {
    const auto first = std::exchange(told_, storage_->Items.size());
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
    TPgSQLFieldDesc own = column;
    own.DataType = type.DataType;
    own.SubDataType = type.SubDataType;
    auto settings = settings_;
    settings.ClientEncoding = nullptr;  // the text has been decoded by now
    Cell value{};
    FindDecoder(type.DataType, type.WireType, false)(cell.Text(), value, {settings, storage_->Memory});
    return read(value, own);
}

// What can only be done when all rows have come

namespace {

bool Has(std::string_view script, std::string_view words) { return script.find(words) != script.npos; }

bool SetsStyle(std::string_view script) {
    return Has(script, "DATESTYLE") || Has(script, "TIMEZONE") || Has(script, "TIME ZONE");
}

auto StyleOf(const CodecSettings& settings) {
    return std::tie(settings.DateStyle, settings.DateOrder, settings.TimeZone, settings.SqlIntervals);
}

}  // namespace

void RowReader::Finish() {
    if (!std::exchange(keepsAll_, false)) return;
    const auto hasOtherStyle = [this] {
        return !SetsStyle(script_) && StyleOf(settings_) != StyleOf(connection_.GetCodecSettings());
    };
    try {
        if (!unclearTypes_.empty()) {
            ReadWaitingRows();
        } else if (waits_ || hasOtherStyle()) {
            ReadAgain();
        }
    } catch (const EUnexpectedResponse&) {
        connection_.GetProtocol().RaiseUnexpected();
    }
    rows_.clear();
}

void RowReader::ReadWaitingRows() {
    // The first result of a script has the style from before it.
    if (isLate_ || !SetsStyle(script_)) SetSettings(connection_.GetCodecSettings());
    LookUpTypes(connection_, unclearTypes_);
    settings_.Money = connection_.GetCodecSettings().Money;
    for (std::size_t i = 0; i < readers_.size(); ++i) {
        if (!SetType(FieldOf(i))) HaveTextsOf(FieldOf(i));
    }
    FindStyledColumns();
    if (IsStyleUnknown()) throw Exception("The DateStyle or TimeZone of these rows is unknown. Set it in a statement of its own");
    completesRecords_ = FieldsDescribed();
    storage_->Items.reserve(rows_.size());
    for (const auto row : rows_) ReadRow(row);
}

// The column had another type when its format was chosen. The statement must not run again for that, so the server writes the
// rows once more, with the texts of these values. The others pass through as bytes.
void RowReader::HaveTextsOf(TPgSQLFieldDesc& field) {
    if (IsSuspended) throw Exception("The type of column " + field.ActualName + " has changed. Execute the statement again");
    struct final : ResultHandler {
        void OnRows(RowBatch& rows) override {
            for (std::span<const std::byte> row; rows.Next(row);) Rows.emplace_back(AsText(row));
        }
        std::vector<std::string> Rows;
    } copies;
    std::vector<std::uint32_t> types(readers_.size(), oidBytea);
    std::vector<std::int16_t> formats(readers_.size(), BinaryFormat);
    types[field.ActualFieldNo] = field.TypeOID;
    formats[field.ActualFieldNo] = TextFormat;
    std::string sql = "SELECT $1";
    for (std::size_t i = 2; i <= types.size(); ++i) sql += ", $" + std::to_string(i);

    PgRequest request(connection_.GetProtocol(), copies);
    request.Parse("", sql, types);
    for (const auto row : rows_) {
        WireReader values(row);
        if (values.ReadWord() != types.size()) RaiseUnexpectedResponse();
        request.BeginBind("", "", {&BinaryFormat, 1}, types.size()).Append(values.Rest());
        request.EndBind(formats);
        request.Execute("");
    }
    request.Run();
    if (copies.Rows.size() != rows_.size()) RaiseUnexpectedResponse();
    for (std::size_t i = 0; i < rows_.size(); ++i) rows_[i] = AsBytes(storage_->Memory.Copy(copies.Rows[i]));
    field.TextFormat = true;
    SetType(field);
}

// Dates in the style of the session

// In the style of now. Rows that were on their way when it changed are still in the old one.
void RowReader::ReadAgain() {
    auto former = settings_;
    const auto records = storage_;
    Renew(storage_);
    storage_->Fields.Share(records->Fields);
    storage_->Sources.push_back(records);  // has the rows
    ReadOn(connection_.GetCodecSettings());
    for (const auto row : rows_) {
        try {
            ReadRow(row);
        } catch (const EConvertError&) {
            storage_->Items.pop_back();
            std::swap(settings_, former);
            ReadRow(row);
            std::swap(settings_, former);
        }
    }
}

// A script tells what it has set when all of it has run. By then another statement may have set the style of these rows.
bool RowReader::IsStyleUnknown() const {
    if (!isLate_ || settings_.DateStyle == TDateStyle::dsISO || !SetsStyle(script_)) return false;
    const auto isMoment = [this](auto type) { return type != oidInterval && IsStyled(type, settings_); };
    return (changesBehind_ || Has(script_, "SET LOCAL") || Has(script_, "SET_CONFIG")) &&
           std::ranges::any_of(unclearTypes_, isMoment);
}

bool RowReader::RestylesTexts() const {
    return !HasLastingStyles(settings_) && !options_.AllFieldsAsText && !options_.KeepsStyles;
}

// Those whose texts have dates or intervals inside.
void RowReader::FindStyledColumns() {
    const bool restyles = RestylesTexts();
    if (restyles) {
        std::vector<std::uint32_t> types;
        for (const auto& reader : readers_) types.push_back(reader.TextType);
        auto& known = connection_.GetTypes();
        known.LookUpStyles(types, CatalogQueryOf(connection_));
        settings_.StyledTypes = known.GetStyledTypes();
    }
    for (auto& reader : readers_) reader.IsStyled = restyles && IsStyled(reader.TextType, settings_);
}

void RowReader::ReadStyled(std::string_view value, const ColumnReader& column, Cell& cell) const {
    auto settings = settings_;
    const auto* encoding = std::exchange(settings.ClientEncoding, nullptr);
    settings.InputOrder = settings.DateOrder;  // the server may write the month first and read the year first
    const auto text = encoding ? encoding->Decode(AsBytes(value), Encoding::Unmappable::Raise) : std::string(value);
    auto& memory = storage_->Memory;
    column.Decode(memory.Copy(Restyle(text, column.TextType, settings)), cell, {settings, memory});
}

void RowReader::ReadOn(const CodecSettings& settings) {
    const bool wereLasting = HasLastingStyles(settings_);
    SetSettings(settings);
    if (HasLastingStyles(settings_) != wereLasting) FindStyledColumns();
}

// COPY ... TO STDOUT

void RowReader::OnCopyOut() {
    HasFields = true;
    copied_.emplace();
    Describe({{.Name = "STDOUT", .TypeOID = oidBytea, .TypeModifier = -1, .FormatCode = BinaryFormat}});
}

void RowReader::OnCopyData(std::span<const std::byte> piece) {
    if (copied_->Size() + piece.size() > INT32_MAX) throw Exception("COPY TO STDOUT sends more than 2 GB");
    copied_->Append(piece);
}

void RowReader::OnComplete(const CommandTag& tag) {
    CommandResult::OnComplete(tag);
    if (isLate_) changesBehind_ |= connection_.GetSession()->Protocol.CountChanges() != changes_ || tag.CommandName == "ROLLBACK";
    if (!copied_) return;
    const auto content = storage_->Memory.Copy(AsText(copied_->Data()));
    readers_[0].Decode(content, *storage_->AppendItem()->Cells(), {settings_, storage_->Memory});
    copied_.reset();
}
