#pragma once

// The help texts of the module and its functions.
struct ModuleDocs {
    static const char Module[];
    static const char Connect[];
    static const char Date[];
    static const char Time[];
    static const char Timestamp[];
    static const char DateFromTicks[];
    static const char TimeFromTicks[];
    static const char TimestampFromTicks[];
    static const char Binary[];
};
