#pragma once

#include <string>
#include <string_view>

// The text of a question that the driver itself asks, with operators that are the server's own whatever the search path says.
// Who may create functions in a schema of the path could put others in their place, and everybody's sessions would run them.
//
// The rest of the text must leave nothing to the path either. An assertion fails for functions, types and tables without
// "pg_catalog.", and for words that hide an operator, such as IN, LIKE or CASE x WHEN. It also fails where two operators need
// brackets: written in this way, all of them bind equally.
std::string QualifyQuestion(std::string_view question);
