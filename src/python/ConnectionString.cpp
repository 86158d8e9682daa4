#include "python/ConnectionString.h"

#include <algorithm>

#include "pg/session/ConnectionKeys.h"

namespace {

using enum ConnectionKeyType;
constexpr auto low = TConnectionStringParamPriority::ppLow;

constexpr std::string_view timeKinds[] = {"tkLocal", "tkUTC"};

constexpr TConnectionStringParam keys[] = {
    {.Name = "DisablePooling",
     .Synonyms = {"disable_pooling"},
     .Id = PythonProp::prDisablePooling,
     .Type = Boolean,
     .Default = "False",
     .Priority = low},
    {.Name = "PoolId", .Synonyms = {"pool_id"}, .Id = PythonProp::prPoolId, .Type = Integer, .Default = "0", .Priority = low},
    {.Name = "Autocommit", .Id = PythonProp::prAutocommit, .Type = Boolean, .Default = "True"},
    {.Name = "TimeKind",
     .Id = Prop::prTimeKind,
     .Type = Enumeration,
     .Default = "tkLocal",
     .Members = timeKinds,
     .MemberPrefix = "tk"},
};

// Programs that serve several drivers pass these along even when they have nothing to say.
bool IsIgnoredPair(std::string_view name, std::string_view value) {
    constexpr std::string_view names[] = {"DSN", "HOST", "PORT", "USER", "PASSWORD", "DATABASE"};
    return value.empty() && std::ranges::any_of(names, [name](std::string_view known) { return EqualsNoCase(known, name); });
}

}  // namespace

TConnectionStringBuilder NewConnectionStringBuilder(std::function<Variant(Prop)> get,
                                                    std::function<void(Prop, const Variant&)> set) {
    TConnectionStringBuilder builder({keys, TransportConnectionKeys, PgConnectionKeys}, std::move(get), std::move(set));
    builder.ProcessUnknownParam = IsIgnoredPair;
    return builder;
}
