/*
 * Reads and changes single clauses of a SELECT in its text, leaving the rest as it was written.
 * Each call builds a Query, which notes where the clauses begin and end, and then cuts or inserts
 * at these offsets; nothing is kept between calls. FindWhereRange decides where a condition goes,
 * and AddWhereCondition and SetWhereCondition apply it. ReplaceClause does the work for ORDER BY,
 * FOR and the replacement of a whole WHERE. A text without a SELECT is given back unchanged.
 */
#include "records/sql/SqlClauses.h"

#include <vector>

#include "runtime/Text.h"
#include "sql/SqlLexems.h"

namespace {

// In "SELECT a FROM t" the FROM clause has Start 9, Body 13 and End 15, so Body is at the blank
// behind the keyword.
struct Clause {
    int Code = 0;
    std::size_t Start = 0;       // its keyword
    std::size_t Body = 0;        // behind the keyword, and behind BY
    std::size_t End = 0;         // behind its last lexeme or comment
    bool EndsInComment = false;  // which may reach to the end of the line
};

// The clauses of a query in their order, the first being the select list.
class Query {
public:
    Query(std::string_view sql, const SqlLexerConfig& dialect, std::string_view marker = {}) {
        const TSQLParser parser(sql, dialect);
        const SqlLexems lexems(sql, false, dialect);
        const auto* lexem = &*lexems.begin();
        while (!lexem->Is(kwSelect, lkEnd)) lexem = lexem->End->Behind;
        // Going on from End passes over all that a lexeme encloses, so the clauses of a subquery
        // in parentheses are not taken for those of the query.
        for (; !lexem->Is(lkEnd, sySemicolon, syClose); lexem = lexem->End->Behind) {
            const bool needsBy = lexem->Is(kwGroup, kwOrder);  // unlike WITHIN GROUP (...)
            const bool isClause = lexem->Code == kwFrom || parser.IsClauseLexem(lexem->Code);
            const bool isName = lexem->Before->Is(marker) || (needsBy && lexem->Behind->Code != kwBy);
            if (clauses_.empty() || (isClause && !isName)) {
                clauses_.push_back({lexem->Code, lexem->Start, (needsBy ? lexem->Behind : lexem)->TextEnd()});
            }
            auto& clause = clauses_.back();
            // The lexemes leave out comments, so the end is sought backwards from the next lexeme.
            // In "FROM t -- x" with WHERE on the next line, End is behind the x, not behind the t,
            // and EndsInComment is true.
            clause.End = sql.find_last_not_of(" \t\r\n", lexem->End->Behind->Start - 1) + 1;
            clause.EndsInComment = clause.End > lexem->End->TextEnd();
        }
    }

    bool IsSelect() const { return !clauses_.empty(); }

    const Clause* Find(int code) const {
        for (const Clause& clause : clauses_) {
            if (clause.Code == code) return &clause;
            // WHERE and the others belong to the first SELECT of a UNION, so the search ends at
            // the set operator. ORDER BY sorts the whole result and is sought behind it as well.
            if (code != kwOrder && IsSetOperator(clause.Code)) return nullptr;
        }
        return nullptr;
    }

    // The clause behind which a new one goes.
    const Clause& Before(int code) const {
        const auto follows = [&](const Clause& clause) {
            return code == kwWhere ? clause.Code != kwSelect && clause.Code != kwFrom : FollowsOrder(clause.Code);
        };
        // Needs IsSelect. The first clause is the select list, which never counts as following, so
        // there is always one before; if none follows, it is the last.
        return *std::prev(std::ranges::find_if(clauses_, follows));
    }

private:
    static bool IsSetOperator(int code) { return code == kwUnion || code == kwExcept || code == kwIntersect; }
    static bool FollowsOrder(int code) {
        return code == kwLimit || code == kwOffset || code == kwFetch || code == kwFor || code == kwReturning;
    }

    std::vector<Clause> clauses_;
};

std::string GetClause(std::string_view sql, int code, const SqlLexerConfig& lexer, std::string_view marker = {}) {
    const Query query(sql, lexer, marker);
    const Clause* clause = query.Find(code);
    if (!clause) return {};
    std::string text(Trim(sql.substr(clause->Body, clause->End - clause->Body)));
    // Without the line break, text that a caller appends would become part of the comment.
    if (clause->EndsInComment) text += '\n';
    return text;
}

// A blank where the next clause would touch what is put there.
std::string_view GapBefore(std::string_view sql, std::size_t next) {
    return next < sql.size() && sql[next] > ' ' && sql[next] != ';' ? " " : "";
}

std::string ReplaceClause(std::string_view sql, const SqlLexerConfig& lexer, int code, std::string_view keyword,
                          std::string_view text) {
    const Query query(sql, lexer);
    std::string result(sql);
    if (!query.IsSelect()) return result;
    const Clause* clause = query.Find(code);
    if (!clause) {
        if (text.empty()) return result;
        const Clause& before = query.Before(code);
        const std::string_view gap = before.EndsInComment ? "\n" : " ";
        // ORDER BY b put into "SELECT a FROM t LIMIT 5" goes in at 15, behind the t; the blank
        // before LIMIT is there already, so GapBefore adds none.
        return result.insert(before.End, std::string(gap).append(keyword).append(text).append(GapBefore(sql, before.End)));
    }
    std::string replacement;
    std::size_t start = clause->Body;
    if (text.empty()) {
        // An empty text removes the keyword, too, with the blanks before it. A line break stays,
        // since it may end a comment of the clause before.
        for (start = clause->Start; start > 0 && sql[start - 1] == ' ';) --start;
    } else {
        replacement = " " + std::string(text);
    }
    replacement += GapBefore(sql, clause->End);
    return result.replace(start, clause->End - start, replacement);
}

}  // namespace

