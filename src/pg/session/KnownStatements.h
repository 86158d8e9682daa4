#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pg/protocol/Request.h"
#include "pg/session/ServerPlans.h"

using ParameterTypes = std::vector<std::uint32_t>;  // 0 leaves one to the server, and none at all leaves all to it

// What a text takes of the types that were declared to it.
struct TakenTypes {
    ParameterTypes Wanted;
    ParameterTypes Accepted;
};

// What the last run of a text has brought, or what is taken for granted of a new one (StatementTypes::GetUnknown).
struct KnownStatement {
    std::vector<std::uint32_t> ParamTypes;     // all 0 of a new one
    std::vector<std::uint32_t> WireTypes;      // the built-in types whose formats their values have
    std::vector<std::uint32_t> DeclaredTypes;  // what the server is told; 0 leaves the type to it
    TPgSQLItemDescs Columns;                   // as they came
    std::vector<std::int16_t> ResultFormats;   // the best for each column, or for all: 0 text, 1 binary; empty without columns
    bool IsRefused = false;                    // the server takes the text only with declared types; nothing else is known
    std::vector<TakenTypes> Taken;             // with these types of parameters
    bool FitsAnyColumns = true;                // the formats are right however many columns there are
    bool HasMoney = false;                     // among the parameters
    bool HasStyles = false;                    // what the texts of some columns mean depends on settings of the session
    bool CanBeHabit = false;                   // by itself it changes data at most, and no names or settings
    bool CanHavePlan = false;                  // besides, its values and constants keep their meaning in a plan

    std::uint64_t Changes = 0;  // of the session before that run

    StatementPlan Plan;

    // What the text takes of these types, if the server has said so. Of fewer types it takes what it took of all.
    std::optional<ParameterTypes> FindTaken(const ParameterTypes& wanted) const;
    void AddTaken(TakenTypes taken);
};

// The statements that ran before on a connection.
//
// What a statement takes and returns is a hint: the next run chooses better formats by it. Tables may change, so values go out as
// texts that are right for any type, and rows are read by the description that comes with them. A hint that is wrong all the same
// makes the server refuse the statement before it runs. Then the statement is described first, but an open transaction is lost.
// Each run without a plan brings a new description, so no hint is wrong twice.
class KnownStatements {
public:
    static constexpr std::size_t MaxTextSize = 32 * 1024;  // of longer ones only refusals are remembered

    explicit KnownStatements(ServerPlans plans) : Plans(std::move(plans)) {}

    std::shared_ptr<KnownStatement> Find(std::string_view key) const;  // nullptr when nothing is known
    void Remember(std::string_view key, KnownStatement statement);
    void Forget(std::string_view key);

    ServerPlans Plans;

private:
    struct TextHash {
        using is_transparent = void;
        std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };

    std::unordered_map<std::string, std::shared_ptr<KnownStatement>, TextHash, std::equal_to<>> statements_;
    std::size_t size_ = 0;  // of all texts
    std::size_t longest_ = 0;
};
