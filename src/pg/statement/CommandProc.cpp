#include <algorithm>

#include "data/CellValue.h"
#include "data/convert/ConvertCopy.h"
#include "pg/catalog/RoutineCall.h"
#include "pg/format/ValueObject.h"
#include "pg/session/Connection.h"
#include "pg/statement/Command.h"
#include "pg/statement/RowReader.h"
#include "pg/values/Numeric.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Number.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

using enum TParsedSQLType;
using enum TParamDirection;

// Calls of functions and procedures by their name. The catalog says what they take and return.

namespace {

struct RoutineName {
    std::string_view Name;
    int Number = 0;  // of several with that name; 0: the arguments decide
};

// "sales.report:2" is the second report in the schema sales.
RoutineName SplitNumber(std::string_view name) {
    const auto colon = name.rfind(':');
    if (colon == name.npos) return {name};
    const auto number = TryParseDecimal<std::uint16_t>(Trim(name.substr(colon + 1)));
    return number ? RoutineName{name.substr(0, colon), std::max<int>(*number, 1)} : RoutineName{name};
}

// Writes the call twice: as the server takes it, and as a program would have written it.
class CallWriter {
public:
    // mayChange: by the time of the call the function may return a table instead of a value.
    CallWriter(const PgRoutineCall& call, std::string_view name, bool mayChange) : routine_(*call.Routine) {
        const bool hasOneValue = !routine_.ReturnsSet && std::ranges::count_if(call.Items, IsOutput) + routine_.HasResult() == 1;
        Sql.Type = routine_.IsProcedure ? qtCallProc : qtSelectProc;
        Sql.IsCall = true;
        Add(routine_.IsProcedure ? "CALL " : hasOneValue && !(mayChange && routine_.CanBeTable()) ? "SELECT " : "SELECT * FROM ");
        if (call.HasSchema) Sql.Text += PgSQLInfo.Quote(routine_.Schema) + ".";
        Sql.Text += PgSQLInfo.Quote(routine_.Name);
        UserText += PgSQLInfo.NormalizeName(name);
        Add("(");
        if (routine_.HasResult()) Sql.Params.push_back(routine_.Result.Label);
        for (const auto& item : call.Items) {
            Sql.Params.push_back(GetFreeName(item.Param->Label));
            if (item.IsPassed) AddArgument(item);
        }
        Add(")");
    }

    ParsedSql Sql;
    std::string UserText;

private:
    static bool IsOutput(const PgRoutineCall::Item& item) { return item.Param->IsOutput(); }

    void Add(std::string_view text) {
        Sql.Text += text;
        UserText += text;
    }

    // Each value of a variadic parameter is a parameter here: v, v_1, v_2...
    std::string GetFreeName(const std::string& label) const {
        auto name = label;
        for (int number = 1; std::ranges::find(Sql.Params, name) != Sql.Params.end(); ++number) {
            name = label + '_' + std::to_string(number);
        }
        return name;
    }

    void AddArgument(const PgRoutineCall::Item& item) {
        if (!Sql.Markers.empty()) Add(", ");
        if (item.Param->Mode == 'v' && !item.IsElement) Add("VARIADIC ");
        const auto name = PgSQLInfo.Quote(item.Param->Name) + " => ";
        if (item.IsNamed) Sql.Text += name;
        if (item.NeedsName) UserText += name;
        const auto param = static_cast<int>(Sql.Params.size()) - 1;
        const auto start = Sql.Text.size();
        Sql.Bound.push_back(param);
        Sql.Text += '$' + std::to_string(Sql.Bound.size());
        Sql.Markers.push_back({param, start, Sql.Text.size()});
        if (!item.TypeName.empty()) Sql.Text += "::" + item.TypeName;
        UserText += ':' + PgSQLInfo.QuoteIfNeeded(Sql.Params.back());
    }

