#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "access/Params.h"
#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "sql/ParsedSql.h"

class TPgSQLConnection;

// Chooses the types in which the parameters of a statement are declared, and the formats of its values and columns. Whatever the
// constructor takes must outlive this object.
//
// The server infers a parameter's type from the text, and would make something else of some values: such a value is declared with
// a type of its own. Where it goes into a column, the column decides. In which form the others are sent depends on how sure the
// inferred types are. Those of a description in the same request are sure, those of an earlier run may have changed, and of a new
// text nothing is known.
class StatementTypes {
public:
    StatementTypes(const ParsedSql& sql, const TParamDescs& params, TPgSQLConnection& connection);

    // What the next run must know of the description.
    KnownStatement Interpret(const StatementDescription& description, std::vector<std::uint32_t> declaredTypes = {}) const;

    // What stands for a new text, whose columns come back as texts, and for one that the server refuses without declared types.
    KnownStatement GetUnknown(std::vector<std::uint32_t> declaredTypes) const;
    KnownStatement GetRefused() const;
    bool CanRunNewAtOnce() const;  // where such texts are exact

    // Whether the session must be asked how it writes money. Plain values for money aside, which have another form.
    bool SpellsMoney(std::span<const std::uint32_t> paramTypes, int item, int items) const;

    // Whether the statement need not be described first: the values of these items are right, or refused before anything has run.
    bool CanRunAtOnce(const KnownStatement& known, int item, int items) const;
    bool MustProveFloats(const KnownStatement& known) const;  // when its columns come as texts, see FloatTexts
    bool MayBeRefused(int item) const;                        // by a type that is not known yet, as 5 is by a boolean

    // Those that are to be declared, since the values are something else than what the server takes them for. Empty for most
    // statements. known: as the server describes the text by itself.
    std::vector<std::uint32_t> GetOwnTypes(const KnownStatement& known, int item) const;

    bool NeedNoTypes(const KnownStatement& known) const;  // GetOwnTypes is empty whatever the values are: they only fill columns

    // Whether the values of these items take other forms for other columns. Numbers that are stored do not.
    bool DependOnColumns(int item, int end) const;

    // Whether declaring them changes no type of another parameter.
    bool HasSameOthers(const KnownStatement& plain, const KnownStatement& declared) const;

    std::span<const std::int16_t> GetResultFormats(const KnownStatement& known, bool isSure) const;

private:
    bool ReadsTexts(const KnownStatement& known) const;
    bool AreTextsExact(bool haveStyles) const;
    bool MayReturnStyles() const;  // as a new text
    MarkerPlace GetPlace(std::size_t param) const {
        return param < sql_.Places.size() ? sql_.Places[param] : isStored_ ? MarkerPlace::Column : MarkerPlace::Expression;
    }
    const Variant& GetValue(std::size_t param, int item) const { return params_[sql_.Bound[param]].GetItemValue(item); }

    const ParsedSql& sql_;
    const TParamDescs& params_;
    TPgSQLConnection& connection_;
    const bool isStored_;  // the values may go into columns
};
