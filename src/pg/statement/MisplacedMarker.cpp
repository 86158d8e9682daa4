/*
 * Rewrites a syntax error that the server reports at a parameter marker in the program's own
 * terms, with a hint where a name or keyword was due. ExplainMisplacedMarker matches the error's
 * position to a marker. StandsForWord then reads the statement again up to that marker and hands
 * each lexeme to a PartReader, which tracks the kind of part it is in. WantsWord comes last, since
 * it judges by the state left in front of the marker and by the lexeme behind it.
 */
#include "pg/statement/MisplacedMarker.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pg/values/PgError.h"
#include "runtime/Text.h"
#include "sql/PgDialect.h"

namespace {

// What a part of a statement is made of.
enum class Part {
    Names,       // and keywords
    Tables,      // the same, until an ON
    Order,       // expressions, each with keywords behind it
    Conditions,  // expressions with keywords and operators between them
    Values,      // expressions or constants
};

struct PartWord {
    std::string_view Word;
    Part Begins;
};
// A word that is not listed leaves the part as it is: BY and x change nothing in ORDER BY x.
constexpr PartWord clauses[] = {
    {"FROM", Part::Tables},      {"JOIN", Part::Tables},       {"USING", Part::Tables},    {"INTO", Part::Names},
    {"UPDATE", Part::Names},     {"SET", Part::Names},         {"WINDOW", Part::Names},    {"FOR", Part::Names},
    {"UNION", Part::Names},      {"EXCEPT", Part::Names},      {"INTERSECT", Part::Names}, {"ORDER", Part::Order},
    {"WHERE", Part::Conditions}, {"HAVING", Part::Conditions}, {"WHEN", Part::Conditions}, {"SELECT", Part::Values},
    {"VALUES", Part::Values},    {"RETURNING", Part::Values},  {"GROUP", Part::Values},    {"LIMIT", Part::Values},
    {"OFFSET", Part::Values},    {"FETCH", Part::Values},
};
// Behind these a command takes a constant. Elsewhere they may be names.
constexpr std::string_view constants[] = {"CACHE",    "CONNECTION", "DO",       "ENCODING",   "ENUM",  "INCREMENT", "IS",
                                          "LOAD",     "LOCATION",   "MAXVALUE", "MINVALUE",   "MOVE",  "OPTIONS",   "PASSWORD",
                                          "PREPARED", "RESTART",    "START",    "STATISTICS", "UNTIL", "VALUE",     "ZONE"};

template <class... Words> bool IsOneOf(std::string_view word, Words... words) { return (EqualsNoCase(word, words) || ...); }

bool IsWord(int code) { return code == lkIdent || code >= kwAll; }

// Follows the parts of a statement up to a marker.
class PartReader {
public:
    void Next(int code, std::string_view lexem) {
        if (command_.empty()) command_ = lexem;
        const auto part = IsWord(code) ? FindPart(lexem) : FindPart(code, lexem);
        const bool isConstant = part && *part == Part::Values && TakesNames();
        // A bracket gets its own entry, so closing it brings back the outer part: in FROM (SELECT
        // 1) x, SELECT changes only the inner entry, and x is among Tables again.
        if (code == syOpen) {
            parts_.push_back(GetPartInBrackets());
        } else if (code == syClose && parts_.size() > 1) {
            // The lowest entry stays even when brackets do not match, because back() needs one.
            parts_.pop_back();
        } else if (part) {
            parts_.back() = *part;
        }
        // Both flags hold until the end of the statement, and affect only the words after this
        // one.
        makesRoutine_ |= IsOneOf(lexem, "FUNCTION", "PROCEDURE");
        sets_ |= IsOneOf(lexem, "SET");
        // Forgotten before a constant, or WantsWord would take it for an operator. In COMMENT ON
        // TABLE t IS :x a value is due, but in WHERE a IS :x a word like NULL is.
        last_ = isConstant ? std::string() : std::string(lexem);
        lastCode_ = code;
    }

