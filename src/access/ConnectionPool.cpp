/*
 * Describes pool parameters as text and tells whether two sets of them are equal, both with the
 * settings of the connection from GetSettings. The text leaves out the password, the connection
 * string, Overflow and the options of the transport, so equal texts don't mean equal parameters.
 */
#include "access/ConnectionPool.h"

#include <fmt/printf.h>

#include <tuple>

#include "runtime/Text.h"

std::string TVkConnectionParameters::AsString() const {
    const TVkConnection& settings = GetSettings();
    return fmt::sprintf("Username=%s\rServer=%s\rPort=%d\rDatabase=%s\r", settings.Username, settings.Server, settings.Port,
                        settings.Database) +
           fmt::sprintf("PoolId=%d\rMinPoolSize=%d\rMaxPoolSize=%d\rConnectionLifeTime=%d\rValidate=%s\r", PoolId, MinPoolSize,
                        MaxPoolSize, ConnectionLifeTime, Validate ? "True" : "False");
}

bool TVkConnectionParameters::HasEqualParameters(const TVkConnectionParameters& other) const {
    const auto pool = [](const TVkConnectionParameters& p) {
        return std::tie(p.PoolId, p.ConnectionString, p.MinPoolSize, p.MaxPoolSize, p.Overflow, p.ConnectionLifeTime, p.Validate);
    };
    // A field that is missing here or in the pool list above doesn't keep two sets apart.
    const auto exact = [](const TVkConnection& c) {
        return std::tie(c.Password, c.Port, c.ConnectionTimeout, c.IPVersion, c.HttpOptions.Enabled, c.HttpOptions,
                        c.ProxyOptions, c.SSLOptions, c.SSHOptions, c.MultipleConnections, c.UuidWithBraces);
    };
    const TVkConnection &a = GetSettings(), &b = other.GetSettings();
    // The names of user, server and database match in any case, the password only exactly.
    return pool(*this) == pool(other) && exact(a) == exact(b) && EqualsNoCase(a.Username, b.Username) &&
           EqualsNoCase(a.Server, b.Server) && EqualsNoCase(a.Database, b.Database);
}
