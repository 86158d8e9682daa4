#pragma once

#include <string_view>

// A quoted constant may say "now" or "today": the server replaces that when it parses the text, not when it runs it. So the plan
// of such a text must not be kept. In doubt the answer is true.
bool NamesTheMoment(std::string_view sql, bool hasEscapes);

// Whether the statement is a SET that changes the meaning of no text, such as one for a time limit, or for a variable that only
// the program's own functions read. In doubt the answer is false.
bool SetsNoMeaning(std::string_view sql);

// Whether the statement calls no functions but some of the server's own that everyone knows. Those that people write may do
// anything, such as change settings and tables, or read what they claim not to. In doubt the answer is false. But what is called
// without a bracket, or bears one of those names, is as hidden as what a trigger does.
bool CallsOnlyKnownFunctions(std::string_view sql, bool hasEscapes);

// Whether the statement may call set_config, which does what SET does. In doubt the answer is true.
bool CallsSetConfig(std::string_view sql);

// Whether the statement may decide how many digits floats have.
bool SetsFloatDigits(std::string_view sql);
