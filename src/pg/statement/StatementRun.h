#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "access/Params.h"
#include "pg/session/KnownStatements.h"
#include "pg/statement/CommandResult.h"
#include "pg/values/CodecSettings.h"
#include "pg/values/PgError.h"
#include "sql/ParsedSql.h"

class TPgSQLConnection;
class TPgSQLProtocol;

struct RunOptions {
    int Item = 0;        // the first one to run of those in the parameter arrays
    int Items = 1;       // how many of them: all in one request, which runs as a whole or not at all
    std::string Portal;  // a named one stays open when it has more rows
    std::int32_t RowLimit = 0;
    std::string Cursor;  // the statement is not run but declared as a cursor of this name, which outlasts its transaction
};

// One run of a statement that may have parameters. Whatever the constructor takes must outlive this object.
//
// What a run means depends on its text, on the types of its values and on the columns beside them (StatementTypes.h), and on no
// earlier run. It takes one round trip. A new text takes another one when the server must tell the type of a column, and one for
// each refusal that tells more; then these are known. In an open transaction a savepoint guards it until the server has read it,
// which takes no trip of its own.
class StatementRun {
public:
    StatementRun(TPgSQLConnection& connection, const ParsedSql& sql, const TParamDescs& params, const RunOptions& options,
                 CommandResult& result);

    // The text is that of the statement, or runs in its place: nothing is remembered of that. declaredTypes: given ones in place
    // of those that the values have.
    void Run(const std::string& text, const ParameterTypes& declaredTypes);
    StatementDescription Describe(const ParameterTypes& declaredTypes);

private:
    using KnownTexts = std::map<ParameterTypes, std::shared_ptr<KnownStatement>>;  // one text, by the kinds of its values
    // Items next to each other whose values have the same types, and what is known of the text for these.
    struct ItemRange {
        int Begin = 0;
        int End = 0;
        KnownStatement* Known = nullptr;
    };
    const Variant& GetValue(std::size_t param, int item) const { return params_[sql_.Bound[param]].GetItemValue(item); }
    std::uint32_t GetKind(std::size_t param, int item) const;
    ParameterTypes GetKinds(int item) const;
    void FindColumnKinds();
    void SplitItems(const ParameterTypes& declaredTypes);
    void Begin(const ParameterTypes& kinds, KnownStatement& known) const;
    void Forget() const;
    void GiveUp();
    KnownStatement& GetFirst() const { return *ranges_.front().Known; }

    // For types that the server takes.
    enum class Search : std::uint8_t {
        Begun,  // with what is known of the text, or taken for granted
        Asked,  // the server has just described it
        Over,   // it runs as it is
    };
    // How a request runs the items.
    struct Way {
        bool IsTrial = false;        // a savepoint protects the open transaction while the server reads the text
        ServerPlans::Use Statement;  // for the first item: the unnamed one, a plan or that of a trial
        std::span<const std::int16_t> Formats = {&TextFormat, 1};  // of the columns
    };
    bool HasBound() const { return request_ && request_->Bound() > 0; }  // from then on something may have run
    bool HaveSameColumns() const;
    bool FindWay();
    bool TryToRun();
    bool GoesAgain(const EPgError& error);

    void Ask();
    std::optional<EPgError> TryDescribing(KnownTexts::iterator& next, std::vector<StatementDescription>& answers);
    void LearnFromRun() const;
    void Learn(const StatementDescription& description, KnownStatement& known) const;
    void LearnTypes(const ParameterTypes& oids) const;
    TPgSQLItemDescs AskForColumns() const;

    void AskForLists();
    void AddText();
    void AddItems();
    void Bind(std::string_view portal, std::string_view statement, const ItemRange& items);
    void WriteValue(ByteBuffer& out, std::size_t param, int item, std::uint32_t type, bool isBinary) const;

    TPgSQLConnection& connection_;
    const ParsedSql& sql_;
    const TParamDescs& params_;
    const RunOptions& options_;
    CommandResult& result_;
    TPgSQLProtocol& protocol_;
    const char status_;            // of the transaction before this run
    const std::uint64_t changes_;  // of the session, before this run
    const std::string* text_;      // that runs
    Search search_ = Search::Begun;
    int listRows_ = 1;            // of a batch, in one INSERT
    ParameterTypes columnKinds_;  // of a batch, see FindColumnKinds
    KnownTexts known_;
    std::vector<ItemRange> ranges_;
    Way way_;
    std::optional<PgRequest> request_;
    CodecSettings settings_;
};
