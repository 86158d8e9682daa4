#include "pg/protocol/Protocol20.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <vector>

#include "pg/format/Encoders.h"
#include "pg/protocol/EncodingNames.h"
#include "pg/protocol/MessageStream.h"
#include "runtime/Encoding.h"
#include "runtime/FunctionRef.h"
#include "runtime/Number.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

constexpr std::int32_t ProtocolVersion20 = 131072;
constexpr std::string_view EndOfCopy = "\\.\n";
constexpr int LengthSize = 4;

// What a newer server tells in the login and after each change. Others are not asked for: nobody reads them.
constexpr std::string_view ParametersQuery =
    "SELECT name, setting FROM pg_catalog.pg_settings WHERE lower(name) IN "
    "('client_encoding', 'datestyle', 'integer_datetimes', 'server_version')";

bool MentionsParameters(std::string_view text) {
    const auto lower = LowerAscii(text);
    return lower.find("client_encoding") != lower.npos || lower.find("datestyle") != lower.npos;
}

// Calls with the number and the place of each $1, $2...
void ForEachMarker(std::string_view text, FunctionRef<void(int number, std::size_t start, std::size_t end)> call) {
    TPgParser lexer(text);
    lexer.SkipComments = true;
    std::string_view lexem;
    for (int code; (code = lexer.GetNext(lexem)) != lkEnd;) {
        if (code != lkSymbol || lexem != "$") continue;
        const auto start = static_cast<std::size_t>(lexer.LexemPos());
        if (lexer.GetNext(lexem) != lkNumber) continue;
        if (const auto number = TryParseDecimal<int>(lexem)) call(*number, start, start + 1 + lexem.size());
    }
}

void AppendField(ByteBuffer& out, std::string_view text, std::size_t size) {
    const auto field = out.Extend(size);
    std::ranges::fill(field, std::byte{0});
    std::ranges::copy(AsBytes(text.substr(0, size)), field.begin());
}

void AppendCString(ByteBuffer& out, std::string_view text) {
    out.Append(text);
    out.AppendBE<char>(0);
}

// Reads a 3.0 list of format codes and tells the one of each value.
std::vector<std::int16_t> ReadFormats(WireReader& body) {
    std::vector<std::int16_t> formats(body.ReadWord());
    for (auto& format : formats) format = body.ReadInt16();
    return formats;
}
bool IsBinary(const std::vector<std::int16_t>& formats, std::size_t index) {
    if (formats.empty()) return false;
    return formats[formats.size() == 1 ? 0 : index] != 0;
}

}  // namespace

TPgSQLProtocol20::TPgSQLProtocol20(std::unique_ptr<TVkVio> server)
    : server_(std::move(server)), questions_{{Asked::Login}}, encoding_(FindClientEncoding("UTF8")) {}

std::string TPgSQLProtocol20::Decode(std::string_view text) const { return encoding_->Decode(AsBytes(text)); }

// To the server

std::size_t TPgSQLProtocol20::WriteNoWait(std::span<const std::byte> from) {
    std::lock_guard guard(mutex_);
    written_ += AsText(from);
    try {
        while (WriteMessage()) {
        }
    } catch (const std::exception& error) {  // a text that cannot be read, or is too large
        server_->Close();
        SetError(error.what(), EPROTO);
        return 0;
    }
    const auto size = toServer_.Size();
    const auto sent = server_->Write(toServer_.Data());
    if (!questions_.empty() && questions_.front().Kind == Asked::Login) Wipe(toServer_.Data());  // a password
    toServer_.Clear();
    SetError(server_->LastError(), server_->LastErrorCode());
    return sent == size ? from.size() : 0;
}

bool TPgSQLProtocol20::WriteMessage() {
    const std::size_t codeSize = started_ ? 1 : 0;
    if (written_.size() < codeSize + LengthSize) return false;
    const auto size = codeSize + LoadBE<std::uint32_t>(written_.data() + codeSize);
    if (written_.size() < size) return false;

    const char code = started_ ? written_[0] : '\0';
    WireReader body(AsBytes(written_).subspan(codeSize + LengthSize, size - codeSize - LengthSize));
    switch (code) {
        case '\0':
            WriteStartup(body);
            break;
        case 'p':
            toServer_.AppendBE<std::uint32_t>(static_cast<std::uint32_t>(LengthSize + body.Left()));
            toServer_.Append(body.Rest());
            Wipe(std::as_writable_bytes(std::span(written_).first(size)));  // a password
            break;
        case 'Q':
            Ask({Asked::Text}, Decode(body.ReadCString()));
            break;
        case 'F':
            WriteFunctionCall(body);
            break;
        case 'X':
            toServer_.AppendBE<char>('X');
            break;
        case 'd':
            toServer_.Append(body.Rest());
            hasCopied_ = true;
            break;
        case 'c':
            toServer_.Append(EndOfCopy);
            copyIn_ = false;
            break;
        case 'f':
            GiveUpCopy();
            break;
        default:
            WriteStatement(code, body);
    }
    written_.erase(0, size);
    return true;
}

