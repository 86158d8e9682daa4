#include "pg/protocol/Request.h"

#include <algorithm>
#include <limits>

#include "net/Vio.h"

namespace {

constexpr std::size_t PartSize = 65536;                 // what collects before a part of a long request is sent
constexpr char UnsafeForCopy = 'X';                     // a group that goes on behind its first Execute
constexpr std::size_t MaxMessageSize = (1 << 30) - 16;  // the server ends the session over a longer one

void WriteFormats(ByteBuffer& out, std::span<const std::int16_t> formats) {
    // One code holds for any number of columns.
    constexpr std::int16_t binary = 1;
    if (std::ranges::all_of(formats, [](auto code) { return code != 0; })) formats = {&binary, 1};
    out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(formats.size()));
    for (const auto code : formats) out.AppendBE<std::int16_t>(code);
}

void WriteParameter(ByteBuffer& out, std::size_t index, const ParameterWriter& write) {
    const auto start = out.Size();
    out.AppendBE<std::int32_t>(-1);
    if (write(index, out)) {
        StoreBE<std::uint32_t>(out.Data().data() + start, static_cast<std::uint32_t>(out.Size() - start - 4));
    }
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

PgRequest::PgRequest(TPgSQLProtocol& protocol, ResultHandler& handler)
    : protocol_(protocol), net_(protocol.net_), handler_(handler) {
    protocol_.CheckUsable();
    net_.Out().Clear();
    if (protocol_.RedshiftMode) protocol_.closeLater_.clear();
    for (const auto& item : protocol_.closeLater_) AddNamed('C', item[0], std::string_view(item).substr(1));
    closes_ = protocol_.closeLater_.size();
    protocol_.busy_ = true;
}

PgRequest::~PgRequest() {
    if (protocol_.started_ == this) protocol_.SettleStarted();
    if (done_) return;
    try {
        if (sent_) GiveUp();
    } catch (...) {
        protocol_.Break();
    }
    protocol_.busy_ = false;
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
        if (out.Size() - start > MaxMessageSize) {
            throw EPgError(TPgSeverity::sError, "The values of a statement must not exceed 1 GB");
        }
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

void PgRequest::Prelude(std::string_view sql) {
    Parse("", sql);
    Bind("", "", {}, 0, {}, {});
    Execute("");
    executes_ = 0;
    ++preludes_;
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

void PgRequest::Bind(std::string_view portal, std::string_view statement, std::span<const std::int16_t> parameterFormats,
                     std::size_t parameterCount, const ParameterWriter& write, std::span<const std::int16_t> resultFormats) {
    if (parameterCount > std::numeric_limits<std::uint16_t>::max()) {
        throw EPgError(TPgSeverity::sError, "A statement takes at most 65535 parameters");
    }
    Add('B', [&] {
        auto& out = net_.Out();
        net_.WriteString(portal);
        net_.WriteString(statement);
        WriteFormats(out, parameterFormats);
        out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(parameterCount));
        for (std::size_t i = 0; i < parameterCount; ++i) WriteParameter(out, i, write);
        WriteFormats(out, resultFormats);
    });
}

void PgRequest::DescribeStatement(std::string_view statement) { AddNamed('D', 'S', statement); }
void PgRequest::DescribePortal(std::string_view portal) { AddNamed('D', 'P', portal); }

void PgRequest::Execute(std::string_view portal, std::int32_t rowLimit) {
    Add('E', [&] {
        net_.WriteString(portal);
        net_.Out().AppendBE<std::int32_t>(rowLimit);
    });
    ++executes_;
    if (net_.Out().Size() >= PartSize) SendPart();
}

void PgRequest::Query(std::string_view sql) {
    Sync();
    Add('Q', [&] { net_.WriteString(sql); });
    open_ = false;
    groups_ += 'Q';
}

void PgRequest::CallFunction(std::uint32_t function, std::size_t argumentCount, const ParameterWriter& write) {
    Sync();
    Add('F', [&] {
        auto& out = net_.Out();
        out.AppendBE<std::uint32_t>(function);
        WriteFormats(out, {});
        out.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(argumentCount));
        for (std::size_t i = 0; i < argumentCount; ++i) WriteParameter(out, i, write);
        out.AppendBE<std::int16_t>(1);
    });
    open_ = false;
    groups_ += 'F';
}

void PgRequest::Sync() {
    if (!open_) return;
    { auto message = net_.Message('S'); }
    open_ = false;
    groups_ += last_ == 'E' && executes_ == 1 ? 'S' : UnsafeForCopy;
    executes_ = 0;
}

void PgRequest::Run() {
    if (protocol_.started_ == this) protocol_.SettleStarted();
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
    protocol_.busy_ = false;
    protocol_.started_ = this;
}

// Reads the answers of a request that was started. Run only tells how it went.
void PgRequest::Settle() {
    if (!protocol_.forkMark_.Inherited()) ReadAnswers(true);
    if (answered_ < groups_.size()) Fail(std::make_exception_ptr(EPgError(TPgSeverity::sFatal, ServerClosedConnection)));
    done_ = true;
}

void PgRequest::Send() {
    sent_ = true;
    try {
        net_.Flush();
    } catch (...) {
        // The server may have said why it left.
        if (!net_.Vio()->IsTimeout()) ReadAnswers(true);
        Fail(std::current_exception());
        protocol_.Break();
        return;
    }
    auto& waiting = protocol_.closeLater_;
    waiting.erase(waiting.begin(), waiting.begin() + static_cast<std::ptrdiff_t>(closes_));
    closes_ = 0;
}

void PgRequest::SendPart() {
    { auto message = net_.Message('H'); }  // so that the server holds no answer back
    Send();
    ReadAnswers(false);
    if (!failure_) return;
    GiveUp();
    Finish();
}

// Part of the request has been sent and must have no effect. An error makes the server undo it; the text goes to its log.
void PgRequest::GiveUp() {
    if (!failure_) failure_ = std::make_exception_ptr(OperationCanceledException("The request was given up"));
    if (protocol_.IsBroken()) return;
    net_.Out().Clear();
    open_ = false;
    Parse("", "request given up by the client");
    Sync();
    Send();
    ReadAnswers(true);
}

void PgRequest::ReadAnswers(bool all) {
    if (protocol_.IsBroken()) return;
    try {
        while (!inCopy_ && !protocol_.IsBroken() && (all ? answered_ < groups_.size() : !net_.WouldWait())) ReadAnswer();
    } catch (...) {
        Fail(std::current_exception());
        protocol_.Break();
    }
}

// What this function raises ends the session.
void PgRequest::ReadAnswer() {
    const auto message = net_.ReadMessage();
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
            Tell([&] { handler_.OnComplete(tag); });
            if (preludes_ > 0) --preludes_;
            break;
        }
        case 'Z':
            if (answered_ == groups_.size()) RaiseUnexpectedResponse();
            protocol_.transactionStatus_ = static_cast<char>(WireReader(body).ReadByte());
            ++answered_;
            break;
        case 'E':
        case TPgSQLNet::BareError: {
            const auto error = protocol_.ReadErrorResponse(message);
            Fail(std::make_exception_ptr(error));
            if (error.IsFatal()) protocol_.Break();
            break;
        }
        case '2':
            if (preludes_ == 0) ++bound_;
            break;
        case 't': {
            auto types = ReadParameterDescription(body);
            Tell([&] { handler_.OnParameters(std::move(types)); });
            break;
        }
        case 'T': {
            auto fields = ReadRowDescription(body, net_);
            Tell([&] { handler_.OnFields(std::move(fields)); });
            break;
        }
        case 'n':
            Tell([&] { handler_.OnFields({}); });
            break;
        case 's':
            Tell([&] { handler_.OnSuspended(); });
            break;
        case 'V': {
            const auto value = ReadFunctionResult(body);
            Tell([&] { handler_.OnFunctionResult(value); });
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
        case '1':  // ParseComplete
        case '3':  // CloseComplete
        case 'H':  // COPY ... TO STDOUT begins
        case 'c':  // and ends
            break;
        default:
            if (protocol_.HandleUnasked(message)) break;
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

// Nobody has data for COPY ... FROM STDIN. While it waits for them the server passes over a Sync, so it needs another one.
void PgRequest::RefuseCopy() {
    Fail(std::make_exception_ptr(EPgError(TPgSeverity::sError, "COPY FROM STDIN is possible only with a loader")));
    const char group = answered_ < groups_.size() ? groups_[answered_] : 0;
    if (group == UnsafeForCopy) throw EPgError(TPgSeverity::sFatal, ServerClosedConnection);
    {
        auto message = net_.Message('f');
        net_.WriteCString("the client has no data");
    }
    if (group == 'S') auto message = net_.Message('S');
    net_.Flush();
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
    protocol_.busy_ = false;
    protocol_.DeliverNotices();
    if (failure_) std::rethrow_exception(failure_);
}
