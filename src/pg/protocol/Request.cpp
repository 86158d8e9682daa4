#include "pg/protocol/Request.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "net/Vio.h"
#include "pg/protocol/ErrorResponse.h"
#include "runtime/TimeLimit.h"

namespace {

constexpr std::size_t PartSize = 65536;                 // what collects before a part of a long request is sent
constexpr std::size_t SmallSize = 4096;                 // arrives at once
constexpr std::size_t MaxMessageSize = (1 << 30) - 16;  // the server ends the session over a longer one

void WriteFormats(ByteBuffer& out, std::span<const std::int16_t> formats) {
    // One code holds for any number of values, and none means text.
    constexpr std::int16_t binary = 1;
    const auto isText = [](auto code) { return code == 0; };
    if (std::ranges::none_of(formats, isText)) {
        formats = {&binary, 1};
    } else if (std::ranges::all_of(formats, isText)) {
        formats = {};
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
        field.Name = net.Decode(body.ReadCString());
        field.TableOID = body.ReadUInt32();
        field.TableColumn = body.ReadInt16();
        field.TypeOID = body.ReadUInt32();
        field.TypeSize = body.ReadInt16();
        field.TypeModifier = body.ReadInt32();
        field.FormatCode = body.ReadInt16();
    }
    return fields;
}

std::vector<std::uint32_t> ReadParameterDescription(WireReader body) {
    std::vector<std::uint32_t> types(body.ReadWord());
    for (auto& type : types) type = body.ReadUInt32();
    return types;
}

std::optional<std::span<const std::byte>> ReadFunctionResult(WireReader body) {
    WireReader value;
    if (!body.ReadValue(value)) return std::nullopt;
    return value.Rest();
}

}  // namespace

PgRequest::PgRequest(SessionState& session, ResultHandler& handler)
    : session_(session), net_(session.Stream()), handler_(handler) {
    session_.CheckUsable();
    net_.Out().Clear();
    for (const auto& item : session_.GetCloses()) AddNamed('C', item[0], std::string_view(item).substr(1));
    closes_ = session_.GetCloses().size();
    session_.Take(*this);
}

PgRequest::~PgRequest() {
    if (session_.HasStarted(*this)) session_.SettleStarted();
    if (done_ || !session_.IsTakenBy(*this)) return;
    try {
        if (sent_) GiveUp();
    } catch (...) {
        session_.Break();
    }
    session_.Release();
}

// Adds a whole message or, when writing it fails, nothing.
template <class Write> void PgRequest::Add(char code, Write&& write) {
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
    open_ = true;
    last_ = code;
}

void PgRequest::AddNamed(char code, char kind, std::string_view name) {
    Add(code, [&] {
        net_.Out().AppendBE<char>(kind);
        net_.WriteString(name);
    });
}

void PgRequest::AddCommand(std::string_view sql) {
    constexpr std::int16_t text[] = {0};
    Parse("", sql);
    BeginBind("", "", {}, 0);
    EndBind(text);
    Execute("");
}

void PgRequest::Prelude(std::string_view sql) {
    AddCommand(sql);
    executes_ = 0;
    ++preludes_;
}

// In a transaction of its own, or in a part of the open one that is rolled back.
void PgRequest::Ask(std::string_view columns, std::vector<std::string>& answer) {
    answer_ = &answer;
    const bool isInside = session_.TransactionStatus() == 'T';  // a failed one refuses the question, and stays as it is
    if (isInside) AddCommand("SAVEPOINT question");
    AddCommand("SELECT pg_catalog.pg_backend_pid(), " + std::string(columns));
    Sync();
    if (isInside) {
        AddCommand("ROLLBACK TO SAVEPOINT question");
        AddCommand("RELEASE SAVEPOINT question");
        Sync();
    }
    questions_ = groups_.size();
    asked_ = isInside || session_.IsDirect() ? 0 : net_.Out().Size();
}

// A pooler may give the server's session to another client as soon as the question is answered. What follows must have reached it
// as a whole by then, or wait.
void PgRequest::SendQuestion() {
    const auto size = std::exchange(asked_, 0);
    auto& out = net_.Out();
    if (size == 0 || (!open_ && out.Size() <= SmallSize)) return;
    const Bytes rest(out.Data().begin() + static_cast<std::ptrdiff_t>(size), out.Data().end());
    out.Truncate(size);
    net_.Flush();
    ReadAnswersWhile([this] { return answered_ < questions_; });
    out.Append(rest);
}

