#pragma once

#include <string>
#include <vector>

#include "access/Command.h"
#include "records/RecordSet.h"

// A statement that was made from a query or its records, with the values of its markers.
struct TGeneratedSql {
    std::string Text;  // empty when there is nothing to do
    std::vector<TParamDesc> Params;
    bool SkipsParsing = false;  // as its query: the markers are $1, $2...
    std::string Returning;      // the end of it, which SetTo adds unless the program has written such a clause of its own

    // A marker for one more value. It gets the wanted name, or one like it.
    std::string AddMarker(std::string name, Variant value);
    std::string AddFreeMarker(std::string name, Variant value);  // the same for a name that nobody else has
    // Makes the command ready to run the statement.
    void SetTo(TVkCommand& command) const;
};

std::string GetMarkerName(const TFieldDesc& field);

// A query whose rows other statements read as they would read a table. Its joins, groups, limits and window functions still see
// all its rows: conditions pick from the result.
class TSubquery {
public:
    // The query of the command, with its present values. Raises "Only SELECT statement is allowed".
    TSubquery(const TVkCommand& command, const TSQLInfo& info);

    // SELECT some AS "Name" FROM (query). The fields are those of the query.
    TGeneratedSql Select(const TFieldDescs& fields, const TFieldList& some) const;
    // All columns and no row: the server describes them.
    TGeneratedSql SelectNothing() const { return With("SELECT * FROM (\n" + query_.Text + "\n) AS query WHERE false"); }
    // Another text with the values of the query.
    TGeneratedSql With(std::string text) const { return {std::move(text), query_.Params, query_.SkipsParsing}; }
    // What conditions and ORDER BY call the column of a field: no two are equal, whatever the query calls them.
    static std::string GetColumnName(const TFieldDesc& field) { return "_" + std::to_string(field.FieldNo - 1); }

    const TGeneratedSql& GetQuery() const { return query_; }

private:
    const TSQLInfo& info_;
    TGeneratedSql query_;
};
