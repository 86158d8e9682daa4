#pragma once

#include <string_view>

#include "pg/protocol/Request.h"

// A part of an open transaction that may fail without costing it. No program has a savepoint of this name.
inline constexpr std::string_view BeginTrial = "SAVEPOINT \"a trial of the driver\"";
inline constexpr std::string_view EndTrial = "RELEASE SAVEPOINT \"a trial of the driver\"";
// Makes the transaction as it was before a request of which nothing has run: the status is that of before. False when it cannot
// be saved.
bool UndoAttempt(ProtocolState& protocol, char status, bool wasTrial);

// Runs a statement, whose columns come in binary form. False when the server refuses it: that harms nothing.
bool TryRunning(ProtocolState& protocol, std::string_view statement, ResultHandler& handler);
// The same for a question of the driver's own, see QualifyQuestion.
bool TryAsking(ProtocolState& protocol, std::string_view question, ResultHandler& handler);

// For questions with one row and one column.
WireReader ReadSingleValue(RowBatch& rows);
