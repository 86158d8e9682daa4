/*
 * Lets a session that speaks protocol 3.0 work with a server that knows only 2.0, by standing
 * between them as a transport. What the session writes collects in written_ and is translated
 * message by message into toServer_; what the server sends collects in received_ and is translated
 * into toSession_. While question_ is set, messages of the session wait, except those of a COPY.
 * Messages of the extended protocol are answered here or gathered as commands, which go out as one
 * query text at the Sync or earlier in parts. mutex_ guards this state for both directions.
 */
#include "pg/protocol/Protocol20.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <vector>

#include "pg/format/Encoders.h"
#include "pg/protocol/Question.h"
#include "pg/values/TypeCodes.h"
#include "sql/PgDialect.h"

namespace {

constexpr std::int32_t ProtocolVersion20 = 131072;
constexpr std::string_view EndOfCopy = "\\.\n";
constexpr std::uint32_t LengthSize = 4;

// The server keeps some kilobytes for each command of a query until it is through with all, and takes no longer text than 1 GB.
constexpr std::size_t MaxCommands = 1000;
// 16 MB. It is compared after a command was added, so a text can exceed it by that last command.
constexpr std::size_t MaxTextSize = 16 << 20;

// What a newer server tells in the login and after each change. Other parameters are not asked for: nobody reads them.
std::string GetParametersQuestion() {
    std::string conditions;
    for (const std::string name :
         {"client_encoding", "datestyle", "integer_datetimes", "server_version", "standard_conforming_strings", "timezone"}) {
        // The server writes some of these names with capitals, such as DateStyle and TimeZone,
        // hence the lower().
        AddToList(conditions, "pg_catalog.lower(name) = '" + name + "'", " OR ");
    }
    return QualifyQuestion("SELECT name, setting FROM pg_catalog.pg_settings WHERE " + conditions);
}

constexpr std::string_view Zero("", 1);  // ends a text

template <class... Parts> void AppendMessage(ByteBuffer& out, char code, const Parts&... parts) {
    // The guard needs a name: its destructor fills in the length once the parts are appended.
    // MakeMessage('1') thus gives the code and a length of 4, five bytes in all.
    const TPgSQLNet::OpenMessage message(out, code);
    (out.Append(parts), ...);
}
template <class... Parts> std::string MakeMessage(char code, const Parts&... parts) {
    ByteBuffer out;
    AppendMessage(out, code, parts...);
    return std::string(AsText(out.Data()));
}

std::string MakeError(char code, std::string_view severity, std::string_view text) {
    // A field is a code byte, a text and its zero; one more zero ends the list of fields.
    return MakeMessage(code, "S", severity, Zero, "M", text, Zero, Zero);
}

// Tells the session of no columns yet: they follow when the rows arrive.
std::string DescribeParameters(const std::vector<std::uint32_t>& types) {
    ByteBuffer parameters;
    parameters.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(types.size()));
    for (const auto type : types) parameters.AppendBE<std::uint32_t>(type);
    return MakeMessage('t', parameters.Data()) + MakeMessage('n');
}

// Without any, all values are texts; a single one holds for all.
std::vector<std::int16_t> ReadFormats(WireReader& body) {
    std::vector<std::int16_t> formats(body.ReadWord());
    for (auto& format : formats) format = body.ReadInt16();
    return formats;
}

// The text of a bytea, as every server version reads it.
std::string EscapeBytes(std::span<const std::byte> bytes) {
    std::string text;
    for (const char c : AsText(bytes)) {
        if (c >= ' ' && c <= '~' && c != '\\') {
            text += c;
            continue;
        }
        // One octal digit for each three bits. A backslash, 92, becomes \134: 92 >> 6 is 1, 92 >>
        // 3 & 7 is 3, and 92 & 7 is 4.
        const auto digit = [&](int shift) { return static_cast<char>('0' + (static_cast<unsigned char>(c) >> shift & 7)); };
        text.append({'\\', digit(6), digit(3), digit(0)});
    }
    return text;
}

// The server's name of a type that decides what an operator does with a value. For others "unknown", which leaves that to it.
std::string_view GetTypeName(std::uint32_t typeOid) {
    constexpr std::pair<std::uint32_t, std::string_view> names[] = {
        {oidBool, "bool"},           {oidBytea, "bytea"},
        {oidInt2, "int2"},           {oidInt4, "int4"},
        {oidInt8, "int8"},           {oidFloat4, "float4"},
        {oidFloat8, "float8"},       {oidNumeric, "numeric"},
        {oidText, "text"},           {oidDate, "date"},
        {oidTime, "time"},           {oidTimeTZ, "timetz"},
        {oidTimeStamp, "timestamp"}, {oidTimeStampTZ, "timestamptz"},
        {oidInterval, "interval"},
    };
    for (const auto& [oid, name] : names) {
        if (oid == typeOid) return name;
    }
    return "unknown";
}

}  // namespace

// To the server

