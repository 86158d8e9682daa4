/*
 * Keeps what a PostgreSQL connection has to remember between requests: who uses it, whether it
 * still works, how its transaction stands and which closes are owed. Take hands it to one request
 * and Release gives it back; a request left in started_ is settled before the next one begins or
 * the transaction is looked at. Open makes the connection usable, and after Close or Break
 * CheckUsable throws until the next Open. Messages that come unasked pass through HandleUnasked to
 * the listeners.
 */
#include "pg/protocol/ProtocolState.h"

#include <algorithm>
#include <utility>

#include "pg/protocol/ErrorResponse.h"
#include "pg/protocol/Request.h"
#include "runtime/Number.h"
#include "runtime/TimeLimit.h"

// "INSERT 0 5" gives OID 0 and 5 rows, "UPDATE 3" gives 3 rows. "CREATE TABLE" gives only the name
// CREATE, and a count that cannot be parsed becomes 0.
CommandTag ParseCommandTag(std::string_view tag) {
    CommandTag result;
    result.CommandName = FetchToken(tag, " ");
    const auto is = [&](std::string_view name) { return result.CommandName == name; };
    if (is("INSERT")) result.LastInsertOID = TryParseDecimal<std::int64_t>(FetchToken(tag, " ")).value_or(0);
    if (is("INSERT") || is("UPDATE") || is("DELETE") || is("MERGE") || is("SELECT") || is("COPY")) {
        result.RowsAffected = TryParseDecimal<std::int64_t>(tag).value_or(0);
    }
    return result;
}

ProtocolState::ProtocolState() = default;
ProtocolState::~ProtocolState() = default;

void ProtocolState::Open(TPgSQLLogin::Result login) {
    net_ = std::move(login.Stream);
    forkMark_ = ForkMark();
    transactionStatus_ = login.TransactionStatus;
    StartAnew();
    sentCloses_ = 0;
    notices_ = std::move(login.Notices);
    broken_ = false;
    if (OnParameterStatus) {
        for (const auto& [name, value] : net_.Parameters.GetAll()) OnParameterStatus(name, value);
    }
    DeliverNotices();
}

void ProtocolState::Close() noexcept {
    broken_ = true;
    user_ = nullptr;
    SettleStarted();
    // Follows the settling, which may still bring a COMMIT; what is undecided by now counts as not
    // committed.
    DecideFate(false);
    use_ = nullptr;
    net_.SetVio(nullptr);
}

void ProtocolState::StartAnew() {
    SettleStarted();
    closeLater_.clear();
    use_ = std::make_shared<char>();
}

// Unlike Close, this leaves the user and the fate of the transaction as they are.
void ProtocolState::Break() noexcept {
    broken_ = true;
    const Farewell farewell;
    if (net_.Vio()) net_.Vio()->Close();
}

void ProtocolState::CheckUsable() {
    // Goes before the checks, because settling can itself find the connection broken.
    SettleStarted();
    if (broken_ && lastWords_) throw EPgError(*lastWords_);
    if (broken_ || forkMark_.Inherited()) throw EPgError(TPgSeverity::sFatal, ConnectionIsLost);
    if (user_) throw InvalidOperationException("The connection is busy with another request");
}

void ProtocolState::Take(const PgRequest& request) {
    CheckUsable();
    // Otherwise WhyLost could blame a failure of this request on words left from an earlier one.
    lastWords_.reset();
    user_ = &request;
}

void ProtocolState::Release(const PgRequest& request) {
    if (user_ && user_ != &request) return;
    // Cleared before the notices go out, so that a listener can start a request of its own.
    user_ = nullptr;
    DeliverNotices();
}

// Only a pointer is kept, so the request must live until it is taken back or settled. The overload
// below keeps it alive in leftBehind_.
void ProtocolState::LeaveStarted(PgRequest& request) {
    user_ = nullptr;
    started_ = &request;
}

bool ProtocolState::TakeStarted(const PgRequest& request) {
    if (started_ != &request) return false;
    started_ = nullptr;
    user_ = &request;
    return true;
}

void ProtocolState::LeaveStarted(std::unique_ptr<PgRequest> request) {
    leftBehind_ = std::move(request);
    LeaveStarted(*leftBehind_);
}

void ProtocolState::UndoLater() { leftBehind_->Query("ROLLBACK"); }

// TakeStarted empties started_ first, so a call that comes back here during Settle returns at
// once.
void ProtocolState::SettleStarted() {
    auto* request = started_;
    if (!request || !TakeStarted(*request)) return;
    request->Settle();
    user_ = nullptr;
    leftBehind_.reset();
}

char ProtocolState::TransactionStatus() {
    SettleStarted();
    return transactionStatus_;
}

std::shared_ptr<const TransactionFate> ProtocolState::WatchTransaction() {
    if (TransactionStatus() != 'I' && !fate_) fate_ = std::make_shared<TransactionFate>();
    return fate_;
}

// The first decision stands: after a COMMIT tag has decided true, the status 'I' that follows
// finds fate_ empty.
void ProtocolState::DecideFate(bool isCommitted) {
    const auto fate = std::exchange(fate_, nullptr);
    if (!fate) return;
    fate->IsOpen = false;
    fate->IsCommitted = isCommitted;
}

