#pragma once

#include <string>
#include <string_view>

// The text of a question that the driver itself asks, with operators that are the server's own whatever the search path says.
// Who may create functions in a schema of the path could put others in their place, and everybody's sessions would run them.
//
// An operator has a blank on both sides. The rest of the text must leave nothing to the path either: functions, types and tables
// have "pg_catalog." in front, words that hide an operator, such as IN, LIKE or CASE x WHEN, have no place there, and two
// operators have brackets, since all of them bind equally when they are written out. QuestionTest sets traps for all questions.
std::string QualifyQuestion(std::string_view question);
