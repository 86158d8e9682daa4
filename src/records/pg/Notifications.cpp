/*
 * Receives server notifications on a second session and hands them to alerters. Start registers an
 * alerter under its channels and sends LISTEN where a channel is new; arriving notifications are
 * queued in pending_, and DispatchPending takes them out and calls the handlers. The multimap
 * events_ ties this together: it decides what to listen to, whom to tell and when the session can
 * close.
 */
#include "records/pg/Notifications.h"

#include <algorithm>

#include "pg/protocol/TextQuery.h"
#include "pg/statement/Command.h"
#include "runtime/OnFailure.h"
#include "sql/PgDialect.h"

namespace {

// SendEvent and Start must come to the same name.
std::string GetChannel(std::string_view name) { return PgSQLInfo.NormalizeName(name, false, true); }

}  // namespace

// Only queues, so handlers run from DispatchPending and not while the protocol is still reading.
TPgSQLNotificationsHandler::TPgSQLNotificationsHandler(TPgSQLConnection& owner) : owner_(owner) {
    session_.OnNotification = [this](const std::string& channel, std::int32_t processId, const std::string& payload) {
        pending_.push_back({processId, channel, payload});
    };
}

// Another session with equal settings is no reason to miss events.
bool TPgSQLNotificationsHandler::HasOwnerMoved() const {
    const auto plan = owner_.GetLoginPlan();
    return plan && !(ownersPlan_ && *plan == *ownersPlan_);
}

// Does nothing while the session is usable and still fits the owner. Otherwise it connects anew
// and repeats LISTEN, which the server forgets with the old session.
void TPgSQLNotificationsHandler::OpenSession() {
    if (session_.GetConnected() && !session_.GetProtocol().IsBroken() && !HasOwnerMoved()) return;
    session_.Disconnect();
    {
        // Plan and settings are taken under one lock, so that they belong to the same state of the
        // owner.
        const std::lock_guard lock(owner_.Mutex);
        ownersPlan_ = owner_.GetLoginPlan();
        session_.StandBeside(owner_);
    }
    session_.Connect();
    if (!ownersPlan_) ownersPlan_ = session_.GetLoginPlan();  // the owner will be opened with the same
    // Jumps from channel to channel: three alerters on one channel need a single LISTEN.
    for (auto event = events_.begin(); event != events_.end(); event = events_.upper_bound(event->first)) {
        Run("LISTEN ", event->first);
    }
}

void TPgSQLNotificationsHandler::Run(std::string_view command, std::string_view channel) {
    QueryText(session_.GetProtocol(), std::string(command) + PgSQLInfo.Quote(channel));
}

// The server cuts long names. Only it knows where: it counts the bytes that they have in its own encoding.
std::string TPgSQLNotificationsHandler::GetServerChannel(std::string_view name) {
    constexpr std::size_t longest = 63;
    auto channel = GetChannel(name);
    if (channel.size() <= longest) return channel;
    return AskForValue(session_.GetProtocol(), "SELECT " + PgSQLInfo.QuoteStr(channel) + "::pg_catalog.name");
}

void TPgSQLNotificationsHandler::RegisterEvents(const std::vector<std::string>& names, TPgSQLAlerter& alerter) {
    // A failure halfway removes the names registered so far, so an alerter is registered
    // completely or not at all.
    const OnFailure undo([&] { UnregisterEvents(alerter); });
    if (!names.empty()) OpenSession();
    for (const auto& name : names) {
        const auto channel = GetServerChannel(name);
        // LISTEN comes before the entry: if it fails, no entry remains that would keep the next
        // alerter from sending it.
        if (!events_.contains(channel)) Run("LISTEN ", channel);
        events_.emplace(channel, &alerter);
    }
}

void TPgSQLNotificationsHandler::UnregisterEvents(const TPgSQLAlerter& alerter) {
    std::vector<std::string> channels;
    std::erase_if(events_, [&](const auto& event) {
        if (event.second == &alerter) channels.push_back(event.first);
        return event.second == &alerter;
    });
    if (events_.empty()) return session_.Disconnect();
    try {
        for (const auto& channel : channels) {
            // Other alerters may still use the channel; only the last one to leave ends it.
            if (!events_.contains(channel)) Run("UNLISTEN ", channel);
        }
    } catch (const EPgError&) {
        // The session is lost: the next DispatchPending says so.
    }
}

bool TPgSQLNotificationsHandler::DispatchPending(int milliseconds) {
    if (!events_.empty() && (HasOwnerMoved() || !session_.GetConnected())) OpenSession();
    // Waits only when the queue is empty, so events already here are not held up.
    if (pending_.empty() && !events_.empty()) session_.GetProtocol().Listen(milliseconds);
    if (pending_.empty()) return false;
    while (!pending_.empty()) {
        // Taken out before the call, so an event whose handler raises is not delivered again.
        const auto notification = std::move(pending_.front());
        pending_.pop_front();
        Dispatch(notification);
    }
    return true;
}

// The alerters may stop each other meanwhile. When one raises, the others hear of the event all the same.
void TPgSQLNotificationsHandler::Dispatch(const TPgSQLNotification& notification) {
    const auto& [processId, channel, payload] = notification;
    // Copied first, because handlers may change events_ and invalidate its iterators.
    std::vector<TPgSQLAlerter*> alerters;
    const auto [first, last] = events_.equal_range(channel);
    std::transform(first, last, std::back_inserter(alerters), [](const auto& event) { return event.second; });
    const auto isActive = [&](const auto* alerter) {
        return std::ranges::any_of(events_, [&](const auto& event) { return event.second == alerter; });
    };
    std::exception_ptr failure;
    const auto tell = [&](const auto* alerter, const auto& handler, const auto&... event) {
        try {
            // isActive compares only the pointer and must come first: an alerter destroyed by an
            // earlier handler has left events_ and must not be touched.
            if (isActive(alerter) && alerter->*handler) (alerter->*handler)(event...);
        } catch (...) {
            if (!failure) failure = std::current_exception();
        }
    };
    for (const auto* alerter : alerters) {
        tell(alerter, &TPgSQLAlerter::OnEvent, channel, payload);
        tell(alerter, &TPgSQLAlerter::OnEventExtra, channel, processId, payload);
    }
    if (failure) std::rethrow_exception(failure);
}

// Stopping also removes the pointers to this object from events_.
TPgSQLAlerter::~TPgSQLAlerter() {
    try {
        Stop();
    } catch (const std::exception&) {
        // The alerter hears nothing more anyway.
    }
}

void TPgSQLAlerter::SendEvent(std::string_view name, std::string_view message) {
    auto sql = "NOTIFY " + PgSQLInfo.Quote(GetChannel(name));
    // Servers before 9.0 know no payload, so there the message is dropped.
    if (handler_.owner_.VersionIsEqualOrHigher(9, 0)) sql += ", " + PgSQLInfo.QuoteStr(message);
    TPgSQLCommand command(handler_.owner_);
    command.SetSQL(sql);
    command.Execute();
}

void TPgSQLAlerter::Start() {
    if (active_) return;
    handler_.RegisterEvents(EventNames, *this);
    // Set only after success, so a failed Start can be repeated.
    active_ = true;
}

void TPgSQLAlerter::Stop() {
    if (!active_) return;
    active_ = false;
    handler_.UnregisterEvents(*this);
}
