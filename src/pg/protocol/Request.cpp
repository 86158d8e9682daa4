/*
 * Turns calls into protocol messages in the session's output buffer and matches the server's
 * answers to them in order. Both sides share the queue messages_: building appends an entry for
 * what is to be answered, Send sets sent_ to its end, and the reading functions move answered_
 * along it. The first failure is kept in failure_; answers are then still read, but told to
 * nobody, until the server is ready again. Run sends and reads in one go, while Start leaves the
 * answers for later. A COPY from the client takes RunToCopy, WriteCopy and EndCopy in that order.
 */
#include "pg/protocol/Request.h"

#include <algorithm>
#include <limits>
#include <ranges>
#include <utility>

#include "pg/protocol/ErrorResponse.h"
#include "runtime/TimeLimit.h"

namespace {

constexpr std::size_t PartSize = 65536;                 // what collects before a part of a long request is sent
constexpr std::size_t MaxMessageSize = (1 << 30) - 16;  // the server ends the session over a longer one

// A count of 0 means text for all and a single code goes for all, so three binary codes are sent
// as one, while a mixture is written in full. An empty list passes all_of and never reaches
// first(1).
void WriteFormats(ByteBuffer& out, std::span<const std::int16_t> formats) {
    const auto isText = [](auto code) { return code == TextFormat; };
    if (std::ranges::all_of(formats, isText)) {
        formats = {};
    } else if (std::ranges::none_of(formats, isText)) {
        formats = formats.first(1);
    }
    out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(formats.size()));
    for (const auto code : formats) out.AppendBE<std::int16_t>(code);
}

void CheckSize(std::size_t size) {
    if (size > MaxMessageSize) throw EPgError(TPgSeverity::sError, "The values of a statement must not exceed 1 GB");
}

TPgSQLItemDescs ReadRowDescription(WireReader body, const TPgSQLNet& net) {
    TPgSQLItemDescs fields(body.ReadWord());
    for (auto& field : fields) {
        field.Name = net.Parameters.Decode(body.ReadCString());
        field.TableOID = body.ReadUInt32();
        field.TableColumn = body.ReadInt16();
        field.TypeOID = body.ReadUInt32();
        field.TypeSize = body.ReadInt16();
        field.TypeModifier = body.ReadInt32();
        field.FormatCode = body.ReadInt16();
    }
    return fields;
}

// The server describes a statement before it knows the formats of a Bind, so the codes that will
// be asked for are put in. A single code goes for all fields.
void SetFormats(TPgSQLItemDescs& fields, std::span<const std::int16_t> formats) {
    if (formats.empty()) return;
    for (std::size_t i = 0; i < fields.size(); ++i) {  // when their number has changed, the server refuses the formats
        fields[i].FormatCode = formats[std::min(i, formats.size() - 1)];
    }
}

}  // namespace

PgRequest::PgRequest(ProtocolState& protocol, ResultHandler& handler)
    : protocol_(protocol), use_(protocol.GetUse()), net_(protocol.Stream()), handler_(handler) {
    protocol_.CheckUsable();
    messages_.reserve(16);
    net_.Out().Clear();
    // The answers to these Closes are still to come, so they are entered as if this request had
    // sent them: two Closes make four entries, and sent_ is 4.
    for (int i = protocol_.TakeSentCloses(); i > 0; --i) {
        messages_.insert(messages_.end(), {{Kind::ClosePortal}, {Kind::End}});
        sent_ = messages_.size();
        state_ = State::Sent;
    }
    for (const auto& item : protocol_.GetCloses()) AddNamed(Kind::Close, 'C', item[0], std::string_view(item).substr(1));
    taker_ = &handler_;
    isInTransaction_ = protocol_.TransactionStatus() != 'I';
    // Comes last, since no destructor gives the session back when the constructor raises.
    protocol_.Take(*this);
}

// What another request has left to be sent and answered.
PgRequest::PgRequest(PgRequest&& rest)
    : protocol_(rest.protocol_),
      use_(rest.use_),
      net_(rest.net_),
      handler_(Nobody),
      state_(State::Building),
      messages_(std::exchange(rest.messages_, {})),
      sent_(rest.sent_),
      answered_(std::exchange(rest.answered_, 0)),
      progress_(rest.progress_),
      failure_(rest.failure_) {
    for (auto& message : messages_) message.Taker = nullptr;
}

