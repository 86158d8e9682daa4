#include <algorithm>

#include "pg/session/Connection.h"

// Sessions that stand beside another one, or are shared. Only programs in C++ are linked with this.

void TPgSQLConnection::StandBeside(const TPgSQLConnection& first) {
    TakeSettings(first);
    OnError = nullptr;
    const auto plan = first.GetLoginPlan();
    if (!plan) return;
    Settings = plan->Settings;
    Handlers = plan->Handlers;
    // These lead nowhere else.
    Settings.ApplicationName = first.Settings.ApplicationName;
    Settings.Timeout = first.Settings.Timeout;
}

std::shared_ptr<TPgSQLConnection> TPgSQLConnection::GetSecond() {
    const auto isFree = [](const auto& other) { return other.use_count() == 1; };
    const auto found = std::ranges::find_if(others_, isFree);
    if (found != others_.end()) return *found;
    const auto& other = others_.emplace_back(std::make_shared<TPgSQLConnection>(nullptr));
    other->StandBeside(*this);
    return other;
}

void TPgSQLConnection::AssignConnect(TPgSQLConnection& source) {
    if (&source == this) return;
    Disconnect();
    TakeSettings(source);
    source.GetProtocol();  // raises when there is nothing to share
    source.TellErrors([&] { source.transaction_.SendBegin(); });
    session_ = source.session_;
    ForgetServer();
    cancelTarget_ = source.cancelTarget_.load();
    plan_ = source.plan_.load();
    use_ = source.use_;
    connected_ = true;
    transaction_.AssignConnect();
}