std::size_t TPgSQLProtocol20::WriteNoWait(std::span<const std::byte> from) {
    // Bytes that only wait in written_ for the end of a question count as written too; 0 means
    // that the server did not take all that was due.
    std::lock_guard guard(mutex_);
    written_ += AsText(from);
    return WriteWaiting() ? from.size() : 0;
}

// As much as the server can take now.
bool TPgSQLProtocol20::WriteWaiting() {
    std::size_t done = 0;
    try {
        // A question stops the loop until its ReadReady, because the server takes one query at a
        // time. Only a COPY needs more from the session in between.
        while (!question_ || copyIn_) {
            const auto size = WriteMessage(std::string_view(written_).substr(done));
            if (size == 0) break;
            done += size;
        }
    } catch (const std::exception& error) {  // a text that cannot be read, or is too large
        End(error.what());
    }
    if (!isLoggedIn_) Wipe(std::as_writable_bytes(std::span(written_).first(done)));  // a password
    // Erased once behind the loop, since the loop works with views of written_. A message that
    // raised an error is not in `done`.
    written_.erase(0, done);

    const auto size = toServer_.Size();
    const auto sent = server_->Write(toServer_.Data());
    if (!isLoggedIn_) Wipe(toServer_.Data());
    toServer_.Clear();
    SetError(server_->LastError(), server_->LastErrorCode());
    return sent == size;
}

// Returns its size; 0 when it has to wait.
std::size_t TPgSQLProtocol20::WriteMessage(std::string_view waiting) {
    // The start-up message has no code byte; WriteStartup sets isStarted_, and from then on each
    // message has one.
    const std::size_t codeSize = isStarted_ ? 1 : 0;
    if (waiting.size() < codeSize + LengthSize) return 0;
    // The length counts itself but not the code: a Sync has length 4 and takes 1 + 4 = 5 bytes.
    const auto size = codeSize + LoadBE<std::uint32_t>(waiting.data() + codeSize);
    if (waiting.size() < size) return 0;

    const char code = isStarted_ ? waiting[0] : '\0';
    const WireReader body(AsBytes(waiting.substr(0, size)).subspan(codeSize + LengthSize));
    const bool isCopyData = code == 'd' || code == 'c' || code == 'f';
    if (copyIn_ && !isCopyData) {  // the session does not know of the COPY yet
        GiveUpCopy();
        // The message stays in written_ and is looked at again when the server has answered the
        // COPY.
        return 0;
    }
    if (code == 'S' && isOwnTransaction_ && !commands_.empty()) {  // its COMMIT must not run when they fail
        AskPart();
        // The Sync stays in written_ as well. When it comes up again the part is answered, and
        // Sync() knows whether to write COMMIT or ROLLBACK.
        return 0;
    }
    const bool isSkipped = skipsToSync_ && std::string_view("PBDEC").find(code) != std::string_view::npos;
    // Messages that are passed over still count with their size, so they vanish: those behind an
    // error up to the Sync, and COPY messages that arrive when no COPY is under way.
    if (copyIn_ == isCopyData && !isSkipped) WriteMessage(code, body);
    return size;
}

void TPgSQLProtocol20::WriteMessage(char code, WireReader body) {
    switch (code) {
        case '\0':
            return WriteStartup(body);
        case 'p':
            // In 2.0 the password goes without a code byte, only with its length.
            toServer_.AppendBE<std::uint32_t>(static_cast<std::uint32_t>(LengthSize + body.Left()));
            return toServer_.Append(body.Rest());
        case 'Q':
            return WriteText(body);
        case 'F':
            return WriteFunctionCall(body);
        case 'X':
            return toServer_.AppendBE<char>('X');
        case 'd':
            return WriteCopy(AsText(body.Rest()));
        case 'c':
            return EndCopy();
        case 'f':
            return GiveUpCopy();
        case 'P':
            return Parse(body);
        case 'B':
            return Bind(body);
        case 'D':
            return Describe(body);
        case 'E':
            return Execute(body);
        case 'C':
            return CloseNamed(body);
        case 'S':
            return Sync();
        case 'H':
            // The session may wait for a description. For the end of a command it waits at the Sync.
            if (commands_.empty()) {
                // No command stands before these answers, so they can go at once without
                // overtaking anything.
                toSession_.Append(std::exchange(answers_, {}));
            } else if (!answers_.empty() || commands_.back().Origin == From::Us) {
                // Sends the commands now, since the session may wait for answers that stand behind
                // them or for a description that only the server can give.
                AskPart();
            }
    }
}

void TPgSQLProtocol20::WriteStartup(WireReader body) {
    body.ReadInt32();  // the version
    std::string_view user, database;
    // Names and values alternate, and an empty name ends them.
    for (auto name = body.ReadCString(); !name.empty(); name = body.ReadCString()) {
        const auto value = body.ReadCString();
        if (name == "user") user = value;
        if (name == "database") database = value;
    }
    // Each text has its place, with zeros behind it.
    std::string fields(database.substr(0, 64));
    // The database fills bytes 0 to 63, the user 64 to 95, and the options start at 96. Longer
    // names are cut. The 288 bytes and the two numbers of 4 bytes in front make 296.
    fields.resize(64);
    fields.append(user, 0, 32).resize(96);
    fields.append("-c extra_float_digits=2").resize(288);  // else texts of floats are rounded before version 12
    toServer_.AppendBE<std::int32_t>(296);                 // with these two numbers
    toServer_.AppendBE<std::int32_t>(ProtocolVersion20);
    toServer_.Append(fields);
    isStarted_ = true;
}

