#pragma once

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pg/protocol/MessageStream.h"
#include "pg/protocol/PlainStatement.h"

// Lets a session talk to a server of the old protocol 2.0: to the session this stream speaks 3.0, to the server 2.0.
//
// Protocol 2.0 only has queries in plain text. So the values of a statement are written into its text as literals, and what a
// request holds up to its Sync travels as one query, which the server runs as a whole or not at all. Columns are not known
// before a statement runs, errors have no codes, and a limit of rows has no effect.
//
// The server is asked one query at a time, and what the session writes meanwhile waits: behind a query that asks for the data of
// a COPY, the server would take the next query for that data.
class TPgSQLProtocol20 final : public TVkVio {
public:
    // It is connected, and nothing was said yet.
    explicit TPgSQLProtocol20(std::unique_ptr<TVkVio> server) : server_(std::move(server)) {}
    ~TPgSQLProtocol20() override { Close(); }

    void SetTimeout(int seconds) override { server_->SetTimeout(seconds); }
    int GetTimeout() const override { return server_->GetTimeout(); }
    bool GetIsSecure() const override { return server_->GetIsSecure(); }
    void Connect() override {}
    void Shutdown() override { server_->Shutdown(); }
    std::size_t ReadNoWait(std::span<std::byte> to) override;
    std::size_t WriteNoWait(std::span<const std::byte> from) override;
    bool WaitForData(int milliseconds) override;

private:
    struct Statement : PlainStatement {
        using PlainStatement::PlainStatement;
        std::vector<std::uint32_t> DeclaredTypes;
        std::string Columns;  // as the session was told last
    };
    enum class From { Session, Us, Description };  // Description: our question for the types of parameters
    // On its way to the server.
    struct Command {
        From Origin = From::Us;
        TransactionRole Role = TransactionRole::None;
        std::shared_ptr<Statement> Source = nullptr;  // of a command from the extended protocol
        bool IsDescribed = false;                     // the session asks for the columns
        std::optional<std::uint32_t> Limit = {};      // of a FETCH; 0 is no limit
        std::string Before = {};                      // the answers to the messages in front of it
    };
    struct Portal {
        std::string Text;
        Command Run;
        bool IsCursor = false;  // the server has it, or will when its turn comes
        bool IsHeld = false;    // and the session has declared it, perhaps to outlast the transaction
    };

    enum class Asked { Own, Text, Function, Part, Group };  // a Part ends without a Sync
    struct Question {
        Asked Kind;
        std::deque<Command> Commands = {};  // not answered yet
        std::string After = {};             // the answers to the messages behind the last command
        bool HasFailed = false;
    };

    void InternalClose() override { server_->Close(); }

    // To the server
    bool WriteWaiting();
    std::size_t WriteMessage(std::string_view waiting);
    void WriteMessage(char code, WireReader body);
    void WriteStartup(WireReader body);
    void WriteFunctionCall(WireReader body);
    void WriteText(WireReader body);
    void Parse(WireReader body);
    void Bind(WireReader body);
    void Describe(WireReader body);
    void AskForTypes(const Statement& statement);
    void Execute(WireReader body);
    void CloseNamed(WireReader body);
    std::shared_ptr<Statement> FindStatement(const std::string& name);  // refuses an unknown name, and returns null
    Portal* FindPortal(const std::string& name);
    void AskPart();
    void Sync();
    void Refuse(const std::string& reason);
    void Add(Command command, std::string_view text);
    void Ask(Question question, const std::string& text);

    void WriteCopy(std::string_view data);
    void EndCopy();
    void GiveUpCopy();
    void End(std::string_view reason);

    // To the session
    bool ReadMessage(WireReader& received);
    void ReadAnswer(char code, WireReader& body);
    void ReadError(char code, WireReader& body);
    void ReadFields(WireReader& body);
    void ReadRow(WireReader& body);
    void ReadCopyLine(WireReader& body);
    void ReadFunctionResult(WireReader& body);
    void ReadComplete(std::string_view tag);
    void ReadReady();
    void BeginAnswer(std::string_view columns = {});
    void TellTypes(std::string_view types);
    void TellParameter(std::string_view name, std::string_view value);

    bool HasEscapes() const { return parameters_.Get("standard_conforming_strings") != "on"; }

    const std::unique_ptr<TVkVio> server_;
    std::mutex mutex_;  // the members below: one thread reads, one writes

    std::string written_;  // by the session, and waits
    ByteBuffer toServer_;
    bool isStarted_ = false;
    bool isLoggedIn_ = false;
    std::map<std::string, std::shared_ptr<Statement>> statements_;
    std::map<std::string, Portal> portals_;
    std::uint64_t described_ = 0;          // statements
    std::vector<std::string> closeLater_;  // cursors that may be gone: closed where an error harms nothing

    // What the session has written since its last Sync
    std::string texts_;  // to be run together
    std::deque<Command> commands_;
    std::string answers_;            // to the messages behind the last command
    bool skipsToSync_ = false;       // something has failed
    bool isRefused_ = false;         // by us: the server does not know of the failure
    bool isOwnTransaction_ = false;  // around several parts

    std::string received_;  // from the server, up to the end of a message
    ByteBuffer toSession_;
    std::size_t taken_ = 0;  // bytes of toSession_ that the session has read
    std::optional<Question> question_;
    std::size_t fieldCount_ = 0;
    char status_ = 'I';  // of the transaction, which the server does not tell

    ServerParameters parameters_;
    bool asksForParameters_ = false;  // they may have changed, which the server does not tell
    bool mayRevert_ = false;          // the end of the transaction may change them back

    bool copyOut_ = false;
    bool copyIn_ = false;
    // Where the data of the present COPY ... FROM STDIN stand
    struct CopyPosition {
        bool HasData = false;
        std::size_t Column = 0;
        bool IsEscape = false;   // behind a backslash
        bool IsEndMark = false;  // behind a backslash and a period
        bool IsEnded = false;
    } copied_;
};
