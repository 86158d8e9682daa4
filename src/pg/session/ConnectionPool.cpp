#include "pg/session/ConnectionPool.h"

bool TPgConnectionParameters::Equals(const TPgConnectionParameters& other) const {
    const auto exact = [](const TPgSQLConnection& c) {
        return std::tuple(c.GetProtocolVersion(), c.SSLMode, c.RedshiftMode, c.TypeOptions().UseUnicode,
                          c.TypeOptions().WireCompatibleMode);
    };
    const auto& a = Settings;
    const auto& b = other.Settings;
    return HasEqualParameters(other) && exact(a) == exact(b) && EqualsNoCase(a.GetSchema(), b.GetSchema()) &&
           EqualsNoCase(a.GetCharset(), b.GetCharset()) && EqualsNoCase(a.MessagesCharset, b.MessagesCharset) &&
           EqualsNoCase(a.ApplicationName, b.ApplicationName);
}

// A server that ends a session says so, and that waits in the socket.
bool TPgConnectionParameters::LooksOpen(TPgSQLConnection& connection) const noexcept {
    try {
        connection.GetProtocol().Listen(0);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

// Neither an open transaction nor SET ROLE, a temporary table or a lock may reach the next user.
void TPgConnectionParameters::Reset(TPgSQLConnection& connection) const {
    connection.OnError = nullptr;
    connection.OnReconnected = nullptr;
    connection.OnConnectionLost = nullptr;
    connection.OnNotice = nullptr;
    connection.OnNotification = nullptr;
    connection.MapRules.Clear();
    connection.AutoCommit = true;

    auto& protocol = connection.GetProtocol();
    auto& transaction = connection.GetInternalTransaction();
    if (transaction.GetInTransaction()) transaction.Rollback();
    transaction.IsolationLevel = TVkIsolationLevel::ilReadCommitted;
    transaction.ReadOnly = false;

    if (!Overflow) connection.Assign(Settings);  // otherwise its owner chose them
    protocol.SetTimeout(connection.ConnectionTimeout);
    // Servers of other kinds do not know the command.
    if (protocol.IsRedshift || connection.TypeOptions().WireCompatibleMode) return protocol.SendClosesNow();
    connection.ResetSession();
}

TPgConnectionPoolManager::Lease TPgConnectionPoolManager::GetConnection(
    const std::shared_ptr<const TPgConnectionParameters>& parameters) {
    Lease lease = FindPool(parameters)->Take();
    if (!lease.Connection) lease.Connection = std::make_shared<TPgSQLConnection>();
    lease.Connection->Assign(parameters->Settings);
    lease.Connection->Connect();
    return lease;
}
