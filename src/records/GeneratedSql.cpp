/*
 * Builds statements around a query and hands them to a command together with their values.
 * AddMarker and AddFreeMarker add a value and return the marker to write into the text; SetTo
 * later brings text and values together in the command. TSubquery wraps a SELECT in parentheses
 * and gives its columns names by position, so that outer statements can refer to them.
 */
#include "records/GeneratedSql.h"

#include <algorithm>
#include <cctype>
#include <list>
#include <set>

#include "records/FieldEncryption.h"
#include "runtime/Text.h"

std::string TGeneratedSql::AddMarker(std::string name, Variant value) {
    // Sees `name` by reference, so each longer name is tested again. With two values, a taken id
    // becomes id_3, and if that is taken too, id_3_3.
    const auto isTaken = [&](const TParamDesc& param) { return EqualsNoCase(param.Name, name); };
    while (std::ranges::any_of(Params, isTaken)) name += "_" + std::to_string(Params.size() + 1);
    return AddFreeMarker(std::move(name), std::move(value));
}

std::string TGeneratedSql::AddFreeMarker(std::string name, Variant value) {
    Params.emplace_back(name).SetValue(std::move(value));
    return SkipsParsing ? "$" + std::to_string(Params.size()) : ":" + name;
}

namespace {

bool TakesReturning(const TVkCommand& command) {
    using enum TParsedSQLType;
    const auto type = command.GetSQLType();
    if (type != qtInsert && type != qtInsertOnConflict && type != qtUpdate) return false;
    // The clause goes at the very end of the text, so a statement with a semicolon takes none.
    return TSQLParser(command.GetUserSQL(), command.GetSQLInfo().Lexer()).ToLexem(sySemicolon, true) == lkEnd;
}

}  // namespace

void TGeneratedSql::SetTo(TVkCommand& command) const {
    std::set<std::string_view, LessNoCase> names;
    for (const auto& param : Params) {
        if (!names.insert(param.Name).second) command.KeepParamsApart();
    }
    command.AutoCreateParams.Restore(true);
    command.SkipParamParsing.Restore(SkipsParsing);
    // The command has to hold the text before TakesReturning can ask for its type.
    command.SetSQL(Text);
    if (!Returning.empty() && TakesReturning(command)) command.SetSQL(Text + Returning);
    if (SkipsParsing) {
        for (const auto& param : Params) command.Params.Add(std::make_unique<TParamDesc>(param));
        return;
    }
    std::list<TParamDesc> rest(Params.begin(), Params.end());
    // Each value is used once: of two values with equal names, the first goes to the first marker
    // and the second to the next. Values without a marker in the text are dropped.
    for (const auto& param : command.Params) {
        const auto found = std::ranges::find_if(rest, [&](const auto& given) { return EqualsNoCase(given.Name, param->Name); });
        if (found == rest.end()) continue;
        *param = std::move(*found);
        rest.erase(found);
    }
}

// Markers need no quotes: a name with other characters gives way to the number of the field.
std::string GetMarkerName(const TFieldDesc& field) {
    const auto isPlain = [](unsigned char c) { return std::isalnum(c) || c == '_'; };
    const bool isName = std::ranges::all_of(field.Name, isPlain) && !std::isdigit(static_cast<unsigned char>(field.Name[0]));
    return isName ? field.Name : "F" + std::to_string(field.FieldNo);
}

TSubquery::TSubquery(const TVkCommand& command, const TSQLInfo& info)
    : info_(info), query_{command.GetUserSQL(), {}, command.SkipParamParsing} {
    auto& text = query_.Text;
    if (Trim(text).empty()) throw Exception("No SQL statement provided");
    const auto type = command.GetSQLType();
    if (type != TParsedSQLType::qtSelect && type != TParsedSQLType::qtSelectProc)
        throw Exception("Only SELECT statement is allowed");
    TSQLParser lexer(text, command.GetSQLInfo().Lexer());
    // A semicolon would end the outer statement inside its parentheses, so the query is cut there.
    if (lexer.ToLexem(sySemicolon, true) != lkEnd) text.resize(static_cast<std::size_t>(lexer.LexemPos()));
    for (const auto& param : command.Params) query_.Params.push_back(*param);
}

TGeneratedSql TSubquery::Select(const TFieldDescs& fields, const TFieldList& some) const {
    std::string selected, columns;
    for (const auto* field : some) {
        AddToList(selected, GetColumnName(*field) + " AS " + info_.QuoteIfNeeded(field->Name));
    }
    // The names in parentheses go by position, so all columns are listed and not just the selected
    // ones. Selecting the second of two gives SELECT _1 AS name FROM (...) AS query (_0, _1). The
    // line break after the query keeps a closing -- comment from swallowing the parenthesis.
    for (const auto* field : GetColumns(fields)) AddToList(columns, GetColumnName(*field));
    return With("SELECT " + selected + "\nFROM (\n" + query_.Text + "\n) AS query (" + columns + ")");
}