std::string GetSelectClause(std::string_view sql, const SqlLexerConfig& lexer) { return GetClause(sql, kwSelect, lexer); }

std::string GetFromClause(std::string_view sql, const SqlLexerConfig& lexer, std::string_view marker) {
    return GetClause(sql, kwFrom, lexer, marker);
}

std::string GetWhereClause(std::string_view sql, const SqlLexerConfig& lexer, std::string_view marker) {
    return GetClause(sql, kwWhere, lexer, marker);
}

std::string GetOrderByClause(std::string_view sql, const SqlLexerConfig& lexer) { return GetClause(sql, kwOrder, lexer); }

std::string GetWithClause(std::string_view sql, const SqlLexerConfig& lexer) {
    const Query query(sql, lexer);
    const auto* select = query.Find(kwSelect);
    return std::string(sql.substr(0, select ? select->Start : 0));
}

std::optional<WhereInsertion> FindWhereRange(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer,
                                             std::string_view marker) {
    const Query query(sql, lexer, marker);
    if (!query.IsSelect()) return std::nullopt;
    const std::string text = std::string(condition) + " ";
    const Clause* where = query.Find(kwWhere);
    if (!where) {
        const std::size_t end = query.Before(kwWhere).End;
        return WhereInsertion{end, end, "\nWHERE " + text};
    }
    // Start equals End when there is no condition yet, which tells callers that nothing needs
    // parentheses or can be replaced.
    if (where->Body == where->End) return WhereInsertion{where->End, where->End, " " + text};
    const std::size_t start = where->Body + (sql[where->Body] <= ' ');
    // OR binds weaker than AND, so the old condition goes into parentheses: x = 1 OR y = 2 with z
    // = 3 added becomes (x = 1 OR y = 2) AND z = 3. The opening one is left to AddWhereCondition.
    return WhereInsertion{start, where->End, (where->EndsInComment ? "\n) AND " : ") AND ") + text};
}

std::string AddWhereCondition(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer,
                              std::string_view marker) {
    std::string result(sql);
    if (Trim(condition).empty()) return result;
    const auto range = FindWhereRange(sql, condition, lexer, marker);
    if (!range) return result;
    // The later place comes first, as an insertion at Start would shift End.
    result.insert(range->End, range->Text);
    if (range->Start < range->End) result.insert(range->Start, "(");
    return result;
}

std::string SetWhereCondition(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer,
                              std::string_view marker) {
    const auto range = FindWhereRange(sql, condition, lexer, marker);
    const bool isThere = range && range->Start < range->End;
    // An empty condition leaves the WHERE clause as it is, whereas ReplaceWhereCondition removes
    // it then.
    if (!isThere || Trim(condition).empty()) return AddWhereCondition(sql, condition, lexer, marker);
    const auto text = (" " + std::string(condition)).append(GapBefore(sql, range->End));
    return std::string(sql).replace(range->Start, range->End - range->Start, text);
}

std::string ReplaceWhereCondition(std::string_view sql, std::string_view condition, const SqlLexerConfig& lexer) {
    return ReplaceClause(sql, lexer, kwWhere, "WHERE ", Trim(condition));
}

std::string SetOrderByClause(std::string_view sql, std::string_view orderBy, const SqlLexerConfig& lexer) {
    std::string list(Trim(orderBy));
    for (const auto& lexem : SqlLexems(list, false, lexer)) {
        // The list may be separated by semicolons: name;age DESC becomes name,age DESC. Going by
        // lexemes spares those inside quotes, and the length stays the same, so later offsets
        // still hold.
        if (lexem.Code == sySemicolon) list[lexem.Start] = ',';
    }
    return ReplaceClause(sql, lexer, kwOrder, "ORDER BY ", list);
}

std::string RemoveForClauses(std::string_view sql, const SqlLexerConfig& lexer) {
    // Each pass removes the first FOR clause, as a query may have several, such as FOR UPDATE OF a
    // FOR SHARE OF b. An unchanged length means that none is left.
    const std::string result = ReplaceClause(sql, lexer, kwFor, "", "");
    return result.size() == sql.size() ? result : RemoveForClauses(result, lexer);
}
