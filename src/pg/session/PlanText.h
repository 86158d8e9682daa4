#pragma once

#include <string>

// A quoted constant may say "now" or "today": the server replaces that when it parses the text, not when it runs it. So the plan
// of such a text must not be kept. In doubt the answer is true.
bool NamesTheMoment(std::string_view sql);

// SET of something that no name depends on: a time limit, or a setting of the program's own, such as my.tenant.
bool SetsNoNames(std::string_view sql);

// Whether the statement may call set_config, which does what SET does. In doubt the answer is true here, too.
bool CallsSetConfig(const std::string& sql);
