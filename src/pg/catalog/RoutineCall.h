#pragma once

#include <span>
#include <string>
#include <vector>

#include "data/FieldDesc.h"
#include "pg/catalog/Routine.h"
#include "runtime/Variant.h"

// A value for a call, by position or by name. A call has values of one kind only.
struct PgArgument {
    std::string Name;  // empty: by position
    Variant Value;
};
inline bool AreNamed(std::span<const PgArgument> arguments) { return !arguments.empty() && !arguments[0].Name.empty(); }

// The type that suits the value best, as SQL writes it.
std::string GetTypeNameFor(const Variant& value);

// How a routine is called.
struct PgRoutineCall {
    struct Item {
        const PgRoutineParam* Param;  // the routine owns it
        int Argument = -1;            // index of the value; -1 when there is none
        bool IsPassed = true;         // appears in the call: it is no mere output, and no default is taken instead
        bool IsNamed = false;         // as `name => value`, which finds the parameter wherever the routine has it by then
        bool NeedsName = false;       // because a parameter before it does not appear
        bool IsElement = false;       // one item of the variadic parameter, and not the whole array
        std::string TypeName;         // to cast to; empty when the server must find out
    };
    const PgRoutine* Routine = nullptr;
    std::vector<Item> Items;  // without the inputs for which defaults are taken

    bool DependsOnOrder() const;  // a parameter with a name gets its value by its place
};

// The call of the routine that takes these arguments, and whose types suit them best; among equals the first one.
// Arguments are the inputs alone, or one for each parameter, with None for the result; what is given for an output is ignored.
// Raises when no routine takes them.
PgRoutineCall ChooseRoutine(std::span<const PgRoutine> routines, std::span<const PgArgument> arguments);

// The call with all inputs, whose values are not known yet.
PgRoutineCall DescribeCall(const PgRoutine& routine);

// The columns that hold the outputs of these names, nullptr where there are too few. They come in the order of the parameters,
// unless the routine has been replaced by one with another order.
std::vector<const TFieldDesc*> FindOutputs(std::span<const std::string> names, const TFieldDescs& fields);