    const PgRoutine& routine_;
};

// Behind the value at that place of a call: so the server calls this routine and no other of its name.
std::string GetCastAt(const PgRoutine& routine, std::size_t place) {
    for (const auto& param : routine.Params) {
        if (!routine.IsProcedure && !param.IsInput()) continue;
        const bool isVariadic = param.Mode == 'v';  // and takes all that is left
        if (!isVariadic && place-- > 0) continue;
        const auto& type = isVariadic ? routine.Element : param;
        return type.Category == 'P' ? std::string() : "::" + type.TypeName;
    }
    return {};
}

}  // namespace

std::vector<int> TPgSQLCommand::SetCall(const PgRoutineCall& call, std::string_view name, bool mayChange) {
    CallWriter writer(call, name, mayChange);
    writer.Sql.HasEscapes = connection_.HasEscapesInTexts();
    const auto names = writer.Sql.Params;
    SetSQL(std::make_shared<ParsedSql>(std::move(writer.Sql)), std::move(writer.UserText));

    std::vector<int> arguments;
    std::vector<std::uint32_t> types;
    Params.Clear();
    const auto add = [&](const PgRoutineParam& type, TParamDirection direction, int argument) {
        auto& param = Params.Add(std::make_unique<TParamDesc>(names[arguments.size()]));
        param.Direction = direction;
        types.push_back(type.TypeOID);
        arguments.push_back(argument);
    };
    const auto& routine = *call.Routine;
    if (routine.HasResult()) add(routine.Result, pdResult, -1);
    for (const auto& item : call.Items) {
        const bool isOutput = item.Param->IsOutput() && !routine.ReturnsSet;
        const auto direction = !isOutput ? pdInput : item.Param->IsInput() ? pdInputOutput : pdOutput;
        add(item.IsElement ? routine.Element : *item.Param, direction, item.Argument);
    }

    connection_.GetTypes().LookUp(types, CatalogQueryOf(connection_));
    for (int i = 0; i < Params.Count(); ++i) {
        const auto& known = connection_.GetTypes();  // a result has the type below a domain
        const auto field = known.GetFieldType(known.GetWireType(types[static_cast<std::size_t>(i)]), -1, ParamOptions);
        Params[i].DataType = field.DataType;
        Params[i].SubDataType = field.SubDataType;
    }
    return arguments;
}

void TPgSQLCommand::SetCallOfParams(const PgRoutine& routine, std::string_view name) {
    const auto outputs = std::ranges::count_if(Params, [](const auto& param) { return param->IsOutput(); });
    ParsedSql sql;
    sql.Type = routine.IsProcedure ? qtCallProc : qtSelectProc;
    sql.IsCall = true;
    sql.HasEscapes = connection_.HasEscapesInTexts();
    const std::string start = routine.IsProcedure ? "CALL " : outputs == 1 ? "SELECT " : "SELECT * FROM ";
    sql.Text = start + PgSQLInfo.Quote(routine.Schema) + "." + PgSQLInfo.Quote(routine.Name) + "(";
    std::string userText = start + PgSQLInfo.NormalizeName(name) + "(";
    for (const auto& param : Params) {
        sql.Params.push_back(param->Name);
        if (!routine.IsProcedure && param->IsOutput() && param->Direction != pdInputOutput) continue;
        const std::string comma = sql.Markers.empty() ? "" : ", ";
        sql.Text += comma;
        const auto marker = sql.Text.size();
        sql.Bound.push_back(static_cast<int>(sql.Params.size()) - 1);
        sql.Text += '$' + std::to_string(sql.Bound.size());
        sql.Markers.push_back({sql.Bound.back(), marker, sql.Text.size()});
        sql.Text += GetCastAt(routine, sql.Markers.size() - 1);
        userText += comma + ':' + PgSQLInfo.QuoteIfNeeded(param->Name);
    }
    sql.Text += ")";
    const bool createsParams = AutoCreateParams;
    AutoCreateParams.Restore(false);  // they are there
    SetSQL(std::make_shared<ParsedSql>(std::move(sql)), userText + ")");
    AutoCreateParams.Restore(createsParams);
}