void TPgSQLProtocol20::WriteFunctionCall(WireReader body) {
    // The code, then a text of one blank with its zero.
    toServer_.Append(std::string_view("F \0", 3));
    toServer_.AppendBE<std::uint32_t>(body.ReadUInt32());
    // Called only to get past the format codes, for which 2.0 has no place.
    ReadFormats(body);
    toServer_.AppendBE<std::int32_t>(body.ReadWord());
    toServer_.Append(body.Rest().first(body.Left() - sizeof(std::int16_t)));  // without the format of the result
    question_ = {Asked::Function};
}

void TPgSQLProtocol20::WriteText(WireReader body) {
    const PlainStatement statement(parameters_.Decode(body.ReadCString()), HasEscapes());
    Question question{Asked::Text};
    // The roles are needed because a 2.0 server does not report the state of the transaction:
    // ReadComplete works it out from the tags and these roles.
    for (const auto role : statement.Commands) question.Commands.push_back({From::Session, role});
    Ask(std::move(question), statement.Text);
}

// Messages of the extended protocol

void TPgSQLProtocol20::Parse(WireReader body) {
    // The server hears nothing of a Parse. The statement is kept here and reported as parsed, so a
    // mistake in its SQL shows only when it runs or is described. A statement of the same name is
    // replaced; portals and commands that hold the old one keep it through their shared pointer.
    const std::string name(body.ReadCString());
    auto statement = std::make_shared<Statement>(parameters_.Decode(body.ReadCString()), HasEscapes());
    if (statement->Commands.size() > 1) return Refuse("cannot insert multiple commands into a prepared statement");
    statement->DeclaredTypes.resize(body.ReadWord());
    for (auto& type : statement->DeclaredTypes) type = body.ReadUInt32();
    statements_[name] = std::move(statement);
    answers_ += MakeMessage('1');
}

// Null means that the refusal is already written, so callers just return.
std::shared_ptr<TPgSQLProtocol20::Statement> TPgSQLProtocol20::FindStatement(const std::string& name) {
    const auto found = statements_.find(name);
    if (found != statements_.end()) return found->second;
    Refuse("prepared statement \"" + name + "\" does not exist");
    return nullptr;
}

void TPgSQLProtocol20::Bind(WireReader body) {
    const std::string portal(body.ReadCString()), name(body.ReadCString());
    const auto statement = FindStatement(name);
    if (!statement) return;

    const auto formats = ReadFormats(body);
    const auto getLiteral = [&](std::string text) {
        const auto literal = ValueToLiteral(std::move(text), false);
        const bool isEscaped = literal.starts_with('E');  // versions before 8.1 know no E'...'
        // The condition is 0 or 1 and so the number of characters to cut: E'a' becomes 'a' when
        // the server has not reported the setting.
        return literal.substr(isEscaped && parameters_.Get("standard_conforming_strings").empty());
    };
    // Prefilled with NULL, which stays for values that ReadValue reports as absent.
    std::vector<std::string> literals(body.ReadWord(), "NULL");
    if (literals.size() < statement->ParamCount) return Refuse("there are fewer values than parameters");
    for (std::size_t i = 0; i < literals.size(); ++i) {
        WireReader value;
        if (!body.ReadValue(value)) continue;
        const auto type = i < statement->DeclaredTypes.size() ? statement->DeclaredTypes[i] : 0;
        // One format holds for all values: with a single entry, min(3, 0) picks entry 0 for the
        // fourth value. No entry means text.
        if (formats.empty() || formats[std::min(i, formats.size() - 1)] == 0) {
            literals[i] = getLiteral(parameters_.Decode(AsText(value.Rest())));
            const auto typeName = GetTypeName(type);
            // The cast keeps the declared type: a 5 declared as int4 becomes '5'::pg_catalog.int4.
            if (typeName != "unknown") literals[i].append("::pg_catalog.").append(typeName);
            continue;
        }
        // Other types in binary form cannot be written as text here. Type 0, not declared, is
        // taken for bytea.
        if (type != 0 && type != oidBytea) return Refuse("protocol 2.0 takes only texts as values of parameters");
        literals[i] = getLiteral(EscapeBytes(value.Rest())) + "::pg_catalog.bytea";
    }
    const auto role = statement->Commands.empty() ? TransactionRole::None : statement->Commands[0];
    // The values are in the text from here on, so the portal no longer depends on what happens to
    // the name of the statement.
    portals_[portal] = {statement->WithValues(literals), {From::Session, role, statement}};
    answers_ += MakeMessage('2');
}

