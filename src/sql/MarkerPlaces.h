#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>

#include "sql/SqlLexems.h"

// Where a marker stands, which decides about the type of its value.
enum class MarkerPlace : std::uint8_t {
    Column,      // it fills one: SET a = :a, VALUES (:a), INSERT INTO t SELECT :a
    Cast,        // :a::date
    Compared,    // with something that has a type: a = :a, a IN (:a), a BETWEEN :a AND :b
    Anything,    // any type is right there, and the server finds none: :a IS NULL, concat(:a)
    Alone,       // nothing else tells a type: SELECT :a, FROM (VALUES (:a)) v, 1 + :a / 100, CASE WHEN a THEN :a END, :a::bit(4)
    Operand,     // a + :a, a || :a
    Argument,    // f(:a), :a AT TIME ZONE, date_trunc('month', a) = :a, which is reckoned in the server's zone
    Moment,      // the same where a text can only be a moment: date_trunc('month', :a), extract(dow FROM :a)
    Expression,  // any other part of one: coalesce(a, :a), :a = :b, a @> :a, tsrange(:a, :b)
};

struct SqlPlace {
    MarkerPlace Kind = MarkerPlace::Expression;
    bool IsExact = false;       // no float8 is taken there: a % :a, round(a * :a, 2), mod(a, :a)
    bool IsInSum = false;       // which is compared, stored or cast as a whole, or a factor: a < :a + 7, a * (1 + :a)
    bool IsDifference = false;  // perhaps of two moments: :a - b, b - :a
    bool IsJoined = false;      // a || :a, which may be arrays
    bool IsOpen = false;        // it is calculated with or chosen, and nothing there tells its type: :a - :b, coalesce(:a, 0)
    bool IsBesideConstants = false;  // nothing but whole numbers and intervals is in its sum
    bool IsBesideNumber = false;     // compared with one: :a > 0
    bool IsBesideText = false;       // without a type: a < :a + '1 month'
    bool IsBesideHours = false;      // or minutes, but no days or months: a < :a + interval '2 hours'
    bool IsLikeColumn = false;       // the sum is compared with a column: a < :a + b
    bool IsLikeValue = false;        // meant as if it stood beside a column: a < coalesce(:a, :b), and each bound
    bool IsBound = false;            // of a period or range: (a, b) OVERLAPS (:a, coalesce(:b, 'infinity')), tstzrange(:a, :b)
    bool IsRepeated = false;         // other markers have its name
    std::size_t Clearest = 0;        // of an open one: which place of its name tells the type first. Its own when none does
};

// It follows from what stands directly beside the marker, and else from the bracket or the clause in which it stands.
SqlPlace FindPlace(const SqlLexem& marker);

// The name that is nearest to a marker in its expression, or else beside that. It does not matter how the expression is written:
// (e."seats") % :v is seats % (:v).
std::string FindNeighbour(const SqlLexem& marker);

// The first lexeme of a sum, and what stands behind it.
using SqlSum = std::pair<const SqlLexem*, const SqlLexem*>;

// The sum in which the $ of a marker $1 stands. ofChoice: or the one around the choice of which that is an item, as in
// coalesce(:a, :b + c).
SqlSum FindSum(const SqlLexem& marker, bool ofChoice);

// The word that began the clause around a lexeme, such as GROUP, whatever brackets and CASE are in between.
const SqlLexem& FindClause(const SqlLexem& lexem);
