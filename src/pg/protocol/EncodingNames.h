#pragma once

#include <string_view>

class Encoding;

// Between the server's names of client encodings and Windows code pages.
int PgEncodingToCodePage(std::string_view name);  // without regard to case; 0 when unknown

// The encoding behind a server's name for it; nullptr when there is none here that carries the same characters.
const Encoding* FindClientEncoding(std::string_view name);
