#include "pg/statement/OutputParams.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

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

// The type counts as it is stored by default, whatever a record set's options make of it.
void CheckType(const TPgSQLCommand& command, const TParamDesc& param, const TFieldDesc& field) {
    const auto& column = static_cast<const TPgSQLFieldDesc&>(field);
    const auto type = command.GetConnection().GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).DataType;
    if (IsCompatibleDataType(param.DataType, type)) return;
    throw Exception("DataType of " + param.Name + " output parameter does not correspond to the type returned by query");
}

// The values get places from `place` on, or behind the others. Those of other runs and rows stay, or go.
void Read(const TPgSQLCommand& command, const RowReader& reader, std::span<const Item* const> rows,
          std::optional<std::size_t> place, bool keepsOthers) {
    std::vector<std::string> names;
    for (const auto& param : command.Params) {
        if (param->IsOutput()) names.push_back(command.GetParsedSQL()->IsCall ? param->Name : std::string());
    }
    const auto& records = reader.GetRecords();
    const auto columns = FindOutputs(names, records.Fields);
    auto column = columns.begin();
    for (const auto& param : command.Params) {
        if (!param->IsOutput()) continue;
        const auto* field = *column++;
        if (field && !records.Items.empty()) CheckType(command, *param, *field);
        auto values = keepsOthers ? param->GetValues() : std::vector<Variant>();
        const auto start = place.value_or(values.size());
        values.resize(std::max(values.size(), start + rows.size()));
        for (std::size_t i = 0; i < rows.size(); ++i) {
            const bool isNull = !rows[i] || !field;
            auto value = isNull ? Variant::NullValue() : reader.ReadValue(*rows[i], *field, HoldsAllDigits(param->DataType));
            if (command.GetConnection().Settings.LineBreakConversion) value = ConvertEOL(value);
            values[start + i] = AsOutput(std::move(value), param->DataType);
        }
        param->SetValueArray(std::move(values));
    }
}

}  // namespace

bool WantsOutputs(const TPgSQLCommand& command) {
    return command.SetsOutputs && std::ranges::any_of(command.Params, [](const auto& param) { return param->IsOutput(); });
}

void SetOutputs(const TPgSQLCommand& command, const RowReader& reader, const RunOptions& options) {
    if (!WantsOutputs(command) || options.Items <= 0) return;
    const auto& records = reader.GetRecords();
    if (reader.WantsCounts) {
        Read(command, reader, GetFirstRows(records, reader.Counts, options.Items), options.Item, true);
    } else if (records.Items.empty()) {
        Read(command, reader, std::array<const Item*, 1>(), 0, false);
    } else {
        Read(command, reader, records.Items, 0, false);
    }
}

void AddOutputs(const TPgSQLCommand& command, const RowReader& reader, std::size_t firstRow) {
    const std::span<const Item* const> rows = reader.GetRecords().Items;
    if (WantsOutputs(command) && firstRow < rows.size()) Read(command, reader, rows.subspan(firstRow), std::nullopt, true);
}
