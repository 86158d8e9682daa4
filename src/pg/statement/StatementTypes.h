#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "access/Params.h"
#include "pg/protocol/Request.h"
#include "pg/session/KnownStatements.h"
#include "sql/ParsedSql.h"

class TPgSQLConnection;

// Chooses the types in which the parameters of a statement are declared, and the formats of its values and columns. What it is
// made of must outlive it.
//
// The server infers a parameter's type from the text, and would narrow some values to it: such a value is declared with a type of
// its own. How much else is declared depends on how sure the inferred types are. They are when the server was asked just now;
// what is known from an earlier run may have changed; and of a new text nothing is known.
class StatementTypes {
public:
    StatementTypes(const ParsedSql& sql, const TParamDescs& params, TPgSQLConnection& connection);

    // What the server has said, as it will be remembered.
    KnownStatement Learn(const StatementDescription& description, std::vector<std::uint32_t> declaredTypes = {}) const;

    // Of a new text, whose columns come back as texts. Some servers must be asked about it all the same.
    KnownStatement GetUnknown() const;
    bool CanBeNew() const;

    // Whether the server need not be asked first: the values of these items are right, or refused before anything has run.
    bool CanGoUnasked(const KnownStatement& known, int item, int items) const;
    bool MayBeRefused(int item) const;  // while no type is known, although they are right in another form

    std::vector<std::uint32_t> GetOwnTypes(const KnownStatement& known, int item) const;  // empty for most values
    // With those of the numbers that are compared: beside a column of other numbers by now, the server would take them for one of
    // those, and refuse 2.5 or 100000.
    std::vector<std::uint32_t> GetLastingTypes(const KnownStatement& known, int item) const;

    std::span<const std::int16_t> GetResultFormats(const KnownStatement& known, bool isSure) const;

private:
    bool ReadsTexts(const KnownStatement& known) const;
    bool AreTextsExact() const;
    const Variant& GetValue(std::size_t param, int item) const { return params_[sql_.Bound[param]].GetItemValue(item); }

    const ParsedSql& sql_;
    const TParamDescs& params_;
    TPgSQLConnection& connection_;
    const bool isStored_;  // the values may go into columns
};
