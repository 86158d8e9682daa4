#include "pg/catalog/RoutineCall.h"

#include <fmt/printf.h>

#include <algorithm>
#include <array>
#include <limits>
#include <optional>
#include <ranges>
#include <utility>

#include "pg/format/OwnTypes.h"
#include "pg/values/TypeCodes.h"
#include "runtime/Text.h"

namespace {

// Which types suit a value

// The type that a value has by itself.
struct OwnType {
    std::uint32_t Oid;
    const char* Name;
    char Category = 0;                      // others of this category will do
    std::size_t Implicit = 0;               // into so many of these the server turns it by itself, into the rest when told to
    std::array<std::uint32_t, 5> Others{};  // by preference
};

// The server would turn a time without a zone into one with a zone as if it were its own, and not that of this machine.
constexpr OwnType ownTypes[] = {
    {0, nullptr, 'U'},  // that of all other values
    {oidText, "text", 'S', 2, {oidVarChar, oidBpChar}},
    {oidBool, "bool", 'B'},
    {oidBytea, "bytea"},
    {oidInt4, "int4", 'N', 4, {oidFloat8, oidInt8, oidNumeric, oidFloat4, oidInt2}},
    {oidInt8, "int8", 'N', 3, {oidFloat8, oidNumeric, oidFloat4}},
    {oidFloat8, "float8", 'N', 0, {oidNumeric, oidFloat4}},
    {oidNumeric, "numeric", 'N', 2, {oidFloat8, oidFloat4}},
    {oidDate, "date", 'D', 1, {oidTimeStamp, oidTimeStampTZ}},
    {oidTime, "time", 'D'},
    {oidTimeTZ, "timetz", 'D', 0, {oidTime}},
    {oidTimeStamp, "timestamp", 'D', 0, {oidTimeStampTZ, oidDate}},
    {oidTimeStampTZ, "timestamptz", 'D', 0, {oidTimeStamp, oidDate}},
    {oidInterval, "interval"},
    {oidPoint, "point"},
    {oidLSeg, "lseg"},
    {oidBox, "box"},
    {oidPath, "path"},
    {oidLine, "line"},
    {oidPolygon, "polygon"},
    {oidCircle, "circle"},
};

const OwnType& FindOwnType(const Variant& value) {
    const bool isText = value.IsNull() || value.IsText();
    const auto* found = std::ranges::find(ownTypes, isText ? std::uint32_t{oidText} : GetKind(value), &OwnType::Oid);
    return found == std::end(ownTypes) ? ownTypes[0] : *found;
}

// How far a type is from the value's own.
int GetDistance(const Variant& value, const PgRoutineParam& type) {
    const auto& own = FindOwnType(value);
    if (type.TypeOID == own.Oid) return 0;
    const auto found = std::ranges::find(own.Others, type.TypeOID);
    if (found != own.Others.end() && (type.TypeOID != oidInt2 || std::in_range<std::int16_t>(value.ToInt64()))) {
        return static_cast<int>(found - own.Others.begin()) + 1;
    }
    const bool isInteger = type.TypeOID == oidInt2 || type.TypeOID == oidInt4 || type.TypeOID == oidInt8;
    if (own.Category == type.Category && !isInteger) return 10;
    if (type.Category == 'P') return 15;
    // A text can be read as any type, and any value be written as text.
    return value.IsText() || type.Category == 'S' ? 20 : 30;
}

// Matching

class Matcher {
public:
    Matcher(const PgRoutine& routine, std::span<const PgArgument> arguments)
        : routine_(routine), arguments_(arguments), byName_(AreNamed(arguments)) {
        call_.Routine = &routine;
        if (!byName_) return;
        for (const auto& argument : arguments) owners_.push_back(FindOwner(argument.Name));
    }

    // An argument whose name no parameter has.
    const PgArgument* FindStranger() const {
        const auto found = std::ranges::find(owners_, nullptr);
        return found == owners_.end() ? nullptr : &arguments_[found - owners_.begin()];
    }

