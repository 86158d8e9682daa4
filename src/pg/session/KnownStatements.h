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

// What a text is for values of certain kinds: how it ran last, or what is taken for granted of a new one.
struct KnownStatement {
    ParameterTypes Kinds;          // of its values, 0 where they do not matter
    std::string Text;              // that runs for these values, if it is another one
    std::string Zone;              // of this machine, where that matters
    ParameterTypes DeclaredTypes;  // what the server is told of them. 0 where it decides, oidUnknown where it has refused all
    struct {
        ParameterTypes Declared;
        ParameterTypes Inferred;
    } First;                    // the first question and its answer
    ParameterTypes ParamTypes;  // as the server has them; of a new one those that are declared
    // Whether it says the same of the first question and of the declared types, which else may not suit these values.
    bool IsConfirmed(const StatementDescription& first, const StatementDescription& last) const {
        return first.ParamTypes == First.Inferred && last.ParamTypes == ParamTypes;
    }

    ParameterTypes WireTypes;                 // the built-in types whose formats their values have
    TPgSQLItemDescs Columns;                  // as they came
    std::vector<std::int16_t> ResultFormats;  // the best for each column, or for all: 0 text, 1 binary; empty without columns
    bool NeedsServer = true;                  // the numbers of its types may belong to one
    bool HasStyles = false;                   // what the texts of some columns mean depends on settings of the session
    bool CanHavePlan = false;                 // its values and constants keep their meaning there

    std::optional<std::uint64_t> Changes;  // of the session before that run, which a new one has not had
    bool IsNew() const { return !Changes; }

    StatementPlan Plan;
};

// The statements that ran before on a connection, by their texts and the kinds of their values.
//
// What is known is only a hint, for tables may change: values go out as texts that are right for any type, and rows are read by
// the description that comes with them. When a hint is wrong all the same, the server mostly refuses the statement before it
// runs. Then it is described and runs again, unless that has ended an open transaction. Each run without a plan brings a new
// description, so a wrong hint seldom outlives a run.
class KnownStatements {
public:
    explicit KnownStatements(ServerPlans plans) : Plans(std::move(plans)) {}

    // What is known of the text for values of these kinds. Whoever runs it notes there what the server says.
    std::shared_ptr<KnownStatement> Find(const ParsedSql& sql, ParameterTypes kinds);
    // The same text for values of all kinds that it had. Null for one that is not kept.
    using ByKinds = std::map<ParameterTypes, std::shared_ptr<KnownStatement>>;
    const ByKinds* FindAll(const std::string& text) const;

    ServerPlans Plans;
    std::pair<std::string, std::string> Zone;  // of this machine, and what the server takes for it

private:
    std::unordered_map<std::string, ByKinds> statements_;
    std::size_t size_ = 0;  // about, with the text once for each: what is known of it grows with its markers
};