void TPgSQLProtocol20::Describe(WireReader body) {
    const bool isStatement = body.ReadByte() == 'S';
    const std::string name(body.ReadCString());
    if (!isStatement) {
        // Only marked here: BeginAnswer sends the description in front of the first answer when
        // the portal runs.
        if (auto* portal = FindPortal(name)) portal->Run.IsDescribed = true;
        return;
    }
    const auto statement = FindStatement(name);
    if (!statement) return;
    const auto version = parameters_.Get("server_version");
    const bool tellsNoTypes = version.starts_with("7.") || version.starts_with("8.0") || version.starts_with("8.1");
    if (statement->ParamCount > 0 && statement->CanBePrepared && !tellsNoTypes) return AskForTypes(*statement);
    // Zeros stand for types that are not known. Only their count is right, which is enough for
    // servers that cannot tell more.
    answers_ += DescribeParameters(std::vector<std::uint32_t>(statement->ParamCount));
}

// Has the server prepare the statement under a name of our own, reads the types it found, and
// drops it again. The row of the middle command reaches TellTypes because its origin is
// From::Description.
void TPgSQLProtocol20::AskForTypes(const Statement& statement) {
    const auto name = "described_" + std::to_string(++described_);
    std::string types;
    for (const auto type : statement.DeclaredTypes) AddToList(types, "pg_catalog." + std::string(GetTypeName(type)));
    if (!types.empty()) types = "(" + types + ")";
    Add({}, "PREPARE " + name + types + " AS " + statement.Text);
    Add({From::Description}, QualifyQuestion("SELECT parameter_types::pg_catalog.oid[]"
                                             " FROM pg_catalog.pg_prepared_statements WHERE name = '" +
                                             name + "'"));
    Add({}, "DEALLOCATE " + name);
}

// An unknown name is that of a cursor that the session has declared. Null when there is no unnamed portal.
TPgSQLProtocol20::Portal* TPgSQLProtocol20::FindPortal(const std::string& name) {
    // try_emplace looks up and inserts in one step, so an unnamed portal that was not there has to
    // be taken out again.
    const auto [found, isNew] = portals_.try_emplace(name);
    if (isNew && name.empty()) {
        portals_.erase(found);
        return nullptr;
    }
    auto& portal = found->second;
    if (isNew) portal = {{}, {From::Session, TransactionRole::None, std::make_shared<Statement>("", false)}, true, true};
    return &portal;
}

void TPgSQLProtocol20::Execute(WireReader body) {
    const std::string name(body.ReadCString());
    const auto limit = body.ReadUInt32();
    auto* portal = FindPortal(name);
    if (!portal) return Refuse("there is no portal to execute");
    const auto& source = *portal->Run.Source;
    // A limit needs a cursor, as a plain query would send all its rows. The first Execute with a
    // limit declares it, and later ones of the same portal only fetch.
    if (!portal->IsCursor && limit > 0 && !name.empty() && source.CanBeCursor) {
        Add({}, "DECLARE " + PgSQLInfo.Quote(name) + " CURSOR FOR " + portal->Text);
        portal->IsCursor = true;
    }
    if (portal->IsCursor) {
        // A copy, because the session may execute the portal again. The description it asked for
        // goes with this first fetch only.
        auto command = portal->Run;
        command.Limit = limit;
        portal->Run.IsDescribed = false;
        Add(std::move(command), "FETCH " + (limit == 0 ? "ALL" : std::to_string(limit)) + " FROM " + PgSQLInfo.Quote(name));
    } else {
        // An empty statement gets its answer here without the server. Another one without a cursor
        // runs once: its command is moved out and the portal forgotten.
        source.Commands.empty() ? void(answers_ += MakeMessage('I')) : Add(std::move(portal->Run), portal->Text);
        portals_.erase(name);
    }
    // Keeps the batch bounded. Size alone does not send a single command early: it waits for the
    // Sync or a Flush.
    if (commands_.size() >= MaxCommands || (commands_.size() > 1 && texts_.size() >= MaxTextSize)) AskPart();
}

void TPgSQLProtocol20::CloseNamed(WireReader body) {
    const bool isStatement = body.ReadByte() == 'S';
    const std::string name(body.ReadCString());
    if (isStatement) {
        statements_.erase(name);
    } else if (const auto portal = portals_.extract(name); !portal.empty() && portal.mapped().IsCursor) {
        // A held cursor outlives its transaction, so its CLOSE waits until ReadReady finds none
        // open. Others are closed only inside a transaction, as they end with it anyway. An
        // unknown name is no error.
        const auto sql = "CLOSE " + PgSQLInfo.Quote(name);
        if (portal.mapped().IsHeld) {
            closeLater_.push_back(sql);
        } else if (status_ == 'T') {
            Add({}, sql);
        }
    }
    answers_ += MakeMessage('3');
}