void TPgSQLProtocol20::WriteStartup(WireReader body) {
    body.Skip(sizeof(std::int32_t));
    std::string_view user, database;
    for (auto name = body.ReadCString(); !name.empty(); name = body.ReadCString()) {
        const auto value = body.ReadCString();
        if (name == "user") user = value;
        if (name == "database") database = value;
    }
    constexpr std::int32_t size = 296;
    toServer_.AppendBE<std::int32_t>(size);
    toServer_.AppendBE<std::int32_t>(ProtocolVersion20);
    AppendField(toServer_, database, 64);
    AppendField(toServer_, user, 32);
    AppendField(toServer_, {}, 3 * 64);  // options, unused, terminal
    started_ = true;
}

void TPgSQLProtocol20::WriteFunctionCall(WireReader body) {
    toServer_.AppendBE<char>('F');
    AppendCString(toServer_, " ");
    toServer_.AppendBE<std::uint32_t>(body.ReadUInt32());
    ReadFormats(body);
    toServer_.AppendBE<std::int32_t>(body.ReadWord());
    toServer_.Append(body.Rest().first(body.Left() - sizeof(std::int16_t)));  // without the format of the result
    questions_.push_back({Asked::Function});
}

// The messages up to a Sync become one query, which runs as a whole or not at all, as they would.
void TPgSQLProtocol20::WriteStatement(char code, WireReader body) {
    switch (code) {
        case 'P':
            body.ReadCString();
            statement_ = Decode(body.ReadCString());
            break;
        case 'B':
            Bind(body);
            break;
        case 'D':
            if (body.ReadByte() != 'S') break;
            next_.Params = 0;
            ForEachMarker(statement_, [&](int number, auto, auto) { next_.Params = std::max(next_.Params, number); });
            break;
        case 'E':
            AddToList(texts_, std::exchange(bound_, {}), "\n;");
            next_.Kind = Asked::Statement;
            break;
        case 'S':
            if (!std::exchange(skipsSync_, false)) Ask(std::exchange(next_, {Asked::Description}), std::exchange(texts_, {}));
            break;
        default:  // Flush, and Close: nothing is kept
            break;
    }
}

void TPgSQLProtocol20::Bind(WireReader body) {
    body.ReadCString();
    body.ReadCString();
    const auto formats = ReadFormats(body);
    std::vector<std::string> literals(body.ReadWord());
    for (std::size_t i = 0; i < literals.size(); ++i) {
        WireReader value;
        if (!body.ReadValue(value)) {
            literals[i] = "NULL";
        } else if (IsBinary(formats, i)) {
            literals[i] = ValueToLiteral(Bytes(value.Rest().begin(), value.Rest().end()), false);
        } else {
            literals[i] = ValueToLiteral(Decode(AsText(value.Rest())), false);
        }
    }
    bound_.clear();
    std::size_t copied = 0;
    ForEachMarker(statement_, [&](int number, std::size_t start, std::size_t end) {
        const auto index = static_cast<std::size_t>(number - 1);
        if (index >= literals.size()) return;
        bound_.append(statement_, copied, start - copied).append(literals[index]);
        copied = end;
    });
    bound_.append(statement_, copied);
}

void TPgSQLProtocol20::Ask(Question question, std::string_view text) {
    question.ToSavepoint = EqualsNoCase(text.substr(0, 11), "ROLLBACK TO");
    question.ChangesParameters = question.Kind != Asked::Parameters && MentionsParameters(text);
    toServer_.AppendBE<char>('Q');
    AppendCString(toServer_, encoding_->Encode(text));
    questions_.push_back(question);
}

// There is no message for it. Without data the COPY ends well and has no effect; else only the end of the session undoes it.
void TPgSQLProtocol20::GiveUpCopy() {
    copyIn_ = false;
    if (hasCopied_) return server_->Close();
    toServer_.Append(EndOfCopy);
    skipsSync_ = questions_.front().Kind == Asked::Statement;  // a newer server would have passed over the one before
}

// To the session

bool TPgSQLProtocol20::WaitForData(int milliseconds) { return taken_ < toSession_.Size() || server_->WaitForData(milliseconds); }

