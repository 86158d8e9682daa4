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
        Sql.AddLastParam();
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
        sql.AddLastParam();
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