void TPgSQLProtocol20::Add(Command command, std::string_view text) {
    // Answers given so far belong in front of what this command brings, so they travel with it.
    command.Before = std::exchange(answers_, {});
    commands_.push_back(std::move(command));
    // The line break in the separator ends a "--" comment at the end of a text, which would
    // otherwise swallow the semicolon.
    AddToList(texts_, text, "\n;");
}

// The rest follows in the same transaction.
void TPgSQLProtocol20::AskPart() {
    const auto begins = [](const auto& command) { return command.Role == TransactionRole::Begins; };
    const auto isFromSession = [](const auto& command) { return command.Origin == From::Session; };
    // A query text that the server gets in one piece is one transaction by itself; split into
    // parts it would be several. So a transaction is opened around the parts, unless one is open
    // already, the commands begin one themselves, or none is from the session.
    if (status_ == 'I' && std::ranges::none_of(commands_, begins) && std::ranges::any_of(commands_, isFromSession)) {
        isOwnTransaction_ = true;
        texts_.insert(0, "BEGIN\n;");
        // Each command in the text needs its entry in the list, because ReadComplete takes one off
        // for each completion.
        commands_.push_front({From::Us, TransactionRole::Begins});
    }
    Ask({Asked::Part, std::exchange(commands_, {}), std::exchange(answers_, {})}, std::exchange(texts_, {}));
}

void TPgSQLProtocol20::Sync() {
    if (std::exchange(isOwnTransaction_, false) && status_ != 'I') {
        // Nothing is overwritten here: WriteMessage has sent waiting commands as a part before it
        // lets the Sync through.
        texts_ = skipsToSync_ ? "ROLLBACK" : "COMMIT";
        commands_.push_back({From::Us, TransactionRole::Ends});
    } else if (isRefused_ && status_ == 'T') {
        // The words are no SQL on purpose. The session has had its error from Refuse, so ReadError
        // keeps this one back and only notes that the transaction failed.
        texts_ = "refused by the client";  // an error, which the transaction must not survive
    }
    skipsToSync_ = isRefused_ = false;
    // Asked even when the text is empty, because the session expects a ready message for each
    // Sync.
    Ask({Asked::Group, std::exchange(commands_, {}), std::exchange(answers_, {})}, std::exchange(texts_, {}));
}

// Nothing of what waits for the Sync runs.
void TPgSQLProtocol20::Refuse(const std::string& reason) {
    commands_.clear();
    texts_.clear();
    // Put behind the answers already gathered, so the session reads the error in its proper place.
    answers_ += MakeError('E', "ERROR", parameters_.TextEncoding().Encode(reason));
    skipsToSync_ = isRefused_ = true;
}

void TPgSQLProtocol20::Ask(Question question, const std::string& text) {
    // The function does what SET does, but only SET shows in an answer.
    if (question.Kind != Asked::Own && strcasestr(text.c_str(), "set_config")) asksForParameters_ = mayRevert_ = true;
    toServer_.AppendBE<char>('Q');
    // SQL is held in UTF-8 here and takes the client encoding only on its way out.
    toServer_.Append(parameters_.TextEncoding().Encode(text));
    toServer_.Append(Zero);
    question_ = std::move(question);
}

// COPY ... FROM STDIN

// The server stops at an end mark, and would take what follows for messages.
void TPgSQLProtocol20::WriteCopy(std::string_view data) {
    // The state in copied_ lasts from one message to the next, since an end mark may be split
    // between them. In "\\.\n" the backslash sets IsEscape, the dot IsEndMark, and the line break
    // IsEnded. Column is 2 at that point; a larger one means that data stood before the mark on
    // the same line, as in "a\\.\n", where it is 3.
    for (const char c : data) {
        const bool endsLine = c == '\n' || c == '\r';
        if (copied_.IsEnded || (endsLine && copied_.IsEndMark && (copied_.Column > 2 || c == '\r')))
            return End("Protocol 2.0 takes no data behind an end mark of COPY");
        copied_.IsEnded = endsLine && copied_.IsEndMark;
        copied_.IsEndMark = copied_.IsEscape && c == '.';
        // The second of two backslashes is data, so it does not start a mark.
        copied_.IsEscape = c == '\\' && !copied_.IsEscape;
        copied_.Column = endsLine ? 0 : copied_.Column + 1;
    }
    copied_.HasData |= !data.empty();
    toServer_.Append(data);
}

void TPgSQLProtocol20::EndCopy() {
    // The end mark needs a line of its own, so an unfinished last line is closed first. If the
    // data brought a mark, no second one follows.
    if (copied_.Column > 0) WriteCopy("\n");
    if (!copied_.IsEnded) toServer_.Append(EndOfCopy);
    copyIn_ = false;
}

// Protocol 2.0 has no message for it. Without data the COPY ends well and has no effect; else only the end of the session undoes
// it, and keeps commands behind it from running.
void TPgSQLProtocol20::GiveUpCopy() {
    // More than one command in the question means that others would run once the COPY has ended.
    if (copied_.HasData || question_->Commands.size() > 1) return End("Protocol 2.0 cannot take back the data of a COPY");
    EndCopy();
}