std::string TPgSQLCommand::CreateProcCall(std::string_view name, bool describe) {
    connection_.TellErrors([&] {
        auto& protocol = connection_.GetProtocol();
        const auto lock = protocol.Lock();
        const auto [routineName, number] = SplitNumber(name);
        const auto routines = FindRoutines(protocol, routineName);
        const auto& routine = GetRoutine(protocol, routineName, routines, std::max(number, 1));
        describe ? void(SetCall(DescribeCall(routine), routineName, false)) : SetCallOfParams(routine, routineName);
    });
    return userSQL_;
}

std::vector<int> TPgSQLCommand::CreateProcCall(std::string_view name, std::span<const PgArgument> arguments) {
    return connection_.TellErrors([&] { return ChooseCall(name, arguments); });
}

std::vector<int> TPgSQLCommand::ChooseCall(std::string_view name, std::span<const PgArgument> arguments) {
    auto& protocol = connection_.GetProtocol();
    const auto lock = protocol.Lock();
    const auto [routineName, number] = SplitNumber(name);
    auto& known = connection_.GetKnownRoutines();
    const auto changes = protocol.CountChanges();
    PgRoutineCall call;
    if (const auto* routines = number == 0 ? known.Find(protocol, routineName) : nullptr) {
        try {
            call = ChooseRoutine(*routines, arguments);
            if (AreNamed(arguments) && call.DependsOnOrder()) call = {};  // another order may hold by now
        } catch (const Exception&) {
            // By now there may be one that takes these arguments.
        }
    }
    isCallKnown_ = call.Routine != nullptr;
    std::vector<PgRoutine> routines;
    bool isFoundByName = isCallKnown_;
    if (!isCallKnown_) {
        routines = FindRoutines(protocol, routineName);
        const auto& first = GetRoutine(protocol, routineName, routines, std::max(number, 1));
        call = ChooseRoutine(number > 0 ? std::span(&first, 1) : std::span(routines), arguments);
        // Among several schemas the server might find another one by the name alone.
        isFoundByName =
            number == 0 && std::ranges::all_of(routines, [&](const auto& other) { return other.Schema == first.Schema; });
    }
    call.HasSchema = !isFoundByName || !PgSQLInfo.SplitObjectName(routineName).Schema.empty();
    const auto sources = SetCall(call, routineName, true);
    for (std::size_t i = 0; i < sources.size(); ++i) {
        if (sources[i] >= 0) Params[static_cast<int>(i)].SetValue(arguments[static_cast<std::size_t>(sources[i])].Value);
    }
    if (isFoundByName && !isCallKnown_) known.Remember(routineName, changes, std::move(routines));
    return sources;
}

bool TPgSQLCommand::ForgetOutdatedCall(const EPgError& failure) {
    // Only in the text itself does the server point at what it does not know, and then it has not run.
    if (!isCallKnown_ || failure.Position == 0 || !connection_.GetConnected()) return false;
    auto& protocol = connection_.GetProtocol();
    const auto lock = protocol.Lock();
    connection_.GetKnownRoutines() = {};
    return !protocol.IsBroken() && protocol.TransactionStatus() != 'E';
}

// Values that come back

bool TPgSQLCommand::HasOutputs() const {
    return SetsOutputs && std::ranges::any_of(Params, [](const auto& param) { return param->IsOutput(); });
}

void TPgSQLCommand::ExecuteAlone(const RunOptions& options, bool isBatch) {
    if (!HasOutputs()) {
        CommandResult result;
        return Run(result, options);
    }
    auto rows = std::make_shared<RecordStorage>();
    RowReader reader(connection_, {}, rows);
    ExecuteItems(reader, options, isBatch);
}

void TPgSQLCommand::ExecuteItems(RowReader& reader, RunOptions options, bool isBatch) {
    options.AllAsText = reader.GetOptions().AllFieldsAsText;
    reader.WantsCounts = isBatch && HasOutputs();
    Run(reader, options);
    if (HasOutputs()) SetOutputs(reader, options, isBatch);
}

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

