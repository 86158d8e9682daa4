#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "pg/protocol/ProtocolState.h"

// The forms in which values travel. Where several formats are passed there is one for each value; a single one holds for all, and
// none at all means text.
inline constexpr std::int16_t TextFormat = 0, BinaryFormat = 1;

// A result column as the server describes it.
struct TPgSQLItemDesc {
    std::string Name;
    std::uint32_t TableOID = 0;
    std::int32_t TableColumn = 0;
    std::uint32_t TypeOID = 0;
    std::int32_t TypeSize = 0;
    std::int32_t TypeModifier = 0;
    std::int32_t FormatCode = TextFormat;

    bool operator==(const TPgSQLItemDesc&) const = default;
};
using TPgSQLItemDescs = std::vector<TPgSQLItemDesc>;

using ParameterTypes = std::vector<std::uint32_t>;  // of $1, $2...

// What the server makes of a text before it runs.
struct StatementDescription {
    ParameterTypes ParamTypes;
    TPgSQLItemDescs Columns;  // empty when it returns no rows
};

// Receives the answers of a request, in the order of its messages. An exception of one of these functions ends the request:
// the rest of the answer is dropped, then the exception continues out of PgRequest. Only EUnexpectedResponse ends the session,
// too.
//
// The server is taken at its word only as far as the request goes: an answer to a message that was not sent, one that is left out
// or comes twice, never gets here.
class ResultHandler {
public:
    virtual void OnParameters(ParameterTypes /*types*/) {}       // after DescribeStatement
    virtual void OnFields(const TPgSQLItemDescs& /*fields*/) {}  // rows may follow, with none at all too
    virtual void OnRows(RowBatch& /*rows*/) {}                   // loop over them; what is left over is dropped
    virtual void OnCopyOut() {}                                  // COPY ... TO STDOUT begins
    virtual void OnCopyData(std::span<const std::byte> /*piece*/) {}
    virtual void OnComplete(const CommandTag& /*tag*/) {}  // of SELECT INTO it says CREATE
    virtual void OnSuspended() {}  // the row limit of an Execute was reached, more rows wait in the portal
    virtual void OnFunctionResult(std::optional<std::span<const std::byte>> /*value*/) {}

    // When set, OnWait is called whenever rows were read and the next ones have not arrived yet.
    bool WantsWait = false;
    virtual void OnWait() {}

protected:
    ~ResultHandler() = default;
};

// For answers that nobody needs to hear.
inline struct NoHandler final : ResultHandler {
} Nobody;

// In binary form; nothing stands for NULL.
using FunctionArgument = std::optional<std::span<const std::byte>>;

// Messages that leave together and are answered together.
//
//     PgRequest request(protocol, handler);      // takes along the Close messages that waited
//     request.Parse("", "SELECT $1::int", types);
//     auto& values = request.BeginBind("", "", formats, 1);
//     WriteParam(values, ...);                   // for each parameter
//     request.EndBind();
//     request.DescribePortal("");                // or, behind Parse, DescribeStatement
//     request.Execute("");
//     request.Run();                             // one write, then all answers
//
// Everything up to Run is one implicit transaction. Any number of Bind and Execute may be added: after each 64 KB they are
// sent, and the answers that have come are handed to the handler. Whatever fails, the session is ready again, or broken,
// when the exception arrives. A request that is given up before Run leaves nothing behind; when a part of it had been sent
// inside an open transaction, that transaction has failed, as after any error.
class PgRequest {
public:
    explicit PgRequest(ProtocolState& protocol, ResultHandler& handler = Nobody);
    ~PgRequest();
    PgRequest(const PgRequest&) = delete;
    PgRequest& operator=(const PgRequest&) = delete;

    // A command without rows that prepares the way for what follows. The handler does not hear of it; when it fails, nothing
    // behind it runs.
    //
    // It takes the place of the unnamed statement and portal. Those with names outlive it, so that the values of a statement can
    // be tried in an open transaction without risk, still in one round trip:
    //
    //     request.Parse("q", sql);
    //     request.DescribeStatement("q");        // OnParameters, then OnFields when it returns rows
    //     request.Prelude("SAVEPOINT s");
    //     request.Bind("p", "q");
    //     request.Prelude("RELEASE SAVEPOINT s");
    //     request.Execute("p");
    //     request.Run();
    //
    // When this fails and RefusedValues() is true, the text was right and nothing has run: ROLLBACK TO SAVEPOINT s saves the
    // transaction. Close the statement afterwards, which goes along with the next request (CloseStatementLater). A
    // server of protocol 2.0 sees the values only when the statement runs.
    void Prelude(std::string_view sql);

    // The server infers the types that are 0 or missing.
    void Parse(std::string_view statement, std::string_view sql, std::span<const std::uint32_t> parameterTypes = {});
    // The handler hears of the columns as if they came in these formats, which are those of the Bind behind it.
    void DescribeStatement(std::string_view statement, std::span<const std::int16_t> resultFormats = {});
    // Of a statement that returns the same columns as the last time: the handler hears of them without a description.
    void TellFields(TPgSQLItemDescs& fields, std::span<const std::int16_t> resultFormats);
    // The values of the parameters are written behind BeginBind, each with its length in front. Nothing else may come between;
    // when one of them cannot be written, give the request up.
    ByteBuffer& BeginBind(std::string_view portal, std::string_view statement, std::span<const std::int16_t> parameterFormats,
                          std::size_t parameterCount);
    void EndBind(std::span<const std::int16_t> resultFormats = {&BinaryFormat, 1});
    void Bind(std::string_view portal = {}, std::string_view statement = {}) {  // without parameters
        BeginBind(portal, statement, {}, 0);
        EndBind();
    }
    bool KeepsMeaning = false;  // of all texts, also when it has a SET, ROLLBACK or DISCARD
    void DescribePortal(std::string_view portal);
    // A portal is closed in the same request, so that a transaction which waits for its program keeps no snapshot, pages and
    // files of it. Only one that is read in blocks stays open, until ClosePortalLater.
    void Execute(std::string_view portal, std::int32_t rowLimit = 0);

