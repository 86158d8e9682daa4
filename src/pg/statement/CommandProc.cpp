#include <algorithm>

#include "pg/catalog/RoutineCall.h"
#include "pg/session/Connection.h"
#include "pg/statement/Command.h"
#include "runtime/Number.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

using enum TParsedSQLType;
using enum TParamDirection;

// Calls of functions and procedures by their name. The catalog says what they take and return.

namespace {

// "sales.report:2" is the second report in the schema sales. 0: no number, so the arguments decide.
std::pair<std::string_view, int> SplitNumber(std::string_view name) {
    const auto colon = name.rfind(':');
    const auto number = colon == name.npos ? std::nullopt : TryParseDecimal<std::uint16_t>(Trim(name.substr(colon + 1)));
    return number ? std::pair(name.substr(0, colon), std::max<int>(*number, 1)) : std::pair(name, 0);
}

// Writes the call twice: as the server takes it, and as a program would have written it.
struct CallWriter {
    CallWriter(const PgRoutine& routine, std::string_view name, bool hasSchema, bool hasOneValue) {
        Sql.Type = routine.IsProcedure ? qtCallProc : qtSelectProc;
        Sql.IsCall = true;
        Sql.Text = UserText = routine.IsProcedure ? "CALL " : hasOneValue ? "SELECT " : "SELECT * FROM ";
        if (hasSchema) Sql.Text += PgSQLInfo.Quote(routine.Schema) + ".";
        Sql.Text += PgSQLInfo.Quote(routine.Name) + "(";
        UserText += PgSQLInfo.NormalizeName(name) + "(";
    }

    // Passes the value of the last parameter. What stands in front of it may be another thing in each text.
    void Pass(const std::string& typeName, const std::string& front = {}, const std::string& userFront = {}) {
        const std::string comma = Sql.Markers.empty() ? "" : ", ";
        Sql.Text += comma + front;
        Sql.AddMarker(std::ssize(Sql.Params) - 1, std::ssize(Sql.Bound) + 1);
        if (!typeName.empty()) Sql.Text += "::" + typeName;
        UserText += comma + userFront + ':' + PgSQLInfo.QuoteIfNeeded(Sql.Params.back());
    }

    ParsedSql Sql;  // as yet without the last bracket, as is the other one
    std::string UserText;
};

// Each value of a variadic parameter is a parameter here: v, v_1, v_2...
std::string GetFreeName(const std::string& label, const std::vector<std::string>& names) {
    auto name = label;
    for (int number = 1; std::ranges::find(names, name) != names.end(); ++number) name = label + '_' + std::to_string(number);
    return name;
}

// What the value at that place of a call is cast to, so that the server calls this routine and no other of its name.
std::string GetTypeNameAt(const PgRoutine& routine, std::size_t place) {
    for (const auto& param : routine.Params) {
        if (!routine.IsProcedure && !param.IsInput()) continue;
        const bool isVariadic = param.Mode == 'v';  // and takes all that is left
        if (!isVariadic && place-- > 0) continue;
        const auto& type = isVariadic ? routine.Element : param;
        return type.Category == 'P' ? std::string() : type.TypeName;
    }
    return {};
}

}  // namespace

void TPgSQLCommand::SetCall(ParsedSql sql, const std::string& userText) {
    sql.Text += ")";
    sql.HasEscapes = connection_.HasEscapesInTexts();
    SetText(std::make_shared<ParsedSql>(std::move(sql)), userText + ")");
}

