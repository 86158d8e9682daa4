#pragma once

#include "pg/protocol/MessageStream.h"
#include "pg/values/PgError.h"

// What an ErrorResponse or a NoticeResponse says.
EPgError ReadErrorResponse(const ServerMessage& message, const Encoding& encoding);