void PgRequest::Parse(std::string_view statement, std::string_view sql, std::span<const std::uint32_t> parameterTypes) {
    Add('P', [&] {
        auto& out = net_.Out();
        net_.WriteString(statement);
        net_.WriteString(sql);
        out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(parameterTypes.size()));
        for (const auto type : parameterTypes) out.AppendBE<std::uint32_t>(type);
    });
}

StatementDescription PgRequest::Describe(std::string_view sql, std::span<const std::uint32_t> parameterTypes) {
    StatementDescription description;
    Parse("", sql, parameterTypes);
    DescribeStatement("");
    { auto message = net_.Message('H'); }
    described_ = &description;
    Send();
    ReadAnswersWhile([this] { return described_ && !failure_; });
    described_ = nullptr;
    if (failure_) {
        GiveUp();
        Finish();
    }
    return description;
}

ByteBuffer& PgRequest::BeginBind(std::string_view portal, std::string_view statement,
                                 std::span<const std::int16_t> parameterFormats, std::size_t parameterCount) {
    if (parameterCount > std::numeric_limits<std::uint16_t>::max()) {
        throw EPgError(TPgSeverity::sError, "A statement takes at most 65535 parameters");
    }
    auto& out = net_.Out();
    out.AppendBE<char>('B');
    bind_ = out.Size();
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
    const auto size = out.Size() - std::exchange(bind_, 0);
    CheckSize(size);
    StoreBE<std::uint32_t>(out.Data().data() + out.Size() - size, static_cast<std::uint32_t>(size));
    open_ = true;
    last_ = 'B';
}

void PgRequest::DescribeStatement(std::string_view statement) { AddNamed('D', 'S', statement); }
void PgRequest::DescribePortal(std::string_view portal, std::shared_ptr<DescribedColumns> columns) {
    columns_ = std::move(columns);
    if (!columns_ || !*columns_) AddNamed('D', 'P', portal);
}

void PgRequest::Execute(std::string_view portal, std::int32_t rowLimit) {
    Add('E', [&] {
        net_.WriteString(portal);
        net_.Out().AppendBE<std::int32_t>(rowLimit);
    });
    ++executes_;
    ++commands_;
    if (net_.Out().Size() >= PartSize) SendPart();
}

void PgRequest::Query(std::string_view sql) {
    Sync();
    Add('Q', [&] { net_.WriteString(sql); });
    open_ = false;
    groups_.push_back({Ending::Query, 1});
}

void PgRequest::CallFunction(std::uint32_t function, std::span<const FunctionArgument> arguments) {
    Sync();
    Add('F', [&] {
        auto& out = net_.Out();
        out.AppendBE<std::uint32_t>(function);
        WriteFormats(out, {});
        out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(arguments.size()));
        for (const auto& argument : arguments) {
            out.AppendBE<std::int32_t>(argument ? static_cast<std::int32_t>(argument->size()) : -1);
            if (argument) out.Append(*argument);
        }
        out.AppendBE<std::int16_t>(1);
    });
    open_ = false;
    groups_.push_back({Ending::Function, 1});
}

void PgRequest::Sync() {
    if (!open_) return;
    { auto message = net_.Message('S'); }
    open_ = false;
    groups_.push_back({last_ == 'E' && executes_ == 1 ? Ending::SyncAfterOne : Ending::Sync, commands_});
    executes_ = commands_ = 0;
    runs_ = false;
}

void PgRequest::Run() {
    if (session_.HasStarted(*this)) session_.SettleStarted();
    if (!done_) {
        Sync();
        Send();
        ReadAnswers(true);
    }
    Finish();
}

void PgRequest::Start() {
    Sync();
    Send();
    session_.LeaveStarted(*this);
}

bool PgRequest::HasFailed() {
    if (session_.HasStarted(*this)) ReadAnswers(false);
    return failure_ != nullptr;
}

void PgRequest::Settle() {
    if (!session_.IsInherited()) ReadAnswers(true);
    if (answered_ < groups_.size()) Fail(std::make_exception_ptr(EPgError(TPgSeverity::sFatal, ServerClosedConnection)));
    done_ = true;
}

