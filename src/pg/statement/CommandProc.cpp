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

// Each value of a variadic parameter is a parameter here: v, v_1, v_2...
std::string GetFreeName(const std::string& label, const TParamDescs& params) {
    const auto find = [&](const std::string& name) { return std::ranges::find(params, name, &TParamDesc::Name); };
    auto name = label;
    for (auto number = params.end() - find(label); find(name) != params.end(); ++number) {
        name = label + '_' + std::to_string(number);
    }
    return name;
}

// What takes the value at that place of a call. The cast makes the server call this routine and no other of its name.
PgRoutineCall::Item GetItemAt(const PgRoutine& routine, std::size_t place) {
    for (const auto& param : routine.Params) {
        if (!routine.IsProcedure && !param.IsInput()) continue;
        const bool isVariadic = param.Mode == 'v';  // and takes all that is left
        if (!isVariadic && place-- > 0) continue;
        const auto& type = isVariadic ? routine.Element : param;
        return {.Param = &param, .IsElement = isVariadic, .TypeName = type.Category == 'P' ? "" : type.TypeName};
    }
    return {.Param = &routine.Result};
}

}  // namespace

// Writes the call twice: as the server takes it, and as a program would have written it.
// mayChange: by the time of the call the function may return a table instead of a value.
void TPgSQLCommand::SetCallText(const PgRoutineCall& call, std::string_view name, const TParamDescs& params, bool mayChange) {
    const auto& routine = *call.Routine;
    const bool isValue = std::ranges::count_if(params, &TParamDesc::IsOutput) == 1 && !(mayChange && routine.CanBeTable());
    ParsedSql sql;
    sql.Type = routine.IsProcedure ? qtCallProc : qtSelectProc;
    sql.IsCall = true;
    sql.HasEscapes = connection_.HasEscapesInTexts();
    for (const auto& param : params) sql.Params.push_back(param->Name);
    sql.Text = routine.IsProcedure ? "CALL " : isValue ? "SELECT " : "SELECT * FROM ";
    auto userText = sql.Text + PgSQLInfo.NormalizeName(name) + "(";
    sql.Text += PgSQLInfo.Quote(routine.Schema) + "." + PgSQLInfo.Quote(routine.Name) + "(";
    int next = params.Count() - std::ssize(call.Items);  // a result has no item
    for (const auto& item : call.Items) {
        const int param = next++;
        if (!item.IsPassed) continue;
        std::string front = sql.Markers.empty() ? "" : ", ";
        if (item.Param->Mode == 'v' && !item.IsElement) front += "VARIADIC ";
        const auto named = front + PgSQLInfo.Quote(item.Param->Name) + " => ";
        sql.Text += item.IsNamed ? named : front;
        sql.AddMarker(param, std::ssize(sql.Bound) + 1, MarkerPlace::Stored);  // in an argument, whose type stands behind it
        if (!item.TypeName.empty()) sql.Text += "::" + item.TypeName;
        userText += (item.NeedsName ? named : front) + ':' + PgSQLInfo.QuoteIfNeeded(sql.Params[param]);
    }
    sql.Text += ")";
    SetText(std::make_shared<ParsedSql>(std::move(sql)), userText + ")");
}

void TPgSQLCommand::SetCall(const PgRoutineCall& call, std::string_view name, bool mayChange) {
    const auto& routine = *call.Routine;
    TParamDescs params;
    ParameterTypes types;
    const auto add = [&](const PgRoutineParam& param, const PgRoutineParam& type, TParamDirection direction) {
        params.Add(std::make_unique<TParamDesc>(GetFreeName(param.Label, params))).Direction = direction;
        types.push_back(type.TypeOID);
    };
    if (routine.HasResult()) add(routine.Result, routine.Result, pdResult);
    for (const auto& item : call.Items) {
        const auto& param = *item.Param;
        const bool isOutput = param.IsOutput() && !routine.ReturnsSet;
        add(param, item.IsElement ? routine.Element : param, !isOutput ? pdInput : param.IsInput() ? pdInputOutput : pdOutput);
    }
    connection_.GetTypes().LookUp(types, CatalogQueryOf(connection_));
    for (auto type = types.begin(); const auto& param : params) {
        const auto& known = connection_.GetTypes();
        const auto field = known.GetFieldType(known.GetWireType(*type++), -1, ParamOptions);  // a result has that below a domain
        param->DataType = field.DataType;
        param->SubDataType = field.SubDataType;
    }
    SetCallText(call, name, params, mayChange);
    Params = std::move(params);
}

void TPgSQLCommand::SetCallOfParams(const PgRoutine& routine, std::string_view name) {
    PgRoutineCall call{&routine, {}};
    std::size_t place = 0;
    for (const auto& param : Params) {
        const bool isPassed = routine.IsProcedure || param->IsInput();
        call.Items.push_back(isPassed ? GetItemAt(routine, place++) : PgRoutineCall::Item{.IsPassed = false});
    }
    SetCallText(call, name, Params, false);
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
    if (const auto* routines = number == 0 ? known.Find(routineName, changes) : nullptr) {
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
    SetCall(call, routineName, true);
    std::vector<int> sources(call.Routine->HasResult(), -1);
    for (const auto& item : call.Items) {
        auto& param = Params[sources.size()];
        if (item.Argument >= 0) param.SetValue(arguments[item.Argument].Value);
        sources.push_back(param.IsOutput() ? -1 : item.Argument);
    }
    if (number == 0 && !isCallKnown_) known.Remember(routineName, changes, std::move(found));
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