// The session learns of the end by a FATAL error in its own protocol. What was ready for the
// server is dropped, so nothing half translated reaches it.
void TPgSQLProtocol20::End(std::string_view reason) {
    copyIn_ = false;
    toSession_.Append(MakeError('E', "FATAL", reason));
    toServer_.Clear();
    server_->Close();
}

// To the session

bool TPgSQLProtocol20::WaitForData(int milliseconds) {
    {
        // The lock covers only the look at the buffer; waiting with it would block a thread that
        // wants to write.
        std::lock_guard guard(mutex_);
        if (taken_ < toSession_.Size()) return true;
    }
    return server_->WaitForData(milliseconds);
}

std::size_t TPgSQLProtocol20::ReadNoWait(std::span<std::byte> to) {
    std::unique_lock lock(mutex_);
    // Goes on until there is something for the session, because a block may hold only part of a
    // message or answers to our own questions. The lock is open during the read, so writing can go
    // on.
    while (taken_ == toSession_.Size()) {
        lock.unlock();
        std::byte block[16384];
        const auto count = server_->ReadNoWait(block);
        SetError(server_->LastError(), server_->LastErrorCode());
        if (count == 0) return 0;

        lock.lock();
        toSession_.Clear();
        taken_ = 0;
        received_ += AsText({block, count});
        WireReader rest(AsBytes(received_));
        while (ReadMessage(rest)) {
        }
        // Keeps the unread tail: of 100 bytes with 30 left, the first 70 go. `rest` points into
        // received_, so nothing may alter the string before this.
        received_.erase(0, received_.size() - rest.Left());
        // An answer may have ended the question, and then the messages held back in written_ can
        // go.
        WriteWaiting();
    }
    const auto count = std::min(to.size(), toSession_.Size() - taken_);
    std::memcpy(to.data(), toSession_.Data().data() + taken_, count);
    taken_ += count;
    return count;
}

// Without lengths a message is complete when it can be read to its end. Until then nothing may change.
bool TPgSQLProtocol20::ReadMessage(WireReader& received) {
    if (received.Left() == 0) return false;
    // Works on a copy, so an incomplete message is read again from its start when more has
    // arrived. The methods below therefore read all they need before they change fields or write
    // to toSession_.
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
    } catch (const std::exception&) {  // a value that is not there
        End(EUnexpectedResponse().what());
        return false;
    }
    received = body;
    return true;
}

