#pragma once

struct SqlLexem;

// Whether a marker stands beside a column, whose type its value takes then:
//
//   at = :v    :v < t.at    "at" IN (:v, :w)    at BETWEEN :v AND :w    :v::date      it is compared with one, or has a type
//   INSERT ... VALUES (:v)    INSERT ... SELECT :v    UPDATE ... SET at = :v          it is put into one
//   :v IS NULL    concat(:v)                                                          nothing tells its type
//
// The marker stands there alone, perhaps in brackets. Anywhere else there is no column: at < :v + 1, f(:v), f(at) = :v.
enum class MarkerPlace { Elsewhere, Compared, Stored, Untyped };

MarkerPlace FindPlace(const SqlLexem& marker);
