/*
 * Names the keys that connect() knows beyond those of PostgreSQL, and makes the one builder that
 * reads and writes its connection strings from both lists.
 */
#include "python/ConnectionString.h"

#include <algorithm>

#include "pg/session/ConnectionKeys.h"
#include "runtime/Sync.h"

namespace {

constexpr TConnectionStringParam MakeTimeKind() {
    auto key = ConnectionKey<&PythonSettings::TimeKind>("TimeKind");
    key.MemberPrefix = "tk";
    return key;
}

constexpr TConnectionStringParam keys[] = {
    ConnectionKey<&PythonSettings::Autocommit>("Autocommit"),
    MakeTimeKind(),
    ConnectionKey<&PythonSettings::DisablePooling>("DisablePooling", {"disable_pooling"}),
    ConnectionKey<&PythonSettings::PoolId>("PoolId", {"pool_id"}),
};

// Programs that serve several drivers pass these along even when they have nothing to say.
bool IsIgnoredPair(std::string_view name, std::string_view value) {
    constexpr std::string_view names[] = {"DSN", "HOST", "PORT", "USER", "PASSWORD", "DATABASE"};
    // An empty `HOST=` or `dsn=` is passed over, whatever its case; `HOST=db1` has a value and is
    // not.
    return value.empty() && std::ranges::any_of(names, [name](std::string_view known) { return EqualsNoCase(known, name); });
}

}  // namespace

const TConnectionStringBuilder& GetConnectionStringBuilder() {
    static std::atomic<const TConnectionStringBuilder*> builder;
    // Shared by all callers, so the text that FindSessionPool() writes has the same keys that are
    // read.
    return MakeOnce(builder, [] {
        return std::unique_ptr<const TConnectionStringBuilder>(
            new TConnectionStringBuilder({keys, PgConnectionKeys}, IsIgnoredPair));
    });
}