    // At the marker. `next` is what stands behind it.
    bool WantsWord(int next, std::string_view lexem) const {
        if (TakesNames() || parts_.back() == Part::Order) return true;
        if (lastCode_ == syDot || lastCode_ == syColon || IsOneOf(last_, "AS", "IS", "NOT", "COLLATE")) return true;
        if (parts_.back() == Part::Values) return sets_ && lexem == "=";  // SET a = 1, :name = 2
        // Between two operands an operator is due, as in WHERE a :op 5. Behind a symbol, comma or
        // open bracket the marker is an operand itself.
        const bool isBehindOperand = lastCode_ != lkSymbol && lastCode_ != syComma && lastCode_ != syOpen;
        return isBehindOperand && (next == lkNumber || next == lkString || next == lkIdent || lexem == "$");
    }

private:
    bool TakesNames() const { return parts_.back() == Part::Names || parts_.back() == Part::Tables; }

    std::optional<Part> FindPart(std::string_view word) const {
        const bool copies = IsOneOf(command_, "COPY");
        if (IsOneOf(word, "ON")) return parts_.back() == Part::Tables ? Part::Conditions : Part::Names;
        // SET and COPY are checked before the table, which would make the FROM of COPY t FROM
        // 'file' begin Tables.
        if (IsOneOf(word, "TO")) return sets_ || copies ? Part::Values : Part::Names;
        if (IsOneOf(word, "AS") && makesRoutine_) return Part::Values;
        if (IsOneOf(word, "FROM") && copies) return Part::Values;
        const auto isWord = [word](std::string_view other) { return EqualsNoCase(word, other); };
        if (const auto* found = std::ranges::find_if(clauses, isWord, &PartWord::Word); found != std::end(clauses))
            return found->Begins;
        if (TakesNames() && std::ranges::any_of(constants, isWord)) return Part::Values;
        return std::nullopt;
    }

    std::optional<Part> FindPart(int code, std::string_view lexem) const {
        // The comma counts for NOTIFY channel, 'payload'; in other commands it only separates
        // names.
        const bool isSet = lexem == "=" || (code == syComma && IsOneOf(command_, "NOTIFY"));
        return isSet && TakesNames() ? std::optional(Part::Values) : std::nullopt;
    }

    // Those of a function or type hold values.
    Part GetPartInBrackets() const {
        // FROM f(1) is a call and holds values, while USING (a, b) lists columns.
        const bool isCall = parts_.back() == Part::Tables && IsWord(lastCode_) && !IsOneOf(last_, "USING");
        return TakesNames() && !isCall && lastCode_ < kwFirstType ? Part::Names : Part::Values;
    }

    std::vector<Part> parts_{Part::Names};  // one for each open bracket more
    std::string command_, last_;            // the first word and the last lexeme
    int lastCode_ = lkBlank;
    bool sets_ = false, makesRoutine_ = false;
};

bool StandsForWord(const ParsedSql& sql, const SqlMarker& marker) {
    TPgParser lexer(sql.Text, sql.HasEscapes);
    lexer.SkipComments = true;
    PartReader parts;
    std::string_view lexem;
    int code;
    // The loop also consumes the marker's $ before it stops, so that PartReader never sees it.
    while ((code = lexer.GetNext(lexem)) != lkEnd && static_cast<std::size_t>(lexer.LexemPos()) < marker.Start) {
        parts.Next(code, lexem);
    }
    lexer.GetNext();  // its number
    code = lexer.GetNext(lexem);
    return parts.WantsWord(code, lexem);
}

}  // namespace

std::optional<std::string> ExplainMisplacedMarker(const EPgError& error, const ParsedSql& sql) {
    // The server counts characters from 1, markers count bytes from 0. With a two-byte é before
    // it, position 12 means 11 characters, thus byte 12.
    const auto before = CutToCharacters(sql.Text, static_cast<std::size_t>(std::max(error.Position, 1) - 1)).size();
    const auto marker = std::ranges::find(sql.Markers, before, &SqlMarker::Start);
    if (error.ErrorCode != "42601" || marker == sql.Markers.end()) return std::nullopt;
    std::string message = error.what();
    const auto number = sql.Text.substr(marker->Start, marker->End - marker->Start);
    // The server quotes the marker as it was sent, such as $1, which the program never wrote.
    const auto found = message.find(number);
    if (found == message.npos) return std::nullopt;
    message.replace(found, number.size(), marker->HasName ? ':' + sql.Params[static_cast<std::size_t>(marker->Param)] : "?");
    return message + (StandsForWord(sql, *marker) ? ". A value cannot stand for a name or a keyword" : "");
}
