#pragma once

#include <string_view>

// What an SQL text tells about keeping its plan on the server. In doubt the answer is true.

// A quoted constant may say "now" or "today": the server replaces that when it parses the text, not when it runs it.
bool NamesTheMoment(std::string_view sql);

// The text may call a function of the user's own, and that may do anything: even drop a table and create another in its place.
bool CallsFunctions(std::string_view sql);
