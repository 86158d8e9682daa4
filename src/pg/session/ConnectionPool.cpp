#include "pg/session/ConnectionPool.h"

#include <fmt/printf.h>

#include "runtime/TimeLimit.h"

// For the server, Sales is another database than sales.
bool TPgConnectionParameters::IsLogin(const PgSettings& settings) const {
    return settings.Username == Settings.Username && settings.Database == Settings.Database;
}

// Names of users, servers and databases count without case: they share a pool, but no session.
bool TPgConnectionParameters::Equals(const TPgConnectionParameters& other) const {
    if (&other == this) return true;
    const auto fold = [](PgSettings settings) {
        for (auto* name : {&settings.Username, &settings.Host, &settings.Database}) *name = LowerAscii(*name);
        return settings;
    };
    const TVkConnectionParameters& pool = *this;
    return pool == other && Handlers == other.Handlers && (Settings == other.Settings || fold(Settings) == fold(other.Settings));
}

std::string TPgConnectionParameters::AsString() const {
    return fmt::sprintf("Username=%s\rServer=%s\rPort=%d\rDatabase=%s\r", Settings.Username, Settings.Host, Settings.Port,
                        Settings.Database) +
           fmt::sprintf("PoolId=%d\rMinPoolSize=%d\rMaxPoolSize=%d\rConnectionLifeTime=%d\rValidate=%s\r", PoolId, MinPoolSize,
                        MaxPoolSize, ConnectionLifeTime, Validate ? "True" : "False");
}

// Neither an open transaction nor SET ROLE, a temporary table or a lock may reach the next user.
void TPgConnectionParameters::Reset(TPgSQLConnection& connection) const {
    if (connection.SharesSession()) throw Exception("Another connection uses the session, too");
    if (!Overflow && !IsLogin(connection.Settings)) throw Exception("The session is that of another name");
    connection.OnError = nullptr;
    connection.OnReconnected = nullptr;
    connection.OnConnectionLost = nullptr;
    connection.OnNotice = nullptr;
    connection.OnNotification = nullptr;
    connection.MapRules.Clear();
    connection.AutoCommit = true;
    if (connection.IsResetting()) return;  // nobody has used it

    // The program waits for this. A server that takes longer is not worth it.
    const TimeLimit limit(Deadline(5000));
    auto& transaction = connection.GetInternalTransaction();
    if (transaction.GetInTransaction()) transaction.Rollback();
    transaction.IsolationLevel.reset();
    transaction.ReadOnly = false;

    if (!Overflow) connection.Settings = Settings;  // otherwise its owner chose them
    connection.ResetSession();
}
