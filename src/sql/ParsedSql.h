#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "sql/MarkerPlace.h"
#include "sql/TextFacts.h"

// A place where a value goes into the statement.
struct SqlMarker {
    int Param = 0;          // index into ParsedSql::Params
    int Number = 0;         // n of its "$n". 0 in a dollar block, where the server sees none: the text must have the value itself
    std::size_t Start = 0;  // of the "$n" in ParsedSql::Text
    std::size_t End = 0;    // behind it
    bool HasName = true;    // unlike a "?", which may come again as a :p1. So the first marker of a parameter tells
};

// A statement as the server takes it, and what its text tells about it.
struct ParsedSql : TextFacts {
    std::string Text;                 // every marker is a "$n"
    std::vector<std::string> Params;  // names in order of appearance
    std::vector<SqlMarker> Markers;   // in the order of the text
    std::vector<int> Bound;           // for $1, $2...: the index of its parameter. Markers in dollar blocks take no part
    std::vector<MarkerPlace> Places;  // for $1, $2...
    bool HasDollarMarkers = false;    // some values must be written into the text
    bool HasEscapes = false;          // read as a server with standard_conforming_strings off does
    bool IsCall = false;              // CreateProcCall has made it: each marker has the type of its parameter

    // The row of an INSERT ... VALUES (...) with its brackets, when a list of such rows does what they do one by one. Else 0.
    std::size_t ValuesStart = 0;
    std::size_t ValuesEnd = 0;
    std::string InsertTable;  // the name of its table as the INSERT writes it

    void AddMarker(int param, int number, MarkerPlace place, bool hasName = true);  // at the end of the text

    bool CanRepeatValues() const { return ValuesEnd > 0; }
};

// Where a text has markers. Without values there are none in dollar blocks, for the body of a function may hold a[x :y] or the
// operator ?. A text without any goes to the server as it is.
enum class SqlMarkers { All, NotInBlocks, None };

// Reads a statement with markers :name, :1, :"quoted name" or "?" (named p1, p2...). "\?" is a question mark of the text.
// What does not make sense is left to the server; only a control character outside quotes raises.
//
// With mergeByName markers of one name share a parameter, whatever their letter case. Each has a "$n" of its own, as if the value
// were written there: (:id, :id) may fill two columns of different types. Only where rows are grouped, the same expression has
// the same "$n" everywhere (GroupedMarkers.h).
//
// hasEscapes: a backslash protects the quote behind it in plain 'texts', too.
ParsedSql ParseSql(std::string_view text, bool mergeByName = true, SqlMarkers markers = SqlMarkers::All, bool hasEscapes = false);

// The texts that were read before: programs run the same ones again and again.
class ParsedTexts {
public:
    std::shared_ptr<const ParsedSql> Find(std::string_view text, SqlMarkers markers, bool hasEscapes);  // or reads it

private:
    std::unordered_map<std::string, std::shared_ptr<const ParsedSql>> texts_;
    std::size_t size_ = 0;
};