// A request that was left started is read to its end; one that was sent in part, or is in a COPY,
// is given up; one that was never sent only releases the session.
PgRequest::~PgRequest() {
    if (state_ == State::Done || use_.expired()) return;
    if (protocol_.TakeStarted(*this)) Settle();
    if (!protocol_.IsTakenBy(*this)) return;
    try {
        if (state_ != State::Building && state_ != State::Done) GiveUp();
    } catch (...) {
        protocol_.Break();
    }
    try {
        protocol_.Release(*this);
    } catch (const std::exception&) {
        // A listener that fails has nobody to tell.
    }
}

// Building

// Adds a whole message or, when writing it fails, nothing.
template <class Write> void PgRequest::Add(Kind what, char code, Write&& write) {
    auto& out = net_.Out();
    const auto start = out.Size();
    try {
        {
            auto message = net_.Message(code);
            write();
        }
        CheckSize(out.Size() - start);
    } catch (...) {
        out.Truncate(start);
        throw;
    }
    messages_.push_back({what, taker_});
}

void PgRequest::AddNamed(Kind what, char code, char type, std::string_view name) {
    Add(what, code, [&] {
        net_.Out().AppendBE<char>(type);
        net_.WriteString(name);
    });
}

// Without a transaction that goes on, the Sync closes them all.
void PgRequest::ClosePortal(std::string_view name) {
    if (isInTransaction_ && !protocol_.IsRedshift) AddNamed(Kind::ClosePortal, 'C', 'P', name);
}

// Nobody is told of this statement's rows and tag, but its error fails the request. It may open a
// transaction, so from here on portals are closed one by one.
void PgRequest::Prelude(std::string_view sql) {
    isInTransaction_ = true;
    taker_ = nullptr;
    Parse("", sql);
    BeginBind("", "", {}, 0);
    EndBind({});
    Execute("");
    taker_ = &handler_;
}

void PgRequest::Parse(std::string_view statement, std::string_view sql, std::span<const std::uint32_t> parameterTypes) {
    // A type 0 leaves the choice to the server, as does a missing one: {0, 25, 0} is sent as {0,
    // 25}.
    while (!parameterTypes.empty() && parameterTypes.back() == 0)
        parameterTypes = parameterTypes.first(parameterTypes.size() - 1);
    Add(Kind::Parse, 'P', [&] {
        auto& out = net_.Out();
        net_.WriteString(statement);
        net_.WriteString(sql);
        out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(parameterTypes.size()));
        for (const auto type : parameterTypes) out.AppendBE<std::uint32_t>(type);
    });
}

// The caller appends the parameters' values to the buffer before EndBind, and nothing else may go
// in between. The length is not known yet, so a zero holds its place. bind_ is an offset, because
// the buffer may move as it grows.
ByteBuffer& PgRequest::BeginBind(std::string_view portal, std::string_view statement,
                                 std::span<const std::int16_t> parameterFormats, std::size_t parameterCount) {
    if (parameterCount > std::numeric_limits<std::uint16_t>::max()) {
        throw EPgError(TPgSeverity::sError, "A statement takes at most 65535 parameters");
    }
    auto& out = net_.Out();
    out.AppendBE<char>('B');
    bind_ = out.Size();
    hasPortal_ |= portal.empty();
    out.AppendBE<std::uint32_t>(0);
    net_.WriteString(portal);
    net_.WriteString(statement);
    WriteFormats(out, parameterFormats);
    out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(parameterCount));
    return out;
}

void PgRequest::EndBind(std::span<const std::int16_t> resultFormats) {
    auto& out = net_.Out();
    WriteFormats(out, resultFormats);
    const auto size = out.Size() - bind_;
    CheckSize(size);
    StoreBE<std::uint32_t>(out.Data().data() + bind_, static_cast<std::uint32_t>(size));
    messages_.push_back({Kind::Bind, taker_});
}

void PgRequest::DescribeStatement(std::string_view statement, std::span<const std::int16_t> resultFormats) {
    resultFormats_ = resultFormats;
    AddNamed(Kind::DescribeStatement, 'D', 'S', statement);
}

void PgRequest::DescribePortal(std::string_view portal) { AddNamed(Kind::DescribePortal, 'D', 'P', portal); }

void PgRequest::TellFields(TPgSQLItemDescs& fields, std::span<const std::int16_t> resultFormats) {
    SetFormats(fields, resultFormats);
    hasFields_ = true;
    handler_.OnFields(fields);
}

