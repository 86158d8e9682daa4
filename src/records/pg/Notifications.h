#pragma once

#include <deque>
#include <map>

#include "pg/session/Connection.h"
#include "records/Alerter.h"

class TPgSQLAlerter;

struct TPgSQLNotification {
    std::int32_t ProcessId;  // of the session that sent it
    std::string Channel;
    std::string Payload;
};

// Listens for the alerters of a connection, on a session of its own that is open while an alerter is active. When the connection
// has been opened elsewhere, it follows with the next Start or DispatchPending. Behind a pooler that lends sessions for one
// transaction at a time it hears nothing.
//
//     TPgSQLNotificationsHandler handler(connection);
//     TPgSQLAlerter alerter(handler);
//     alerter.EventNames = {"orders"};
//     alerter.OnEvent = [](const std::string& name, const std::string& message) { ... };
//     alerter.Start();
//     while (running) handler.DispatchPending(-1);
//
// Events wait until DispatchPending calls the alerters, on its caller's thread. Alerters may be started and stopped there. One
// thread uses a handler and its alerters; BreakWait may be called from any thread.
class TPgSQLNotificationsHandler {
public:
    explicit TPgSQLNotificationsHandler(TPgSQLConnection& owner);  // must outlive the handler, and the handler its alerters

    // Tells the alerters of the events that have come, waiting up to `milliseconds` for one; below 0 without limit. False when
    // nothing came. Raises when the session is lost: alerters that are started afterwards open a new one. What an alerter raises
    // comes out when all have heard of its event; later ones wait for the next call.
    bool DispatchPending(int milliseconds = 0);
    void BreakWait() { protocol_.StopListening(); }  // the wait under way, or else the next one, ends soon

private:
    friend class TPgSQLAlerter;

    void RegisterEvents(const std::vector<std::string>& names, TPgSQLAlerter& alerter);
    void UnregisterEvents(const TPgSQLAlerter& alerter);
    bool HasOwnerMoved() const;
    void OpenSession();
    void Run(std::string_view command, std::string_view channel);
    void Dispatch(const TPgSQLNotification& notification);
    std::string GetServerChannel(std::string_view name);

    TPgSQLConnection& owner_;
    TPgSQLConnection session_;
    TPgSQLProtocol& protocol_ = session_.GetSession()->Protocol;
    std::shared_ptr<const PgLoginPlan> ownersPlan_;      // when session_ was opened
    std::multimap<std::string, TPgSQLAlerter*> events_;  // by channel, as the server spells it
    std::deque<TPgSQLNotification> pending_;
};

class TPgSQLAlerter final : public TVkAlerter {
public:
    explicit TPgSQLAlerter(TPgSQLNotificationsHandler& handler) : handler_(handler) {}
    ~TPgSQLAlerter() override;

    // Sends on the handler's connection, so that the event leaves when the open transaction is committed.
    void SendEvent(std::string_view name, std::string_view message) override;
    void Start() override;
    void Stop() override;

private:
    TPgSQLNotificationsHandler& handler_;
};
