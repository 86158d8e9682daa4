#pragma once

#include <cstdint>
#include <optional>

#include "access/Params.h"
#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "sql/ParsedSql.h"

class TPgSQLConnection;

// Chooses the types in which the parameters of a statement are declared, and the formats of its values and columns. Whatever the
// constructor takes must outlive this object.
//
// What a value means depends on its kind (OwnTypes.h), on its place and on what the server would infer there. Texts and None are
// declared only where the server finds no type for them, takes one tag for an array of them, or reads a number too early, as in
// :v = '' OR a = :v::int, or as a whole one, as in :v > 0 AND a < :v. Where it would refuse a text, another place of the same
// name tells the type: day BETWEEN :v AND :w AND :w - :v < 30. Beside nothing but constants a text is the whole number or date
// that it reads as: a < :v + 7. Any other value may be declared as what it is, an int4, a float8, a date... The MarkerPlace tells
// when:
//
//   Column      SET a = :v, VALUES (:v)     never: the column decides
//   Cast        :v::date                    where the server would round it: a number to an integer, a time stamp to a date
//   Compared    a = :v, a IN (:v)           there, too; a bool or a whole number beyond an int4 always
//   Alone       SELECT :v, 1 + :v           always, and so for Anything: :v IS NULL
//   Operand     a + :v, a || :v             always, but a float may be a numeric, and is one in round(a * :v, 2) and a % :v
//   Argument    f(:v)                       the same, and for a Moment: date_trunc('day', :v)
//   Expression  coalesce(a, :v), a @> :v    unless the inferred type holds the same value
//
// So what is written or compared is of the column's type: 9.99 is exact beside a numeric and a real beside a real, and a moment
// without a zone is our local time. But a comparison rounds nothing: beside an integer 9.99 stays a float8. What is calculated
// with is what it is as a constant in SQL, but for some sums (SumTypes.h).
// TypeFinder goes on from here where the text refuses that.
class StatementTypes {
public:
    StatementTypes(const ParsedSql& sql, const TParamDescs& params, TPgSQLConnection& connection);

    const Variant& GetValue(std::size_t param, int item) const { return params_[sql_.Bound[param]].GetItemValue(item); }
    // Of the values of an item, 0 where they do not matter.
    ParameterTypes GetKinds(int item) const;
    // The types to declare for values of these kinds, 0 for none. inferred: what the server takes the markers for, or nothing as
    // long as nobody has asked. Then only what is sure is declared.
    ParameterTypes Choose(const ParameterTypes& kinds, const ParameterTypes& inferred) const;
    // The declared ones, and those that are chosen now where none was.
    ParameterTypes Complete(ParameterTypes declared, const ParameterTypes& kinds, const ParameterTypes& inferred) const;

    // Notes what the next run must know of the description.
    void Interpret(const StatementDescription& description, KnownStatement& known) const;
    // Not of a new text, nor when its names may mean other tables by now.
    bool IsSure(const KnownStatement& known) const { return known.Changes == changes_; }

    // What stands for a new text, whose columns come back as texts.
    KnownStatement GetUnknown(ParameterTypes kinds) const;

    // The types to declare for the values of these items when the statement is not described first, whatever the columns are by
    // now: the known ones, and some for what a column would read in its own way. Nothing when a value could be taken for another.
    std::optional<ParameterTypes> FindTypesAtOnce(const KnownStatement& known, int item, int end) const;
    bool MayMissTypes() const;  // of strings: f(:v) may be one of many functions
    bool MayRefuseValues(int item) const;

private:
    bool MayBeItem(std::size_t param) const;
    std::uint32_t GetTextKind(std::size_t param, const std::string* text) const;
    std::uint32_t FindElsewhere(std::size_t param, const ParameterTypes& inferred) const;
    bool MustBeAsked(const ParameterTypes& kinds) const;
    bool FitsAtOnce(const KnownStatement& known, std::size_t param, const Variant& value, std::uint32_t& type) const;

    const ParsedSql& sql_;
    const TParamDescs& params_;
    TPgSQLConnection& connection_;
    ProtocolState& protocol_;
    const std::uint64_t changes_;  // of the session, before this run
};