std::size_t TPgSQLProtocol20::ReadNoWait(std::span<std::byte> to) {
    while (taken_ == toSession_.Size()) {
        std::byte block[16384];
        const auto count = server_->ReadNoWait(block);
        SetError(server_->LastError(), server_->LastErrorCode());
        if (count == 0) return 0;

        std::lock_guard guard(mutex_);
        toSession_.Clear();
        taken_ = 0;
        received_ += AsText({block, count});
        WireReader rest(AsBytes(received_));
        while (ReadMessage(rest)) {
        }
        received_.erase(0, received_.size() - rest.Left());
    }
    const auto count = std::min(to.size(), toSession_.Size() - taken_);
    std::memcpy(to.data(), toSession_.Data().data() + taken_, count);
    taken_ += count;
    return count;
}

// Without lengths a message is complete when it can be read to its end. Until then nothing may change.
bool TPgSQLProtocol20::ReadMessage(WireReader& received) {
    if (received.AtEnd()) return false;
    auto body = received;
    try {
        if (copyOut_) {
            ReadCopyLine(body);
        } else {
            const char code = static_cast<char>(body.ReadByte());
            ReadAnswer(code, body);
        }
    } catch (const EPgError&) {
        return false;
    }
    received = body;
    return true;
}

void TPgSQLProtocol20::ReadAnswer(char code, WireReader& body) {
    const auto copy = [&](std::span<const std::byte> content, std::string_view more = {}) {
        TPgSQLNet::OpenMessage message(toSession_, code);
        toSession_.Append(content);
        toSession_.Append(more);
    };
    constexpr std::string_view answers = "TDCIVZ";
    if (questions_.empty() && answers.find(code) != answers.npos) return copy({});  // for the session to refuse
    switch (code) {
        case 'R': {
            constexpr int crypt = 4, md5 = 5;
            const auto request = WireReader(body).ReadInt32();
            return copy(body.ReadBytes(sizeof request + (request == crypt ? 2 : request == md5 ? 4 : 0)));
        }
        case 'K':
            return copy(body.ReadBytes(8));
        case 'A': {
            const auto start = body.Rest();
            body.ReadInt32();
            body.ReadCString();
            return copy(start.first(start.size() - body.Left()), {"", 1});  // the payload
        }
        case 'E':
        case 'N':
            return ReadError(code, body);
        case 'T':
            return ReadFields(body);
        case 'D':
            return ReadRow(body);
        case 'C':
            return ReadComplete(body.ReadCString());
        case 'I':
            body.ReadCString();
            return ReadEmpty();
        case 'V':
            return ReadFunctionResult(body);
        case 'Z':
            return ReadReady();
        case 'P':  // the name of a cursor that nobody asked for
            body.ReadCString();
            return;
        case 'G':
            copyIn_ = true;
            hasCopied_ = false;
            return copy({}, {"\0\0\0", 3});
        case 'H':
            copyOut_ = true;
            return;
        default:
            return copy({});
    }
}

void TPgSQLProtocol20::ReadError(char code, WireReader& body) {
    // A server that does not speak 2.0 at all says so in 3.0.
    if (WireReader(body).ReadByte() == 0) {
        const auto content = body.ReadBytes(std::max<std::uint32_t>(body.ReadUInt32(), LengthSize) - LengthSize);
        TPgSQLNet::OpenMessage message(toSession_, code);
        return toSession_.Append(content);
    }
    auto text = body.ReadCString();
    auto severity = text.find(':') == text.npos ? std::string_view("ERROR") : FetchToken(text, ":");
    if (code == 'E' && status_ == 'T') status_ = 'E';
    if (code == 'E' && copyIn_) severity = "FATAL";  // the server takes the data on their way for messages
    if (!questions_.empty() && questions_.front().Kind == Asked::Parameters) return;
    TPgSQLNet::OpenMessage message(toSession_, code);
    toSession_.Append("S");
    AppendCString(toSession_, Trim(severity));
    toSession_.Append("M");
    AppendCString(toSession_, Trim(text));
    toSession_.AppendBE<char>(0);
}

void TPgSQLProtocol20::ReadFields(WireReader& body) {
    ByteBuffer fields;
    const auto count = body.ReadWord();
    fields.AppendBE<std::uint16_t>(count);
    for (int i = 0; i < count; ++i) {
        AppendCString(fields, body.ReadCString());
        fields.AppendBE<std::uint32_t>(0);  // table
        fields.AppendBE<std::uint16_t>(0);  // and column
        fields.Append(body.ReadBytes(10));  // type, its size and modifier
        fields.AppendBE<std::uint16_t>(0);  // text
    }
    fieldCount_ = count;
    auto& question = questions_.front();
    if (question.Kind == Asked::Parameters || (question.Kind == Asked::Statement && std::exchange(question.HasFields, true)))
        return;
    TPgSQLNet::OpenMessage message(toSession_, 'T');
    toSession_.Append(fields.Data());
}

