#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "pg/protocol/Request.h"
#include "pg/session/ServerPlans.h"

struct ParsedSql;

// What a text is for values of certain types: how it ran last, or what is taken for granted of a new one.
struct KnownStatement {
    ParameterTypes Kinds;       // of its values, see GetKind
    ParameterTypes Types;       // as they are declared. 0 is left to the server
    ParameterTypes ParamTypes;  // as the server has them
    ParameterTypes WireTypes;   // the built-in types whose formats those have

    TPgSQLItemDescs Columns;                  // as they came
    std::vector<std::int16_t> ResultFormats;  // the best for each column, or for all: 0 text, 1 binary; empty without columns
    bool HasStyles = false;                   // what the texts of some columns mean depends on settings of the session
    bool CanHavePlan = false;                 // its values and constants keep their meaning there

    std::optional<std::uint64_t> Session;  // how often it had changed by that run (CountChanges); nothing for a new text
    bool IsNew() const { return !Session; }

    StatementPlan Plan;
};

// The statements that ran before on a connection, by their texts and the types of their values. What is known saves round trips
// and changes no meaning. When the server refuses it, as after another session has altered a table, the text is as good as new.
class KnownStatements {
public:
    explicit KnownStatements(ServerPlans plans) : Plans(std::move(plans)) {}

    // What is known of the text for values of these types. Whoever runs it notes there what the server says.
    std::shared_ptr<KnownStatement> Find(const ParsedSql& sql, const ParameterTypes& types);
    void CountColumns(std::size_t columns);  // of what is known of a text, for they take memory

    ServerPlans Plans;

private:
    std::unordered_map<std::string, std::map<ParameterTypes, std::shared_ptr<KnownStatement>>> texts_;
    std::size_t size_ = 0;  // about
};