    // With `complete` there are arguments for the outputs, too.
    std::optional<PgRoutineCall> Match(bool complete) {
        if (complete && !byName_ && routine_.HasResult()) {
            // Anything else than None was meant for a parameter.
            if (arguments_.empty() || !arguments_[next_++].Value.IsNull()) return std::nullopt;
        }
        for (const auto& param : routine_.Params) {
            if (!param.IsInput()) {
                if (routine_.ReturnsSet) continue;  // its columns are no parameters
                call_.Items.push_back({.Param = &param, .IsPassed = routine_.IsProcedure});
                next_ += complete && !byName_;
            } else {
                ++inputs_;
                if (!(byName_ ? TakeNamed(param) : TakeNext(param)) && !LeaveOut(param)) return std::nullopt;
            }
        }
        if (byName_ ? FindStranger() || HasNameTwice() : next_ != arguments_.size()) return std::nullopt;
        return std::move(call_);
    }

private:
    // The exact name counts first: "a" and "A" may be two parameters.
    const PgRoutineParam* FindOwner(std::string_view name) const {
        const auto& params = routine_.Params;
        auto found = std::ranges::find(params, name, &PgRoutineParam::Name);
        if (found == params.end()) {
            found = std::ranges::find_if(params, [name](const auto& param) { return EqualsNoCase(param.Label, name); });
        }
        if (found == params.end()) {
            found = std::ranges::find_if(params, [name](const auto& param) { return EqualsNoCase(param.Name, name); });
        }
        if (found != params.end()) return &*found;
        return routine_.HasResult() && EqualsNoCase(name, routine_.Result.Label) ? &routine_.Result : nullptr;
    }

    bool HasNameTwice() const {
        return std::ranges::any_of(owners_, [this](const auto* owner) { return std::ranges::count(owners_, owner) > 1; });
    }

    void Take(const PgRoutineParam& param, std::size_t argument, bool isElement) {
        call_.Items.push_back({.Param = &param,
                               .Argument = static_cast<int>(argument),
                               .IsNamed = hasGap_,
                               .NeedsName = hasGap_,
                               .IsElement = isElement});
    }

    bool TakeNamed(const PgRoutineParam& param) {
        const auto found = std::ranges::find(owners_, &param);
        if (found == owners_.end() || (hasGap_ && param.Name.empty())) return false;
        Take(param, found - owners_.begin(), false);
        return true;
    }

    // The variadic parameter comes last among the inputs, and takes all that is left.
    bool TakeNext(const PgRoutineParam& param) {
        if (next_ >= arguments_.size()) return false;
        const bool isVariadic = param.Mode == 'v';
        do {
            Take(param, next_++, isVariadic);
        } while (isVariadic && next_ < arguments_.size());
        return true;
    }

    // The last inputs may have defaults. An input that is an output as well still returns something.
    bool LeaveOut(const PgRoutineParam& param) {
        hasGap_ = true;
        if (param.IsOutput() && !routine_.ReturnsSet) call_.Items.push_back({.Param = &param, .IsPassed = false});
        return inputs_ > std::ranges::count_if(routine_.Params, &PgRoutineParam::IsInput) - routine_.Defaults;
    }

