#include "access/Connection.h"

#include "access/Command.h"

void TVkConnection::SessionOpened() {
    connectTime_ = std::chrono::steady_clock::now();
    if (IsInherited()) forkMark_ = ForkMark();  // otherwise it is right, and CancelQuery may be reading it
}

void TVkConnection::ExecSQL(std::string_view sql) {
    const auto command = NewCommand();
    command->SetSQL(sql);
    command->Execute();
}

void TVkConnection::DoError(const std::exception& failure, bool canRepeat) {
    if (inProcessError_ || !OnError) return;
    // A failure while reconnecting must not start this again.
    const auto reset = [](bool* flag) { *flag = false; };
    inProcessError_ = true;
    const std::unique_ptr<bool, decltype(reset)> guard(&inProcessError_, reset);

    for (int attempt = 0;; ++attempt) {
        ErrorReaction reaction{.Attempt = attempt, .Retry = attempt > 0};
        OnError(failure, reaction);
        if (!reaction.Retry) {
            if (attempt > 0) TellConnectionLost();
            return;
        }
        if (!Reconnect(attempt == 0)) continue;
        if (reaction.FailOver) throw EFailOver(reaction.AllowRetry && canRepeat);
        return;
    }
}

bool TVkConnection::Reconnect(bool first) {
    try {
        if (first) Disconnect();
        Connect();
        if (OnReconnected) OnReconnected();
        return true;
    } catch (const std::exception&) {
        return false;  // the handler is asked again
    }
}

void TVkConnection::TellConnectionLost() {
    try {
        if (OnConnectionLost) OnConnectionLost();
    } catch (const std::exception&) {
        // The caller raises the failure that came first.
    }
}