// mayChange: by the time of the call the function may return a table instead of a value.
void TPgSQLCommand::SetCall(const PgRoutineCall& call, std::string_view name, bool mayChange) {
    const auto& routine = *call.Routine;
    const auto isOutput = [&](const auto& item) { return item.Param->IsOutput() && !routine.ReturnsSet; };
    const bool hasOneValue = !routine.ReturnsSet && std::ranges::count_if(call.Items, isOutput) + routine.HasResult() == 1;
    CallWriter writer(routine, name, call.HasSchema, hasOneValue && !(mayChange && routine.CanBeTable()));
    TParamDescs params;
    ParameterTypes types;
    const auto add = [&](const PgRoutineParam& param, const PgRoutineParam& type, TParamDirection direction) {
        writer.Sql.Params.push_back(GetFreeName(param.Label, writer.Sql.Params));
        params.Add(std::make_unique<TParamDesc>(writer.Sql.Params.back())).Direction = direction;
        types.push_back(type.TypeOID);
    };
    if (routine.HasResult()) add(routine.Result, routine.Result, pdResult);
    for (const auto& item : call.Items) {
        const auto& param = *item.Param;
        const auto direction = !isOutput(item) ? pdInput : param.IsInput() ? pdInputOutput : pdOutput;
        add(param, item.IsElement ? routine.Element : param, direction);
        if (!item.IsPassed) continue;
        const std::string front = param.Mode == 'v' && !item.IsElement ? "VARIADIC " : "";
        const auto named = front + PgSQLInfo.Quote(param.Name) + " => ";
        writer.Pass(item.TypeName, item.IsNamed ? named : front, item.NeedsName ? named : front);
    }

    connection_.GetTypes().LookUp(types, CatalogQueryOf(connection_));
    for (auto type = types.begin(); const auto& param : params) {
        const auto& known = connection_.GetTypes();
        const auto field = known.GetFieldType(known.GetWireType(*type++), -1, ParamOptions);  // a result has that below a domain
        param->DataType = field.DataType;
        param->SubDataType = field.SubDataType;
    }
    SetCall(std::move(writer.Sql), writer.UserText);
    Params = std::move(params);
}

void TPgSQLCommand::SetCallOfParams(const PgRoutine& routine, std::string_view name) {
    CallWriter writer(routine, name, true, std::ranges::count_if(Params, &TParamDesc::IsOutput) == 1);
    for (const auto& param : Params) {
        writer.Sql.Params.push_back(param->Name);
        if (routine.IsProcedure || param->IsInput()) writer.Pass(GetTypeNameAt(routine, writer.Sql.Markers.size()));
    }
    SetCall(std::move(writer.Sql), writer.UserText);
}

std::string TPgSQLCommand::CreateProcCall(std::string_view name, bool describe) {
    connection_.TellErrors([&] {
        auto& protocol = connection_.GetProtocol();
        const auto lock = protocol.Lock();
        const auto [routineName, number] = SplitNumber(name);
        const auto routines = FindRoutines(protocol, routineName);
        const auto& routine = GetRoutine(protocol, routineName, routines, std::max(number, 1));
        describe ? SetCall(DescribeCall(routine), routineName, false) : SetCallOfParams(routine, routineName);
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
    std::vector<PgRoutine> found;
    if (!isCallKnown_) {
        found = FindRoutines(protocol, routineName);
        const auto& first = GetRoutine(protocol, routineName, found, std::max(number, 1));
        call = ChooseRoutine(number > 0 ? std::span(&first, 1) : std::span(found), arguments);
    }
    // Among several schemas the server might find another one by the name alone.
    const auto hasSameSchema = [&](const auto& other) { return other.Schema == call.Routine->Schema; };
    const bool isFoundByName = number == 0 && std::ranges::all_of(found, hasSameSchema);
    call.HasSchema = !isFoundByName || !PgSQLInfo.SplitObjectName(routineName).Schema.empty();
    SetCall(call, routineName, true);
    std::vector<int> sources(call.Routine->HasResult(), -1);
    for (const auto& item : call.Items) {
        auto& param = Params[sources.size()];
        if (item.Argument >= 0) param.SetValue(arguments[item.Argument].Value);
        sources.push_back(param.IsOutput() ? -1 : item.Argument);
    }
    if (isFoundByName && !isCallKnown_) known.Remember(routineName, changes, std::move(found));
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
