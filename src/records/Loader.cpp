/*
 * Loads rows into a table cell by cell, keeping one row in memory until it is complete. The base
 * class checks the order of calls and the row numbers, and a derived class does the writing
 * through InternalPrepare, WriteRow and InternalFinish. Prepare sizes the row buffer by Columns,
 * so these must be complete before it; PutColumnData then fills the buffer, FlushRow hands it to
 * WriteRow, and Finish ends the load.
 */
#include "records/Loader.h"

#include <algorithm>

#include "runtime/FlagWhile.h"
#include "runtime/Text.h"

namespace {

// Numbers, apart from dtExtended.
bool HasPrecision(TDataType type) { return (type >= dtInt8 && type <= dtFloat) || (type >= dtCurrency && type <= dtFMTBCD); }

// Length means digits for a number and size for other types: a numeric field with Length 10 and
// Scale 2 gets Precision 10 and Scale 2, while Size stays 0.
TVkLoaderColumn MakeColumn(const TFieldDesc& field) {
    TVkLoaderColumn column{field.ActualName, field.ActualFieldNo, field.DataType, field.SubDataType};
    if (HasPrecision(field.DataType)) {
        column.Precision = field.Length;
        column.Scale = field.Scale;
    } else {
        column.Size = field.Length;
        column.DataSize = field.Size;
    }
    return column;
}

}  // namespace

int TVkLoaderColumns::IndexOf(std::string_view name) const {
    const auto found = std::ranges::find_if(*this, [&](const auto& column) { return EqualsNoCase(column.Name, name); });
    return found == end() ? -1 : static_cast<int>(found - begin());
}

TVkLoaderColumn& TVkLoaderColumns::GetColumn(std::string_view name) {
    const int index = IndexOf(name);
    if (index < 0) throw Exception("Invalid column name");
    return (*this)[static_cast<std::size_t>(index)];
}

// Columns

std::string TVkLoader::GetTableSQL() const {
    if (Trim(TableName).empty()) throw Exception("TableName must be defined");
    return info_.NormalizeName(Trim(TableName));
}

// A name that the table gave is already in its exact form and needs at most quotes. One from the
// program is still SQL text and is normalized first.
std::string TVkLoader::GetColumnsSQL(std::string_view separator) const {
    std::string list;
    for (const auto& column : Columns) {
        if (!list.empty()) list += separator;
        list += column.ActualFieldNo < 0 ? info_.NormalizeName(column.Name, QuoteNames) : info_.QuoteIfNeeded(column.Name);
    }
    return list;
}

void TVkLoader::DescribeTable() {
    Reset();
    GetCommand().SetSQL("SELECT * FROM " + GetTableSQL() + " WHERE false");
    rows_->Prepare();  // nothing runs, so no transaction begins
}

void TVkLoader::CreateColumnsFromTable() {
    DescribeTable();
    // This sets ReadOnly on the fields, so it must come before the loop that tests it.
    if (SkipReadOnlyFields) rows_->DescribeFieldOrigins(GetCommand().GetUserSQL());
    Columns.clear();
    for (const auto& field : rows_->Fields()) {
        const bool isSkipped = field->ParentField || (SkipReadOnlyFields && field->ReadOnly);  // members come with their row
        if (!isSkipped) Columns.push_back(MakeColumn(*field));
    }
    rows_->UnPrepare();
}

void TVkLoader::ResolveColumnIndexes() {
    DescribeTable();
    for (auto& column : Columns) {
        if (column.ActualFieldNo >= 0) continue;
        const auto name = info_.UnQuote(info_.NormalizeName(column.Name, QuoteNames));
        // Compares exactly, since both names are in the catalog's form by now. Names that differ
        // only in letter case may be two columns.
        const auto isMeant = [&](const auto& field) { return !field->ParentField && field->ActualName == name; };
        const auto found = std::ranges::find_if(rows_->Fields(), isMeant);
        if (found == rows_->Fields().end()) continue;
        column.Name = name;
        column.ActualFieldNo = (*found)->ActualFieldNo;
    }
    rows_->UnPrepare();
}

// Rows

void TVkLoader::CheckIdle() const {
    if (isAsking_) throw InvalidOperationException("The loader is busy");
}

// While the action runs, CheckIdle makes calls from the program's handlers raise instead of
// changing the row that is being written.
template <class Action> void TVkLoader::Ask(Action&& action) {
    const FlagWhile isAsking(isAsking_);
    action();
}

void TVkLoader::Prepare() {
    // Called for its exception alone: without a table name the load under way is not given up.
    GetTableSQL();
    Reset();
    Ask([this] { InternalPrepare(); });
    kept_ = values_ = std::vector<Variant>(Columns.size());
    started_ = true;
}

void TVkLoader::PutColumnData(int column, std::int64_t row, Variant value) {
    CheckIdle();
    if (column < 0 || static_cast<std::size_t>(column) >= Columns.size()) throw Exception("Invalid column number");
    const auto present = loadedRows_ + 1;
    // With 4 rows loaded the present row is 5. Row 6 is taken only when row 5 has got a cell, so
    // no row can be left out, and no earlier one can be reached again.
    if (row != present && !(inRow_ && row == present + 1)) throw Exception("Invalid row number");
    if (!started_) throw Exception("The PutColumnData method must be called from the OnPutData event only");
    if (row != present) FlushRow();
    inRow_ = true;
    values_.at(static_cast<std::size_t>(column)) = std::move(value);
}

void TVkLoader::FlushRow() {
    CheckIdle();
    if (!inRow_) return;
    // When this raises, the count and inRow_ stay as they were, so the same row can be written
    // again or discarded.
    Ask([this] { WriteRow(values_); });
    ++loadedRows_;
    inRow_ = false;
    if (ClearValuesAfterRow) std::ranges::fill(values_, Variant());
    // What the next row begins with, for DiscardRow to go back to.
    kept_ = values_;
}

void TVkLoader::DiscardRow() {
    CheckIdle();
    inRow_ = false;
    values_ = kept_;
}

void TVkLoader::Finish() {
    if (!started_) throw Exception("There is no load to finish");
    FlushRow();
    Ask([this] { InternalFinish(); });
    // Reached only when nothing has raised; until then the load still counts as started.
    started_ = false;
}

void TVkLoader::Reset() {
    CheckIdle();
    GiveUp();
}

void TVkLoader::GiveUp() {
    started_ = inRow_ = false;
    loadedRows_ = 0;
    values_.clear();
    InternalReset();
}

// One INSERT for each row

void TVkSimpleLoader::InternalPrepare() {
    auto& command = GetCommand();
    // The parameters are made here, one for each column in the same order, because WriteRow
    // matches them with the values by index. Three columns give the markers "?,?,?".
    command.AutoCreateParams = false;
    command.Params.Clear();
    std::string markers;
    for (const auto& column : Columns) {
        auto param = std::make_unique<TParamDesc>(column.Name);
        param->DataType = column.DataType;
        param->Size = column.Size;
        param->Direction = TParamDirection::pdInput;
        command.Params.Add(std::move(param));
        markers += markers.empty() ? "?" : ",?";
    }
    command.SetSQL("INSERT INTO " + GetTableSQL() + "(" + GetColumnsSQL(",") + ") VALUES (" + markers + ")");
    command.Prepare();
}

void TVkSimpleLoader::WriteRow(std::span<const Variant> values) {
    auto& command = GetCommand();
    for (int i = 0; i < command.Params.Count(); ++i) command.Params[i].SetValue(values[static_cast<std::size_t>(i)]);
    command.Execute();
}