    const PgRoutine& routine_;
    std::span<const PgArgument> arguments_;
    const bool byName_;
    std::vector<const PgRoutineParam*> owners_;  // of the named arguments
    PgRoutineCall call_;
    std::size_t next_ = 0;       // argument
    std::ptrdiff_t inputs_ = 0;  // how many have been seen
    bool hasGap_ = false;
};

const PgRoutineParam& TypeOf(const PgRoutineCall& call, const PgRoutineCall::Item& item) {
    return item.IsElement ? call.Routine->Element : *item.Param;
}

int GetDistance(const PgRoutineCall& call, std::span<const PgArgument> arguments) {
    int distance = 0;
    for (const auto& item : call.Items) {
        if (item.Argument < 0) continue;
        distance += GetDistance(arguments[item.Argument].Value, TypeOf(call, item));
    }
    return distance;
}

// The type that a value is cast to, if any. The casts make the server call this routine and no other of its name.
//
// Where there is no other, the value keeps its own type if the server takes that: should another routine have taken the place of
// this one meanwhile, the call reaches it. A pseudo-type leaves the choice to the value, too.
std::string GetCast(const PgRoutine& routine, const PgRoutineParam& type, const Variant& value) {
    const auto& own = FindOwnType(value);
    if (type.Category != 'P') {
        if (routine.HasNamesake) return type.TypeName;
        if (value.IsNull() || value.IsText()) return {};
        const auto taken = std::span(own.Others).first(own.Implicit);
        if (type.TypeOID != own.Oid && std::ranges::count(taken, type.TypeOID) == 0) return type.TypeName;
    }
    return own.Name ? std::string("pg_catalog.") + own.Name : std::string();
}

void SetTypeNames(PgRoutineCall& call, std::span<const PgArgument> arguments) {
    for (auto& item : call.Items) {
        const auto& type = TypeOf(call, item);
        if (item.Argument >= 0) {
            item.TypeName = GetCast(*call.Routine, type, arguments[item.Argument].Value);
        } else if (type.Category != 'P') {
            item.TypeName = type.TypeName;
        }
    }
}

// Behind a value with a name the server takes no other ones. Aggregates have none; neither have calls that leave a variadic
// parameter out.
void PassByName(PgRoutineCall& call) {
    const auto& routine = *call.Routine;
    const auto isVariadic = [](const PgRoutineParam& param) { return param.Mode == 'v'; };
    const auto isMissing = std::ranges::any_of(routine.Params, isVariadic) &&
                           std::ranges::none_of(call.Items, [&](const auto& item) { return isVariadic(*item.Param); });
    if (isMissing || !(routine.IsFunction || routine.IsProcedure)) return;
    for (auto& item : call.Items | std::views::reverse) {
        if (!item.IsPassed) continue;
        const auto isNamesake = [&](const auto& other) { return other.IsPassed && other.Param->Name == item.Param->Name; };
        if (item.Param->Name.empty() || std::ranges::count_if(call.Items, isNamesake) > 1) return;
        item.IsNamed = true;
    }
}

}  // namespace

bool PgRoutineCall::DependsOnOrder() const {
    return std::ranges::any_of(Items,
                               [](const Item& item) { return item.IsPassed && !item.IsNamed && !item.Param->Name.empty(); });
}

std::string GetTypeNameFor(const Variant& value) {
    constexpr std::pair<std::uint32_t, const char*> usual[] = {
        {oidInt4, "int"}, {oidInt8, "bigint"}, {oidFloat8, "float"}, {oidBool, "boolean"}};
    const auto& own = FindOwnType(value);
    for (const auto& [oid, name] : usual) {
        if (own.Oid == oid) return name;
    }
    return own.Name ? own.Name : "text";
}

PgRoutineCall ChooseRoutine(std::span<const PgRoutine> routines, std::span<const PgArgument> arguments) {
    std::optional<PgRoutineCall> best;
    for (const bool complete : {false, true}) {
        int shortest = std::numeric_limits<int>::max();
        for (const auto& routine : routines) {
            auto call = Matcher(routine, arguments).Match(complete);
            if (!call) continue;
            const int distance = GetDistance(*call, arguments);
            if (distance >= shortest) continue;
            shortest = distance;
            best = std::move(call);
        }
        if (!best) continue;
        SetTypeNames(*best, arguments);
        if (AreNamed(arguments)) PassByName(*best);
        return std::move(*best);
    }
    if (const auto* stranger = Matcher(routines.front(), arguments).FindStranger()) {
        throw Exception(fmt::sprintf("parameter `%s` not found", stranger->Name));
    }
    throw Exception("incorrect number of parameter values");
}

PgRoutineCall DescribeCall(const PgRoutine& routine) {
    PgRoutineCall call{&routine, {}};
    for (const auto& param : routine.Params) {
        if (!param.IsInput() && routine.ReturnsSet) continue;
        call.Items.push_back({.Param = &param, .IsPassed = param.IsInput() || routine.IsProcedure});
    }
    SetTypeNames(call, {});
    PassByName(call);
    return call;
}

std::vector<const TFieldDesc*> FindOutputs(std::span<const std::string> names, const TFieldDescs& fields) {
    std::vector<const TFieldDesc*> columns, found;
    for (const auto& field : fields) {
        if (!field->ParentField) columns.push_back(field.get());  // members come with their row
    }
    for (const auto& name : names) {
        const auto column = std::ranges::find(columns, name, &TFieldDesc::Name);
        if (column != columns.end()) found.push_back(*column);
    }
    if (found.size() == names.size()) return found;
    columns.resize(names.size());
    return columns;
}
