#include "pg/statement/OutputParams.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <span>

#include "data/CellValue.h"
#include "pg/catalog/RoutineCall.h"
#include "pg/session/Connection.h"
#include "pg/statement/Command.h"
#include "pg/statement/RowReader.h"
#include "pg/statement/StatementRun.h"
#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"

namespace {

// The rows that have the outputs, with nullptr for a missing one: the first one of each run in a batch, or else all.
std::vector<const Item*> FindRows(const RowReader& reader, int runs) {
    const auto& rows = reader.GetRecords().Items;
    if (!reader.WantsCounts) runs = std::max<int>(rows.size(), 1);
    auto counts = reader.Counts;
    if (std::ssize(counts) != runs) counts.assign(runs, 1);  // lists of rows return them one for one, too
    std::vector<const Item*> found;
    std::size_t next = 0;
    for (const auto count : counts) {
        found.push_back(count > 0 && next < rows.size() ? rows[next] : nullptr);
        next += count;
    }
    return found;
}

// Whether such a parameter has room for digits that a float has not.
bool HoldsAllDigits(PgFamily family) { return family == PgFamily::Integer || family == PgFamily::Decimal || IsText(family); }

// In such a parameter. A number that is no integer, or has too many digits, comes as the nearest kind that there is.
Variant AsOutput(const TPgNumeric& number, PgFamily family) {
    if (IsText(family)) return number.GetServerText();
    const auto whole = TryParseDecimal<std::int64_t>(number.GetAsString());
    if (whole && family == PgFamily::Integer) return *whole;
    if (const auto decimal = number.FindExactBCD()) return *decimal;
    return number.GetAsFloat();
}

// Bytes, texts and exact numbers in the form that the parameter's type names.
Variant AsOutput(Variant value, PgFamily family) {
    const auto* number = HoldsAllDigits(family) ? value.Get<TPgNumeric>() : nullptr;
    if (number) value = AsOutput(*number, family);
    const auto* bytes = value.Get<Bytes>();
    if (!bytes && !value.IsText()) return value;
    const auto text = bytes ? std::string(AsText(*bytes)) : value.ToText();
    if (family == PgFamily::Bytes) return ToBytes(AsBytes(text));
    if (family == PgFamily::WideText) return DecodeUtf8(text);
    return family == PgFamily::Text ? Variant(text) : value;
}

// The type counts as it is stored by default, whatever a record set's options make of it.
void CheckType(const TPgSQLCommand& command, const TParamDesc& param, const TFieldDesc& field) {
    const auto& column = static_cast<const TPgSQLFieldDesc&>(field);
    const auto type = command.GetConnection().GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).DataType;
    if (IsCompatibleDataType(param.DataType, type)) return;
    throw Exception("DataType of " + param.Name + " output parameter does not correspond to the type returned by query");
}

// The values get places from `place` on, or behind the others. Those of a single run take the place of all others.
void Read(const TPgSQLCommand& command, const RowReader& reader, std::span<const Item* const> rows,
          std::optional<std::size_t> place) {
    auto outputs = command.Params | std::views::filter(&TParamDesc::IsOutput);
    std::vector<std::string> names;
    for (const auto& param : outputs) names.push_back(command.GetParsedSQL()->IsCall ? param->Name : std::string());
    const auto& records = reader.GetRecords();
    const auto columns = FindOutputs(names, records.Fields);
    auto column = columns.begin();
    for (const auto& param : outputs) {
        const auto* field = *column++;
        if (field && !records.Items.empty()) CheckType(command, *param, *field);
        auto values = !place || reader.WantsCounts ? param->GetValues() : std::vector<Variant>();
        const auto start = place.value_or(values.size());
        values.resize(std::max(values.size(), start + rows.size()));
        const auto family = FamilyOf(param->DataType);
        for (std::size_t i = 0; i < rows.size(); ++i) {
            auto value = rows[i] && field ? reader.ReadValue(*rows[i], *field, HoldsAllDigits(family)) : Variant::NullValue();
            if (command.GetConnection().Settings.LineBreakConversion) value = ConvertEOL(value);
            values[start + i] = AsOutput(std::move(value), family);
        }
        param->SetValueArray(std::move(values));
    }
}

}  // namespace

bool WantsOutputs(const TPgSQLCommand& command) {
    return command.SetsOutputs && std::ranges::any_of(command.Params, &TParamDesc::IsOutput);
}

void SetOutputs(const TPgSQLCommand& command, const RowReader& reader, const RunOptions& options) {
    if (!WantsOutputs(command) || options.Items <= 0) return;
    Read(command, reader, FindRows(reader, options.Items), options.Item);
}

void AddOutputs(const TPgSQLCommand& command, const RowReader& reader, std::size_t firstRow) {
    if (WantsOutputs(command)) Read(command, reader, std::span(reader.GetRecords().Items).subspan(firstRow), std::nullopt);
}