void PgRequest::Execute(std::string_view portal, std::int32_t rowLimit) {
    Add(Kind::Execute, 'E', [&] {
        net_.WriteString(portal);
        net_.Out().AppendBE<std::int32_t>(rowLimit);
    });
    // Without a limit the portal has given all its rows; with one, a later Execute goes on with
    // it. The unnamed portal waits for Sync.
    if (!portal.empty() && rowLimit == 0) ClosePortal(portal);
    if (net_.Out().Size() >= PartSize && taker_ == &handler_) SendPart();
}

// The server ends a text with 'Z' by itself, so an End is entered for which no message is sent.
// What was open before gets its own Sync first.
void PgRequest::AddText(Kind what, std::string_view sql) {
    Sync();
    Add(what, 'Q', [&] { net_.WriteString(sql); });
    messages_.push_back({Kind::End, taker_});
}

void PgRequest::Query(std::string_view sql) { AddText(Kind::Query, sql); }

void PgRequest::CallFunction(std::uint32_t function, std::span<const FunctionArgument> arguments) {
    Sync();
    Add(Kind::Function, 'F', [&] {
        auto& out = net_.Out();
        out.AppendBE<std::uint32_t>(function);
        WriteFormats(out, {&BinaryFormat, 1});
        out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(arguments.size()));
        for (const auto& argument : arguments) {
            out.AppendBE<std::int32_t>(argument ? static_cast<std::int32_t>(argument->size()) : -1);
            if (argument) out.Append(*argument);
        }
        out.AppendBE<std::int16_t>(BinaryFormat);
    });
    messages_.push_back({Kind::End, taker_});
}

void PgRequest::Sync() {
    if (!IsOpen()) return;
    if (std::exchange(hasPortal_, false)) ClosePortal("");
    Add(Kind::End, 'S', [] {});
}

// Sending

std::exception_ptr PgRequest::TryRun() {
    if (state_ == State::Done && use_.expired()) return failure_;  // it was started, and the session closed meanwhile
    if (protocol_.TakeStarted(*this)) Settle();
    if (state_ != State::Done) {
        Sync();
        Send();
        Settle();
    }
    protocol_.Release(*this);
    return failure_;
}

void PgRequest::Run() {
    if (auto failure = TryRun()) std::rethrow_exception(std::move(failure));
}

// The session keeps a pointer to this request: it must not move, and its handler must last until
// the answers are read.
void PgRequest::Start() {
    Sync();
    Send();
    protocol_.LeaveStarted(*this);
}

// Reads only what has arrived, so false means that no failure is known yet, not that there is
// none.
bool PgRequest::HasFailed() {
    if (protocol_.TakeStarted(*this)) {
        ReadArrived();
        protocol_.LeaveStarted(*this);
    }
    return failure_ != nullptr;
}

void PgRequest::Settle() {
    if (state_ == State::Building && !protocol_.IsBroken()) Send();  // left behind
    if (!protocol_.IsInherited()) ReadAnswersWhile([this] { return IsAwaiting(); });
    // Reading stops early when the session breaks, a handler closes it or a child process has
    // inherited it. What was not answered then counts as lost, unless an earlier failure is known.
    if (IsAwaiting()) Fail(EPgError(TPgSeverity::sFatal, ConnectionIsLost));
    state_ = State::Done;
}

void PgRequest::Finish() {
    if (state_ != State::Done) Settle();
    protocol_.Release(*this);
    if (failure_) std::rethrow_exception(failure_);
}

void PgRequest::Send() {
    // Leaves InCopy, too, in which ReadAnswersWhile reads nothing; GiveUp and EndCopy count on it.
    state_ = State::Sent;
    sent_ = messages_.size();
    if (!protocol_.IsTakenBy(*this)) return;  // it was closed meanwhile
    try {
        // A cancelled statement stops the sending, but not while a request that was left behind is
        // caught up with: its messages are not the cancelled statement's.
        const auto dropped = net_.FlushWhile([this] { return protocol_.IsCatchingUp() || !protocol_.IsCancelled(); });
        if (!dropped.empty()) HasStopped(dropped);
    } catch (const OperationCanceledException&) {  // the user has given up, and waits for no last words
        Fail(std::current_exception());
        protocol_.Break();
    } catch (...) {
        // The server may have said why it left, also in the middle of a request or a COPY.
        if (!net_.Vio()->IsTimeout()) {
            const Farewell farewell;
            // Goes on until the session breaks. When a reason is recorded here, Fail ignores the
            // sending error below.
            ReadAnswersWhile([] { return true; });
        }
        Fail(std::current_exception());
        protocol_.Break();
    }
}

