/*
 * Turns the data rows of a result into records, at once where that is possible and otherwise when
 * the result is complete. Describe renews the storage and chooses a decoder for each column;
 * OnRows then reads each row into cells, or keeps its bytes in rows_ once waits_ is set. Finish
 * settles types and date style, and reads the kept rows in their order behind the records that are
 * there already. A COPY goes another way: its pieces are gathered and become one record in
 * OnComplete.
 */
#include "pg/statement/RowReader.h"

#include <algorithm>

#include "pg/format/ValueObject.h"
#include "pg/session/Connection.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"
#include "sql/ParsedSql.h"

void RowReader::Begin(const ParsedSql& sql) {
    CommandResult::Begin(sql);
    mayHaveSetStyles_ = sql.MaySetStyles();
}

// Describing

// Of several results the last one with rows stays.
void RowReader::OnFields(const TPgSQLItemDescs& fields) {
    CommandResult::OnFields(fields);
    Describe(fields);
}

void RowReader::Describe(const TPgSQLItemDescs& columns) {
    SetSettings(connection_.GetCodecSettings());
    settings_.DateStyle = TDateStyle::dsISO;  // see Finish
    Renew(storage_);
    told_ = untoldSize_ = 0;
    unclearTypes_.clear();
    rows_.clear();
    waits_ = false;
    // A layout is stored below only when all types were built-in and clear, so this way needs
    // neither a look-up nor a search for decoders.
    if (Layout && Layout->Columns == columns) {
        storage_->Fields.Share(Layout->Fields);
        decoders_ = Layout->Decoders;
        keepsRows_ = Layout->KeepsRows;
        return;
    }
    decoders_.assign(columns.size(), {});
    keepsRows_ = false;
    MakeFields(columns);
    for (std::size_t i = 0; i < columns.size(); ++i) {
        const auto type = columns[i].TypeOID;
        // SetType runs only for a clear type. The other columns have an empty decoder until
        // ReadWaitingRows, so no row may be read before.
        if (IsUnclear(type) || !SetType(FieldOf(i))) unclearTypes_.push_back(type);
    }
    waits_ = !unclearTypes_.empty();
    if (waits_) return;
    completesRecords_ = FieldsDescribed();
    // What a type of the user's own is may change.
    if (Layout && std::ranges::all_of(columns, FindBuiltInType, &TPgSQLItemDesc::TypeOID)) {
        *Layout = {columns, storage_->Fields, decoders_, keepsRows_};
    }
}

void RowReader::MakeFields(const TPgSQLItemDescs& columns) {
    // Holds the records while FieldsMade runs, as storage_ may be replaced meanwhile.
    const auto records = storage_;
    for (const auto& column : columns) {
        auto field = std::make_unique<TPgSQLFieldDesc>();
        field->Name = field->ActualName = column.Name;
        // Counted from 0, as this is also the index of the column's decoder.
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
    decoders_[field.ActualFieldNo] = decoder;
    // One such column is enough for all rows to be copied. A numeric counts even where its data
    // type lies inline in the cell.
    keepsRows_ |= !IsInline(FamilyOf(field.DataType)) || type.WireType == oidNumeric;
    return true;
}

// Before rows, types with members are looked up again, since these may have changed.
bool RowReader::IsUnclear(std::uint32_t type) const {
    const auto& types = connection_.GetTypes();
    return (HasFields && types.GetRowType(type)) || types.NeedsLookUp(type) ||
           (types.HasMoney(type) && !connection_.IsMoneyFormKnown());
}

// Rows

void RowReader::OnRows(RowBatch& rows) {
    if (storage_->Items.empty() && rows_.empty()) ReserveFor(rows);
    const auto* start = rows.Position();
    for (std::span<const std::byte> row; rows.Next(row);) AddRow(row);
    untoldSize_ += rows.Position() - start;
    // Counts from the last call on: with told_ at 1000, the next one is due at 2000 records, or
    // sooner at 256 KB of rows. Kept rows are no records yet, so they call nobody.
    WantsWait = OnRowsReady && !waits_ && (storage_->Items.size() >= told_ + EarlyRows || untoldSize_ >= EarlySize);
}

// A small result has arrived as a whole, and gets memory of just its size.
void RowReader::ReserveFor(RowBatch rows) {
    // The batch came by value, so OnRows still finds all rows in it after this count.
    const auto itemSize = sizeof(Item) + decoders_.size() * sizeof(Cell);
    std::size_t count = 0, size = 0;
    // Kept bytes are rounded up to a multiple of 8: a row of 13 takes 16.
    for (std::span<const std::byte> row; rows.Next(row); ++count)
        size += itemSize + (keepsRows_ || waits_ ? (row.size() + 7) & ~7ull : 0);
    storage_->Memory.Reserve(size);
    storage_->Items.reserve(count);
}

void RowReader::AddRow(std::span<const std::byte> row) {
    if (keepsRows_ || waits_) row = AsBytes(storage_->Memory.Copy(AsText(row)));
    if (waits_) return rows_.push_back(row);
    try {
        return ReadRow(row);
    } catch (const EConvertError&) {
        if (IsSuspended) throw;  // a later block is read with its own settings
        // ReadRow had added the record before a value failed. The row goes to rows_ instead, and
        // so do all behind it, which keeps their order.
        storage_->Items.pop_back();
    }
    waits_ = true;
    AddRow(row);
}

void RowReader::ReadRow(std::span<const std::byte> row) {
    auto& storage = *storage_;
    WireReader reader(row);
    if (reader.ReadWord() != decoders_.size()) RaiseUnexpectedResponse();
    const DecodeContext context{settings_, storage.Memory};
    auto* const cells = storage.AppendItem()->Cells();
    auto* cell = cells;
    for (const auto decode : decoders_) {
        // A null has no bytes to decode, and its cell stays as AppendItem made it.
        if (WireReader value; reader.ReadValue(value)) decode(AsText(value.Rest()), *cell, context);
        ++cell;
    }
    if (completesRecords_) CompleteRecord(cells);
}

void RowReader::OnWait() {
    // told_ moves on before the call, so no record is told twice, even if the call throws. With
    // 1000 told and 2500 there, it gets 1000 and 2500, the last one excluded.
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
    // When the options ask for texts, the cell holds one, which is decoded below with the type
    // that the column has without any options.
    if (!options_.AllFieldsAsText || cell.IsNull) return read(cell, column);
    const auto type = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {});
    TPgSQLFieldDesc own = column;
    own.DataType = type.DataType;
    own.SubDataType = type.SubDataType;
    auto settings = connection_.GetCodecSettings();
    settings.ClientEncoding = nullptr;  // the text has been decoded by now
    Cell value{};
    FindDecoder(type.DataType, type.WireType, false)(cell.Text(), value, {settings, storage_->Memory});
    return read(value, own);
}

