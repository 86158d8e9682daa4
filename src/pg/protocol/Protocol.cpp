#include "pg/protocol/Protocol.h"

#include <array>
#include <atomic>

#include "net/Vio.h"
#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"
#include "runtime/Encoding.h"
#include "runtime/Number.h"

namespace {

// "FATAL:  the database is gone" in the form of servers that do not speak the protocol (yet).
EPgError ParseBareError(std::string_view text) {
    const auto colon = text.find(':');
    if (colon == std::string_view::npos) return {TPgSeverity::sError, std::string(Trim(text))};
    return {StrToSeverity(Trim(text.substr(0, colon))), std::string(Trim(text.substr(colon + 1)))};
}

// The number of this session in generated names. Always six digits or more, so that no two names run into each other.
std::string NewStem() {
    static std::atomic<std::uint64_t> next = 100000;
    return "ST" + std::to_string(next++);
}

}  // namespace

TPgSQLProtocol::TPgSQLProtocol() : stem_(NewStem()) {}

TPgSQLProtocol::~TPgSQLProtocol() { Terminate(); }

void TPgSQLProtocol::Terminate() noexcept {
    if (!broken_ && !forkMark_.Inherited()) {
        try {
            net_.Out().Clear();
            { auto message = net_.Message('X'); }
            net_.Flush();
        } catch (const std::exception&) {
            // The server has gone first.
        }
    }
    broken_ = true;
    busy_ = false;
    SettleStarted();
    net_.SetVio(nullptr);
}

void TPgSQLProtocol::Break() noexcept {
    broken_ = true;
    if (net_.Vio()) net_.Vio()->Close();
}

void TPgSQLProtocol::SettleStarted() {
    if (auto* request = std::exchange(started_, nullptr)) request->Settle();
}

char TPgSQLProtocol::TransactionStatus() {
    SettleStarted();
    return transactionStatus_;
}

void TPgSQLProtocol::CheckUsable() {
    SettleStarted();
    if (broken_ || forkMark_.Inherited()) throw EPgError(TPgSeverity::sFatal, ServerClosedConnection);
    if (busy_) throw InvalidOperationException("The connection is busy with another request");
}

const std::string& TPgSQLProtocol::GetParameterStatus(std::string_view name) const {
    static const std::string unknown;
    const auto found = serverParameters_.find(name);
    return found == serverParameters_.end() ? unknown : found->second;
}

void TPgSQLProtocol::SetTimeout(int seconds) {
    if (broken_ || seconds == timeout_) return;
    net_.Vio()->SetTimeout(seconds);
    timeout_ = seconds;
}

void TPgSQLProtocol::SendClosesNow() {
    if (closeLater_.empty()) return;
    struct final : ResultHandler {
    } nobody;
    PgRequest(*this, nobody).Run();
}

std::string TPgSQLProtocol::NewCursorName() { return stem_ + std::to_string(cursorCounter_++); }

std::vector<std::string> TPgSQLProtocol::ReadServerVersion(std::string_view alongside) {
    std::vector<std::string_view> queries{"SELECT VERSION()"};
    if (!alongside.empty()) queries.push_back(alongside);
    const auto results = QueryTexts(*this, queries);
    if (results[0].RowCount() != 1) throw Exception("Unable to get server version");

    ServerVersionFull = results[0].GetValue(0, 0);
    IsRedshift = ServerVersionFull.find("Redshift") != std::string::npos;
    const auto words = SplitText(ServerVersionFull, " ,");
    if (words.size() > 2) SetServerVersion(words[1]);

    std::vector<std::string> row;
    if (results.size() > 1 && results[1].RowCount() > 0) {
        for (int column = 0; column < results[1].FieldCount(); ++column) row.push_back(results[1].GetValue(column, 0));
    }
    return row;
}

void TPgSQLProtocol::SetServerVersion(std::string_view version) {
    const auto readNumber = [&](std::string_view& text) {
        const auto length = static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), IsDigit) - text.begin());
        const auto number = TryParseDecimal<int>(text.substr(0, length)).value_or(0);
        text.remove_prefix(length);
        return number;
    };
    ServerVersion = version;
    MajorVersion = readNumber(version);
    version.remove_prefix(static_cast<std::size_t>(std::find_if(version.begin(), version.end(), IsDigit) - version.begin()));
    MinorVersion = readNumber(version);
}