    // The simple protocol: text values, any number of statements, and a transaction of its own.
    void Query(std::string_view sql);

    // A function of the server by its OID, all values binary.
    void CallFunction(std::uint32_t function, std::span<const FunctionArgument> arguments);

    // Sends what Run would send, and leaves the session to others: the answers are read by Run, or before the next request.
    void Start();
    void Run();
    std::exception_ptr TryRun();  // returns what Run raises, for whoever may know better
    // Whether a started request is known to have failed. Takes in what has arrived, and never waits.
    bool HasFailed();
    // Reads the answers of a request that was started, for whoever needs the session next. Run tells how it went.
    void Settle();

    // Runs a text that asks for data: COPY ... FROM STDIN. False: it did not, and has been answered. Nothing is loaded when the
    // request is given up before EndCopy.
    bool RunToCopy(std::string_view sql);
    void WriteCopy(std::span<const std::byte> data);  // an error of the server may show here or at the end
    void EndCopy();
    bool IsInCopy() const { return state_ == State::InCopy && !use_.expired() && protocol_.IsTakenBy(*this); }

    // How many Binds of the handler's statements the server has accepted, also after a failure. As long as it is 0 none has run.
    std::size_t Bound() const { return bound_; }
    bool RefusedValues() const { return refusedValues_; }  // the text was right

private:
    enum class State : std::uint8_t { Building, Sent, InCopy, Done };  // Sent: at least a part

    // The server answers one message after the other. After an error it passes over those up to the next End, which is a Sync,
    // or belongs to a Query or Function.
    enum class Kind : std::uint8_t {
        Close,        // of what has waited for it
        ClosePortal,  // of what this request has opened
        Parse,
        Bind,
        DescribeStatement,
        DescribePortal,
        Execute,
        Query,
        Copy,  // a Query with data for COPY ... FROM STDIN
        Function,
        End,
    };
    struct Message {
        Kind What = Kind::End;
        ResultHandler* Taker = nullptr;  // of the answer; none when nobody needs to hear it
    };
    // How far the answer has come. That to a text may begin again when a command is complete.
    enum class Progress : std::uint8_t { None, Parameters, Fields, Rows, Copy, Complete };

    template <class Write> void Add(Kind what, char code, Write&& write);
    void AddNamed(Kind what, char code, char type, std::string_view name);
    void ClosePortal(std::string_view name);
    void AddText(Kind what, std::string_view sql);
    // Messages wait for a Sync.
    bool IsOpen() const { return !messages_.empty() && messages_.back().What != Kind::End; }
    void Sync();

    PgRequest(PgRequest&& rest);

    void Send();
    void SendPart();
    void HasStopped(const std::string& dropped);
    void GiveUp();
    void Undo();
    void Finish();

    bool IsAwaiting() const { return answered_ < messages_.size(); }
    Message Awaited() const { return IsAwaiting() ? messages_[answered_] : Message(); }  // whose answer is read now
    static bool IsText(Kind what);
    bool IsRunning() const;  // a command, whose answer is read now
    void Expect(bool isExpected) const;
    void Answered(Kind what);
    void CommandAnswered();
    template <class Condition> void ReadAnswersWhile(Condition&& isWanted);
    void ReadArrived();
    void ReadAnswer();
    void ReadFields(const ServerMessage& message);
    void ReadRows(const ServerMessage& first);
    void ReadComplete(WireReader body);
    void ReadCopyIn();
    void ReadError(const ServerMessage& message);
    void ReadReady(WireReader body);
    void Fail(std::exception_ptr failure);
    template <class Error> void Fail(const Error& error) { Fail(std::make_exception_ptr(error)); }
    template <class Call> void Tell(Call&& call);

    ProtocolState& protocol_;
    const std::weak_ptr<const void> use_;  // once it has expired, the session may be gone
    TPgSQLNet& net_;
    ResultHandler& handler_;
    ResultHandler* taker_ = nullptr;  // of the answers to what is added now
    State state_ = State::Building;
    // In the order in which they were added: first the answered ones, then the others that were sent, then those that wait.
    std::vector<Message> messages_;
    std::size_t sent_ = 0;  // the answered ones included
    std::size_t answered_ = 0;
    Progress progress_ = Progress::None;
    std::exception_ptr failure_;  // the first one; nobody hears anything afterwards
    bool hasFields_ = false;      // the command that is answered now
    bool isInTransaction_ = false;
    bool hasPortal_ = false;  // the unnamed one
    std::size_t bound_ = 0;
    bool refusedValues_ = false;
    std::size_t bind_ = 0;                         // where the length of the Bind being written goes
    std::span<const std::int16_t> resultFormats_;  // of the statement that is described
};