// What can only be done when all rows have come

// As the rows come, only dates in the DateStyle ISO are read, which nobody takes for others. Any other one is certain when the
// server has told behind the rows what was set, unless the text itself may have set one for a part of them.
void RowReader::Finish() {
    if (!std::exchange(waits_, false)) return;
    auto settings = connection_.GetCodecSettings();
    // A date in another style then fails instead of being misread, say with day and month
    // exchanged.
    if (mayHaveSetStyles_) settings.DateStyle = TDateStyle::dsISO;
    ReadOn(settings);
    try {
        // This calls ReadRow directly and not AddRow, so a value that still does not convert
        // raises its error to the caller.
        ReadWaitingRows();
    } catch (const EUnexpectedResponse&) {
        connection_.GetProtocol().RaiseUnexpected();
    }
    rows_.clear();
}

void RowReader::ReadWaitingRows() {
    if (!unclearTypes_.empty()) {
        LookUpTypes(connection_, unclearTypes_);
        // Only this is taken anew after the look-up, since ReadOn has set the rest, perhaps with
        // ISO for the dates.
        settings_.Money = connection_.GetCodecSettings().Money;
        for (std::size_t i = 0; i < decoders_.size(); ++i) {
            if (!SetType(FieldOf(i))) HaveTextsOf(FieldOf(i));
        }
        completesRecords_ = FieldsDescribed();
    }
    storage_->Items.reserve(storage_->Items.size() + rows_.size());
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
    // For three columns of which the second has changed, the types are bytea, its own, bytea, the
    // result formats binary, text, binary, and the statement is SELECT $1, $2, $3.
    std::vector<std::uint32_t> types(decoders_.size(), oidBytea);
    std::vector<std::int16_t> formats(decoders_.size(), BinaryFormat);
    types[field.ActualFieldNo] = field.TypeOID;
    formats[field.ActualFieldNo] = TextFormat;
    std::string sql = "SELECT $1";
    for (std::size_t i = 2; i <= types.size(); ++i) sql += ", $" + std::to_string(i);

    PgRequest request(connection_.GetProtocol(), copies);
    request.Parse("", sql, types);
    for (const auto row : rows_) {
        WireReader values(row);
        if (values.ReadWord() != types.size()) RaiseUnexpectedResponse();
        // Behind their count, the values of a data row have the layout that Bind takes, a length
        // before each and -1 for null, so they go over unchanged. The one format given is for all
        // of them.
        request.BeginBind("", "", {&BinaryFormat, 1}, types.size()).Append(values.Rest());
        request.EndBind(formats);
        request.Execute("");
    }
    request.Run();
    if (copies.Rows.size() != rows_.size()) RaiseUnexpectedResponse();
    // The copies end with this function, but cells may point into the rows later.
    for (std::size_t i = 0; i < rows_.size(); ++i) rows_[i] = AsBytes(storage_->Memory.Copy(copies.Rows[i]));
    // Must be set before SetType, which then looks for a decoder of texts. A call for a further
    // column passes these texts on as bytes.
    field.TextFormat = true;
    SetType(field);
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
    if (!copied_) return;
    // The cell may point into the content, so that moves to the records' memory before copied_
    // goes. A COPY that sent nothing still gives a record, with an empty value.
    const auto content = storage_->Memory.Copy(AsText(copied_->Data()));
    decoders_[0](content, *storage_->AppendItem()->Cells(), {settings_, storage_->Memory});
    // Else the next statement that completes would add a record too.
    copied_.reset();
}