bool TPgSQLProtocol::Listen(int milliseconds) {
    CheckUsable();
    {
        std::lock_guard guard(listenMutex_);
        if (std::exchange(stopWanted_, false)) return false;
        isListening_ = true;
    }
    const auto end = [this] {
        std::lock_guard guard(listenMutex_);
        isListening_ = false;
        return stopSent_;
    };
    bool heard = false;
    try {
        if (!net_.WouldWait() || net_.Vio()->WaitForData(milliseconds)) {
            while (ReadWhileListening()) {
                heard = true;
                if (net_.WouldWait()) break;
            }
        }
        // Its answer must not be left for the next request.
        if (end()) {
            while (ReadWhileListening()) heard = true;
        }
    } catch (...) {
        end();
        stopSent_ = false;
        Break();
        throw;
    }
    DeliverNotices();
    return heard;
}

// False for the answer that StopListening has asked for.
bool TPgSQLProtocol::ReadWhileListening() {
    const auto message = net_.ReadMessage();
    if (message.Code == 'E') throw ReadErrorResponse(message);
    if (HandleUnasked(message)) return true;
    std::lock_guard guard(listenMutex_);
    if (message.Code != 'Z' || !std::exchange(stopSent_, false)) RaiseUnexpectedResponse();
    return false;
}

void TPgSQLProtocol::StopListening() {
    constexpr std::string_view sync("S\0\0\0\4", 5);
    std::lock_guard guard(listenMutex_);
    if (!isListening_) {
        stopWanted_ = true;
    } else if (!std::exchange(stopSent_, true)) {
        net_.Vio()->Write(AsBytes(sync));
    }
}

bool TPgSQLProtocol::HandleUnasked(const ServerMessage& message) {
    switch (message.Code) {
        case 'S':
            ReadParameterStatus(WireReader(message.Body));
            return true;
        case 'A':
            ReadNotification(WireReader(message.Body));
            return true;
        case 'N':
            notices_.push_back(ReadErrorResponse(message));
            if (ImmediateNotices) DeliverNotices();
            return true;
        default:
            return false;
    }
}

void TPgSQLProtocol::ReadParameterStatus(WireReader body) {
    const std::string name(body.ReadCString());
    const std::string value(body.ReadCString());
    serverParameters_.insert_or_assign(name, value);
    if (EqualsNoCase(name, "client_encoding")) {
        if (const auto* encoding = FindClientEncoding(value)) net_.SetEncoding(*encoding);
    }
    if (OnParameterStatus) OnParameterStatus(name, value);
}

void TPgSQLProtocol::ReadNotification(WireReader body) {
    const auto processId = body.ReadInt32();
    const auto channel = net_.Decode(body.ReadCString());
    const auto payload = net_.Decode(body.ReadCString());
    if (OnNotification) OnNotification(channel, processId, payload);
}

void TPgSQLProtocol::DeliverNotices() {
    const auto notices = std::exchange(notices_, {});
    if (!notices.empty() && OnNotice) OnNotice(notices);
}

EPgError TPgSQLProtocol::ReadErrorResponse(const ServerMessage& message) const {
    const auto decode = [this](std::string_view text) {
        return loginEncoding_ ? loginEncoding_->Decode(AsBytes(text)) : net_.Decode(text);
    };
    if (message.Code == TPgSQLNet::BareError) return ParseBareError(decode(AsText(message.Body)));

    auto severity = TPgSeverity::sUnknown;
    std::string code, text, detail, hint, callStack, fileName, procedureName;
    std::int32_t position = 0, lineNumber = 0;
    WireReader body(message.Body);
    while (const char field = static_cast<char>(body.ReadByte())) {
        const auto value = body.ReadCString();
        switch (field) {
            case 'S':
                severity = StrToSeverity(value);
                break;
            case 'C':
                code = value;
                break;
            case 'M':
                text = decode(value);
                break;
            case 'D':
                detail = decode(value);
                break;
            case 'H':
                hint = decode(value);
                break;
            case 'W':
                callStack = decode(value);
                break;
            case 'F':
                fileName = decode(value);
                break;
            case 'R':
                procedureName = decode(value);
                break;
            case 'P':
                position = TryParseDecimal<std::int32_t>(value).value_or(0);
                break;
            case 'L':
                lineNumber = TryParseDecimal<std::int32_t>(value).value_or(0);
                break;
            default:
                break;
        }
    }
    // The severity is translated by the server.
    if (severity == TPgSeverity::sUnknown) severity = code == "28000" ? TPgSeverity::sFatal : TPgSeverity::sError;
    return {severity, code, text, detail, hint, callStack, fileName, procedureName, position, lineNumber};
}
