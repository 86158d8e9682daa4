#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pg/protocol/Request.h"

// Behind a pooler each transaction may run in another session of the server, or on another server. What a connection needs there
// goes in front of the first statement of each transaction, and costs no round trip.
class LentSession final : public ResultHandler {
public:
    explicit LentSession(ProtocolState& protocol) : protocol_(protocol) {}

    bool AsksForServer = false;  // whether to ask which one answers, for ProtocolState::Server

    // An SQL expression for the number of a server: when it was started, in microseconds from 2000 on.
    static constexpr std::string_view ServerNumber =
        "pg_catalog.float8mul(pg_catalog.float8mi(pg_catalog.date_part('epoch', pg_catalog.pg_postmaster_start_time()),"
        " 946684800), 1000000)::pg_catalog.int8";
    void TellServer(std::int64_t number);

    // Such as north,"South"; empty: as the session has it. An open transaction has it already. isKept: so has the session from
    // now on, unless the transaction is rolled back.
    void SetSearchPath(const std::string& names, bool isKept = false);
    bool HasSearchPath();    // which each transaction has to be told
    void LeaveSearchPath();  // the program has set one of its own for the session

    // For requests. In front of a statement: a query whose answer comes here, in binary form. Empty when there is nothing to say.
    std::string GetQuestion(bool needsServer);
    bool MustRunAlone(const EPgError& error);  // the statement that has failed; see ProtocolState::RunsAlone

    // The same for a text of the simple protocol: with a SET in front of the first statement of each transaction in it.
    std::string AddSearchPath(std::string_view text);
    bool IsOwnCommand(const CommandTag& tag);                // whether that which the server has done now is such a SET
    std::int32_t FindPosition(std::int32_t position) const;  // of an error, in the text without them

private:
    void OnRows(RowBatch& rows) override;
    void OnComplete(const CommandTag& tag) override;

    std::uint64_t GetTransaction() const { return protocol_.CountTransactions() + 1; }
    bool WantsPath();

    ProtocolState& protocol_;
    std::uint64_t pathIn_ = 0, serverIn_ = 0;  // the last transactions that have had them
    bool hasAskedForServer_ = false;           // the last question
    std::string searchPath_;
    // The transaction in the middle of which the path was set, and the one that gives the session another, once it is committed.
    std::shared_ptr<const TransactionFate> setIn_, leftIn_;
    int undone_ = 0;  // so often a part of the former was by then

    struct OwnCommand {
        std::size_t Number;       // among the commands of the text
        std::size_t Start, Size;  // in characters
    };
    std::vector<OwnCommand> own_;  // in the last text of the simple protocol
    std::size_t done_ = 0;         // so many of its commands
};
