#pragma once

#include <string>

#include "pg/protocol/SessionState.h"

// A quoted constant may say "now" or "today": the server replaces that when it parses the text, not when it runs it. So the plan
// of such a text must not be kept. In doubt the answer is true.
bool NamesTheMoment(std::string_view sql);

// What a SET sets; Any for every other statement.
SettingKind GetSettingKind(std::string_view sql);

// Whether the statement may call set_config, which does what SET does. In doubt the answer is true here, too.
bool CallsSetConfig(const std::string& sql);