void TPgSQLProtocol20::ReadRow(WireReader& body) {
    const auto present = body.ReadBytes((fieldCount_ + 7) / 8);
    std::vector<std::optional<std::span<const std::byte>>> values(fieldCount_);
    for (std::size_t i = 0; i < fieldCount_; ++i) {
        if ((present[i / 8] & std::byte(0x80 >> i % 8)) == std::byte{0}) continue;
        values[i] = body.ReadBytes(std::max<std::uint32_t>(body.ReadUInt32(), LengthSize) - LengthSize);
    }
    if (questions_.front().Kind == Asked::Parameters)
        return TellParameter(AsText(values.at(0).value()), AsText(values.at(1).value()));

    TPgSQLNet::OpenMessage message(toSession_, 'D');
    toSession_.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(fieldCount_));
    for (const auto& value : values) {
        toSession_.AppendBE<std::int32_t>(value ? static_cast<std::int32_t>(value->size()) : -1);
        if (value) toSession_.Append(*value);
    }
}

void TPgSQLProtocol20::TellParameter(std::string_view name, std::string_view value) {
    if (EqualsNoCase(name, "client_encoding")) {
        const auto* encoding = FindClientEncoding(value);
        encoding_ = encoding ? encoding : &Encoding::GetUnknown();
    }
    TPgSQLNet::OpenMessage message(toSession_, 'S');
    AppendCString(toSession_, name);
    AppendCString(toSession_, value);
}

void TPgSQLProtocol20::ReadCopyLine(WireReader& body) {
    const auto size = AsText(body.Rest()).find('\n');
    if (size == std::string_view::npos) RaiseUnexpectedResponse();
    const auto line = body.ReadText(size + 1);
    if (line == EndOfCopy) {
        copyOut_ = false;
        return;
    }
    TPgSQLNet::OpenMessage message(toSession_, 'd');
    toSession_.Append(line);
}

void TPgSQLProtocol20::ReadFunctionResult(WireReader& body) {
    std::optional<std::span<const std::byte>> value;
    auto part = body.ReadByte();
    if (part == 'G') {
        value = body.ReadBytes(body.ReadUInt32());
        part = body.ReadByte();
    }
    TPgSQLNet::OpenMessage message(toSession_, part == '0' ? 'V' : '?');
    toSession_.AppendBE<std::int32_t>(value ? static_cast<std::int32_t>(value->size()) : -1);
    if (value) toSession_.Append(*value);
}

void TPgSQLProtocol20::ReadComplete(std::string_view tag) {
    const auto& question = questions_.front();
    if (tag == "BEGIN" || tag == "START TRANSACTION") status_ = 'T';
    if (tag == "COMMIT" || tag == "ROLLBACK" || tag == "PREPARE TRANSACTION") status_ = question.ToSavepoint ? 'T' : 'I';
    if (question.Kind == Asked::Parameters) return;
    TPgSQLNet::OpenMessage message(toSession_, 'C');
    AppendCString(toSession_, tag);
}

// The answer to an empty text. A description asked for no more than that.
void TPgSQLProtocol20::ReadEmpty() {
    const auto& question = questions_.front();
    if (question.Kind != Asked::Description) {
        TPgSQLNet::OpenMessage message(toSession_, 'I');
        return;
    }
    if (question.Params < 0) return;
    {
        TPgSQLNet::OpenMessage message(toSession_, 't');
        toSession_.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(question.Params));
        for (int i = 0; i < question.Params; ++i) toSession_.AppendBE<std::uint32_t>(0);
    }
    TPgSQLNet::OpenMessage message(toSession_, 'n');
}

void TPgSQLProtocol20::ReadReady() {
    const auto question = questions_.front();
    questions_.pop_front();
    parametersChanged_ |= question.ChangesParameters || question.Kind == Asked::Login;
    if (parametersChanged_ && questions_.empty() && status_ != 'E') {
        parametersChanged_ = false;
        Ask({Asked::Parameters}, ParametersQuery);
        server_->Write(toServer_.Data());
        return toServer_.Clear();  // the session is ready after the answer
    }
    TPgSQLNet::OpenMessage message(toSession_, 'Z');
    toSession_.AppendBE<char>(status_);
}
