#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

class TPgSQLConnection;
struct PgArgument;
struct PgRoutine;
struct PgRoutineCall;

// How the server tells whether a function is still the one that is called by a name.
//
// Nobody else can: it may have been replaced, dropped, overloaded or hidden by another session, or by a function that this one
// runs.
class RoutineCheck {
public:
    // The call was chosen among all routines that the name finds. It loses the casts that the server does not need: should
    // another routine have taken the place of this one, the call reaches that, instead of being refused. Nothing when there is no
    // telling.
    static std::optional<RoutineCheck> For(std::string_view name, std::span<const PgRoutine> routines, PgRoutineCall& call,
                                           std::span<const PgArgument> arguments);

    const std::string& GetName() const { return name_; }            // by which the call finds it, as SQL
    const std::string& GetCondition() const { return condition_; }  // as SQL; true while nothing has changed
    bool ReturnsSet() const { return returnsSet_; }
    bool LeavesChoice() const { return leavesChoice_; }  // the server refuses the call only where it refuses one without casts

    // Asks now.
    bool Holds(TPgSQLConnection& connection) const;

private:
    std::string name_;
    std::string condition_;
    std::uint32_t only_ = 0;  // the function, when there is no other of its name
    bool returnsSet_ = false;
    bool leavesChoice_ = false;
};
