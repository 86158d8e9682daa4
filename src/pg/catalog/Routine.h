#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

class TPgSQLProtocol;

// A parameter of a function or procedure, or its result.
struct PgRoutineParam {
    std::string Name;   // as the catalog has it; may be empty
    std::string Label;  // what a command calls it: never empty, and no two are equal
    char Mode = 'i';    // i in, o out, b both, v variadic, t a column of the table that is returned
    std::uint32_t TypeOID = 0;
    std::string TypeName;  // as SQL text, with its schema
    char Category = 0;     // of the type, as in pg_type; P is a pseudo-type, which stands for any type that a value may have

    bool IsInput() const { return Mode == 'i' || Mode == 'b' || Mode == 'v'; }
    bool IsOutput() const { return !IsInput() || Mode == 'b'; }
};

// A function or procedure of the server.
struct PgRoutine {
    std::uint32_t OID = 0;
    std::string Schema;
    std::string Name;
    bool IsProcedure = false;
    bool IsFunction = false;  // and no aggregate; older servers do not tell
    bool ReturnsSet = false;
    bool HasNamesake = false;  // the name may stand for another routine as well
    int Defaults = 0;          // so many inputs have one, counted from the last
    std::vector<PgRoutineParam> Params;
    PgRoutineParam Result;   // what a function without output parameters returns; its type is void when that is nothing
    PgRoutineParam Element;  // one item of the variadic parameter

    bool HasResult() const;
    bool CanBeTable() const { return IsFunction && Result.Category != 'C' && Result.Category != 'P'; }  // a row would fall apart
};

// All routines of a name, which may have a schema. Those that a call without a schema finds first come first, older ones before
// newer ones.
std::vector<PgRoutine> FindRoutines(TPgSQLProtocol& protocol, std::string_view name);

// The routine with that number, from 1. Raises 'Stored procedure "schema"."name" not found'.
const PgRoutine& GetRoutine(TPgSQLProtocol& protocol, std::string_view name, const std::vector<PgRoutine>& routines, int number);

// What the catalog said about the routines that a session calls, by their names. That holds for a second, since other
// sessions may change routines unseen, and until this session changes anything itself.
class KnownRoutines {
public:
    // `changes`: what CountChanges() of the session is. nullptr when FindRoutines must be called; valid until the next Remember.
    const std::vector<PgRoutine>* Find(std::string_view name, std::uint64_t changes) const;
    // The same of before FindRoutines.
    void Remember(std::string_view name, std::uint64_t changes, std::vector<PgRoutine> routines);

private:
    struct Entry {
        std::vector<PgRoutine> Routines;
        std::uint64_t Changes;
        std::chrono::steady_clock::time_point Until;
    };
    std::map<std::string, Entry, std::less<>> entries_;
};