// The statement was cancelled in the middle of a long value. It will not run, but the server waits for the rest of the value.
// That goes with the next request: nobody is to wait for it now.
void PgRequest::HasStopped(const std::string& dropped) {
    // Each message that was not sent loses its entries, from the back. 'H' never had one, and 'Q'
    // and 'F' have an End besides: "PBES" takes four away, "Q" two.
    for (const char code : dropped) {
        if (code != 'H') messages_.pop_back();
        if (code == 'Q' || code == 'F') messages_.pop_back();
    }
    sent_ = messages_.size();
    Fail(CancelledError());
    // Comes after sent_ is set: what it adds is not sent yet and moves on to the new request,
    // which is sent and read before the next user's.
    Undo();
    protocol_.LeaveStarted(std::unique_ptr<PgRequest>(new PgRequest(std::move(*this))));
}

void PgRequest::SendPart() {
    { auto message = net_.Message('H'); }  // so that the server holds no answer back
    Send();
    ReadArrived();
    if (protocol_.IsCancelled()) Fail(CancelledError());
    if (failure_) {
        GiveUp();
        Finish();
    }
    // However long the request gets, no more is kept than what is not answered, and one that tells what was sent last.
    const auto done = std::min(answered_, sent_ - 1);
    // With 10 sent and 4 answered, 4 entries go and sent_ is 6; with all 10 answered, 9 go and one
    // remains, sent and answered.
    messages_.erase(messages_.begin(), messages_.begin() + static_cast<std::ptrdiff_t>(done));
    answered_ -= done;
    sent_ -= done;
}

// Part of the request has been sent and must have no effect. When some of it has run, an error makes the server undo it; the text
// goes to its log.
void PgRequest::GiveUp() {
    Fail(OperationCanceledException("The request was given up"));
    if (protocol_.IsBroken() || !protocol_.IsTakenBy(*this)) return;
    // The buffer and messages_ must lose the same messages, or Settle would wait for answers to
    // what the server never got.
    net_.Out().Clear();
    messages_.resize(sent_);
    if (state_ == State::InCopy) {
        auto message = net_.Message('f');
        net_.WriteCString("the client gave up");
    }
    Undo();
    Send();
    Settle();
}

// Ends what was sent so that it has no effect.
void PgRequest::Undo() {
    const auto runs = [this](const Message& message) { return message.What == Kind::Execute && message.Taker == &handler_; };
    // A Sync would commit what has run since the last one, so the Prelude's text is no valid SQL
    // and its error undoes that. base() points behind the last End: for {Parse, Bind, Execute,
    // End, Parse} that is entry 4, where no Execute follows and the Sync is enough.
    const auto open = std::ranges::find(messages_ | std::views::reverse, Kind::End, &Message::What).base();
    // Under protocol 2.0 the server sees only what is executed.
    if (std::any_of(open, messages_.end(), runs)) Prelude("request given up by the client");
    Sync();
}

// Reading

template <class Condition> void PgRequest::ReadAnswersWhile(Condition&& isWanted) {
    // During a COPY the server waits for data, and reading on would wait for ever. A handler may
    // close the session in the middle, hence the tests before each message.
    try {
        while (state_ != State::InCopy && protocol_.IsTakenBy(*this) && !protocol_.IsBroken() && isWanted()) ReadAnswer();
    } catch (...) {
        Fail(protocol_.WhyLost(std::current_exception()));
        protocol_.Break();
    }
}

void PgRequest::ReadArrived() {
    ReadAnswersWhile([this] { return !net_.WouldWait(); });
}