void PgRequest::Send() {
    sent_ = true;
    runs_ = executes_ > 0;
    try {
        SendQuestion();
        net_.Flush();
    } catch (...) {
        // The server may have said why it left, also in the middle of a request or a COPY.
        if (!net_.Vio()->IsTimeout()) {
            const Farewell farewell;
            Sync();
            inCopy_ = false;
            ReadAnswers(true);
        }
        Fail(std::current_exception());
        session_.Break();
        return;
    }
    session_.ClosesSent(std::exchange(closes_, 0));
}

void PgRequest::SendPart() {
    { auto message = net_.Message('H'); }  // so that the server holds no answer back
    Send();
    ReadAnswers(false);
    if (!failure_) return;
    GiveUp();
    Finish();
}

// Part of the request has been sent and must have no effect. When some of it has run, an error makes the server undo it; the text
// goes to its log.
void PgRequest::GiveUp() {
    if (!failure_) failure_ = std::make_exception_ptr(OperationCanceledException("The request was given up"));
    if (session_.IsBroken()) return;
    net_.Out().Clear();
    // Under protocol 2.0 the server sees only what is executed.
    if (runs_ || !open_) AddCommand("request given up by the client");
    Sync();
    Send();
    ReadAnswers(true);
}

template <class Condition> void PgRequest::ReadAnswersWhile(Condition&& isWanted) {
    try {
        while (!inCopy_ && !session_.IsBroken() && isWanted()) ReadAnswer();
    } catch (...) {
        Fail(session_.WhyLost(std::current_exception()));
        session_.Break();
    }
}

void PgRequest::ReadAnswers(bool all) {
    ReadAnswersWhile([=, this] { return all ? answered_ < groups_.size() : !net_.WouldWait(); });
}

// What this function raises ends the session.
void PgRequest::ReadAnswer() {
    const auto message = net_.ReadMessage();
    if (answered_ < questions_) return ReadOwnAnswer(message);
    const WireReader body(message.Body);
    switch (message.Code) {
        case 'D':
            ReadRows(message);
            break;
        case 'd':
            Tell([&] { handler_.OnCopyData(message.Body); });
            break;
        case 'C': {
            const auto tag = ParseCommandTag(WireReader(body).ReadCString());
            session_.CommandDone(tag, std::exchange(hasFields_, false));
            Tell([&] { handler_.OnComplete(tag); });
            if (preludes_ > 0) --preludes_;
            ++completed_;
            break;
        }
        case 'Z':
            ReadReady(body);
            break;
        case 'E':
        case TPgSQLNet::BareError: {
            const auto error = ReadErrorResponse(message, session_.TextEncoding());
            Fail(std::make_exception_ptr(error));
            if (error.IsFatal()) session_.Break();
            break;
        }
        case '2':
            if (preludes_ > 0) break;
            ++bound_;
            if (columns_ && *columns_ && !(*columns_)->empty()) {
                hasFields_ = true;
                Tell([&] { handler_.OnFields(**columns_); });
            }
            break;
        case 't': {
            auto types = ReadParameterDescription(body);
            if (described_) {
                described_->ParamTypes = std::move(types);
            } else {
                isOfStatement_ = true;
                Tell([&] { handler_.OnParameters(std::move(types)); });
            }
            break;
        }
        case 'T': {
            auto fields = ReadRowDescription(body, net_);
            if (described_) {
                std::exchange(described_, nullptr)->Columns = std::move(fields);
                break;
            }
            hasFields_ = true;
            if (!std::exchange(isOfStatement_, false) && columns_ && !fields.empty()) *columns_ = fields;
            Tell([&] { handler_.OnFields(fields); });
            break;
        }
        case 'n':
            if (!std::exchange(described_, nullptr) && !std::exchange(isOfStatement_, false) && columns_) columns_->emplace();
            break;
        case 's':
            Tell([&] { handler_.OnSuspended(); });
            ++completed_;
            break;
        case 'V': {
            const auto value = ReadFunctionResult(body);
            Tell([&] { handler_.OnFunctionResult(value); });
            ++completed_;
            break;
        }
        case 'I':
            Fail(std::make_exception_ptr(EPgError(TPgSeverity::sError, "No SQL statement provided")));
            break;
        case 'G':
            if (takesCopy_) {
                inCopy_ = true;
            } else {
                RefuseCopy();
            }
            break;
        case 'H':
            Tell([&] { handler_.OnCopyOut(); });
            break;
        case '1':  // ParseComplete
            refusesCopy_ = false;
            break;
        case '3':  // CloseComplete
        case 'c':  // the end of COPY ... TO STDOUT
            break;
        default:
            if (session_.HandleUnasked(message)) break;
            throw EPgError(TPgSeverity::sFatal, std::string("Unexpected server response : ") + message.Code);
    }
}

