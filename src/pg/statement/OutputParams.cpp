#include "pg/statement/OutputParams.h"

#include <algorithm>

#include "data/CellValue.h"
#include "data/convert/ConvertCopy.h"
#include "pg/catalog/RoutineCall.h"
#include "pg/session/Connection.h"
#include "pg/statement/Command.h"
#include "pg/statement/RowReader.h"
#include "pg/statement/StatementRun.h"
#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"

namespace {

// The first row of each run, or nullptr. Lists of rows return them one for one.
std::vector<const Item*> GetFirstRows(const RecordStorage& rows, const std::vector<std::int64_t>& counts, int runs) {
    std::vector<const Item*> first;
    std::size_t next = 0;
    const bool areLists = std::ssize(counts) != runs;
    for (int run = 0; run < runs; ++run) {
        const auto count = areLists ? 1 : static_cast<std::size_t>(counts[static_cast<std::size_t>(run)]);
        first.push_back(count > 0 && next < rows.Items.size() ? rows.Items[next] : nullptr);
        next += count;
    }
    return first;
}

// Whether a parameter of the type has room for digits that a float has not.
bool HoldsAllDigits(TDataType type) {
    const auto family = FamilyOf(type);
    return family == PgFamily::Integer || family == PgFamily::Decimal || IsTextType(type);
}

// In such a parameter. A number that is no integer, or has too many digits, comes as the nearest kind that there is.
Variant AsOutput(const TPgNumeric& number, TDataType type) {
    if (IsTextType(type)) return number.GetServerText();
    const auto whole = TryParseDecimal<std::int64_t>(number.GetAsString());
    if (whole && FamilyOf(type) == PgFamily::Integer) return *whole;
    if (const auto decimal = number.FindExactBCD()) return *decimal;
    return number.GetAsFloat();
}

// Bytes, texts and exact numbers in the form that the parameter's type names.
Variant AsOutput(Variant value, TDataType type) {
    const auto* object = value.Get<Ref<TSharedObject>>();
    const auto number = object && HoldsAllDigits(type) ? object->As<TPgNumeric>() : nullptr;
    if (number) value = AsOutput(*number, type);
    const auto* bytes = value.Get<Bytes>();
    if (!bytes && !value.IsText()) return value;
    const bool isWide = IsWideText(type) || type == dtFixedWideChar;
    if (IsBytesType(type)) return bytes ? std::move(value) : Variant(ToBytes(AsBytes(value.ToText())));
    if (!isWide && !IsStringType(type) && !IsMemoType(type)) return value;
    const std::string text = bytes ? std::string(AsText(*bytes)) : value.ToText();
    return isWide ? Variant(DecodeUtf8(text)) : Variant(text);
}

}  // namespace

bool OutputParams::AreWanted() const {
    return command_.SetsOutputs && std::ranges::any_of(command_.Params, [](const auto& param) { return param->IsOutput(); });
}

void OutputParams::Set(const RowReader& reader, const RunOptions& options, bool isBatch) {
    if (!AreWanted() || options.Items <= 0) return;
    const auto& records = reader.GetRecords();
    std::vector<const Item*> rows(records.Items.begin(), records.Items.end());
    if (isBatch) rows = GetFirstRows(records, reader.Counts, options.Items);
    if (rows.empty()) rows.push_back(nullptr);
    Read(reader, rows, isBatch ? static_cast<std::size_t>(options.Item) : 0, isBatch);
}

void OutputParams::Add(const RowReader& reader, std::size_t firstRow) {
    const auto& rows = reader.GetRecords().Items;
    if (!AreWanted() || firstRow >= rows.size()) return;
    const auto isOutput = [](const auto& param) { return param->IsOutput(); };
    const auto first = std::ranges::find_if(command_.Params, isOutput);
    Read(reader, {rows.begin() + static_cast<std::ptrdiff_t>(firstRow), rows.end()}, (*first)->GetValues().size(), true);
}

// The values get places from `place` on. Those of other runs and rows stay, or go.
void OutputParams::Read(const RowReader& reader, const std::vector<const Item*>& rows, std::size_t place, bool keepsOthers) {
    const bool isCall = command_.GetParsedSQL()->IsCall;
    std::vector<std::string> names;
    for (const auto& param : command_.Params) {
        if (param->IsOutput()) names.push_back(isCall ? param->Name : std::string());
    }
    const auto& records = reader.GetRecords();
    const auto columns = FindOutputs(names, records.Fields);
    auto column = columns.begin();
    for (const auto& param : command_.Params) {
        if (!param->IsOutput()) continue;
        const auto* field = *column++;
        if (field && !records.Items.empty()) CheckType(*param, *field);
        auto values = keepsOthers ? param->GetValues() : std::vector<Variant>();
        values.resize(std::max(values.size(), place + rows.size()));
        for (std::size_t i = 0; i < rows.size(); ++i) {
            auto value =
                rows[i] && field ? reader.ReadValue(*rows[i], *field, HoldsAllDigits(param->DataType)) : Variant::NullValue();
            if (command_.GetConnection().Settings.LineBreakConversion) value = ConvertEOL(value);
            values[place + i] = AsOutput(std::move(value), param->DataType);
        }
        param->SetValueArray(std::move(values));
    }
}

// The type counts as it is stored by default, whatever a record set's options make of it.
void OutputParams::CheckType(const TParamDesc& param, const TFieldDesc& field) const {
    const auto& column = static_cast<const TPgSQLFieldDesc&>(field);
    const auto type = command_.GetConnection().GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).DataType;
    if (IsCompatibleDataType(param.DataType, type)) return;
    throw Exception("DataType of " + param.Name + " output parameter does not correspond to the type returned by query");
}