// What this function raises ends the session.
void PgRequest::ReadAnswer() {
    const auto message = net_.ReadMessage();
    WireReader body(message.Body);
    switch (message.Code) {
        case '1':
            return Answered(Kind::Parse);
        case '2': {
            const bool isOurs = Awaited().Taker == &handler_;
            Answered(Kind::Bind);
            bound_ += isOurs;
            return;
        }
        case '3':
            if (Awaited().What == Kind::ClosePortal) return Answered(Kind::ClosePortal);
            Answered(Kind::Close);
            return protocol_.CloseDone();
        case 't': {
            Expect(Awaited().What == Kind::DescribeStatement && progress_ == Progress::None);
            progress_ = Progress::Parameters;
            ParameterTypes types(body.ReadWord());
            for (auto& type : types) type = body.ReadUInt32();
            return Tell([&](auto& taker) { taker.OnParameters(std::move(types)); });
        }
        case 'T':
        case 'n':
            return ReadFields(message);
        case 'D':
            return ReadRows(message);
        case 'C':
            return ReadComplete(body);
        case 's':
            Expect(Awaited().What == Kind::Execute);
            Tell([](auto& taker) { taker.OnSuspended(); });
            return Answered(Kind::Execute);
        case 'I':
            Expect(IsRunning() && progress_ == Progress::None);
            Fail(EPgError(TPgSeverity::sError, "No SQL statement provided"));
            return CommandAnswered();
        case 'V': {
            Expect(Awaited().What == Kind::Function);
            WireReader value;
            const auto result = body.ReadValue(value) ? std::optional(value.Rest()) : std::nullopt;
            Tell([&](auto& taker) { taker.OnFunctionResult(result); });
            return Answered(Kind::Function);
        }
        case 'G':
            return ReadCopyIn();
        case 'H':
            Expect(IsRunning() && (progress_ == Progress::None || progress_ == Progress::Complete));
            progress_ = Progress::Copy;
            return Tell([](auto& taker) { taker.OnCopyOut(); });
        case 'd':
            Expect(progress_ == Progress::Copy);
            return Tell([&](auto& taker) { taker.OnCopyData(message.Body); });
        case 'c':  // the end of COPY ... TO STDOUT
            return Expect(progress_ == Progress::Copy);
        case 'E':
        case TPgSQLNet::BareError:
            return ReadError(message);
        case 'Z':
            return ReadReady(body);
        default:
            if (!protocol_.HandleUnasked(message))
                throw EPgError(TPgSeverity::sFatal, std::string("Unexpected server response : ") + message.Code);
            if (auto failure = protocol_.TakeListenerFailure()) Fail(std::move(failure));
    }
}

void PgRequest::Expect(bool isExpected) const {
    if (!isExpected) RaiseUnexpectedResponse();
}

// Answers come in the order of the messages. Another kind than the one that is due means that the
// two sides are out of step, and Expect ends the session.
void PgRequest::Answered(Kind what) {
    Expect(IsAwaiting() && Awaited().What == what);
    ++answered_;
    progress_ = Progress::None;
}

bool PgRequest::IsText(Kind what) { return what == Kind::Query || what == Kind::Copy; }
bool PgRequest::IsRunning() const { return Awaited().What == Kind::Execute || IsText(Awaited().What); }

// An Execute has one tag, but a text may hold several commands: for two of them 'C' comes twice,
// and only 'Z' closes the entry, in ReadReady.
void PgRequest::CommandAnswered() {
    if (Awaited().What == Kind::Execute) return Answered(Kind::Execute);
    progress_ = Progress::Complete;  // and perhaps one more of the text follows
}

// Behind a Describe, or in front of rows.
void PgRequest::ReadFields(const ServerMessage& message) {
    const auto what = Awaited().What;
    const bool areNone = message.Code == 'n';
    const bool isDescription =
        what == Kind::DescribePortal || (what == Kind::DescribeStatement && progress_ == Progress::Parameters);
    Expect(isDescription || (!areNone && IsRunning() && (progress_ == Progress::None || progress_ == Progress::Complete)));
    progress_ = Progress::Fields;
    if (!areNone) {
        auto fields = ReadRowDescription(WireReader(message.Body), net_);
        if (what == Kind::DescribeStatement) SetFormats(fields, resultFormats_);
        hasFields_ |= Awaited().Taker == &handler_;
        Tell([&](auto& taker) { taker.OnFields(fields); });
    }
    if (isDescription) Answered(what);
}

void PgRequest::ReadRows(const ServerMessage& first) {
    // An Execute may begin with rows, as its portal was described before; a text has to send the
    // fields first.
    Expect(progress_ == Progress::Fields || progress_ == Progress::Rows ||
           (Awaited().What == Kind::Execute && progress_ == Progress::None));
    progress_ = Progress::Rows;
    hasFields_ |= Awaited().Taker == &handler_;  // also when an earlier request has described them
    auto rows = net_.RowsFrom(first);
    Tell([&](auto& taker) { taker.OnRows(rows); });
    if (!protocol_.IsTakenBy(*this)) return;  // the handler has closed it
    for (std::span<const std::byte> row; rows.Next(row);) {
    }
    net_.Consume(rows);
    if (handler_.WantsWait && net_.WouldWait()) Tell([](auto& taker) { taker.OnWait(); });
}