void TPgSQLProtocol20::ReadAnswer(char code, WireReader& body) {
    const auto copy = [&](const auto&... parts) { AppendMessage(toSession_, code, parts...); };
    constexpr std::string_view answers = "TDCIVGHZ";
    const bool endsLogin = code == 'Z' && !isLoggedIn_;
    if (!question_ && !endsLogin && answers.find(code) != answers.npos) return copy();  // for the session to refuse
    switch (code) {
        case 'R': {
            constexpr int crypt = 4, md5 = 5;
            // Read from a copy to learn the kind without moving on. The salt is 2 bytes for crypt
            // and 4 for MD5, so 6 or 8 bytes are passed on, and 4 for other requests.
            const auto request = WireReader(body).ReadInt32();
            return copy(body.ReadBytes(sizeof request + (request == crypt ? 2 : request == md5 ? 4 : 0)));
        }
        case 'K':
            return copy(body.ReadBytes(8));
        case 'A': {
            const auto start = body.Rest();
            body.ReadInt32();
            body.ReadCString();
            // What was read is what Rest() has lost since `start`: the number, the channel and its
            // zero.
            return copy(start.first(start.size() - body.Left()), Zero);  // the payload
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
            // For other kinds it is the echo of an empty Sync, of which the session needs only the
            // ready message.
            if (question_->Kind == Asked::Text) copy();
            return;
        case 'V':
            return ReadFunctionResult(body);
        case 'Z':
            return ReadReady();
        case 'P':  // the name of a cursor that nobody asked for
            body.ReadCString();
            return;
        case 'G':
        case 'H':
            BeginAnswer();
            copyIn_ = code == 'G';
            copyOut_ = code == 'H';
            copied_ = {};
            // Format 0, text, and a column count of 0 in two bytes, which the 3.0 message has and
            // 2.0 does not send.
            return copy(std::string_view("\0\0\0", 3));
        default:
            return copy();
    }
}

// Passes errors and notices on with the fields of 3.0. A 3.0 message starts with its length, whose
// first byte is 0 below 16 MB, whereas a 2.0 text starts with a letter. "ERROR:  no such table" is
// split at the colon into severity and text; without a colon the severity is ERROR.
void TPgSQLProtocol20::ReadError(char code, WireReader& body) {
    // A server that does not speak 2.0 at all says so in 3.0.
    if (WireReader(body).ReadByte() == 0)
        return AppendMessage(toSession_, code, body.ReadBytes(std::max(body.ReadUInt32(), LengthSize) - LengthSize));
    auto text = body.ReadCString();
    auto severity = text.find(':') == text.npos ? std::string_view("ERROR") : Trim(FetchToken(text, ":"));
    if (code == 'E' && copyIn_) severity = "FATAL";  // the server takes the data on their way for messages
    if (code == 'E' && question_ && severity != "FATAL") {
        // A failed Group without commands is the wrong text that Sync sends after a refusal. The
        // session has its error already.
        const bool isRefusal = question_->Kind == Asked::Group && question_->Commands.empty();
        if (status_ == 'T') status_ = 'E';
        if (question_->Kind == Asked::Own || isRefusal) return;
        // Makes ReadReady drop the answers that stood behind the commands and, after a part, skip
        // up to the Sync.
        question_->HasFailed = true;
        if (!question_->Commands.empty()) {
            const auto& command = question_->Commands.front();
            // The messages before the failed command did succeed, so their answers still go out
            // ahead of the error.
            toSession_.Append(command.Before);
            // A COMMIT that fails has ended the transaction, unless the text was wrong. Only then our next question fails.
            asksForParameters_ |= command.Role == TransactionRole::Ends;
        }
    }
    toSession_.Append(MakeError(code, severity, Trim(text)));
}

// In front of the first answer to a command.
void TPgSQLProtocol20::BeginAnswer(std::string_view columns) {
    if (question_->Kind == Asked::Text) return toSession_.Append(columns);
    if (question_->Commands.empty()) return;
    auto& command = question_->Commands.front();
    toSession_.Append(std::exchange(command.Before, {}));
    if (command.Origin != From::Session) return;
    auto& known = command.Source->Columns;
    const bool areOthers = !columns.empty() && !known.empty() && columns != known;
    // Sent when the session asked for it, or when the columns differ from those it was told for
    // this statement, since it would read the rows wrongly otherwise.
    if (!std::exchange(command.IsDescribed, false) && !areOthers) return;
    toSession_.Append(columns.empty() ? MakeMessage('n') : known = columns);
}

void TPgSQLProtocol20::ReadFields(WireReader& body) {
    // Peeks at the count; the next line takes the same two bytes into the new message.
    const auto count = WireReader(body).ReadWord();
    std::string columns(body.ReadText(sizeof count));
    for (int i = 0; i < count; ++i) {
        // Seven zeros: one ends the name, four are the table and two the column, which 2.0 does
        // not tell. The 10 bytes after them are the type, 4, its size, 2, and its modifier, 4.
        columns.append(body.ReadCString()).append(7, '\0');  // its end; no table and column
        columns.append(body.ReadText(10)).append(2, '\0');   // type, its size and modifier; text
    }
    // ReadRow depends on this count, as rows do not carry one, so it changes only when the whole
    // description was there.
    fieldCount_ = count;
    BeginAnswer(MakeMessage('T', columns));
}

void TPgSQLProtocol20::ReadRow(WireReader& body) {
    // One bit for each column, the highest first: ten columns take (10 + 7) / 8 = 2 bytes, and
    // column 9 has bit 0x40 of the second. A cleared bit is NULL, and no value follows for it.
    const auto present = body.ReadBytes((fieldCount_ + 7) / 8);
    std::vector<std::optional<std::span<const std::byte>>> values(fieldCount_);
    for (std::size_t i = 0; i < fieldCount_; ++i) {
        if ((present[i / 8] & std::byte(0x80 >> i % 8)) == std::byte{0}) continue;
        // The length counts its own 4 bytes, so 7 means 3 bytes of value. Less than 4 is taken as
        // an empty value.
        values[i] = body.ReadBytes(std::max(body.ReadUInt32(), LengthSize) - LengthSize);
    }
    if (question_->Kind == Asked::Own) return TellParameter(AsText(values.at(0).value()), AsText(values.at(1).value()));
    if (!question_->Commands.empty() && question_->Commands.front().Origin == From::Description)
        return TellTypes(AsText(values.at(0).value()));

    // Opened only now that all values are read: an incomplete row must leave nothing in
    // toSession_.
    TPgSQLNet::OpenMessage message(toSession_, 'D');
    toSession_.AppendBE<std::uint16_t>(static_cast<std::uint16_t>(fieldCount_));
    for (const auto& value : values) {
        toSession_.AppendBE<std::int32_t>(value ? static_cast<std::int32_t>(value->size()) : -1);
        if (value) toSession_.Append(*value);
    }
}

// Such as "{23,25}".
void TPgSQLProtocol20::TellTypes(std::string_view types) {
    std::vector<std::uint32_t> oids;
    // Cuts off the brackets; "{}" leaves nothing, and the description then has no parameters.
    types = types.substr(1, types.size() - 2);
    while (!types.empty()) oids.push_back(ToOid(FetchToken(types, ",")));
    toSession_.Append(DescribeParameters(oids));
}

void TPgSQLProtocol20::TellParameter(std::string_view name, std::string_view value) {
    // Only changes are reported. They count for this class too, as its texts are decoded and
    // encoded by parameters_.
    if (parameters_.Get(name) == value) return;
    parameters_.Set(name, value);
    AppendMessage(toSession_, 'S', name, Zero, value, Zero);
}

void TPgSQLProtocol20::ReadCopyLine(WireReader& body) {
    const auto size = AsText(body.Rest()).find('\n');
    // Not a whole line yet: ReadMessage catches this, and the line is read again with the next
    // block.
    if (size == std::string_view::npos) RaiseUnexpectedResponse();
    const auto line = body.ReadText(size + 1);
    if (line == EndOfCopy) {
        copyOut_ = false;
        return;
    }
    AppendMessage(toSession_, 'd', line);
}

void TPgSQLProtocol20::ReadFunctionResult(WireReader& body) {
    // A length of -1 in four bytes, which stays when no value comes.
    std::string_view value = "\xff\xff\xff\xff";  // NULL
    auto part = body.ReadByte();
    if (part == 'G') {
        // This length does not count itself, hence the 4 added. The value is passed on with its
        // length in front, as 3.0 wants it.
        value = body.ReadText(LengthSize + WireReader(body).ReadUInt32());
        part = body.ReadByte();
    }
    AppendMessage(toSession_, part == '0' ? 'V' : '?', value);
}

void TPgSQLProtocol20::ReadComplete(std::string_view tag) {
    // Must come before the command is taken off the list, because it works on the first one.
    BeginAnswer();
    Command command;
    if (!question_->Commands.empty()) {
        command = std::move(question_->Commands.front());
        question_->Commands.pop_front();
    }
    if (tag == "BEGIN" || tag == "START TRANSACTION") status_ = 'T';
    if (tag == "ROLLBACK") std::erase_if(portals_, [](const auto& portal) { return !portal.second.IsHeld; });
    if (tag == "COMMIT" || tag == "ROLLBACK" || tag == "PREPARE TRANSACTION") {
        // The tag of ROLLBACK TO is the same as that of a plain ROLLBACK, and AND CHAIN does not
        // show either; only the role tells that a transaction is still open.
        status_ = command.Role == TransactionRole::GoesOn ? 'T' : 'I';
        // The end of a transaction may undo a SET, so the parameters are asked for again. The mark
        // stays only while a transaction goes on.
        asksForParameters_ |= mayRevert_;
        mayRevert_ &= status_ == 'T';
    }
    if (tag == "SET" || tag == "RESET" || tag == "DISCARD ALL") asksForParameters_ = mayRevert_ = true;
    if (tag == "DISCARD ALL" || tag == "DEALLOCATE ALL") statements_.clear();

    if (question_->Kind == Asked::Own) {
        // A question of our own can succeed only outside a failed transaction.
        if (status_ == 'E') status_ = 'I';  // the transaction has ended after all
        return;
    }
    const bool isTogether = question_->Kind == Asked::Group || question_->Kind == Asked::Part;
    // The session did not send these commands and must not see their completion.
    if (isTogether && command.Origin != From::Session) return;
    // A portal tells by another message that there may be more, and never says FETCH.
    if (command.Limit && *command.Limit > 0 && tag == "FETCH " + std::to_string(*command.Limit))
        return AppendMessage(toSession_, 's');
    const bool isFetch = command.Limit && tag.starts_with("FETCH");
    // With a limit of 10, "FETCH 10" has become a suspended portal above; "FETCH 7" means the end
    // and is told as "SELECT 7".
    AppendMessage(toSession_, 'C', isFetch ? "SELECT" : "", tag.substr(isFetch ? 5 : 0), Zero);
}

void TPgSQLProtocol20::ReadReady() {
    if (copyIn_) return End(EUnexpectedResponse().what());
    if (!std::exchange(isLoggedIn_, true)) {
        // As it is in versions that do not have the setting.
        AppendMessage(toSession_, 'S', "standard_conforming_strings", Zero, "off", Zero);
        // The session gets its first ready message only after the answer, so it knows the
        // parameters when the login ends.
        asksForParameters_ = true;
    } else {
        const auto question = std::exchange(question_, std::nullopt).value();
        if (!question.HasFailed) toSession_.Append(question.After);
        // The session hears nothing of the end of a part. With the question gone, WriteWaiting
        // goes on with the messages that wait.
        if (question.Kind == Asked::Part) {
            skipsToSync_ = question.HasFailed;
            return;
        }
    }
    // Our own question goes first and holds the ready message back; its end comes through here
    // again, with the mark cleared.
    if (std::exchange(asksForParameters_, false)) return Ask({Asked::Own}, GetParametersQuestion());
    if (status_ == 'I') {
        std::erase_if(portals_, [](const auto& portal) { return !portal.second.IsHeld; });
        if (!closeLater_.empty()) {
            // One CLOSE for each pass: the ready message that ends it leads here again, until the
            // list is empty.
            const auto sql = std::move(closeLater_.back());
            closeLater_.pop_back();
            return Ask({Asked::Own}, sql);
        }
    }
    // The server's own message has no status, so the one kept from tags and errors is added.
    AppendMessage(toSession_, 'Z', std::string_view(&status_, 1));
}