void PgRequest::ReadRows(const ServerMessage& first) {
    auto rows = net_.RowsFrom(first);
    Tell([&] { handler_.OnRows(rows); });
    for (std::span<const std::byte> row; rows.Next(row);) {
    }
    net_.Consume(rows);
    if (handler_.WantsWait && net_.WouldWait()) Tell([&] { handler_.OnWait(); });
}

void PgRequest::ReadOwnAnswer(const ServerMessage& message) {
    constexpr std::string_view noNews = "123CE";
    if (message.Code == 'Z') {
        session_.SetTransactionStatus(static_cast<char>(WireReader(message.Body).ReadByte()));
        ++answered_;
    } else if (message.Code == 'D') {
        WireReader reader(message.Body), value;
        for (int i = reader.ReadWord(); i > 0; --i) {
            answer_->emplace_back(reader.ReadValue(value) ? AsText(value.Rest()) : std::string_view());
        }
        session_.AnsweredBy(answer_->front());
        answer_->erase(answer_->begin());
    } else if (message.Code == 'E') {
        const auto error = ReadErrorResponse(message, session_.TextEncoding());
        if (error.IsFatal()) throw error;
    } else if (noNews.find(message.Code) == noNews.npos && !session_.HandleUnasked(message)) {
        RaiseUnexpectedResponse();
    }
}

void PgRequest::ReadReady(WireReader body) {
    if (answered_ == groups_.size()) RaiseUnexpectedResponse();
    session_.SetTransactionStatus(static_cast<char>(body.ReadByte()));
    if (refusesCopy_) return;
    // A command that nothing was heard of has not run.
    if (!failure_ && completed_ < groups_[answered_].Commands) RaiseUnexpectedResponse();
    completed_ = 0;
    ++answered_;
}

// Nobody has data for COPY ... FROM STDIN. A server that waits for them has passed over our Sync and needs another one; one
// that has refused the COPY by itself meanwhile answers both. The answer to an empty statement tells where that ends.
void PgRequest::RefuseCopy() {
    if (++refusedCopies_ > groups_.size()) RaiseUnexpectedResponse();  // each ends its group
    Fail(std::make_exception_ptr(
        EPgError(TPgSeverity::sError, "COPY FROM STDIN finds no data here. Use executemany, or in C++ a loader")));
    const auto ending = answered_ < groups_.size() ? groups_[answered_].End : Ending::Sync;
    if (ending == Ending::Sync) throw EPgError(TPgSeverity::sFatal, ServerClosedConnection);
    {
        auto message = net_.Message('f');
        net_.WriteCString("the client has no data");
    }
    if (ending == Ending::SyncAfterOne) {
        refusesCopy_ = true;
        { auto message = net_.Message('S'); }
        Parse("", "");
        open_ = false;
        { auto message = net_.Message('S'); }
    }
    net_.Flush();
}

bool PgRequest::RunToCopy() {
    takesCopy_ = true;
    Sync();
    Send();
    ReadAnswers(true);
    if (!inCopy_) Finish();
    return inCopy_;
}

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
        inCopy_ = false;
        ReadAnswers(false);
        if (failure_) return FinishCopy();  // the server passes over the rest of the data
        inCopy_ = true;
    }
}

void PgRequest::EndCopy() {
    { auto message = net_.Message('c'); }
    Send();
    FinishCopy();
}

void PgRequest::GiveUpCopy() {
    net_.Out().Clear();
    {
        auto message = net_.Message('f');
        net_.WriteCString("the client gave up");
    }
    Send();
    FinishCopy();
}

void PgRequest::FinishCopy() {
    inCopy_ = takesCopy_ = false;  // one more COPY would have no data
    ReadAnswers(true);
    Finish();
}

void PgRequest::Fail(std::exception_ptr failure) {
    if (!failure_) failure_ = std::move(failure);
}

template <class Call> void PgRequest::Tell(Call&& call) {
    if (failure_ || preludes_ > 0) return;
    try {
        call();
    } catch (...) {
        failure_ = std::current_exception();
    }
}

void PgRequest::Finish() {
    done_ = true;
    session_.Release();
    if (failure_) std::rethrow_exception(failure_);
}