void PgRequest::ReadComplete(WireReader body) {
    Expect(IsRunning());
    auto tag = ParseCommandTag(body.ReadCString());
    const auto [what, taker] = Awaited();
    // The rest of a portal, which an earlier request has described.
    hasFields_ |= what == Kind::Execute && taker == &handler_ && bound_ == 0;
    // Taken and reset for the next command: of SELECT 1; CREATE TABLE t AS SELECT 2 the first tag
    // stays SELECT, and the second, which has no fields, becomes CREATE.
    const bool hasFields = !taker || (taker == &handler_ && std::exchange(hasFields_, false));  // a Prelude makes no tables
    // CREATE TABLE AS says SELECT, too.
    if (!hasFields && tag.CommandName == "SELECT") tag.CommandName = "CREATE";
    protocol_.CommandDone(tag, KeepsMeaning);
    Tell([&](auto& handler) { handler.OnComplete(tag); });
    CommandAnswered();
}

void PgRequest::ReadError(const ServerMessage& message) {
    auto error = ReadErrorResponse(message, protocol_.TextEncoding());
    // Asked before Fail sets failure_: values count as refused only when the handler's Bind was
    // the first thing to fail.
    refusedValues_ |= !failure_ && Awaited().What == Kind::Bind && Awaited().Taker == &handler_;
    Fail(error);
    if (error.IsFatal()) protocol_.Break();
}

void PgRequest::ReadReady(WireReader body) {
    protocol_.SetTransactionStatus(static_cast<char>(body.ReadByte()));
    // A text is still open here after its last tag. Other entries are passed over only after a
    // failure: when Parse fails in {Parse, Bind, Execute, End}, three are skipped.
    if (progress_ == Progress::Complete) Answered(Awaited().What);
    // A command that nothing was heard of has not run.
    for (; Awaited().What != Kind::End; ++answered_) Expect(failure_ != nullptr);
    Answered(Kind::End);
}

void PgRequest::Fail(std::exception_ptr failure) {
    if (!failure_) failure_ = std::move(failure);
}

// Whoever takes the answer that is read.
template <class Call> void PgRequest::Tell(Call&& call) {
    // After a failure the taker hears no more, but the answers are still read to keep in step.
    // What it raises fails only the request, except for EUnexpectedResponse: that goes on to
    // ReadAnswersWhile, which ends the session.
    auto* taker = Awaited().Taker;
    if (failure_ || !taker) return;
    try {
        call(*taker);
    } catch (const EUnexpectedResponse&) {
        throw;
    } catch (...) {
        failure_ = std::current_exception();
    }
}

// COPY

bool PgRequest::RunToCopy(std::string_view sql) {
    AddText(Kind::Copy, sql);
    Send();
    ReadAnswersWhile([this] { return IsAwaiting(); });
    // Without InCopy the text has run to its end or failed, and Finish raises the failure. With it
    // the session stays taken until EndCopy or the destructor.
    if (state_ != State::InCopy) Finish();
    return state_ == State::InCopy;
}

void PgRequest::ReadCopyIn() {
    const auto what = Awaited().What;
    Expect(IsRunning());
    if (what == Kind::Copy) {
        state_ = State::InCopy;
        return;
    }
    // Behind an Execute the server has passed over our Sync, unless it has refused the COPY by itself meanwhile: nobody can tell
    // what it waits for. And it may not ask for ever.
    if (what == Kind::Execute || failure_) throw EPgError(TPgSeverity::sFatal, NoDataToCopy);
    Fail(EPgError(TPgSeverity::sError, NoDataToCopy));
    {
        auto message = net_.Message('f');
        net_.WriteCString("the client has no data");
    }
    net_.Flush();
}

// Small pieces collect: of three calls with 30000 bytes the first two send nothing, and the third
// brings the buffer over 65536. A failure may thus show only at a later call, or in EndCopy.
void PgRequest::WriteCopy(std::span<const std::byte> data) {
    while (!data.empty()) {
        const auto piece = data.first(std::min(data.size(), PartSize));
        {
            auto message = net_.Message('d');
            net_.Out().Append(piece);
        }
        data = data.subspan(piece.size());
        if (net_.Out().Size() < PartSize) continue;
        Send();
        ReadArrived();
        if (failure_) return Finish();  // the server passes over the rest of the data
        // Send has changed it to Sent so that ReadArrived could read. Without InCopy, GiveUp would
        // send no CopyFail and wait for ever.
        state_ = State::InCopy;
    }
}

void PgRequest::EndCopy() {
    { auto message = net_.Message('c'); }
    Send();
    Finish();
}
