#pragma once

#include <map>
#include <string>
#include <tuple>

struct SqlLexem;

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
    // A SELECT may itself come again within another one. The first stands for all of them.
    const SqlLexem* FindFirst(const SqlLexem* query);

    std::map<const SqlLexem*, const SqlLexem*> firsts_;
    std::map<std::pair<const SqlLexem*, std::string>, const SqlLexem*> selects_;  // by the one around them and their words
    std::map<const SqlLexem*, int> alone_;                                        // so many markers of a SELECT stand alone
    std::map<std::tuple<int, const SqlLexem*, std::string>, int> numbers_;        // by parameter, SELECT and expression
};
