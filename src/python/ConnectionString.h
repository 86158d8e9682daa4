#pragma once

#include "access/ConnectionString.h"

// The settings that only a connection of a Python program has.
struct PythonProp {
    static constexpr Prop prAutocommit{50002};
    static constexpr Prop prDisablePooling{50003};
    static constexpr Prop prPoolId{50004};
};

// Reads and writes the connection strings of connect(): the keys above, then those of the PostgreSQL connection.
TConnectionStringBuilder NewConnectionStringBuilder(std::function<Variant(Prop)> get,
                                                    std::function<void(Prop, const Variant&)> set);
