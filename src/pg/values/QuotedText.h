#pragma once

#include <string>
#include <string_view>

// The texts of arrays, ranges and rows have those of their parts inside: between marks, and in quotes where it takes them.

// Takes the part up to the next mark outside of quotes, and leaves that mark in front.
std::string_view TakePart(std::string_view& text, std::string_view marks);

std::string Unquote(std::string_view part);

// Adds a part, in quotes when it is empty, has blanks or marks, or is the NULL of an array.
void AppendQuoted(std::string& out, std::string_view part, std::string_view marks);
