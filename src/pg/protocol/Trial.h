#pragma once

#include <functional>
#include <string_view>

#include "pg/protocol/Request.h"

// A part of an open transaction that may fail without costing it. No program has a savepoint of this name.
inline constexpr std::string_view BeginTrial = "SAVEPOINT \"a trial of the driver\"";
inline constexpr std::string_view EndTrial = "RELEASE SAVEPOINT \"a trial of the driver\"";
void UndoTrial(SessionState& session);

// Runs a question of the driver's own, which `add` puts into the request. False when the server refuses it: that harms nothing.
bool TryAsking(SessionState& session, ResultHandler& handler, const std::function<void(PgRequest&)>& add);
