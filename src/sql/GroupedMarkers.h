#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <tuple>
#include <utility>

struct SqlLexem;
using WordRange = std::pair<const SqlLexem*, const SqlLexem*>;  // the first and the last one

// Where rows are grouped, the server looks for expressions that come again, and takes one with another parameter for another one.
// So the markers of one name have the same number when they stand in the same expression of a SELECT:
//
//   SELECT date_trunc(:unit, at), max(seen) > :v, max(due) > :v ... GROUP BY date_trunc(:unit, at)
//                     $1                      $2             $3                         $1
class GroupedMarkers {
public:
    // next: the number of a marker in a new one.
    int FindNumber(int param, const SqlLexem& marker, int next);

private:
    // Of a word: its SELECT, the number of a text there, and which word of that it is. Where the text comes again it is the same.
    using Place = std::tuple<const SqlLexem*, std::ptrdiff_t, int>;

    Place FindPlace(const SqlLexem& word, const SqlLexem* query, const WordRange& around);
    // A SELECT may itself come again within another one. The first stands for all of them.
    const SqlLexem* FindFirst(const SqlLexem* query, int depth = 100);

    std::map<WordRange, std::ptrdiff_t> spelled_;
    std::map<std::string, std::ptrdiff_t> texts_;
    std::map<Place, const SqlLexem*> queries_;
    std::map<std::pair<int, Place>, int> numbers_;  // by parameter
};