// The type counts as it is stored by default, whatever a record set's options make of it.
void TPgSQLCommand::CheckOutput(const TParamDesc& param, const TFieldDesc& field) const {
    const auto& column = static_cast<const TPgSQLFieldDesc&>(field);
    const auto type = connection_.GetTypes().GetFieldType(column.TypeOID, column.TypeModifier, {}).DataType;
    if (IsCompatibleDataType(param.DataType, type)) return;
    throw Exception("DataType of " + param.Name + " output parameter does not correspond to the type returned by query");
}

void TPgSQLCommand::SetOutputs(const RowReader& reader, const RunOptions& options, bool isBatch) {
    if (options.Items <= 0) return;
    const auto& rows = reader.GetRecords();
    std::vector<const Item*> items(rows.Items.begin(), rows.Items.end());
    if (isBatch) items = GetFirstRows(rows, reader.Counts, options.Items);
    if (items.empty()) items.push_back(nullptr);
    ReadOutputs(reader, items, isBatch ? static_cast<std::size_t>(options.Item) : 0, isBatch);
}

void TPgSQLCommand::AddOutputs(const RowReader& reader, std::size_t firstRow) {
    const auto& items = reader.GetRecords().Items;
    const auto isOutput = [](const auto& param) { return param->IsOutput(); };
    const auto first = std::ranges::find_if(Params, isOutput);
    if (!HasOutputs() || firstRow >= items.size()) return;
    ReadOutputs(reader, {items.begin() + static_cast<std::ptrdiff_t>(firstRow), items.end()}, (*first)->GetValues().size(), true);
}

// The values get places from `place` on. Those of other runs and rows stay, or go.
void TPgSQLCommand::ReadOutputs(const RowReader& reader, const std::vector<const Item*>& items, std::size_t place,
                                bool keepsOthers) {
    const auto& rows = reader.GetRecords();
    std::vector<std::string> names;
    for (const auto& param : Params) {
        if (param->IsOutput()) names.push_back(parsed_->IsCall ? param->Name : std::string());
    }
    const auto columns = FindOutputs(names, rows.Fields);
    auto column = columns.begin();
    for (const auto& param : Params) {
        if (!param->IsOutput()) continue;
        const auto* field = *column++;
        if (field && !rows.Items.empty()) CheckOutput(*param, *field);
        auto values = keepsOthers ? param->GetValues() : std::vector<Variant>();
        values.resize(std::max(values.size(), place + items.size()));
        for (std::size_t i = 0; i < items.size(); ++i) {
            auto value =
                items[i] && field ? reader.ReadValue(*items[i], *field, HoldsAllDigits(param->DataType)) : Variant::NullValue();
            if (connection_.Settings.LineBreakConversion) value = ConvertEOL(value);
            values[place + i] = AsOutput(std::move(value), param->DataType);
        }
        param->SetValueArray(std::move(values));
    }
}

void TPgSQLCommand::SetCursor(std::string_view name) {
    ParsedSql sql;
    sql.Text = "FETCH ALL FROM " + PgSQLInfo.Quote(name);
    sql.Type = qtCursor;
    SetSQL(std::make_shared<ParsedSql>(std::move(sql)), std::string(name));
}

const TParamDesc* TPgSQLCommand::FindRefCursorParam() {
    nextCursor_ = 0;
    return NextRefCursorParam(false);
}

const TParamDesc* TPgSQLCommand::NextRefCursorParam() { return NextRefCursorParam(true); }

const TParamDesc* TPgSQLCommand::NextRefCursorParam(bool mustBeOpen) {
    while (nextCursor_ < Params.Count()) {
        const auto& param = Params[nextCursor_++];
        if (!param.IsOutput() || param.DataType != dtCursor) continue;
        const auto& name = param.GetItemValue();
        if (!mustBeOpen || !(name.IsNull() || name.ToText().empty())) return &param;
    }
    return nullptr;
}
