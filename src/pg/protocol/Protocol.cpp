/*
 * Runs the life of a session: login, version, idle listening and goodbye. Connect first ends the
 * previous session, then logs in and hands the stream to the state it inherits, which the queries
 * here and Listen work on. Version numbers come from the server_version parameter at first, and
 * from the version query when ReadServerVersion is called. Listen reads unasked messages between
 * requests and leaves the session broken when that fails.
 */
#include "pg/protocol/Protocol.h"

#include <algorithm>
#include <array>

#include "crypto/Random.h"
#include "net/Transport.h"
#include "pg/protocol/ErrorResponse.h"
#include "pg/protocol/Request.h"
#include "pg/protocol/TextQuery.h"
#include "pg/protocol/Trial.h"
#include "runtime/Number.h"
#include "runtime/TimeLimit.h"

TPgSQLProtocol::~TPgSQLProtocol() { Terminate(); }

void TPgSQLProtocol::Connect(std::shared_ptr<const TransportPlan> plan, const PgSettings& settings) {
    Terminate();
    cancelTarget_ = nullptr;
    hasOwnSession_.reset();
    std::array<std::byte, 12> random;
    DefaultRandom().Random(random);
    // Twelve random bytes give 24 hexadecimal digits, so names of different logins practically
    // never meet.
    names_ = "ST" + BytesToHex(random);
    ImmediateNotices = settings.ImmediateNotices;
    IsRedshift = settings.RedshiftMode;
    TakesOnlyTexts = settings.SpeaksProtocol20();
    auto login = TPgSQLLogin(std::move(plan), settings).Run();
    cancelTarget_ = login.Cancel;
    login.Stream.Vio()->SetTimeout(0);
    Open(std::move(login));
    auto version = GetParameterStatus("server_version");
    SetServerVersion(FetchToken(version, " "));
}

void TPgSQLProtocol::Terminate() noexcept {
    const Farewell farewell;
    if (!IsBroken() && !IsInherited() && !IsCatchingUp()) {
        try {
            // Drops what a failed request may have left in the buffer, so that the goodbye does
            // not land inside another message.
            Stream().Out().Clear();
            { auto message = Stream().Message('X'); }
            Stream().Flush();
        } catch (const std::exception&) {
            // The server has gone first.
        }
    }
    Close();
}

// Whose session it is

bool TPgSQLProtocol::HasOwnSession() {
    struct final : ResultHandler {
        void OnRows(RowBatch& rows) override { ProcessID = AsText(ReadSingleValue(rows).Rest()); }
        std::string ProcessID;
    } answer;
    // In a failed transaction the server would refuse the question, so the answer is false for now
    // and is not kept. Otherwise it is kept, even when the asking failed.
    if (!hasOwnSession_ && TransactionStatus() != 'E') {
        const bool isAnswered = TryAsking(*this, "SELECT pg_catalog.pg_backend_pid()::pg_catalog.text", answer);
        hasOwnSession_ = isAnswered && answer.ProcessID == std::to_string(GetProcessID());
    }
    return hasOwnSession_.value_or(false);
}

std::string TPgSQLProtocol::GetCurrentSchema() { return AskForValue(*this, "SELECT pg_catalog.current_schema()"); }

void TPgSQLProtocol::ReadServerVersion() {
    const auto result = AskForRows(*this, "SELECT pg_catalog.version()", 1);
    if (result.RowCount() != 1) throw Exception("Unable to get server version");

    ServerVersionFull = result.GetValue(0, 0);
    IsRedshift |= ServerVersionFull.find("Redshift") != std::string::npos;
    const auto words = SplitText(ServerVersionFull, " ,");
    // In "PostgreSQL 9.6.3 on ..." the second word is the version. With fewer than three words,
    // the version known from the login stays.
    if (words.size() > 2) SetServerVersion(words[1]);
}

void TPgSQLProtocol::SetServerVersion(std::string_view version) {
    ServerVersion = version;
    MajorVersion = MinorVersion = 0;
    const char* end = version.data() + version.size();
    const char* rest = std::from_chars(version.data(), end, MajorVersion).ptr;
    // "9.6.3" gives 9 and 6. from_chars leaves its target alone when it finds no number, so a
    // missing part stays 0.
    std::from_chars(std::find_if(rest, end, IsDigit), end, MinorVersion);
}

bool TPgSQLProtocol::Listen(int milliseconds) {
    constexpr int patience = 100;  // of whoever wants it to stop
    CheckUsable();
    ReadSentCloses();
    const Deadline deadline(milliseconds);
    user_ = this;
    bool heard = false;
    try {
        while (!stopWanted_) {
            // Takes everything that has arrived before it looks at the time, so even a limit of 0
            // delivers what is already there.
            for (; !IsBroken() && !Stream().WouldWait(); heard = true) {
                const auto message = Stream().ReadMessage();
                if (message.Code == 'E') {
                    auto lastWords = message;
                    lastWords.Code = 'N';
                    HandleUnasked(lastWords);  // for whoever uses the session next
                    throw ReadErrorResponse(message, TextEncoding());
                }
                if (!HandleUnasked(message)) RaiseUnexpectedResponse();
            }
            const int left = deadline.Left();
            if (heard || left == 0) break;
            // Waits in slices of at most 100 ms: with 250 ms left it waits 100, and then looks at
            // stopWanted_ again.
            Stream().Vio()->WaitForData(left < 0 ? patience : std::min(left, patience));
        }
    } catch (...) {
        user_ = nullptr;
        Break();
        throw;
    }
    stopWanted_ = false;
    user_ = nullptr;
    DeliverNotices();
    // Thrown outside the try block, so an exception from a callback does not break the session.
    if (const auto failure = TakeListenerFailure()) std::rethrow_exception(failure);
    return heard;
}
