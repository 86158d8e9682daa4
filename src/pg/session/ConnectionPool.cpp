#include "pg/session/ConnectionPool.h"

#include <fmt/printf.h>

#include "runtime/TimeLimit.h"

// Names of users, servers and databases count without case: they share a pool, but no session.
bool TPgConnectionParameters::SharesPool(const PgLoginPlan& other) const {
    constexpr std::string PgSettings::*names[] = {&PgSettings::Username, &PgSettings::Host, &PgSettings::Database};
    const PgLoginPlan& own = *this;
    if (other == own) return true;
    PgLoginPlan renamed = other;
    for (const auto name : names) {
        if (!EqualsNoCase(renamed.Settings.*name, Settings.*name)) return false;
        renamed.Settings.*name = Settings.*name;
    }
    return renamed == own;
}

bool TPgConnectionParameters::IsLogin(const PgLoginPlan& plan) const {
    return plan.Settings.Username == Settings.Username && plan.Settings.Database == Settings.Database && SharesPool(plan);
}

bool TPgConnectionParameters::Equals(const TPgConnectionParameters& other) const {
    const TVkConnectionParameters &pool = *this, &otherPool = other;
    return pool == otherPool && SharesPool(other);
}

std::string TPgConnectionParameters::AsString() const {
    return fmt::sprintf("Username=%s\rServer=%s\rPort=%d\rDatabase=%s\r", Settings.Username, Settings.Host, Settings.Port,
                        Settings.Database) +
           fmt::sprintf("PoolId=%d\rMinPoolSize=%d\rMaxPoolSize=%d\rConnectionLifeTime=%d\rValidate=%s\r", PoolId, MinPoolSize,
                        MaxPoolSize, ConnectionLifeTime, Validate ? "True" : "False");
}

// Neither an open transaction nor SET ROLE, a temporary table or a lock may reach the next user, and no session that he could not
// have opened. With Overflow the programs open the sessions, and GetConnection has a look at them.
void TPgConnectionParameters::Reset(TPgSQLConnection& connection) const {
    if (connection.SharesSession()) throw Exception("Another connection uses the session, too");
    const auto plan = connection.GetLoginPlan();
    if (!plan || !(Overflow || SharesPool(*plan))) throw Exception("The session was opened in another way");
    connection.ForgetUser();
    if (connection.IsResetting()) return;  // nobody has used it

    const TimeLimit limit(Deadline(5000));  // for an answer that is still on its way: the program waits for this
    connection.ResetSession();
}
