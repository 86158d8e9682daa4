#pragma once

#include <string>

#include "sql/ParsedSql.h"

// An INSERT of one row can insert a list of rows when ParsedSql::CanRepeatValues. Lists are several times faster than single
// rows.

inline constexpr int MaxParameters = 65535;  // of one statement
inline constexpr int MaxListRows = 100;      // beyond that there is nothing more to gain
inline constexpr int WorthwhileRows = 1000;  // sending fewer rows one by one takes less than to ask whether they may be lists

// VALUES ($1, $2),($3, $4): the markers go on counting from row to row.
std::string RepeatValues(const ParsedSql& insert, int rows);

// The question whether a list does to the table what its rows do one by one. The answer is one row with a boolean, or none.
std::string GetListQuestion(const ParsedSql& insert);