void ProtocolState::SetTransactionStatus(char status) {
    transactionStatus_ = status;
    if (status != 'I') return;
    ++transactions_;
    DecideFate(false);  // unless it was committed
    // What is undone now, or seen by others, counts once more.
    changes_ += std::exchange(hasOpenChanges_, false);
}

void ProtocolState::CommandDone(const CommandTag& tag, bool keepsMeaning) {
    constexpr std::string_view harmless[] = {
        "SELECT", "INSERT", "UPDATE", "DELETE", "MERGE",    "COPY", "FETCH", "MOVE",      "CLOSE",   "BEGIN",   "START",
        "COMMIT", "SHOW",   "NOTIFY", "LISTEN", "UNLISTEN", "LOCK", "CALL",  "SAVEPOINT", "RELEASE", "DECLARE", "TRUNCATE"};
    // The server's tag counts, not the text of the query: COMMIT in a failed transaction is
    // answered with ROLLBACK.
    if (tag.CommandName == "COMMIT") DecideFate(true);
    const bool isRollback = tag.CommandName == "ROLLBACK";  // of all or a part
    const bool sets = isRollback || tag.CommandName == "SET" || tag.CommandName == "DISCARD";
    if (sets && keepsMeaning) return;
    transactions_ += isRollback;
    if (isRollback && fate_) ++fate_->Undone;
    // With open changes and changes_ at 4, this makes 5, and the later status 'I' makes 6. The
    // flag stays set, since a rollback to a savepoint leaves the transaction open.
    if (isRollback) return void(changes_ += hasOpenChanges_);
    if (std::ranges::find(harmless, tag.CommandName) == std::end(harmless)) MeaningChanged();
}

void ProtocolState::CloseLater(std::string name) {
    if (!IsRedshift) closeLater_.push_back(std::move(name));
}

void ProtocolState::ClosePortalLater(const std::string& name) {
    // The kind stands in front of the name, as a Close message wants it: portal c1 is queued as
    // "Pc1".
    CloseLater('P' + name);
    // The name then stays queued, as a Close sent now would get between the messages of that
    // request.
    if (broken_ || forkMark_.Inherited() || user_ || started_) return;
    try {
        net_.Out().Clear();
        // Each Close gets its own Sync, so an error in one does not make the server skip the next.
        // The answers are not awaited; sentCloses_ counts them.
        for (const auto& item : std::exchange(closeLater_, {})) {
            {
                auto message = net_.Message('C');
                net_.WriteString(item);
            }
            { auto message = net_.Message('S'); }
            ++sentCloses_;
        }
        net_.Flush();
    } catch (const std::exception&) {
        Break();  // the next request tells
    }
}

// For whoever reads without a request.
void ProtocolState::ReadSentCloses() {
    if (sentCloses_ == 0) return;
    PgRequest(*this).Run();
}

void ProtocolState::CloseDone() {
    if (!closeLater_.empty()) closeLater_.pop_front();  // else they were forgotten meanwhile
}

// What comes unasked

bool ProtocolState::HandleUnasked(const ServerMessage& message) {
    WireReader body(message.Body);
    switch (message.Code) {
        case 'S': {
            // Separate declarators are read in order; as arguments of one call, name and value
            // could be swapped.
            const std::string name(body.ReadCString()), value(body.ReadCString());
            if (!EqualsNoCase(name, "application_name")) MeaningChanged();
            SetParameterStatus(name, value);
            return true;
        }
        case 'A': {
            const auto processId = body.ReadInt32();
            const auto channel = Decode(body.ReadCString()), payload = Decode(body.ReadCString());
            TellListener(OnNotification, channel, processId, payload);
            return true;
        }
        case 'N':
            ReadNotice(ReadErrorResponse(message, TextEncoding()));
            return true;
        default:
            return false;
    }
}

void ProtocolState::ReadNotice(EPgError notice) {
    const bool isShutdown = notice.ErrorCode == "57P01" || notice.ErrorCode == "57P02";  // an immediate one, or a crash
    if (isShutdown || notice.Severity == TPgSeverity::sFatal) {
        // Kept even without a listener, for CheckUsable and WhyLost to report instead of a bare
        // loss of the connection.
        lastWords_ = notice;
        lastWords_->Severity = TPgSeverity::sFatal;
    }
    if (!OnNotice) return;
    notices_.push_back(std::move(notice));
    if (ImmediateNotices) TellListener(OnNotice, std::exchange(notices_, {}));
}

std::exception_ptr ProtocolState::WhyLost(std::exception_ptr failure) const {
    return lastWords_ ? std::make_exception_ptr(*lastWords_) : failure;
}

void ProtocolState::SetParameterStatus(const std::string& name, const std::string& value) {
    // Stored first, so that the listener already finds the new value.
    net_.Parameters.Set(name, value);
    TellListener(OnParameterStatus, name, value);
}

// In the middle of an answer, which must be read to its end whatever the listener raises.
template <class Listener, class... Args> void ProtocolState::TellListener(const Listener& listener, const Args&... args) {
    try {
        if (listener) listener(args...);
    } catch (...) {
        // Only the first failure is kept.
        if (!listenerFailure_) listenerFailure_ = std::current_exception();
    }
}

void ProtocolState::DeliverNotices() {
    // Emptied before the call, so a listener that throws or comes back here does not get the same
    // notices twice. Its exception reaches the caller, unlike in TellListener.
    const auto notices = std::exchange(notices_, {});
    if (!notices.empty() && OnNotice) OnNotice(notices);
}
