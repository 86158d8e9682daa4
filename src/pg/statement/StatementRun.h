#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "pg/session/KnownStatements.h"
#include "pg/statement/CommandResult.h"
#include "pg/statement/StatementTypes.h"
#include "pg/values/CodecSettings.h"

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
// What a run means depends on its text, on the kinds of its values and on the columns beside them (StatementTypes), and on no
// earlier run. The connection remembers how the server has described the statement, which only saves round trips. When another
// session has altered a column meanwhile, one run may still declare the type that was right before. Where the column is compared
// only with a sum, all runs do so until something changes in this session.
//
// WHERE price > ? with 9.99 runs like this:
//
//   first run   The server is asked what $1 is. Beside a numeric or a real, 9.99 takes the type of the column, and the statement
//               runs: two round trips. An integer cannot be 9.99, so the server is asked again, with $1 as a float8: three.
//   next runs   One round trip, with the type that was declared last (none, or float8) and the value as a text.
//   later       After SET, CREATE... in this session names may mean other tables. The server is asked once more: two.
//
// A new text runs at once when its values are texts, None and whole numbers, or are declared as what they are. When the server
// refuses a number or a type, nothing has run, and the questions follow. A text that a column refuses is an error at once. Only
// what returns its rows in blocks begins with the questions at each run.
//
// Whatever may be refused has a savepoint in an open transaction, which takes no trip of its own.
class StatementRun {
public:
    StatementRun(TPgSQLConnection& connection, const ParsedSql& sql, const TParamDescs& params, const RunOptions& options,
                 CommandResult& result);

    // The text is that of the statement, or runs in its place. Of another one nothing is remembered, nor of a run whose
    // parameters have given types.
    void Run(const std::string& text, const ParameterTypes& declaredTypes);
    StatementDescription Describe(const ParameterTypes& declaredTypes);

private:
    // Items next to each other whose values are of the same kinds, and what is known of the text for these.
    struct ItemRange {
        int Begin = 0;
        int End = 0;
        KnownStatement* Known = nullptr;
        ParameterTypes Types;  // to declare for these values
    };
    void SplitItems(bool areRemembered);
    KnownStatement& GetFirst() const { return *ranges_.front().Known; }
    const std::string& GetText(const KnownStatement& known) const { return known.Text.empty() ? sql_.Text : known.Text; }

    // How a request runs the items.
    struct Way {
        bool IsDescribed = false;    // it has begun with the description of the text
        bool MayBeRefused = false;   // because of its types or values. Then the questions follow
        bool TriesText = false;      // the savepoint is set before the text is read, not only before the values are
        bool ProvesFloats = false;   // it makes sure that the server writes floats with all their digits
        ServerPlans::Use Statement;  // for the first item: the unnamed one, a plan or that of a trial
        std::span<const std::int16_t> Formats = {&TextFormat, 1};  // of the columns
    };
    bool HasBound() const { return request_ && request_->Bound() > 0; }   // from then on something may have run
    bool IsTrial() const { return way_.MayBeRefused && status_ == 'T'; }  // a savepoint protects the open transaction
    bool FindWayAtOnce();
    bool InOneTrip();
    void LearnFromAnswer();
    bool GoesAgain(const EPgError& error);
    void Explain(EPgError& error) const;

    void LearnFromOthers(KnownStatement& known) const;
    void LearnPlain(const StatementDescription& description) const;
    void Forget() const;

    void RunDescribed(const std::string& text, const ParameterTypes& declaredTypes);
    TPgSQLItemDescs AskForColumns() const;

    bool HaveSameColumns() const;
    void AskForLists();
    void AddItems();
    void AddText();
    void Bind(std::string_view portal, std::string_view statement, const ItemRange& items);
    void WriteValue(ByteBuffer& out, std::size_t param, int item, std::uint32_t type, bool isBinary) const;

    TPgSQLConnection& connection_;
    const ParsedSql& sql_;
    const TParamDescs& params_;
    const RunOptions& options_;
    CommandResult& result_;
    const StatementTypes types_;
    TPgSQLProtocol& protocol_;
    const char status_;                // of the transaction before this run
    std::optional<EPgError> refusal_;  // of a new text
    int listRows_ = 1;                 // of a batch, in one INSERT
    KnownStatements::ByKinds known_;   // of the text
    std::vector<ItemRange> ranges_;
    Way way_;
    std::optional<PgRequest> request_;
    CodecSettings settings_;
};
